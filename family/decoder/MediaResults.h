// What opening and reading media answers.
#pragma once
#include <nolvaret/Results.h>

#include <cerrno>

#include "family/decoder/FFmpeg.h"

namespace nolvaret {

inline constexpr HRESULT MEDIA_E_WRONG_STATE = HRESULT(0x80040227);     // it is open, or isn't
inline constexpr HRESULT MEDIA_E_NOT_PLAYABLE = HRESULT(0x80070570);    // no pictures or sound that we can read

inline HRESULT ToResult(int error) {
    switch (error) {
        case AVERROR(ENOENT):
            return Z_E_NO_ENTRY;
        case AVERROR(EACCES):
        case AVERROR(EPERM):
            return E_ACCESSDENIED;
        case AVERROR(ENOMEM):
            return E_OUTOFMEMORY;
        case AVERROR(EADDRINUSE):
            return Z_E_BUSY;
        case AVERROR(ETIMEDOUT):
            return Z_E_TIMEOUT;
        case AVERROR_EXIT:
            return E_ABORT;
        case AVERROR_INVALIDDATA:
        case AVERROR_EOF:
            return MEDIA_E_NOT_PLAYABLE;
        default:
            return E_FAIL;
    }
}

}    // namespace nolvaret
