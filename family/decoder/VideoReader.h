// Decodes the pictures of one stream, in the order in which they are shown.
#pragma once
#include <deque>
#include <optional>

#include "family/decoder/DecoderThreads.h"
#include "family/decoder/JointFinder.h"
#include "family/decoder/PacketHead.h"
#include "family/decoder/PacketSource.h"
#include "family/decoder/ReaderOptions.h"
#include "family/decoder/TornPictures.h"

namespace nolvaret {

struct DecodedPicture {
    PicturePtr picture;
    int64_t time = kNoTime;     // the file's own, 100 ns
    bool isAfterGap = false;    // pictures before it were dropped on the way here
    bool isTorn = false;        // a part of it was lost, or of what it refers to
};

// On the decoding thread.
class VideoReader {
public:
    VideoReader(PacketSource& source, int streamIndex) : source_(source), streamIndex_(streamIndex) {}
    HRESULT Open(const ReaderOptions& options);    // which must stay

    // After a seek of the demuxer. Pictures before `showFrom` may be missing; with `keysOnly` all but key frames.
    void Restart(int64_t showFrom, bool keysOnly);
    void ShowFrom(int64_t time) { showFrom_ = time; }    // after all, on the way there

    // Nothing: the source has no packet just now, or none for the time up to `until`. With `waits` false also when a
    // feed has sent none for a moment.
    ReadStatus Next(DecodedPicture* next, int64_t until = kNoTime, bool waits = true);
    bool DecodesEachAlone() const { return threads_->DecodeEachAlone(); }

private:
    ReadStatus Feed(int64_t until, bool waits);
    const MediaStream& Stream() const { return info_->streams[streamIndex_]; }
    int64_t FrameDuration() const { return Stream().FrameDuration(); }    // 0 when pictures come at no even rate
    HRESULT OpenStream();
    HRESULT GoOnWithOther();
    void ForgetPictures();
    void BeginAnewAt(MediaPacket packet);
    void Send(const MediaPacket& packet);
    void SendAndKeep(MediaPacket packet);
    void SendOrGrow(MediaPacket packet);
    void ExchangeDecoder();
    bool IsPassedOver(const MediaPacket& packet);
    bool EndsKey(const MediaPacket& packet);

    PacketSource& source_;
    const int streamIndex_;
    std::shared_ptr<const MediaInfo> info_;
    const ReaderOptions* options_ = nullptr;
    std::optional<DecoderThreads> threads_;
    TornPictures torn_;
    CodecPtr codec_;
    std::deque<MediaPacket> sent_;              // since the seek or gap, while the decoder may be exchanged back there
    std::deque<MediaPacket> forNextDecoder_;    // they wait while the old one gives out its last pictures
    std::optional<MediaPacket> other_;          // of a film that goes on with another codec: it waits for the same
    std::optional<JointFinder> joints_;         // of a feed
    bool isAtJoint_ = false;                    // the old one is the next one too
    int64_t lastTime_ = kNoTime, givenUpTo_ = kNoTime;    // of the last picture: of all, and of the old decoder
    int64_t showFrom_ = kNoTime;
    bool keysOnly_ = false;
    bool tellsShown_ = false;       // the file does; AVI only tells when a picture is decoded
    int64_t firstKey_ = kNoTime;    // what H.264 shows before it can't be complete
    int64_t lastKeyDecoded_ = kNoTime;
    Renewal renewal_;    // the first whole picture counts as key frame
    // The key frame before what is passed over. The decoder would hold it until the next one, and tell the time of
    // that.
    enum class Key { None, Held, GivenOut } key_ = Key::None;
    int64_t keyTime_ = kNoTime;    // when it is shown
    int64_t gapAt_ = kEndOfTime;
    // Each frame thread gives out its picture when as many packets have followed as there are others. Of a slow feed
    // these would come seconds later: so empty ones do that.
    PacketPtr empty_;
    int toFollow_ = 0;
    bool isSilent_ = false;    // no packet has come for a while
};

// A decoder for the stream; empty when there is none.
CodecPtr OpenDecoder(const MediaStream& stream, const ReaderOptions& options, DecoderThreads::Choice threads = {},
                     TornPictures* torn = nullptr);

}    // namespace nolvaret
