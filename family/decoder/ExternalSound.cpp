/*
 * Plays the sound of a second file beside the pictures: a demuxer reads it on a thread of its own,
 * and a SoundReader built on that demuxer decodes it. Open has to succeed before Start, which adds
 * the origin found there to each time.
 */
#include "family/decoder/ExternalSound.h"

#include <algorithm>

#include "family/decoder/MediaResults.h"

namespace nolvaret {
namespace {

constexpr int64_t kLead = 200 * kMillisecond;    // until a decoder is in tune
constexpr uint32_t kThreadEnds = 1000;           // ms

}    // namespace

ExternalSound::ExternalSound(std::string target, Demuxer& pictures, std::shared_ptr<ReaderOptions> options)
    : pictures_(pictures),
      options_(std::move(options)),
      demuxer_(std::make_shared<Demuxer>(std::move(target), options_, false)),
      sound_(*demuxer_) {
    pictures_.SetCompanion(demuxer_);
}

ExternalSound::~ExternalSound() {
    pictures_.SetCompanion(nullptr);
    demuxer_->Stop();
    reading_.Stop(kThreadEnds);
}

HRESULT ExternalSound::Open(int wantedBits) {
    if (HRESULT hr = demuxer_->Connect(); FAILED(hr)) return hr;
    if (demuxer_->IsNetwork()) return FILE_E_NETWORK;    // it couldn't follow the pictures
    if (HRESULT hr = sound_.Open(options_->externalAudioTrack.Get(), wantedBits, *options_); FAILED(hr)) return hr;
    if (!sound_.HasSound()) return MEDIA_E_NOT_PLAYABLE;
    // A file that starts at 5 s with an offset of 2 s has its origin at 3 s, so its first sound is
    // due at media time 2 s.
    origin_ = demuxer_->Info()->start - ToRefTime(options_->externalAudioOffset.Get());
    sound_.SetOrigin(origin_);
    demuxer_->Select(sound_.Streams());
    // The thread shares ownership, so the demuxer outlives this object if Stop gives up waiting.
    return reading_.Start("sound read", [demuxer = demuxer_](ThreadControl&) { demuxer->Run(); });
}

void ExternalSound::Start(int64_t time, int64_t lead) {
    demuxer_->Seek(origin_ + time, std::max(lead, kLead));
    sound_.Restart();
}

}    // namespace nolvaret
