// Closed captions from a file of their own.
#pragma once
#include <nolvaret/Results.h>

#include <atomic>
#include <chrono>
#include <cstdint>
#include <future>
#include <memory>
#include <string>
#include <vector>

namespace nolvaret {

class Captions;

// It is read on a thread of the pool, since its disk may not answer, and joins in when it comes late. On the decoding
// thread.
class CaptionFile {
public:
    void Open(const std::string& path);
    // Waits for it until `latest`. False: it takes longer, or can't be read.
    bool IsThere(std::chrono::steady_clock::time_point latest = {});
    // Any thread. S_OK: it is there, or none is wanted. MEDIA_E_NOT_PLAYABLE: it holds no captions for television, as
    // ".scc" files do.
    HRESULT WhyMissing() const { return whyMissing_; }
    // Gives those that begin in a span of media time. `start` is the time code of the film's beginning, in 100 ns:
    // caption files count as the film does. `rate`: its frames per second.
    void Feed(int64_t from, int64_t to, int64_t start, double rate, Captions& captions);

private:
    struct Entry {
        int64_t told, time;    // by the file, and in the film at its rate
        std::vector<uint8_t> triplets;
    };
    struct Content {
        HRESULT result = E_FAIL;
        std::vector<Entry> entries;
        bool isDropFrame = false;
    };
    static HRESULT Read(const std::string& path, Content& content);

    std::shared_ptr<Content> coming_;    // the reading thread's until that has ended
    std::future<void> reading_;
    Content content_;
    std::atomic<HRESULT> whyMissing_{S_OK};
    double rate_ = 0;
};

}    // namespace nolvaret
