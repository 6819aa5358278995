/*
 * Opens a media file or stream behind a COM reader, in a server process when a host grants one and
 * in this process otherwise, and passes its frames on through the packer it inherits. A name is
 * set first, then PackerOpen_I builds a source and a Playback, whose Output calls back into the
 * packer; single frames come from a second Playback that is kept between grabs. lock_ guards the
 * state and is held briefly, grabLock_ is held for a whole grab and is taken before lock_, never
 * after it. Calls from other threads work on a shared_ptr copied under lock_, so a close beside
 * them can't destroy the playback they use.
 */
#include "family/decoder/ZDecoderReader.h"

#include <nolvaret/BStr.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <map>

#include "family/decoder/LocalSource.h"
#include "family/decoder/MediaResults.h"
#include "family/decoder/OwnDescriptors.h"
#include "family/decoder/RemoteSource.h"
#include "foundation/TextTools.h"
#include "platform/com/Weak.h"

namespace nolvaret {
namespace {

// ToRefTime takes seconds, hence the division: 2500 ms become 2.5 s from now. The steady clock
// keeps a deadline right when the system time is set.
Playback::Deadline After(double milliseconds) {
    return std::chrono::steady_clock::now() + ToDuration(ToRefTime(milliseconds / 1000));
}

// Null without a playback and also for one with a local source, so callers test a single pointer.
// The result belongs to the playback and is good only while the caller holds that.
RemoteSource* RemoteOf(const std::shared_ptr<Playback>& playback) {
    return playback ? dynamic_cast<RemoteSource*>(&playback->Source()) : nullptr;
}

// One such name among the four is enough: Open then asks the host for no lease, even if the main
// target could be read by a server.
bool OnlyOpensHere(const std::string& target, const ReaderOptions& options) {
    const std::string names[] = {target, options.externalAudio.Get(), options.rightEye.Get(),
                                 options.captionFile.Get()};
    return std::any_of(std::begin(names), std::end(names), NamesOwnDescriptor);
}

}    // namespace

// How far the live streams had got that played last, by their addresses: a new connection to one that has stopped would
// take its last segments for new ones.
class ZDecoderReader::LiveEdges {
public:
    // One table for all readers of the process, so that a new reader finds what an earlier one has
    // noted for the same address.
    static LiveEdges& All() {
        static LiveEdges& all = *new LiveEdges;    // threads may outlive the statics
        return all;
    }
    // An unknown address gives a default Known. The entry is returned as a copy, since another
    // thread may clear the map once the lock is gone.
    LiveEdge::Known Of(const std::string& target) {
        Hold hold(lock_);
        const auto found = edges_.find(target);
        return found == edges_.end() ? LiveEdge::Known() : found->second;
    }
    void Note(const std::string& target, const MediaStatus& status) {
        // Without a segment there is nothing to tell, and an older entry for the address stays as
        // it is.
        if (status.newestSegment == 0) return;
        Hold hold(lock_);
        // The map is emptied rather than trimmed: with 1001 entries the next note clears all of
        // them and then adds its own. A lost entry only means that Of gives the default again.
        if (edges_.size() > kMost) edges_.clear();
        edges_[target] = {status.newestSegment, status.newestSince};
    }

private:
    static constexpr size_t kMost = 1000;

    Lock lock_;
    std::map<std::string, LiveEdge::Known> edges_ GUARDED_BY(lock_);
};

// One opening, for playing or for grabs.
struct ZDecoderReader::Opening {
    // Also chooses the time limit in Open and, in MakePlayback, whether there are an output, a
    // cover picture and a known live edge.
    bool isForGrabs = false;
    // Gets each playback before it opens, so that a close can end that; false gives up.
    std::function<bool(const std::shared_ptr<Playback>&)> announce;
    // Asked while a server is launched and right after it, when there may be no playback yet that
    // a close could end.
    std::function<bool()> isClosed;

    // Open fills in these three. Grab reads the deadline back, to spend what is left of it on the
    // frame.
    std::string target{};
    std::shared_ptr<ReaderHost> host{};
    Playback::Deadline deadline{};
};

// The way of the frames through our packer. It doesn't keep us alive, and we end on its thread when the last reference
// goes inside a put.
class ZDecoderReader::Output final : public FrameOutput {
public:
    explicit Output(ZDecoderReader* reader) : reader_(reader) {}

