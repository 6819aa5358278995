// One opening of a file through a filter graph: the graph, the way from its sink into the reader's packer, and the
// thread that seeks.
#pragma once
#include <memory>
#include <optional>
#include <string>

#include "foundation/SimpleThread.h"
#include "graph/CZFileChain.h"
#include "packer/ReaderHost.h"
#include "readers/DeliveryGate.h"

namespace nolvaret {

class IZPackerImpl;

// Any thread may call, a streaming thread too from inside a delivery. Its owner closes it before it lets go.
class GraphPlayback : public std::enable_shared_from_this<GraphPlayback> {
public:
    explicit GraphPlayback(XMLParse::XMLNodePtr options);
    ~GraphPlayback();

    // These two before any other call. Build reads the file's header, which may take seconds; Connect gives the packer
    // its formats and waits for nothing. The packer's object is not kept alive.
    HRESULT Build(const std::string& path, std::stop_token abort);
    HRESULT Connect(IZPackerImpl& packer);

    HRESULT Start();    // S_FALSE: it plays already
    DeliveryGate& Gate() { return *gate_; }
    // Returns at once, and no frame from before the seek goes out any more. Of a burst only the last one may be served.
    void SetPosition(int64_t position);
    std::optional<int64_t> Duration();
    std::string StartTimecode();    // of the file; empty without one
    StreamSignal Signal() const { return loaded_ ? loaded_->SignalGet_I() : StreamSignal::Good; }

    // Nothing enters or leaves the packer any more. The owner then closes the packer, which ends the waits in there.
    void Disconnect();
    // After that: stops the graph and takes it apart. Waits for the threads, but never for the calling one.
    void Close();

private:
    class SinkReceiver;

    bool IsGraphRunning();
    bool HasSeekThread() { return seekThread_.GetState() != WorkerThread::State::None; }
    HRESULT StartSeekThread() REQUIRES(lock_);
    void DSReaderSeekThread(ThreadControl& thread);
    std::optional<int64_t> TakePosition();
    HRESULT SeekGraph(int64_t position);

    // Set by Build and Connect
    CZFileChain chain_;
    ComPtr<IMediaSeeking> seeking_;
    ComPtr<IZSignal_I> loaded_;    // of the filter that has the file
    std::shared_ptr<DeliveryGate> gate_;
    ComPtr<SinkReceiver> receiver_;

    Lock lock_;    // > the gate's, the packer's, and the graph's while that is stopped
    std::optional<int64_t> position_ GUARDED_BY(lock_);    // asked for, and not being served yet
    CSimpleThread<GraphPlayback> seekThread_;
};

}    // namespace nolvaret
