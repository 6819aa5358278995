/*
 * Checks how video and sound formats are stored as attributes of an XML node and read back.
 * Writing and reading are tested as a pair, then reading alone with standard formats, missing
 * attributes and older spellings. Reading changes only the fields the node speaks of, so many
 * tests fill the record beforehand and look at what stays. The writer likewise leaves out what
 * isn't set.
 */
#include <gtest/gtest.h>

#include "formats/FormatNodes.h"
#include "formats/VideoFormats.h"

namespace nolvaret {
namespace {

using XMLParse::CreateNode;
using XMLParse::XMLNodePtr;

XMLNodePtr Node(std::initializer_list<std::pair<const char*, const char*>> attributes) {
    XMLNodePtr node = CreateNode("video");
    for (auto& [name, text] : attributes) SetNodeAttribute(node, name, text);
    return node;
}

std::string Text(const XMLNodePtr& node, const char* name) {
    // The fallback text tells a missing attribute from an empty one.
    return GetNodeAttribute(node, name, std::string_view("(none)"));
}

Z_VID_PROPS Picture(eZFCC fcc, eZ3DFormat packing = eZ3D_None) {
    Z_VID_PROPS props{};
    props.fccType = fcc;
    props.nWidth = 1920, props.nHeight = 1080, props.dblRate = 25;
    props.nAspectX = 16, props.nAspectY = 9;
    props.e3DFormat = packing;
    return props;
}

// Each was once written in a form that wasn't read back.
TEST(FormatNodes, VideoComesBackAsItWas) {
    struct {
        const char* what;
        eZVideoFormat format;
        eZFCC fcc;
        eZ3DFormat packing;
        // A pixel format without a name is written as its hexadecimal code, so that it can still
        // be read back.
        const char *pixelFormat, *packingText;
    } cases[] = {
        {"RGB565, automatic", eZVF_Custom, kFccRGB565, eZ3D_Auto, "RGB565", "3D-Auto"},
        {"a code without a name, tiled", eZVF_Custom, eZFCC(0x12345601), eZ3D_Tile, "0x12345601", "3D-Tile"},
        {"a standard format, automatic", eZVF_HD1080_25p, eZFCC_UYVY, eZ3D_Auto, "UYVY", "3D-Auto"},
        {"side by side", eZVF_Custom, eZFCC_UYVY, eZ3D_SideBySide, "UYVY", "3D-HSbS"},
    };
    for (auto& c : cases) {
        // The record read into starts empty, so the values checked below can only have come from
        // the node.
        Z_VID_PROPS props = Picture(c.fcc, c.packing), read{};
        props.eVideoFormat = c.format;
        XMLNodePtr node = CreateNode("video");
        EXPECT_EQ(VideoPropsToNode(node, &props), S_OK);
        EXPECT_EQ(Text(node, "pixel_format"), c.pixelFormat) << c.what;
        EXPECT_EQ(Text(node, "aspect_ratio"), "16:9") << c.what;
        EXPECT_EQ(Text(node, "format_3d"), c.packingText) << c.what;

        EXPECT_EQ(VideoPropsFromNode(node, &read), S_OK);
        EXPECT_EQ(read.fccType, c.fcc) << c.what;
        EXPECT_EQ(read.nWidth, 1920) << c.what;
        EXPECT_EQ(read.nAspectX, 16) << c.what;
        EXPECT_EQ(read.nAspectY, 9) << c.what;
        EXPECT_EQ(read.e3DFormat, c.packing) << c.what;
    }
}

TEST(FormatNodes, AStandardFormatFillsTheRecord) {
    Z_VID_PROPS props{};
    EXPECT_EQ(VideoPropsFromNode(Node({{"video_format", "PAL"}}), &props), S_OK);
    EXPECT_EQ(props.eVideoFormat, eZVF_PAL);
    EXPECT_EQ(props.nWidth, 720);
    EXPECT_EQ(props.eInterlace, eZI_Field1First);
    EXPECT_EQ(props.nAspectX, 4);
    EXPECT_EQ(props.nRowBytes, 1440);

    // With the last argument true the named format isn't spread over the record: the width stays
    // 0, and only the rate given in the node arrives.
    props = {};
    VideoPropsFromNode(Node({{"video_format", "PAL"}, {"rate", "30"}}), &props, true);
    EXPECT_EQ(props.nWidth, 0);
    EXPECT_EQ(props.dblRate, 30.0);
}

TEST(FormatNodes, WhatANodeLacksStays) {
    Z_VID_PROPS props = Picture(eZFCC_ARGB32);
    EXPECT_EQ(VideoPropsFromNode(Node({{"width", "1280"}}), &props), S_OK);
    EXPECT_EQ(props.nWidth, 1280);
    EXPECT_EQ(props.fccType, eZFCC_ARGB32);
    EXPECT_EQ(props.nAspectX, 16);
    // "colorspace" is a second name for the pixel format attribute, and its value may be in lower
    // case.
    VideoPropsFromNode(Node({{"colorspace", "yuy2"}}), &props);
    EXPECT_EQ(props.fccType, eZFCC_YUY2);

    EXPECT_EQ(VideoPropsFromNode(nullptr, &props), E_POINTER);
    EXPECT_EQ(VideoPropsToNode(CreateNode("video"), nullptr), E_POINTER);
}

TEST(FormatNodes, HowAPictureIsShown) {
    struct {
        const char* what;
        XMLNodePtr node;
        // S_FALSE means that the node held nothing about how the picture is shown. When
        // "scale_type" can't be read, as with "?", the older "keep-aspect" is used instead.
        HRESULT result;
        eZScaleType scale;
        eZInterlace interlace;
        int aspectX, aspectY;
    } cases[] = {
        {"nothing", Node({}), S_FALSE, eZST_Crop, eZI_Default, 0, 0},
        {"any case", Node({{"scale_type", "Letter-Box"}}), S_OK, eZST_LetterBox, eZI_Default, 0, 0},
        {"the old name", Node({{"scale_type", "none"}}), S_OK, eZST_IgnoreAR, eZI_Default, 0, 0},
        {"the old attribute", Node({{"scale_type", "?"}, {"keep-aspect", "no-scale"}}), S_OK, eZST_NoScale, eZI_Default,
         0, 0},
        {"an aspect", Node({{"aspect_ratio", "16:9"}}), S_OK, eZST_Crop, eZI_Default, 16, 9},
        {"fields", Node({{"interlace", "bottom"}}), S_OK, eZST_Crop, eZI_Field2First, 0, 0},
    };
    for (auto& c : cases) {
        Z_VID_PROPS props{};
        // Crop is set beforehand, so a case that expects Crop shows that the scale type was left
        // alone.
        props.eScaleType = eZST_Crop;
        EXPECT_EQ(VideoPropsFromNodeFull(c.node, &props), c.result) << c.what;
        EXPECT_EQ(props.eScaleType, c.scale) << c.what;
        EXPECT_EQ(props.eInterlace, c.interlace) << c.what;
        EXPECT_EQ(props.nAspectX, c.aspectX) << c.what;
        EXPECT_EQ(props.nAspectY, c.aspectY) << c.what;
    }
}

TEST(FormatNodes, WritesOnlyWhatIsSet) {
    Z_VID_PROPS props{};
    props.eInterlace = eZI_DeinterlaceF1;    // a mark on a single frame
    // An aspect needs both numbers; with nAspectY at 0 it isn't written.
    props.nAspectX = 4;
    XMLNodePtr node = CreateNode("video");
    VideoPropsToNode(node, &props);
    EXPECT_FALSE(node->HasAttributes());

    // Float samples have no "bits" attribute, so reading the node back leaves the 16 that was
    // already in the record, while channels and rate are replaced.
    Z_AUD_PROPS floats{2, 48000, -32, 0}, read{0, 0, 16, 5};
    EXPECT_EQ(AudioPropsToNode(node, &floats), S_OK);
    EXPECT_EQ(Text(node, "bits"), "(none)");
    EXPECT_EQ(AudioPropsFromNode(node, &read), S_OK);
    EXPECT_EQ(read.nChannels, 2);
    EXPECT_EQ(read.nSamplesPerSec, 48000);
    EXPECT_EQ(read.nBitsPerSample, 16);
}

}    // namespace
}    // namespace nolvaret
