/*
 * Takes one packet at a time and passes what a derived class decodes from it to an output pin. Put
 * parks a packet in `next_`; SendAll pulls it back out through Read, gets buffers from GetSample
 * and delivers with Send, all before Put returns. NewSegment only sets a flag: the first Put after
 * it takes over the new position and calls Restart. Stop may come from another thread and acts
 * through `isStopped_` and the decommitted allocator.
 */
#include "family/filters/StreamDecoder.h"

#include <algorithm>
#include <utility>

#include "family/filters/PictureDecoder.h"
#include "family/filters/SoundDecoder.h"

namespace nolvaret {

constexpr int32_t kSamples = 2;    // one that the peer may keep, and the next
constexpr int32_t kAlignment = 64;

HRESULT StreamDecoder::Create(const StreamDescription& stream, OutputPin& output,
                              std::shared_ptr<StreamDecoder>* decoder) {
    std::shared_ptr<StreamDecoder> made;
    if (stream.IsPictures())
        made = std::make_shared<PictureDecoder>(stream, output);
    else
        made = std::make_shared<SoundDecoder>(stream, output);
    if (HRESULT hr = made->Open(); FAILED(hr)) return hr;
    *decoder = std::move(made);
    return S_OK;
}

void StreamDecoder::Stop() {
    isStopped_ = true;
    // Wakes a GetBuffer that waits for a free sample; the flag alone would leave the stream's
    // thread blocked there.
    if (ComPtr<IMemAllocator> allocator = allocator_.Get()) allocator->Decommit();
}

// ---- In ----

HRESULT StreamDecoder::Put(const StreamPacket& packet) {
    if (std::exchange(isAtStart_, false)) {
        position_ = packet.position;
        reached_ = kNoTime;
        hasEnded_ = false;
        Restart(position_);
    }
    next_ = {nullptr, packet.media.time, packet.media.gap};
    if (packet.media.packet) {
        next_.packet.reset(av_packet_clone(packet.media.packet.get()));    // shares the bytes
        if (!next_.packet) return E_OUTOFMEMORY;
    }
    // May not go back. An empty stretch can report 10 s and the packet right after it only 9.5 s;
    // the maximum keeps 10 s.
    reached_ = std::max(reached_, packet.reached);
    return SendAll(reached_);
}

HRESULT StreamDecoder::Drain() {
    if (isAtStart_) return S_OK;    // what the codec holds belongs to the segment before
    hasEnded_ = true;
    return SendAll(reached_);
}

ReadStatus StreamDecoder::Read(int, MediaPacket* packet, int64_t) {
    if (!next_.packet) return hasEnded_ ? ReadStatus::End : ReadStatus::Nothing;
    *packet = std::move(next_);
    return ReadStatus::Ok;
}

// ---- Out ----

HRESULT StreamDecoder::Reserve(int32_t size) {
    if (size <= reserved_) return S_OK;
    ComPtr<IMemAllocator> allocator;
    if (HRESULT hr = output_.AgreeAllocator({kSamples, size, kAlignment, 0}, allocator); FAILED(hr)) return hr;
    allocator_ = allocator;
    // Set only after success, so a failed attempt is made again by the next call.
    reserved_ = size;
    return S_OK;
}

HRESULT StreamDecoder::GetSample(int32_t size, ComPtr<IMediaSample>* sample) {
    if (isStopped_) return VFW_E_WRONG_STATE;
    HRESULT hr = Reserve(size);
    if (SUCCEEDED(hr)) hr = allocator_.Get()->GetBuffer(sample->Put(), nullptr, nullptr, 0);
    // A stop during the wait makes GetBuffer fail. This code replaces its error, so that
    // IsCutShort doesn't take the stop for the end of the stream.
    return isStopped_ ? VFW_E_WRONG_STATE : hr;
}

HRESULT StreamDecoder::Send(IMediaSample& sample, int32_t length, int64_t start, int64_t end) {
    if (isStopped_) return VFW_E_WRONG_STATE;
    // Samples count from the start of the segment: with a start of 5 s, a picture at 7 s goes out
    // as 2 s.
    start -= position_.start;
    end -= position_.start;
    if (HRESULT hr = sample.SetActualDataLength(length); FAILED(hr)) return hr;
    sample.SetTime(&start, &end);
    sample.SetSyncPoint(true);
    return output_.Deliver(&sample);
}

void StreamDecoder::MoveSegment(int64_t start) {
    position_.start = start;
    output_.DeliverNewSegment({start, kEndOfTime});
}

}    // namespace nolvaret
