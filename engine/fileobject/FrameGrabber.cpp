#include "fileobject/FrameGrabber.h"

#include <nolvaret/BStr.h>

#include "foundation/FrameRuntime.h"
#include "foundation/Paths.h"
#include "foundation/TextTools.h"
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
    if (FAILED(status_)) return status_;
    if (reader_ && openTarget_ != target) {
        old = std::exchange(reader_, nullptr);
        ReleaseExternalReader(old);
    }
    if (!reader_)
        if (HRESULT hr = OpenReader(target); FAILED(hr)) return hr;
    ComPtr<IZFrame> grabbed;
    status_ = reader_->FileFrameGet(position, preroll, grabbed.Put());
    if (grabbed) {
        ComPtr<IZFFrame_I> local;
        if (HRESULT hr = MakeLocalFrameObject(grabbed.Get(), local.Put()); FAILED(hr)) status_ = hr;
        *frame = local.Detach();
    }

    idleRounds_ += idleRounds_ < kRoundsOpen ? kRoundsOpen : 0;
    if (thread_.GetState() != WorkerThread::State::Runs) thread_.Start("frame-grab", this, &FrameGrabber::Idle);
    thread_.Signal();
    return status_;
}

HRESULT FrameGrabber::OpenReader(const std::string& target) {
    ComPtr<IZPacker_I> packer;
    ComPtr<IZFile> reader;
    std::string params;
    if (IsObjectUrl(target)) {
        if (HRESULT hr = CreateSinkReader(tree_.GetPropsNode(), &packer); FAILED(hr)) return hr;
    } else if (IsImageFileName(target) != ImageKind::None) {
        if (HRESULT hr = CreateImageReader(tree_.GetPropsNode(), &packer); FAILED(hr)) return hr;
    } else {
        if (HRESULT hr = CreateLocalReaderObject(CLSID_ZDecoderReader, &reader); FAILED(hr)) return hr;
        LaunchServerProcessEx(reader.Get(), tree_);
        params = SaveToStream(tree_.GetPropsNode("file"));
        if (EqualNoCase(FindFileExtension(target), ".mp3")) params += " audio_track=-1";
        params += " frameget_maxtime=" + tree_.Get("object::watch_dog.frameget_maxtime", "");
    }
    if (packer) reader = packer.As<IZFile>();
    if (!reader) return E_NOINTERFACE;
    reader->FileNameSet(BStr(target), params.empty() ? nullptr : BStr(params).Get());
    if (packer && !IsObjectUrl(target)) packer->PackerOpen_I(nullptr);    // what fails here fails the grab
    reader_ = std::move(reader);
    openTarget_ = target;
    return S_OK;
}

void FrameGrabber::TargetChanged() {
    ComPtr<IZFile> old;
    {
        Hold hold(lock_);
        old = std::exchange(reader_, nullptr);
        status_ = S_FALSE;
    }
    ReleaseExternalReader(old);
}

void FrameGrabber::TargetGrew() {
    Hold hold(lock_);
    status_ = S_FALSE;
}

void FrameGrabber::Idle(ThreadControl& thread) {
    while (thread.Wait()) {
        ComPtr<IZFile> old;
        while (!old && thread.Sleep(kRound)) {
            Hold hold(lock_);
            if (!reader_) break;
            if (--idleRounds_ < 0) old = std::exchange(reader_, nullptr);
        }
        ReleaseExternalReader(old);
    }
}

}    // namespace nolvaret
