/*
 * Covers how two formats are compared, merged and corrected, and how frame rates become frame
 * durations. Comparison works at several depths, from the picture size alone to the full record. A
 * merge fills the open fields of a request from a fallback, while an override changes a record in
 * place and reports what it changed as bits. The duration tests check that values close to a
 * standard rate snap to it and that others are left as they are.
 */
#include <gtest/gtest.h>

#include "formats/FormatCompare.h"
#include "formats/FrameDuration.h"
#include "formats/VideoFormats.h"

namespace nolvaret {
namespace {

Z_VID_PROPS Picture(int width, int height, double rate, eZFCC fcc = eZFCC_UYVY) {
    Z_VID_PROPS props{};
    props.fccType = fcc;
    props.nWidth = width;
    props.nHeight = height;
    props.dblRate = rate;
    return props;
}

Z_VID_PROPS WithAspect(Z_VID_PROPS props, int x, int y, eZScaleType scale = eZST_Default) {
    props.nAspectX = static_cast<int16_t>(x);
    props.nAspectY = static_cast<int16_t>(y);
    props.eScaleType = scale;
    return props;
}

TEST(FormatCompare, WhatIsTheSameVideo) {
    // One record spells out size, rate, pixel format and field order, the other names only the
    // standard format. They can be equal only if the comparison fills in the named format first.
    Z_VID_PROPS hd = Picture(1920, 1080, 25, eZFCC_HDYC);
    hd.eInterlace = eZI_Field1First;
    Z_VID_PROPS hdFormat{};
    hdFormat.eVideoFormat = eZVF_HD1080_50i;
    Z_VID_PROPS pal = Picture(720, 576, 25), other = Picture(640, 480, 30);

    // Rates 0.005 apart are the same and 0.02 apart are not. An aspect counts only when both
    // records have one, and it is ignored only when both ask for that.
    struct {
        const char* what;
        Z_VID_PROPS a, b;
        bool want;
    } cases[] = {
        {"a custom record and its format", hd, hdFormat, true},
        {"nearly the same rate", pal, Picture(720, 576, 25.005), true},
        {"another rate", pal, Picture(720, 576, 25.02), false},
        {"another pixel format", pal, Picture(720, 576, 25, eZFCC_YUY2), false},
        {"another aspect", WithAspect(other, 4, 3), WithAspect(other, 16, 9), false},
        {"one has no aspect", WithAspect(other, 4, 3), other, true},
        {"the aspect is ignored", WithAspect(other, 4, 3, eZST_IgnoreAR), WithAspect(other, 16, 9, eZST_IgnoreAR),
         true},
        {"only one ignores it", WithAspect(other, 4, 3, eZST_IgnoreAR), WithAspect(other, 16, 9), false},
    };
    for (auto& c : cases) EXPECT_EQ(VideoPropsEqual(&c.a, &c.b), c.want) << c.what;
    EXPECT_TRUE(VideoPropsEqual(nullptr, nullptr));
    EXPECT_FALSE(VideoPropsEqual(&pal, nullptr));
}

TEST(FormatCompare, SizesOnly) {
    // The two RGB pictures differ in row direction and rate, neither of which matters when sizes
    // are compared.
    Z_VID_PROPS down = Picture(1920, -1080, 25, eZFCC_RGB32), up = Picture(1920, 1080, 50, eZFCC_RGB32);
    Z_VID_PROPS yuv = Picture(1920, 1080, 25), padded = yuv;
    // Row bytes count only in the layout comparison, so the same pair is equal at one depth and
    // different at the next.
    padded.nRowBytes = 4096;
    EXPECT_TRUE(VideoPropsEqual(&down, &up, kCompareSizeFormat));
    EXPECT_TRUE(VideoPropsEqual(&down, &yuv, kCompareSize));
    EXPECT_FALSE(VideoPropsEqual(&down, &yuv, kCompareSizeFormat));
    EXPECT_TRUE(VideoPropsEqual(&yuv, &padded, kCompareSizeFormat));
    EXPECT_FALSE(VideoPropsEqual(&yuv, &padded, kCompareLayout));
}

TEST(FormatCompare, SaysWhatDiffers) {
    Z_AV_PROPS a{};
    a.vidProps = MakeVideoProps(eZVF_PAL);
    a.audProps = {2, 48000, 16, 0};
    Z_AV_PROPS b = a;
    // A difference in split bits alone gives the positive 1. Real differences are negative and add
    // up: -1 for video, -2 for sound, -3 for both.
    b.audProps.nTrackSplitBits = 2;
    EXPECT_EQ(AVPropsCompare(&a, &b), 1);
    b.audProps.nSamplesPerSec = 44100;
    EXPECT_EQ(AVPropsCompare(&a, &b), -2);
    b.vidProps = MakeVideoProps(eZVF_NTSC);
    EXPECT_EQ(AVPropsCompare(&a, &b), -3);
    // Copying the whole sound record also takes back the split bits, which leaves only the video
    // difference.
    b.audProps = a.audProps;
    EXPECT_EQ(AVPropsCompare(&a, &b), -1);
}

TEST(FormatCompare, MergeFillsWhatIsOpen) {
    Z_VID_PROPS pal = MakeVideoProps(eZVF_PAL), nothing{};
    Z_VID_PROPS merged = MergeVideoProps(&nothing, &pal);
    // The fields come from PAL but the format itself stays custom. Row bytes follow from the
    // width: 720 * 2 = 1440.
    EXPECT_EQ(merged.eVideoFormat, eZVF_Custom);
    EXPECT_EQ(merged.nWidth, 720);
    EXPECT_EQ(merged.nHeight, 576);
    EXPECT_EQ(merged.fccType, eZFCC_UYVY);
    EXPECT_EQ(merged.nRowBytes, 1440);
    EXPECT_EQ(merged.dblRate, 25.0);
    EXPECT_EQ(merged.eInterlace, eZI_Field1First);
    EXPECT_EQ(merged.nAspectX, 4);

    Z_VID_PROPS rgb = Picture(0, 0, 0, eZFCC_ARGB32);
    EXPECT_EQ(MergeVideoProps(&rgb, &pal).nHeight, -576);    // rows top-down, as in the YUV picture
    // Row bytes are worked out for the requested pixel format, not copied from the fallback: 720 *
    // 4 = 2880.
    EXPECT_EQ(MergeVideoProps(&rgb, &pal).nRowBytes, 2880);

    // With no pixel format on either side the height decides: 700 rows give UYVY, 720 give HDYC.
    Z_VID_PROPS noFormat = Picture(0, 0, 0, eZFCC_Default), sized = Picture(1280, 700, 25, eZFCC_Default);
    EXPECT_EQ(MergeVideoProps(&noFormat, &sized).fccType, eZFCC_UYVY);
    sized.nHeight = 720;
    EXPECT_EQ(MergeVideoProps(&noFormat, &sized).fccType, eZFCC_HDYC);

    // A disabled request is an answer, not an open field, so nothing is filled in.
    Z_VID_PROPS disabled{};
    disabled.eVideoFormat = eZVF_Disabled;
    EXPECT_EQ(MergeVideoProps(&disabled, &pal).nWidth, 0);
}

TEST(FormatCompare, OverridesCorrectASource) {
    Z_VID_PROPS hd = MakeVideoProps(eZVF_HD1080_50i), fast = MakeVideoProps(eZVF_HD720_50p);
    Z_VID_PROPS yuv = MakeVideoProps(eZVF_PAL), rgb = Picture(720, 576, 25, eZFCC_RGB32);
    auto interlace = [](eZInterlace value) {
        Z_VID_PROPS props{};
        props.eInterlace = value;
        return props;
    };
    // The target is taken by value, so each correction starts from the untouched format and the
    // results don't build on one another.
    auto fields = [&](Z_VID_PROPS target, eZInterlace correction, int want) {
        Z_VID_PROPS props = interlace(correction);
        EXPECT_EQ(ApplyVideoOverride(&target, &props), want) << correction;
        return target;
    };
    EXPECT_EQ(fields(hd, eZI_Inverse, 1).eInterlace, eZI_Field2First);
    // With its field order turned round the picture is no longer the standard format, so the
    // record becomes custom.
    EXPECT_EQ(fields(hd, eZI_Inverse, 1).eVideoFormat, eZVF_Custom);
    // Progressive doesn't alter an interlaced source, and a plain field order doesn't alter a
    // progressive one. eZI_OneField does turn the progressive source into a fielded one.
    EXPECT_EQ(fields(hd, eZI_Progressive, 0).eInterlace, eZI_Field1First);
    EXPECT_EQ(fields(hd, eZI_Field2First, 1).eInterlace, eZI_Field2First);
    EXPECT_EQ(fields(fast, eZI_Field2First, 0).eInterlace, eZI_Progressive);
    EXPECT_EQ(fields(fast, eZI_OneField, 1).eInterlace, eZI_Field1First);

    Z_VID_PROPS all = WithAspect(Picture(0, 0, 24, eZFCC_RGB32), 16, 9, eZST_Crop);
    // The three bits stand for aspect, scale type and rate. RGB32 isn't put on a UYVY picture, so
    // bit 16 is missing.
    EXPECT_EQ(ApplyVideoOverride(&yuv, &all), 2 | 4 | 8);
    EXPECT_EQ(yuv.fccType, eZFCC_UYVY);
    EXPECT_EQ(yuv.nAspectX, 16);
    EXPECT_EQ(yuv.eScaleType, eZST_Crop);
    EXPECT_EQ(yuv.dblRate, 24.0);
    EXPECT_EQ(yuv.eVideoFormat, eZVF_Custom);

    Z_VID_PROPS alpha = Picture(0, 0, 0, eZFCC_ARGB32);
    // Here the pixel format is taken, because the target is RGB32 and the correction names ARGB32.
    EXPECT_EQ(ApplyVideoOverride(&rgb, &alpha), 16);
    EXPECT_EQ(rgb.fccType, eZFCC_ARGB32);
    EXPECT_EQ(ApplyVideoOverride(&rgb, nullptr), 0);
    EXPECT_EQ(ApplyVideoOverride(nullptr, &alpha), -1);
}

TEST(FrameDuration, SnapsToStandardRates) {
    struct {
        double fps;
        int64_t want;
    } rates[] = {{25, 400000}, {29.97, 333667}, {59.94, 166833}, {23.976, 417083}, {12.5, 800000}, {50, 200000},
                 {60, 166667}, {30, 333333},    {24, 416667},    {0, 333667},      {-25, 333667}};
    for (auto& c : rates) EXPECT_EQ(FpsToFrameDuration(c.fps, 333667), c.want) << c.fps;
    // The fallback comes back exactly as given; 333500 isn't snapped to 333667.
    EXPECT_EQ(FpsToFrameDuration(0, 333500), 333500);

    // Pairs on both sides of the limit: 417200 is 117 units from its standard duration and snaps,
    // 417201 is 118 away and stays.
    struct {
        int64_t duration, want;
        bool snapped;
    } durations[] = {{417200, 417083, true}, {417201, 417201, false}, {166599, 166599, false}, {166600, 166667, true}};
    for (auto& c : durations) {
        // Starting from the opposite value shows that the flag is written in both cases, not only
        // when the duration snaps.
        bool snapped = !c.snapped;
        int64_t duration = c.duration;
        SnapFrameDuration(&duration, &snapped);
        EXPECT_EQ(duration, c.want);
        EXPECT_EQ(snapped, c.snapped) << c.duration;
    }
    // The result isn't rounded to whole units: 29.97 becomes 1001/30000 of a second, about
    // 333666.67. A rate of 7 isn't standard and is simply divided.
    EXPECT_DOUBLE_EQ(FrameDurationFromRate(29.97, 0), 10010000.0 / 30);
    EXPECT_DOUBLE_EQ(FrameDurationFromRate(7, 0), 1e7 / 7);
}

}    // namespace
}    // namespace nolvaret
