// Records of the contract. Their sizes and offsets are fixed.
#pragma once
#include <nolvaret/Com.h>
#include <nolvaret/Enums.h>

struct Z_VID_PROPS {
    eZVideoFormat eVideoFormat;
    eZFCC fccType;
    int32_t nWidth;
    int32_t nHeight;            // RGB: negative is top-down; others: positive
    int32_t nRowBytes;          // 0: follows from format and width
    eZInterlace eInterlace;
    int16_t nAspectX, nAspectY; // 0: none
    double dblRate;             // frames per second, also for interlaced formats
    eZScaleType eScaleType;
    eZ3DFormat e3DFormat;
};
static_assert(sizeof(Z_VID_PROPS) == 48 && offsetof(Z_VID_PROPS, nAspectX) == 24 &&
              offsetof(Z_VID_PROPS, dblRate) == 32 && offsetof(Z_VID_PROPS, e3DFormat) == 44);

struct Z_AUD_PROPS {
    int32_t nChannels;          // 0: not given, negative: audio disabled
    int32_t nSamplesPerSec;
    int32_t nBitsPerSample;     // 16, 20, 24, 32; -32 is float
    int32_t nTrackSplitBits;    // bit c: channel c is the last of its track
};
static_assert(sizeof(Z_AUD_PROPS) == 16);

struct Z_AUDIO_LOUDNESS {
    float arrVUMeter[32], arrVUPeaks[32], arrRMS[32];
    float arrEBUMode_M[32], arrEBUMode_S[32], arrEBUMode_I[32];
    float arrPeaks_QPPM[32], arrPeaks_TPL[32];
    int32_t nValidChannels;
    int32_t arrReserved[2];
};
static_assert(sizeof(Z_AUDIO_LOUDNESS) == 1036);

struct Z_ANC_DATA {
    uint32_t eFlags;            // eZANCFlags
    Z_AUDIO_LOUDNESS audOriginal, audOutput;
};
static_assert(sizeof(Z_ANC_DATA) == 2076);

struct Z_AV_PROPS {
    Z_VID_PROPS vidProps;
    Z_AUD_PROPS audProps;
    Z_ANC_DATA ancData;
    int32_t bLocked;            // somebody already paces these frames
};
static_assert(sizeof(Z_AV_PROPS) == 2144 && offsetof(Z_AV_PROPS, audProps) == 48 &&
              offsetof(Z_AV_PROPS, ancData) == 64 && offsetof(Z_AV_PROPS, bLocked) == 2140);

struct Z_TIMECODE {
    int32_t nHours, nMinutes, nSeconds, nFrames;
    uint32_t eTCFlags;          // eZTimecodeFlags
    int32_t nExtraCounter;
};
static_assert(sizeof(Z_TIMECODE) == 24);

struct Z_TIME {
    int64_t rtStartTime, rtEndTime;
    Z_TIMECODE tcFrame;
    uint32_t eFFlags;           // eZFrameFlags
};
static_assert(sizeof(Z_TIME) == 48);

struct Z_DATETIME {             // year, month and day 0: a time of day
    int32_t nYear, nMonth, nDay, nHour, nMinute, nSecond, nMilliseconds;
};
static_assert(sizeof(Z_DATETIME) == 28);

struct Z_AUDIO_TRACK_LOUDNESS {
    float arrVUMeter[32], arrVUPeaks[32], arrRMS[32];
    float arrEBUMode_M, arrEBUMode_S, arrEBUMode_I, arrPeaks_QPPM, arrPeaks_TPL;
    int32_t nValidChannels;
};
static_assert(sizeof(Z_AUDIO_TRACK_LOUDNESS) == 408 && offsetof(Z_AUDIO_TRACK_LOUDNESS, arrEBUMode_M) == 384 &&
              offsetof(Z_AUDIO_TRACK_LOUDNESS, nValidChannels) == 404);

struct Z_RATIONAL {
    int32_t nNum, nDen;
};
struct Z_STREAM_INFO {
    eZFMediaType eMediaType;
    int32_t cbCodecData;
    int64_t lpCodecData;        // address
    Z_RATIONAL raTimeBase;
    int32_t nWidth, nHeight, nAspectX, nAspectY;
    double dblRate;
    int32_t nSampleRate, nChannels, nBlockAlign, nBitsPerCodedSample, nBitrate;
    BSTR bsCodecNameOrTag;      // into a call: lent; out of a call: the caller frees it
};
static_assert(sizeof(Z_STREAM_INFO) == 80 && offsetof(Z_STREAM_INFO, raTimeBase) == 16 &&
              offsetof(Z_STREAM_INFO, dblRate) == 40 && offsetof(Z_STREAM_INFO, nBitrate) == 64 &&
              offsetof(Z_STREAM_INFO, bsCodecNameOrTag) == 72);

struct Z_PACKET_INFO {
    uint32_t eFlags;            // eZFPacketFlags
    int32_t cbPacketData;
    int64_t lpPacketData;       // address
    int64_t rtDecodingTime, rtPresentationTime, rtDuration, rtSegmentStart;
    int32_t nIndexInSegment;    // from 1
    int32_t arrReserved[5];
};
static_assert(sizeof(Z_PACKET_INFO) == 72);

struct ZF_FRAME_INFO {
    int64_t llVideoID;          // equal for frames that share the picture's memory
    Z_TIME time;
    Z_AV_PROPS avProps;
    int64_t lpVideo, lpAudio;   // addresses; audio interleaved
    int32_t cbVideo, cbAudio, nAudioSamples;
    int32_t nProcessID;
    int32_t nDataCount, nObjectsCount, nStringsCount;    // what is attached
};
static_assert(sizeof(ZF_FRAME_INFO) == 2248);

struct ZF_RECT {
    double dblPosX, dblPosY, dblWidth, dblHeight;
    eZFRectType eRectType;
};
static_assert(sizeof(ZF_RECT) == 40);

struct Z_RECT {                 // right and bottom lie outside
    int32_t nLeft, nTop, nRight, nBottom;
};

struct CG_ITEM_INFO {
    uint8_t arrReserved1[56];
    int32_t bOnScreen;
    uint8_t arrReserved2[20];
};
static_assert(sizeof(CG_ITEM_INFO) == 80 && offsetof(CG_ITEM_INFO, bOnScreen) == 56);

struct CG_TIMING {    // seconds
    double dblTimeIn, dblRampIn, dblShowTime, dblRampOut;
    int32_t nMode;
};
static_assert(sizeof(CG_TIMING) == 40);
