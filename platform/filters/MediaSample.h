// What every sample carries beside its bytes: times, marks and a change of type.
#pragma once
#include <memory>

#include "platform/filters/FilterInterfaces.h"

namespace nolvaret {

// All but IUnknown, which tells where the sample goes after its last use. One thread at a time.
class CMediaSample : public IMediaSample2 {
public:
    HRESULT GetPointer(uint8_t** buffer) override;
    int32_t GetSize() override { return size_; }
    HRESULT GetTime(int64_t* start, int64_t* stop) override;
    HRESULT SetTime(const int64_t* start, const int64_t* stop) override;
    HRESULT IsSyncPoint() override { return TestFlag(AM_SAMPLE_SPLICEPOINT); }
    HRESULT SetSyncPoint(int32_t on) override { return SetFlag(AM_SAMPLE_SPLICEPOINT, on); }
    HRESULT IsPreroll() override { return TestFlag(AM_SAMPLE_PREROLL); }
    HRESULT SetPreroll(int32_t on) override { return SetFlag(AM_SAMPLE_PREROLL, on); }
    int32_t GetActualDataLength() override { return length_; }
    HRESULT SetActualDataLength(int32_t length) override;
    HRESULT GetMediaType(AM_MEDIA_TYPE** type) override;
    HRESULT SetMediaType(const AM_MEDIA_TYPE* type) override;
    HRESULT IsDiscontinuity() override { return TestFlag(AM_SAMPLE_DATADISCONTINUITY); }
    HRESULT SetDiscontinuity(int32_t on) override { return SetFlag(AM_SAMPLE_DATADISCONTINUITY, on); }
    HRESULT GetMediaTime(int64_t* start, int64_t* end) override;
    HRESULT SetMediaTime(const int64_t* start, const int64_t* end) override;

    // The first `size` bytes of an AM_SAMPLE2_PROPERTIES. The type in it is lent.
    HRESULT GetProperties(uint32_t size, uint8_t* properties) override;
    HRESULT SetProperties(uint32_t size, const uint8_t* properties) override;

protected:
    CMediaSample() = default;
    ~CMediaSample() = default;

    // A new sample over that memory, which must stay while the sample is in use.
    void Reset(uint8_t* buffer, int32_t size);

private:
    struct DeleteType {
        void operator()(AM_MEDIA_TYPE* type) const { DeleteMediaType(type); }
    };

    HRESULT TestFlag(uint32_t flag) const { return flags_ & flag ? S_OK : S_FALSE; }
    HRESULT SetFlag(uint32_t flag, bool on);
    AM_SAMPLE2_PROPERTIES Properties() const;

    uint8_t* buffer_ = nullptr;
    int32_t size_ = 0, length_ = 0;
    uint32_t flags_ = 0, typeFlags_ = 0, streamId_ = 0;
    std::unique_ptr<AM_MEDIA_TYPE, DeleteType> type_;
    int64_t start_ = 0, stop_ = 0;
    int64_t mediaStart_ = 0, mediaEnd_ = 0;
    bool hasMediaTimes_ = false;
};

}    // namespace nolvaret
