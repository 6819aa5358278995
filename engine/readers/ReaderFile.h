// IZFile as the readers answer it: what their file objects see to themselves is left out.
#pragma once
#include <nolvaret/Interfaces.h>

#include <string>

#include "platform/system/Lock.h"

namespace nolvaret {

// Base for readers: it stores the target name and gives fixed answers to the other calls defined
// here. Those that answer E_NOTIMPL leave their out parameters untouched, so a caller must check
// the result before it uses them. A reader overrides what it can really do.
class ReaderFile : public IZFile {
public:
    HRESULT FileNameSet(const char16_t* path, const char16_t* params) override;
    HRESULT FileNameGet(BSTR* path) override;
    // Start and stop succeed without doing anything, while pause is refused.
    HRESULT FilePlayStart() override { return S_OK; }
    HRESULT FilePlayPause(double) override { return E_NOTIMPL; }
    HRESULT FilePlayStop(double) override { return S_OK; }
    HRESULT FileStateGet(eZState*, double*) override { return E_NOTIMPL; }
    HRESULT FilePosGet(double*) override { return E_NOTIMPL; }
    HRESULT FileInOutSet(double, double) override { return E_NOTIMPL; }
    HRESULT FileRateSet(double) override { return E_NOTIMPL; }
    HRESULT FileRateGet(double*) override { return E_NOTIMPL; }
    HRESULT FilePosSetTC(const Z_TIMECODE*) override { return E_NOTIMPL; }
    HRESULT FilePosGetTC(Z_TIMECODE*) override { return E_NOTIMPL; }
    HRESULT FileInOutSetTC(const Z_TIMECODE*, const Z_TIMECODE*) override { return E_NOTIMPL; }
    HRESULT FileInOutGetTC(Z_TIMECODE*, Z_TIMECODE*, int32_t*) override { return E_NOTIMPL; }
    HRESULT FileFrameGetByTC(const Z_TIMECODE*, IZFrame**) override { return E_NOTIMPL; }

protected:
    // Returns a copy, which stays valid when another thread sets a new name meanwhile.
    std::string FileTarget();

private:
    Lock lock_;
    std::string target_ GUARDED_BY(lock_);
};

}    // namespace nolvaret
