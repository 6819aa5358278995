/*
 * Plays a media file through a filter graph and delivers what it yields through the packer.
 * Opening builds a GraphPlayback on the work pool within a time limit, connects it to this object
 * and only then stores it as the current one. Calls that play, stop or seek take a shared copy of
 * it under the lock and use it with the lock free, so a close on another thread can't destroy it
 * under them. Closing takes the stored graph out first, aborts openings under way, and then cuts
 * off, flushes and closes the graph.
 */
#include "readers/CCoZFileDS_I.h"

#include <nolvaret/Text.h>

#include <algorithm>
#include <cmath>

#include "foundation/Paths.h"
#include "framework/UsageRecords.h"
#include "graph/GraphOptions.h"
#include "packer/TargetOptions.h"
#include "platform/system/Waitable.h"
#include "platform/system/WorkPool.h"
#include "proptree/XmlReader.h"
#include "readers/GraphPlayback.h"

namespace nolvaret {

namespace {

constexpr double kFarthest = 1e9;    // seconds: behind every end, with room to count on

uint32_t LongestOpening(const XMLParse::XMLNodePtr& options, const std::string& path) {
    const bool isUrl = path.find("://") != path.npos;
    const int32_t wait = ReadOption(options, isUrl ? target_options::kOpenUrlWait : target_options::kOpenFileWait);
    // A negative option counts as no wait. Cast as it is, -1 would become 4294967295 milliseconds.
    return static_cast<uint32_t>(std::max(wait, 0));
}

// On the pool, since a disk that doesn't answer keeps the thread. `close` ends the wait too.
HRESULT BuildWithin(uint32_t milliseconds, const std::shared_ptr<GraphPlayback>& playback, const std::string& path,
                    const std::stop_token& close) {
    // Shared with the work on the pool, which may go on after a timeout and still write its result
    // here. For the same reason the work holds its own copies of the playback, the path and the
    // token.
    struct Building {
        HRESULT result = E_FAIL;
        Event isOver{Event::Manual};
    };
    const auto building = std::make_shared<Building>();
    QueueWork([building, playback, path, close] {
        building->result = ComCall([&] { return playback->Build(path, close); });
        building->isOver.Set();
    });
    // If the stop was requested before this line, the callback runs right here and the wait ends
    // at once. Its reference to `building` holds, as the destructor waits for a callback that is
    // running on another thread.
    const std::stop_callback onClose(close, [&] { building->isOver.Set(); });
    if (!building->isOver.Wait(milliseconds)) return Z_E_TIMEOUT;
    // The token is asked first: after a close the event may be set while the work is still
    // running, and `result` must not be read then.
    return close.stop_requested() ? E_ABORT : building->result;
}

}    // namespace

CCoZFileDS_I::CCoZFileDS_I() {
    InitPacker(false);
    Tree().Set("Decode", "Dshow");
    Tree().Set(graph_options::kRegisterGraph.path, graph_options::kRegisterGraph.declared);
}

std::shared_ptr<GraphPlayback> CCoZFileDS_I::Current() {
    Hold hold(lock_);
    return playback_;
}

// ---- Opening and closing ----

HRESULT CCoZFileDS_I::FileNameSet(const char16_t* path, const char16_t* params) {
    return ComCall([&] {
        if (Current()) return VFW_E_WRONG_STATE;
        const XMLParse::XMLNodePtr root = Tree().GetPropsNode();
        ParseAttributes(root, ToUtf8(params));
        // The attribute "parameters" may hold a list of its own. With parameters="a='1' b='2'" the
        // node "parameters" gets the attributes a and b, and the attribute goes, so that the
        // values aren't there twice.
        if (const std::string nested = GetNodeAttribute(root, "parameters", ""); !nested.empty()) {
            ParseAttributes(GetNode(root, "parameters", true), nested);
            root->RemoveAttribute("parameters");
        }
        // The params are in the tree by now, so the base gets only the path.
        return ReaderFile::FileNameSet(path, nullptr);
    });
}

HRESULT CCoZFileDS_I::PackerOpen_I(IUnknown* receiver) {
    return ComCall([&] {
        const std::string path = FileTarget();
        if (path.empty()) return VFW_E_WRONG_STATE;
        if (Current()) return S_FALSE;
        ReportAnalyticsEvent("DShow_ZFile", FindFileExtension(path), "Feature");
        const HRESULT hr = Open(path);
        if (FAILED(hr)) ReportAnalyticsEvent("DShow_ZFile_FAILED", FindFileExtension(path), "Feature");
        // Only the call that really opened the file sets its receiver; with S_FALSE the present
        // one stays. It has to happen out here, because PackerReceiverSet_I takes the lock that
        // Open holds.
        if (hr == S_OK && receiver) PackerReceiverSet_I(receiver, 0);
        return hr;
    });
}

HRESULT CCoZFileDS_I::Open(const std::string& path) {
    // Declared before the lock is taken: an unused graph is taken apart with the lock free.
    const auto playback = std::make_shared<GraphPlayback>(Tree().GetPropsNode());
    Hold hold(lock_);
    if (!openings_) openings_.emplace();
    // The token stays tied to its source when a close drops that source. So this opening notices
    // the close even if a later opening has made a new source meanwhile.
    const std::stop_token close = openings_->get_token();
    hold.unlock();
    if (HRESULT hr = BuildWithin(LongestOpening(Tree().GetPropsNode(), path), playback, path, close); FAILED(hr))
        return hr;
    Tree().Set("info::start_timecode", playback->StartTimecode());

    hold.lock();
    // Both checks are needed again under the lock: while the graph was built, a close may have
    // come, or another opening may have finished first. This graph is then dropped without being
    // connected.
    if (close.stop_requested()) return E_ABORT;
    if (playback_) return S_FALSE;
    if (HRESULT hr = playback->Connect(*this); FAILED(hr)) return hr;
    IZPackerImpl::PackerOpen_I(nullptr);
    playback->Gate().SetConnected(PackerReceiverGet_I(nullptr, nullptr) == S_OK);
    playback_ = playback;
    return S_OK;
}

HRESULT CCoZFileDS_I::PackerClose_I() {
    std::shared_ptr<GraphPlayback> playback;
    {
        Hold hold(lock_);
        // From here on other calls find nothing open, and a second close gets null and skips the
        // graph's part. That matters because FinalRelease and OwnersGone both end up here.
        std::swap(playback, playback_);
        if (openings_) openings_->request_stop();    // only stops a demuxer, which waits for nothing
        openings_.reset();
    }
    return ComCall([&] {
        if (playback) {
            // The graph is cut off before the flush, so that it adds nothing behind it, and is
            // closed only after the wait for a running delivery.
            playback->Disconnect();
            ReceiverPutFlush_I(nullptr, nullptr, 1);
        }
        IZPackerImpl::PackerClose_I();    // waits for a delivery, unless we are inside it
        if (playback) playback->Close();
        return S_OK;
    });
}

HRESULT CCoZFileDS_I::PackerReceiverSet_I(IUnknown* receiver, uint32_t flags) {
    // When the receiver is taken away, the gate closes before the base lets go of it; with a new
    // one it opens only after the base has accepted it.
    if (const auto playback = receiver ? nullptr : Current()) playback->Gate().SetConnected(false);
    const HRESULT hr = IZPackerImpl::PackerReceiverSet_I(receiver, flags);
    Hold hold(lock_);    // what is just being opened asks for the receiver under it
    if (playback_ && hr == S_OK) playback_->Gate().SetConnected(receiver != nullptr);
    return hr;
}

HRESULT CCoZFileDS_I::PackerFormatGet_I(Z_VID_PROPS* video, Z_AUD_PROPS* audio) {
    return Current() ? IZPackerImpl::PackerFormatGet_I(video, audio) : VFW_E_WRONG_STATE;
}

// ---- Playing ----

HRESULT CCoZFileDS_I::FilePlayStart() {
    const std::shared_ptr<GraphPlayback> playback = Current();
    return playback ? ComCall([&] { return playback->Start(); }) : VFW_E_WRONG_STATE;
}

HRESULT CCoZFileDS_I::FilePlayStop(double) {
    const std::shared_ptr<GraphPlayback> playback = Current();
    if (!playback) return VFW_E_WRONG_STATE;
    // The gate closes before the deliveries are aborted; the other way round a new one could start
    // in between. Stopping what wasn't playing gives S_FALSE.
    const bool played = playback->Gate().Play(false);
    PackerDeliveriesAbort_I();
    return played ? S_OK : S_FALSE;
}

HRESULT CCoZFileDS_I::FilePosSet(double position, double) {
    // std::clamp would let NaN through, and it has no integer value to convert to. Infinities are
    // fine: they become 0 and the farthest position.
    if (std::isnan(position)) return E_INVALIDARG;
    const std::shared_ptr<GraphPlayback> playback = Current();
    if (!playback) return VFW_E_WRONG_STATE;
    playback->SetPosition(ToRefTime(std::clamp(position, 0.0, kFarthest)));
    return S_OK;
}

HRESULT CCoZFileDS_I::FileInOutGet(double*, double*, double* duration) {
    // A caller that doesn't ask for the duration gets S_OK even when nothing is open.
    if (!duration) return S_OK;
    const std::shared_ptr<GraphPlayback> playback = Current();
    if (!playback) return VFW_E_WRONG_STATE;
    const std::optional<int64_t> length = playback->Duration();
    if (!length) return E_FAIL;    // as of a stream: the file object then takes it for endless
    *duration = ToSeconds(*length);
    return S_OK;
}

StreamSignal CCoZFileDS_I::SignalGet_I() {
    const std::shared_ptr<GraphPlayback> playback = Current();
    return playback ? playback->Signal() : StreamSignal::Good;
}

}    // namespace nolvaret
