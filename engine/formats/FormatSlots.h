// The formats of one object: what arrives (eZFT_Input), what the client wants (eZFT_Convert), what the client knows
// better than the source (eZFT_Override), and what comes out (eZFT_Output, computed). Any thread may call; what is
// returned is a copy.
#pragma once
#include <nolvaret/Records.h>

#include <vector>

#include "foundation/OnDemand.h"
#include "platform/system/Lock.h"

namespace nolvaret {

constexpr bool IsFormatType(eZFormatType type) { return type >= eZFT_Input && type <= eZFT_Output; }

class FormatSlots {
public:
    enum Change : int { kVideoChanged = 1, kAudioChanged = 2 };

    // A frame to be corrected, or one that is already. The fields of a film that runs backwards come in the other
    // order.
    enum class Frame { Forwards, Backwards, Corrected };

    // What a frame of format `input` comes out as; the frame's format becomes eZFT_Input. The corrections of
    // eZFT_Override are written into `input`. Without an input, the last one counts. Returns Change bits: what has to
    // be converted. Called for every frame.
    int ResolveOutputFormat(Z_AV_PROPS* input, Z_AV_PROPS* output, Frame frame = Frame::Forwards);
    Z_VID_PROPS CorrectionFor(Frame frame);    // empty for a corrected one

    // eZFT_Override has no sound.
    Z_VID_PROPS GetVideo(eZFormatType type);
    Z_AUD_PROPS GetAudio(eZFormatType type);
    bool HasOutputSize();     // asked for by the client; the pixel format may be open
    bool HasOutputSound();    // the same of any part of the sound's format
    Z_AV_PROPS GetSlot(eZFormatType type);

    // Storing a format has two steps, so that the owner can look at it in between without a lock.
    template <class Props>
    struct Stored {
        eZFormatType type;
        Props before;    // what the slot held
        Props wanted;    // what was asked for, completed
    };
    // S_OK: stored. S_FALSE: nothing new, or only the scale type. Null clears the slot.
    HRESULT SetVideo(eZFormatType type, const Z_VID_PROPS* props, Stored<Z_VID_PROPS>* stored);
    HRESULT SetAudio(eZFormatType type, const Z_AUD_PROPS* props, Stored<Z_AUD_PROPS>* stored);
    void PutBack(const Stored<Z_VID_PROPS>& stored);
    void PutBack(const Stored<Z_AUD_PROPS>& stored);

    // The formats that a client may choose from: the standard ones, then those that were added since.
    // Each type has its own list.
    int ResetVideoList(eZFormatType type);    // returns the number of entries
    int ResetAudioList(eZFormatType type);
    bool VideoAt(eZFormatType type, int32_t index, Z_VID_PROPS* props);
    bool AudioAt(eZFormatType type, int32_t index, Z_AUD_PROPS* props);
    int FindVideoFormat(eZFormatType type, const Z_VID_PROPS* props, bool add);    // index, or -1
    int FindAudioFormat(eZFormatType type, const Z_AUD_PROPS* props, bool add);

private:
    static constexpr int kTypes = 4;

    // Where a stored type is kept; eZFT_Override has no sound.
    Z_VID_PROPS* VideoSlot(eZFormatType type) REQUIRES(lock_);
    Z_AUD_PROPS* AudioSlot(eZFormatType type) REQUIRES(lock_);

    struct Slot {
        Z_VID_PROPS vidProps{};
        Z_AUD_PROPS audProps{};
        Z_AV_PROPS Props() const;
    };

    Lock lock_;
    Slot input_ GUARDED_BY(lock_);
    Slot convert_ GUARDED_BY(lock_);
    Z_VID_PROPS override_ GUARDED_BY(lock_){};
    struct Added {
        std::vector<Z_VID_PROPS> video[kTypes];
        std::vector<Z_AUD_PROPS> audio[kTypes];
    };
    OnDemand<Added> added_ GUARDED_BY(lock_);
};

}    // namespace nolvaret
