// Reads and decodes media for the process at the other end of a link, one opening after the other.
#pragma once
#include <condition_variable>
#include <memory>
#include <optional>

#include "family/decoder/LocalSource.h"
#include "foundation/FrameTransfer.h"
#include "platform/link/Link.h"

namespace nolvaret {

// One for a process. The thread that calls Run listens and tells the status, so it answers also while FFmpeg is busy or
// hangs; a second thread works on the requests.
class MediaServer {
public:
    explicit MediaServer(Descriptor socket);

    // Returns when the link has ended. With a file still open it ends the process instead: that may hang.
    void Run();

private:
    struct Reading {
        ReadStatus status = ReadStatus::NoMemory;
        ReadyFrame frame;
    };
    struct Opening {
        explicit Opening(Message& request);
        PropertyTree tree;
        const std::shared_ptr<ReaderOptions> options = std::make_shared<ReaderOptions>(tree);
        std::optional<LocalSource> source;
        std::optional<Reading> ahead;    // the working thread's: what the next request gets, unless it steers elsewhere

        Reading Read(const Steering& steering);
    };

    // The listening thread
    void Take(Message message);
    void TellStatus(bool always) REQUIRES(lock_);

    // The working thread
    void Work();
    void AwaitRequest(Hold& hold) NO_THREAD_SAFETY_ANALYSIS;
    void Open(Opening& opening, const Message& request);
    void Next(Opening& opening, Message& request);
    void Close(Message& request);
    template <class Fill>
    void Answer(const Message& request, Fill fill);

    Link link_;
    const std::unique_ptr<FrameExporter> frames_;    // the working thread's

    Lock lock_;    // also while a status is taken and sent, so that an older one never follows a newer one
    std::condition_variable_any wake_;
    std::unique_ptr<Opening> opening_ GUARDED_BY(lock_);    // made by the listener, destroyed by the worker
    std::optional<Message> request_ GUARDED_BY(lock_);
    bool isInterrupted_ GUARDED_BY(lock_) = false;    // the newest request
    bool isClosing_ GUARDED_BY(lock_) = false, ends_ GUARDED_BY(lock_) = false;
    MediaStatus toldStatus_ GUARDED_BY(lock_);
    uint64_t toldSteps_ GUARDED_BY(lock_) = 0;
};

}    // namespace nolvaret