    // The strong reference lasts until the delivery has returned, so the reader can't vanish in
    // the middle of it. Once it is gone, E_ABORT is the answer.
    HRESULT PutFrame(IZFFrame_I* frame) override {
        ComPtr<ZDecoderReader> reader = reader_.Lock();
        return reader ? reader->PackerDeliverFrame_I(reader->Identity(), frame) : E_ABORT;
    }
    HRESULT PutEnd() override {
        ComPtr<ZDecoderReader> reader = reader_.Lock();
        return reader ? reader->PackerDeliverEOS_I(reader->Identity(), 0) : E_ABORT;
    }
    void PutFlush(bool begin) override {
        if (ComPtr<ZDecoderReader> reader = reader_.Lock())
            reader->ReceiverPutFlush_I(nullptr, reader->Identity(), begin ? 1 : 0);
    }
    void EndWaits() override {
        if (ComPtr<ZDecoderReader> reader = reader_.Lock()) reader->PackerDeliveriesAbort_I();
    }
    void Recall() override {
        if (ComPtr<ZDecoderReader> reader = reader_.Lock()) reader->PackerFramesRecall_I();
    }

private:
    const WeakPtr<ZDecoderReader> reader_;
};

// The options are built on this object's own property tree and shared with each source and
// playback made here.
ZDecoderReader::ZDecoderReader() : options_(std::make_shared<ReaderOptions>(Tree())) {
    InitPacker(true);
    Tree().Set(target_options::kDecoder.path, "ffmpeg");
}

// Also right for a reader that was never opened: PackerClose_I tests each playback before it uses
// it.
void ZDecoderReader::FinalRelease() { PackerClose_I(); }

// playback_ is set before its opening has finished, so isOpen_ decides whether it may be used for
// playing.
std::shared_ptr<Playback> ZDecoderReader::Current() {
    Hold hold(lock_);
    return isOpen_ ? playback_ : nullptr;
}

// For calls that must also reach a playback that is still opening, such as the kill of a server
// that hangs there.
std::shared_ptr<Playback> ZDecoderReader::CurrentOrOpening() {
    Hold hold(lock_);
    return playback_;
}

// Takes lock_ through Current, so callers ask before they hold lock_ themselves.
bool ZDecoderReader::IsBroken() {
    const auto playback = Current();
    return playback && playback->Source().IsBroken();
}

// ---- Opening and closing ----

HRESULT ZDecoderReader::FileNameSet(const char16_t* path, const char16_t* params) {
    return ComCall([&] {
        {
            Hold hold(lock_);
            // Open has copied the name, or will soon: a change now would leave target_ telling of
            // another file than the one that plays.
            if (playback_ || opening_) return MEDIA_E_WRONG_STATE;
            target_ = ToUtf8(path);
        }
        // Null leaves the options as they are.
        if (params) options_->Replace(ToUtf8(params));
        // The kept grabber shows the old file. lock_ had to be released first: FileFrameGet holds
        // grabLock_ while it takes lock_, and the opposite order here could deadlock.
        Hold hold(grabLock_);
        if (std::shared_ptr<Playback> old = std::exchange(grabber_, nullptr)) old->Close();
        return S_OK;
    });
}

HRESULT ZDecoderReader::FileNameGet(BSTR* path) {
    if (!path) return E_POINTER;
    *path = nullptr;
    if (IsBroken()) return Z_E_PEER_GONE;    // so it is never taken for the same file again
    Hold hold(lock_);
    *path = BStr(target_).Detach();
    return S_OK;
}

WantedFormat ZDecoderReader::Wanted() {
    WantedFormat wanted;
    wanted.pixels = Formats().GetVideo(eZFT_Convert).fccType;
    const int bits = Formats().GetAudio(eZFT_Convert).nBitsPerSample;
    // A depth that isn't listed leaves the default of WantedFormat: 8 changes nothing, and -32 is
    // taken as it is.
    for (int known : {16, 24, 32, -32})
        if (bits == known) wanted.bits = bits;
    if (bits == 20) wanted.bits = 24;    // in which it lies
    return wanted;
}

// Takes over the lease: with one the source is remote, without one it reads in this process. The
// playback isn't opened yet, so that it can be announced first.
std::shared_ptr<Playback> ZDecoderReader::MakePlayback(const Opening& opening, ServerLease server) {
    WantedFormat wanted = Wanted();
    wanted.showCover = opening.isForGrabs;
    // Read before the lease is moved away below, after which `server` would be empty.
    const bool plays = !opening.isForGrabs, isWatched = server && opening.host->IsWatched();
    const LiveEdge::Known known = plays ? LiveEdges::All().Of(opening.target) : LiveEdge::Known();
    std::unique_ptr<MediaSource> source;
    if (server) {
        source = std::make_unique<RemoteSource>(std::move(server), opening.host, opening.target, options_, wanted,
                                                plays, known);
    } else {
        auto local = std::make_unique<LocalSource>(opening.target, options_, wanted, plays);
        local->BeginBehind(known);
        source = std::move(local);
    }
    // Grabs have no output, so nothing of theirs gets into the packer.
    return std::make_shared<Playback>(std::move(source), options_, plays ? std::make_shared<Output>(this) : nullptr,
                                      isWatched);
}

// Only a failed launch leads into this process: never a file that has killed a server.
HRESULT ZDecoderReader::Open(Opening& opening) {
    bool needsServer;
    {
        // Copied together, so the rest runs without the lock and a close needn't wait for the
        // opening.
        Hold hold(lock_);
        opening.target = target_;
        opening.host = host_;
        needsServer = needsServer_;
    }
    if (opening.target.empty()) return MEDIA_E_WRONG_STATE;
    const bool isHosted = opening.host && !OnlyOpensHere(opening.target, *options_);
    ServerLease server = isHosted ? opening.host->Launch(false, opening.isClosed) : nullptr;
    // Asked before the missing lease is judged: a launch ended by a close must not lead to an
    // opening in this process.
    if (opening.isClosed()) return E_ABORT;
    // A successor has needsServer_ set and fails here rather than read the file in this process.
    if (!server && needsServer) return FILE_E_SERVER_ENDED;

    const bool isUrl = opening.target.find("://") != std::string::npos;
    const double wait = isUrl ? options_->openUrlWait.Get() : options_->openFileWait.Get();
    // Set once, after the first launch and before the loop: that launch costs nothing of it, but a
    // second try has only what the first one and the relaunch have left.
    opening.deadline = After(opening.isForGrabs ? options_->GrabWait() : wait);
    // Two rounds at most, as triesAgain needs isFirstTry.
    for (bool isFirstTry = true;; isFirstTry = false) {
        const std::shared_ptr<Playback> playback = MakePlayback(opening, std::move(server));
        // A refused playback is closed below like a failed one, and E_ABORT never leads to another
        // try.
        const HRESULT hr = opening.announce(playback) ? playback->Open(opening.deadline) : E_ABORT;
        if (SUCCEEDED(hr)) return hr;
        RemoteSource* remote = RemoteOf(playback);
        if (remote && hr == Z_E_TIMEOUT) remote->Kill();
        playback->Close();
        const bool triesAgain = hr == Z_E_PEER_FAILED && isFirstTry && remote && remote->DeservesAnotherTry();
        server = triesAgain ? opening.host->Launch(true, opening.isClosed) : nullptr;
        // Whatever error the opening gave, a source that has hung or couldn't be read is reported
        // as a timeout.
        const bool isLate = remote && (remote->HasHung() || remote->IsUnreadable());
        // The loop must end without a new lease: MakePlayback would turn an empty one into a local
        // source.
        if (!server) return isLate ? Z_E_TIMEOUT : hr;
    }
}

HRESULT ZDecoderReader::PackerOpen_I(IUnknown* receiver) {
    return ComCall([&] {
        if (IsBroken()) return Z_E_PEER_GONE;
        std::shared_ptr<Playback> playback;
        Opening opening;
        // Check and store happen under one lock. So a close either comes first, and this returns
        // false, or it finds playback_ and can end it. The rate is set under the same lock, so
        // that one set meanwhile isn't lost.
        opening.announce = [&](const std::shared_ptr<Playback>& next) {
            playback = next;
            Hold hold(lock_);
            // The address of the local Opening serves as a token: PackerClose_I clears opening_,
            // and from then on the comparison fails.
            if (opening_ != &opening) return false;
            next->SetRate(rate_);
            playback_ = next;
            return true;
        };
        opening.isClosed = [&] {
            Hold hold(lock_);
            return opening_ != &opening;
        };
        {
            Hold hold(lock_);
            // A second call doesn't wait for the opening that is under way.
            if (playback_ || opening_) return S_FALSE;
            opening_ = &opening;
        }
        // However Open ends, control has to reach the block below: opening_ points to a local of
        // this call and must not outlive it.
        const HRESULT hr = ComCall([&] { return Open(opening); });
        // The base gets no receiver yet. That is connected at the end, when the formats are known.
        if (SUCCEEDED(hr)) IZPackerImpl::PackerOpen_I(nullptr);
        {
            Hold hold(lock_);
            if (opening_ != &opening) return E_ABORT;    // closed meanwhile
            opening_ = nullptr;
            isOpen_ = SUCCEEDED(hr);
            if (FAILED(hr)) playback_.reset();
            // A receiver set during the opening found isOpen_ false and only left hasReceiver_
            // behind, which is made good here.
            if (isOpen_) playback->SetConnected(hasReceiver_);
        }
        if (FAILED(hr)) return hr;
        // Needs isOpen_, since RefreshProps works on Current.
        DescribeMedia(*playback);
        if (receiver) PackerReceiverSet_I(receiver, 0);
        return S_OK;
    });
}

HRESULT ZDecoderReader::PackerClose_I() {
    std::shared_ptr<Playback> playback, grabbing;
    std::string target;
    {
        Hold hold(lock_);
        target = target_;
        playback = std::exchange(playback_, nullptr);
        grabbing = grabbing_.lock();
        // Two signs for two kinds of opening: the counter ends that of a grab, the cleared token
        // that of playing. If Grab began at 4 and finds 5, it gives up.
        ++closes_;
        opening_ = nullptr;
        isOpen_ = hasReceiver_ = false;
    }
    // Noted before the close, while the source can still tell its status, so that the next opening
    // of the address begins behind it.
    if (playback) LiveEdges::All().Note(target, playback->Source().Status());
    if (playback) playback->Close();
    if (grabbing) grabbing->Close();                     // or its grab would hold us up
    const HRESULT hr = IZPackerImpl::PackerClose_I();    // ends a put, and waits for it unless we are inside
    // Only now, because a put may have been running until the call above.
    if (playback) playback->WaitClosed();
    // Grab holds this lock throughout, so it is taken last, after its playback has been closed.
    Hold hold(grabLock_);
    if (std::shared_ptr<Playback> grabber = std::exchange(grabber_, nullptr)) grabber->Close();
    return hr;
}

HRESULT ZDecoderReader::PackerReceiverSet_I(IUnknown* receiver, uint32_t flags) {
    // The playback is disconnected before the base lets the receiver go, and connected below only
    // after the base has the new one, so it never counts as connected without one.
    if (!receiver)
        if (auto playback = Current()) playback->SetConnected(false);
    const HRESULT hr = IZPackerImpl::PackerReceiverSet_I(receiver, flags);
    std::shared_ptr<Playback> playback;
    {
        Hold hold(lock_);
        hasReceiver_ = receiver != nullptr;
        playback = isOpen_ ? playback_ : nullptr;
    }
    if (playback && receiver && hr == S_OK) playback->SetConnected(true);
    return hr;
}

// ---- Playing ----

HRESULT ZDecoderReader::FilePlayStart() {
    auto playback = Current();
    if (!playback) return MEDIA_E_WRONG_STATE;
    return playback->Play(true) ? S_OK : S_FALSE;
}

HRESULT ZDecoderReader::FilePlayStop(double) {
    auto playback = Current();
    if (!playback) return MEDIA_E_WRONG_STATE;
    playback->Play(false);
    return S_OK;
}

HRESULT ZDecoderReader::FilePosSet(double position, double preroll) {
    // NaN compares false with everything, so no later range check could be relied on to catch it.
    if (std::isnan(position)) return E_INVALIDARG;
    auto playback = Current();
    if (!playback) return MEDIA_E_WRONG_STATE;
    return ComCall([&] {
        playback->SetPosition(position, preroll);
        return S_OK;
    });
}

HRESULT ZDecoderReader::FileInOutGet(double*, double*, double* duration) {
    auto playback = Current();
    if (!playback) return MEDIA_E_WRONG_STATE;
    const int64_t length = playback->Source().Status().duration;
    // An unknown length is an error, and `duration` is then left untouched.
    if (length <= 0) return E_FAIL;
    if (duration) *duration = ToSeconds(length);
    return S_OK;
}

HRESULT ZDecoderReader::FileRateSet(double rate) {
    // Written this way round to refuse NaN along with 0. Negative rates pass.
    if (!(std::abs(rate) > 0)) return E_INVALIDARG;    // a pause is the object's affair
    std::shared_ptr<Playback> playback;
    {
        Hold hold(lock_);
        // Kept even when nothing is open: the next opening hands it to its playback.
        rate_ = rate;
        playback = playback_;
    }
    if (playback) playback->SetRate(rate);
    return S_OK;
}

HRESULT ZDecoderReader::FileRateGet(double* rate) {
    if (!rate) return E_POINTER;
    if (IsBroken()) return Z_E_PEER_GONE;
    Hold hold(lock_);
    *rate = rate_;
    return S_OK;
}

HRESULT ZDecoderReader::FileFrameGet(double position, double, IZFrame** frame) {
    if (!frame) return E_POINTER;
    *frame = nullptr;
    return ComCall([&] {
        // Held for the whole grab, so grabs come one after the other and grabber_ can't be changed
        // beneath them.
        Hold hold(grabLock_);
        if (IsBroken()) return Z_E_PEER_GONE;
        const HRESULT hr = Grab(position, frame);
        // The next grab then opens anew with another server. A failed opening doesn't come in
        // here, as grabber_ is still empty, and a local grabber is kept even after a timeout.
        if (RemoteSource* remote = RemoteOf(grabber_); remote && (hr == Z_E_TIMEOUT || hr == Z_E_PEER_GONE)) {
            remote->Kill();
            std::exchange(grabber_, nullptr)->Close();
        }
        return hr;
    });
}

// One limit for all of it, the opening included.
HRESULT ZDecoderReader::Grab(double position, IZFrame** frame) {
    // Counts only when a grabber is there already. Otherwise the deadline of the opening replaces
    // it.
    Playback::Deadline deadline = After(options_->GrabWait());
    if (!grabber_) {
        std::shared_ptr<Playback> playback;
        Opening opening;
        opening.isForGrabs = true;
        Hold hold(lock_);
        const uint64_t closes = closes_;
        // Released by hand, because the two functions below take lock_ themselves during Open.
        hold.unlock();
        opening.announce = [&, closes](const std::shared_ptr<Playback>& next) {
            playback = next;
            Hold hold(lock_);
            if (closes_ != closes) return false;
            // Lets PackerClose_I reach this playback without grabLock_, which is held here.
            grabbing_ = next;
            return true;
        };
        opening.isClosed = [&, closes] {
            Hold hold(lock_);
            return closes_ != closes;
        };
        if (HRESULT hr = Open(opening); FAILED(hr)) return hr;
        // Kept only after a successful opening. Even one refused below stays, so the next grab
        // gets the same answer without opening again.
        grabber_ = std::move(playback);
        deadline = opening.deadline;
    }
    if (grabber_->Source().IsNetwork()) return FILE_E_NETWORK;
    if (grabber_->Source().Status().videoTracks == 0) return FILE_E_NO_VIDEO;
    return grabber_->Grab(position, deadline, frame);
}

// ---- In a server ----

HRESULT ZDecoderReader::HostSet_I(std::shared_ptr<ReaderHost> host) {
    Hold hold(lock_);
    // By swapping, the old host is released with the parameter, after the lock. An opening under
    // way keeps the host it has copied.
    host_.swap(host);
    return S_OK;
}

HRESULT ZDecoderReader::ServerGet_I(uint32_t* process) {
    const auto playback = CurrentOrOpening();
    RemoteSource* remote = RemoteOf(playback);
    *process = remote ? remote->ProcessId() : 0;
    return remote ? S_OK : S_FALSE;
}

HRESULT ZDecoderReader::ServerKill_I() {
    const auto playback = CurrentOrOpening();
    RemoteSource* remote = RemoteOf(playback);
    if (remote) remote->Kill();
    return remote ? S_OK : S_FALSE;
}

HRESULT ZDecoderReader::PendingPositionGet_I(double* position) {
    const auto playback = Current();
    const std::optional<double> pending = playback ? playback->PendingPosition() : std::nullopt;
    *position = pending.value_or(0);
    return pending ? S_OK : S_FALSE;
}

// -1 stands for no playback, so it comes with S_FALSE.
HRESULT ZDecoderReader::NextPositionGet_I(double* position) {
    const auto playback = Current();
    *position = playback ? playback->NextPosition() : -1;
    return playback ? S_OK : S_FALSE;
}

HRESULT ZDecoderReader::AtEndGet_I() {
    const auto playback = Current();
    return playback && playback->IsAtEnd() ? S_OK : S_FALSE;
}

StreamSignal ZDecoderReader::SignalGet_I() {
    const auto playback = CurrentOrOpening();
    if (!playback) return StreamSignal::Good;
    const MediaStatus status = playback->Source().Status();
    const auto signal = static_cast<StreamSignal>(status.signal);
    if (!status.hasStopped) return signal;
    Hold hold(lock_);
    const std::string target = target_;
    // Released before the table takes its own lock, so the two are never held together.
    hold.unlock();
    LiveEdges::All().Note(target, status);    // first: it may be called anew beside this connection
    // A stopped stream is at least HungUp, and a signal that ranks higher stays. This relies on
    // the order of the enumerators.
    return std::max(signal, StreamSignal::HungUp);
}

int64_t ZDecoderReader::SilenceGet_I() {
    const auto playback = Current();
    return playback ? playback->Starves() : 0;
}

bool ZDecoderReader::HasJustBegun_I() {
    const auto playback = CurrentOrOpening();
    return playback && playback->Source().Status().hasJustBegun;
}

bool ZDecoderReader::IsRewritten_I() {
    const auto playback = Current();
    return playback && playback->Source().Status().isRewritten;
}

// The status carries these results as plain numbers. An option that is none of the three gives 0,
// which is S_OK.
HRESULT ZDecoderReader::CompanionCheck_I(std::string_view option) {
    const auto playback = Current();
    const MediaStatus media = playback ? playback->Source().Status() : MediaStatus();
    return static_cast<HRESULT>(option == target_options::kExternalAudio.path ? media.lacksSound
                                : option == target_options::kRightEye.path    ? media.lacksEye
                                : option == target_options::kCaptionFile.path ? media.lacksCaptions
                                                                              : 0);
}

HRESULT ZDecoderReader::StreamEnd_I() {
    const auto playback = Current();
    // Only a playback whose source has broken may be ended this way; a healthy one is refused.
    if (!playback || !playback->Source().IsBroken()) return MEDIA_E_WRONG_STATE;
    playback->EndStream();
    return S_OK;
}

HRESULT ZDecoderReader::SuccessorCreate_I(IZPacker_I** reader) {
    return ComCall([&] {
        ComPtr<ZDecoderReader> next = MakeObject<ZDecoderReader>();
        // Copied by value into the tree of the new reader, so later changes to one don't reach the
        // other.
        next->options_->FromList(options_->ToList());
        // A disk that doesn't answer the reading isn't given the time of an opening again.
        const auto playback = Current();
        const RemoteSource* remote = RemoteOf(playback);
        const bool isUnreadable = remote && remote->IsUnreadable();
        // Only ever shortens the wait: 10000 for opening and 3000 for reading give 3000, while
        // 2000 for opening stays 2000.
        if (isUnreadable || (remote && remote->HasHung()))
            next->options_->openFileWait.Set(std::min(options_->openFileWait.Get(), options_->readFileWait.Get()));
        const Z_AV_PROPS wanted = Formats().GetSlot(eZFT_Convert);
        next->FormatVideoSet(eZFT_Convert, &wanted.vidProps);
        next->FormatAudioSet(eZFT_Convert, &wanted.audProps);
        // The locks of the two readers are taken one after the other, never both at once, so no
        // order between them is needed.
        Hold own(lock_);
        std::string target = target_;
        std::shared_ptr<ReaderHost> host = host_;
        own.unlock();
        {
            Hold hold(next->lock_);
            next->target_ = std::move(target);
            next->host_ = std::move(host);
            next->needsServer_ = true;
        }
        *reader = next.Detach();
        // The successor is handed out in both cases; S_FALSE adds that the old source couldn't be
        // read.
        return isUnreadable ? S_FALSE : S_OK;
    });
}

// ---- Properties ----

void ZDecoderReader::DescribeMedia(Playback& playback) {
    const MediaStatus media = playback.Source().Status();
    Z_AV_PROPS input = playback.Format(), output{};
    PackerFormatSet_I(nullptr, nullptr, &input);
    Formats().ResolveOutputFormat(&input, &output);

    PropertyTree& tree = Tree();
    // Drops what the medium opened before has left there. The two values set next are written only
    // at an opening, the others at each refresh.
    RemoveNode(tree.GetPropsNode(), "info");
    tree.Set("info::ts_programs", static_cast<int32_t>(media.programs));
    tree.Set("info::network", media.isNetwork != 0);
    RefreshProps();
}

void ZDecoderReader::RefreshProps() {
    auto playback = Current();
    if (!playback) return;
    PropertyTree& tree = Tree();
    const MediaStatus media = playback->Source().Status();
    tree.Set("info::video_tracks", static_cast<int32_t>(media.videoTracks));
    tree.Set("info::audio_tracks", static_cast<int32_t>(media.audioTracks));
    tree.Set("info::subtitle_tracks", static_cast<int32_t>(media.subtitleTracks));
    tree.Set("info::play_while_rec", media.grows != 0);
    tree.Set("info::start_timecode", media.timecode);
    tree.Set("info::cc_type", media.captionType);

    // From bytes to kilobits: 250000 become 2000.
    auto kilobits = [](int64_t bytes) { return std::round(double(bytes) * 8 / 1000); };
    const double all = std::round(double(media.bitRate) / 1000);
    // The rate of the whole file goes first. If it is missing or rounds to 0, as 400 bits do, the
    // sum of the three parts takes its place.
    tree.Set("info::kbps_avg", all > 0 ? all : kilobits(media.videoRate + media.audioRate + media.dataRate));
    tree.Set("info::kbps_avg_video", kilobits(media.videoRate));
    tree.Set("info::kbps_avg_audio", kilobits(media.audioRate));
    tree.Set("info::kbps_avg_data", kilobits(media.dataRate));

    tree.Set("info::buffer_video", ToSeconds(media.bufferedVideo));
    tree.Set("info::buffer_audio", ToSeconds(media.bufferedAudio));
    tree.Set("buffer.video", ToSeconds(media.bufferedVideo));
    tree.Set("buffer.audio", ToSeconds(media.bufferedAudio));
    tree.Set("buffer.data", ToSeconds(media.bufferedData));
    tree.Set("buffer.sub", ToSeconds(media.bufferedSubtitles));
    tree.Set("buffer.frames", playback->FramesWaiting());
}

HRESULT ZDecoderReader::PropsGet(const char16_t* name, BSTR* value) {
    const std::string path = ToUtf8(name);
    // These values are brought up to date only when someone asks. The prefix is matched in any
    // case, and an empty name counts too.
    if (path.empty() || StartsWithNoCase(path, "info") || StartsWithNoCase(path, "buffer.")) RefreshProps();
    return IZPropsImpl::PropsGet(ReaderOptions::PathOf(name).c_str(), value);
}

HRESULT ZDecoderReader::PropsSet(const char16_t* name, const char16_t* value) {
    return IZPropsImpl::PropsSet(ReaderOptions::PathOf(name).c_str(), value);
}

HRESULT ZDecoderReader::OnPropsSet(std::string_view path, std::string_view) {
    const auto playback = CurrentOrOpening();
    if (!playback) return S_OK;
    // Also told to a source that is still opening, while the choice of streams below waits for an
    // open one.
    playback->Source().OptionsChanged();
    // Everything else is read when it counts.
    if (FindNameIndex({"audio_track", "video_track", "ts_program"}, path) >= 0 && Current()) playback->ChooseStreams();
    return S_OK;
}

}    // namespace nolvaret
