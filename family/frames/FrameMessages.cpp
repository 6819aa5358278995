/*
 * Carries frames from one process to another. The sending end lends a picture's memory as a
 * descriptor with a number and writes the rest into the message: dropped numbers, record, sound,
 * data, texts. The receiving end reads in just that order, tests what it reads and builds a new
 * frame from it, so a change to a Put needs the same change to its Take. Numbers also travel
 * without a frame: returned ones go back to the lender, and given up ones are forgotten by the
 * borrower. Attached objects don't go along.
 */
#include "family/frames/FrameMessages.h"

#include <nolvaret/BStr.h>

#include <algorithm>
#include <cstring>

#include "family/frames/Frame.h"
#include "family/frames/SharedPictures.h"
#include "foundation/RefTime.h"
#include "platform/link/Message.h"

namespace nolvaret {
namespace {

constexpr int32_t kMostAttachments = 1024;    // of one kind
constexpr int32_t kLongestEdge = 1 << 16;     // pixels
constexpr int32_t kHighestSampleRate = 1 << 22;
// Key frames that play fast stand for up to 10 s. A converter fills the whole length of a frame with others.
constexpr int64_t kLongestFrame = 11 * kSecond;
// A sender ends the links of a process that holds twice as much.
constexpr int64_t kMostBorrowedBytes = 256 << 20;

// A frame in a message: dropped buffers, this record, sound, data, texts.
struct FrameRecord {
    // The record is written in one piece and read back as the same type, so both ends need the
    // same layout.
    Z_TIME time;
    Z_AV_PROPS props;
    uint64_t buffer;    // 0: no picture
    // Counted by the sender. The receiver only compares it with the one before and gives the
    // picture an identity of its own.
    int64_t pictureId;
    // Without the spare bytes behind the picture: the receiver works those out from this size with
    // SpareBytes.
    int64_t pictureBytes;
};

// The count goes first, since the reader loops as often as TakeCount says.
void PutNumbers(const std::vector<uint64_t>& numbers, Message& message) {
    message.Put(static_cast<uint32_t>(numbers.size()));
    for (uint64_t number : numbers) message.Put(number);
}

// ---- Sending ----

void PutAttachments(IZFSideData& attached, Message& message) {
    BStr name, text;
    int32_t size = 0;
    int64_t value = 0;
    // A true flag announces each entry and a false one ends the list. At most 1024 entries go out,
    // as the receiver refuses a frame with one more.
    for (int32_t i = 0; i < kMostAttachments && attached.ZFDataGetByIndex(i, name.Put(), &size, &value) == S_OK; ++i) {
        message.PutFlag(true);
        message.PutText(name.View());
        // Without a size the value itself is the data: an empty run of bytes goes first, then the
        // number. The receiver tells the two cases apart by the empty run.
        message.PutBytes(size > 0 ? reinterpret_cast<const void*>(value) : nullptr, size_t(std::max(size, 0)));
        if (size <= 0) message.Put(value);
    }
    message.PutFlag(false);
    for (int32_t i = 0; i < kMostAttachments && attached.ZFStrGetByIndex(i, name.Put(), text.Put()) == S_OK; ++i) {
        message.PutFlag(true);
        message.PutText(name.View());
        message.PutText(text.View());
    }
    message.PutFlag(false);
}

class Exporter final : public FrameExporter {
public:
    void HoldAllPictures() override {
        // From here on MakePicture gets its buffers from the lender, so that such pictures can be
        // lent without a copy. The function holds a share of the lender, which can therefore
        // outlive this exporter.
        SetPictureMemory([lender = lender_](int64_t size, int64_t spare) { return lender->Make(size, spare); });
    }
    HRESULT PutFrame(IUnknown* frame, Message& message) override;
    void TakeReturns(Message& message) override {
        for (uint32_t count = message.TakeCount(); count > 0; --count) lender_->TakeBack(message.Take<uint64_t>());
    }
    int64_t LentBytes() override { return lender_->LentBytes(); }
    void PutGiveUp(Message& message) override {
        // The copy goes first. If it stayed, the next frame with the same picture could be lent
        // from a buffer that is given up here.
        copy_.Reset();
        lender_->GiveUpLent();
        PutNumbers(lender_->TakeDropped(), message);
    }

private:
    PictureLoan Lend(const ZF_FRAME_INFO& frame);

