// How the calls that change which reader plays come one after the other, without a thread that waits for itself.
#pragma once
#include <functional>
#include <string_view>
#include <utility>

#include "fileobject/CCoZFile.h"
#include "foundation/LockGivenUp.h"

namespace nolvaret {

// No turn lasts as long as an opening: what is to play is opened first, see Changing.
//
// Test it: a call from inside one of our deliveries gets no turn while another call waits for that delivery to end.
// Such a call answers Z_E_LOCK_GIVEN_UP; a stop or close is deferred, and the next turn runs it first.
class CCoZFile::Turn {
public:
    Turn(CCoZFile& file, const char* label);
    // For the end of a file. Also waits while another reader is being closed: giving up would repeat the last frame.
    Turn(CCoZFile& file, const char* label, IUnknown* ended);
    Turn(CCoZFile& file, const char* label, const std::function<bool()>& giveUp);
    explicit operator bool() const { return bool(hold_); }

private:
    const bool isNested_;
    LockGuard hold_;
};

// Around a start, a change of the target or the way back to an interrupted film, with its opening and before any turn:
// they come one after the other, and nobody else waits for them. Test it, as a turn.
class SCOPED_CAPABILITY CCoZFile::Changing {
public:
    // `endOpening`: called while it waits. An opening that may take long gives way there.
    Changing(CCoZFile& file, const char* label, const std::function<void()>& endOpening = nullptr)
        ACQUIRE(file.changeLock_) NO_THREAD_SAFETY_ANALYSIS : hold_(file.changeLock_, label, [&] {
            if (endOpening) endOpening();
            return file.MustNotWait();
        }) {}
    ~Changing() RELEASE() NO_THREAD_SAFETY_ANALYSIS {}
    Changing(const Changing&) = delete;
    Changing& operator=(const Changing&) = delete;

    explicit operator bool() const { return bool(hold_); }

private:
    LockGuard hold_;
};

// In its scope the calling thread waits for the threads that deliver our frames, or only for that of a reader which has
// left its slot.
class CCoZFile::Draining {
public:
    enum Of { All, OneReader };
    Draining(CCoZFile& file, Of of) : count_(of == All ? file.draining_ : file.closingReaders_) { ++count_; }
    ~Draining() { --count_; }
    Draining(const Draining&) = delete;
    Draining& operator=(const Draining&) = delete;

private:
    std::atomic<int>& count_;
};

// Marks the thread that has reached the end of the file, which a reader may tell outside of a frame. Our events about
// it come behind the receiver's step, so until they are out the object counts as busy.
class CCoZFile::AtEnd {
public:
    explicit AtEnd(CCoZFile& file) : file_(file), outer_(std::exchange(endsHere_, &file)) { ++file_.ending_; }
    ~AtEnd() {
        --file_.ending_;
        endsHere_ = outer_;
    }
    AtEnd(const AtEnd&) = delete;
    AtEnd& operator=(const AtEnd&) = delete;

private:
    CCoZFile& file_;
    const CCoZFile* const outer_;
};

}    // namespace nolvaret
