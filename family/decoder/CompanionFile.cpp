/*
 * Plays a second media file beside the main one, for its sound or for the pictures of the other
 * eye. Open starts a thread that runs the second demuxer and begins to connect; later calls of
 * JoinsIn complete that or try anew. Both go through TakeConnection, which has the derived class
 * open its streams. After that, Start places the file at a time of the film.
 */
#include "family/decoder/CompanionFile.h"

#include <algorithm>

#include "family/decoder/MediaResults.h"

namespace nolvaret {
namespace {

constexpr std::chrono::milliseconds kTryAgain{500};
constexpr int kCatchUp = 4;    // pictures of the second eye for one of the film, which mustn't wait for them
constexpr Z_AUD_PROPS kUsualSound{.nChannels = 2, .nSamplesPerSec = 48000, .nBitsPerSample = 16, .nTrackSplitBits = 0};

}    // namespace

// An option of 3000 is cut to 1000 ms, one of 200 stays 200 ms.
std::chrono::milliseconds LongestHoldUp(const ReaderOptions& options) {
    return std::chrono::milliseconds(std::min(1000, options.readFileWait.Get()));
}

// sound_ is built on *demuxer_, so demuxer_ must be declared before it. The main demuxer is called
// again in the destructor and has to outlive this object.
CompanionFile::CompanionFile(std::string target, Demuxer& main, std::shared_ptr<ReaderOptions> options)
    : main_(main),
      options_(std::move(options)),
      demuxer_(std::make_shared<Demuxer>(std::move(target), options_, false)),
      sound_(*demuxer_) {
    main_.AddCompanion(demuxer_);
}

CompanionFile::~CompanionFile() {
    main_.RemoveCompanion(demuxer_);
    // Stopped ahead of the thread, so that Run can return. The thread has its own share of the
    // demuxer, should it end later.
    demuxer_->Stop();
    reading_.Stop(kReadingEnds);
}

// To be called when the derived object is complete, since TakeConnection may go on to its
// OpenStreams.
void CompanionFile::Open() {
    if (HRESULT hr = reading_.Start("media beside", [demuxer = demuxer_](ThreadControl&) { demuxer->Run(); });
        FAILED(hr)) {
        whyMissing_ = hr;
        return;
    }
    demuxer_->BeginToConnect();
    isOpening_ = true;
    TakeConnection(LongestHoldUp(*options_));
}

// True just in the call that completes the opening. A new attempt is begun in one call and looked
// at in later ones.
bool CompanionFile::JoinsIn() {
    if (IsOpen()) return false;
    if (isOpening_) return TakeConnection({});
    if (std::chrono::steady_clock::now() < tryAgain_) return false;
    demuxer_->BeginToConnect();
    isOpening_ = true;
    return false;
}

bool CompanionFile::TakeConnection(std::chrono::milliseconds maxWait) {
    HRESULT hr = demuxer_->AwaitConnection(maxWait);
    // S_FALSE means that it is still under way. This is noted before OpenStreams puts its own
    // result into hr.
    isOpening_ = hr == S_FALSE;
    if (hr == S_OK) hr = demuxer_->IsNetwork() ? FILE_E_NETWORK : OpenStreams();    // a stream couldn't follow
    if (!isOpening_) whyMissing_ = hr;
    // The largest time point rules out another try for network files; after other failures the
    // next one may begin in 500 ms.
    tryAgain_ = hr == FILE_E_NETWORK ? tryAgain_.max() : std::chrono::steady_clock::now() + kTryAgain;
    return IsOpen();
}

// ---- Sound ----

HRESULT ExternalSound::OpenStreams() {
    if (HRESULT hr = sound_.Open(options_->externalAudioTrack.Get(), wantedBits_, *options_); FAILED(hr)) return hr;
    if (sound_.Streams().empty()) return MEDIA_E_NOT_PLAYABLE;
    // With a start of 10 s and an offset of 0.5 s the origin is 9.5 s: film time 60 s is then
    // found at 69.5 s, and the sound is heard half a second later.
    origin_ = demuxer_->Info()->start - ToRefTime(options_->externalAudioOffset.Get());
    sound_.SetOrigin(origin_);
    demuxer_->LeaveOutLateData();    // a film without its sound is better than none
    demuxer_->Select(sound_.Streams());
    return S_OK;
}

// Without sound from the file it still gets a format: that of the film's own sound, found by a
// temporary reader on the main demuxer, or else kUsualSound.
SoundReader& ExternalSound::Sound() {
    if (sound_.HasSound()) return sound_;
    SoundReader own(main_);
    own.Open("0", wantedBits_, *options_);
    sound_.SetFormat(own.HasSound() ? own.Format() : kUsualSound);
    return sound_;
}

// The time isn't kept while the file isn't open, so one that joins in later needs a Start of its
// own.
void ExternalSound::Start(int64_t time, int64_t lead) {
    if (!IsOpen()) return;
    demuxer_->Seek(origin_ + time, lead);
    sound_.Restart();
}

// ---- Pictures ----

RightEye::RightEye(std::string target, Demuxer& main, std::shared_ptr<ReaderOptions> options)
    : CompanionFile(std::move(target), main, std::move(options)), spans_(*demuxer_, sound_, options_) {}

HRESULT RightEye::OpenStreams() {
    demuxer_->LeaveOutLateData();
    return spans_.Open(0, false, false);
}

void RightEye::Start(int64_t time, int64_t lead, bool keysOnly) {
    // Dropped even when the file isn't open, so that no picture from before a seek appears after
    // it.
    shown_ = {};
    isLate_ = false;
    if (!IsOpen()) return;
    spans_.Start(time, lead, keysOnly);
}

PicturePtr RightEye::PictureAt(int64_t time) {
    Span next;
    // A picture that ends within 1 ms of `time` counts as over, which absorbs rounding: one that
    // ends at 40 ms is already replaced at 39.5 ms.
    for (int read = 0; IsOpen() && shown_.end <= time + kMillisecond; ++read) {
        // Once late, a call reads four pictures at most and gives none if that wasn't enough; the
        // next call goes on from there. When it isn't late, as after a seek, this limit doesn't
        // hold.
        if (isLate_ && read == kCatchUp) return nullptr;
        const ReadStatus status = spans_.Next(&next, spans_.Origin() + time);
        isLate_ |= status == ReadStatus::Nothing;
        if (status == ReadStatus::Nothing) return nullptr;
        // Other outcomes, such as the file's end, leave the last picture standing.
        if (status != ReadStatus::Ok) break;
        shown_ = next;
    }
    isLate_ = false;
    return shown_.picture;
}

}    // namespace nolvaret
