// Frames as the engine's own folders see them.
#pragma once
#include <nolvaret/Frames.h>

Z_INTERFACE(IZFFrame_I, "4F367777-473F-4AD5-A5C2-428FE0C8E03E")
Z_INTERFACE(IZFAttached_I, "4F377264-473F-4AD5-A5C2-428FE0C8E03E")
Z_INTERFACE(IZFHelper_I, "4F367778-473F-4AD5-A5C2-428FE0C8E03E")

// How frames travel inside the engine.
struct IZFFrame_I : IZFrame {
    // Copies. No data: silence; size 0: no audio.
    virtual HRESULT FrameAudioSet_I(int32_t size, const void* audio) = 0;
    virtual HRESULT FrameAllGet_I(Z_TIME* time, Z_AV_PROPS* props, int32_t* audioSize, uint8_t** audio,
                                  int32_t* videoSize, uint8_t** video) = 0;
    virtual HRESULT FrameDataTake_I(IZFrame* from) = 0;    // takes over the data items of another frame
    virtual HRESULT FrameVideoIdGet_I(int64_t* id) = 0;    // equal for frames that show the same picture

    // Around the call of a client who may change the frame: it gets a picture of its own once he asks for the address,
    // since others may show the old one again. Behind the call it stays as he left it, or is what it was before.
    virtual HRESULT FrameLend_I() = 0;
    virtual HRESULT FrameTakeBack_I(bool keepsChanges) = 0;
};

// An object carried by a frame. Such a frame is passed on unconverted; ours carry none.
struct IZFAttached_I : IUnknown {
    virtual HRESULT AttachedObjectGet(IUnknown** object) = 0;
};

struct IZFHelper_I : IUnknown {
    virtual HRESULT FrameConvert_I(IUnknown* frame, const Z_AV_PROPS* target, IZFFrame** converted) = 0;
    virtual HRESULT FrameCreateFromText_I(const char16_t* text, IZFFrame** frame,
                                          const char16_t* params) = 0;    // a colour's name, or a picture's path
    // For each picture that goes out: the next ones may be mixed, scaled or drawn on. The first touch of the memory for
    // that may take longer than a frame lasts, so it is done ahead, on the work pool.
    virtual HRESULT PicturesExpect_I(IZFFrame_I* like) = 0;
};
