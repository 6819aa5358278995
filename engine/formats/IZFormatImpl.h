// IZFormat for any object that makes frames.
#pragma once
#include <nolvaret/Interfaces.h>

#include "formats/FormatSlots.h"

namespace nolvaret {

// Carried by file objects, playlists and the reader of still pictures:
//   class CCoZFile : public ComObject<CCoZFile, IZFormatImpl, ...>
// Its frames ask Formats().ResolveOutputFormat(&input, &output).
class IZFormatImpl : public IZFormat {
public:
    HRESULT FormatVideoGetCount(eZFormatType type, int32_t* count) override;
    HRESULT FormatVideoGetByIndex(eZFormatType type, int32_t index, Z_VID_PROPS* props, BSTR* name) override;
    HRESULT FormatVideoSet(eZFormatType type, const Z_VID_PROPS* props) override;
    HRESULT FormatVideoGet(eZFormatType type, Z_VID_PROPS* props, int32_t* index, BSTR* name) override;
    HRESULT FormatAudioGetCount(eZFormatType type, int32_t* count) override;
    HRESULT FormatAudioGetByIndex(eZFormatType type, int32_t index, Z_AUD_PROPS* props, BSTR* name) override;
    HRESULT FormatAudioSet(eZFormatType type, const Z_AUD_PROPS* props) override;
    HRESULT FormatAudioGet(eZFormatType type, Z_AUD_PROPS* props, int32_t* index, BSTR* name) override;

    FormatSlots& Formats() { return formats_; }

protected:
    // A client has set a format, which is stored already; `props` is completed from the one before. No lock is held.
    // False refuses: the old format comes back.
    virtual bool OnFormatVideoSet(eZFormatType, const Z_VID_PROPS& /*props*/) { return true; }
    virtual bool OnFormatAudioSet(eZFormatType, const Z_AUD_PROPS& /*props*/) { return true; }

private:
    FormatSlots formats_;
};

}    // namespace nolvaret
