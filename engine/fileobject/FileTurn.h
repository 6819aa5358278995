// How the calls that change which reader plays come one after the other, without a thread that waits for itself.
#pragma once
#include "fileobject/CCoZFile.h"

namespace nolvaret {

// Targets that wait for their time: objects of the node "file", which nobody sees there.
inline constexpr std::string_view kNext = "next", kBreak = "break";

// Test it: a call from inside one of our deliveries gets no turn while another call waits for that delivery to end.
// What such a call wanted to end is seen to by the next turn, whoever gets it, before anything else.
class CCoZFile::Turn {
public:
    enum Patience { kWaits, kOnlyIfFree };
    Turn(CCoZFile& file, const char* label, Patience patience = kWaits);
    explicit operator bool() const { return bool(hold_); }

private:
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
