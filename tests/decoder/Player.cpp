/*
 * Opens a reader, plays it and records what it delivers, so that tests can wait for frames and
 * look at them afterwards. Player makes the reader, names the file and opens it; Start connects
 * the Receiver and begins to play. The reader then calls the Receiver, which stores what came
 * under lock_ and wakes the waiting test through changed_. The test's own callbacks run before the
 * lock is taken, so they may block or ask the Receiver. Ends and flushes add up until Forget,
 * which therefore belongs before a second PlayToEnd on the same Player.
 */
#include "tests/decoder/Player.h"

#include "family/decoder/ZDecoderReader.h"
#include "family/frames/FrameFactory.h"
#include "foundation/ValueText.h"
#include "platform/com/ClassTable.h"
#include "tests/media/Clips.h"

namespace nolvaret {
namespace {

// A reader without an object doesn't see the settings of OwnSettings.cpp.
constexpr const char* kPatientOptions = "open_file.max_wait=120000 open_url.max_wait=120000 frameget_maxtime=120000 ";

// The constructor of this object registers the classes while the program starts, so CreateClass
// finds them in each test.
const struct Classes {
    Classes() {
        RegisterClasses({{CLSID_ZFFactory, CreateFrameFactory}, {CLSID_ZDecoderReader, CreateObject<ZDecoderReader>}});
    }
} classes;

}    // namespace

HRESULT Receiver::ReceiverPutFrame_I(const char16_t*, IUnknown*, IZFFrame_I* frame) {
    Z_TIME time{};
    Z_AV_PROPS props{};
    int32_t soundBytes = 0;
    uint8_t* samples = nullptr;
    frame->FrameAllGet_I(&time, &props, &soundBytes, &samples, nullptr, nullptr);
    // The bits can be negative, so only their size counts, rounded up to bytes. Stereo with 24
    // bits takes 2 * 3 = 6 bytes, and 9600 bytes are 1600 samples.
    const int sampleBytes = props.audProps.nChannels * ((std::abs(props.audProps.nBitsPerSample) + 7) / 8);
    Taken taken{NumberOf(frame),
                time.rtStartTime,
                time.rtEndTime,
                time.eFFlags,
                sampleBytes ? soundBytes / sampleBytes : 0,
                keepsFrames ? frame : nullptr};
    const HRESULT hr = onFrame ? onFrame(taken) : S_OK;
    // A frame with a failed answer is not recorded, except for this one code, which goes back to
    // the reader all the same.
    if (FAILED(hr) && hr != HRESULT(0x80070019)) return hr;
    std::lock_guard hold(lock_);
    if (keepsSound && props.audProps.nBitsPerSample == 16) {
        auto* values = reinterpret_cast<int16_t*>(samples);
        sound.insert(sound.end(), values, values + soundBytes / 2);
    }
    frames_.push_back(taken);
    changed_.notify_all();
    return hr;
}

HRESULT Receiver::ReceiverPutEOS_I(const char16_t* channel, IUnknown*, uint32_t) {
    const HRESULT hr = channel && onEnd ? onEnd() : S_OK;
    std::lock_guard hold(lock_);
    if (channel) ++ends_;
    changed_.notify_all();
    return hr;
}

HRESULT Receiver::ReceiverPutFlush_I(const char16_t*, IUnknown*, uint32_t flags) {
    if (flags && onFlush) onFlush();
    std::lock_guard hold(lock_);
    isFlushing_ = flags != 0;
    flushes_ += flags ? 1 : 0;
    changed_.notify_all();
    return S_OK;
}

std::vector<Taken> Receiver::Frames() {
    std::lock_guard hold(lock_);
    return frames_;
}

Taken Receiver::WaitFor(size_t count) {
    std::unique_lock hold(lock_);
    // Frames count from 1 since the last Forget, and the wait has no time limit.
    changed_.wait(hold, [&] { return frames_.size() >= count; });
    return frames_[count - 1];
}

void Receiver::WaitForEnd(int ends) {
    std::unique_lock hold(lock_);
    changed_.wait(hold, [&] { return ends_ >= ends; });
}

void Receiver::WaitForFlush() {
    std::unique_lock hold(lock_);
    changed_.wait(hold, [&] { return flushes_ > 0; });
}

int Receiver::Ends() {
    std::lock_guard hold(lock_);
    return ends_;
}

bool Receiver::IsFlushing() {
    std::lock_guard hold(lock_);
    return isFlushing_;
}

int Receiver::Flushes() {
    std::lock_guard hold(lock_);
    return flushes_;
}

void Receiver::Forget() {
    std::lock_guard hold(lock_);
    frames_.clear();
    sound.clear();
    // isFlushing_ stays as it is, since a flush may be under way.
    ends_ = flushes_ = 0;
}

Player::Player(const std::string& path, const std::string& options, double rate)
    : Player(CreateClass<IZPacker_I>(CLSID_ZDecoderReader), path, options) {
    if (rate != 1.0) file->FileRateSet(rate);
}

Player::Player(ComPtr<IZPacker_I> reader, const std::string& path, const std::string& options) {
    packer = std::move(reader);
    file = packer.As<IZFile>();
    props = packer.As<IZProps>();
    file->FileNameSet(BStr(path), BStr(kPatientOptions + options));
    if (beforeOpening) beforeOpening(packer.Get());
    opened = packer->PackerOpen_I(nullptr);
}

void Player::Start() {
    packer->PackerReceiverSet_I(receiver.Get(), 0);
    file->FilePlayStart();
}

std::vector<Taken> Player::PlayToEnd() {
    Start();
    receiver->WaitForEnd();
    return receiver->Frames();
}

std::string Player::Get(const char16_t* name) {
    BStr value;
    props->PropsGet(name, value.Put());
    return value.Utf8();
}

double Player::Duration() {
    double duration = -1;
    file->FileInOutGet(nullptr, nullptr, &duration);
    return duration;
}

}    // namespace nolvaret
