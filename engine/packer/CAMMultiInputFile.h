// The source channels of a packer, and their sound joined side by side.
#pragma once
#include <memory>
#include <string_view>
#include <vector>

#include "packer/CCoAMInputFile.h"

namespace nolvaret {

// Any thread may call; one at a time joins.
class CAMMultiInputFile {
public:
    using Channel = std::shared_ptr<CCoAMInputFile>;

    int GetCount() const;
    Channel Find(std::u16string_view id) const;    // null: no such
    Channel GetOrAdd(std::u16string_view id);
    void Clear();    // aborts their waiting reads and writes

    void FlushAll(bool begin);
    void WakeAll();

    // All channels in the order in which they came, at most 32: the highest rate, the widest samples, and one track for
    // each channel with neighbouring single ones together. No channels: there was no sound yet.
    Z_AUD_PROPS JoinedFormat() const;

    // The sound of all channels for one frame. Channels without sound are silent, but a failure of the first is that of
    // the call. PACKER_E_NO_CHANNEL: there is none.
    struct Request {
        const Z_TIME& span;
        int64_t maxWait;
        bool fill;    // a single channel that has nothing in time is silent too
        std::function<bool()> aborted;
    };
    struct Sound {
        Z_AUD_PROPS format{};
        const uint8_t* data = nullptr;    // valid until the next join
        size_t bytes = 0;
    };
    HRESULT AudioJoin(const Request& request, Sound* sound);

private:
    std::vector<Channel> Snapshot() const;

    mutable Lock lock_;
    std::vector<Channel> channels_ GUARDED_BY(lock_);

    // Of the joining thread alone
    SampleCount count_;
    std::vector<uint8_t> joined_;
};

}    // namespace nolvaret
