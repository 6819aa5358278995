#include "family/decoder/PacketHead.h"

#include <algorithm>
#include <string>
#include <string_view>
#include <utility>

namespace nolvaret {
namespace {

constexpr std::string_view kStartCode("\0\0\1", 3);

// Without the bytes that keep start codes out of the data.
std::string Unescape(std::string_view unit) {
    constexpr std::string_view escape("\0\0\3", 3);
    std::string plain;
    for (size_t at; (at = unit.find(escape)) != unit.npos; unit.remove_prefix(at + 3)) plain += unit.substr(0, at + 2);
    return plain += unit;
}

// A number that has as many bits behind its first 1 as zeros before it.
int ReadNumber(std::string_view data) {
    constexpr int kMostBits = 16;
    size_t at = 0;
    const auto next = [&] {
        const int bit = at / 8 < data.size() ? data[at / 8] >> (7 - at % 8) & 1 : 1;
        ++at;
        return bit;
    };
    int bits = 0, number = 1;
    while (bits < kMostBits && next() == 0) ++bits;
    for (int i = 0; i < bits; ++i) number = number << 1 | next();
    return number - 1;
}

// 0 when none of the messages is a recovery point.
int ReadRefresh(std::string_view messages) {
    constexpr size_t kRecoveryPoint = 6;
    const auto readSum = [&] {
        size_t sum = 0;
        for (uint8_t byte = 255; byte == 255 && !messages.empty(); messages.remove_prefix(1))
            sum += byte = static_cast<uint8_t>(messages[0]);
        return sum;
    };
    while (messages.size() > 2) {
        const size_t type = readSum(), size = readSum();
        if (type == kRecoveryPoint) return ReadNumber(messages.substr(0, size));
        messages.remove_prefix(std::min(size, messages.size()));
    }
    return 0;
}

}    // namespace

// Its units have their length before them, or a start code.
PacketHead ReadHead(const AVPacket& packet, const AVCodecParameters& codec) {
    constexpr int kSlice = 1, kIdrSlice = 5, kMessages = 6, kSequenceSet = 7, kPictureSet = 8, kReference = 0x60;
    PacketHead head;
    if (codec.codec_id != AV_CODEC_ID_H264) return head;
    const size_t lengthBytes = codec.extradata_size > 4 && codec.extradata[0] == 1 ? (codec.extradata[4] & 3) + 1 : 0;
    const std::string_view bytes(reinterpret_cast<const char*>(packet.data), static_cast<size_t>(packet.size));
    for (size_t at = 0, length = 0; at < bytes.size(); at += std::exchange(length, 0)) {
        if (lengthBytes == 0) at = std::min(bytes.find(kStartCode, at), bytes.size()) + kStartCode.size();
        for (size_t i = 0; i < lengthBytes && at < bytes.size(); ++i) length = length << 8 | packet.data[at++];
        if (at >= bytes.size()) break;
        const int type = packet.data[at] & 31;
        head.hasSequence |= type == kSequenceSet;
        head.hasPictureSet |= type == kPictureSet;
        head.isIdr = type == kIdrSlice;
        head.isReference = packet.data[at] & kReference;
        if (type >= kSlice && type <= kIdrSlice) break;
        if (type != kMessages) continue;
        const size_t end = lengthBytes > 0 ? at + length : bytes.find(kStartCode, at);
        head.refresh = std::max(head.refresh, ReadRefresh(Unescape(bytes.substr(at + 1, end - at - 1))));
    }
    return head;
}

}    // namespace nolvaret
