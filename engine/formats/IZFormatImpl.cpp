/*
 * Puts the COM interface on top of FormatSlots: the methods check the type, call the slots and
 * copy results to outputs that may be null. Setting a format stores it first, then asks the
 * virtual hook, and either puts the old format back or adds the new one to the list of choices.
 */
#include "formats/IZFormatImpl.h"

#include <nolvaret/BStr.h>

#include "formats/AudioProps.h"
#include "formats/FormatText.h"
#include "formats/VideoFormats.h"
#include "platform/com/Object.h"

namespace nolvaret {
namespace {

template <class Value>
void Give(Value* out, const Value& value) {
    if (out) *out = value;
}

void GiveText(BSTR* out, const std::string& text) {
    // Detach gives up the string, so the client owns it and has to free it, as COM requires for a
    // returned BSTR.
    if (out) *out = BStr(std::string_view(text)).Detach();
}

}    // namespace

HRESULT IZFormatImpl::FormatVideoGetCount(eZFormatType type, int32_t* count) {
    if (!IsFormatType(type)) return E_INVALIDARG;
    // Counting also resets the list to the standard formats, so an index obtained before may no
    // longer fit.
    Give(count, formats_.ResetVideoList(type));
    return S_OK;
}

HRESULT IZFormatImpl::FormatVideoGetByIndex(eZFormatType type, int32_t index, Z_VID_PROPS* props, BSTR* name) {
    if (!IsFormatType(type)) return E_INVALIDARG;
    return ComCall([&] {
        Z_VID_PROPS entry;
        // An index outside the list gives S_FALSE and leaves the outputs unwritten; the audio
        // counterpart answers E_INVALIDARG.
        if (!formats_.VideoAt(type, index, &entry)) return S_FALSE;
        GiveText(name, VideoFormatText(&entry));
        Give(props, entry);
        return S_OK;
    });
}

HRESULT IZFormatImpl::FormatVideoSet(eZFormatType type, const Z_VID_PROPS* props) {
    return ComCall([&] {
        FormatSlots::Stored<Z_VID_PROPS> stored;
        HRESULT hr = formats_.SetVideo(type, props, &stored);
        // S_FALSE means there is nothing new to accept, so the hook isn't asked; errors leave here
        // too.
        if (hr != S_OK) return hr;
        if (!OnFormatVideoSet(type, stored.wanted)) {
            formats_.PutBack(stored);
            return FORMAT_E_NOT_ACCEPTED;
        }
        // Null has cleared the slot and leaves nothing to list. Otherwise the completed format is
        // added, not the client's possibly partial one.
        if (props) formats_.FindVideoFormat(type, &stored.wanted, true);
        return S_OK;
    });
}

HRESULT IZFormatImpl::FormatVideoGet(eZFormatType type, Z_VID_PROPS* props, int32_t* index, BSTR* name) {
    if (!IsFormatType(type)) return E_INVALIDARG;
    return ComCall([&] {
        Z_VID_PROPS slot = formats_.GetVideo(type);
        GiveText(name, VideoFormatText(&slot));
        Give(props, slot);
        if (index && type != eZFT_Override) *index = formats_.FindVideoFormat(type, &slot, false);
        // S_FALSE says that the slot holds no defined format; the outputs are filled all the same.
        return IsVideoPropsDefined(&slot) ? S_OK : S_FALSE;
    });
}

HRESULT IZFormatImpl::FormatAudioGetCount(eZFormatType type, int32_t* count) {
    if (!IsFormatType(type)) return E_INVALIDARG;
    Give(count, formats_.ResetAudioList(type));
    return S_OK;
}

HRESULT IZFormatImpl::FormatAudioGetByIndex(eZFormatType type, int32_t index, Z_AUD_PROPS* props, BSTR* name) {
    if (!IsFormatType(type)) return E_INVALIDARG;
    return ComCall([&] {
        Z_AUD_PROPS entry;
        if (!formats_.AudioAt(type, index, &entry)) return E_INVALIDARG;
        GiveText(name, AudioPropsText(&entry));
        Give(props, entry);
        return S_OK;
    });
}

HRESULT IZFormatImpl::FormatAudioSet(eZFormatType type, const Z_AUD_PROPS* props) {
    return ComCall([&] {
        FormatSlots::Stored<Z_AUD_PROPS> stored;
        HRESULT hr = formats_.SetAudio(type, props, &stored);
        if (hr != S_OK) return hr;
        // The slot already holds the new format while the hook runs, so a hook that reads it sees
        // the new one. A refusal has to undo that through PutBack.
        if (!OnFormatAudioSet(type, stored.wanted)) {
            formats_.PutBack(stored);
            return FORMAT_E_NOT_ACCEPTED;
        }
        if (props) formats_.FindAudioFormat(type, &stored.wanted, true);
        return S_OK;
    });
}

HRESULT IZFormatImpl::FormatAudioGet(eZFormatType type, Z_AUD_PROPS* props, int32_t* index, BSTR* name) {
    if (!IsFormatType(type) || type == eZFT_Override) return E_INVALIDARG;
    return ComCall([&] {
        Z_AUD_PROPS slot = formats_.GetAudio(type);
        GiveText(name, AudioPropsText(&slot));
        Give(props, slot);
        if (index) *index = formats_.FindAudioFormat(type, &slot, false);
        // Sound that is switched off, with a negative channel count, is a definite choice and
        // counts as S_OK like a valid format.
        return slot.nChannels < 0 || AudioPropsIsValid(&slot) ? S_OK : S_FALSE;
    });
}

}    // namespace nolvaret
