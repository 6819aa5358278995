// A file object and a playlist that only have their frame path, and a reader that feeds them.
#pragma once
#include <condition_variable>
#include <functional>
#include <future>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "family/frames/FrameFactory.h"
#include "foundation/FrameFlags.h"
#include "foundation/FrameRuntime.h"
#include "foundation/RWSynchro.h"
#include "output/FileOutput.h"
#include "output/PlaylistOutput.h"
#include "platform/com/ClassTable.h"
#include "platform/com/Object.h"

namespace nolvaret {

// The comma expression makes the registration the initializer of a constant, so it runs during
// static initialisation, ahead of the tests. Being inline, the constant exists once in the program
// even if several sources include this header.
inline const bool kFramesRegistered = (RegisterClasses({{CLSID_ZFFactory, &CreateFrameFactory}}), true);

inline constexpr int64_t kFrame = 40 * kMillisecond;    // at 25 frames a second

// The number-th frame of a stream: a small picture, all of one brightness, and its sound.
inline ComPtr<IZFFrame_I> StreamFrame(int number, uint32_t flags = 0, eZInterlace interlace = eZI_Progressive) {
    // Picture, sound and times are all derived from the number, so Record can tell frames apart
    // later. Number 5 gives picture bytes of 21, samples of 6 and the times 200 to 240 ms. Samples
    // are the number plus 1 so that frame 0 is not mistaken for silence. Bytes wrap at 256, so the
    // brightness identifies numbers up to 239.
    Z_AV_PROPS props{};
    props.vidProps = {eZVF_Custom, eZFCC_UYVY, 64, 32, 0, interlace, 4, 3, 25.0, eZST_Default, eZ3D_None};
    props.audProps = {2, 48000, 16, 0};
    const std::vector<uint8_t> picture(64 * 32 * 2, static_cast<uint8_t>(number + 16));
    const std::vector<int16_t> sound(1920 * 2, static_cast<int16_t>(number + 1));
    ComPtr<IZFFrame_I> frame;
    FactoryCreateFrameFromMem(props, picture.data(), 1920, sound.data(), frame.Put());
    Z_TIME time{number * kFrame, (number + 1) * kFrame, {}, flags};
    time.tcFrame.eTCFlags = eZTCF_Invalid;
    frame->FrameTimeSet(&time);
    return frame;
}

// What clients were given, in order. Copies share it, since a delivery may still be under way when a test is over.
class Record {
public:
    struct Frame {
        int64_t start, end;
        uint32_t flags;
        int brightness;    // of the first pixel, less 16: the number of the stream's frame
        int32_t audioBytes;
        int16_t sample, lastSample;
    };
    // Copies the few values that tests compare, so later changes to the frame do not alter the
    // record. In UYVY, byte 1 is the first luma value: StreamFrame(5) filled it with 21, which is
    // read back as 5. A frame without a picture gets -1, one without sound gets samples of 0.
    static Frame Describe(IZFFrame_I* frame) {
        Z_TIME time{};
        Frame seen{};
        uint8_t *video = nullptr, *audio = nullptr;
        frame->FrameAllGet_I(&time, nullptr, &seen.audioBytes, &audio, nullptr, &video);
        seen.start = time.rtStartTime, seen.end = time.rtEndTime, seen.flags = time.eFFlags;
        seen.brightness = video ? video[1] - 16 : -1;
        seen.sample = audio ? *reinterpret_cast<int16_t*>(audio) : int16_t{0};
        seen.lastSample = audio ? *reinterpret_cast<int16_t*>(audio + seen.audioBytes - 2) : int16_t{0};
        return seen;
    }

