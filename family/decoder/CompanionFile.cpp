#include "family/decoder/CompanionFile.h"

#include <algorithm>

#include "family/decoder/MediaResults.h"

namespace nolvaret {
namespace {

constexpr uint32_t kThreadEnds = 1000;    // ms

}    // namespace

CompanionFile::CompanionFile(std::string target, Demuxer& main, std::shared_ptr<ReaderOptions> options)
    : main_(main),
      options_(std::move(options)),
      demuxer_(std::make_shared<Demuxer>(std::move(target), options_, false)),
      sound_(*demuxer_) {
    main_.AddCompanion(demuxer_);
}

CompanionFile::~CompanionFile() {
    main_.RemoveCompanion(demuxer_);
    demuxer_->Stop();
    reading_.Stop(kThreadEnds);
}

HRESULT CompanionFile::Connect() {
    HRESULT hr = reading_.Start("media beside", [demuxer = demuxer_](ThreadControl&) { demuxer->Run(); });
    if (SUCCEEDED(hr)) hr = demuxer_->ConnectWithin(std::chrono::milliseconds(options_->readFileWait.Get()));
    return SUCCEEDED(hr) && demuxer_->IsNetwork() ? FILE_E_NETWORK : hr;    // a stream couldn't follow
}

// ---- Sound ----

HRESULT ExternalSound::Open(int wantedBits) {
    if (HRESULT hr = Connect(); FAILED(hr)) return hr;
    if (HRESULT hr = sound_.Open(options_->externalAudioTrack.Get(), wantedBits, *options_); FAILED(hr)) return hr;
    if (!sound_.HasSound()) return MEDIA_E_NOT_PLAYABLE;
    origin_ = demuxer_->Info()->start - ToRefTime(options_->externalAudioOffset.Get());
    sound_.SetOrigin(origin_);
    demuxer_->LeaveOutLateData();    // a film without its sound is better than none
    demuxer_->Select(sound_.Streams());
    return S_OK;
}

void ExternalSound::Start(int64_t time, int64_t lead) {
    demuxer_->Seek(origin_ + time, lead);
    sound_.Restart();
}

// ---- Pictures ----

RightEye::RightEye(std::string target, Demuxer& main, std::shared_ptr<ReaderOptions> options)
    : CompanionFile(std::move(target), main, std::move(options)), spans_(*demuxer_, sound_, options_) {}

HRESULT RightEye::Open() {
    if (HRESULT hr = Connect(); FAILED(hr)) return hr;
    return spans_.Open(0, false, false);
}

void RightEye::Start(int64_t time, int64_t lead, bool keysOnly) {
    shown_ = {};
    spans_.Start(time, lead, keysOnly);
}

PicturePtr RightEye::PictureAt(int64_t time) {
    Span next;
    while (shown_.end <= time + kMillisecond && spans_.Next(&next) == ReadStatus::Ok) shown_ = next;
    return shown_.picture;
}

}    // namespace nolvaret
