// How the calls that change which reader plays come one after the other, without a thread that waits for itself.
#pragma once
#include "fileobject/CCoZFile.h"

namespace nolvaret {

// Test it: a call from inside one of our deliveries gets no turn while another call waits for that delivery to end.
class CCoZFile::Turn {
public:
    Turn(CCoZFile& file, const char* label);
    explicit operator bool() const { return bool(hold_); }

private:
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
class CCoZFile::Ending {
public:
    explicit Ending(const CCoZFile& file) : outer_(std::exchange(endsHere_, &file)) {}
    ~Ending() { endsHere_ = outer_; }
    Ending(const Ending&) = delete;
    Ending& operator=(const Ending&) = delete;

private:
    const CCoZFile* const outer_;
};

}    // namespace nolvaret
