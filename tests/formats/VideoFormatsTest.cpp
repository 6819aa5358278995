/*
 * Checks the table of standard video formats and the functions that move between a format and a
 * property record. One direction makes a full record from a format or its name; the other detects
 * the format from size, rate, field order, aspect and 3D packing. Normalising joins the two: it
 * fills gaps in a record from the table and then reports which format the result amounts to. The
 * helpers build sparse records, where zero means that a value was not given.
 */
#include <gtest/gtest.h>

#include "formats/VideoFormats.h"

namespace nolvaret {
namespace {

Z_VID_PROPS Custom(int width, int height, double rate, eZFCC fcc = eZFCC_UYVY, eZInterlace interlace = eZI_Default,
                   int aspectX = 0, int aspectY = 0) {
    Z_VID_PROPS props{};
    props.fccType = fcc;
    props.nWidth = width;
    props.nHeight = height;
    props.dblRate = rate;
    props.eInterlace = interlace;
    props.nAspectX = static_cast<int16_t>(aspectX);
    props.nAspectY = static_cast<int16_t>(aspectY);
    return props;
}

Z_VID_PROPS In3D(Z_VID_PROPS props, eZ3DFormat packing) {
    props.e3DFormat = packing;
    return props;
}

// Size, rate and pixel format stay zero, so whatever a test reads about them must come from the
// table.
Z_VID_PROPS OnlyFormat(eZVideoFormat format, eZInterlace interlace = eZI_Default) {
    Z_VID_PROPS props{};
    props.eVideoFormat = format;
    props.eInterlace = interlace;
    return props;
}

// The prefix is optional and hyphens may replace underscores, but case matters. The fallback is a
// format that none of the valid names here stands for, so falling back cannot pass for a match.
TEST(VideoFormats, NamesFindTheirFormat) {
    struct {
        const char* name;
        eZVideoFormat want;
    } cases[] = {{"PAL", eZVF_PAL},
                 {"eZVF_PAL", eZVF_PAL},
                 {"HD1080-50i", eZVF_HD1080_50i},
                 {"eZVF_HD1080_50i", eZVF_HD1080_50i},
                 {"eZVF_NTSC_2398p", eZVF_NTSC_2398},
                 {"4K-DCI-60p", eZVF_4K_DCI_60p},
                 {"Custom", eZVF_Custom},
                 {"Disabled", eZVF_Disabled},
                 {"pal", eZVF_HD720_50p},
                 {"", eZVF_HD720_50p}};
    for (auto& c : cases) EXPECT_EQ(ParseVideoFormatName(c.name, eZVF_HD720_50p), c.want) << c.name;
}

TEST(VideoFormats, MakesTheRecordOfAFormat) {
    Z_VID_PROPS pal = MakeVideoProps(eZVF_PAL);
    EXPECT_EQ(pal.fccType, eZFCC_UYVY);
    EXPECT_EQ(pal.nWidth, 720);
    EXPECT_EQ(pal.nHeight, 576);
    EXPECT_EQ(pal.nRowBytes, 1440);
    EXPECT_EQ(pal.eInterlace, eZI_Field1First);
    EXPECT_EQ(pal.dblRate, 25.0);
    EXPECT_EQ(pal.nAspectX, 4);

    // Without a pixel format from the caller, the table chooses by format: HDYC here, UYVY for
    // PAL.
    EXPECT_EQ(MakeVideoProps(eZVF_HD1080_50i).fccType, eZFCC_HDYC);
    EXPECT_EQ(MakeVideoProps(eZVF_HD1080_50i).nRowBytes, 3840);
    // RGB rows run top-down, which the negative height expresses.
    EXPECT_EQ(MakeVideoProps(eZVF_HD720_50p, eZFCC_RGB32).nHeight, -720);
    // A custom format has no table entry to build on, so even the pixel format passed in is
    // dropped.
    EXPECT_EQ(MakeVideoProps(eZVF_Custom, eZFCC_UYVY).fccType, eZFCC_Default);

    // Full packing keeps both eyes whole and doubles one side: 2 * 1920 = 3840 wide, or 2 * 720 =
    // 1440 high. The half kind squeezes both eyes into the normal frame.
    Z_VID_PROPS full = MakeVideoProps(eZVF_3D_Full_SbS_1080_50i), half = MakeVideoProps(eZVF_3D_SbS_1080_50i);
    EXPECT_EQ(full.nWidth, 3840);
    EXPECT_EQ(full.e3DFormat, eZ3D_FullSideBySide);
    EXPECT_EQ(half.nWidth, 1920);
    EXPECT_EQ(half.e3DFormat, eZ3D_SideBySide);
    EXPECT_EQ(MakeVideoProps(eZVF_3D_Full_TnB_720_60p).nHeight, 1440);
}

// Every standard format is recognised by its own size, rate and field order.
TEST(VideoFormats, DetectsWhatItMakes) {
    // The loop treats each value between these two as a standard format, so a new one has to lie
    // in this range and differ from the others in something that detection looks at.
    for (int32_t format = eZVF_NTSC; format < eZVF_Disabled; ++format) {
        Z_VID_PROPS props = MakeVideoProps(static_cast<eZVideoFormat>(format));
        EXPECT_EQ(DetectVideoFormat(&props, true), format);
    }
}

TEST(VideoFormats, DetectsOtherPictures) {
    struct {
        const char* what;
        Z_VID_PROPS props;
        // When false, extra blanking lines are tolerated, so 608 lines still count as PAL. NTSC
        // with 480 lines passes even when true.
        bool exact;
        // Where the field order is not given, 1080 lines at 25 frames are taken as 50i but UHD as
        // progressive. A missing aspect at 720 wide leads to the 16:9 variant. Pictures of double
        // size count as 3D only if the record says so; otherwise they are custom.
        int32_t want;
    } cases[] = {
        {"blanking lines", Custom(720, 608, 25, eZFCC_UYVY, eZI_Default, 4, 3), false, eZVF_PAL},
        {"blanking lines, exact", Custom(720, 608, 25, eZFCC_UYVY, eZI_Default, 4, 3), true, eZVF_Custom},
        {"480 lines", Custom(720, 480, 29.97, eZFCC_UYVY, eZI_Default, 4, 3), true, eZVF_NTSC},
        {"480 lines, no aspect", Custom(720, 480, 29.97), true, eZVF_NTSC_16x9},
        {"486 lines, no aspect", Custom(720, 486, 29.97), true, eZVF_NTSC_16x9},
        {"25 is interlaced", Custom(1920, 1080, 25), true, eZVF_HD1080_50i},
        {"25 progressive", Custom(1920, 1080, 25, eZFCC_UYVY, eZI_Progressive), true, eZVF_HD1080_25p},
        {"UHD 25 is progressive", Custom(3840, 2160, 25), true, eZVF_4K_UHD_25p},
        {"2K has no blanking", Custom(2048, 1081, 25), false, eZVF_Custom},
        {"a wide wall", Custom(3840, 1080, 25), true, eZVF_Custom},
        {"a high wall", Custom(1920, 2160, 25), true, eZVF_Custom},
        {"eyes of half their width", In3D(Custom(1280, 720, 50), eZ3D_SideBySide), true, eZVF_3D_SbS_720_50p},
        {"eyes of half their height", In3D(Custom(1280, 720, 50), eZ3D_TopAndBottom), true, eZVF_3D_TnB_720_50p},
        {"whole eyes beside each other", In3D(Custom(3840, 1080, 25), eZ3D_FullSideBySide), true,
         eZVF_3D_Full_SbS_1080_50i},
        {"whole eyes, one below", In3D(Custom(1920, 2160, 25), eZ3D_FullTopAndBottom), true, eZVF_3D_Full_TnB_1080_50i},
        {"no such rate", Custom(1920, 1080, 12.5), false, eZVF_Custom},
        {"largest negative height", Custom(720, INT32_MIN, 25), false, eZVF_Custom},
    };
    for (auto& c : cases) EXPECT_EQ(DetectVideoFormat(&c.props, c.exact), c.want) << c.what;
}

// However often a record is normalised.
TEST(VideoFormats, OnlyTheRecordSaysThatAPictureIs3D) {
    const struct {
        const char* what;
        Z_VID_PROPS props;
        eZ3DFormat want;
    } cases[] = {{"a wall", Custom(3840, 1080, 25), eZ3D_None},
                 {"both eyes", In3D(Custom(3840, 1080, 25), eZ3D_FullSideBySide), eZ3D_FullSideBySide},
                 {"in UHD", In3D(Custom(3840, 2160, 25), eZ3D_SideBySide), eZ3D_SideBySide},
                 {"by the format's name", OnlyFormat(eZVF_3D_Full_TnB_720_50p), eZ3D_FullTopAndBottom}};
    for (const auto& c : cases) {
        Z_VID_PROPS props = c.props;
        // Later passes read what earlier ones wrote, so a format filled in by the first must not
        // turn a flat 3840x1080 wall into a pair of eyes.
        for (int i = 0; i < 3; ++i) NormalizeVideoProps(&props);
        EXPECT_EQ(props.e3DFormat, c.want) << c.what;
    }
}

TEST(VideoFormats, NormalisesACustomRecord) {
    // UYVY needs an even width, so 721 becomes 720, and its height turns positive. RGB32 below
    // keeps 721 and the negative sign, though its odd line goes too.
    Z_VID_PROPS props = Custom(721, -577, 0, eZFCC_UYVY, eZI_Field1First);
    props.nAspectX = 4;    // half an aspect is none
    EXPECT_EQ(NormalizeVideoProps(&props), eZVF_Custom);
    EXPECT_EQ(props.nWidth, 720);
    EXPECT_EQ(props.nHeight, 576);
    EXPECT_EQ(props.nRowBytes, 1440);
    EXPECT_EQ(props.nAspectX, 0);

    props = Custom(721, -577, 0, eZFCC_RGB32, eZI_Field1First);
    NormalizeVideoProps(&props);
    EXPECT_EQ(props.nWidth, 721);
    EXPECT_EQ(props.nHeight, -576);

    props = Custom(640, 480, 30, eZFCC_Default);
    NormalizeVideoProps(&props);
    EXPECT_EQ(props.fccType, eZFCC_Default);
    // A missing pixel format is filled in only when forced, and the height decides which: UYVY at
    // 480 lines, HDYC at 626.
    NormalizeVideoProps(&props, true);
    EXPECT_EQ(props.fccType, eZFCC_UYVY);
    EXPECT_EQ(props.eInterlace, eZI_Progressive);
    props = Custom(640, 626, 30, eZFCC_Default);
    NormalizeVideoProps(&props, true);
    EXPECT_EQ(props.fccType, eZFCC_HDYC);
}

TEST(VideoFormats, ARecordsOwnValuesWinUnlessForced) {
    // 720x576 at 50 frames contradicts PAL. The result is custom, although the rate in the record
    // falls back to 25.
    Z_VID_PROPS props = Custom(720, 576, 50);
    props.eVideoFormat = eZVF_PAL;
    EXPECT_EQ(NormalizeVideoProps(&props), eZVF_Custom);    // no such standard format
    EXPECT_EQ(props.dblRate, 25.0);                         // the rate stays the table's

    props = Custom(704, 500, 0, eZFCC_YUY2, eZI_Progressive, 16, 9);
    props.eVideoFormat = eZVF_PAL;
    // Kept apart so that the same starting record can be normalised again with force.
    Z_VID_PROPS own = props;
    // The format stays PAL although size, field order and aspect are the record's own; the row
    // follows the record's width, 704 * 2 = 1408.
    EXPECT_EQ(NormalizeVideoProps(&own), eZVF_PAL);
    EXPECT_EQ(own.nWidth, 704);
    EXPECT_EQ(own.nHeight, 500);
    EXPECT_EQ(own.nRowBytes, 1408);
    EXPECT_EQ(own.eInterlace, eZI_Progressive);
    EXPECT_EQ(own.nAspectX, 16);

    // Forcing brings back the table's size, field order and aspect but leaves the pixel format the
    // caller chose.
    EXPECT_EQ(NormalizeVideoProps(&props, true), eZVF_PAL);
    EXPECT_EQ(props.nWidth, 720);
    EXPECT_EQ(props.nHeight, 576);
    EXPECT_EQ(props.fccType, eZFCC_YUY2);
    EXPECT_EQ(props.eInterlace, eZI_Field1First);
    EXPECT_EQ(props.nAspectX, 4);
}

TEST(VideoFormats, HeightsOfAForcedRecord) {
    struct {
        eZVideoFormat format;
        // A forced height survives if it is a known variant, such as 608 for PAL, 480 for NTSC or
        // 1088 for 1080 lines; otherwise the table's height replaces it. The sign of the given
        // height is kept, so -1 becomes -1080, and 0 takes the top-down order of RGB.
        int32_t height, want;
    } cases[] = {
        {eZVF_PAL, 608, 608},          {eZVF_PAL, 626, 576},         {eZVF_PAL, 480, 576},   {eZVF_NTSC, 480, 480},
        {eZVF_HD1080_25p, 1088, 1088}, {eZVF_HD1080_25p, -1, -1080}, {eZVF_PAL, -608, -608}, {eZVF_PAL, 0, -576}};
    for (auto& c : cases) {
        Z_VID_PROPS props = Custom(0, c.height, 0, eZFCC_RGB32);
        props.eVideoFormat = c.format;
        NormalizeVideoProps(&props, true);
        EXPECT_EQ(props.nHeight, c.want) << c.format << ", " << c.height;
    }
}

TEST(VideoFormats, AnUnknownFormatStaysAsItIs) {
    Z_VID_PROPS props = Custom(721, 576, 25);
    // The value names no format. The record must come back untouched, so even the odd width of 721
    // is not rounded for UYVY.
    props.eVideoFormat = static_cast<eZVideoFormat>(47);
    EXPECT_EQ(NormalizeVideoProps(&props), eZVF_Custom);
    EXPECT_EQ(props.eVideoFormat, 47);
    EXPECT_EQ(props.nWidth, 721);
    EXPECT_EQ(GetVideoFormatRate(static_cast<eZVideoFormat>(-1)), 0.0);
    EXPECT_EQ(NormalizeVideoProps(nullptr), eZVF_Custom);
}

TEST(VideoFormats, WhatCountsAsDefined) {
    struct {
        const char* what;
        Z_VID_PROPS props;
        // Neither test includes the other. The strict one accepts a standard format by itself, or
        // a size together with a pixel format. The loose one ignores the format and is content
        // with a size or a rate.
        bool strict, loose;
    } cases[] = {
        {"nothing", {}, false, false},
        {"a format only", OnlyFormat(eZVF_PAL), true, false},
        {"disabled", OnlyFormat(eZVF_Disabled), false, false},
        {"a size only", Custom(720, 576, 0, eZFCC_Default), false, true},
        {"a picture", Custom(720, 576, 0), true, true},
        {"a rate only", Custom(0, 0, 25, eZFCC_Default), false, true},
        {"half an aspect", Custom(0, 0, 0, eZFCC_Default, eZI_Default, 16, 0), false, false},
    };
    for (auto& c : cases) {
        EXPECT_EQ(IsVideoPropsDefined(&c.props, true), c.strict) << c.what;
        EXPECT_EQ(IsVideoPropsDefined(&c.props, false), c.loose) << c.what;
    }
}

TEST(VideoFormats, FieldOrderAndAspect) {
    struct {
        Z_VID_PROPS props;
        // 1 is first field first, -1 second field first, 0 no field order. A field order in the
        // record overrides that of its format, so progressive NTSC gives 0 rather than -1.
        int want;
    } cases[] = {{OnlyFormat(eZVF_NTSC), -1},
                 {OnlyFormat(eZVF_NTSC, eZI_Progressive), 0},
                 {OnlyFormat(eZVF_PAL), 1},
                 {OnlyFormat(eZVF_PAL, eZI_Field2First), -1},
                 {OnlyFormat(eZVF_PAL, eZI_Inverse), 0},
                 {OnlyFormat(eZVF_Custom), 0}};
    for (auto& c : cases) EXPECT_EQ(GetFieldOrder(&c.props), c.want) << c.props.eVideoFormat << c.props.eInterlace;

    Z_VID_PROPS props = Custom(720, -576, 25);
    // Without an aspect the size decides, and the sign of the height is ignored: 720 / 576 = 1.25.
    EXPECT_EQ(GetVideoAspectRatio(&props), 1.25);
    props.nAspectX = 16, props.nAspectY = 9;
    EXPECT_EQ(GetVideoAspectRatio(&props), 16.0 / 9);
}

}    // namespace
}    // namespace nolvaret
