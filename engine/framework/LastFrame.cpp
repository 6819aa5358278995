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
namespace {

int64_t PictureId(const ComPtr<IZFrame>& frame) {
    int64_t id = 0;
    frame.As<IZFFrame_I>()->FrameVideoIdGet_I(&id);
    return id;
}

}    // namespace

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
        const eZFCC wanted = asItIs ? eZFCC_Default : format ? eZFCC(format) : eZFCC_ARGB32;
        ComPtr<IZFrame> own;
        if (HRESULT hr = shown->FrameClone(own.Put(), eZFC_Reference, wanted); FAILED(hr)) return hr;
        // A client may draw on it, and others show the same picture.
        if (PictureId(own) == PictureId(shown))
            if (HRESULT hr = own.As<IZFFrame_I>()->FrameLend_I(); FAILED(hr)) return hr;
        *frame = own.Detach();
        return S_OK;
    });
}

}    // namespace nolvaret
