// From frames that come in to those that go out, in the default mode with the pacing thread.
#include <gmock/gmock.h>

#include "tests/output/ConvertTools.h"

namespace nolvaret::convert {
namespace {

// Sound that runs on without a gap; silence may come before it.
void ExpectContinuousSound(const std::vector<Sent>& sent) {
    int64_t next = 0;
    for (const Sent& frame : sent)
        for (int16_t value : frame.Sound()) {
            if (value == 0 && next == 0) continue;
            ASSERT_EQ(value, Source::ValueAt(next)) << "sample " << next << " at " << frame.Start();
            ++next;
        }
}

struct ConvertRates : testing::Test {
    std::vector<Sent> Run(Source source, const Z_VID_PROPS& wanted, int inputs, size_t outputs) {
        player->Want(wanted);
        for (int i = 0; i < inputs; ++i) player->Put(source.Next().Get());
        return player->WaitFor(outputs);
    }
    ComPtr<Player> player = MakeObject<Player>();
};

TEST_F(ConvertRates, FasterOutputShowsEachPictureTwice) {
    const auto sent = Run(Source(Video(25)), Video(50), 10, 20);
    for (int i = 0; i < 20; ++i) {
        EXPECT_EQ(sent[i].Picture(), i / 2);
        EXPECT_EQ(sent[i].Start(), i * 200000);
        EXPECT_EQ(sent[i].Sound().size(), 960u);
        EXPECT_EQ(sent[i].Flags() & eZFF_Break, i == 0 ? 1u : 0u);
    }
    ExpectContinuousSound(sent);
    EXPECT_EQ(player->Statistic("audio.not_enougth"), -1);
}

TEST_F(ConvertRates, SlowerOutputLeavesPicturesOut) {
    const auto sent = Run(Source(Video(50)), Video(25), 20, 10);
    for (int i = 0; i < 10; ++i) {
        EXPECT_EQ(sent[i].Picture(), 2 * i);
        EXPECT_EQ(sent[i].Start(), i * 400000);
        EXPECT_EQ(sent[i].Sound().size(), 1920u);
    }
    ExpectContinuousSound(sent);
    EXPECT_EQ(player->Statistic("audio.not_enougth"), 1);    // the first one got the sound of one input
}

TEST_F(ConvertRates, FieldsComeFromTwoInputs) {
    const auto sent = Run(Source(Video(50)), Video(25, eZI_Field1First), 20, 10);
    for (int i = 0; i < 10; ++i) {
        EXPECT_EQ(sent[i].Picture(0), 2 * i);
        EXPECT_EQ(sent[i].Picture(1), 2 * i + 1);
        EXPECT_EQ(sent[i].Sound().size(), 1920u);
        EXPECT_EQ(sent[i].content.props.vidProps.eInterlace, eZI_Field1First);
    }
    ExpectContinuousSound(sent);
}

TEST_F(ConvertRates, SoundStaysExactAtOddRates) {
    const double rate = 30000.0 / 1001;
    const auto sent = Run(Source(Video(25)), Video(rate), 842, 1001);
    size_t samples = 0;
    for (int i = 1; i <= 1000; ++i) {
        const size_t count = sent[i].Sound().size();
        EXPECT_TRUE(count == 1601 || count == 1602) << i << ": " << count;
        EXPECT_EQ(sent[i].Start(), sent[i - 1].content.time.rtEndTime);
        samples += count;
    }
    EXPECT_NEAR(double(samples), 1601600, 1);
}

}    // namespace
}    // namespace nolvaret::convert
