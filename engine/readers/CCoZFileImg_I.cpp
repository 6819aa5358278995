/*
 * Presents a CImageSrc as a file reader: the file calls go straight to the source, and opening the
 * packer gives it an order made from the options. ReadOrder collects that order, with the wanted
 * format, scaling, duration and opening wait, and is run again when a format or the duration
 * option changes later. The options come from the target given to the constructor until a receiver
 * is set, and from the "file" node of the properties after that.
 */
#include "readers/CCoZFileImg_I.h"

#include <nolvaret/BStr.h>

#include "formats/FormatNodes.h"
#include "formats/VideoFormats.h"
#include "packer/TargetOptions.h"
#include "proptree/OptionAccess.h"

namespace nolvaret {

CCoZFileImg_I::CCoZFileImg_I(const XMLParse::XMLNodePtr& ownerRoot, const XMLParse::XMLNodePtr& target)
    : target_(target), source_(*this, IZPropsImpl::Tree()) {
    InitPacker(true);
    IZPropsImpl::Tree().SetPropsNode(ownerRoot);
}

// ---- IZFile ----

HRESULT CCoZFileImg_I::FilePlayStart() {
    source_.Resume();
    return S_OK;
}

HRESULT CCoZFileImg_I::FilePosSet(double position, double) {
    source_.SetPosition(position);
    return S_OK;
}

HRESULT CCoZFileImg_I::FileInOutGet(double*, double*, double* duration) {
    if (duration) *duration = source_.Duration();
    return S_OK;
}

HRESULT CCoZFileImg_I::FileRateSet(double rate) {
    source_.SetPlaybackRate(rate);
    return S_OK;
}

HRESULT CCoZFileImg_I::FileFrameGet(double position, double, IZFrame** frame) {
    if (!frame) return E_POINTER;
    *frame = nullptr;
    return ComCall([&] { return source_.FrameGet_I(position, frame); });
}

// ---- IZPacker_I ----

HRESULT CCoZFileImg_I::PackerOpen_I(IUnknown* receiver) {
    return ComCall([&] {
        Hold hold(opening_);
        const std::string name = FileTarget();
        if (name.empty()) return FILE_E_WRONG_STATE;
        IZPackerImpl::PackerOpen_I(nullptr);
        if (HRESULT hr = source_.Open(ReadOrder(name)); FAILED(hr)) return hr;
        const Z_AV_PROPS format = source_.Format();
        PackerFormatSet_I(u"image", nullptr, &format);
        PackerCurrentSourceSet_I(0, nullptr, nullptr, ToUtf16(name).c_str());
        // Comes last: a receiver makes target_ go, which ReadOrder above still needed, and by now
        // the packer has the format that the source really opened with.
        PackerReceiverSet_I(receiver, 0);
        return S_OK;
    });
}

HRESULT CCoZFileImg_I::PackerClose_I() {
    ReceiverPutFlush_I(nullptr, nullptr, 1);
    IZPackerImpl::PackerClose_I();
    source_.Close();
    return S_OK;
}

HRESULT CCoZFileImg_I::PackerReceiverSet_I(IUnknown* receiver, uint32_t flags) {
    if (receiver) {
        // Only a real receiver ends the use of these options; a null one leaves them. The lock is
        // free again before the base is called.
        Hold hold(targetLock_);
        target_ = nullptr;
    }
    const HRESULT hr = IZPackerImpl::PackerReceiverSet_I(receiver, flags);
    if (hr == S_OK) source_.Resume();
    return hr;
}

HRESULT CCoZFileImg_I::PropsSet(const char16_t* name, const char16_t*) {
    return ComCall([&] {
        // The value passed in isn't used. ReadOrder works the duration out anew from the options,
        // with its fallback. Other names are accepted without effect.
        if (NamesOption(ToUtf8(name), target_options::kOwnStillDuration))
            source_.SetDuration(ReadOrder(FileTarget()).duration);
        return S_OK;
    });
}

// ---- Formats ----

CImageSrc::Order CCoZFileImg_I::ReadOrder(const std::string& target) {
    XMLParse::XMLNodePtr options;
    {
        Hold hold(targetLock_);
        // Only the choice of the node needs the lock. The local pointer keeps the node alive while
        // it is read below, even if target_ is cleared meanwhile.
        options = target_ ? target_ : GetNode(Tree().FindPropsNode(), "file");
    }
    CImageSrc::Order order;
    order.target = target;
    order.wanted = Formats().GetSlot(eZFT_Convert);
    // The format set for conversion is the base, and what the options say about the picture is
    // laid over it.
    VideoPropsFromNode(options, &order.wanted.vidProps);
    order.scale = ReadScaleType(options, "img.scale").value_or(eZST_Default);
    order.duration = GetNodeAttribute(options, "duration", -1.0);
    // A missing attribute reads as -1, so it takes the same way as "0" or a negative one and gets
    // the general still duration. With duration='5' the 5 stays.
    if (order.duration <= 0) order.duration = ReadOption(options, target_options::kStillDuration);
    order.openFileWait = ReadOption(options, target_options::kOpenFileWait);
    return order;
}

bool CCoZFileImg_I::OnFormatVideoSet(eZFormatType, const Z_VID_PROPS&) {
    // The source gets the complete format, put together from slot and options, and not just the
    // part that changed.
    source_.ApplyOutputFormat(ReadOrder(FileTarget()).wanted);
    return true;
}

bool CCoZFileImg_I::OnFormatAudioSet(eZFormatType, const Z_AUD_PROPS&) {
    source_.ApplyOutputFormat(ReadOrder(FileTarget()).wanted);
    return true;
}

}    // namespace nolvaret
