// How a media reader gets a server process to decode in, and how its file object looks after that process.
#pragma once
#include <functional>
#include <memory>
#include <string_view>

#include "foundation/FrameTransfer.h"
#include "packer/PackerInterfaces.h"
#include "platform/link/ChildProcess.h"
#include "platform/link/Link.h"

Z_INTERFACE(IZSignal_I, "7B1E94C2-0D5A-4836-B9F7-28C3E06A51DD")
Z_INTERFACE(IZHosted_I, "D3A8F614-5B27-4C90-8E4D-71C6B09A2F58")

namespace nolvaret {

// A server that has said that it is ready. It serves one opening at a time, and perhaps many one after the other.
struct ServerProcess {
    explicit ServerProcess(Descriptor socket) : link(std::move(socket)) {}

    ChildProcess process;
    Link link;
    std::unique_ptr<FrameImporter> frames;    // stays with the server, so that its buffers stay mapped
    int openings = 0;                         // the present one included
    bool isFitForMore = false;                // set by a reader that has closed it in good order
};

// The last owner that lets go gives the server back: it serves the next reader, or is stopped.
using ServerLease = std::shared_ptr<ServerProcess>;

// Of a stream whose sender may fall silent, or a film whose disk may.
enum class StreamSignal : int32_t {
    Good,
    Ahead,         // so far it comes faster than it plays: a film, or a feed that begins with its last seconds
    Whole,         // all of it came at once, or all that there is room for: it can wait for its turn, as a film does.
                   // Of a film: all of it has been read
    HungUp,        // its sender has ended it or has stopped, but not all that came has been decoded
    Lost,          // the same without a word: nothing comes any more
    Connecting,    // it is being opened anew
    Gone,          // that has failed, and the stream ends
};

class ReaderHost {
public:
    virtual ~ReaderHost() = default;

    // Waits for a server, but not without end. Null: none starts, or `givesUp` says yes. `unused`: not one that has
    // served before.
    virtual ServerLease Launch(bool unused, const std::function<bool()>& givesUp) = 0;
    // A server that makes no step on a request for so long is hung, ms; below 1: never. Any thread.
    virtual int32_t HangLimit() const = 0;
    // A watch-dog replaces a broken reader. Without one the reader ends its stream, as at a file that is cut off.
    virtual bool IsWatched() const = 0;
};

}    // namespace nolvaret

// Of what reads a film or a stream: a reader, or the filter that has loaded a graph's file. Any thread may ask; it
// never waits.
struct IZSignal_I : IUnknown {
    virtual nolvaret::StreamSignal SignalGet_I() = 0;    // of the media reader also while it is being opened
};

// Of a reader that can decode in a server. Once that has died or hung, or can't read its file, the reader is broken: it
// delivers what it has and then nothing; FileRateGet, FileNameGet, openings and grabs give Z_E_PEER_GONE. These calls
// don't wait.
struct IZHosted_I : IZSignal_I {
    // For the openings and grabs from now on; null: in this process.
    virtual HRESULT HostSet_I(std::shared_ptr<nolvaret::ReaderHost> host) = 0;
    // S_FALSE: the reader isn't open, or decodes in this process. The id is 0 then, and when it is broken.
    virtual HRESULT ServerGet_I(uint32_t* process) = 0;
    virtual HRESULT ServerKill_I() = 0;
    // The position that was asked for last, in seconds. S_FALSE: a frame has been taken since.
    virtual HRESULT PendingPositionGet_I(double* position) = 0;
    // Where it goes on, in seconds: in the frame behind the last one that was taken. Below 0: where it begins. S_FALSE:
    // the reader isn't open. Ask it when it is disconnected: this one waits for a frame that is out, but not for long.
    virtual HRESULT NextPositionGet_I(double* position) = 0;
    // S_OK: it needs its server no more, since it has its last frame or its object has refused further ones.
    virtual HRESULT AtEndGet_I() = 0;
    // For how long a stream has had no frame for its receiver, 100 ns.
    virtual int64_t SilenceGet_I() = 0;
    // It was opened just now or still is, and its sender has answered.
    virtual bool HasJustBegun_I() = 0;
    // Another program has put other content into its file, and not only more.
    virtual bool IsRewritten_I() = 0;
    // Of the companion file that this option names. S_OK: it is there, or none is wanted; else why it isn't.
    virtual HRESULT CompanionCheck_I(std::string_view option) = 0;
    // A broken reader sends an end of stream.
    virtual HRESULT StreamEnd_I() = 0;
    // A closed reader with the same target, options, formats and host, which never decodes in this process. S_FALSE:
    // this one broke since its disk gives only errors, so the target opens as soon as that is well again.
    virtual HRESULT SuccessorCreate_I(IZPacker_I** reader) = 0;
};
