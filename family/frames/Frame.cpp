/*
 * Keeps a frame's picture, sound, time and record together under lock_. Copies of a frame can
 * share the picture's memory but get a sound of their own, so drawing first makes the picture the
 * frame's own, while sound may be changed in place. Methods that make another frame copy this one
 * under its lock, then work under the copy's lock. Addresses given to callers must outlive later
 * changes, so SetPicture, SetSound and DropPlanes move replaced blocks that were lent to lent_.
 * FrameLend_I keeps a copy of the state, which FrameTakeBack_I can put back.
 */
#include "family/frames/Frame.h"

#include <nolvaret/Text.h>
#include <unistd.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <numeric>

#include "family/frames/Checksum.h"
#include "family/frames/Draw.h"
#include "foundation/ColorText.h"
#include "foundation/TextLists.h"
#include "foundation/TextTools.h"
#include "video/Geometry.h"

namespace nolvaret {
namespace {

constexpr uint32_t kPictureKinds = eZFC_Video | eZFC_VideoRef;
constexpr uint32_t kDeinterlace = eZI_DeinterlaceF1 | eZI_DeinterlaceF2;
constexpr uint32_t kWhite = 0xFFFFFFFF;
constexpr int kSoundSpare = 64;    // readable and writable, for vector loops

// A tag as a name: its four characters in memory order.
struct TagName {
    explicit TagName(uint32_t tag) {
        for (int i = 0; i < 4; ++i) characters[i] = char16_t(tag >> (8 * i) & 0xFF);
    }
    operator std::u16string_view() const { return {characters, 4}; }
    char16_t characters[4];
};

// Goes from the fourth character to the first, so that "abcd" gives 0x64636261, which TagName
// turns back into "abcd".
uint32_t ToTag(std::u16string_view name) {
    uint32_t tag = 0;
    for (int i = 3; i >= 0; --i) tag = tag << 8 | (name[size_t(i)] & 0xFF);
    return tag;
}

// Decides in ZFAVPropsSet whether a record replaces the old one whole or only fills in. Rate,
// aspect and interlacing don't count as naming a format.
bool NamesAnyFormat(const Z_AV_PROPS& props) {
    const Z_VID_PROPS& video = props.vidProps;
    return video.eVideoFormat || video.fccType || video.nWidth || video.nHeight || props.audProps.nChannels ||
           props.audProps.nSamplesPerSec || props.audProps.nBitsPerSample;
}

// The sign of a height or a row says how the rows lie: these two have no opposite, and a width has no sign.
bool HasNumbers(const Z_VID_PROPS& format) {
    return format.nHeight != INT32_MIN && format.nRowBytes != INT32_MIN && format.nWidth >= 0 &&
           !std::isnan(format.dblRate);
}

template <class Field>
void Fill(Field* field, Field value) {
    // Zero means not given, so a merge can't set a field back to 0.
    if (value != Field{}) *field = value;
}

// The old record with what is not 0 in the new one, which names no format.
Z_AV_PROPS Merge(Z_AV_PROPS props, const Z_AV_PROPS& change) {
    const Z_VID_PROPS& video = change.vidProps;
    Fill(&props.vidProps.eInterlace, video.eInterlace);
    // One number of an aspect means nothing without the other, so they are taken only as a pair.
    if (video.nAspectX && video.nAspectY) {
        props.vidProps.nAspectX = video.nAspectX;
        props.vidProps.nAspectY = video.nAspectY;
    }
    Fill(&props.vidProps.dblRate, video.dblRate);
    Fill(&props.vidProps.eScaleType, video.eScaleType);
    Fill(&props.vidProps.e3DFormat, video.e3DFormat);
    Fill(&props.audProps.nTrackSplitBits, change.audProps.nTrackSplitBits);
    Fill(&props.ancData.eFlags, change.ancData.eFlags);
    if (change.ancData.audOriginal.nValidChannels) props.ancData.audOriginal = change.ancData.audOriginal;
    if (change.ancData.audOutput.nValidChannels) props.ancData.audOutput = change.ancData.audOutput;
    Fill(&props.bLocked, change.bLocked);
    return props;
}

// The value of "bg-color" in a list like "bg-color=black(100)".
uint32_t BackgroundColour(std::string_view props) {
    constexpr std::string_view kName = "bg-color=";
    const size_t at = FindNoCase(props, kName);
    // Without the name the colour is 0, which is fully transparent.
    if (at == props.npos) return 0;
    std::string_view value = props.substr(at + kName.size());
    value = value.substr(0, value.find_first_of(" \t,;"));
    return ParseColorText(TrimText(value, "'\""), 0);
}

// The picture of any frame as ARGB32; `holder` keeps its memory.
HRESULT ArgbView(IZFFrame* frame, ComPtr<IZFFrame>* holder, ImageView* view) {
    // The address got below belongs to the clone, so the view is good only while the holder has
    // its reference.
    if (HRESULT hr = frame->ZFClone(holder->Put(), eZFC_VideoRef, eZFCC_ARGB32); FAILED(hr)) return hr;
    Z_AV_PROPS props;
    uint8_t* pixels = nullptr;
    (*holder)->ZFAVPropsGet(&props, nullptr);
    (*holder)->ZFVideoGetBytes(nullptr, &pixels);
    *view = MakeImageView(props.vidProps, pixels);
    return *view ? S_OK : E_INVALIDARG;
}

}    // namespace

// While there is a picture, the record's video part is its format; SetPicture keeps this up.
Frame::Frame(Picture picture) : time_{}, props_{}, picture_(std::move(picture)) { props_.vidProps = picture_.format; }

Frame::Frame(const Frame& from, uint32_t kind) {
    attachments_.TakeFrom(from.attachments_, kind & eZFC_Data, kind & eZFC_Objects);
    Hold hold(from.lock_);
    time_ = from.time_;
    props_ = from.props_;
    // Only a reference to the memory. Whoever draws later calls TakeOwnPicture, which copies
    // memory that two frames share.
    if (kind & kPictureKinds) picture_ = from.picture_;
    if ((kind & eZFC_Audio) && from.sound_) CopySound(from.soundSize_, from.sound_->Data());
}

Picture Frame::TakePicture() {
    Hold hold(lock_);
    // The copy holds a reference to the memory, so the caller can work on it for long without the
    // lock.
    return picture_;
}

// Samples of each channel. The caller holds the lock, as size and format must belong together.
size_t Frame::Samples() const { return size_t(AudioPropsBytesToSamples(&props_.audProps, soundSize_)); }

// ---- Record, time, addresses ----

HRESULT Frame::FrameAVPropsGet(Z_AV_PROPS* props) { return ZFAVPropsGet(props, nullptr); }

HRESULT Frame::ZFAVPropsGet(Z_AV_PROPS* props, int32_t* audioSamples) {
    Hold hold(lock_);
    if (props) *props = props_;
    if (audioSamples) *audioSamples = int32_t(Samples());
    return S_OK;
}

HRESULT Frame::FrameAVPropsSet(const Z_AV_PROPS* props) {
    if (!props) return E_INVALIDARG;
    return ComCall([&] {
        Hold hold(lock_);
        return SetProps(*props);
    });
}

HRESULT Frame::ZFAVPropsSet(const Z_AV_PROPS* props, const char16_t* channelMap) {
    return ComCall([&] {
        std::vector<int> map = ParseIntList(ToUtf8(channelMap));
        if (map.size() > size_t(kMaxAudioChannels)) map.resize(size_t(kMaxAudioChannels));
        if (!props && map.empty()) return E_INVALIDARG;

        Hold hold(lock_);
        // Three cases: a map alone keeps the record, a record that names a format replaces it
        // whole, and one that names none is merged in.
        Z_AV_PROPS next = !props ? props_ : NamesAnyFormat(*props) ? *props : Merge(props_, *props);
        if (!map.empty()) {
            // A record may name only a video format while the map still needs a sample format;
            // then the present one is used.
            if (!AudioPropsIsValid(&next.audProps)) next.audProps = props_.audProps;
            next.audProps.nChannels = int32_t(map.size());
            if (!props) next.audProps.nTrackSplitBits = 0;    // channels of several tracks may stand in any order now
        }
        // SetProps overwrites the format that the samples still have, and RemapSound needs it to
        // read them.
        const Z_AUD_PROPS old = props_.audProps;
        if (HRESULT hr = SetProps(next); FAILED(hr)) return hr;
        if (map.empty()) return S_OK;
        // Planes are numbered by the old channels; after the map those numbers could mean others.
        DropPlanes();
        RemapSound(old, map);
        return S_OK;
    });
}

// Touches nothing when it fails.
HRESULT Frame::SetProps(const Z_AV_PROPS& props) {
    if (!HasNumbers(props.vidProps)) return E_INVALIDARG;
    Z_AV_PROPS next = props;
    // Flags that ask for one action on the picture; with both set, the first field wins.
    const uint32_t deinterlace = uint32_t(next.vidProps.eInterlace) & kDeinterlace;
    if (deinterlace) next.vidProps.eInterlace = props_.vidProps.eInterlace;    // not a mode to be kept
    if (picture_) {
        // Steps that can fail work on this local picture, and the frame's own is replaced only
        // when they are done.
        Picture picture;
        if (HRESULT hr = RelabelPicture(picture_, next.vidProps, &picture); FAILED(hr)) return hr;
        if (deinterlace && picture.HasFormat()) {
            const int field = deinterlace & eZI_DeinterlaceF1 ? 0 : 1;
            if (HRESULT hr = DeinterlacePicture(picture, field, &picture); FAILED(hr)) return hr;
        }
        next.vidProps = picture.format;
        SetPicture(std::move(picture));
    }
    // Has to come before props_ is overwritten, since it compares with the old format. Planes
    // taken from another format would no longer fit the sound.
    if (!AudioPropsMatch(&props_.audProps, &next.audProps)) DropPlanes();
    props_ = next;
    return S_OK;
}

void Frame::SetPicture(Picture picture) {
    // A picture in the same memory leaves the lent address good, so the mark stays. With other
    // memory the old block is kept for whoever has its address, and the new one starts as not
    // lent.
    if (pictureLent_ && picture_.memory != picture.memory) {
        lent_.push_back(picture_.memory);
        pictureLent_ = false;
    }
    props_.vidProps = picture.format;
    picture_ = std::move(picture);
}

HRESULT Frame::FrameTimeGet(Z_TIME* time) {
    Hold hold(lock_);
    if (time) *time = time_;
    return S_OK;
}

HRESULT Frame::FrameTimeSet(const Z_TIME* time) {
    if (!time) return E_INVALIDARG;
    Hold hold(lock_);
    time_ = *time;
    return S_OK;
}

HRESULT Frame::ZFTimeGet(Z_TIME* time) { return FrameTimeGet(time); }
HRESULT Frame::ZFTimeSet(const Z_TIME* time) { return FrameTimeSet(time); }

HRESULT Frame::FrameVideoGetBytes(int32_t* size, uint8_t** video) {
    return FrameAllGet_I(nullptr, nullptr, nullptr, nullptr, size, video);
}

HRESULT Frame::FrameAudioGetBytes(int32_t* size, uint8_t** audio) {
    return FrameAllGet_I(nullptr, nullptr, size, audio, nullptr, nullptr);
}

HRESULT Frame::ZFVideoGetBytes(int32_t* size, uint8_t** video) { return FrameVideoGetBytes(size, video); }
HRESULT Frame::ZFAudioGetBytes(int32_t* size, uint8_t** audio) { return FrameAudioGetBytes(size, audio); }

HRESULT Frame::FrameAllGet_I(Z_TIME* time, Z_AV_PROPS* props, int32_t* audioSize, uint8_t** audio, int32_t* videoSize,
                             uint8_t** video) {
    // Only a caller that gets the address can write to the picture, so others cause no copy. The
    // call takes the lock itself and so comes before the hold below.
    if (HRESULT hr = video ? PrepareToLendPicture() : S_OK; FAILED(hr)) return hr;
    Hold hold(lock_);
    if (time) *time = time_;
    if (props) *props = props_;
    if (audioSize) *audioSize = soundSize_;
    if (audio) {
        *audio = sound_ ? sound_->Data() : nullptr;
        soundLent_ = true;
    }
    if (videoSize) *videoSize = picture_.size;
    if (video) {
        *video = picture_.pixels;
        pictureLent_ = true;
    }
    return S_OK;
}

// A picture that others see too is copied first.
HRESULT Frame::TakeOwnPicture() {
    // True as well for bytes from outside, which another process may see. picture_ must have
    // memory here, so the callers test HasFormat first.
    if (picture_.memory->IsShared()) {
        Picture own;
        if (HRESULT hr = CopyPicture(picture_, eZFCC_Default, false, true, &own); FAILED(hr)) return hr;
        SetPicture(std::move(own));
    }
    // The bytes are about to change, so their old id may not stand for them any longer.
    picture_.id = NewPictureId();
    return S_OK;
}

HRESULT Frame::PrepareToLendPicture() {
    return ComCall([&] {
        Hold hold(lock_);
        // before_ is set between FrameLend_I and FrameTakeBack_I. Its picture starts out in the
        // same memory as this one, and the copy keeps it unchanged while a caller writes through
        // the address.
        return before_ && picture_.HasFormat() ? TakeOwnPicture() : S_OK;
    });
}

HRESULT Frame::FrameLend_I() {
    return ComCall([&] {
        // Made before the hold, because the constructor takes this frame's lock itself.
        ComPtr<Frame> before = MakeObject<Frame>(*this, eZFC_Reference);
        Hold hold(lock_);
        // An earlier copy ends up in the local pointer and is released only after the lock, as
        // locals end in reverse order.
        std::swap(before_, before);
        return S_OK;
    });
}

HRESULT Frame::FrameTakeBack_I(bool keepsChanges) {
    return ComCall([&] {
        ComPtr<Frame> before;
        Hold hold(lock_);
        std::swap(before, before_);
        if (keepsChanges || !before) return S_OK;
        attachments_.RemoveAll();
        attachments_.TakeFrom(before->attachments_, true, true);
        Hold other(before->lock_);
        time_ = before->time_;
        // Brings back the old id along with the memory.
        SetPicture(before->picture_);
        DropPlanes();
        // The kept copy got a sound of its own in its constructor, so changes to the lent samples
        // never reached it.
        SetSound(before->sound_, before->soundSize_);
        // Comes last, because SetPicture writes the record's video part.
        props_ = before->props_;
        return S_OK;
    });
}

HRESULT Frame::FrameVideoIdGet_I(int64_t* id) {
    if (!id) return E_POINTER;
    Hold hold(lock_);
    *id = picture_.id;
    return S_OK;
}

HRESULT Frame::ZFAllGet(ZF_FRAME_INFO* info) {
    if (!info) return E_POINTER;
    if (HRESULT hr = PrepareToLendPicture(); FAILED(hr)) return hr;
    const Attachments::Counts counts = attachments_.Count();
    Hold hold(lock_);
    info->llVideoID = picture_.id;
    info->time = time_;
    info->avProps = props_;
    info->lpVideo = reinterpret_cast<int64_t>(picture_.pixels);
    info->lpAudio = reinterpret_cast<int64_t>(sound_ ? sound_->Data() : nullptr);
    pictureLent_ = soundLent_ = true;
    info->cbVideo = picture_.size;
    info->cbAudio = soundSize_;
    info->nAudioSamples = int32_t(Samples());
    // The addresses are plain numbers here and have a meaning only in this process.
    info->nProcessID = getpid();
    info->nDataCount = counts.data;
    info->nObjectsCount = counts.objects;
    info->nStringsCount = counts.texts;
    return S_OK;
}

HRESULT Frame::ZFGetProcessID(uint32_t* process) {
    if (!process) return E_POINTER;
    *process = uint32_t(getpid());
    return S_OK;
}

// ---- Sound ----

void Frame::SetSound(ComPtr<Buffer> sound, int64_t size) {
    // Clears the mark at once, since no one has the new block's address yet.
    if (std::exchange(soundLent_, false)) lent_.push_back(std::move(sound_));
    sound_ = std::move(sound);
    soundSize_ = int32_t(size);
}

void Frame::DropPlanes() {
    // Their addresses may be with callers, so the memory is kept. Changes that
    // ZFAudioChannelsUpdate hasn't written back are lost to the sound.
    for (ChannelPlane& plane : planes_)
        if (plane.memory) lent_.push_back(std::move(plane.memory));
    planes_.clear();
}

void Frame::CopySound(int64_t size, const void* sound) {
    // The new block is filled before the old state is touched: Buffer::Make may throw, and the
    // source may lie in the present block.
    ComPtr<Buffer> block;
    if (size > 0) {
        block = Buffer::Make(size, kSoundSpare);
        // Without a source the block is zeros, which ZFAudioAlloc relies on.
        if (sound)
            std::memcpy(block->Data(), sound, size_t(size));
        else
            std::memset(block->Data(), 0, size_t(size));
    }
    DropPlanes();
    SetSound(std::move(block), size);
}

// The sound is in the format `old`; the record's one already has as many channels as the map.
void Frame::RemapSound(const Z_AUD_PROPS& old, const std::vector<int>& map) {
    const int64_t samples = AudioPropsBytesToSamples(&old, soundSize_);
    // Also the way out when there is no sound, before sound_ is used.
    if (samples == 0) return;
    const int64_t size = samples * AudioBytesPerSample(old.nBitsPerSample) * int64_t(map.size());
    ComPtr<Buffer> block = Buffer::Make(size, kSoundSpare);
    RemapChannels(old, sound_->Data(), size_t(samples), map, block->Data());
    SetSound(std::move(block), size);
}

HRESULT Frame::FrameAudioSet_I(int32_t size, const void* audio) {
    if (size < 0) return E_INVALIDARG;
    return ComCall([&] {
        Hold hold(lock_);
        CopySound(size, audio);
        return S_OK;
    });
}

HRESULT Frame::ZFAudioSet(const Z_AUD_PROPS* format, int32_t size, const void* audio) {
    // A format without channels is let through and means that the frame gets no sound.
    if (size < 0 || (format && format->nChannels > 0 && !AudioPropsIsValid(format))) return E_INVALIDARG;
    return ComCall([&] {
        Hold hold(lock_);
        CopySound(format && format->nChannels <= 0 ? 0 : size, audio);
        // Set only after CopySound, which may throw, so that record and samples stay in step.
        if (format) props_.audProps = *format;
        return S_OK;
    });
}

HRESULT Frame::ZFAudioAlloc(const Z_AUD_PROPS* format, int32_t samples) {
    if (samples < 0) return E_INVALIDARG;
    Z_AV_PROPS props;
    if (!format) FrameAVPropsGet(&props);
    const Z_AUD_PROPS& wanted = format ? *format : props.audProps;
    const int64_t size = AudioPropsSamplesToBytes(&wanted, samples);
    return size > INT32_MAX ? E_OUTOFMEMORY : ZFAudioSet(&wanted, int32_t(size), nullptr);
}

HRESULT Frame::ZFAudioChannelGetBytes(int32_t channel, int32_t* size, uint8_t** samples) {
    // Cleared first, so that a failure or a frame without sound gives 0 and null.
    if (size) *size = 0;
    if (samples) *samples = nullptr;
    if (channel < 0 || channel >= kMaxAudioChannels) return E_INVALIDARG;
    return ComCall([&] {
        Hold hold(lock_);
        const size_t count = Samples();
        if (count == 0) return S_OK;
        if (channel >= props_.audProps.nChannels) {
            // Asking for channel 5 of a stereo sound makes the map 0 to 5 and a sound of six
            // channels. Channels that existed keep their numbers, so planes already open stay
            // right.
            std::vector<int> map(size_t(channel) + 1);
            std::iota(map.begin(), map.end(), 0);    // those that there are, then silence
            RemapSound(props_.audProps, map);
            props_.audProps.nChannels = channel + 1;
        }
        if (planes_.size() <= size_t(channel)) planes_.resize(size_t(channel) + 1);
        ChannelPlane& plane = planes_[size_t(channel)];
        const size_t bytes = PlaneBytes(props_.audProps, count);
        // An open plane may hold changes of the caller and isn't read again until
        // ZFAudioChannelsUpdate has closed it. Its memory is then used again: it still fits,
        // because DropPlanes runs when the format or the length changes.
        if (!plane.isOpen) {
            if (!plane.memory) plane.memory = Buffer::Make(int64_t(bytes), kSoundSpare);
            Planes wanted{};
            wanted[size_t(channel)] = plane.memory->Data();
            ReadPlanes(props_.audProps, sound_->Data(), count, wanted);
            plane.isOpen = true;
        }
        if (size) *size = int32_t(bytes);
        if (samples) *samples = plane.memory->Data();
        return S_OK;
    });
}

HRESULT Frame::ZFAudioChannelsUpdate() {
    return ComCall([&] {
        Hold hold(lock_);
        Planes changed{};
        // Closes the planes but keeps their memory, so addresses given out stay good and the next
        // request reads the sound afresh.
        for (size_t c = 0; c < planes_.size(); ++c)
            if (std::exchange(planes_[c].isOpen, false)) changed[c] = planes_[c].memory->Data();
        if (sound_) WritePlanes(props_.audProps, sound_->Data(), Samples(), changed);
        return S_OK;
    });
}

HRESULT Frame::ZFAudioGain(const char16_t* channels, double startDb, double endDb) {
    if (std::isnan(startDb) || std::isnan(endDb)) return E_INVALIDARG;
    return ComCall([&] {
        const std::string list = ToUtf8(channels);
        // No list means all channels. Channels 0 and 2 give the mask 5; numbers out of range are
        // skipped, so a list with nothing else gives an empty mask.
        uint32_t mask = TrimText(list).empty() ? kAllChannels : 0;
        for (int channel : ParseIntList(list))
            if (channel >= 0 && channel < kMaxAudioChannels) mask |= uint32_t(1) << channel;
        Hold hold(lock_);
        // Works in place, as each frame has its sound to itself.
        if (Samples() > 0)
            RampAndMeasure(props_.audProps, sound_->Data(), Samples(), mask, startDb, endDb, &props_.ancData);
        return S_OK;
    });
}

// ---- Tags ----

HRESULT Frame::ZFDataGet(uint32_t tag, int32_t* size, int64_t* value) {
    Attachments::Data data;
    // TagName is a temporary, so the view that it gives ends with this statement.
    HRESULT hr = attachments_.DataGet(TagName(tag), &data);
    if (size) *size = data.size;
    if (value) *value = data.value;
    return hr;
}

HRESULT Frame::ZFDataSet(uint32_t tag, int32_t size, int64_t value) {
    return ComCall([&] { return attachments_.DataSet(TagName(tag), {size, value}); });
}

HRESULT Frame::FrameDataGet(uint32_t tag, int32_t* size, const uint8_t** data) {
    int64_t value;
    int32_t found;
    HRESULT hr = ZFDataGet(tag, &found, &value);
    if (size) *size = found;
    // Only with a size above 0 is the value taken as an address; a plain number must not come out
    // as one.
    if (data) *data = found > 0 ? reinterpret_cast<const uint8_t*>(value) : nullptr;
    return hr;
}

HRESULT Frame::FrameDataGetByIndex(int32_t index, uint32_t* tag, int32_t* size, const uint8_t** data) {
    return ComCall([&] {
        std::u16string name;
        Attachments::Data found;
        HRESULT hr = attachments_.TagGetAt(index, &name, &found);
        if (tag) *tag = SUCCEEDED(hr) ? ToTag(name) : 0;
        if (size) *size = found.size;
        if (data) *data = reinterpret_cast<const uint8_t*>(found.value);
        return hr;
    });
}

HRESULT Frame::FrameDataSet(uint32_t tag, int32_t size, const void* data) {
    return size > 0 && data ? ZFDataSet(tag, size, reinterpret_cast<int64_t>(data)) : ZFDataSet(tag, -1, 0);
}

HRESULT Frame::FrameDataTake_I(IZFrame* from) {
    return ComCall([&] {
        auto other = QueryFor<IZFSideDataImpl>(from);
        if (!other) return from ? E_NOINTERFACE : E_INVALIDARG;
        attachments_.TakeMissing(other->Attached(), true);
        return S_OK;
    });
}

bool Frame::DataWorkOut(std::u16string_view name, int64_t* value) {
    const bool both = name == u"__crc32a_";
    if (name == u"__vptr_") {
        if (FAILED(PrepareToLendPicture())) return false;
        Hold hold(lock_);
        *value = picture_ ? reinterpret_cast<int64_t>(picture_.memory->Data()) : 0;
        pictureLent_ = true;
        return bool(picture_);
    }
    // The checksums are worked out on demand: sound in the upper 32 bits, picture in the lower,
    // and 0 for one that is missing or not asked for.
    if (name != u"__crc32_" && !both) return IZFSideDataImpl::DataWorkOut(name, value);

    // The picture is summed without the lock, through a reference; sound can change in place and
    // is summed under it.
    const Picture picture = TakePicture();
    uint32_t sound = 0;
    bool hasSound = false;
    if (both) {
        Hold hold(lock_);
        hasSound = bool(sound_);
        if (sound_) sound = Checksum(0, sound_->Data(), size_t(soundSize_));
    }
    *value = int64_t(uint64_t(sound) << 32 | (picture.HasFormat() ? PictureChecksum(picture) : 0));
    return picture.HasFormat() || hasSound;
}

// ---- Other frames made from this one ----

HRESULT Frame::Clone(uint32_t kind, eZFCC format, ComPtr<Frame>* clone) {
    // From here on only the copy's lock is held, so a slow conversion doesn't block this frame.
    ComPtr<Frame> made = MakeObject<Frame>(*this, kind);
    const bool bottomUp = kind & eZFC_BottomTop_ARGB;
    {
        Hold hold(made->lock_);
        if (made->picture_) {
            Picture picture;
            HRESULT hr = CopyPicture(made->picture_, format, bottomUp, kind & eZFC_Video, &picture);
            if (FAILED(hr)) return hr;
            made->SetPicture(std::move(picture));
        } else {
            made->props_.vidProps = FormatOfCopy(made->props_.vidProps, format, bottomUp);
        }
    }
    *clone = std::move(made);
    return S_OK;
}

template <class Interface>
HRESULT Frame::GiveClone(Interface** clone, uint32_t kind, eZFCC format) {
    if (!clone) return E_POINTER;
    *clone = nullptr;
    return ComCall([&] {
        // Stays empty if Clone fails, so the caller gets null then, and otherwise the reference
        // itself.
        ComPtr<Frame> made;
        HRESULT hr = Clone(kind, format, &made);
        *clone = made.Detach();
        return hr;
    });
}

HRESULT Frame::FrameClone(IZFrame** clone, uint32_t kind, eZFCC format) { return GiveClone(clone, kind, format); }

HRESULT Frame::ZFClone(IZFFrame** clone, uint32_t kind, eZFCC format) { return GiveClone(clone, kind, format); }

HRESULT Frame::FrameCut(IZFrame** cut, int32_t field, const Z_RECT* rect) {
    if (!cut) return E_POINTER;
    *cut = nullptr;
    // Fields are 1 and 2 for the caller but 0 and 1 in CutPicture; -1 is the whole picture.
    if (field != -1 && field != 1 && field != 2) return E_INVALIDARG;
    return ComCall([&] {
        ComPtr<Frame> made = MakeObject<Frame>(*this, eZFC_Reference);
        {
            Hold hold(made->lock_);
            Picture picture;
            HRESULT hr = CutPicture(made->picture_, field < 0 ? -1 : field - 1, rect, &picture);
            if (FAILED(hr)) return hr;
            made->SetPicture(std::move(picture));
        }
        *cut = made.Detach();
        return S_OK;
    });
}

// S_FALSE: the sound stays at its sample rate.
HRESULT Frame::ZFConvert(IZFFrame** converted, const Z_AV_PROPS* target) {
    if (!converted) return E_POINTER;
    *converted = nullptr;
    if (!target || !HasNumbers(target->vidProps)) return E_INVALIDARG;
    return ComCall([&] {
        ComPtr<Frame> made = MakeObject<Frame>(*this, eZFC_Reference);
        bool isWhole = true;
        {
            Hold hold(made->lock_);
            if (made->picture_) {
                Picture picture;
                if (HRESULT hr = ConvertPicture(made->picture_, target->vidProps, &picture); FAILED(hr)) return hr;
                made->SetPicture(std::move(picture));
            }
            isWhole = made->ConvertSound(target->audProps);
        }
        *converted = made.Detach();
        return isWhole ? S_OK : S_FALSE;
    });
}

// Another width or number of channels. Another sample rate needs the sound before and after: then it stays as it is.
bool Frame::ConvertSound(const Z_AUD_PROPS& target) {
    const Z_AUD_PROPS old = props_.audProps, next = AudioPropsResolve(&target, &old);
    const size_t samples = Samples();
    if (!AudioPropsIsValid(&next) || AudioPropsMatch(&old, &next)) return true;
    if (next.nSamplesPerSec != old.nSamplesPerSec) return samples == 0;
    if (samples > 0) {
        const int64_t size = AudioPropsSamplesToBytes(&next, int64_t(samples));
        ComPtr<Buffer> block = Buffer::Make(size, kSoundSpare);
        ConvertChannels(old, sound_->Data(), samples, next, block->Data());
        SetSound(std::move(block), size);
    }
    props_.audProps = next;
    return true;
}

// ---- Drawing ----

HRESULT Frame::DrawLayer(const ImageView& layer, int x, int y) {
    Hold hold(lock_);
    if (!picture_.HasFormat()) return E_INVALIDARG;
    // Clones that share the memory keep the picture without the layer.
    if (HRESULT hr = TakeOwnPicture(); FAILED(hr)) return hr;
    return BlendImage(picture_.View(), layer, x, y);
}

HRESULT Frame::ZFOverlay(IZFFrame* overlay, IZFFrame* mask, double x, double y, double alpha, const char16_t*,
                         const char16_t*) {
    // Written as negated comparisons, so that NaN fails too. The limits keep the rounded position
    // well inside an int.
    if (!overlay || !(alpha >= 0) || !(std::abs(x) < INT16_MAX) || !(std::abs(y) < INT16_MAX)) return E_INVALIDARG;
    return ComCall([&] {
        ComPtr<IZFFrame> overlayHolder, maskHolder;
        ImageView over, opaque;
        if (HRESULT hr = ArgbView(overlay, &overlayHolder, &over); FAILED(hr)) return hr;
        if (HRESULT hr = mask ? ArgbView(mask, &maskHolder, &opaque) : S_OK; FAILED(hr)) return hr;
        Picture layer;
        if (HRESULT hr = MakeArgbPicture(over.width, over.height, &layer); FAILED(hr)) return hr;
        WriteLayer(over, opaque, std::min(alpha, 1.0), layer.View());
        // DrawLayer takes the lock only after overlay and mask were read, so either of them may be
        // this frame itself.
        return DrawLayer(layer.View(), int(std::lround(x)), int(std::lround(y)));
    });
}

HRESULT Frame::ZFPrint(const char16_t* text, double size, const ZF_RECT* rect, uint32_t, const char16_t* props) {
    if (!(size > 0 && size <= 20) || (rect && rect->eRectType != eZFRT_Fixed20)) return E_INVALIDARG;
    return ComCall([&] {
        const Z_VID_PROPS format = TakePicture().format;
        // The picture is 20 units high: with 1080 rows a unit is 54 rows. nHeight may be negative,
        // as its sign tells how the rows lie.
        const double unit = std::abs(format.nHeight) / 20.0;
        const TextStyle style{size * unit, GetPixelAspect(&format), kWhite};
        const std::string line = ToUtf8(text);

        auto pixels = [&](double units, double aspect) {
            // Limited before rounding, so that the results fit an int and the subtractions below
            // can't overflow. With 54 rows to a unit, 2 units are 108 pixels, or 81 where a pixel
            // is 4/3 wide.
            return int(std::lround(std::clamp(units * unit / aspect, -32768.0, 32767.0)));
        };
        const ZF_RECT where = rect ? *rect : ZF_RECT{};
        const int x = pixels(where.dblPosX, style.pixelAspect), y = pixels(where.dblPosY, 1);
        TextExtent extent = MeasureText(line, style);
        if (where.dblWidth > 0) extent.width = pixels(where.dblWidth, style.pixelAspect);
        if (where.dblHeight > 0) extent.height = pixels(where.dblHeight, 1);
        extent.width = std::min(extent.width, format.nWidth - x);
        extent.height = std::min(extent.height, std::abs(format.nHeight) - y);
        if (extent.width <= 0 || extent.height <= 0) return S_FALSE;    // nothing would show
        Picture layer;
        if (HRESULT hr = MakeArgbPicture(extent.width, extent.height, &layer); FAILED(hr)) return hr;
        // The background goes first, because DrawText lays its ink over what the layer holds.
        FillLayer(layer.View(), BackgroundColour(ToUtf8(props)));
        DrawText(layer.View(), line, style);
        return DrawLayer(layer.View(), x, y);
    });
}

}    // namespace nolvaret
