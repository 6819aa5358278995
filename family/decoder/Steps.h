// Counts the progress of decoding in this process, by which a client tells a busy server from a hung one.
#pragma once
#include <atomic>
#include <cstdint>

namespace nolvaret {

class Steps {
public:
    static uint64_t Count() { return count_.load(std::memory_order_relaxed); }

    // A packet goes to a decoder.
    static void Decoded() { count_.fetch_add(1, std::memory_order_relaxed); }
    // A packet was read, or a wait for data that has a limit of its own went round. That counts only while decoding
    // waits for it: a live stream goes on being read beside a hung decoder.
    static void Read() {
        if (waiting_.load(std::memory_order_relaxed) > 0) Decoded();
    }

    // In its scope decoding waits for what is being read.
    struct WaitsForData {
        WaitsForData() { waiting_.fetch_add(1, std::memory_order_relaxed); }
        ~WaitsForData() { waiting_.fetch_sub(1, std::memory_order_relaxed); }
        WaitsForData(const WaitsForData&) = delete;
        WaitsForData& operator=(const WaitsForData&) = delete;
    };

private:
    inline static std::atomic<uint64_t> count_{0};
    inline static std::atomic<int> waiting_{0};
};

}    // namespace nolvaret
