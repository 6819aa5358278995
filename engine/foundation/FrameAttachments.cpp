/*
 * Reads and changes what hangs on a frame through whichever side interface it offers; a frame
 * without that interface is left as it is, or answers no.
 */
#include "foundation/FrameAttachments.h"

#include <nolvaret/ComPtr.h>

#include <initializer_list>

namespace nolvaret {

void CopyAttachments(IUnknown* from, IUnknown* to) {
    const ComPtr<IZFSideData> source = QueryFor<IZFSideData>(from), target = QueryFor<IZFSideData>(to);
    ComPtr<IUnknown> all;
    if (source && target && SUCCEEDED(source->ZFObjGet(nullptr, all.Put(), 0)) && all)
        target->ZFObjSet(nullptr, all.Get());
}

bool HasMark(IZFrame* frame, uint32_t tag) {
    // Only the size decides: the byte that SetMark stores is never looked at, and a failed call
    // reads as no mark.
    int32_t size = 0;
    const uint8_t* mark = nullptr;
    return SUCCEEDED(frame->FrameDataGet(tag, &size, &mark)) && size > 0;
}

void SetMark(IZFrame* frame, uint32_t tag, bool isThere) {
    const uint8_t mark = 1;
    frame->FrameDataSet(tag, isThere ? sizeof mark : 0, &mark);
}

void RemoveCaptionsAndCues(IUnknown* frame) {
    const ComPtr<IZFSideData> attached = QueryFor<IZFSideData>(frame);
    if (!attached) return;
    // Size -1 stands for "no such name", as in SideData, so this takes the item away.
    for (const char16_t* captions : {u"C608", u"C708", u"GA94"}) attached->ZFDataSet(captions, -1, 0);
    for (const char16_t* cue : kCueTexts) attached->ZFStrSet(cue, nullptr);
}

bool HasAttachedObject(IUnknown* frame) {
    const ComPtr<IZFAttached_I> attached = QueryFor<IZFAttached_I>(frame);
    ComPtr<IUnknown> object;
    // A success without an object counts as none.
    return attached && attached->AttachedObjectGet(object.Put()) == S_OK && object;
}

}    // namespace nolvaret
