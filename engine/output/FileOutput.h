// The step that a file object does for each frame of its reader.
#pragma once
#include "exchange/FrameTimeline.h"
#include "exchange/ZRateTimer.h"
#include "foundation/AutoObj.h"
#include "output/CDeqActive.h"
#include "output/CZDelayImpl.h"
#include "output/IZProxyImpl2.h"

namespace nolvaret {

// The step holds the frame lock from the frame's arrival until it has gone out. The first frame of a prepared item
// waits there until the playlist connects.
class FileOutput : public IZProxyImpl2 {
public:
    // ---- From the reader, on its thread ----
    HRESULT ReceiverPutFrame_I(const char16_t* channel, IUnknown* source, IZFFrame_I* frame) final;
    // With a channel the stream ends; without one the reader is only disconnected.
    HRESULT ReceiverPutEOS_I(const char16_t* channel, IUnknown* source, uint32_t flags) final;
    HRESULT ReceiverPutFlush_I(const char16_t* channel, IUnknown* source, uint32_t flags) final;
    HRESULT PackerReceiverSet_I(IUnknown* receiver, uint32_t flags) override;
    HRESULT PackerOpen_I(IUnknown* receiver) override;
    HRESULT PackerClose_I() override;

    // ---- What the object's other parts ask for ----

    // The pseudo option "_fast_rewind_": keeps the file ready to begin again, also without "loop".
    void SetFastRewind(bool on) { fastRewind_ = on; }
    bool TakeFastRewind() { return fastRewind_.exchange(false); }    // true for one caller, which rewinds

    // Seconds; of the next frame of a network stream, which counts its own from anywhere.
    void SetStreamTime(double time) {
        networkStart_ = ToRefTime(time);
        networkBase_ = kNextFrame;
    }

    // The picture that stands in for every picture of the file; null: none.
    // `isBlack`: so are they, in their own format.
    void SetImageStub(ComPtr<IZFFrame> picture, bool isBlack = false) {
        isStubBlack_ = isBlack;
        imageStub_.Set(std::move(picture));
    }

    // Frames that wait when the option "experimental.buffers" is set; null: it never was.
    CDeqActive* FrameBuffer() { return buffer_.Made(); }
    CZDelayImpl& Delay() { return delay_; }
    Serve ServedChannels() final { return delay_.IsEnabled() ? Serve::AllButPreview : Serve::All; }

protected:
    FileOutput();
    ~FileOutput();

    void InitFileOutput();    // from the object's constructor, instead of InitProxy

    // ---- What the file object decides. Called on the delivering thread, mostly in the frame lock ----

    virtual void OnArrival() {}    // a frame or an end has come from the reader, and is dealt with now
    // Last: goes out, then the file ends. HeldBack: another reader is about to give it.
    enum class OutPoint { Inside, Last, Beyond, HeldBack };
    // May mark the frame as the last. cameAsLast: the reader had marked it so.
    virtual OutPoint OutPointCheck(Z_TIME* time, double rate, bool* cameAsLast) = 0;
    virtual void OnLastFrameOut() {}    // the end is told once it has been shown
    // A pause holds a frame from before the one that OutPointCheck had last, which began so much earlier: 100 ns.
    // Negative: it has gone on to that one.
    virtual void OnHeldBefore(int64_t) {}
    // The range was changed after OutPointCheck had found its end, and goes on there. A pause may have come in between.
    virtual bool HasNewEnd() { return false; }
    // direction: 1 plays again, -1 not. S_OK: another reader goes on; S_FALSE: the source isn't current any more.
    virtual HRESULT OnEndOfFile(const char16_t* channel, IUnknown* source, int32_t direction, bool cameAsLast) = 0;
    // Seconds; where a network stream goes on that was off air, as far as its own object counts that.
    virtual double StreamTime() { return 0; }
    virtual bool PlaysNews() { return false; }      // what interrupts the object's own film
    virtual bool CanStand(IUnknown* source) = 0;    // a stream, until the turn of its object
    virtual void StampFrameTimecode(Z_TIME* time) = 0;
    virtual bool IsStreamTarget() = 0;    // from a network or another object: can't be opened again
    virtual bool HasNextPass() = 0;       // it stands ready to begin, or something else comes next
    virtual void PrepareNext() = 0;       // has the file opened once more, in the other slot

private:
    struct Options;
    struct Step;
    Options& GetOptions();

    CDeqActive* BufferInUse();    // null: frames go straight on
    HRESULT HandleEndOfStream(const char16_t* channel, IUnknown* source, uint32_t flags);
    HRESULT ProcessFrame_I(const char16_t* channel, IUnknown* source, IZFFrame_I* frame) final;

    HRESULT RefuseFrame(const Z_TIME& time);
    HRESULT WaitForReceiver(IUnknown* source, const Step& step);
    void RunOn(IZFFrame_I* dropped);
    HRESULT ReplaceWithImageStub(Step* step);
    static HRESULT Blacken(Step* step);
    HRESULT FinishFrame(const char16_t* channel, IUnknown* source, Step* step);
    HRESULT EndFile(const char16_t* channel, IUnknown* source, bool cameAsLast);
    HRESULT EndStream(const char16_t* channel, IUnknown* source);
    void PrepareNextPass();

    LazyPart<Options> options_;
    std::atomic<bool> fastRewind_{false};
    std::atomic<bool> isStubBlack_{false};
    CAutoObj<IZFFrame> imageStub_;    // has a lock of its own: the frame lock is held during a whole pause
    RebaseState timeline_;            // of "file::no_breaks"
    static constexpr int64_t kNextFrame = INT64_MAX;
    std::atomic<int64_t> networkBase_{kNextFrame};    // where the times of a network stream begin: on air
    std::atomic<int64_t> networkStart_{0};            // and the time that its next frame gets there
    LazyPart<ZRateTimer> networkPace_;
    LazyPart<CDeqActive> buffer_;
    CZDelayImpl delay_;
};

}    // namespace nolvaret
