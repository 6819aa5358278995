// Enums of the contract. Those whose members are flags are unsigned; a record or an argument holds their sum as uint32_t.
#pragma once
#include <cstdint>

// The low byte picks the row of the format table; bits 0x200, 0x400 and 0x1000 are those of eZ3DFormat.
enum eZVideoFormat : int32_t {
    eZVF_Custom = 0,            // described by the other fields of the record
    eZVF_NTSC = 1,
    eZVF_NTSC_2398 = 2,         // as a text "eZVF_NTSC_2398p"
    eZVF_NTSC_16x9 = 3, eZVF_PAL = 4, eZVF_PAL_16x9 = 5,
    eZVF_HD720_50p = 6, eZVF_HD720_5994p = 7, eZVF_HD720_60p = 8,
    eZVF_HD1080_2398p = 9, eZVF_HD1080_24p = 10, eZVF_HD1080_25p = 11, eZVF_HD1080_2997p = 12, eZVF_HD1080_30p = 13,
    eZVF_HD1080_50i = 14, eZVF_HD1080_5994i = 15, eZVF_HD1080_60i = 16,
    eZVF_HD1080_50p = 17, eZVF_HD1080_5994p = 18, eZVF_HD1080_60p = 19,
    eZVF_2K_DCI_2398p = 20, eZVF_2K_DCI_24p = 21, eZVF_2K_DCI_25p = 22,
    eZVF_2K_DCI_50p = 23, eZVF_2K_DCI_5994p = 24, eZVF_2K_DCI_60p = 25,
    eZVF_2K_2398p = 26, eZVF_2K_24p = 27, eZVF_2K_25p = 28,
    eZVF_4K_UHD_50i = 29, eZVF_4K_UHD_5994i = 30, eZVF_4K_UHD_60i = 31,
    eZVF_4K_UHD_2398p = 32, eZVF_4K_UHD_24p = 33, eZVF_4K_UHD_25p = 34, eZVF_4K_UHD_2997p = 35, eZVF_4K_UHD_30p = 36,
    eZVF_4K_DCI_2398p = 37, eZVF_4K_DCI_24p = 38, eZVF_4K_DCI_25p = 39,
    eZVF_4K_UHD_50p = 40, eZVF_4K_UHD_5994p = 41, eZVF_4K_UHD_60p = 42,
    eZVF_4K_DCI_50p = 43, eZVF_4K_DCI_5994p = 44, eZVF_4K_DCI_60p = 45,
    eZVF_Disabled = 46,         // no video

    eZVF_3D_SbS_720_50p = 0x206, eZVF_3D_SbS_720_5994p, eZVF_3D_SbS_720_60p,
    eZVF_3D_SbS_1080_2398p, eZVF_3D_SbS_1080_24p, eZVF_3D_SbS_1080_25p, eZVF_3D_SbS_1080_2997p, eZVF_3D_SbS_1080_30p,
    eZVF_3D_SbS_1080_50i, eZVF_3D_SbS_1080_5994i, eZVF_3D_SbS_1080_60i,
    eZVF_3D_SbS_1080_50p, eZVF_3D_SbS_1080_5994p, eZVF_3D_SbS_1080_60p,

    eZVF_3D_TnB_720_50p = 0x406, eZVF_3D_TnB_720_5994p, eZVF_3D_TnB_720_60p,
    eZVF_3D_TnB_1080_2398p, eZVF_3D_TnB_1080_24p, eZVF_3D_TnB_1080_25p, eZVF_3D_TnB_1080_2997p, eZVF_3D_TnB_1080_30p,
    eZVF_3D_TnB_1080_50p = 0x411, eZVF_3D_TnB_1080_5994p, eZVF_3D_TnB_1080_60p,

    eZVF_3D_Full_SbS_720_50p = 0x1206, eZVF_3D_Full_SbS_720_5994p, eZVF_3D_Full_SbS_720_60p,
    eZVF_3D_Full_SbS_1080_2398p, eZVF_3D_Full_SbS_1080_24p, eZVF_3D_Full_SbS_1080_25p,
    eZVF_3D_Full_SbS_1080_2997p, eZVF_3D_Full_SbS_1080_30p,
    eZVF_3D_Full_SbS_1080_50i, eZVF_3D_Full_SbS_1080_5994i, eZVF_3D_Full_SbS_1080_60i,

    eZVF_3D_Full_TnB_720_50p = 0x1406, eZVF_3D_Full_TnB_720_5994p, eZVF_3D_Full_TnB_720_60p,
    eZVF_3D_Full_TnB_1080_2398p, eZVF_3D_Full_TnB_1080_24p, eZVF_3D_Full_TnB_1080_25p,
    eZVF_3D_Full_TnB_1080_2997p, eZVF_3D_Full_TnB_1080_30p,
    eZVF_3D_Full_TnB_1080_50i, eZVF_3D_Full_TnB_1080_5994i, eZVF_3D_Full_TnB_1080_60i,
};

