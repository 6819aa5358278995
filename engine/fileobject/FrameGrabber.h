// Single pictures of a target, taken beside the reader that plays it.
#pragma once
#include <nolvaret/Interfaces.h>

#include <atomic>
#include <string>

#include "foundation/SimpleThread.h"
#include "packer/PackerInterfaces.h"
#include "platform/system/Lock.h"
#include "proptree/PropertyTree.h"

namespace nolvaret {

// A member of the file object. Any thread may call; grabs come one after the other and never wait for the playing. The
// second reader that they need stays open for a second or two after the last one.
class FrameGrabber {
public:
    explicit FrameGrabber(PropertyTree& tree) : tree_(tree) {}
    ~FrameGrabber();

    // After a failure every call gives that failure, until the target changes or grows. A lack of memory may be over.
    HRESULT GetFrame(const std::string& target, double position, double preroll, IZFrame** frame);
    void TargetChanged();    // closes the reader
    void TargetGrew();       // a failure may be over now; doesn't wait for a grab

private:
    HRESULT OpenReader(const std::string& target) REQUIRES(lock_);
    void FileFrameGetThreadProc(ThreadControl& thread);

    PropertyTree& tree_;
    Lock lock_;    // held for a whole grab
    ComPtr<IZFile> reader_ GUARDED_BY(lock_);
    std::string openTarget_ GUARDED_BY(lock_);
    std::atomic<HRESULT> status_{S_FALSE};    // of the last grab
    int idleRounds_ GUARDED_BY(lock_) = 0;
    CSimpleThread<FrameGrabber> thread_;    // closes the reader after the last grab
};

}    // namespace nolvaret
