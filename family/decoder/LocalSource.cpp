/*
 * Plays media by two threads: one runs the demuxer, while the caller of Next decodes what that has
 * read. Open has to come first, as it connects, starts the reading and only then opens the
 * decoders. Status may be asked meanwhile, so what it shares with Next is atomic or under the
 * lock.
 */
#include "family/decoder/LocalSource.h"

#include <algorithm>

namespace nolvaret {

LocalSource::LocalSource(std::string target, std::shared_ptr<ReaderOptions> options, const WantedFormat& wanted,
                         bool waitsForGrowth)
    : demuxer_(std::make_shared<Demuxer>(std::move(target), options, waitsForGrowth)),
      frames_(*demuxer_, options, wanted) {}

HRESULT LocalSource::Open() {
    if (HRESULT hr = demuxer_->Connect(); FAILED(hr)) return hr;
    if (HRESULT hr = reading_.Start("media read", [demuxer = demuxer_](ThreadControl&) { demuxer->Run(); }); FAILED(hr))
        return hr;
    if (HRESULT hr = frames_.Open(); FAILED(hr)) return hr;
    SetDuration(frames_.Duration());
    // Last, since Status asks the decoders and the figures only once this is set.
    isOpen_ = true;
    return S_OK;
}

ReadStatus LocalSource::Next(const Steering& steering, ReadyFrame* next) {
    // Streams are chosen before the seek, which then starts the new ones. If that fails, the seek
    // is left out.
    HRESULT hr = steering.chooseStreams ? frames_.OpenAgain() : S_OK;
    if (SUCCEEDED(hr) && steering.seek) hr = frames_.Start(*steering.seek);
    if (hr == E_OUTOFMEMORY) return ReadStatus::NoMemory;
    if (FAILED(hr)) return hr == E_ABORT ? ReadStatus::Interrupted : ReadStatus::End;
    const ReadStatus status = frames_.Next(next);
    if (status == ReadStatus::End && demuxer_->IsCutOff()) return ReadStatus::Unreadable;
    if (status != ReadStatus::Ok) return status;
    // Some files can't tell exactly how long they are until they have been played.
    const bool isWhole =
        frames_.ReadsAll() && !demuxer_->IsInterrupted() && !demuxer_->IsNetwork() && !demuxer_->WasBroken();
    // The size is noted anew with it, so that Duration goes on from a matching pair.
    if (next->isLast && isWhole) SetDuration(next->end);
    Hold hold(lock_);
    timecode_ = frames_.Builder().timecode.Start();
    captionType_ = frames_.Builder().captions.Type();
    return ReadStatus::Ok;
}

bool LocalSource::Close() {
    // The demuxer is told first, else the wait below could run out while it still reads.
    demuxer_->Stop();
    return SUCCEEDED(reading_.Stop(kReadingEnds));
}

void LocalSource::SetDuration(int64_t duration) {
    knownDuration_ = duration;
    if (FileInput* file = demuxer_->File()) knownSize_ = file->KnownSize();
}

// A file that has grown is taken to be longer in proportion: 60 s at 100 MB become 90 s at 150 MB.
// Without a known duration, what has arrived counts.
int64_t LocalSource::Duration() {
    FileInput* file = demuxer_->File();
    const int64_t known = knownDuration_, knownSize = knownSize_;
    if (known <= 0) return demuxer_->ArrivedLength();
    if (!file || knownSize <= 0) return known;
    const int64_t size = file->KnownSize();
    return size == knownSize ? known : av_rescale(known, size, knownSize);
}

MediaStatus LocalSource::Status() {
    MediaStatus status;
    if (!isOpen_) {
        status.hasJustBegun = demuxer_->HasJustBegun();
        if (demuxer_->IsDiskSilent()) status.signal = static_cast<int64_t>(StreamSignal::Lost);
        return status;
    }
    // Sets the base part alone, and the rest follows.
    static_cast<MediaFigures&>(status) = demuxer_->Figures();
    status.duration = std::max<int64_t>(0, Duration());
    status.lacksSound = static_cast<uint32_t>(frames_.WhySoundIsMissing());
    status.lacksEye = static_cast<uint32_t>(frames_.WhyEyeIsMissing());
    status.lacksCaptions = static_cast<uint32_t>(frames_.WhyCaptionsAreMissing());

    Hold hold(lock_);
    status.timecode = timecode_;
    status.captionType = captionType_;
    return status;
}

}    // namespace nolvaret
