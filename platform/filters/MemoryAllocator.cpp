/*
 * Cuts one block of memory into buffers at equal distances and lends them out as samples.
 * SetProperties fixes the layout, Commit allocates it, and GetBuffer takes a sample from the free
 * stack or waits for one. The last Release of a sample blanks it and puts it back through
 * TakeBack, which wakes those who wait. Decommit stops the lending but leaves the memory to
 * samples that are still out. One lock guards the allocator's state, and a lent sample holds a
 * reference to its allocator.
 */
#include "platform/filters/MemoryAllocator.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <condition_variable>
#include <cstdlib>
#include <memory>
#include <optional>
#include <vector>

#include "platform/com/Object.h"
#include "platform/filters/MediaSample.h"
#include "platform/system/Lock.h"

namespace nolvaret {
namespace {

constexpr int64_t kLeastAlignment = 64;    // also the room behind the last buffer: vector loops run on
constexpr int64_t kMostBytes = INT32_MAX;

// For sizes from zero and units from one: 100 in units of 64 gives 163 / 64 * 64 = 128. The sums
// are in 64 bits, so two int32_t values can't overflow them.
int64_t RoundUp(int64_t size, int64_t unit) { return (size + unit - 1) / unit * unit; }

// Prefix and buffer together become a whole number of alignment units.
HRESULT Adjust(ALLOCATOR_PROPERTIES* properties) {
    // The upper bound is itself a power of two, so the rounding below still fits an int32_t.
    if (properties->cbAlign < 0 || properties->cbAlign > 1 << 30) return VFW_E_BADALIGN;
    if (properties->cBuffers < 1 || properties->cbBuffer < 1) return VFW_E_SIZENOTSET;
    if (properties->cbPrefix < 0) return E_INVALIDARG;
    // Zero becomes 1, and 48 becomes 64.
    properties->cbAlign = static_cast<int32_t>(std::bit_ceil(static_cast<uint32_t>(properties->cbAlign)));
    const int64_t prefix = properties->cbPrefix;
    // With a prefix of 16, a buffer of 1000 and an alignment of 64, 1016 is rounded up to 1024,
    // which leaves 1008 for the buffer.
    const int64_t size = RoundUp(prefix + properties->cbBuffer, properties->cbAlign) - prefix;
    if (size > INT32_MAX) return E_INVALIDARG;
    properties->cbBuffer = static_cast<int32_t>(size);
    return S_OK;
}

class CMemoryAllocatorT;

// Its last reference takes it back to the allocator.
class PooledSample final : public CMediaSample {
public:
    HRESULT QueryInterface(const GUID& id, void** object) override {
        if (!object) return E_POINTER;
        *object = Interfaces<IMediaSample, IMediaSample2>::Find(this, id);
        if (!*object) return E_NOINTERFACE;
        AddRef();
        return S_OK;
    }
    uint32_t AddRef() override { return ++references_; }
    uint32_t Release() override;

    void Place(uint8_t* buffer, int32_t size) { Reset(buffer, size); }
    void HandOut(CMemoryAllocatorT* owner);

private:
    // Zero while the sample lies in the pool; HandOut sets it to one for the caller of GetBuffer.
    std::atomic<uint32_t> references_{0};
    CMemoryAllocatorT* owner_ = nullptr;    // with a reference while the sample is out
};

class CMemoryAllocatorT final : public ComObject<CMemoryAllocatorT, IMemAllocatorCallbackTemp, IMemAllocatorEx> {
public:
    using Exposes = Interfaces<IMemAllocator, IMemAllocatorCallbackTemp, IMemAllocatorEx>;

    HRESULT SetProperties(const ALLOCATOR_PROPERTIES* request, ALLOCATOR_PROPERTIES* actual) override;
    HRESULT GetProperties(ALLOCATOR_PROPERTIES* properties) override;
    HRESULT Commit() override;
    HRESULT Decommit() override;
    HRESULT GetBuffer(IMediaSample** sample, const int64_t*, const int64_t*, uint32_t flags) override;
    HRESULT ReleaseBuffer(IMediaSample* sample) override;
    HRESULT SetNotify(IMemAllocatorNotifyCallbackTemp* callback) override;
    HRESULT GetFreeCount(int32_t* count) override;
    HRESULT SetMediaType(const AM_MEDIA_TYPE* type) override;

