/*
 * Cuts a transport stream into packets, watches their numbers for losses and puts together the
 * sections that name programmes and streams. Each whole packet is counted first and then searched
 * for tables. The list in packet id 0 decides which other ids are gathered, so a programme's
 * streams are known only once that list has come. What was named first is kept for good, and the
 * questions at the end compare it with what is named now.
 */
#include "family/decoder/StreamTables.h"

#include <algorithm>
#include <iterator>
#include <utility>

extern "C" {
#include <libavutil/crc.h>
}

namespace nolvaret {
namespace {

constexpr size_t kPacketBytes = 188;
constexpr uint8_t kSync = 0x47, kStuffing = 0xFF;
constexpr int kEmpty = 0x1FFF;    // packets that only fill the line, and aren't counted
constexpr uint8_t kProgramTable = 0, kStreamTable = 2;
// Two encoders that send to one address for a while name their streams in turn: one has gone after so many lists.
constexpr int kListsToBelieve = 4;
constexpr size_t kHead = 3, kNumbers = 8, kChecksum = 4;    // bytes of a section

int IdAt(const uint8_t* bytes) { return (bytes[0] & 0x1F) << 8 | bytes[1]; }
size_t LengthAt(const uint8_t* bytes) { return size_t(bytes[0] & 0x0F) << 8 | bytes[1]; }
bool IsValidNow(const uint8_t* section) { return section[5] & 1; }    // and not only announced

}    // namespace

// A packet may be split over calls: pieces of 100 and 276 bytes leave 100 waiting, then 88
// complete that packet and the other 188 make a second one.
void StreamTables::Read(const uint8_t* bytes, size_t size) {
    for (const uint8_t* end = bytes + size; bytes < end;) {
        const uint8_t* const begin = packet_.empty() ? std::find(bytes, end, kSync) : bytes;
        const size_t part = std::min<size_t>(end - begin, kPacketBytes - packet_.size());
        packet_.insert(packet_.end(), begin, begin + part);
        // Skipped bytes count too. So read_ is the place just behind what was taken, and a
        // complete packet begins 188 bytes before it.
        read_ += begin + part - bytes;
        bytes = begin + part;
        if (packet_.size() < kPacketBytes) return;
        CountPacket(packet_.data());
        ReadPacket(packet_.data());
        packet_.clear();
    }
}

// The ids stay, so tables at the new place can be gathered at once. With no programmes known,
// HasLeft says no until a stream table comes. What was named first stays, too.
void StreamTables::GoElsewhere() {
    packet_.clear();
    for (auto& [id, section] : sections_) section.clear();
    programs_.clear();
}

void StreamTables::CountPacket(const uint8_t* packet) {
    const bool hasField = packet[3] & 0x20, hasContent = packet[3] & 0x10;
    const bool beginsAnew = hasField && packet[4] > 0 && (packet[5] & 0x80);
    if (!hasContent || IdAt(packet + 1) == kEmpty) return;
    Count& count = counts_[IdAt(packet + 1)];
    const int64_t at = read_ - int64_t{kPacketBytes};
    const int number = packet[3] & 0x0F, before = std::exchange(count.last, number);
    const int64_t from = std::exchange(count.at, at);
    // A packet may be sent twice.
    if (before < 0 || beginsAnew || number == before || number == (before + 1) % 16) return;
    // With 3 before and 5 now, the loss lies between the beginnings of those two packets. 15
    // before and 0 now is no loss.
    count.lostFrom = from;
    count.lostTo = at;
}

// Two ranges overlap if each begins before the other ends: a loss from 376 to 940 touches 900 to
// 1200. A stream without losses keeps -1 and matches no range from 0 on.
bool StreamTables::HasLostBeside(int id, int64_t from, int64_t to) const {
    return std::ranges::any_of(counts_, [&](const auto& stream) {
        const Count& count = stream.second;
        return stream.first != id && count.lostFrom < to && count.lostTo > from;
    });
}

void StreamTables::ReadPacket(const uint8_t* packet) {
    const int id = IdAt(packet + 1);
    if (id == 0) listAt_ = read_ - int64_t{kPacketBytes};
    const bool beginsSection = packet[1] & 0x40, hasField = packet[3] & 0x20, hasContent = packet[3] & 0x10;
    size_t at = 4 + (hasField ? 1 + packet[4] : 0);
    const auto found = sections_.find(id);
    if (!hasContent || found == sections_.end() || at >= kPacketBytes) return;
    std::vector<uint8_t>& section = found->second;
    // The first byte of content tells how many bytes still belong to the section before. With 10
    // in byte 4, bytes 5 to 14 end the old section and a new one begins at 15.
    if (beginsSection) {
        const size_t rest = at + 1;    // of the section before
        at = std::min(rest + packet[at], kPacketBytes);
        if (!section.empty()) std::copy(packet + rest, packet + at, std::back_inserter(section));
        ReadSections(id, section);
        section.clear();
    } else if (section.empty()) {
        return;
    }
    std::copy(packet + at, packet + kPacketBytes, std::back_inserter(section));
    ReadSections(id, section);
}

void StreamTables::ReadSections(int id, std::vector<uint8_t>& bytes) {
    while (bytes.size() >= kHead) {
        if (bytes[0] == kStuffing) return bytes.clear();
        // The length counts what follows the first three bytes, so 13 means 16 in all. An
        // incomplete section waits for the next packet.
        const size_t size = kHead + LengthAt(&bytes[1]);
        if (bytes.size() < size) return;
        // What was damaged on the way says nothing.
        const bool isWhole = av_crc(av_crc_get_table(AV_CRC_32_IEEE), ~0u, bytes.data(), size) == 0;
        if (isWhole && size > kNumbers && IsValidNow(bytes.data())) {
            if (bytes[0] == kProgramTable && id == 0) ReadPrograms(bytes.data(), size);
            if (bytes[0] == kStreamTable) ReadStreams(bytes.data(), size);
        }
        bytes.erase(bytes.begin(), bytes.begin() + std::ptrdiff_t(size));
    }
}

// Once its list is complete the feed has no other programmes. What it says of those is forgotten.
void StreamTables::ReadPrograms(const uint8_t* section, size_t size) {
    const int number = section[6], last = section[7];
    std::map<int, int> programs;
    if (number == 0) list_.clear();
    for (size_t at = 8; at + 4 + kChecksum <= size; at += 4)
        if (const int program = section[at] << 8 | section[at + 1]) {
            programs[program] = IdAt(section + at + 2);
            list_.push_back(program);
        }
    // Repeated lists count as well, since ChangeOf measures by them. So this has to stand before
    // the early return.
    if (number == last) ++lists_;
    for (int program : list_) beside_[program].insert(list_.begin(), list_.end());
    if (listed_.contains(number) && listed_[number] == programs) return;
    listed_[number] = std::move(programs);
    std::erase_if(listed_, [&](const auto& part) { return part.first > last; });
    for (const auto& [program, id] : listed_[number]) sections_.try_emplace(id);
    // Parts are numbered from 0, so a last number of 1 needs two of them.
    if (std::ssize(listed_) <= last) return;

    const auto isListed = [&](const auto& matches) {
        return std::ranges::any_of(listed_,
                                   [&](const auto& part) { return std::ranges::any_of(part.second, matches); });
    };
    // Id 0 carries the list itself and must stay, else no later list would be read.
    std::erase_if(sections_, [&](const auto& kept) {
        return kept.first != 0 && !isListed([&](const auto& entry) { return entry.second == kept.first; });
    });
    std::erase_if(programs_, [&](const auto& known) {
        return !isListed([&](const auto& entry) { return entry.first == known.first; });
    });
}

void StreamTables::ReadStreams(const uint8_t* section, size_t size) {
    constexpr size_t kFixed = 12, kEntry = 5;
    if (size < kFixed + kChecksum) return;
    const int program = section[3] << 8 | section[4];
    const bool isListed = std::ranges::any_of(listed_, [&](const auto& part) { return part.second.contains(program); });
    // Without this, a late table could bring back a programme that the list has dropped.
    if (!isListed) return;
    Codecs codecs;
    for (size_t at = kFixed + LengthAt(section + 10); at + kEntry + kChecksum <= size;) {
        codecs[IdAt(section + at + 1)] = section[at];
        at += kEntry + LengthAt(section + at + 3);
    }
    first_.insert(codecs.begin(), codecs.end());    // those that were known stay
    for (const auto& [id, codec] : codecs) namedIn_[id] = lists_;
    programs_[program] = std::move(codecs);
}

bool StreamTables::HasChanged() const {
    return std::ranges::any_of(first_, [&](const auto& stream) { return ChangeOf(stream.first) != Change::None; });
}

bool StreamTables::HasOtherCodec() const {
    return std::ranges::any_of(first_, [&](const auto& known) { return ChangeOf(known.first) == Change::OtherCodec; });
}

bool StreamTables::HasLeft(int program) const { return !programs_.empty() && !programs_.contains(program); }

bool StreamTables::IsReplaced(int program, int place) const {
    if (!HasLeft(program) || list_.empty()) return false;
    const int next = list_[std::clamp(place, 0, static_cast<int>(list_.size()) - 1)];
    const auto known = beside_.find(program);
    // A programme that once stood in a list with the old one was there beside it and replaces
    // nothing.
    return known == beside_.end() || !known->second.contains(next);
}

StreamTables::Change StreamTables::ChangeOf(int id) const {
    const auto first = first_.find(id);
    if (first == first_.end()) return Change::None;
    for (const auto& [program, codecs] : programs_)
        if (const auto now = codecs.find(id); now != codecs.end())
            return now->second == first->second ? Change::None : Change::OtherCodec;
    // Last named when 10 lists had come, a stream counts as there at 13 and as gone at 14. The
    // lookup can't fail, since ReadStreams fills both maps for the same ids.
    return lists_ - namedIn_.at(id) < kListsToBelieve ? Change::None : Change::Gone;
}

}    // namespace nolvaret