    void Add(IZFFrame_I* frame) {
        std::lock_guard hold(state_->lock);
        state_->frames.push_back(Describe(frame));
        state_->changed.notify_all();
    }
    void Add(std::string event) {
        std::lock_guard hold(state_->lock);
        state_->events.push_back(std::move(event));
        state_->changed.notify_all();
    }
    std::vector<Frame> Frames() {
        std::lock_guard hold(state_->lock);
        return state_->frames;
    }
    std::vector<std::string> Events() {
        std::lock_guard hold(state_->lock);
        return state_->events;
    }
    void Clear() {
        std::lock_guard hold(state_->lock);
        state_->frames.clear();
        state_->events.clear();
    }
    // Counts what has come since the last Clear, including frames from before the call, so it
    // returns at once if enough are there. There is no time limit.
    void WaitForFrames(size_t count) {
        std::unique_lock hold(state_->lock);
        state_->changed.wait(hold, [&] { return state_->frames.size() >= count; });
    }
    // The first frame from now on that is like this.
    Frame WaitFor(const std::function<bool(const Frame&)>& wanted) {
        std::unique_lock hold(state_->lock);
        // Starts at the present size, so older frames are not looked at. `wanted` runs with the
        // lock held and must not call back into this Record, or it would block on its own mutex.
        for (size_t next = state_->frames.size();; ++next) {
            state_->changed.wait(hold, [&] { return state_->frames.size() > next; });
            if (wanted(state_->frames[next])) return state_->frames[next];
        }
    }

private:
    struct State {
        std::mutex lock;
        std::condition_variable changed;
        std::vector<Frame> frames;
        std::vector<std::string> events;
    };
    std::shared_ptr<State> state_ = std::make_shared<State>();
};

// What both players need of the rest of their object.
template <class Player, class Output>
class TestObject : public ComObject<Player, Output> {
public:
    using Exposes = Interfaces<IZPacker_I, IZObject_I, IZReceiver_I, IZSender_I, IZFormat>;

    IUnknown* Identity() override { return ComObject<Player, Output>::Identity(); }
    PropertyTree& Tree() override { return tree; }
    double PlaybackRate() override { return rate; }
    eZState GetState() override { return state; }
    void SetState(eZState next) override { state = next; }
    std::string ObjectName() override { return "player"; }
    void SetLastFrame_I(IUnknown*) override {}
    HRESULT FireEvent(std::string_view channel, std::string_view event, std::string_view param, IUnknown*,
                      bool) override {
        // The blank is written even when param is empty: channel "a" and event "b" give "a:b ".
        record.Add(std::string(channel) + ":" + std::string(event) + " " + std::string(param));
        return S_OK;
    }
    void FireFrame(std::string_view, IZFFrame_I* frame, bool, bool) override {
        // The hook runs before the recording and outside the record's lock. While it holds a frame
        // back, WaitForFrames does not count that frame yet.
        if (onFrame) onFrame(frame);
        record.Add(frame);
    }

    void Open() {
        tree.Set("rate_control", 0);
        this->SenderOpen_I();
        this->PackerOpen_I(nullptr);
        state = eZS_Running;
    }
    void Close() {
        this->SenderStop_I();
        this->PackerClose_I();
        this->StopOutputThread();
        state = eZS_Closed;
    }

    PropertyTree tree;
    Record record;
    std::atomic<eZState> state{eZS_Closed};
    std::atomic<double> rate{1.0};
    // FireFrame reads this without a lock, so set it while no frames are being delivered.
    std::function<void(IZFFrame_I*)> onFrame;
    std::function<void()> onEnd;

protected:
    void FinalRelease() override {
        // Close runs here even if a test has called it already, so it has to bear a second call.
        // onEnd comes last, once the output thread is stopped and the sender closed.
        Close();
        this->SenderClose_I();
        if (onEnd) onEnd();
    }
};

class TestFile final : public TestObject<TestFile, FileOutput> {
public:
    using FileOutput::OutPoint;
    TestFile() { InitFileOutput(); }

    OutPoint OutPointCheck(Z_TIME* time, double, bool* cameAsLast) override {
        *cameAsLast = time->eFFlags & eZFF_Last;
        return outPoint ? outPoint(time) : OutPoint::Inside;
    }
    HRESULT OnEndOfFile(const char16_t*, IUnknown*, int32_t direction, bool cameAsLast) override {
        record.Add("end " + std::to_string(direction) + (cameAsLast ? " last" : ""));
        return endOfFile;
    }
    void StampFrameTimecode(Z_TIME* time) override { time->tcFrame = {10, 0, 0, 0, 0, 0}; }
    bool CanStand(IUnknown*) override { return false; }
    bool IsStreamTarget() override { return false; }
    bool HasNextPass() override { return hasNext; }
    void PrepareNext() override {
        record.Add("next");
        // With the target locked, the pass prepared here is the last, since HasNextPass then
        // answers false. Otherwise hasNext is true again and passes can go on.
        hasNext = !targetLocked;
    }

