/*
 * Checks how a play range is worked out from in, out and length, without a real reader.
 * CalcPlayRange asks its owner for these and for the object inside, lets the owner place breaks,
 * and returns the time to play with the breaks added; Get then gives the values of that last
 * calculation. Item plays the owner with fields that a test sets, and Inner is the object whose
 * properties, input format and position are looked at.
 */
#include <gtest/gtest.h>
#include <nolvaret/BStr.h>

#include "formats/IZFormatImpl.h"
#include "foundation/RefTime.h"
#include "framework/IZPropsImpl.h"
#include "readers/PlayRange.h"
#include "readers/ReaderFile.h"

namespace nolvaret {
namespace {

// Properties and formats are the real implementations, so tests can set them. The position is
// fixed at 12.5, and in and out are not implemented here, as Item gives them.
class Inner final : public ComObject<Inner, ReaderFile, IZPropsImpl, IZFormatImpl> {
public:
    using Exposes = Interfaces<IZFile, IZProps, IZFormat>;
    HRESULT FilePosSet(double, double) override { return S_OK; }
    HRESULT FilePosGet(double* position) override { return *position = 12.5, S_OK; }
    HRESULT FileInOutGet(double*, double*, double*) override { return E_NOTIMPL; }
    HRESULT FileFrameGet(double, double, IZFrame**) override { return E_NOTIMPL; }
};

struct Item : PlayRangeOwner {
    PropertyTree& Tree() override { return tree; }
    ComPtr<IUnknown> InnerObject() override { return QueryFor<IUnknown>(inner ? inner->Identity() : nullptr); }
    bool HasCommand() override { return !inner; }
    HRESULT FileInOutGet(double* i, double* o, double* d) override { return *i = in, *o = out, *d = length, S_OK; }
    std::optional<double> InterruptedAt() override { return interruptedAt; }
    // Keeps what it was asked with and answers three seconds, which is why 3 is added to the
    // expected times below.
    int64_t PlaceBreaks(const PlayRange::Values& among) override { return placed = among, 3 * kSecond; }

    PropertyTree tree;
    ComPtr<Inner> inner = MakeObject<Inner>();
    double in = 0, out = 0, length = 0;
    std::optional<double> interruptedAt;
    PlayRange::Values placed;
    // Gets a reference to the item while that is still being built; as the last member it comes
    // after all it may ask for.
    PlayRange range{*this};
};

TEST(PlayRange, FollowsInAndOut) {
    // An out of 0 means the end, and a negative one counts back from it: -5 of 100 is 95, which
    // from an in of 10 leaves 85 to play. An out before the in is moved up to it, so 50 to 20
    // becomes 50 to 50 and plays nothing.
    const struct {
        double in, out, length, wantOut, wantPlay;
    } cases[] = {
        {10, 0, 100, 100, 90}, {0, 0, 100, 100, 100}, {10, 30, 100, 30, 20},
        {0, -5, 100, 95, 95},  {50, 20, 40, 50, 0},   {10, -5, 100, 95, 85},
    };
    for (auto& c : cases) {
        Item item;
        item.in = c.in, item.out = c.out, item.length = c.length;
        EXPECT_EQ(item.range.CalcPlayRange(PlayRange::Scope::WithPosition), ToRefTime(c.wantPlay + 3));
        const PlayRange::Values values = item.range.Get();
        EXPECT_EQ(values.in, ToRefTime(c.in));
        EXPECT_EQ(values.out, ToRefTime(c.wantOut)) << c.in << " " << c.out;
        EXPECT_EQ(values.position, ToRefTime(12.5));
    }
}

TEST(PlayRange, OfAFilmEndsWithIt) {
    Item item;
    item.out = 30, item.length = 28.5;
    // With no video track the out point may lie beyond the length: 30 + 3. As soon as there is
    // one, the length of 28.5 limits it: 28.5 + 3.
    EXPECT_EQ(item.range.CalcPlayRange(PlayRange::Scope::Range), ToRefTime(33));    // a still
    item.inner->Tree().Set("file::info::video_tracks", 1);
    EXPECT_EQ(item.range.CalcPlayRange(PlayRange::Scope::Range), ToRefTime(31.5));
}

TEST(PlayRange, StaysThatOfAnInterruptedFilm) {
    Item item;
    item.in = 10, item.out = 30, item.length = 100;
    item.range.CalcPlayRange(PlayRange::Scope::WithPosition);
    // The owner now reports another clip, but while a film is interrupted its range of 10 to 30 is
    // kept. Only the position changes, to the 14 where it was interrupted and not the 12.5 of the
    // inner object.
    item.in = 0, item.out = 0, item.length = 5;
    item.interruptedAt = 14;
    EXPECT_EQ(item.range.CalcPlayRange(PlayRange::Scope::WithPosition), ToRefTime(20 + 3));
    EXPECT_EQ(item.range.Get().in, ToRefTime(10));
    EXPECT_EQ(item.placed.out, ToRefTime(30));
    EXPECT_EQ(item.placed.length, ToRefTime(100));
    EXPECT_EQ(item.range.Get().position, ToRefTime(14));
}

TEST(PlayRange, KnowsLiveObjects) {
    Item item;
    PropertyTree& inner = item.inner->Tree();
    // Calculates first, because Get would otherwise still return the result from before the
    // property was changed.
    auto live = [&] { return item.range.CalcPlayRange(PlayRange::Scope::Range), item.range.Get().isLive; };
    EXPECT_FALSE(live());
    inner.Set("file::info::network", true);
    inner.Set("file::info::play_while_rec", true);
    EXPECT_TRUE(live());
    EXPECT_TRUE(item.range.Get().isRecording);
    inner.Set("live", "");    // says nothing
    EXPECT_TRUE(live());
    // An explicit value overrules what the file information suggests, but only for isLive;
    // isRecording stays.
    inner.Set("live", "0");
    EXPECT_FALSE(live());
    EXPECT_TRUE(item.range.Get().isRecording);

    Z_VID_PROPS video{};
    video.eVideoFormat = eZVF_PAL;
    item.inner->FormatVideoSet(eZFT_Input, &video);
    live();
    EXPECT_EQ(item.range.Get().inputRate, 25);
    // Without an inner object HasCommand is true, and the result is 0, without even the three
    // seconds of breaks.
    item.inner = nullptr;    // a command takes no time
    EXPECT_EQ(item.range.CalcPlayRange(PlayRange::Scope::Range), 0);
}

}    // namespace
}    // namespace nolvaret