// A FOURCC, or for RGB the first word of the DirectShow subtype.
enum eZFCC : uint32_t {
    eZFCC_Default = 0,
    eZFCC_HDYC = 0x43594448,    // UYVY in memory; the default above standard definition
    eZFCC_UYVY = 0x59565955,
    eZFCC_YUY2 = 0x32595559,
    eZFCC_YVYU = 0x55595659,
    eZFCC_v210 = 0x30313276,    // 48 pixels in 128 bytes
    eZFCC_r210 = 0x30313272,    // 64 pixels in 256 bytes; from the lowest bit 2 free ones, then 10 each of blue, green, red
    eZFCC_NV12 = 0x3231564E,
    eZFCC_I420 = 0x30323449,
    eZFCC_YV12 = 0x32315659,
    eZFCC_RGB8 = 0xE436EB7A,
    eZFCC_RGB24 = 0xE436EB7D,
    eZFCC_RGB32 = 0xE436EB7E,
    eZFCC_ARGB32 = 0x773C9AC0,
};
// Formats that only the engine speaks.
inline constexpr eZFCC kFccY422 = eZFCC(0x32323459), kFccY444 = eZFCC(0x34343459), kFccIYU2 = eZFCC(0x32555949),
                       kFccYVU9 = eZFCC(0x39555659), kFccRGB565 = eZFCC(0xE436EB7B), kFccRGB555 = eZFCC(0xE436EB7C);

enum eZInterlace : int32_t {
    eZI_Default = 0, eZI_Field1First = 1, eZI_Field2First = 2, eZI_Progressive = 3, eZI_Inverse = 4, eZI_OneField = 5,
    eZI_DeinterlaceF1 = 0x100, eZI_DeinterlaceF2 = 0x200,
};
enum eZScaleType : int32_t {
    eZST_Default = 0, eZST_IgnoreAR = 1, eZST_LetterBox = 2, eZST_Crop = 3, eZST_NoScale = 4,
};
enum eZ3DFormat : int32_t {
    eZ3D_None = 0, eZ3D_Auto = 1, eZ3D_SideBySide = 0x200, eZ3D_TopAndBottom = 0x400, eZ3D_Tile = 0x800,
    eZ3D_FullFlag = 0x1000, eZ3D_FullSideBySide = 0x1200, eZ3D_FullTopAndBottom = 0x1400,
};
enum eZFormatType : int32_t { eZFT_Input = 0, eZFT_Convert = 1, eZFT_Override = 2, eZFT_Output = 3 };

enum eZState : int32_t {
    eZS_Error = -1, eZS_Closed = 0, eZS_Stopped = 1, eZS_Paused = 2, eZS_Running = 3,
    eZS_Break = 4,              // a playlist that plays a break
};
enum eZItemType : int32_t { eZPIT_File = 0, eZPIT_Live = 1, eZPIT_Playlist = 2, eZPIT_Command = 3 };
enum eZStartType : int32_t {
    eZST_Off = 0,
    eZST_Auto = 1,              // the list works out the start time
    eZST_Specified = 2,
};
enum eZUpdateType : int32_t {
    eZUT_AddNew = 0,            // keeps what exists
    eZUT_Update = 1,
    eZUT_ClearDest = 2,
};
enum eZInfoType : int32_t {
    eZIT_Help = 0, eZIT_Type = 1, eZIT_Default = 2, eZIT_Values = 3, eZIT_Min = 4, eZIT_Max = 5, eZIT_Dynamic = 6,
};
enum eZAudioTrackMode : int32_t {
    eZAT_Disabled = 0, eZAT_Enabled = 1,
    eZAT_Exclusive = 2,         // the only track in the output
    eZAT_Mix_Exclusive = 3,     // the same, with all others mixed into it
    eZAT_Enabled_AddTo = 4,     // in the output, and mixed into another track
    eZAT_Disabled_AddTo = 5,    // only mixed into another track
};
enum eFrameGetFlags : int32_t { // bits 8 to 15 hold the number of buffers of a new reader
    eFGT_Normal = 0,
    eFGT_Sync = 1,              // the source waits for this reader
    eFGT_FlushBuffers = 0x20,   // take the newest frame, drop the others
    eFGT_Remove = -1,           // end this reader
};

// A frame starts a new stretch when (flags & 0x31) == eZFF_Break: Dup and Pause contain the Break bit.
enum eZFrameFlags : uint32_t {
    eZFF_Break = 0x1, eZFF_Last = 0x2, eZFF_Dup = 0x11, eZFF_Pause = 0x21, eZFF_AddedFrame = 0x40,
    eZFF_SkippedFrame = 0x80, eZFF_Live = 0x100, eZFF_Net = 0x200, eZFF_Reverse = 0x1000,
    // bits 24 to 30: fill level of the sender's buffer, read by rate control
};
enum eZFrameClone : uint32_t {
    eZFC_Props = 0,             // time, properties and data items, without picture and sound
    eZFC_Video = 0x1,    // a copy of the picture
    eZFC_VideoRef = 0x2,        // the same picture memory
    eZFC_Audio = 0x10, eZFC_VideoRef_Audio = 0x12,
    eZFC_Data = 0x100,
    eZFC_Objects = 0x200,
    eZFC_Full = 0x311, eZFC_Reference = 0x312,
    eZFC_BottomTop_ARGB = 0x10000,    // RGB rows bottom-up in the clone
};

