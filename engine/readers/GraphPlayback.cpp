#include "readers/GraphPlayback.h"

#include <nolvaret/Text.h>

#include <algorithm>
#include <vector>

#include "packer/IZPackerImpl.h"
#include "platform/com/Weak.h"
#include "platform/filters/Topology.h"
#include "sink/SinkFilter.h"

namespace nolvaret {

namespace {

constexpr uint32_t kSeekThreadEnd = 1000;    // ms; inside a client's call it is left behind

}    // namespace

// The sink's receiver. It passes on what comes from the pins that play, and doesn't own the reader, which owns the
// sink.
class GraphPlayback::SinkReceiver final : public ComObject<SinkReceiver, IZReceiver_I> {
public:
    using Exposes = Interfaces<IZReceiver_I>;

    // The first channel is the packer's master.
    SinkReceiver(IZPackerImpl& packer, std::shared_ptr<DeliveryGate> gate, std::vector<std::u16string> channels)
        : packer_(packer),
          link_(QueryFor<IZLink_I>(static_cast<IZPacker_I*>(&packer))),
          gate_(std::move(gate)),
          channels_(std::move(channels)) {}

    HRESULT ReceiverPutFrame_I(const char16_t* channel, IUnknown* sender, IZFFrame_I* frame) override {
        const Borrowed reader = BorrowFor(channel);
        return reader ? packer_.ReceiverPutFrame_I(channel, sender, frame) : S_FALSE;
    }
    HRESULT ReceiverPutEOS_I(const char16_t* channel, IUnknown* sender, uint32_t flags) override {
        if (!sender) return S_FALSE;    // the graph stops, which is not the end of the file
        const Borrowed reader = BorrowFor(channel);
        return reader ? packer_.ReceiverPutEOS_I(channel, sender, flags) : S_FALSE;
    }
    HRESULT ReceiverPutFlush_I(const char16_t* channel, IUnknown* sender, uint32_t flags) override {
        const Borrowed reader = BorrowFor(channel);
        return reader ? packer_.ReceiverPutFlush_I(channel, sender, flags) : S_FALSE;
    }

    void FlushMaster() {
        for (uint32_t begins : {1, 0}) ReceiverPutFlush_I(channels_.front().c_str(), nullptr, begins);
    }
    // For a call of the reader itself.
    IZPackerImpl& Packer() { return packer_; }

private:
    // With "audio.disabled" the sound pins still end and flush, which the packer would take for the file's own.
    Borrowed BorrowFor(const char16_t* channel) const {
        const bool plays = channel && std::find(channels_.begin(), channels_.end(), channel) != channels_.end();
        return plays && !gate_->IsClosed() ? Borrowed(link_.Get()) : Borrowed();
    }

