// How the calls that change which reader plays come one after the other, without a thread that waits for itself.
#pragma once
#include <functional>
#include <string_view>
#include <utility>

#include "fileobject/CCoZFile.h"
#include "foundation/LockGivenUp.h"

namespace nolvaret {

// Test it: a call from inside one of our deliveries gets no turn while another call waits for that delivery to end.
// Such a call answers Z_E_LOCK_GIVEN_UP; a stop or close is deferred, and the next turn runs it first.
class CCoZFile::Turn {
public:
    enum Patience { kWaits, kOnlyIfFree, kEndsOpenings };    // the last one waits, but for no target that opens
    Turn(CCoZFile& file, const char* label, Patience patience = kWaits);
    // For the end of a file. Also waits while another reader is being closed: giving up would repeat the last frame.
    Turn(CCoZFile& file, const char* label, IUnknown* ended);
    explicit operator bool() const { return bool(hold_); }

private:
    Turn(CCoZFile& file, const char* label, const std::function<bool()>& giveUp);

    const bool isNested_;
    LockGuard hold_;
};

// In its scope a turn waits for the threads that deliver our frames.
class CCoZFile::Draining {
public:
    explicit Draining(CCoZFile& file) : file_(file) { ++file_.draining_; }
    ~Draining() { --file_.draining_; }
    Draining(const Draining&) = delete;
    Draining& operator=(const Draining&) = delete;

private:
    CCoZFile& file_;
};

// Marks the thread that has reached the end of the file, which a reader may tell outside of a frame.
class CCoZFile::AtEnd {
public:
    explicit AtEnd(const CCoZFile& file) : outer_(std::exchange(endsHere_, &file)) {}
    ~AtEnd() { endsHere_ = outer_; }
    AtEnd(const AtEnd&) = delete;
    AtEnd& operator=(const AtEnd&) = delete;

private:
    const CCoZFile* const outer_;
};

}    // namespace nolvaret
