/*
 * Walks through a file from key to key and notes the byte at which each package begins, which is
 * wherever the first content key comes again. Find goes on where its last call stopped, so one
 * object must be given the same file each time. Begin and Correct then shift packet times, so that
 * each stream starts at the time at which reading was begun.
 */
#include "family/decoder/MxfPackages.h"

#include <algorithm>
#include <string_view>

namespace nolvaret {
namespace {

using namespace std::string_view_literals;

constexpr size_t kKeyBytes = 16;
constexpr size_t kHeadBytes = kKeyBytes + 9;    // with the longest length

// A picture, a sound, or what is told about them.
bool IsContent(std::string_view key) { return key.substr(8, 4) == "\x0d\x01\x03\x01"sv; }

// Of what follows the key, and of itself. 0: it isn't there.
int64_t ReadLength(std::string_view bytes) {
    if (bytes.empty()) return 0;
    const auto first = static_cast<uint8_t>(bytes[0]);
    if (first < 0x80) return 1 + first;
    const size_t count = first & 0x7f;
    // The low bits of the first byte count the length bytes behind it: 83 00 01 00 (hex) gives 3
    // bytes, a length of 256, and 1 + 3 + 256 = 260.
    if (count > 8 || bytes.size() <= count) return 0;
    uint64_t length = 0;
    for (char byte : bytes.substr(1, count)) length = length << 8 | static_cast<uint8_t>(byte);
    return length < uint64_t{1} << 62 ? static_cast<int64_t>(1 + count + length) : 0;
}

}    // namespace

std::optional<MxfPackages::Package> MxfPackages::Find(FileInput& file, int64_t number) {
    std::string head;
    // Two beginnings are needed even for number 0: only a key that comes again shows that packages
    // follow each other.
    while (std::ssize(begins_) <= std::max<int64_t>(number, 1)) {
        head.resize(kHeadBytes);
        head.resize(std::max(0, file.ReadAt(readTo_, head.data(), kHeadBytes)));
        // At the end of what is written so far readTo_ stays, and a later call tries the same
        // place again.
        if (!head.starts_with("\x06\x0e\x2b\x34"sv) || head.size() <= kKeyBytes) break;
        const std::string_view key = std::string_view(head).substr(0, kKeyBytes);
        const int64_t length = ReadLength(std::string_view(head).substr(kKeyBytes));
        if (length == 0) break;
        if (firstKey_.empty() && IsContent(key)) firstKey_ = key;
        if (key == firstKey_) begins_.push_back(readTo_);
        readTo_ += static_cast<int64_t>(kKeyBytes) + length;
    }
    if (begins_.size() < 2) return {};
    number = std::clamp<int64_t>(number, 0, std::ssize(begins_) - 1);
    return Package{number, begins_[number]};
}

void MxfPackages::Begin(int64_t time) {
    time_ = time;
    lines_.clear();
}

void MxfPackages::Correct(AVPacket& packet, const AVStream& stream) {
    if (!time_) return;
    const bool isTold = packet.dts != AV_NOPTS_VALUE;
    const auto [at, isFirst] = lines_.try_emplace(stream.index);
    Line& line = at->second;
    if (isFirst) line.next = ToStreamTime(*time_, stream.time_base);
    // If reading begins at 5000 in stream time and the first packet tells 1200, then 3800 is added
    // to this and all later ones.
    if (isFirst && isTold) line.correction = line.next - packet.dts;
    packet.dts = isTold ? packet.dts + line.correction : line.next;
    if (packet.pts != AV_NOPTS_VALUE) packet.pts += line.correction;
    line.next = packet.dts + packet.duration;
}

}    // namespace nolvaret