    const std::shared_ptr<PictureLender> lender_ = std::make_shared<PictureLender>();
    ComPtr<Buffer> copy_;    // of the last picture that lay elsewhere: a still is copied once
    int64_t copiedId_ = 0;
};

PictureLoan Exporter::Lend(const ZF_FRAME_INFO& frame) {
    const auto* pixels = reinterpret_cast<const uint8_t*>(frame.lpVideo);
    // A picture that already lies in the lender's memory is lent as it is. Others are copied there
    // first, and the second Lend relies on that.
    if (std::optional<PictureLoan> loan = lender_->Lend(pixels)) return std::move(*loan);
    // The identity decides, not the address: frames with the identities 5, 5, 6 need two copies.
    if (!copy_ || copiedId_ != frame.llVideoID) {
        copy_ = lender_->Make(frame.cbVideo, SpareBytes(frame.cbVideo));
        std::memcpy(copy_->Data(), pixels, size_t(frame.cbVideo));
        copiedId_ = frame.llVideoID;
    }
    return std::move(*lender_->Lend(copy_->Data()));
}

HRESULT Exporter::PutFrame(IUnknown* frame, Message& message) {
    const auto source = QueryFor<IZFFrame>(frame);
    const auto attached = QueryFor<IZFSideData>(frame);
    ZF_FRAME_INFO info{};
    if (!source || !attached || FAILED(source->ZFAllGet(&info))) return E_NOINTERFACE;
    return ComCall([&] {
        // A frame without video bytes gets an empty loan. Lend runs before TakeDropped, so that
        // numbers dropped while it makes a copy still go out with this message.
        PictureLoan loan = info.cbVideo > 0 ? Lend(info) : PictureLoan();
        message.descriptor = std::move(loan.memory);
        PutNumbers(lender_->TakeDropped(), message);
        message.Put(FrameRecord{info.time, info.avProps, loan.number, info.llVideoID, info.cbVideo});
        message.PutBytes(reinterpret_cast<const void*>(info.lpAudio), size_t(info.cbAudio));
        PutAttachments(*attached, message);
        return S_OK;
    });
}

// ---- Receiving ----

template <class T>
bool IsWithin(T value, T least, T most) {
    return value >= least && value <= most;    // also false for no number
}

// So far from the ends of the range that sums of times don't overflow.
bool IsUsable(const Z_TIME& time) {
    for (int64_t moment : {time.rtStartTime, time.rtEndTime})
        if (moment != kNoTime && !IsWithin(moment, -kEndOfTime / 4, kEndOfTime / 4)) return false;
    // Either end may be open. With both given, a start at 5 s allows an end from 5 s to 16 s; an
    // end before the start is refused.
    return time.rtStartTime == kNoTime || time.rtEndTime == kNoTime ||
           IsWithin<int64_t>(time.rtEndTime - time.rtStartTime, 0, kLongestFrame);
}

bool IsUsable(const Z_TIMECODE& timecode) {
    for (int32_t part : {timecode.nHours, timecode.nMinutes, timecode.nSeconds, timecode.nFrames})
        if (!IsWithin(part, -1000, 1000)) return false;
    return true;
}

// Whether a picture fits its memory is tested when the frame gets the record.
bool IsUsable(const Z_VID_PROPS& video) {
    // A height may be negative, as its sign gives the order of the rows. Zeros pass as well, for a
    // frame without a picture.
    return IsWithin(video.nWidth, 0, kLongestEdge) && IsWithin(video.nHeight, -kLongestEdge, kLongestEdge) &&
           IsWithin(video.nRowBytes, 0, 16 * kLongestEdge) && IsWithin(video.dblRate, 0.0, double(kSecond)) &&
           !(uint32_t(video.eInterlace) & (eZI_DeinterlaceF1 | eZI_DeinterlaceF2));
}

// Also one that is only partly given.
bool IsUsable(const Z_AUD_PROPS& audio) {
    // Channels have no lower limit here: the test of a frame's whole record lets 0 or fewer pass
    // only if there is no sound.
    return audio.nChannels <= kMaxAudioChannels && IsWithin(audio.nSamplesPerSec, 0, kHighestSampleRate) &&
           IsWithin(audio.nBitsPerSample, -32, 32);
}

bool IsUsable(const Z_AV_PROPS& props, size_t soundBytes) {
    for (const Z_AUDIO_LOUDNESS* levels : {&props.ancData.audOriginal, &props.ancData.audOutput})
        if (!IsWithin(levels->nValidChannels, 0, kMaxAudioChannels)) return false;
    if (!IsUsable(props.vidProps) || !IsUsable(props.audProps)) return false;
    if (props.audProps.nChannels <= 0) return soundBytes == 0;
    // The format is tested first, because the block size is worked out from it. Sound must consist
    // of whole blocks: with blocks of 4 bytes, 4800 bytes pass and 4802 don't.
    return AudioPropsIsValid(&props.audProps) && soundBytes % size_t(AudioBlockAlign(&props.audProps)) == 0;
}

bool TakeAttachments(Message& message, IZFSideData& attached) {
    for (int32_t i = 0; message.TakeFlag(); ++i) {
        const std::u16string name = message.TakeText16();
        const std::span<const uint8_t> bytes = message.TakeBytes();
        const int64_t value = bytes.empty() ? message.Take<int64_t>() : reinterpret_cast<int64_t>(bytes.data());
        // The entry with index 1024 is the first one too many.
        if (i == kMostAttachments || FAILED(attached.ZFDataSet(name.c_str(), int32_t(bytes.size()), value)))
            return false;
    }
    for (int32_t i = 0; message.TakeFlag(); ++i) {
        const std::u16string name = message.TakeText16(), text = message.TakeText16();
        if (i == kMostAttachments || FAILED(attached.ZFStrSet(name.c_str(), text.c_str()))) return false;
    }
    // The end of the lists alone doesn't mean success: the message must also have held everything
    // that was taken from it.
    return message.IsIntact();
}

class Importer final : public FrameImporter {
public:
    void CountIn(std::shared_ptr<std::atomic<int64_t>> borrowed) override { borrower_.CountIn(std::move(borrowed)); }
    HRESULT TakeFrame(Message& message, IZFFrame_I** frame) override;
    // Both records are filled in even if the result is E_UNEXPECTED, so the caller has to look at
    // the result before using them.
    HRESULT TakeFormats(Message& message, Z_VID_PROPS* video, Z_AUD_PROPS* audio) override {
        *video = message.Take<Z_VID_PROPS>();
        *audio = message.Take<Z_AUD_PROPS>();
        return message.IsIntact() && IsUsable(*video) && IsUsable(*audio) ? S_OK : E_UNEXPECTED;
    }
    void PutReturns(Message& message) override { PutNumbers(borrower_.TakeReturns(), message); }
    // Reads the numbers that PutGiveUp writes. Each frame starts with such a list too, so
    // TakeFrame begins with this call.
    HRESULT TakeGiveUp(Message& message) override {
        for (uint32_t count = message.TakeCount(); count > 0; --count) borrower_.Forget(message.Take<uint64_t>());
        return message.IsIntact() ? S_OK : E_UNEXPECTED;
    }

private:
    bool TakePicture(const FrameRecord& record, Descriptor memory, Picture* picture);

