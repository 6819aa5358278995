/*
 * Tests the check by which a caller learns whether frame, target and options are still those of
 * the last call. The cache holds what was seen last; a call that finds a difference stores the new
 * state and answers false, so the same call made again answers true. The fixture keeps one cache,
 * frame, target and options node, and each test alters them step by step.
 */
#include <gtest/gtest.h>

#include <functional>

#include "formats/VideoFormats.h"
#include "framework/VideoGeometry.h"
#include "tests/packer/TestFrame.h"

namespace nolvaret {
namespace {

class VideoGeometry : public testing::Test {
protected:
    VideoGeometry() { frame->props.vidProps = MakeVideoProps(eZVF_PAL); }

    bool Unchanged() { return ReadVideoGeometryOptions(&cache, frame.Get(), &target, options); }

    GeometryCache cache;
    ComPtr<TestFrame> frame = MakeObject<TestFrame>();
    Z_VID_PROPS target = MakeVideoProps(eZVF_HD1080_50i);
    XMLParse::XMLNodePtr options = XMLParse::CreateNode("options");
};

TEST_F(VideoGeometry, EveryChangeCountsOnce) {
    // The changes add up from row to row, so "crop removed" has the crop of an earlier row to
    // remove. The last row alters three things and still gives one false answer, followed by true.
    struct {
        const char* what;
        std::function<void()> change;
    } changes[] = {
        {"the first frame", [] {}},
        {"another picture", [&] { frame->videoId = 2; }},
        {"another size", [&] { frame->props.vidProps.nHeight = 288; }},
        {"another target", [&] { target = MakeVideoProps(eZVF_HD720_50p); }},
        {"crop", [&] { SetNodeAttribute(options, "crop", "10%"); }},
        {"mirror", [&] { SetNodeAttribute(options, "mirror", "horz"); }},
        {"rotate", [&] { SetNodeAttribute(options, "rotate", "left"); }},
        {"scaling quality", [&] { SetNodeAttribute(options, "scaling_quality", "5"); }},
        {"crop removed", [&] { XMLParse::RemoveNodeAttribute(options, "crop"); }},
        {"all at once",
         [&] {
             frame->videoId = 3;
             SetNodeAttribute(options, "crop", "5%");
             SetNodeAttribute(options, "mirror", "vert");
         }},
    };
    for (auto& c : changes) {
        c.change();
        EXPECT_FALSE(Unchanged()) << c.what;
        EXPECT_TRUE(Unchanged()) << c.what;
    }
    // The rotation is "left" already, so writing it again is no change. The removed mirror alone
    // makes the next answer false.
    SetNodeAttribute(options, "rotate", "left");
    XMLParse::RemoveNodeAttribute(options, "mirror");
    EXPECT_FALSE(Unchanged());
    SetNodeAttribute(options, "mirror", "");    // the same as none
    EXPECT_TRUE(Unchanged());
}

TEST_F(VideoGeometry, WhatIsLeftOutIsUnchanged) {
    SetNodeAttribute(options, "crop", "10%");
    // Called only to fill the cache.
    Unchanged();
    // A null target and null options aren't compared, and the cached ones stay, as the crop below
    // shows.
    EXPECT_TRUE(ReadVideoGeometryOptions(&cache, frame.Get(), nullptr, nullptr));
    EXPECT_EQ(cache.crop, "10%");
    // An options node stands where the frame should be. The answer is false, but the cache isn't
    // touched, so the next call with the real frame finds nothing changed.
    EXPECT_FALSE(ReadVideoGeometryOptions(&cache, options.Get(), &target, options));    // no frame
    EXPECT_TRUE(Unchanged());

    frame->videoId = 2;
    // Here the picture did change, so the state is stored anew, and the null target is stored as
    // an empty one of width 0.
    EXPECT_FALSE(ReadVideoGeometryOptions(&cache, frame.Get(), nullptr, options));
    EXPECT_EQ(cache.target.nWidth, 0);
}

}    // namespace
}    // namespace nolvaret