enum eZTimecodeFlags : uint32_t {
    eZTCF_NonDropFrame = 0, eZTCF_DropFrame = 0x1,
    eZTCF_Rate_24 = 0x10, eZTCF_Rate_25 = 0x20, eZTCF_Rate_30 = 0x40, eZTCF_Rate_30_DF = 0x41,
    eZTCF_Rate = 0xFF0,         // mask
    eZTCF_Progressive_Even_Frame = 0x100, eZTCF_Progressive_Odd_Frame = 0x200,    // within a pair at a double rate
    eZTCF_Progressive_3th_Frame = 0x300, eZTCF_Progressive_4th_Frame = 0x400, eZTCF_Progressive_5th_Frame = 0x500,
    eZTCF_Progressive_6th_Frame = 0x600, eZTCF_Progressive_7th_Frame = 0x700, eZTCF_Progressive_8th_Frame = 0x800,
    eZTCF_Rate_50 = 0x120, eZTCF_Rate_60 = 0x140, eZTCF_Rate_60_DF = 0x141,
    eZTCF_Rate_50_Odd = 0x220, eZTCF_Rate_60_Odd = 0x240, eZTCF_Rate_60_DF_Odd = 0x241,
    eZTCF_SrcTC = 0x1000,       // came with the source
    eZTCF_UserTC = 0x2000,      // made by the engine
    eZTCF_SrcTCUserbits = 0x4000, eZTCF_LocalTimeTC = 0x10000,
    eZTCF_SrcTC_Rate_24 = 0x1010, eZTCF_SrcTC_Rate_25 = 0x1020, eZTCF_SrcTC_Rate_30 = 0x1040,
    eZTCF_SrcTC_Rate_30_DF = 0x1041, eZTCF_SrcTC_Rate_50 = 0x1120, eZTCF_SrcTC_Rate_60 = 0x1140,
    eZTCF_SrcTC_Rate_60_DF = 0x1141,
    eZTCF_UserTC_Rate_24 = 0x2010, eZTCF_UserTC_Rate_25 = 0x2020, eZTCF_UserTC_Rate_30 = 0x2040,
    eZTCF_UserTC_Rate_30_DF = 0x2041, eZTCF_UserTC_Rate_50 = 0x2120, eZTCF_UserTC_Rate_60 = 0x2140,
    eZTCF_UserTC_Rate_60_DF = 0x2141,
    eZTCF_Invalid = 0x80000000, // no timecode
};

enum eZFMediaType : int32_t {
    eZFMT_Empty = 0, eZFMT_Video = 1, eZFMT_Audio = 2, eZFMT_Multiplexed = 3, eZFMT_Subtitles = 4, eZFMT_Data = 8,
};
enum eZFPacketFlags : uint32_t { eZFPF_KeyFrame = 0x10 };
enum eZFTransferFlags : uint32_t { eZFTF_Default = 0, eZFTF_CopyLocal = 0x1, eZFTF_SideDataCopy = 0x10 };
enum eZFTextFlags : uint32_t { eZFTF_TopLeft = 0 };
enum eZFRectType : int32_t { eZFRT_Fixed20 = 20 };
enum eZANCFlags : uint32_t { eZANC_None = 0 };

// The platform's numbers of the standard cursors.
enum eZCursorType : int32_t {
    eZCT_None = 0, eZCT_Arrow = 32512, eZCT_IBeam = 32513, eZCT_Wait = 32514, eZCT_Cross = 32515, eZCT_UpArrow = 32516,
    eZCT_SizeNWSE = 32642, eZCT_SizeNESW = 32643, eZCT_SizeWE = 32644, eZCT_SizeNS = 32645, eZCT_SizeAll = 32646,
    eZCT_No = 32648, eZCT_Hand = 32649, eZCT_AppStarting = 32650, eZCT_Help = 32651,
};

// Only handed through, from a live source to its client.
enum eZDeckMode : int32_t { eZDM_Closed = 0, eZDM_Control = 1, eZDM_Export = 2, eZDM_Capture = 3 };
enum eZDeckVtrState : int32_t {
    eZDV_Unknown = 0, eZDV_Stopped = 1, eZDV_Playing = 2, eZDV_Still = 3, eZDV_Jog = 4, eZDV_Shuttle = 5,
    eZDV_FastForward = 6, eZDV_Rewind = 7, eZDV_Recording = 8, eZDV_Ejected = 9,
};
enum eZDeckError : int32_t { eZDE_None = 0, eZDE_Failed = 1, eZDE_NoDeck = 2, eZDE_Timeout = 3, eZDE_Aborted = 4 };