    PictureBorrower borrower_;
    int64_t theirId_ = 0, ourId_ = 0;    // of the last picture: a repeated one keeps its identity
};

bool Importer::TakePicture(const FrameRecord& record, Descriptor memory, Picture* picture) {
    const int64_t size = record.pictureBytes;
    // The upper limit is there because the picture keeps its size in 32 bits.
    if (!IsWithin<int64_t>(size, 1, INT32_MAX)) return false;
    picture->memory = borrower_.Borrow({record.buffer, std::move(memory)}, size, SpareBytes(size));
    if (!picture->memory) return false;
    // This picture is already counted. Past the limit the frame gets memory of its own, and the
    // reference to the borrowed buffer is dropped with the assignment, so that frames kept for
    // long don't pile up loans.
    if (borrower_.BorrowedBytes() > kMostBorrowedBytes) {
        const ComPtr<Buffer> copy = Buffer::Make(size, SpareBytes(size));
        std::memcpy(copy->Data(), picture->memory->Data(), size_t(size));
        picture->memory = copy;
    }
    // The sender's identities may equal some of this process, so they are translated. Theirs of 7,
    // 7, 9 may become 40, 40, 41. Only the last one is remembered: a 7 after the 9 would get a new
    // identity.
    if (ourId_ == 0 || record.pictureId != theirId_) ourId_ = NewPictureId();
    theirId_ = record.pictureId;
    picture->id = ourId_;
    picture->pixels = picture->memory->Data();
    picture->size = int32_t(size);
    // The picture has no format yet, so RelabelPicture takes the record's and tests it against the
    // memory. It also succeeds for a record without a size, hence the question for a format.
    return SUCCEEDED(RelabelPicture(*picture, record.props.vidProps, picture)) && picture->HasFormat();
}

HRESULT Importer::TakeFrame(Message& message, IZFFrame_I** frame) {
    return ComCall([&] {
        // Dropped numbers are forgotten before the picture is borrowed, in the order in which the
        // sender wrote them.
        if (HRESULT hr = TakeGiveUp(message); FAILED(hr)) return hr;
        auto record = message.Take<FrameRecord>();
        const std::span<const uint8_t> sound = message.TakeBytes();
        if (!message.IsIntact() || !IsUsable(record.time) || !IsUsable(record.props, sound.size())) return E_UNEXPECTED;
        // A timecode out of range doesn't cost the frame: it is only marked invalid.
        if (!IsUsable(record.time.tcFrame)) record.time.tcFrame = {0, 0, 0, 0, eZTCF_Invalid, 0};
        Picture picture;
        if (record.buffer != 0 && !TakePicture(record, std::move(message.descriptor), &picture)) return E_UNEXPECTED;

        ComPtr<Frame> made = MakeObject<Frame>(std::move(picture));
        if (HRESULT hr = made->FrameAVPropsSet(&record.props); FAILED(hr)) return hr;
        if (HRESULT hr = made->FrameAudioSet_I(int32_t(sound.size()), sound.data()); FAILED(hr)) return hr;
        made->FrameTimeSet(&record.time);
        // The caller's pointer is set only after this last part. If anything fails before, it
        // stays as it was and the unfinished frame is released.
        if (!TakeAttachments(message, *made)) return E_UNEXPECTED;
        *frame = made.Detach();
        return S_OK;
    });
}

}    // namespace

std::unique_ptr<FrameExporter> CreateExporter() { return std::make_unique<Exporter>(); }
std::unique_ptr<FrameImporter> CreateImporter() { return std::make_unique<Importer>(); }

}    // namespace nolvaret
