// The reader that plays through a filter graph, against the media reader: bench_graph FILM...
// It should reach 0.8 of that one's frame rate, and its memory should stand still while its receiver blocks.
#include <nolvaret/Ids.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <fstream>
#include <thread>

#include "bench/Films.h"
#include "family/decoder/ZDecoderReader.h"
#include "family/filters/MediaFilters.h"
#include "family/frames/FrameFactory.h"
#include "graph/CDecodeParser.h"
#include "platform/com/ClassTable.h"
#include "platform/filters/GraphClasses.h"
#include "readers/GraphChoice.h"
#include "readers/ReaderCreation.h"

namespace nolvaret {
namespace {

constexpr int kRounds = 3;    // in turns; the best of each counts, since the machine may be busy

int PlayGraph(const std::string& film, std::function<bool(int)> onFrame = {}) {
    ComPtr<IZPacker_I> reader;
    if (FAILED(CreateDSReader(&reader))) return 0;
    return PlayFilm(reader, film, GraphReaderParameters(XMLParse::CreateNode("file"), film), std::move(onFrame));
}

double ResidentMegabytes() {
    double size = 0, resident = 0;
    std::ifstream("/proc/self/statm") >> size >> resident;
    return resident * double(sysconf(_SC_PAGESIZE)) / (1 << 20);
}

void MeasureMemory(const std::string& film) {
    PlayGraph(film, [](int count) {
        if (count < 25) return true;
        std::printf("  MB after each half second with a blocked receiver:");
        for (int step = 0; step < 4; ++step) {
            std::this_thread::sleep_for(std::chrono::milliseconds(500));
            std::printf(" %.0f", ResidentMegabytes());
        }
        std::printf("\n");
        return false;
    });
}

void MeasureSpeed(const std::string& film) {
    int mediaFrames = 0, graphFrames = 0;
    double media = 0, graph = 0;    // frames per second
    for (int round = 0; round < kRounds; ++round) {
        const double mediaTime = Seconds([&] { mediaFrames = PlayFilm(MakeObject<ZDecoderReader>(), film); });
        const double graphTime = Seconds([&] { graphFrames = PlayGraph(film); });
        media = std::max(media, mediaFrames / mediaTime);
        graph = std::max(graph, graphFrames / graphTime);
    }
    std::printf("  %d frames, %.0f per second; media reader %d frames, %.0f per second; ratio %.2f\n", graphFrames,
                graph, mediaFrames, media, graph / media);
}

}    // namespace
}    // namespace nolvaret

int main(int count, char** films) {
    using namespace nolvaret;
    std::setvbuf(stdout, nullptr, _IOLBF, 0);
    RegisterClasses({{CLSID_ZFFactory, CreateFrameFactory}});
    RegisterGraphClasses();
    RegisterMediaFilters();
    CDecodeParser::Get().InitDecoderDefaults("Bench");
    for (int i = 1; i < count; ++i) {
        std::printf("%s\n", films[i]);
        MeasureMemory(films[i]);
        MeasureSpeed(films[i]);
    }
}
