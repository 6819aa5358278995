/*
 * Decides for each frame whether it has to be converted, and if so drives a COM converter until
 * that has nothing more to give. Destination works out the full format, Settings packs the options
 * into one text, and SetupConverter makes the converter when it is missing and appends the
 * results. A frame that needs no conversion lets the converter go through Release.
 */
#include "output/OutsideConverter.h"

#include <nolvaret/BStr.h>

#include <optional>
#include <utility>

#include "formats/AudioProps.h"
#include "formats/FormatCompare.h"
#include "formats/VideoFormats.h"
#include "foundation/ValueText.h"
#include "platform/com/ClassTable.h"
#include "proptree/OptionAccess.h"
#include "video/PictureOptions.h"

namespace nolvaret {
namespace {

constexpr size_t kLongestSettings = 255;

// The target, with the source's picture or sound where it asks for none. Empty when that is what the source has.
std::optional<Z_AV_PROPS> Destination(const Z_AV_PROPS& source, const Z_AV_PROPS& target) {
    const bool asksVideo = IsVideoPropsDefined(&target.vidProps) || IsVideoPropsDefined(&target.vidProps, false);
    const bool asksAudio = AudioPropsIsValid(&target.audProps);
    if (!asksVideo && !asksAudio) return std::nullopt;

    const Z_VID_PROPS empty{};
    Z_AV_PROPS destination{};
    destination.vidProps = IsVideoPropsDefined(&target.vidProps) ? target.vidProps
                           : asksVideo                           ? MergeVideoProps(&target.vidProps, &empty)
                                                                 : source.vidProps;
    // The gaps are filled before the comparison. A target that asks just for 48 kHz would
    // otherwise differ from a 48 kHz source by its empty picture alone.
    destination.audProps = asksAudio ? target.audProps : source.audProps;
    if (AVPropsCompare(&destination, &source) == 1) return std::nullopt;
    return destination;
}

}    // namespace

HRESULT OutsideConverter::SetupConverter(IUnknown* source, const Z_AV_PROPS& target, Frames* frames, bool async,
                                         double rate) {
    ComPtr<IZFFrame> input = QueryFor<IZFFrame>(source);
    if (!input) return E_NOINTERFACE;
    Z_AV_PROPS props{};
    input->ZFAVPropsGet(&props, nullptr);
    const std::optional<Z_AV_PROPS> destination = Destination(props, target);
    if (!destination) {
        Release();
        return S_FALSE;
    }

    const BStr settings(Settings(async, rate));
    Hold hold(lock_);
    if (!converter_) {
        const HRESULT hr =
            CoCreateInstance(CLSID_ZFrameConverter, nullptr, 0, IID_IZFrameConverter, converter_.PutVoid());
        if (FAILED(hr)) return hr;
    }
    // The frame goes in with the first call only; the later ones pass none and fetch what is left.
    // If the calls leave 2, 1 and 0 to come, there are three of them. After a failure, the frames
    // appended so far stay in `frames`.
    for (int32_t stillToCome = 1; stillToCome > 0; input.Reset()) {
        ComPtr<IZFFrame> result;
        const HRESULT hr = converter_->Convert(0, input.Get(), &*destination, result.Put(), &stillToCome, settings);
        if (FAILED(hr)) return hr;
        if (ComPtr<IZFFrame_I> frame = result.As<IZFFrame_I>()) frames->push_back(std::move(frame));
    }
    return S_OK;
}

void OutsideConverter::Release() {
    // Locals are destroyed in reverse order, so the lock is given back before the last reference
    // goes.
    ComPtr<IZFrameConverter> converter;    // goes with the lock free
    Hold hold(lock_);
    std::swap(converter, converter_);
}

std::string OutsideConverter::Settings(bool async, double rate) const {
    bool isAtRoot = false;
    std::string quality = options_.Get(picture_options::kScalingQuality.path, "", &isAtRoot);
    // A value at the root goes before the one in "object".
    if (!isAtRoot) quality = ReadOption(options_, picture_options::kScalingQuality, "object");
    const std::string settings = std::string("async='") + (async ? "true" : "false") + "' scaling_quality='" + quality +
                                 "' rate='" + FormatFixed(rate == 0 ? 1.0 : rate, 6) + "'";
    // The rate stands last and is the first to be cut. With async='false' and a rate of 1.000000
    // the rest takes 48 characters, which leaves 207 for the quality.
    return settings.substr(0, kLongestSettings);
}

}    // namespace nolvaret
