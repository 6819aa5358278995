// A target that is open, on the thread that reads it: a film (Film.h) or a feed (Feed.h).
#pragma once
#include <optional>
#include <vector>

#include "family/decoder/ClockRepair.h"
#include "family/decoder/LateStreams.h"
#include "family/decoder/MediaConnection.h"

namespace nolvaret {

// Where reading is to go on. All times are the file's own, in 100 ns.
struct SeekTo {
    int64_t time, lead;    // no time: at the next key frame
    int64_t byte = 0;      // a film that tells no times begins with its next key frame from there on
    // Of a feed: back to its first key frame, for the last time or not; without a kept beginning, on to its next one.
    enum class Beginning { Keep, Release };
    std::optional<Beginning> rewind = {};
};

class OpenMedia {
public:
    virtual ~OpenMedia() = default;

    void ReadOn();    // one packet more
    virtual void FindStart(const SeekTo& to) = 0;
    virtual void SetMain(int streamIndex);    // another one makes the time line

    virtual FileInput* File() const { return nullptr; }    // which stays
    virtual void KeepBeginning() {}

    // ---- For another connection ----
    void HangUp() { connection_.Close(); }
    // As one that has lost a live playlist there. It names some old segments again.
    void GoOnBehind(const OpenMedia& before);
    HRESULT Open(MediaConnection* next) const;    // from there on, where it brings segments

protected:
    // How a read ends. All but the first two are the end of the target, for now.
    enum class Result { Packet, Interrupted, End, Changed, Broken, Silent };

    OpenMedia(Reading& reading, MediaConnection connection, std::shared_ptr<const MediaInfo> info);

    // What a read has come to.
    struct Attempt {
        AVPacket* packet;
        bool mayWait;                 // for what a film may still bring
        int error = 0, errors = 0;    // of FFmpeg, and how many in a row
        bool hasCalledAgain = false;
        int64_t askedSince = 0;    // ms: for a playlist that is missing
    };
    // What may have happened to it, what is done about that, and how the read ends where it doesn't help. Without an
    // end what follows in the table counts.
    template <class Media>
    struct Fault {
        bool (Media::*hasCome)(const Attempt&);
        bool (Media::*mend)(Attempt&);
        std::optional<Result> end;
    };
    // Nothing: it is to be tried again.
    template <class Media, size_t kCount>
    static std::optional<Result> FindFault(Media& media, const Fault<Media> (&faults)[kCount], Attempt& now) {
        for (const Fault<Media>& fault : faults) {
            if (!(media.*fault.hasCome)(now)) continue;
            if (fault.mend && (media.*fault.mend)(now)) return std::nullopt;
            if (fault.end) return fault.end;
        }
        return now.error < 0 ? std::nullopt : std::optional(Result::Packet);
    }

    // The next packet of a stream that MediaInfo lists.
    virtual Result Read(AVPacket* packet, bool mayWait);
    virtual void ReadPacket(Attempt& now);
    virtual std::optional<Result> Judge(Attempt& now) = 0;    // by its table of faults
    virtual bool Take(AVPacket& packet) = 0;                  // mends its times; false: it isn't to be played
    virtual void Note(const AVPacket&) {}                     // the main stream's, before it goes to the decoders
    virtual std::shared_ptr<const MediaInfo> OwnStreams() const { return nullptr; }    // see MediaPacket
    bool Put(PacketPtr packet);             // false: there is something else to do
    Result FindKey(bool mayWait = true);    // reads on to the next one
    void Finish(Result search);
    void End(Result result);

    bool HasEnded(const Attempt& now);
    bool IsAtJoint(const Attempt& now);    // of two stretches
    bool OpenNextStretch(Attempt& now);
    double LongestRead() const;    // ms
    void RestBeforeAsking();
    AVFormatContext& Media() { return *connection_.media; }
    const MediaStream& MainStream() const { return info_->streams[main_]; }
    bool IsHls() const;
    // FFmpeg gives some again when it has read a live DASH list anew.
    bool RepeatsSegments() const { return info_->bringsSegments && !IsHls(); }
    void LeaveOutVariants();
    void ReadInfoAgain(int lateStream);

    // How far a stream was read, so that a new connection goes on there. Times are the stream's own.
    struct Place {
        // When packets are decoded: the last that came, and up to when they had come before
        int64_t read = kNoTime, known = kNoTime;
        int64_t before = kNoTime;    // of the one before the last
        int64_t readAt = -1;         // the byte at which the last one began
        int64_t at = -1;             // the same of what comes again
        bool lacksOrder = false;     // its packets don't tell when they are shown
    };
    bool CameBefore(const AVPacket& packet);

    Reading& reading_;
    MediaConnection connection_;
    std::shared_ptr<const MediaInfo> info_;    // the latest
    ClockRepair clock_;
    LateStreams lateStreams_;
    std::vector<Place> places_;
    int main_ = -1;
    Result last_ = Result::Packet;    // how reading has ended
};

}    // namespace nolvaret
