/*
 * Reads from compressed packets what can be told without decoding them: whether other pictures
 * need this one, how it is numbered, where decoding can begin, and whether zeros lie where data
 * should be. Units finds the units of a packet in either packing, and Bits reads fields from a
 * copy of their bytes. ReadHead gathers what H.264 tells up to the first slice. GroupCount,
 * Renewal and PictureCount keep state from packet to packet, so each object needs the packets of
 * one stream in their order.
 */
#include "family/decoder/PacketHead.h"

#include <algorithm>
#include <string>
#include <string_view>
#include <utility>

namespace nolvaret {
namespace {

constexpr std::string_view kStartCode("\0\0\1", 3);
// What a unit is, and a mark in the same byte.
constexpr int kSlice = 1, kIdrSlice = 5, kMessages = 6, kSequenceSet = 7, kPictureSet = 8, kReference = 0x60;

// Without the bytes that keep start codes out of the data.
std::string Unescape(std::string_view unit) {
    // The 3 is dropped and both zeros stay: 0 0 3 1 becomes 0 0 1. The search goes on behind the
    // 3, so these zeros can't count for another escape.
    constexpr std::string_view escape("\0\0\3", 3);
    std::string plain;
    for (size_t at; (at = unit.find(escape)) != unit.npos; unit.remove_prefix(at + 3)) plain += unit.substr(0, at + 2);
    return plain += unit;
}

// Behind the end of the data there are only ones.
class Bits {
public:
    explicit Bits(std::string data) : data_(std::move(data)) {}

    int Take(int bits) {
        int number = 0;
        // The final & 1 also removes the sign bits that come in when a negative char is shifted.
        for (; bits > 0; --bits, ++at_)
            number = number << 1 | (at_ / 8 < data_.size() ? data_[at_ / 8] >> (7 - at_ % 8) & 1 : 1);
        return number;
    }
    // A number that has as many bits behind its first 1 as zeros before it.
    int TakeNumber() {
        constexpr int kMostBits = 16;
        int bits = 0;
        while (bits < kMostBits && Take(1) == 0) ++bits;
        // The loop has already taken the first 1, which is put back as 1 << bits. For 00101 that
        // is 4, the bits 01 add 1, and less 1 the number is 4. The limit of 16 zeros keeps damaged
        // data within an int.
        return (1 << bits | Take(bits)) - 1;
    }

private:
    const std::string data_;
    size_t at_ = 0;
};

// 0 when none of the messages is a recovery point.
int ReadRefresh(std::string_view messages) {
    constexpr size_t kRecoveryPoint = 6;
    const auto readSum = [&] {
        size_t sum = 0;
        // Bytes of 255 add up until a smaller one ends the sum: 255, 10 is 265.
        for (uint8_t byte = 255; byte == 255 && !messages.empty(); messages.remove_prefix(1))
            sum += byte = static_cast<uint8_t>(messages[0]);
        return sum;
    };
    while (messages.size() > 2) {
        // The type must be read before the size, and the declaration keeps that order.
        const size_t type = readSum(), size = readSum();
        if (type == kRecoveryPoint) return Bits(std::string(messages.substr(0, size))).TakeNumber();
        messages.remove_prefix(std::min(size, messages.size()));
    }
    return 0;
}

// The values themselves aren't used, but the length of a list depends on them, and the fields
// behind it can only be found by reading through it.
void PassScaling(Bits& bits, int values) {
    for (int last = 8; values > 0 && last > 0; --values) {
        const int step = bits.TakeNumber();
        // Odd steps go up and even ones down: 1 is +1, 2 is -1, 3 is +2. From 8, a step of 16
        // leads to 0, which ends the list early.
        const int next = (last + (step % 2 ? (step + 1) / 2 : -step / 2) + 256) % 256;
        if (next == 0) return;
        last = next;
    }
}

PictureCounting ReadCounting(std::string_view sets) {
    size_t at = sets.find(kStartCode);
    while (at != sets.npos && at + 4 < sets.size() && (sets[at + 3] & 31) != kSequenceSet)
        at = sets.find(kStartCode, at + 3);
    if (at == sets.npos || at + 4 >= sets.size()) return {};
    PictureCounting counting;
    Bits bits(Unescape(sets.substr(at + 4)));
    const int profile = bits.Take(8);
    bits.Take(16);
    bits.TakeNumber();
    // These three profiles have no fields for colour and scaling. Reading them anyway would shift
    // all that follows.
    if (profile != 66 && profile != 77 && profile != 88) {    // Baseline, Main, Extended
        constexpr int kFullColour = 3;
        const int colour = bits.TakeNumber();
        counting.hasPlanes = colour == kFullColour && bits.Take(1);
        bits.TakeNumber();
        bits.TakeNumber();
        bits.Take(1);
        const int matrices = bits.Take(1) ? (colour == kFullColour ? 12 : 8) : 0;
        for (int i = 0; i < matrices; ++i)
            if (bits.Take(1)) PassScaling(bits, i < 6 ? 16 : 64);
    }
    // The stream stores the width less 4, so a stored 0 means 4 bits and numbers from 0 to 15.
    counting.bits = bits.TakeNumber() + 4;
    return counting;
}

std::string_view BytesOf(const AVPacket& packet) {
    return {reinterpret_cast<const char*>(packet.data), static_cast<size_t>(packet.size)};
}

// The units of an H.264 or HEVC packet have their length before them, or a start code: then this is 0.
size_t LengthBytes(const AVCodecParameters& codec) {
    const int toldAt = codec.codec_id == AV_CODEC_ID_H264 ? 4 : 21;
    // A codec header that begins with 1 holds the size of the length fields, less one, in two
    // bits: 3 means 4 bytes. Any other header means start codes.
    return codec.extradata_size > toldAt && codec.extradata[0] == 1 ? (codec.extradata[toldAt] & 3) + 1 : 0;
}

// Refers to the packet's bytes without a copy, so the packet must outlive it. End belongs to the
// unit that Next has found last.
class Units {
public:
    Units(const AVPacket& packet, const AVCodecParameters& codec)
        : bytes_(BytesOf(packet)), lengthBytes_(LengthBytes(codec)) {}

