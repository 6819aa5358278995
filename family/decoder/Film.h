// A target that can be positioned: a file, which may still be written or be damaged, or what a server keeps.
#pragma once
#include <map>
#include <memory>
#include <optional>

#include "family/decoder/FilmFragments.h"
#include "family/decoder/MxfPackages.h"
#include "family/decoder/OpenMedia.h"

namespace nolvaret {

class Film : public OpenMedia {
public:
    Film(Reading& reading, MediaConnection connection, std::shared_ptr<const MediaInfo> info);

    void FindStart(const SeekTo& to) override;
    void SetMain(int streamIndex) override;
    FileInput* File() const override { return connection_.file.get(); }

protected:
    Result Read(AVPacket* packet, bool mayWait) override;
    void ReadPacket(Attempt& now) override;
    std::optional<Result> Judge(Attempt& now) override;
    bool IsLate(const Attempt& now);

    // What most remedies have in common: it is opened anew, and goes on before its last packets
    bool Resume();
    bool ReadIndexAgain(int64_t from = 0);
    bool Jump(int64_t time, bool toStart, int64_t byte = 0);
    bool GoBackTo(int streamIndex, int64_t time);    // in the stream's own time

private:
    bool Take(AVPacket& packet) override;
    void Note(const AVPacket& packet) override;
    void NoteArrival(int64_t byte);
    bool HasReels() const;    // parts with other streams, in a recorded transport stream
    const FilmPart* ReelAt(int64_t byte) const;
    bool FindMissedReel();
    std::shared_ptr<const MediaInfo> OwnStreams() const override;

    bool IsOverwritten(const Attempt& now);
    bool HasLostServer(const Attempt& now);
    bool CallAgain(Attempt& now);
    bool IsUnreadable(const Attempt& now);
    bool HasOtherStreams(const Attempt& now);
    bool GoOnWithThem(Attempt& now);
    bool HasFragments(const Attempt& now);
    bool ReadMoreFragments(Attempt& now);
    bool IsBehindHole(const Attempt& now);
    bool ReadHoleAgain(Attempt& now);

    bool BeginAgain();
    bool AwaitFragments();
    int64_t ResumeByte() const;

    // Positions
    bool JumpToStart();
    bool JumpTo(const MediaStream& stream, int64_t time);
    bool JumpToPackage(int64_t time);
    bool JumpIntoPart(int64_t time);
    bool JumpToKnownKey(int64_t time, int64_t most);
    bool JumpToByte(int64_t time);
    bool GoToByte(int64_t byte) {
        return OpenStreamsAt(byte) && av_seek_frame(&Media(), -1, byte, AVSEEK_FLAG_BYTE) >= 0;
    }
    bool OpenStreamsAt(int64_t byte);
    int64_t TimeFrom(int64_t byte);
    std::optional<Result> ReadToKey(int64_t time);    // nothing: it has to begin earlier

    const std::shared_ptr<const MediaInfo> whole_;    // `info_` has the streams of the part that is read
    std::vector<FilmPart> parts_;                     // those of `whole_`, and the short ones that were met since
    // Part of the film in which nothing was found. A disk may have given wrong data for a moment, or it is damage.
    struct Hole {
        int64_t from = -1, to = -1;    // bytes
        int64_t metAt = 0;             // ms
    } hole_;
    int64_t lastTime_ = kNoTime, lastByte_ = -1;    // how far it was read: when its last packet is decoded, its end
    std::optional<FilmFragments> fragments_;        // of a film that may be recorded in them
    std::optional<MxfPackages> packages_;           // of an MXF film, as long as it may lack its index

    bool lacksServer_ = false;           // so it can't go to a position
    std::optional<int64_t> startsAt_;    // the next key frame gets this time, whatever it says
    // Of a raw film, and one that may be joined: when key frames are shown and where they lie, as far as it was read in
    // a row from its start. One for each second.
    std::map<int64_t, int64_t> keyBytes_;
    bool isInRow_ = true, hasJoint_ = false;
};

}    // namespace nolvaret
