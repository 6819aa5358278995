// How fast a film is read, decoded and converted: bench_decoder FILM...
// The same work by the ffmpeg tool, run before each, is the measure.
#include <nolvaret/Ids.h>

#include <cstdio>
#include <cstdlib>
#include <string>

#include "bench/Films.h"
#include "family/decoder/ZDecoderReader.h"
#include "family/frames/FrameFactory.h"
#include "platform/com/ClassTable.h"

int main(int count, char** films) {
    using namespace nolvaret;
    RegisterClasses({{CLSID_ZFFactory, CreateFrameFactory}, {CLSID_ZDecoderReader, CreateObject<ZDecoderReader>}});
    for (int i = 1; i < count; ++i) {
        const std::string film = films[i];
        const std::string command = "ffmpeg -v error -nostdin -i '" + film +
                                    "' -s 1920x1080 -pix_fmt uyvy422 -c:v rawvideo -ar 48000 -c:a pcm_s16le -f null -";
        int frames = 0;
        const double theirs = Seconds([&] {
            if (std::system(command.c_str()) != 0) std::puts("ffmpeg failed");
        });
        const double ours = Seconds([&] { frames = PlayFilm(CreateClass<IZPacker_I>(CLSID_ZDecoderReader), film); });
        std::printf("%s: %d frames, %.0f per second, %.2f times the speed of ffmpeg\n", film.c_str(), frames,
                    frames / ours, theirs / ours);
    }
}
