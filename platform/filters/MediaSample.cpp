/*
 * Keeps the times, marks, length and type change that travel with a buffer, and offers them in two
 * ways: through single getters and setters, and as one AM_SAMPLE2_PROPERTIES record. Both work on
 * the same fields. Marks in flags_ say whether the stream times hold, while a change of type is
 * told by the presence of type_ itself. Reset points the sample at its memory and blanks the rest;
 * later lengths are checked against the size given there.
 */
#include "platform/filters/MediaSample.h"

#include <algorithm>
#include <cstddef>
#include <cstring>

namespace nolvaret {
namespace {

using Record = AM_SAMPLE2_PROPERTIES;

constexpr uint32_t kSettableFlags = 0x1DF;

// How long a record must be to hold a field.
constexpr size_t kWithTypeFlags = offsetof(Record, dwSampleFlags), kWithFlags = offsetof(Record, lActual),
                 kWithStop = offsetof(Record, dwStreamId), kWithType = offsetof(Record, pbBuffer);

}    // namespace

void CMediaSample::Reset(uint8_t* buffer, int32_t size) {
    buffer_ = buffer;
    size_ = size;
    length_ = 0;
    flags_ = typeFlags_ = streamId_ = 0;
    type_.reset();
    start_ = stop_ = mediaStart_ = mediaEnd_ = 0;
    hasMediaTimes_ = false;
}

HRESULT CMediaSample::SetFlag(uint32_t flag, bool on) {
    flags_ = on ? flags_ | flag : flags_ & ~flag;
    return S_OK;
}

HRESULT CMediaSample::GetPointer(uint8_t** buffer) {
    if (!buffer) return E_POINTER;
    *buffer = buffer_;
    return buffer_ ? S_OK : E_FAIL;
}

HRESULT CMediaSample::SetActualDataLength(int32_t length) {
    if (length < 0 || length > size_) return VFW_E_BUFFER_OVERFLOW;
    length_ = length;
    return S_OK;
}

// Either mark is enough for an answer. With a start of 100 and no stop, the caller gets 100 and
// 101 with VFW_S_NO_STOP_TIME, which still counts as success.
HRESULT CMediaSample::GetTime(int64_t* start, int64_t* stop) {
    if (!start || !stop) return E_INVALIDARG;
    if (!(flags_ & (AM_SAMPLE_TIMEVALID | AM_SAMPLE_STOPVALID))) return VFW_E_SAMPLE_TIME_NOT_SET;
    const bool hasStop = flags_ & AM_SAMPLE_STOPVALID;
    *start = start_;
    *stop = hasStop ? stop_ : start_ + 1;
    return hasStop ? S_OK : VFW_S_NO_STOP_TIME;
}

// A null start clears both times, whatever stop holds. Equal times pass; a stop before the start
// is refused before a field changes.
HRESULT CMediaSample::SetTime(const int64_t* start, const int64_t* stop) {
    if (!start) stop = nullptr;
    if (stop && *stop < *start) return E_INVALIDARG;
    start_ = start ? *start : 0;
    stop_ = stop ? *stop : 0;
    SetFlag(AM_SAMPLE_TIMEVALID, start);
    return SetFlag(AM_SAMPLE_STOPVALID, stop);
}

HRESULT CMediaSample::GetMediaTime(int64_t* start, int64_t* end) {
    if (!start || !end) return E_INVALIDARG;
    *start = mediaStart_;
    *end = mediaEnd_;
    return hasMediaTimes_ ? S_OK : VFW_E_MEDIA_TIME_NOT_SET;
}

HRESULT CMediaSample::SetMediaTime(const int64_t* start, const int64_t* end) {
    if (start && (!end || *end < *start)) return E_INVALIDARG;
    hasMediaTimes_ = start;
    mediaStart_ = start ? *start : 0;
    mediaEnd_ = start ? *end : 0;
    return S_OK;
}

HRESULT CMediaSample::GetMediaType(AM_MEDIA_TYPE** type) {
    if (!type) return E_POINTER;
    *type = type_ ? CreateMediaType(type_.get()) : nullptr;
    return *type ? S_OK : type_ ? E_OUTOFMEMORY : S_FALSE;
}

HRESULT CMediaSample::SetMediaType(const AM_MEDIA_TYPE* type) {
    // The copy is made before reset deletes the old type, so a caller may hand back the very type
    // that GetProperties lent.
    type_.reset(type ? CreateMediaType(type) : nullptr);
    return type && !type_ ? E_OUTOFMEMORY : S_OK;
}

AM_SAMPLE2_PROPERTIES CMediaSample::Properties() const {
    const uint32_t flags = flags_ | (type_ ? AM_SAMPLE_TYPECHANGED : 0);
    return {sizeof(Record), typeFlags_, flags, length_, start_, stop_, streamId_, type_.get(), buffer_, size_};
}

HRESULT CMediaSample::GetProperties(uint32_t size, uint8_t* properties) {
    if (size == 0) return S_OK;
    if (!properties) return E_POINTER;
    Record all = Properties();
    all.cbData = std::min(size, all.cbData);
    std::memcpy(properties, &all, all.cbData);
    return S_OK;
}

HRESULT CMediaSample::SetProperties(uint32_t size, const uint8_t* properties) {
    if (size < kWithTypeFlags) return S_OK;
    if (!properties) return E_POINTER;
    uint32_t told = 0;
    std::memcpy(&told, properties, sizeof told);
    size = std::min(size, told);
    if (size > sizeof(Record)) return E_INVALIDARG;

    // What the caller's record doesn't hold whole stays as it is.
    Record next = Properties();
    // A field is taken when its last byte lies within size. With 30 bytes, tStart at 16 to 23 is
    // read, but tStop would end at 31 and keeps its old value.
    const auto take = [&](auto& field) {
        const size_t at = reinterpret_cast<uint8_t*>(&field) - reinterpret_cast<uint8_t*>(&next);
        if (at + sizeof field <= size) std::memcpy(&field, properties + at, sizeof field);
    };
    const auto takeAll = [&](auto&... fields) { (take(fields), ...); };
    takeAll(next.dwTypeSpecificFlags, next.dwSampleFlags, next.lActual, next.tStart, next.tStop, next.dwStreamId,
            next.pMediaType, next.pbBuffer, next.cbBuffer);

    // A record that marks the time as valid but ends before tStop is refused, unless the sample
    // already has a stop time.
    const bool lacksStop = size >= kWithFlags && size < kWithStop && (next.dwSampleFlags & AM_SAMPLE_TIMEVALID) &&
                           !(flags_ & AM_SAMPLE_STOPVALID);
    // A record can't move the sample to other memory. Null, zero or the present values pass.
    const bool isOtherBuffer = (next.pbBuffer && next.pbBuffer != buffer_) || (next.cbBuffer && next.cbBuffer != size_);
    if ((next.dwSampleFlags & ~kSettableFlags) || lacksStop || isOtherBuffer) return E_INVALIDARG;
    if (next.lActual < 0 || next.lActual > size_) return E_INVALIDARG;
    // The copy may fail, so it comes after the checks and before the other fields, which an error
    // thus leaves as they were. A null type in a record of this length clears the present one.
    if (size >= kWithType)
        if (HRESULT hr = SetMediaType(next.pMediaType); FAILED(hr)) return hr;

    typeFlags_ = next.dwTypeSpecificFlags;
    // Properties derives this mark from type_. Stored here, it would outlive the type.
    flags_ = next.dwSampleFlags & ~AM_SAMPLE_TYPECHANGED;
    length_ = next.lActual;
    start_ = next.tStart;
    stop_ = next.tStop;
    streamId_ = next.dwStreamId;
    return S_OK;
}

}    // namespace nolvaret
