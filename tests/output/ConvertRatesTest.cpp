// From frames that come in to those that go out, in the default mode with the pacing thread.
#include <gmock/gmock.h>

#include "foundation/RefTime.h"
#include "tests/output/ConvertTools.h"

namespace nolvaret::convert {
namespace {

// Sound that runs on without a gap; silence may come before it.
void ExpectContinuousSound(const std::vector<Sent>& sent) {
    int64_t next = 0;
    for (const Sent& frame : sent)
        for (int16_t value : frame.Sound()) {
            // Zeros are passed over until the first sound has been heard. From then on a zero is a
            // gap and fails the comparison.
            if (value == 0 && next == 0) continue;
            ASSERT_EQ(value, Source::ValueAt(next)) << "sample " << next << " at " << frame.Start();
            ++next;
        }
}

struct ConvertRates : testing::Test {
    // The source is taken by value, so a run doesn't move the caller's on.
    std::vector<Sent> Run(Source source, const Z_VID_PROPS& wanted, int inputs, size_t outputs) {
        player->Want(wanted);
        for (int i = 0; i < inputs; ++i) player->Put(source.Next().Get());
        return player->WaitFor(outputs);
    }
    ComPtr<Player> player = MakeObject<Player>();
};

TEST_F(ConvertRates, FasterOutputShowsEachPictureTwice) {
    // Ten pictures of 40 ms fill twenty frames of 20 ms, and the sound of each is cut in two: 960
    // samples.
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
        // Frame 3 shows picture 6, and picture 7 is never seen. The sound of both stays, so a
        // frame still has 1920 samples.
        EXPECT_EQ(sent[i].Picture(), 2 * i);
        EXPECT_EQ(sent[i].Start(), i * 400000);
        EXPECT_EQ(sent[i].Sound().size(), 1920u);
    }
    ExpectContinuousSound(sent);
    EXPECT_EQ(player->Statistic("audio.not_enougth"), -1);
}

// The pictures of a phone's film have many lengths, and backwards some say the rate of those behind them.
TEST_F(ConvertRates, WithoutAWantedRateEachPictureIsOneFrame) {
    player->rate = -1;
    Source source(Video(25));
    for (int i = 0; i < 20; ++i) {
        const ComPtr<IZFFrame_I> frame = source.Next(eZFF_Reverse);
        Z_AV_PROPS props{};
        frame->FrameAVPropsGet(&props);
        // The stated rate changes after five pictures while their times stay the same. The lengths
        // that go out must be the 400000 of the times, not the 2000000 that a rate of 5 would
        // give.
        props.vidProps.dblRate = i % 10 < 5 ? 25 : 5;
        frame->FrameAVPropsSet(&props);
        player->Put(frame.Get());
    }
    const std::vector<Sent> sent = player->WaitFor(20);
    for (int i = 0; i < 20; ++i) {
        EXPECT_EQ(sent[i].Picture(), i);
        EXPECT_EQ(sent[i].Length(), 400000);
    }
}

TEST_F(ConvertRates, FieldsComeFromTwoInputs) {
    const auto sent = Run(Source(Video(50)), Video(25, eZI_Field1First), 20, 10);
    for (int i = 0; i < 10; ++i) {
        // Frame 3 has picture 6 in its first field and 7 in its second, 20 ms later.
        EXPECT_EQ(sent[i].Picture(0), 2 * i);
        EXPECT_EQ(sent[i].Picture(1), 2 * i + 1);
        EXPECT_EQ(sent[i].Sound().size(), 1920u);
        EXPECT_EQ(sent[i].content.props.vidProps.eInterlace, eZI_Field1First);
    }
    ExpectContinuousSound(sent);
}

// Of 60 fields a second every sixth is left out for 50, instead of every sixth pair.
TEST(ConvertFields, EachShowsItsOwnMoment) {
    const double ntsc = 30000.0 / 1001;
    for (const auto& [from, to, order] :
         {std::tuple(ntsc, 25.0, eZI_Field1First), {25.0, ntsc, eZI_Field1First}, {ntsc, 25.0, eZI_Field2First}}) {
        auto player = MakeObject<Player>();
        player->tree.Set("active_frc", 0);
        player->Want(Video(to, order));
        Source source(Video(from, order));
        for (int i = 0; i < 60; ++i) {
            // The mark on the last frame lets the converter finish, and WaitFor(0) then gives the
            // whole output.
            const ComPtr<IZFFrame_I> frame = source.Next(i == 59 ? 1u * eZFF_Last : 0u);
            const Sent content(frame.Get());
            const ImageView view = MakeImageView(content.content.props.vidProps, content.content.video);
            // Input frame i gets moment 2 * i in the field shown first and 2 * i + 1 in the other.
            // The later field is the odd rows for eZI_Field1First and the even ones for the other
            // order.
            for (int row = 0; row < view.height; ++row)
                for (int x = 0; x < view.width; ++x)
                    view.planes[0].data[row * view.planes[0].pitch + 2 * x + 1] =
                        uint8_t(20 + 2 * i + (row % 2 == (order == eZI_Field1First)));
            player->Put(frame.Get());
        }
        const std::vector<Sent> sent = player->WaitFor(0);
        EXPECT_NEAR(double(sent.size()), 60 * to / from, 1);
        for (size_t i = 0; i < sent.size(); ++i)
            for (int field : {0, 1}) {
                // The place of this output field, counted in fields of the input. From 29.97 to
                // 25, the first field of frame 10 is 20 * 29.97 / 25, or about 23.98. Nothing
                // comes after 119, the second field of the last input.
                const double moment = (2 * double(i) + field) * from / to;
                // The comparison turns "shown first or second" into the rows that hold that field.
                // The nearest input field is at most half a field away, and the rest of the 0.6 is
                // for rounding.
                EXPECT_NEAR(sent[i].Picture(field == (order == eZI_Field1First)), std::min(moment, 119.0), 0.6)
                    << from << " to " << to << ", " << i << ", " << field;
            }
    }
}

TEST_F(ConvertRates, SoundStaysExactAtOddRates) {
    const double rate = 30000.0 / 1001;
    // 842 pictures at 25 last 33.68 seconds, enough for 1001 frames at 29.97, which need 33.4.
    const auto sent = Run(Source(Video(25)), Video(rate), 842, 1001);
    size_t samples = 0;
    for (int i = 1; i <= 1000; ++i) {
        const size_t count = sent[i].Sound().size();
        // 48000 * 1001 / 30000 is 1601.6 samples, so lengths of 1601 and 1602 have to alternate.
        // Over 1000 frames this adds up to 1601600, and a steady rounding error would show in the
        // sum.
        EXPECT_TRUE(count == 1601 || count == 1602) << i << ": " << count;
        EXPECT_EQ(sent[i].Start(), sent[i - 1].content.time.rtEndTime);
        samples += count;
    }
    EXPECT_NEAR(double(samples), 1601600, 1);
}

// How much too late the sound of a frame is, in samples. It counts them, from 1 to 30000 and again, and a change of the
// sample rate makes it quieter.
double SoundOffset(const Sent& frame, double speed) {
    // Larger than any real offset, so the first place looked at always replaces it.
    double offset = 1e9;
    for (int place : {100, 400}) {    // one of them may lie where the count begins again
        // The sample of the source that belongs here. At normal speed, place 100 of a frame that
        // starts at 0.04 seconds is sample 1920 + 100 = 2020, which has the value 2021.
        const double there = (ToSeconds(frame.Start()) * 48000 + place) * speed;
        const double heard = frame.Sound().at(place) / (speed == 1 ? 1 : 0.98);
        // The remainder takes out whole rounds of 30000, so the result lies within half a round.
        // If 1781 is heard instead of 2021, the sound is 240 samples too late. Dividing by the
        // speed gives samples of the output.
        const double found = std::remainder(there + 1 - heard, 30000) / speed;
        if (std::abs(found) < std::abs(offset)) offset = found;
    }
    return offset;
}

// What a viewer would measure with a flash and a beep, from the first frame to the last.
TEST(ConvertSync, SoundAndPictureOfOneMomentLieInOneFrame) {
    const double ntsc = 1000.0 / 1001;
    std::vector<Z_VID_PROPS> formats;
    for (double rate : {24 * ntsc, 24.0, 25.0, 30 * ntsc, 30.0, 50.0, 60 * ntsc, 60.0}) formats.push_back(Video(rate));
    for (double rate : {25.0, 30 * ntsc}) formats.push_back(Video(rate, eZI_Field1First));
    for (const Z_VID_PROPS& from : formats)
        for (const Z_VID_PROPS& to : formats)
            for (double speed : {1.0, 1.01, 0.97, 2.0}) {
                SCOPED_TRACE(std::to_string(from.dblRate) + " to " + std::to_string(to.dblRate) + " at " +
                             std::to_string(speed));
                auto player = MakeObject<Player>();
                player->tree.Set("active_frc", 0);
                player->rate = speed;
                player->Want(to);
                Source source(from, {1, 48000, 16, 0});
                // About one second of film for each pair of formats and each speed.
                const int inputs = int(from.dblRate);
                for (int i = 0; i < inputs; ++i) player->Put(source.Next(i == inputs - 1 ? 1u * eZFF_Last : 0u).Get());

                const std::vector<Sent> sent = player->WaitFor(0);
                // How long a picture lasts in the output: 25 a second at double speed last 20 ms.
                // A picture may come early by half of the shorter of the two frame lengths, with
                // 0.2 ms for rounding.
                const double lasts = 1 / from.dblRate / speed, half = std::min(lasts, 1 / to.dblRate) / 2 + 0.0002;
                EXPECT_NEAR(double(sent.size()) / to.dblRate, inputs * lasts, 1 / to.dblRate);
                for (const Sent& frame : sent) {
                    // When the picture is shown, less the moment it belongs to. It must be less
                    // than a whole picture late, as the next one would be due by then.
                    const double late = ToSeconds(frame.Start()) - frame.Picture() * lasts;
                    EXPECT_TRUE(late > -half && late < lasts) << frame.Picture() << ' ' << late;
                    EXPECT_NEAR(SoundOffset(frame, speed), 0, 240);    // 5 ms
                    // Compares addresses, so just the final frame may have the mark, and it must
                    // have it.
                    EXPECT_EQ((frame.Flags() & eZFF_Last) != 0, &frame == &sent.back());
                }
                EXPECT_EQ(player->Statistic("audio.overflow"), -1);
            }
}

TEST(ConvertSync, ALiveStreamStaysInTimeOverItsBreaks) {
    for (double to : {25.0, 30.0, 60.0}) {
        SCOPED_TRACE(to);
        auto player = MakeObject<Player>();
        player->tree.Set("active_frc", 0);
        player->Want(Video(to, eZI_Progressive, 128, 64));
        Source source(Video(25), {1, 48000, 16, 0});
        for (int i = 0; i < 60; ++i) player->Put(source.Next(eZFF_Live | (i % 7 == 0 ? 1u * eZFF_Break : 0u)).Get());
        const Sent last = player->WaitFor(1).back();
        // Which sample of the source is heard at the start of the frame, less the one where its
        // picture begins; above zero, the sound is ahead. Sixty pictures have 115200 samples, so
        // the count has started again several times, and the remainder takes that out.
        const double early = std::remainder(last.Sound().at(100) - 101 - last.Picture() * 1920, 30000) / 48000;
        // At 60 frames a second the sound may be about 9 ms behind and 33 ms ahead. The range is
        // as wide as one picture of the source, plus 1 ms at both ends.
        EXPECT_GT(early, -0.5 / to - 0.001);
        EXPECT_LT(early, 0.04 - 0.5 / to + 0.001);
    }
}

// As where another list shows its background for a while, which has another rate and no sound.
TEST(ConvertSync, AStreamHasItsSoundInTimeBehindPicturesWithoutAny) {
    const double lasts = 1 / 25.0;
    for (double to : {25.0, 30.0, 60.0})
        for (uint32_t live : {0u, uint32_t(eZFF_Live)})
            for (int silent = 10; silent < 16; ++silent) {
                SCOPED_TRACE(testing::Message() << to << " " << live << " " << silent);
                auto player = MakeObject<Player>();
                player->tree.Set("active_frc", 0);
                player->Want(Video(to, eZI_Progressive, 128, 64));
                Source film(Video(25), {1, 48000, 16, 0}), background(Video(30000.0 / 1001));
                int64_t end = 0;
                // Gives the frames of both sources one unbroken line of times, in the order in
                // which they are put, and marks the first of all with a break. Their own times
                // would overlap.
                auto put = [&](const ComPtr<IZFFrame_I>& frame) {
                    Z_TIME time{};
                    frame->FrameTimeGet(&time);
                    const int64_t length = time.rtEndTime - time.rtStartTime;
                    time = {end, end + length, {}, live | (end == 0 ? 1u : 0u)};
                    end += length;
                    frame->FrameTimeSet(&time);
                    player->Put(frame.Get());
                };
                for (int i = 0; i < 5; ++i) put(film.Next());
                // The count varies because pictures of 33.4 ms end at another place between the
                // output frames each time.
                for (int i = 0; i < silent; ++i) {
                    const ComPtr<IZFFrame_I> frame = background.Next();
                    Z_AV_PROPS props{};
                    frame->FrameAVPropsGet(&props);
                    // The properties and the samples both have to go, so that the frame neither
                    // announces sound nor has any.
                    props.audProps = {};
                    frame->FrameAVPropsSet(&props);
                    frame->FrameAudioSet_I(0, nullptr);
                    put(frame);
                }
                for (int i = 0; i < 10; ++i) put(film.Next());
                const Sent last = player->WaitFor(1).back();
                // The film has 15 pictures, or 28800 samples, so its count doesn't reach 30000 and
                // needs no remainder here.
                const double early = (last.Sound().at(100) - 101) / 48000.0 - last.Picture() * lasts;
                EXPECT_GT(early, -0.5 / to - 0.001);
                EXPECT_LT(early, lasts - 0.5 / to + 0.001);
            }
}

}    // namespace
}    // namespace nolvaret::convert
