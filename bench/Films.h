// Plays a film through a reader as fast as that gives it.
#pragma once
#include <nolvaret/BStr.h>

#include <atomic>
#include <chrono>
#include <functional>
#include <string>

#include "packer/PackerInterfaces.h"
#include "platform/com/Object.h"
#include "platform/system/Waitable.h"

namespace nolvaret {

// Opens a reader with a receiver of its own, starts it and blocks until the film has ended or a
// callback has had enough. The reader's calls into the receiver count frames and set one event;
// the calling thread waits for that event, closes the reader and then takes the count. The
// callback has to be in place before the reader opens, since frames may come from then on.
class FilmReceiver final : public ComObject<FilmReceiver, IZReceiver_I> {
public:
    using Exposes = Interfaces<IZReceiver_I>;

    HRESULT ReceiverPutFrame_I(const char16_t*, IUnknown*, IZFFrame_I*) override {
        // The callback gets the result of the increment itself, so it sees 1 for the first frame.
        const int count = ++frames;
        if (!onFrame || onFrame(count)) return S_OK;
        ended.Set();
        return OUTPUT_E_HANDLED;
    }
    HRESULT ReceiverPutEOS_I(const char16_t* channel, IUnknown*, uint32_t) override {
        // An end of stream without a channel name doesn't end the wait.
        if (channel) ended.Set();
        return S_OK;
    }
    HRESULT ReceiverPutFlush_I(const char16_t*, IUnknown*, uint32_t) override { return S_OK; }

    std::function<bool(int count)> onFrame;    // false: enough
    std::atomic<int> frames{0};
    Event ended;
};

// Opens, plays to the end and closes. Gives the number of frames, 0 when the film doesn't open.
inline int PlayFilm(const ComPtr<IZPacker_I>& reader, const std::string& film, const std::string& options = {},
                    std::function<bool(int count)> onFrame = {}) {
    const auto receiver = MakeObject<FilmReceiver>();
    receiver->onFrame = std::move(onFrame);
    reader.As<IZFile>()->FileNameSet(BStr(film), BStr(options));
    if (FAILED(reader->PackerOpen_I(receiver.Get()))) return 0;
    // A start that fails skips the wait, which nothing might end, but the reader is still closed.
    if (SUCCEEDED(reader.As<IZFile>()->FilePlayStart())) receiver->ended.Wait(kForever);
    reader->PackerClose_I();
    return receiver->frames;
}

template <class Work>
double Seconds(Work&& work) {
    const auto start = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

}    // namespace nolvaret
