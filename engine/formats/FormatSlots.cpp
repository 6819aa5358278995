/*
 * Holds the formats a client sets for input, conversion and correction, and derives the output
 * from them. SetVideo and SetAudio check a request, complete it and hand back what PutBack needs
 * to undo it. ResolveOutputFormat remembers the frame's format, corrects it, lays the wanted
 * conversion over it and reports whether picture or sound must be converted. The output is never
 * stored but calculated on request. Beside the slots there are lists of formats for a client to
 * choose from: shared standard entries, followed by those added for one type. One lock guards
 * slots and added entries.
 */
#include "formats/FormatSlots.h"

#include <algorithm>
#include <array>
#include <cstdlib>

#include "formats/AudioProps.h"
#include "formats/FormatCompare.h"
#include "formats/PixelFormats.h"
#include "formats/VideoFormats.h"

namespace nolvaret {
namespace {

using VideoList = std::array<Z_VID_PROPS, eZVF_Disabled + 1>;

// One for each standard format, at the index of its value.
const VideoList& StandardVideo() {
    // Built once, at the first call. The language makes other threads wait until it is complete.
    static const VideoList list = [] {
        VideoList all{};
        for (int32_t format = 0; format <= eZVF_Disabled; ++format) {
            all[format].eVideoFormat = static_cast<eZVideoFormat>(format);
            NormalizeVideoProps(&all[format]);
        }
        return all;
    }();
    return list;
}

// "Not specified", every usual mixture of bits, rate and channels, "no sound".
const std::vector<Z_AUD_PROPS>& StandardAudio() {
    static const auto& list = *new std::vector<Z_AUD_PROPS>([] {    // films may still open behind main
        std::vector<Z_AUD_PROPS> all{{}};
        // The order of the loops fixes the indices: 0 is "not specified", 1 is 2 channels at 48000
        // Hz and 16 bits, 10 the same at 44100 Hz, and 190 is "no sound". Added formats follow
        // from 191, so a change here moves the indices that clients use.
        for (int32_t bits : {16, -32, 32})
            for (int32_t rate : {48000, 44100, 32000, 22050, 16000, 11025, 8000})
                for (int32_t channels : {2, 4, 6, 8, 10, 12, 14, 16, 1}) all.push_back({channels, rate, bits, 0});
        all.push_back({-1, 0, 0, 0});
        return all;
    }());
    return list;
}

template <class List, class Props>
bool EntryAt(const List& standard, const std::vector<Props>& added, int32_t index, Props* props) {
    // A negative index becomes a very large unsigned one, so a single comparison rejects both
    // ends.
    size_t at = static_cast<uint32_t>(index);
    if (at >= standard.size() + added.size()) return false;
    *props = at < standard.size() ? standard[at] : added[at - standard.size()];
    return true;
}

template <class List, class Props, class Equal>
int FindOrAdd(const List& standard, std::vector<Props>& added, const Props& props, bool add, Equal equal) {
    auto same = [&](const Props& entry) { return equal(&entry, &props); };
    auto known = std::find_if(standard.begin(), standard.end(), same);
    // Standard entries are searched first, so a format that equals one of them is never added.
    if (known != standard.end()) return static_cast<int>(known - standard.begin());
    auto own = std::find_if(added.begin(), added.end(), same);
    if (own == added.end() && !add) return -1;
    // For a new entry `own` is the end, which gives the index it is about to get. This has to come
    // before push_back, which may invalidate the iterator.
    int index = static_cast<int>(standard.size() + (own - added.begin()));
    if (own == added.end()) added.push_back(props);
    return index;
}

// "No video" and "not specified" hold the same values, but a client chose one of them.
bool SameChoice(const Z_VID_PROPS* a, const Z_VID_PROPS* b) {
    return (a->eVideoFormat == eZVF_Disabled) == (b->eVideoFormat == eZVF_Disabled) && VideoPropsEqual(a, b);
}

// Whether there can be such a picture. A field that is 0 leaves its value open, and a negative height is upside down.
bool IsPossible(const Z_VID_PROPS& props) {
    // Both limits are needed: 16384 x 16384 is exactly 1 << 28 and passes, while 32768 x 32768
    // keeps to the sides but has too many pixels.
    constexpr int64_t kMaxSide = 32768, kMaxPixels = 1 << 28;
    // Widened first, since the lowest int32_t has no positive counterpart.
    const int64_t lines = std::abs(int64_t{props.nHeight});
    // Only the low byte is compared with the last standard format. Higher bits may be set.
    const bool isFormat = props.eVideoFormat >= 0 && (props.eVideoFormat & 0xFF) <= eZVF_Disabled;
    return isFormat && props.nWidth >= 0 && props.nWidth <= kMaxSide && lines <= kMaxSide &&
           props.nWidth * lines <= kMaxPixels && (props.dblRate == 0 || IsFrameRate(props.dblRate));
}

bool IsPossible(const Z_AUD_PROPS& props) {
    constexpr int32_t kMaxSampleRate = 768'000;
    // Gaps are filled with usual values, so that a partial request is judged by what it does say:
    // {0, 96000, 0} is checked as {2, 96000, 16}.
    const Z_AUD_PROPS usual{2, 48000, 16, 0}, whole = AudioPropsResolve(&props, &usual);
    return AudioPropsCheckFormat(&whole) && whole.nSamplesPerSec <= kMaxSampleRate;
}

// "UYVY" and "HDYC" mean the same bytes; which name a picture has depends on its size.
eZFCC PixelFormatForSize(eZFCC format, const Z_VID_PROPS& props) {
    if (format == eZFCC_HDYC && IsSDVideo(&props)) return eZFCC_UYVY;
    if (format == eZFCC_UYVY && !IsSDVideo(&props)) return eZFCC_HDYC;
    return format;
}

eZFCC WithoutLabel(eZFCC format) {
    // Brings both names of a pair to one, so that formats can be compared apart from the label.
    return format == eZFCC_HDYC ? eZFCC_UYVY : format == eZFCC_RGB32 ? eZFCC_ARGB32 : format;
}

// Whether a frame of format `input` can go out as `output` with the same pixels. In smaller pictures than HD "HDYC"
// means other colours than "UYVY".
bool SamePicture(Z_VID_PROPS input, const Z_VID_PROPS& output) {
    constexpr int kHdLines = 720;
    // For RGB the name is always just a label, for UYVY and HDYC only from 720 lines up. A
    // 1080-line UYVY frame can go out as HDYC unconverted, a 576-line one can't.
    const bool isLabel = WithoutLabel(input.fccType) != eZFCC_UYVY || std::abs(input.nHeight) >= kHdLines;
    // `input` is a copy, so taking over the output's name here only hides the difference from the
    // comparison.
    if (isLabel && WithoutLabel(input.fccType) == WithoutLabel(output.fccType)) input.fccType = output.fccType;
    return VideoPropsEqual(&input, &output);
}

// What the client says of a film, as it is to be said of this frame.
Z_VID_PROPS AsSaidOf(FormatSlots::Frame frame, Z_VID_PROPS correction) {
    // An empty correction makes ApplyVideoOverride change nothing.
    if (frame == FormatSlots::Frame::Corrected) return {};
    // Only an explicit field order is swapped. "Inverse" stays "inverse".
    if (frame == FormatSlots::Frame::Backwards) correction.eInterlace = InverseInterlace(correction.eInterlace);
    return correction;
}

void ConvertAudio(const Z_AUD_PROPS& wanted, Z_AUD_PROPS* props) {
    // Negative channels get through as well, so "no sound" can be asked for.
    if (wanted.nChannels != 0) props->nChannels = wanted.nChannels;
    if (wanted.nBitsPerSample != 0) props->nBitsPerSample = wanted.nBitsPerSample;
    if (wanted.nSamplesPerSec > 0) props->nSamplesPerSec = wanted.nSamplesPerSec;
    if (wanted.nTrackSplitBits > 0) props->nTrackSplitBits = wanted.nTrackSplitBits;
}

}    // namespace

Z_AV_PROPS FormatSlots::Slot::Props() const {
    Z_AV_PROPS props{};
    props.vidProps = vidProps;
    props.audProps = audProps;
    return props;
}

int FormatSlots::ResolveOutputFormat(Z_AV_PROPS* input, Z_AV_PROPS* output, Frame frame) {
    Z_AV_PROPS last;
    Z_VID_PROPS wantedVideo, correction;
    Z_AUD_PROPS wantedAudio;
    {
        // The lock is held only to copy. The calculation below works on these copies.
        Hold hold(lock_);
        // Picture and sound are remembered separately, so a frame without sound doesn't wipe out
        // the last known sound format. Both are stored before the correction, which a later call
        // without input applies afresh.
        if (input && IsVideoPropsDefined(&input->vidProps)) input_.vidProps = input->vidProps;
        if (input && AudioPropsIsValid(&input->audProps)) input_.audProps = input->audProps;
        if (!input) last = input_.Props();
        wantedVideo = convert_.vidProps;
        wantedAudio = convert_.audProps;
        correction = override_;
    }
    if (!input) input = &last;
    const Z_VID_PROPS missing = AsSaidOf(frame, correction);
    // This changes the caller's record: on return, `input` holds the corrected format.
    ApplyVideoOverride(&input->vidProps, &missing);

    Z_VID_PROPS video = input->vidProps;
    // What the conversion leaves open is filled from the corrected input. "No video" is tested for
    // by itself, so that it reaches the output.
    if (IsVideoPropsDefined(&wantedVideo, false) || wantedVideo.eVideoFormat == eZVF_Disabled)
        video = MergeVideoProps(&wantedVideo, &video);
    // Asks `correction`, not `missing`, so that it also holds for frames that AsSaidOf exempts.
    // The input was marked as first field first, and the output becomes progressive.
    if (correction.eInterlace == eZI_OneField) video.eInterlace = eZI_Progressive;
    Z_AUD_PROPS audio = input->audProps;
    ConvertAudio(wantedAudio, &audio);

    int changes = 0;
    if (SamePicture(input->vidProps, video))
        video.nRowBytes = input->vidProps.nRowBytes;
    else
        changes |= kVideoChanged;
    if (!AudioPropsMatch(&audio, &input->audProps)) changes |= kAudioChanged;
    if (output) {
        NormalizeVideoProps(&video);
        *output = *input;
        output->vidProps = video;
        output->audProps = audio;
    }
    return changes;
}

Z_VID_PROPS FormatSlots::CorrectionFor(Frame frame) { return AsSaidOf(frame, GetVideo(eZFT_Override)); }

Z_VID_PROPS FormatSlots::GetVideo(eZFormatType type) {
    // The output has no slot. ResolveOutputFormat calculates it from the last input and takes the
    // lock itself.
    if (type == eZFT_Output) return GetSlot(type).vidProps;
    Hold hold(lock_);
    return *VideoSlot(type);
}

Z_AUD_PROPS FormatSlots::GetAudio(eZFormatType type) {
    if (type == eZFT_Output) return GetSlot(type).audProps;
    // A correction has no sound, and AudioSlot would answer with that of the input.
    if (type == eZFT_Override) return {};
    Hold hold(lock_);
    return *AudioSlot(type);
}

bool FormatSlots::HasOutputSize() {
    Hold hold(lock_);
    // The height may be negative, the width may not.
    return convert_.vidProps.nWidth > 0 && convert_.vidProps.nHeight != 0;
}

bool FormatSlots::HasOutputSound() {
    Hold hold(lock_);
    const Z_AUD_PROPS& wanted = convert_.audProps;
    // "No sound" alone doesn't count as a wanted sound format, because negative channels fail the
    // first test.
    return wanted.nChannels > 0 || wanted.nSamplesPerSec > 0 || wanted.nBitsPerSample != 0;
}

Z_AV_PROPS FormatSlots::GetSlot(eZFormatType type) {
    Z_AV_PROPS props{};
    if (type == eZFT_Output) {
        ResolveOutputFormat(nullptr, &props);
        return props;
    }
    Hold hold(lock_);
    if (type == eZFT_Override)
        props.vidProps = override_;
    else
        props = (type == eZFT_Convert ? convert_ : input_).Props();
    return props;
}

HRESULT FormatSlots::SetVideo(eZFormatType type, const Z_VID_PROPS* props, Stored<Z_VID_PROPS>* stored) {
    if (!IsFormatType(type) || type == eZFT_Output) return E_INVALIDARG;
    if (props && !IsPossible(*props)) return E_INVALIDARG;
    // An input may have a pixel format that isn't supported. Conversion and correction may not.
    if (type != eZFT_Input && props && props->fccType != eZFCC_Default && !IsSupportedFourCC(props->fccType))
        return FORMAT_E_NOT_ACCEPTED;
    Z_VID_PROPS given = props ? *props : Z_VID_PROPS{};
    // Row bytes are never taken from the client, as they follow from width and pixel format.
    given.nRowBytes = 0;

    Hold hold(lock_);
    Z_VID_PROPS& slot = *VideoSlot(type);
    Z_VID_PROPS wanted = given;
    if (type != eZFT_Override && IsVideoPropsDefined(&given)) {
        // A new size without a pixel format keeps that of the previous conversion, renamed if
        // needed: UYVY set for an SD picture becomes HDYC for an HD one.
        if (type == eZFT_Convert && given.fccType == eZFCC_Default)
            given.fccType = PixelFormatForSize(convert_.vidProps.fccType, given);
        NormalizeVideoProps(&given);
        wanted = given;
    } else if (type != eZFT_Override && IsVideoPropsDefined(&given, false)) {
        // A partial request is completed only in `wanted`. `given` keeps its gaps, which
        // ResolveOutputFormat then fills from the actual frame.
        wanted = MergeVideoProps(&given, &convert_.vidProps);
    }
    if (IsVideoPropsDefined(&wanted)) wanted = MergeVideoProps(&wanted, &slot);

    bool standard = wanted.eVideoFormat != eZVF_Custom && wanted.eVideoFormat != eZVF_Disabled;
    if (type != eZFT_Override && standard && VideoPropsEqual(&wanted, &slot)) {
        // VideoPropsEqual overlooks the scale type of equal standard formats, so it is taken over
        // here. S_FALSE leaves `stored` unset, and there is nothing to put back.
        slot.eScaleType = wanted.eScaleType;
        return S_FALSE;
    }
    *stored = {type, slot, wanted};
    // The slot gets the request as given, while `stored` has the completed format beside the
    // earlier one.
    slot = given;
    return S_OK;
}

HRESULT FormatSlots::SetAudio(eZFormatType type, const Z_AUD_PROPS* props, Stored<Z_AUD_PROPS>* stored) {
    if ((type != eZFT_Input && type != eZFT_Convert) || (props && !IsPossible(*props))) return E_INVALIDARG;
    Z_AUD_PROPS wanted = props ? *props : Z_AUD_PROPS{};

    Hold hold(lock_);
    Z_AUD_PROPS& slot = *AudioSlot(type);
    // A partial request is completed from the slot. An empty one isn't, so null clears the slot.
    if (AudioPropsIsValid(&wanted, false)) wanted = AudioPropsResolve(&wanted, &slot);
    // "No sound" is stored and answered with S_OK even if it was set before.
    if (wanted.nChannels >= 0 && AudioPropsMatch(&slot, &wanted)) return S_FALSE;
    *stored = {type, slot, wanted};
    slot = wanted;
    return S_OK;
}

// Writes the earlier value back without looking at the slot, so a format set in between is lost.
void FormatSlots::PutBack(const Stored<Z_VID_PROPS>& stored) {
    Hold hold(lock_);
    *VideoSlot(stored.type) = stored.before;
}

void FormatSlots::PutBack(const Stored<Z_AUD_PROPS>& stored) {
    Hold hold(lock_);
    *AudioSlot(stored.type) = stored.before;
}

int FormatSlots::ResetVideoList(eZFormatType type) {
    Hold hold(lock_);
    // Only the added entries go, and their indices become invalid. The count of standard entries
    // is returned even for an unknown type.
    if (IsFormatType(type)) added_.Edit().video[type].clear();
    return static_cast<int>(StandardVideo().size());
}

int FormatSlots::ResetAudioList(eZFormatType type) {
    Hold hold(lock_);
    if (IsFormatType(type)) added_.Edit().audio[type].clear();
    return static_cast<int>(StandardAudio().size());
}

bool FormatSlots::VideoAt(eZFormatType type, int32_t index, Z_VID_PROPS* props) {
    Hold hold(lock_);
    return IsFormatType(type) && EntryAt(StandardVideo(), added_->video[type], index, props);
}

bool FormatSlots::AudioAt(eZFormatType type, int32_t index, Z_AUD_PROPS* props) {
    Hold hold(lock_);
    return IsFormatType(type) && EntryAt(StandardAudio(), added_->audio[type], index, props);
}

int FormatSlots::FindVideoFormat(eZFormatType type, const Z_VID_PROPS* props, bool add) {
    // The type is an index into the arrays of lists, so it is checked before use.
    if (!IsFormatType(type)) return -1;
    if (!props) return 0;
    Hold hold(lock_);
    return FindOrAdd(StandardVideo(), added_.Edit().video[type], *props, add, SameChoice);
}

int FormatSlots::FindAudioFormat(eZFormatType type, const Z_AUD_PROPS* props, bool add) {
    if (!IsFormatType(type)) return -1;
    if (!props) return 0;
    Hold hold(lock_);
    // AudioPropsMatch ignores the split into tracks, so formats that differ only in that share an
    // index.
    return FindOrAdd(StandardAudio(), added_.Edit().audio[type], *props, add, AudioPropsMatch);
}

// To be called with the lock held, which must last as long as the pointer is used. The output type
// would get the input's slot, so callers deal with it first.
Z_VID_PROPS* FormatSlots::VideoSlot(eZFormatType type) {
    if (type == eZFT_Override) return &override_;
    return type == eZFT_Convert ? &convert_.vidProps : &input_.vidProps;
}

Z_AUD_PROPS* FormatSlots::AudioSlot(eZFormatType type) {
    return type == eZFT_Convert ? &convert_.audProps : &input_.audProps;
}

}    // namespace nolvaret
