/*
 * Holds references to packets in a deque: Record appends, Rewind goes back to the front, and Play
 * hands them out, by reference while it records, by moving them out after the last rewind.
 */
#include "family/decoder/PacketTape.h"

#include <utility>

namespace nolvaret {

constexpr int64_t kMostBytes = 128 << 20;    // twice what a demuxer reads ahead of the streams in use

void PacketTape::Record(const AVPacket& packet) {
    if (!isRecording_) return;
    PacketPtr copy(av_packet_clone(&packet));
    bytes_ += packet.size + int64_t{sizeof packet};
    if (!copy || bytes_ > kMostBytes) return Erase();
    packets_.push_back(std::move(copy));
    next_ = packets_.size();
}

void PacketTape::Rewind(bool isLast) {
    if (!isRecording_) return;
    next_ = 0;
    isRecording_ = !isLast;
}

bool PacketTape::Play(AVPacket* packet) {
    if (next_ == packets_.size()) return false;
    if (isRecording_) return av_packet_ref(packet, packets_[next_++].get()) == 0;
    // After the last rewind next_ stays 0, so an empty deque is the end.
    av_packet_move_ref(packet, packets_.front().get());
    packets_.pop_front();
    return true;
}

}    // namespace nolvaret
