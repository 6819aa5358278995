// What frames carry besides picture and sound, taken as a whole.
#pragma once
#include "foundation/FrameInterfaces.h"

namespace nolvaret {

// Adds the texts, data and objects that `to` lacks.
void CopyAttachments(IUnknown* from, IUnknown* to);

// A data item that says all by being there.
bool HasMark(IZFrame* frame, uint32_t tag);
void SetMark(IZFrame* frame, uint32_t tag, bool isThere = true);

// The texts that carry cues.
inline constexpr const char16_t* kCueTexts[] = {u"SCTE-35", u"SCTE-104"};

// For a frame that repeats another: captions and cues must go out once.
void RemoveCaptionsAndCues(IUnknown* frame);

// A frame with an object of the frame runtime passes as it is: only its maker can convert it.
bool HasAttachedObject(IUnknown* frame);

}    // namespace nolvaret