    void TakeBack(PooledSample* sample);

private:
    struct Free {
        void operator()(uint8_t* block) const { std::free(block); }
    };

    HRESULT Allocate() REQUIRES(lock_);
    HRESULT CheckCommitted() const REQUIRES(lock_) {
        return !properties_ ? VFW_E_BUFFER_NOTSET : isCommitted_ ? S_OK : VFW_E_NOT_COMMITTED;
    }
    // Both lists are empty before the first Commit, so the answer is then no.
    bool HasSamplesOut() const REQUIRES(lock_) { return free_.size() < samples_.size(); }

    Lock lock_;
    std::condition_variable_any changed_;    // a sample is back, or it was decommitted
    std::optional<ALLOCATOR_PROPERTIES> properties_ GUARDED_BY(lock_);
    bool isCommitted_ GUARDED_BY(lock_) = false;
    std::unique_ptr<uint8_t, Free> block_ GUARDED_BY(lock_);    // stays until the next Commit
    std::vector<PooledSample> samples_ GUARDED_BY(lock_);
    std::vector<PooledSample*> free_ GUARDED_BY(lock_);    // a stack: the last one used is still in the cache
    // Goes out with the next sample and is then cleared, so that one change of type is told once.
    CAMMediaType nextType_ GUARDED_BY(lock_);
    ComPtr<IMemAllocatorNotifyCallbackTemp> callback_ GUARDED_BY(lock_);
};

void PooledSample::HandOut(CMemoryAllocatorT* owner) {
    owner->AddRef();
    owner_ = owner;
    references_ = 1;
}

uint32_t PooledSample::Release() {
    if (const uint32_t left = --references_; left > 0) return left;
    uint8_t* buffer = nullptr;
    GetPointer(&buffer);
    // The sample must be blank before TakeBack, since another thread may get it as soon as it is
    // on the free stack.
    Reset(buffer, GetSize());
    // Attach takes over the reference from HandOut without adding one, and drops it after TakeBack
    // has returned. Nothing of this sample may be touched from then on.
    ComPtr<CMemoryAllocatorT>::Attach(owner_)->TakeBack(this);    // this sample may end with its allocator
    return 0;
}

HRESULT CMemoryAllocatorT::SetProperties(const ALLOCATOR_PROPERTIES* request, ALLOCATOR_PROPERTIES* actual) {
    if (!request || !actual) return E_POINTER;
    ALLOCATOR_PROPERTIES adjusted = *request;    // the two may be one
    *actual = {};
    Hold hold(lock_);
    if (isCommitted_) return VFW_E_ALREADY_COMMITTED;
    // Commit keeps the old block while samples are out, so new properties would no longer describe
    // its buffers.
    if (HasSamplesOut()) return VFW_E_BUFFERS_OUTSTANDING;
    if (HRESULT hr = Adjust(&adjusted); FAILED(hr)) return hr;
    properties_ = *actual = adjusted;
    return S_OK;
}

HRESULT CMemoryAllocatorT::GetProperties(ALLOCATOR_PROPERTIES* properties) {
    if (!properties) return E_POINTER;
    Hold hold(lock_);
    if (!properties_) return VFW_E_BUFFER_NOTSET;
    *properties = *properties_;
    return S_OK;
}

// Call it with no sample out, because the old samples and their block go first. Old and new block
// thus never take up memory together.
HRESULT CMemoryAllocatorT::Allocate() {
    free_.clear();
    samples_.clear();
    block_.reset();
    const int64_t count = properties_->cBuffers, prefix = properties_->cbPrefix;
    const int64_t alignment = std::max<int64_t>(properties_->cbAlign, kLeastAlignment);
    const int64_t stride = RoundUp(prefix + properties_->cbBuffer, alignment);
    // Dividing the limit avoids a product that could overflow.
    if (count > kMostBytes / (stride + int64_t{sizeof(PooledSample)})) return E_OUTOFMEMORY;
    // The size must be a multiple of the alignment, and both terms are. Four buffers of 1008 with
    // a prefix of 16 and an alignment of 64 have a stride of 1024 and take 4096 + 64 bytes; the
    // second buffer starts at 1040.
    block_.reset(static_cast<uint8_t*>(std::aligned_alloc(alignment, stride * count + alignment)));
    if (!block_) return E_OUTOFMEMORY;

    // With room for all samples from the start, the push_back in TakeBack never has to allocate.
    free_.reserve(count);
    // Built at full length, because free_ points into it: a vector that grew would move the
    // samples.
    samples_ = std::vector<PooledSample>(count);
    // Filled from the back, so the first GetBuffer gets the first buffer.
    for (int64_t i = count - 1; i >= 0; --i) {
        samples_[i].Place(block_.get() + i * stride + prefix, properties_->cbBuffer);
        free_.push_back(&samples_[i]);
    }
    return S_OK;
}

HRESULT CMemoryAllocatorT::Commit() {
    return ComCall([&] {
        Hold hold(lock_);
        if (!properties_) return E_FAIL;
        // When samples from before a Decommit are still out, their block is simply used further. A
        // second Commit in a row changes nothing.
        if (!isCommitted_ && !HasSamplesOut())
            if (HRESULT hr = Allocate(); FAILED(hr)) return hr;
        isCommitted_ = true;
        return S_OK;
    });
}

HRESULT CMemoryAllocatorT::Decommit() {
    Hold hold(lock_);
    if (!properties_) return E_FAIL;
    isCommitted_ = false;
    // Threads that wait in GetBuffer wake, leave their loop and return VFW_E_NOT_COMMITTED.
    changed_.notify_all();
    return S_OK;
}

HRESULT CMemoryAllocatorT::GetBuffer(IMediaSample** sample, const int64_t*, const int64_t*, uint32_t flags) {
    if (!sample) return E_POINTER;
    *sample = nullptr;
    Hold hold(lock_);
    // An allocator that isn't committed doesn't wait but fails in the check below. Past that check
    // the free stack has at least one sample.
    while (isCommitted_ && free_.empty()) {
        if (flags & AM_GBF_NOWAIT) return VFW_E_TIMEOUT;
        changed_.wait(hold);
    }
    if (HRESULT hr = CheckCommitted(); FAILED(hr)) return hr;
    PooledSample* taken = free_.back();
    if (nextType_.majortype != GUID_NULL) {
        // The sample is still on the stack here, so a failure loses neither the sample nor the
        // waiting type.
        if (HRESULT hr = taken->SetMediaType(&nextType_); FAILED(hr)) return hr;
        nextType_.Set(nullptr);
    }
    free_.pop_back();
    taken->HandOut(this);
    *sample = taken;
    return S_OK;
}

void CMemoryAllocatorT::TakeBack(PooledSample* sample) {
    Hold hold(lock_);
    free_.push_back(sample);
    changed_.notify_all();
    // The callback runs without the lock, so it may call the allocator again. The local reference
    // keeps it alive if SetNotify replaces it meanwhile.
    const ComPtr<IMemAllocatorNotifyCallbackTemp> callback = callback_;
    hold.unlock();
    if (callback) callback->NotifyRelease();
}

// A sample comes back by itself, with its last reference.
HRESULT CMemoryAllocatorT::ReleaseBuffer(IMediaSample* sample) {
    if (!sample) return E_POINTER;
    Hold hold(lock_);
    return isCommitted_ || HasSamplesOut() ? S_OK : E_ABORT;
}

HRESULT CMemoryAllocatorT::SetNotify(IMemAllocatorNotifyCallbackTemp* callback) {
    ComPtr<IMemAllocatorNotifyCallbackTemp> other(callback);
    Hold hold(lock_);
    // The old callback moves to a local declared before the lock, so it is released after the lock
    // is let go.
    std::swap(callback_, other);
    return S_OK;
}

HRESULT CMemoryAllocatorT::GetFreeCount(int32_t* count) {
    if (!count) return E_POINTER;
    Hold hold(lock_);
    const HRESULT hr = CheckCommitted();
    *count = SUCCEEDED(hr) ? static_cast<int32_t>(free_.size()) : 0;
    return hr;
}

HRESULT CMemoryAllocatorT::SetMediaType(const AM_MEDIA_TYPE* type) {
    Hold hold(lock_);
    return MediaTypeAssign(&nextType_, type);
}

}    // namespace

ComPtr<IMemAllocator> CreateMemoryAllocator() { return MakeObject<CMemoryAllocatorT>(); }

}    // namespace nolvaret