    // Where the next one begins; false: there is none.
    bool Next(size_t* begin) {
        // Passes over the unit whose length was read last, and clears the length so that the next
        // one is put together from 0.
        at_ += std::exchange(length_, 0);
        // Without another start code this lands behind the data, and Next returns false.
        if (lengthBytes_ == 0) at_ = std::min(bytes_.find(kStartCode, at_), bytes_.size()) + kStartCode.size();
        for (size_t i = 0; i < lengthBytes_ && at_ < bytes_.size(); ++i)
            length_ = length_ << 8 | static_cast<uint8_t>(bytes_[at_++]);
        *begin = at_;
        return at_ < bytes_.size();
    }
    // May lie beyond the data, after a damaged length or behind the last start code. As the end of
    // a substr it is cut to what is there.
    size_t End() const { return lengthBytes_ > 0 ? at_ + length_ : bytes_.find(kStartCode, at_); }

private:
    const std::string_view bytes_;
    const size_t lengthBytes_;
    size_t at_ = 0, length_ = 0;
};

}    // namespace

PacketHead ReadHead(const AVPacket& packet, const AVCodecParameters& codec) {
    PacketHead head;
    if (codec.codec_id != AV_CODEC_ID_H264) {
        // For other codecs the rest of the head keeps its defaults, so its slice and refresh tell
        // nothing about them.
        head.isReference = !IsDisposable(packet, codec);
        return head;
    }
    const std::string_view bytes = BytesOf(packet);
    Units units(packet, codec);
    for (size_t at; units.Next(&at);) {
        const int type = packet.data[at] & 31;
        head.hasSequence |= type == kSequenceSet;
        head.hasPictureSet |= type == kPictureSet;
        // This and the next are overwritten by each unit, so that in the end they describe the
        // slice at which the loop stops.
        head.isIdr = type == kIdrSlice;
        head.isReference = packet.data[at] & kReference;
        if (type >= kSlice && type <= kIdrSlice) {
            // It is at least 1 for a slice that was found, which leaves 0 to mean that there is
            // none.
            head.slice = at + 1;
            break;
        }
        if (type != kMessages) continue;
        head.refresh = std::max(head.refresh, ReadRefresh(Unescape(bytes.substr(at + 1, units.End() - at - 1))));
    }
    return head;
}

// Sixteen zeros in a row count as a hole unless a unit begins right behind them.
bool HasHole(const AVPacket& packet, const AVCodecParameters& codec) {
    constexpr std::string_view kFirstSlice("\0\0\1\1", 4);
    const bool isMpeg2 = codec.codec_id == AV_CODEC_ID_MPEG2VIDEO;
    if (!isMpeg2 && codec.codec_id != AV_CODEC_ID_H264 && codec.codec_id != AV_CODEC_ID_HEVC) return false;
    constexpr std::string_view kZeros("\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0", 16);
    const std::string_view bytes = BytesOf(packet);
    const size_t lengthBytes = LengthBytes(codec);
    // Behind filler the next unit begins, with its length or a start code.
    const auto beginsUnit = [&](size_t place) {
        // The place is the first byte that isn't 0, so after so many zeros a 1 completes a start
        // code.
        if (lengthBytes == 0) return bytes[place] == kStartCode.back();
        Units units(packet, codec);
        for (size_t at; units.Next(&at) && units.End() > at;)    // a length of 0 lies in the hole
            if (at > place) return at - lengthBytes <= place;
        return false;
    };
    // Before that come an encoder's own data, which may have them.
    const size_t slice = isMpeg2 ? bytes.find(kFirstSlice) : bytes.npos;
    size_t end = slice == bytes.npos ? 0 : slice;
    for (size_t from; (from = bytes.find(kZeros, end)) != bytes.npos;) {
        end = bytes.find_first_not_of('\0', from);
        if (end == bytes.npos) return from == 0;    // else it may be filler, as before a start code
        if (!beginsUnit(end)) return true;
    }
    return false;
}

PacketPtr MakeEmptyPacket(const AVCodecParameters& codec) {
    // The mark before a picture, of any kind.
    const std::string_view unit = codec.codec_id == AV_CODEC_ID_H264   ? "\x09\xF0"
                                  : codec.codec_id == AV_CODEC_ID_HEVC ? "\x46\x01\x50"
                                                                       : "";
    if (unit.empty()) return nullptr;
    std::string bytes(kStartCode);
    // With length fields the start code is replaced: for H.264 and 4 bytes the packet is 0 0 0 2
    // and the unit. The last byte is enough for units this short.
    if (const size_t length = LengthBytes(codec); length > 0) {
        bytes.assign(length, 0);
        bytes.back() = static_cast<char>(unit.size());
    }
    bytes += unit;
    PacketPtr packet(av_packet_alloc());
    if (!packet || av_new_packet(packet.get(), static_cast<int>(bytes.size())) < 0) return nullptr;
    std::ranges::copy(bytes, packet->data);
    return packet;
}

bool IsDisposable(const AVPacket& packet, const AVCodecParameters& codec) {
    if (codec.codec_id == AV_CODEC_ID_MPEG2VIDEO) {
        constexpr std::string_view kPicture("\0\0\1\0", 4);
        constexpr int kBidirectional = 3;
        const std::string_view bytes = BytesOf(packet);
        // The picture's 10-bit number comes first, so its kind lies in the second byte behind the
        // 4 of the code. Without a picture the place is beyond the data.
        const size_t kind = std::min(bytes.find(kPicture), bytes.size()) + 5;
        return kind < bytes.size() && (bytes[kind] >> 3 & 7) == kBidirectional;
    }
    if (codec.codec_id != AV_CODEC_ID_HEVC) return false;
    constexpr int kFirstReserved = 16, kFirstSet = 32, kLastSet = 34;
    Units units(packet, codec);
    for (size_t at; units.Next(&at);) {
        const int type = packet.data[at] >> 1 & 63;
        // The first unit of a picture decides. Below 16, even types aren't referred to by pictures
        // of their own layer: 0 is disposable, 1 isn't.
        if (type < kFirstSet) return type < kFirstReserved && type % 2 == 0;
        if (type <= kLastSet) return false;    // later pictures may need what comes with this one
    }
    return false;
}

bool BeginsSequence(const AVPacket& packet, const AVCodecParameters& codec) {
    if (codec.codec_id != AV_CODEC_ID_HEVC) return ReadHead(packet, codec).isIdr;
    constexpr int kFirstKey = 16, kOpenKey = 21, kFirstSet = 32;
    Units units(packet, codec);
    // Types 16 to 20 count. Type 21 is a key picture too, but pictures that follow it in the
    // stream may refer to ones before it.
    for (size_t at; units.Next(&at);)
        if (const int type = packet.data[at] >> 1 & 63; type < kFirstSet) return type >= kFirstKey && type < kOpenKey;
    return false;
}

int64_t GroupCount::Read(const AVPacket& packet, AVRational rate) {
    constexpr std::string_view kGroup("\0\0\1\xB8", 4), kPicture("\0\0\1\0", 4);
    const std::string_view bytes = BytesOf(packet);
    const auto bitsBehind = [&](size_t at) { return Bits(std::string(bytes.substr(at + 4, 4))); };
    // Only a group header before the picture counts. Without one, the last group's number stays
    // the base.
    const size_t picture = bytes.find(kPicture), group = bytes.substr(0, picture).find(kGroup);
    if (group != bytes.npos) {
        Bits bits = bitsBehind(group);
        // Rounded up, because the time code counts whole pictures: 30000/1001 gives 30.
        const int perSecond = (rate.num + rate.den - 1) / std::max(1, rate.den);
        const bool leavesOut = bits.Take(1);    // two numbers a minute, but not in each tenth one
        const int hours = bits.Take(5), minutes = 60 * hours + bits.Take(6);
        bits.Take(1);
        const int seconds = 60 * minutes + bits.Take(6);
        // At 30 a second, ten minutes are 18000 numbers. Two are left out in nine of these
        // minutes, so the count is 17982.
        group_ = int64_t{perSecond} * seconds + bits.Take(6) - (leavesOut ? 2 * (minutes - minutes / 10) : 0);
    }
    return picture == bytes.npos ? group_ : group_ + bitsBehind(picture).Take(10);
}

bool Renewal::IsWholeAt(const AVPacket& packet, const AVCodecParameters& codec) {
    const bool isKey = packet.flags & AV_PKT_FLAG_KEY;
    if (!isKey && toCome_ == 0) return false;
    const PacketHead head = ReadHead(packet, codec);
    // Counts down the reference pictures until the image is renewed. A key packet with a refresh
    // of 2 sets 2, the next reference picture leaves 1, others change nothing, and the second
    // reference picture makes it whole. A key packet without a refresh is whole at once.
    toCome_ = toCome_ == 0 || (isKey && head.refresh == 0) ? head.refresh : toCome_ - head.isReference;
    return toCome_ == 0;
}

std::optional<PictureNumber> PictureCount::Read(const AVPacket& packet, const AVCodecParameters& codec) {
    const PacketHead head = ReadHead(packet, codec);
    // Packets with length fields aren't counted, so the number is read only where units have start
    // codes.
    if (head.slice == 0 || LengthBytes(codec) > 0) return {};
    // A feed may go on with another film, which is counted in another way.
    if (head.hasSequence)
        counting_ = ReadCounting(BytesOf(packet));
    else if (counting_.bits == 0)
        counting_ = ReadCounting({reinterpret_cast<const char*>(codec.extradata), size_t(codec.extradata_size)});
    if (counting_.bits == 0) return {};
    constexpr size_t kMost = 32;    // bytes before the number's end
    Bits bits(Unescape(BytesOf(packet).substr(head.slice, kMost)));
    for (int i = 0; i < 3; ++i) bits.TakeNumber();    // where it begins, its kind, its picture set
    if (counting_.hasPlanes) bits.Take(2);
    const int number = bits.Take(counting_.bits);
    // The last value is the number to expect next, which goes up only after a reference picture
    // and wraps: with 4 bits, 15 is followed by 0.
    return PictureNumber{head.isIdr, number, head.isReference ? (number + 1) % (1 << counting_.bits) : number};
}

}    // namespace nolvaret