    std::function<OutPoint(Z_TIME*)> outPoint;
    std::atomic<HRESULT> endOfFile{S_OK};
    std::atomic<bool> hasNext{true}, targetLocked{false};
};

class TestPlaylist final : public TestObject<TestPlaylist, PlaylistOutput> {
public:
    TestPlaylist() { InitPlaylistOutput(); }

    bool IsBackgroundItem(IUnknown* source) override { return IsSameObject(source, background.Get()); }
    void AwaitSwitch(IUnknown*) override {}
    bool UpdateBreakState(IUnknown*, const Z_TIME&) override { return false; }
    void StartDueBreaks(IUnknown*) override {}
    HRESULT FindEnd(IUnknown* source, bool, Z_TIME* time, ListEnd* end) override {
        // If the lock is not had before the playlist stops or another source goes on air, the
        // answer is PACKER_E_NOT_NOW and `end` is left untouched. With `out` at 200 ms, a frame
        // starting at 160 ms finds no end and one at 200 ms finds the end of the list.
        LockGuard list(listLock, "FindEnd", [&] { return IsStopping() || !IsSameObject(source, onAir.Get().Get()); });
        if (!list) return PACKER_E_NOT_NOW;
        *end = time->rtStartTime >= out ? ListEnd::List : ListEnd::None;
        return S_OK;
    }
    HRESULT OnEndOfFile(IUnknown* source, bool endList, bool isMediaEnd) override {
        record.Add(endList ? "end of list" : "end of item");
        if (onEndOfFile) onEndOfFile();
        return GoOnInTransition(source, isMediaEnd, S_OK);
    }
    bool PlaysOnBehindEnd(IUnknown*) override { return false; }
    void OnOutgoingEnd(IUnknown*) override {}
    bool StandsAtEnd() override { return false; }
    bool IsClocked_I() override { return false; }
    void HeardTracksKeep_I(const void* /*leaving*/, ComPtr<IZFFrame_I>* /*frame*/) override {}
    void OnStopOver() override { record.Add("stop over"); }
    void ResumeAfterPause_I() override {
        if (state == eZS_Paused) record.Add("pending next");
        FinishPause(stateAfterPause);
    }
    HRESULT ApplyPlaylistTimecode(IUnknown*, Z_TIME* time, IZFFrame_I*) override {
        // Both ends move by the same amount, so the length stays: with an offset of 10 s, 40 to 80
        // ms becomes 10.04 to 10.08 s.
        time->rtStartTime += listOffset, time->rtEndTime += listOffset;
        return S_OK;
    }

    CRWSynchroLiteRW listLock;
    ComPtr<IUnknown> background;
    CAutoObj<IUnknown> onAir;
    // FindEnd reads `out` under listLock, whereas listOffset is read without a lock and is to be
    // set before frames run.
    int64_t out = kEndOfTime, listOffset = 0;
    eZState stateAfterPause = eZS_Running;
    std::function<void()> onEndOfFile;
};

// A reader as players see it: an object whose packer is connected to them, with a thread that delivers.
class TestReader final : public ComObject<TestReader, IZPackerImpl> {
public:
    using Exposes = Interfaces<IZPacker_I, IZObject_I, IZReceiver_I>;
    // The packer opens with no receiver, so players can be connected afterwards, and it stays open
    // until FinalRelease.
    TestReader() {
        InitPacker();
        PackerOpen_I(nullptr);
    }
    IUnknown* Identity() override { return ComObject::Identity(); }
    PropertyTree& Tree() override { return tree; }

    HRESULT Put(const ComPtr<IZFFrame_I>& frame) { return PackerDeliverFrame_I(Identity(), frame.Get()); }
    // Frames on a thread of their own, until one of them fails. What that one, or the last, was answered.
    std::future<HRESULT> Play(std::vector<ComPtr<IZFFrame_I>> frames) {
        // The task holds a reference of its own, so the reader lives until the last frame is
        // delivered. Success codes such as S_FALSE do not stop it, and an empty list answers S_OK.
        // The future comes from std::async, so its destructor waits for the thread: dropping it
        // blocks the caller.
        return std::async(std::launch::async, [self = ComPtr<TestReader>(this), frames = std::move(frames)] {
            HRESULT hr = S_OK;
            for (size_t i = 0; i < frames.size() && SUCCEEDED(hr); ++i) hr = self->Put(frames[i]);
            return hr;
        });
    }

    PropertyTree tree;

private:
    void FinalRelease() override { PackerClose_I(); }
};

}    // namespace nolvaret
