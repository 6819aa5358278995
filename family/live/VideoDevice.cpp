/*
 * Opens a camera or a drawn signal through libavdevice and gives out decoded pictures without
 * waiting for them. The library is loaded at run time, on first use. Open finds the driver, opens
 * the device, chooses a rate and prepares the decoder; it must have succeeded before Read, which
 * uses device and decoder unchecked.
 */
#include "family/live/VideoDevice.h"

#include <algorithm>
#include <cerrno>
#include <initializer_list>
#include <utility>

#include "platform/system/PlainNumbers.h"
#include "platform/system/SharedLibrary.h"

extern "C" {
#include <libavdevice/avdevice.h>
#include <libavutil/avstring.h>
}

namespace nolvaret {
namespace {

constexpr double kHighestRate = 240;

struct DeviceLibrary {
    SharedLibrary library{"libavdevice", LIBAVDEVICE_VERSION_MAJOR};
    LIBRARY_FUNCTION(library, av_input_video_device_next);
    LIBRARY_FUNCTION(library, avdevice_list_input_sources);
    LIBRARY_FUNCTION(library, avdevice_free_list_devices);
};

const DeviceLibrary& Library() {
    // Loaded once, by whichever thread comes first; the language makes others wait for it.
    static const DeviceLibrary library;
    return library;
}

// Without avdevice_register_all, which would make devices of names that the host program, or a playlist, opens as
// files.
const AVInputFormat* FindDriver(VideoDevice::Kind kind) {
    // The function pointers may be called only if the library is complete.
    if (!Library().library.IsComplete()) return nullptr;
    const char* name = kind == VideoDevice::Kind::Camera ? "v4l2" : "lavfi";
    const AVInputFormat* driver = nullptr;
    // A driver's name can be a list with commas, so a plain comparison could miss it. When nothing
    // matches, the loop ends with null.
    while ((driver = Library().av_input_video_device_next(driver)))
        if (av_match_name(name, driver->name)) break;
    return driver;
}

HRESULT ResultOfOpen(int error) {
    if (error == AVERROR(EBUSY)) return Z_E_BUSY;
    return error == AVERROR(EACCES) ? E_ACCESSDENIED : LIVE_E_NOT_READY;
}

}    // namespace

HRESULT VideoDevice::ListCameras(std::vector<std::string>* paths) {
    if (!Library().library.IsComplete()) return REGDB_E_CLASSNOTREG;
    const AVInputFormat* driver = FindDriver(Kind::Camera);
    AVDeviceInfoList* list = nullptr;
    // No driver or no list is S_FALSE and leaves the paths as they were.
    if (!driver || Library().avdevice_list_input_sources(driver, nullptr, nullptr, &list) < 0) return S_FALSE;
    for (int i = 0; i < list->nb_devices; ++i) paths->emplace_back(list->devices[i]->device_name);
    // The names have been copied into strings by now, as this frees them.
    Library().avdevice_free_list_devices(&list);
    std::sort(paths->begin(), paths->end());
    return S_OK;
}

HRESULT VideoDevice::Open(Kind kind, const std::string& address) {
    const PlainNumbers numbers;
    const AVInputFormat* driver = FindDriver(kind);
    if (!driver) return REGDB_E_CLASSNOTREG;
    // Allocated by hand so that the flag is set before the device opens.
    AVFormatContext* device = avformat_alloc_context();
    if (!device) return E_OUTOFMEMORY;
    device->flags |= AVFMT_FLAG_NONBLOCK;    // a camera that hangs must not hold up a close
    // On failure avformat_open_input frees the context itself, so device_ takes it over only after
    // success.
    if (const int error = avformat_open_input(&device, address.c_str(), driver, nullptr); error < 0)
        return ResultOfOpen(error);
    device_.reset(device);
    if (device->nb_streams == 0) return LIVE_E_NOT_READY;

    const AVStream& stream = *device->streams[0];
    // A time base of 1/25 suggests 25 pictures a second, but one of 1/1000000 is only a clock and
    // fails the limit. A plausible average rate replaces the guess; if neither fits, rate_ stays
    // as it is.
    for (AVRational rate : {av_inv_q(stream.time_base), stream.avg_frame_rate})    // the better one last
        if (rate.num > 0 && rate.den > 0 && av_q2d(rate) >= 1 && av_q2d(rate) <= kHighestRate) rate_ = rate;
    return OpenDecoder();
}

HRESULT VideoDevice::OpenDecoder() {
    const AVCodecParameters* parameters = device_->streams[0]->codecpar;
    const AVCodec* codec = avcodec_find_decoder(parameters->codec_id);
    if (!codec) return LIVE_E_NOT_READY;
    decoder_.reset(avcodec_alloc_context3(codec));
    if (!decoder_) return E_OUTOFMEMORY;
    // The parameters, such as size and pixel format, have to be in the context before it is
    // opened.
    const bool opened = avcodec_parameters_to_context(decoder_.get(), parameters) >= 0 &&
                        avcodec_open2(decoder_.get(), codec, nullptr) >= 0;
    return opened ? S_OK : LIVE_E_NOT_READY;
}

HRESULT VideoDevice::Read(PicturePtr* picture) {
    PicturePtr decoded(av_frame_alloc(), FreeWith<av_frame_free>());
    const PacketPtr packet(av_packet_alloc());
    if (!decoded || !packet) return E_OUTOFMEMORY;
    // Asks the decoder first, as it may still hold a picture from an earlier packet. Otherwise a
    // call reads at most one packet, so S_FALSE, with the caller's picture untouched, means to
    // call again.
    if (avcodec_receive_frame(decoder_.get(), decoded.get()) < 0) {
        const int read = av_read_frame(device_.get(), packet.get());
        // EAGAIN only says that nothing has come yet, which is usual in non-blocking mode. Other
        // errors end the reading.
        if (read < 0) return read == AVERROR(EAGAIN) ? S_FALSE : LIVE_E_NOT_READY;
        // A damaged picture is left out. An empty packet stands for one, and would end the decoder.
        if (packet->size == 0 || avcodec_send_packet(decoder_.get(), packet.get()) < 0 ||
            avcodec_receive_frame(decoder_.get(), decoded.get()) < 0)
            return S_FALSE;
    }
    // From the stream's units into those in which LiveReader::MissingBefore compares times.
    decoded->pts = FromStreamTime(decoded->pts, device_->streams[0]->time_base);
    *picture = std::move(decoded);
    return S_OK;
}

}    // namespace nolvaret
