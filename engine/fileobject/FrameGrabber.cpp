/*
 * Fetches single frames through a reader of its own, opened when a grab needs it, reused for the
 * same target and closed by a background thread when no more grabs come. GetFrame holds lock_ from
 * opening to copying; the thread takes the same lock each round to count idleRounds_ down. The
 * result of a grab stays in status_, and a failure there turns later calls away until
 * TargetChanged or TargetGrew resets it.
 */
#include "fileobject/FrameGrabber.h"

#include <nolvaret/BStr.h>

#include "foundation/FrameRuntime.h"
#include "proptree/XmlWriter.h"
#include "readers/ImageTarget.h"
#include "readers/OpenTargets.h"
#include "readers/ReaderCreation.h"
#include "readers/ServerLaunch.h"

namespace nolvaret {
namespace {

constexpr int64_t kRound = 100 * kMillisecond;
constexpr int kRoundsOpen = 10;    // between two grabs

// Its server, if it has one, goes back with that.
void ReleaseExternalReader(const ComPtr<IZFile>& reader) {
    if (auto packer = reader.As<IZPacker_I>()) packer->PackerClose_I();
}

}    // namespace

FrameGrabber::~FrameGrabber() {
    thread_.Stop();
    TargetChanged();
}

HRESULT FrameGrabber::GetFrame(const std::string& target, double position, double preroll, IZFrame** frame) {
    ComPtr<IZFile> old;    // goes with the lock free
    Hold hold(lock_);
    if (const HRESULT before = status_; FAILED(before)) return before;
    if (reader_ && openTarget_ != target) {
        old = std::exchange(reader_, nullptr);
        ReleaseExternalReader(old);
    }
    if (!reader_)
        if (HRESULT hr = OpenReader(target); FAILED(hr)) return hr;
    ComPtr<IZFrame> grabbed;
    HRESULT result = reader_->FileFrameGet(position, preroll, grabbed.Put());
    if (grabbed) {
        ComPtr<IZFFrame_I> local;
        if (HRESULT hr = MakeLocalFrameObject(grabbed.Get(), local.Put()); FAILED(hr)) result = hr;
        *frame = local.Detach();
    }
    // This call still returns E_OUTOFMEMORY, but the next one may try again.
    status_ = result == E_OUTOFMEMORY ? S_FALSE : result;

    // Below 10 it gains 10, so it lies between 9 and 19 after a grab: the thread then closes the
    // reader after 10 to 20 rounds of 100 ms, which is 1 to 2 seconds.
    idleRounds_ += idleRounds_ < kRoundsOpen ? kRoundsOpen : 0;
    if (thread_.GetState() != WorkerThread::State::Runs)
        thread_.Start("frame-grab", this, &FrameGrabber::FileFrameGetThreadProc);
    thread_.Signal();
    return result;
}

HRESULT FrameGrabber::OpenReader(const std::string& target) {
    const bool isObject = IsObjectUrl(target);
    const ImageKind image = IsImageFileName(target);
    if (IsNoPictureFile(target)) return FILE_E_BAD_IMAGE;
    openTarget_ = target;
    if (isObject || image != ImageKind::None) {
        ComPtr<IZPacker_I> packer;
        // A reader that can't be created ends the attempt, while an image that its own reader
        // can't open goes on to the decoder below.
        const HRESULT hr = (isObject ? CreateSinkReader : CreateImageReader)(tree_.GetPropsNode(), &packer, nullptr);
        if (FAILED(hr)) return hr;
        const ComPtr<IZFile> reader = packer.As<IZFile>();
        reader->FileNameSet(BStr(target), nullptr);
        // Another object is only asked for its last frame: that takes no channel.
        if (isObject || SUCCEEDED(packer->PackerOpen_I(nullptr))) {
            reader_ = reader;
            return S_OK;
        }
    }
    // The decoder also knows more kinds of pictures.
    if (HRESULT hr = CreateLocalReaderObject(CLSID_ZDecoderReader, &reader_); FAILED(hr)) return hr;
    LaunchServerProcessEx(reader_.Get(), tree_);
    std::string params = SaveToStream(tree_.GetPropsNode("file"));
    params += " frameget_maxtime=" +
              GetNodeAttribute(tree_.FindPropsNode("object"), server_options::kFrameGetMaxTime.path, "");
    reader_->FileNameSet(BStr(target), BStr(params));
    return S_OK;
}

void FrameGrabber::TargetChanged() {
    ComPtr<IZFile> old;
    {
        Hold hold(lock_);
        // Under the lock, so a grab that is under way ends first and can't write its failure over
        // the reset. The reader is closed once the lock is free.
        old = std::exchange(reader_, nullptr);
        status_ = S_FALSE;
    }
    ReleaseExternalReader(old);
}

void FrameGrabber::TargetGrew() { status_ = S_FALSE; }

void FrameGrabber::FileFrameGetThreadProc(ThreadControl& thread) {
    while (thread.Wait()) {
        ComPtr<IZFile> old;
        while (!old && thread.Sleep(kRound)) {
            Hold hold(lock_);
            // TargetChanged has taken the reader meanwhile: there is nothing to count down, so the
            // thread waits for the next grab.
            if (!reader_) break;
            if (--idleRounds_ < 0) old = std::exchange(reader_, nullptr);
        }
        ReleaseExternalReader(old);
    }
}

}    // namespace nolvaret