    IZPackerImpl& packer_;
    const ComPtr<IZLink_I> link_;
    const std::shared_ptr<DeliveryGate> gate_;
    const std::vector<std::u16string> channels_;
};

GraphPlayback::GraphPlayback(XMLParse::XMLNodePtr options) : chain_(std::move(options)) {}

GraphPlayback::~GraphPlayback() = default;

// ---- Opening and closing ----

HRESULT GraphPlayback::Build(const std::string& path, std::stop_token abort) {
    // Its events say nothing that the frames don't.
    if (HRESULT hr = chain_.Build(path, std::make_shared<CThreadEventReceiver>(), abort); FAILED(hr)) return hr;
    seeking_ = chain_.Sink().As<IMediaSeeking>();
    for (const ComPtr<IBaseFilter>& filter : FiltersOf(chain_.Graph().Get()))
        if (!loaded_) loaded_ = filter.As<IZSignal_I>();
    gate_ = std::make_shared<DeliveryGate>(!chain_.IsLive());
    return seeking_ ? S_OK : E_NOINTERFACE;
}

HRESULT GraphPlayback::Connect(IZPackerImpl& packer) {
    std::vector<std::pair<std::string, Z_AV_PROPS>> formats;
    if (HRESULT hr = SinkFormatGet(chain_.Sink().Get(), formats); FAILED(hr)) return hr;
    std::vector<std::u16string> channels;
    for (const auto& [pin, format] : formats) {
        channels.push_back(ToUtf16(pin));
        if (HRESULT hr = packer.PackerFormatSet_I(channels.back().c_str(), nullptr, &format); FAILED(hr)) return hr;
    }
    if (channels.empty()) return E_UNEXPECTED;    // only sound, and that is disabled
    packer.PackerCourierSet_I(gate_);
    receiver_ = MakeObject<SinkReceiver>(packer, gate_, std::move(channels));
    return chain_.Sink().As<IZSinkDS>()->ReceiverSet(receiver_.Get(), nullptr, false);
}

void GraphPlayback::Disconnect() {
    gate_->Close();
    Hold hold(lock_);    // a start or a seek that didn't know that is over now
}

void GraphPlayback::Close() {
    chain_.Control().Stop();    // first: a seek may be waiting for the calling thread
    seekThread_.Stop(kSeekThreadEnd);
    chain_.ReleaseGraph();
}

// ---- Playing ----

bool GraphPlayback::IsGraphRunning() {
    FILTER_STATE state = State_Stopped;
    return SUCCEEDED(chain_.Control().GraphGetState(&state)) && state != State_Stopped;
}

// Only once: starting it again would join the old thread, which may be waiting for our lock.
HRESULT GraphPlayback::StartSeekThread() {
    if (HasSeekThread()) return S_OK;
    const auto seek = [self = shared_from_this()](ThreadControl& thread) { self->DSReaderSeekThread(thread); };
    return seekThread_.Start("graph seek", seek);
}

HRESULT GraphPlayback::Start() {
    Hold hold(lock_);
    if (gate_->IsClosed()) return VFW_E_WRONG_STATE;
    if (!IsGraphRunning()) {
        // Here, so that nothing before the in point is decoded. After a failure it plays from its start.
        if (position_) SeekGraph(*std::exchange(position_, std::nullopt));
        if (HRESULT hr = StartSeekThread(); FAILED(hr)) return hr;
        if (HRESULT hr = chain_.Control().GraphSetState(State_Running); FAILED(hr)) return hr;
    }
    return gate_->Play(true) ? S_OK : S_FALSE;
}

std::string GraphPlayback::StartTimecode() {
    for (const ComPtr<IBaseFilter>& filter : FiltersOf(chain_.Graph().Get()))
        if (const auto file = filter.As<IZLoadedFile_I>()) return file->StartTimecodeGet_I();
    return {};
}

std::optional<int64_t> GraphPlayback::Duration() {
    int64_t duration = 0;
    return SUCCEEDED(seeking_->GetDuration(&duration)) && duration > 0 ? std::optional(duration) : std::nullopt;
}

// ---- Seeking ----

void GraphPlayback::SetPosition(int64_t position) {
    uint32_t capabilities = 0;
    seeking_->GetCapabilities(&capabilities);
    if (!(capabilities & AM_SEEKING_CanSeekAbsolute)) return;    // a stream goes on, and must lose no frame to a recall
    Hold hold(lock_);
    position_ = position;
    if (gate_->IsClosed() || !HasSeekThread()) return;    // the first start serves it
    gate_->SetSeeking(true);
    receiver_->Packer().PackerFramesRecall_I();    // under the lock: the flush that ends it must come after it
    seekThread_.Signal();
}

std::optional<int64_t> GraphPlayback::TakePosition() {
    Hold hold(lock_);
    if (gate_->IsClosed()) return std::nullopt;
    if (!position_) gate_->SetSeeking(false);
    return std::exchange(position_, std::nullopt);
}

void GraphPlayback::DSReaderSeekThread(ThreadControl& thread) {
    while (thread.Wait()) {
        while (const std::optional<int64_t> position = TakePosition()) {
            const uint64_t flushes = gate_->Flushes();
            SeekGraph(*position);    // after a failure the file goes on where it is
            if (gate_->Flushes() == flushes) receiver_->FlushMaster();    // the recall still needs its flush
        }
    }
}

HRESULT GraphPlayback::SeekGraph(int64_t position) {
    int64_t stop = position;
    return seeking_->SetPositions(&position, AM_SEEKING_AbsolutePositioning, &stop, AM_SEEKING_NoPositioning);
}

}    // namespace nolvaret
