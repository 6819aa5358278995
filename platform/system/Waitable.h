// Things that a thread waits for beside the state of its own class, for which a mutex and a condition variable do.
#pragma once
#include <sys/types.h>

#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <memory>
#include <span>

#include "platform/system/Lock.h"

namespace nolvaret {

inline constexpr uint32_t kForever = 0xFFFFFFFF;    // as a time-out in ms

class Waitable {
public:
    Waitable() = default;
    Waitable(const Waitable&) = delete;
    Waitable& operator=(const Waitable&) = delete;
    virtual ~Waitable() = default;

protected:
    friend int WaitAny(std::span<Waitable* const> things, uint32_t timeoutMs);

    virtual bool IsSet() REQUIRES(lock_) = 0;
    virtual void Take() REQUIRES(lock_) {}           // resets what resets itself
    virtual int Descriptor() REQUIRES(lock_) = 0;    // readable while set; -1 when the system has none left

    Lock lock_;
};

// Waits until one is set, takes it and returns its index: the lowest of those that are set. -1 after the time-out.
int WaitAny(std::span<Waitable* const> things, uint32_t timeoutMs);

class Event final : public Waitable {
public:
    enum Kind { Auto, Manual };    // Auto: the wait that it ends resets it
    explicit Event(Kind kind = Auto, bool set = false) : kind_(kind), set_(set) {}
    ~Event() override;

    void Set();
    void Reset();
    bool Wait(uint32_t timeoutMs);    // false after the time-out

private:
    bool IsSet() REQUIRES(lock_) override { return set_; }
    void Take() REQUIRES(lock_) override;
    int Descriptor() REQUIRES(lock_) override;
    void Clear() REQUIRES(lock_);

    const Kind kind_;
    bool set_ GUARDED_BY(lock_);
    int descriptor_ GUARDED_BY(lock_) = -1;    // made by the first wait for several things
    std::condition_variable_any wake_;
};

// A waitable that the system sets.
class SystemWaitable : public Waitable {
public:
    ~SystemWaitable() override;

protected:
    explicit SystemWaitable(int descriptor);    // throws std::system_error for -1
    bool IsSet() REQUIRES(lock_) override;
    int Descriptor() REQUIRES(lock_) override { return descriptor_; }

    const int descriptor_;
};

// Set once after a while; the wait that it ends resets it.
class Timer final : public SystemWaitable {
public:
    Timer();
    void Start(std::chrono::nanoseconds after);    // also takes back an earlier start

private:
    void Take() REQUIRES(lock_) override;
};

// Set when the process has ended. Throws std::system_error when there is no such process.
class ProcessEnd final : public SystemWaitable {
public:
    explicit ProcessEnd(pid_t process);
};

}    // namespace nolvaret
