#include "framework/LastFrame.h"

#include <nolvaret/Text.h>

#include <chrono>
#include <string>
#include <utility>

#include "formats/VideoFormats.h"
#include "foundation/PixelFormatText.h"
#include "platform/system/ComCall.h"
#include "platform/system/NoCase.h"
#include "proptree/XmlReader.h"

namespace nolvaret {

void LastFrame::Clear() {
    ComPtr<IZFFrame_I> last;    // goes with the lock free
    Hold hold(lock_);
    std::swap(last, frame_);
}

void LastFrame::Set(IUnknown* frame) {
    ComPtr<IZFFrame_I> next = QueryFor<IZFFrame_I>(frame);    // the old one goes with the lock free
    if (!next) return;
    Hold hold(lock_);
    std::swap(next, frame_);
    came_.notify_all();
}

ComPtr<IZFFrame_I> LastFrame::Wait(int32_t maxWaitMs) {
    const auto deadline = std::chrono::steady_clock::now() + std::chrono::milliseconds(maxWaitMs);
    Hold hold(lock_);
    while (!frame_ && std::chrono::steady_clock::now() < deadline) came_.wait_until(hold, deadline);
    return frame_;
}

HRESULT LastFrame::Get(IZFrame** frame, const char16_t* params) {
    if (!frame) return E_POINTER;
    return ComCall([&] {
        XMLParse::XMLNodePtr options = XMLParse::CreateNode("param");
        ParseAttributes(options, ToUtf8(params));
        ComPtr<IZFrame> shown = Wait(GetNodeAttribute(options, "max_wait", 1000));
        if (!shown) return Z_E_TIMEOUT;

        const int32_t field = GetNodeAttribute(options, "field", 0);
        Z_AV_PROPS props{};
        shown->FrameAVPropsGet(&props);
        if (field > 0 && GetFieldOrder(&props.vidProps) != 0) {
            ComPtr<IZFrame> cut;
            if (HRESULT hr = shown->FrameCut(cut.Put(), field, nullptr); FAILED(hr)) return hr;
            shown = std::move(cut);
        }
        const std::string name = GetNodeAttribute(options, "pixel_format", "");
        const uint32_t format = ParsePixelFormatName(name);
        const bool asItIs = EqualNoCase(name, "default");
        return shown->FrameClone(frame, eZFC_Reference, asItIs ? eZFCC_Default : format ? eZFCC(format) : eZFCC_ARGB32);
    });
}

}    // namespace nolvaret
