// For how long nothing has come from what is on air.
#pragma once
#include <chrono>
#include <cstdint>
#include <optional>

namespace nolvaret {

// What one look after the other has found, as a plain value. The conductor looks every 100 ms.
struct Lull {
    using Clock = std::chrono::steady_clock;
    using Time = Clock::time_point;

    static constexpr std::chrono::milliseconds kStands{100};    // else its next picture may just be on its way
    static constexpr std::chrono::milliseconds kPlays{300};     // a decoder that is given up brings a few pictures late

    // `mayBeQuiet`: nothing else explains that no picture has come.
    void Look(Time now, const void* onAir, uint64_t shown, bool mayBeQuiet) {
        const bool isQuietNow = shown == pictures && mayBeQuiet, isOther = onAir != source;
        if (isQuietNow != isQuiet) since = now;
        isQuiet = isQuietNow;
        pictures = shown;
        source = onAir;
        looked = now;
        if (isOther || (!isQuiet && looked - since >= kPlays))
            lostSince.reset();
        else if (isQuiet && !lostSince)
            lostSince = now;
    }

    bool Stands() const { return isQuiet && looked - since >= kStands; }
    // Since it has played for a while.
    Clock::duration LostFor() const { return lostSince ? looked - *lostSince : Clock::duration::zero(); }

    bool isQuiet = false;
    uint64_t pictures = 0;    // of the output

private:
    const void* source = nullptr;    // only to compare
    Time looked{}, since{};          // it has been quiet, or has played, since then
    std::optional<Time> lostSince{};
};

}    // namespace nolvaret
