// Where the file object plays: its position and range, and how fast it goes through them.
#include <algorithm>
#include <cmath>

#include "fileobject/FileTurn.h"
#include "fileobject/PlayRangeEnd.h"
#include "fileobject/PlayerSetup.h"
#include "formats/FrameDuration.h"
#include "formats/VideoFormats.h"
#include "foundation/FrameRuntime.h"
#include "foundation/Paths.h"
#include "foundation/PlaybackRate.h"
#include "foundation/ValueText.h"
#include "framework/UsageRecords.h"
#include "proptree/OptionAccess.h"

namespace nolvaret {

using XMLParse::XMLNodePtr;

namespace {

constexpr double kSlowest = 0.01;                      // a lower rate is a pause
constexpr double kNormal = 1.01;                       // a higher one leaves out pictures, and others stand longer
constexpr int64_t kDurationAge = 30 * kMillisecond;    // of a file that still grows

}    // namespace

HRESULT CCoZFile::FilePosGet(double* position) {
    if (position) *position = position_;
    return S_OK;
}

HRESULT CCoZFile::FilePosSet(double position, double preroll) {
    if (std::isnan(position) || std::isnan(preroll)) return E_INVALIDARG;
    departure_.SetOver(false);
    return ComCall([&] {
        ForgetSteps_I();
        if (position < 0 && FastRewind()) return S_OK;
        // An object that doesn't play may just be opening the reader that this is for.
        std::optional<ReadGuard> hold;
        if (!IsPlaying()) hold.emplace(ObjectLock());
        for (;;) {
            const double target = ClampPosition(position);
            if (IsBehindLastShown(position)) return S_FALSE;
            stretch_.Begin();
            ComPtr<IZPacker_I> reader = readers_.Current();
            ComPtr<IZFile> file = reader.As<IZFile>();
            if (!file) {
                pendingIn_ = position < 0 ? -1 : target;
                if (target >= 0) position_ = target;    // a rate or an option may come before the first frame
                return S_FALSE;
            }
            HRESULT hr = file->FilePosSet(PlaceForReader(target), preroll);
            if (readers_.Current() != reader) continue;    // it has just given way to another one
            if (SUCCEEDED(hr) && target >= 0) position_ = target;
            return hr;
        }
    });
}

// For a reader: of the pictures that play, the one there or the nearest. Below 0 stays the beginning.
double CCoZFile::PlaceForReader(double position) {
    return position < 0 ? position : PresentRange().Nearest(position, InputRate());
}

// Of a film that was interrupted there, and now only ends: a position would lead to that picture once more.
bool CCoZFile::IsBehindLastShown(double position) {
    return stretch_.Get().onlyEnds && rate_ > 0 && position > position_ + FrameLength() / 2 && !StandsInPause();
}

FilmRange CCoZFile::PresentRange() {
    return FilmRange::Of(options_->in.Get(), options_->out.Get(), IsStillWritten() ? 0 : options_->duration.Get());
}

double CCoZFile::ClampPosition(double position) {
    const FilmRange range = PresentRange();
    if (rate_ <= 0 && position < 0) return range.HasOut() ? range.out : kFromEnd;
    return std::min(std::max({position, range.in, 0.0}), range.Latest());
}

// Where play begins there may stand a reader already. False: there is none, or it isn't ready.
bool CCoZFile::FastRewind() {
    if (!TakeFastRewind()) return false;
    Turn turn(*this, "FastRewind");
    if (!turn || !IsPlaying() || !readers_.OtherIsAtStart(TargetPath())) return false;
    return SUCCEEDED(GoToNextPass());
}

HRESULT CCoZFile::FileInOutSet_I(double in, double out) {
    {
        LockGuard hold(PropsLock(), "FileInOutSet");
        options_->in.Set(in);
        options_->out.Set(out);
        // They would win at the next opening.
        Tree().GetPropsNode("file")->RemoveAttributes({"tc_in", "tc_out", "in_text", "out_text"});
    }
    return FollowRange();
}

HRESULT CCoZFile::FollowRange() {
    readers_.StartHasMoved();
    if (HasNewEnd()) stretch_.HasMore();
    if (IsTimedByList()) {
        if (IsPlaying()) GoOnBehindOldEnd();
        return S_OK;
    }
    const double position = position_;
    const FilmRange range = PresentRange();
    const bool isBefore = position < range.in, isOutside = isBefore || position > range.Latest();
    const bool isOver = range.IsBehind(position, rate_);
    // What runs has left its range and ends with its next frame: a jump would show an old picture first. So does an
    // advert that a client ends in a pause, by a range without room for a picture. News go back to their film at once.
    const bool isEnded = range.HasOut() && EndForPictures(range.in, range.out) > range.out;
    const bool stands = StandsInPause() && (!isEnded || programme_.IsInterrupted());
    const bool runsOut = isOver && IsPlaying() && !stands;
    const bool hasEnded = stretch_.Get().HasEnded();
    if (runsOut && hasEnded) return S_OK;
    // A closed film begins at its in point, wherever it was left.
    const bool rests = !readers_.Current() && !readers_.IsOpening() && pendingIn_ < 0;
    if (rests) {
        position_ = ClampPosition(position);
        return S_OK;
    }
    if (isOutside && !runsOut &&
        departure_.Get().fade == Departure::None) {    // that is seen; the list sends it back into its range
        const double nearest = isBefore ? range.in : range.out, inside = isBefore ? kMargin : -kMargin;
        HRESULT hr = FilePosSet(nearest + (isOver ? inside : 0), 0);
        if (hasEnded && isOver) stretch_.Set(&ShownStretch::endsAgain, true);
        return FAILED(hr) ? hr : S_OK;
    }
    if (IsPlaying()) GoOnBehindOldEnd();
    return S_OK;
}

// The range ends later now, or not at all.
void CCoZFile::GoOnBehindOldEnd() {
    if (const ShownStretch shown = stretch_.Get(); shown.HasEnded()) {
        if (shown.reached == ShownStretch::MediaEnded || !(IsTimedByList() || HasNewEnd())) return;
        stretch_.Begin();    // it rests at the old out point
        if (ContinueFromLastFrame()) return;
    }
    if (auto reader = readers_.Current().As<IZFile>()) reader->FilePlayStart();
}

double CCoZFile::TimecodeRate() {
    const double rate = InputRate();
    const bool isSound = rate <= 0 && Formats().GetAudio(eZFT_Input).nChannels > 0;
    return isSound ? kRateWithoutPictures : rate;
}

// The opening turns them into seconds.
HRESULT CCoZFile::KeepInOutTC(const Z_TIMECODE* in, const Z_TIMECODE* out) {
    if (readers_.Current()) return FILE_E_WRONG_STATE;    // no opening would read them
    LockGuard hold(PropsLock(), "FileInOutSetTC");
    const XMLNodePtr file = Tree().GetPropsNode("file");
    for (auto [name, point] : {std::pair("tc_in", in), std::pair("tc_out", out)})
        if (point) SetNodeAttribute(file, name, FormatPoint(*point));
    return S_OK;
}

HRESULT CCoZFile::FileInOutGet(double* in, double* out, double* duration) {
    return ComCall([&] {
        {
            ReadGuard hold(PropsLock());    // or only one of two new points might be seen
            if (in) *in = options_->in.Get();
            if (out) *out = options_->out.Get();
        }
        if (!duration) return S_OK;
        *duration = options_->duration.Get();
        const ComPtr<IZFile> reader = readers_.Current().As<IZFile>();
        if (!reader || durationAge_.GetTime() <= kDurationAge) return S_OK;
        durationAge_.SetTime(0);
        std::string answer;
        const bool grows = PropsGetAny(reader.Get(), "info::play_while_rec", &answer) == S_OK && ParseBoolText(answer);
        if (grows) options_->stillRecorded.Set(true);    // its opening may have been too short to see that
        if (!options_->stillRecorded.Get()) return S_OK;
        programme_.SetWhole(!grows);
        double now = 0;
        if (SUCCEEDED(reader->FileInOutGet(nullptr, nullptr, &now)) && now > 0) options_->duration.Set(*duration = now);
        if (FrameGrabber* grabber = grabber_.Made()) grabber->TargetGrew();
        return S_FALSE;
    });
}

// Its reader doesn't know the client's "start_timecode". The frame may be on air in another object, so that one stays.
ComPtr<IZFrame> CCoZFile::WithGivenTimecode(const ComPtr<IZFrame>& frame) {
    Z_TIME time{};
    frame->FrameTimeGet(&time);
    const Z_TIMECODE given = TimeToTimecode(ToSeconds(time.rtStartTime));
    ComPtr<IZFFrame_I> own;
    if (Tree().Get("file::start_timecode", "").empty() || !IsValidTimecode(given) ||
        FAILED(CloneFrame(frame.As<IZFFrame_I>().Get(), own.Put(), eZFC_Reference)))
        return frame;
    time.tcFrame = given;
    own->FrameTimeSet(&time);
    return own.As<IZFrame>();
}

HRESULT CCoZFile::FileFrameGet(double position, double preroll, IZFrame** frame) {
    if (!frame) return E_POINTER;
    *frame = nullptr;
    if (std::isnan(position) || std::isnan(preroll)) return E_INVALIDARG;
    return ComCall([&] {
        if (Tree().Get("file::info::network", false)) return FILE_E_NETWORK;
        const Z_VID_PROPS video = Formats().GetVideo(eZFT_Input);
        if (GetState() > eZS_Closed && !IsVideoPropsDefined(&video) && Tree().Get("file::info::video_tracks", 0) < 1)
            return FILE_E_NO_VIDEO;
        ComPtr<IZFrame> grabbed;
        const HRESULT hr = grabber_.Get(Tree()).GetFrame(TargetPath(), position, preroll, grabbed.Put());
        *frame = (grabbed ? WithGivenTimecode(grabbed) : grabbed).Detach();
        return hr;
    });
}

HRESULT CCoZFile::FileRateGet(double* rate) {
    if (!rate) return E_POINTER;
    *rate = rate_;
    return S_OK;
}

HRESULT CCoZFile::FileRateSet(double rate) {
    if (!IsPlaybackRate(rate)) return E_INVALIDARG;
    return ComCall([&] {
        const bool resume = pausedByRate_;
        if (std::abs(rate_ - rate) < 0.001 && !resume) return S_FALSE;
        if (std::abs(rate) < kSlowest) {
            if (GetState() != eZS_Paused) FilePlayPause(0);    // which would be a step
            pausedByRate_ = true;
            return S_OK;
        }
        // News that have only shown the picture at their end.
        const double shown = std::abs(BeginningOf(Tree().GetPropsNode("file")) - position_);
        const bool hasJustBegun = programme_.IsInterrupted() && shown < 1.5 * FrameLength();
        const bool waits = programme_.IsInterrupted() && stretch_.Get().reached == ShownStretch::Begins;
        const bool turned = std::signbit(rate_.load()) != std::signbit(rate);
        const std::optional<double> stepped =
            turned ? TurnSteps_I(position_, std::copysign(FrameLength(), rate_)) : std::nullopt;
        const double before = rate_.exchange(rate);
        const uint64_t turn = turned ? stretch_.Begin({.isTurning = true}) : 0;
        PassRate();
        stretch_.HasTurned(turn);
        if (turned && rate < 0) ReportAnalyticsEvent("reverse", FindFileExtension(TargetPath()), "Feature");
        if (turned) PackerDeliveriesAbort_I();    // a frame that waits for its turn is one of the old direction
        const std::optional<double> ahead = turned ? FindRangeAhead() : std::nullopt;
        if (turned && (waits || (rate > 0 && hasJustBegun)))
            FilePosSet(-1, 0);
        else if (ahead || stepped)
            FilePosSet(ahead ? *ahead : *stepped, 0);
        else if (std::abs(before) > kNormal && StandsInPause())
            ShowLastFrameAnew();
        else if (turned)
            ContinueFromLastFrame();
        WriteOption(Tree(), player_options::kPlaybackRate, rate, "object");
        PrepareNextAnew();
        if (resume) FilePlayStart();
        return S_OK;
    });
}

// Where the range begins in this direction, if the film stands before that: its marks have moved, and it would have
// ended there the other way.
std::optional<double> CCoZFile::FindRangeAhead() {
    if (IsTimedByList() || departure_.Get().fade != Departure::None) return std::nullopt;
    const FilmRange range = PresentRange();
    const bool isAhead = range.IsBehind(position_ + std::copysign(kMargin, rate_), -rate_);
    return isAhead ? std::optional(range.Beginning(rate_)) : std::nullopt;
}

// To the reader that plays; of two changes at once the later one holds.
void CCoZFile::PassRate() {
    ComPtr<IZFile> reader = readers_.Current().As<IZFile>();
    if (!reader) return;
    for (double given = 0; given != rate_;) {
        given = rate_;
        reader->FileRateSet(given);
    }
}

// With a buffer the reader is ahead of what is shown, or has heard of an end: it goes on beside the last frame, and in
// a pause with that frame. False: there is none.
bool CCoZFile::ContinueFromLastFrame() {
    int32_t room = 0;
    if (CDeqActive* buffer = FrameBuffer()) buffer->GetCount(&room);
    if (room <= 0) return false;
    return StandsInPause() ? ShowLastFrameAnew() : GoBesideLastFrame();
}

double CCoZFile::FrameLength() { return FrameDurationFromRate(InputRate(), 400000) / kSecond; }

bool CCoZFile::GoBesideLastFrame() {
    ComPtr<IZFile> reader = readers_.Current().As<IZFile>();
    if (!reader) return false;
    double place = position_ + std::copysign(FrameLength(), rate_) + kMargin;
    if (place < 0) {    // that was the first picture, and below 0 is where play begins
        stretch_.Set(&ShownStretch::onlyEnds, true);
        place = 0;
    }
    reader->FilePosSet(place, 0);
    return true;
}

// As a single picture: behind the pause it would stand for those that high speed left out.
bool CCoZFile::ShowLastFrameAnew() {
    ComPtr<IZFile> reader = readers_.Current().As<IZFile>();
    if (reader) reader->FilePosSet(PlaceForReader(position_ + kMargin), 0);
    return static_cast<bool>(reader);
}

// In another direction what is prepared begins at its other end.
void CCoZFile::PrepareNextAnew() {
    if (!readers_.Other() && !readers_.Incoming() && !programme_.IsInterrupted()) return;
    Turn turn(*this, "FileRateSet");
    if (!turn) return;
    const std::optional<WaitingTarget> next = programme_.Next();
    CueWaiting(readers_.Incoming(), {});
    for (const WaitingTarget& target : programme_.Interrupted()) CueWaiting(readers_.Kept(target.file), target);
    const FileReaders::Target target{next ? next->path : TargetPath(), next ? next->file : Tree().GetPropsNode("file")};
    if (readers_.OtherIsAtStart(target.path))
        readers_.Open(readers_.CurrentIndex() + 1, {.isAhead = true}, &target);
    else if (programme_.IsInterrupted())
        CueWaiting(readers_.Other(), next);
}

// What was interrupted goes on from there, or begins where it does in the present direction.
void CCoZFile::CueWaiting(const ComPtr<IZPacker_I>& reader, const std::optional<WaitingTarget>& target) {
    const auto file = reader.As<IZFile>();
    if (!file) return;
    file->FileRateSet(rate_);
    if (target && target->interruptedAt->position < 0) GetNextItemInOut(reader.Get(), 0, -1, rate_, target->file);
}

}    // namespace nolvaret
