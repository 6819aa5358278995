// The tables of a transport stream, which name its streams and their codecs. FFmpeg keeps the codec that a stream had
// first.
#pragma once
#include <cstddef>
#include <cstdint>
#include <map>
#include <set>
#include <vector>

namespace nolvaret {

// Streams go by their packet ids. One thread at a time.
class StreamTables {
public:
    void Read(const uint8_t* bytes, size_t size);    // all that comes, in pieces of any size

    enum class Change { None, Gone, OtherCodec };
    Change ChangeOf(int id) const;                // since the tables named that stream first
    int Versions() const { return versions_; }    // how often they have said something new

private:
    using Codecs = std::map<int, int>;    // by the streams' ids, as the tables number them

    void ReadPacket(const uint8_t* packet);
    void ReadSections(std::vector<uint8_t>& bytes);
    void ReadPrograms(const uint8_t* section, size_t size);
    void ReadStreams(const uint8_t* section, size_t size);

    std::vector<uint8_t> packet_;                     // as far as it has come
    std::set<int> tableIds_{0};                       // of the packets that carry tables
    std::map<int, std::vector<uint8_t>> sections_;    // by these ids, as far as they have come
    std::map<int, Codecs> programs_;
    Codecs first_;
    int versions_ = 0;
};

}    // namespace nolvaret
