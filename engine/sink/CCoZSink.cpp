/*
 * Takes samples in through one video pin and up to 16 sound pins and passes them as frames to a
 * single replaceable receiver. The pins do the work on samples; the sink keeps what they share,
 * such as the receiver, the number of pins shown, the timing and the wait during a pause. Frames
 * reach the receiver straight from a pin or, when the frame rate is corrected, through the packer
 * and its callback. A start from the stopped state resets timing and pins before it opens the
 * packer or announces the formats.
 */
#include "sink/CCoZSink.h"

#include <nolvaret/Ids.h>
#include <nolvaret/Text.h>

#include <algorithm>

#include "foundation/FrameRuntime.h"
#include "framework/StoredOptions.h"
#include "platform/filters/Topology.h"
#include "platform/system/NoCase.h"
#include "sink/SinkFilter.h"

namespace nolvaret {

constexpr int kMaxAudioPins = 16;
constexpr std::string_view kSinkKey = "Software\\Brimlecore\\Nolvaret\\ZTransportDS\\ZSink";

HRESULT CreateSinkFilter(IBaseFilter** filter, XMLParse::XMLNodePtr props) {
    if (!filter) return E_POINTER;
    *filter = nullptr;
    return ComCall([&] {
        ComPtr<CCoZSink> sink = MakeObject<CCoZSink>();
        sink->InitObject();
        sink->Tree().SetPropsNode(props);
        *filter = sink.Detach();
        return S_OK;
    });
}

HRESULT SinkFormatGet(IBaseFilter* sink, std::vector<std::pair<std::string, Z_AV_PROPS>>& byPinName) {
    const ComPtr<IZSinkFormats_I> formats = QueryFor<IZSinkFormats_I>(sink);
    if (!formats) return E_INVALIDARG;
    return ComCall([&] {
        byPinName = formats->SinkFormats_I();
        return S_OK;
    });
}

CCoZSink::CCoZSink() : packer_(Tree(), [this](IZFFrame* frame) { SinkPackerFrameCallback(frame); }) {
    // All 17 pins exist from the start and only listed_ changes, so a pointer from PinAt stays
    // good while the sink lives.
    for (int number = 0; number <= kMaxAudioPins; ++number) pins_.emplace_back(*this, number);
}

void CCoZSink::InitObject() { LoadOptionsFromRegistry(Tree().GetPropsNode(), kSinkKey); }

GUID CCoZSink::ClassId() const { return CLSID_ZSink; }

// ---- Pins ----

IPin* CCoZSink::PinAt(size_t index) {
    Hold hold(lock_);
    return index < listed_ ? &pins_[index] : nullptr;
}

void CCoZSink::AddSparePin() {
    Hold hold(lock_);
    // With Video and Audio 1 listed, connecting Audio 1 makes listed_ 3; while the last one is
    // free, nothing is added.
    if (listed_ < pins_.size() && pins_[listed_ - 1].IsConnected()) ++listed_;
}

// The pin that is being disconnected still counts as connected.
void CCoZSink::RemoveSparePin() {
    Hold hold(lock_);
    // With Audio 1 and 2 in use listed_ is 4. Disconnecting Audio 2 leaves it at 4, and
    // disconnecting Audio 1 next makes it 3.
    if (listed_ > 2 && !pins_[listed_ - 1].IsConnected() && !pins_[listed_ - 2].IsConnected()) --listed_;
}

const CCoZSinkIn* CCoZSink::FirstSoundPin() const {
    const auto found = std::find_if(pins_.begin() + 1, pins_.end(), [](auto& pin) { return pin.IsConnected(); });
    return found == pins_.end() ? nullptr : &*found;
}

// The receiver lays the tracks side by side, so only their channels may differ.
bool CCoZSink::AgreesWithOtherSound(const CCoZSinkIn& pin, const SinkPinFormat& format) const {
    return std::all_of(pins_.begin() + 1, pins_.end(), [&](const CCoZSinkIn& other) {
        const SinkPinFormat theirs = other.Format();
        // The pin itself is passed over, so it can reconnect with another type; unconnected pins
        // have no say.
        return &other == &pin || !other.IsConnected() ||
               (theirs.audio.nSamplesPerSec == format.audio.nSamplesPerSec &&
                theirs.audio.nBitsPerSample == format.audio.nBitsPerSample && theirs.isEightBit == format.isEightBit);
    });
}

SinkSeeking::Upstream CCoZSink::UpstreamPins() {
    Upstream upstream;
    for (const CCoZSinkIn& pin : pins_) {
        ComPtr<IPin> peer = pin.Peer();
        if (!peer) continue;
        upstream.hasVideo |= &pin == &pins_.front();
        upstream.pins.push_back(std::move(peer));
    }
    return upstream;
}

std::vector<std::pair<std::string, Z_AV_PROPS>> CCoZSink::SinkFormats_I() {
    std::vector<std::pair<std::string, Z_AV_PROPS>> formats;
    for (const CCoZSinkIn& pin : pins_) {
        const bool isWanted = &pin == &pins_.front() || !options_.audioDisabled.Get();
        if (isWanted && pin.IsConnected()) formats.emplace_back(pin.Name(), pin.Format().Props());
    }
    return formats;
}

// ---- The receiver ----

HRESULT CCoZSink::ReceiverSet(IUnknown* receiver, IUnknown* sender, int32_t) {
    const ComPtr<IZReceiver_I> next = QueryFor<IZReceiver_I>(receiver);
    Outlet former{next, sender};
    {
        Hold hold(lock_);
        // After the swap former holds the old outlet, which is told and released outside the lock.
        std::swap(outlet_, former);
    }
    // The same receiver with a new sender gets no flush or end.
    if (!former || IsSameObject(former.receiver.Get(), next.Get())) return S_OK;
    former.receiver->ReceiverPutFlush_I(nullptr, nullptr, 0);
    former.receiver->ReceiverPutEOS_I(nullptr, nullptr, 0);
    return S_OK;
}

CCoZSink::Outlet CCoZSink::GetOutlet() {
    Hold hold(lock_);
    Outlet outlet = outlet_;
    // Filled in on the copy only: kept in outlet_, a reference to the sink itself would keep it
    // alive for good.
    if (outlet && !outlet.sender) outlet.sender = Identity();
    return outlet;
}

void CCoZSink::SinkPackerFrameCallback(IZFFrame* frame) {
    if (const Outlet outlet = GetOutlet())
        outlet.receiver->ReceiverPutFrame_I(pins_.front().Channel(), outlet.sender.Get(),
                                            QueryFor<IZFFrame_I>(frame).Get());
}

// ---- States. What the receiver answers doesn't hold up a change ----

HRESULT CCoZSink::OnStateChanged(FILTER_STATE from, FILTER_STATE to) {
    // A blocked pin looks at State() again only when it is woken.
    WakePausedPins();
    if (from == State_Stopped) OnStart();
    if (to == State_Stopped) OnStop();
    return S_OK;
}

void CCoZSink::OnStart() {
    timing_.Restart();
    ResolveLiveInput();
    for (CCoZSinkIn& pin : pins_) pin.Restart();
    if (options_.correctFps.Get())
        packer_.Open();
    else
        SendFormats();
}

void CCoZSink::OnStop() {
    const Outlet outlet = GetOutlet();
    // PinAt gives null past the listed pins, which ends the loop.
    for (size_t index = 0; outlet && PinAt(index); ++index)
        outlet.receiver->ReceiverPutEOS_I(pins_[index].Channel(), nullptr, 0);
    packer_.Close();
}

// A graph that reads no file is live.
void CCoZSink::ResolveLiveInput() {
    if (!EqualNoCase(Tree().Get(sink_options::kLiveInput.path, std::string_view()), sink_options::kAuto)) return;
    const FilterList filters = FiltersOf(Graph().Get());
    const auto readsFile = [](const ComPtr<IBaseFilter>& filter) { return bool(filter.As<IFileSourceFilter>()); };
    // This overwrites the automatic setting, so later starts keep the answer unless the option is
    // set again.
    Tree().Set(sink_options::kLiveInput.path, std::none_of(filters.begin(), filters.end(), readsFile));
}

// Frames without media, so that the receiver knows all channels before the first picture.
void CCoZSink::SendFormats() {
    const Outlet outlet = GetOutlet();
    if (!outlet) return;
    for (const auto& [channel, props] : SinkFormats_I()) {
        ComPtr<IZFFrame_I> frame;
        if (SUCCEEDED(CreatePlainFrame(0, frame.Put())) && SUCCEEDED(frame->FrameAVPropsSet(&props)))
            outlet.receiver->ReceiverPutFrame_I(ToUtf16(channel).c_str(), outlet.sender.Get(), frame.Get());
    }
}

int64_t CCoZSink::StreamTime() const {
    int64_t time = 0;
    const ComPtr<IReferenceClock> clock = Clock();
    return clock && SUCCEEDED(clock->GetTime(&time)) ? time - StartTime() : 0;
}

bool CCoZSink::WaitWhilePaused(const CCoZSinkIn& pin, uint64_t flushes) {
    if (State() != State_Paused) return false;
    // The wakers notify under this lock, so a wake-up can't slip in between the test and the wait.
    // Comparing flush numbers also catches a flush that began before the wait.
    Hold hold(lock_);
    while (State() == State_Paused && pin.Flushes() == flushes) unpaused_.wait(hold);
    return State() != State_Paused;
}

void CCoZSink::WakePausedPins() {
    Hold hold(lock_);
    unpaused_.notify_all();
}

}    // namespace nolvaret
