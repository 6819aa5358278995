/*
 * Checks that a channel read across a break passes over sound of the old stretch and waits for
 * that of the new one. A second thread reads while the test writes. The reader's abort callback
 * releases a latch, so the writes begin once the reader is known to be waiting.
 */
#include <gmock/gmock.h>

#include <future>
#include <latch>

#include "foundation/RefTime.h"
#include "packer/CCoAMInputFile.h"

namespace nolvaret {
namespace {

using testing::Each;

constexpr int64_t kFrame = 40 * kMillisecond;
constexpr size_t kSamples = 1920;
const Z_AUD_PROPS kMono{1, 48000, 16, 0};

// Only the pictures say that their source has jumped. The frame waits for its sound, which may be a little behind.
TEST(ChannelSound, FollowsABreakOfThePictures) {
    CCoAMInputFile channel(u"a");
    auto write = [&](int64_t number, uint32_t flags) {
        std::vector<int16_t> samples(kSamples, static_cast<int16_t>(number));
        return channel.AudioWrite({kMono, samples.data(), 2 * kSamples, number * kFrame, 0, flags});
    };
    auto read = [&](int64_t number, std::function<bool()> aborted) {
        CCoAMInputFile::Sound sound;
        Z_TIME span{number * kFrame, (number + 1) * kFrame, {}, eZFF_Break};
        EXPECT_EQ(channel.AudioReadAt({span, kMono, kSamples, 60 * kSecond, false, aborted}, &sound), S_OK);
        auto* samples = reinterpret_cast<const int16_t*>(sound.data);
        return std::vector<int16_t>(samples, samples + kSamples);
    };
    EXPECT_EQ(write(1, eZFF_Break), S_OK);
    EXPECT_THAT(read(1, nullptr), Each(1));
    // 500 is a jump ahead to 20 s, 3 a jump back to 120 ms.
    for (int64_t number : {500, 3}) {
        std::latch waits{1};
        auto frame = std::async(std::launch::async, [&] {
            return read(number, [&, isFirst = true]() mutable {
                // The callback may be asked repeatedly, but the latch must not be counted below
                // zero.
                if (std::exchange(isFirst, false)) waits.count_down();
                return false;
            });
        });
        waits.wait();
        EXPECT_EQ(write(2, 0), S_OK);    // of the stretch before
        EXPECT_EQ(write(number, 0), S_OK);
        EXPECT_THAT(frame.get(), Each(number));
    }
}

}    // namespace
}    // namespace nolvaret
