// The tables of a transport stream, which name its streams and their codecs, and where it has lost packets. FFmpeg
// keeps the codec that a stream had first, and tells only of losses in the stream that it looks at.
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
    void Read(const uint8_t* bytes, size_t size);            // all that comes, in pieces of any size
    void GoElsewhere();                                      // in a film: what they name there is told there
    int64_t SinceList() const { return read_ - listAt_; }    // bytes, from the last list of programmes on

    enum class Change { None, Gone, OtherCodec };
    Change ChangeOf(int id) const;      // since the tables named that stream first
    bool HasChanged() const;            // any of them
    bool HasOtherCodec() const;         // the same, and it is still there
    bool HasLeft(int program) const;    // the feed has other programmes now
    // The same, and in its place there is one that the feed hasn't had beside it.
    bool IsReplaced(int program, int place) const;
    // Another stream has lost packets between these bytes, or around them. Of each one the last loss counts.
    bool HasLostBeside(int id, int64_t from, int64_t to) const;

private:
    using Codecs = std::map<int, int>;    // by the streams' ids, as the tables number them

    struct Count {
        int last = -1;                         // up to 16
        int64_t at = 0;                        // the byte at which that packet begins
        int64_t lostFrom = -1, lostTo = -1;    // bytes, too
    };

    void ReadPacket(const uint8_t* packet);
    void CountPacket(const uint8_t* packet);
    void ReadSections(int id, std::vector<uint8_t>& bytes);
    void ReadPrograms(const uint8_t* section, size_t size);
    void ReadStreams(const uint8_t* section, size_t size);

    std::vector<uint8_t> packet_;      // as far as it has come
    int64_t read_ = 0, listAt_ = 0;    // bytes
    std::map<int, Count> counts_;
    std::map<int, std::vector<uint8_t>> sections_{{0, {}}};    // as far as they have come, by the ids of their packets
    std::map<int, std::map<int, int>> listed_;                 // by the list's sections: programmes, with these ids
    std::vector<int> list_;                                    // of programmes, in its order
    std::map<int, std::set<int>> beside_;                      // all that each programme was listed with
    int lists_ = 0;                                            // that have come
    std::map<int, int> namedIn_;                               // by the streams' ids: the last one of these
    std::map<int, Codecs> programs_;
    Codecs first_;    // one for each id at most
};

}    // namespace nolvaret
