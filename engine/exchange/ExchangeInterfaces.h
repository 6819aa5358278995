// Frames between objects: channels that push them, readers that pull them.
#pragma once
#include "foundation/FrameInterfaces.h"

Z_INTERFACE(IZSender_I, "4F367A05-473F-4AD5-A5C2-428FE0C8E03E")
Z_INTERFACE(IZFExternal, "CD799F79-3FD4-4237-92D4-D187B588D999")

// Foreign objects that answer one of these count as frame sources too; nothing of ours answers them.
inline constexpr GUID IID_ForeignSourceA = Guid("CD799F77-3FD4-4237-92D4-D187B588D999");
inline constexpr GUID IID_ForeignSourceB = Guid("CD799A77-3FD4-4237-92D4-D187B588D999");

// Of a get, besides eFrameGetFlags: the object waits for this reader while it has no pace of its own, and only then.
inline constexpr int32_t kFollowsPace = 0x40;
// Of a get without a frame: such a reader takes none for now, as in a pause, and the object goes on without it.
inline constexpr int32_t kTakesNone = 0x80;
// "PACE": the data of a frame that was pulled. 0: its object has no pace of its own.
inline constexpr uint32_t kPaceTag = 0x45434150;
// The same: it has one, and stands until the reader asks for another frame, and not only looks whether there is one.
inline constexpr int64_t kStandsForTurn = 2;
// "CLCK", not 0: the object has no pace of its own, and while no reader sets it the clock does. So a reader off air
// takes its frames by the clock, or it would be the one that does.
inline constexpr uint32_t kClockTag = 0x4B434C43;

struct IZSender_I : IUnknown {
    virtual HRESULT SenderChannelAdd_I(IUnknown* receiver, const char16_t* channel, const char16_t* params,
                                       int32_t* streaming) = 0;    // streaming: frames already flow
    virtual HRESULT SenderChannelRemove_I(const char16_t* channel) = 0;
    virtual HRESULT SenderChannelGetCount_I(int32_t* count) = 0;
    virtual HRESULT SenderChannelGetByIndex_I(int32_t index, BSTR* channel, BSTR* params) = 0;
    virtual HRESULT SenderNameGet_I(BSTR* name) = 0;
    virtual HRESULT SenderFormatGet_I(Z_VID_PROPS* video, Z_AUD_PROPS* audio) = 0;
    virtual HRESULT SenderPluginAdd_I(IUnknown* plugin, int64_t userData) = 0;
    virtual HRESULT SenderPluginRemove_I(IUnknown* plugin) = 0;
};

// Which processes still use this object.
struct IZFExternal : IUnknown {
    virtual HRESULT GetCurrentProcessId(uint32_t* process) = 0;
    virtual HRESULT ClientAttach(uint32_t process) = 0;
    virtual HRESULT ClientDetach(uint32_t process) = 0;
    virtual HRESULT ClientsCheck(int32_t* noClientsFd) = 0;    // lent; readable while no process is attached
};

struct IZSource_I : IZSource {    // slots 5 to 9; the last three are those of IZFExternal
    virtual HRESULT SourceReaderAttach_I(int64_t* reader) = 0;
    virtual HRESULT SourceReaderDetach_I(int64_t reader) = 0;
    virtual HRESULT ClientAttach(uint32_t process) = 0;
    virtual HRESULT ClientDetach(uint32_t process) = 0;
    virtual HRESULT ClientsCheck(int32_t* noClientsFd) = 0;
};
