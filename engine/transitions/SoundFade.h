// The sound of a transition: what both sides have delivered, faded into each other sample by sample.
#pragma once
#include <cmath>

#include "audio/Splice.h"
#include "audio/ZAudioBuffer2.h"
#include "audio/ZAudioCalc.h"
#include "transitions/TransitionDescription.h"
#include "video/FrameContent.h"

namespace nolvaret {

// Side data of the first frame after a transition. Its sound begins with some that was heard before, so that who takes
// it can change the sample rate without a seam: as much as becomes so many samples there.
inline constexpr std::string_view kHeardSound = "transition.heard";

// It also tells how far the outgoing side is ahead, which keeps two sides of different frame rates in step. One thread
// at a time.
//
// The mix has the incoming side's format, but the output's sample rate, and the channels and tracks of the side with
// more channels. The conversion to the list's output comes afterwards, so both sides sound as they do without a
// transition. So do the list's tracks where they treat all channels alike, else each side has been through them. But
// how channels are folded depends on their number: where the list treats them alike, each side is folded by itself.
class SoundFade {
public:
    // What becomes of the mix.
    struct Output {
        int32_t channels = 0;            // 0: as they come
        int32_t channelsPerTrack = 0;    // the same
        int32_t sampleRate = 0;          // the same
        int32_t mostChannels = 0;        // that the mix may have; below 1: any number
    };

    // Best before any outgoing sound is put: what is converted afterwards has a seam.
    void UseFormatOf(const FrameContent& incoming, const Output& output);
    // The outgoing side was already on air for so long, in 100 ns, with sound that was made up. Before it puts any.
    void SkipOutgoing(int64_t duration) { skipped_ = duration; }
    // The same: this was on air last, and for so long, in 100 ns, its end is still to be heard. So is what a change of
    // the sample rate in the output holds back, if that won't change the mix. The mix begins with both.
    void GoOnFrom(const FrameContent& last, int64_t unheard);
    bool BringsRest() const { return bringsRest_; }
    // What an outgoing frame lets hear.
    struct Heard {
        double volume = 1;        // of all together: less once the sound of an object that is back has stopped there
        uint32_t silent = ~1u;    // a bit for each object that isn't heard in it, the newest one's first
    };
    // Also after a mix with `outgoingEnded`. heardBefore: see kHeardSound.
    void PutOutgoing(const FrameContent& frame, bool muted, Heard heard, int64_t heardBefore);
    const Heard& OutgoingHeard() const { return mixed_; }    // in the last mix
    // Before the first frame: the incoming object was on air until now, this loud, and goes on from there, behind what
    // is on its way of its sound: while that is heard, the outgoing side goes out as it is. What else is still getting
    // louder there leaves it that room. bit: that of the old sound in `silent`, counted from 0.
    void StartIncomingAt(double volume, int bit) {
        incomingVolume_ = volume;
        returned_ = 1u << bit;
    }
    double IncomingVolumeAt(double position) const { return std::lerp(incomingVolume_, 1.0, position); }
    double OutgoingVolumeAt(double position) const { return (1 - position) * outgoingScale_; }    // as of the last mix
    // The outgoing side has ended before it gave a frame, or stalls. This is the last one that was heard of it.
    void NoteOutgoing(const FrameContent& last, bool muted);
    void StopOutgoing();    // in a few milliseconds
    void EndIncoming();     // silence follows
    bool HasIncomingEnded() const { return incomingState_ != Incoming::Plays; }
    int64_t OutgoingAhead() const;    // how much was put and isn't mixed yet

    // Whether what was put lasts for a mix with this frame, give or take a few samples.
    bool OutgoingLasts(const FrameContent& incoming) const;

    // Gives the frame the mixed sound; what the outgoing side can't match yet is carried on to the next frame.
    // `outgoingEnded`: no more comes for now, so silence follows. `content` is the frame's, with a continuous time.
    void Mix(IZFFrame_I* frame, const FrameContent& content, const TransitionPositions& positions, bool outgoingEnded);
    // The same again for the frame that was mixed last, which hasn't gone out: StopOutgoing came before it.
    void MixAnew(IZFFrame_I* frame, const FrameContent& content, const TransitionPositions& positions);
    // The frame that was mixed last hasn't gone out, and another one comes in its place.
    void PutBackOutgoing();
    // For the first frame after the transition: puts what was carried on before its own sound.
    void Finish(IZFFrame_I* frame, const FrameContent& content);

private:
    // The incoming object is back, and what is mixed now has its old sound. The new one begins behind that.
    bool IsStillOutgoing() const { return (returned_ & ~mixed_.silent) && incomingVolume_ > 0 && !hasIncoming_; }
    Z_AUD_PROPS Folded(Z_AUD_PROPS side) const;
    Z_AUD_PROPS FormatFor(const Z_AUD_PROPS& side) const;
    bool PutsMonoOnBothSides(const Z_AUD_PROPS& mix) const;
    void TakeChannelsOf(const FrameContent& outgoing);
    void Append(ZAudioBuffer2& buffer, const FrameContent& frame, bool muted) const;
    void PutIncoming(const FrameContent& frame, bool outgoingEnded);
    void PutHeardBefore(IZFFrame_I* frame, const FrameContent& content);
    void MoveIntoFrame(IZFFrame_I* frame, int32_t samples);

    ZAudioBuffer2 outgoingAudio_, incomingAudio_;
    ZAudioBuffer2 mixedOutgoing_, carriedIncoming_;    // what the last mix took of the one, and found in the other
    bool hasIncoming_ = false;
    // What went into a change of the incoming sample rate, and what has come out; and the last frame of that.
    int64_t samplesIn_ = 0, samplesOut_ = 0;
    std::vector<uint8_t> lastIncoming_;
    Z_AUD_PROPS lastFormat_{};
    Output output_;
    ZAudioCalc audioCalc_;         // for incoming frames without sound
    int64_t outgoingFrame_ = 0;    // the duration of the last one
    SoundEnd outgoingEnd_, incomingEnd_;
    int64_t skipped_ = 0;    // of the outgoing sound that is still to come
    bool bringsRest_ = false;
    bool hasEnded_ = false;                             // the outgoing sound, which was faded out
    enum class Incoming { Plays, FadesOut, Silent };    // FadesOut: with the next frame
    Incoming incomingState_ = Incoming::Plays;
    double incomingVolume_ = 0;    // that the incoming sound's fade begins with
    uint32_t returned_ = 0;        // the bit of its old sound; see Heard
    Heard ahead_, mixed_;          // of the last frame that was put, and of the last mix
    double outgoingScale_ = 1;     // leaves room for the incoming object that is back
    int64_t silentAhead_ = 0;      // the duration of outgoing frames without sound that aren't mixed yet
    int64_t mixedSilence_ = 0;     // what the last mix took of that
};

// How long the frame's sound lasts; without any, the frame itself.
int64_t PlayedDuration(const FrameContent& frame);

}    // namespace nolvaret
