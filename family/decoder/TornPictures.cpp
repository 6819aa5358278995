#include "family/decoder/TornPictures.h"

#include <algorithm>

#include "family/FrameMarks.h"

namespace nolvaret {
namespace {

// Streams without key frames do exist. After so many pictures torn ones are better than none.
constexpr size_t kMostPictures = 300;
// Where slices differ in how their edges are smoothed, the decoder doesn't tell of so many.
constexpr int kMostUntold = 20;
constexpr int kMostWithoutPicture = 1000;    // bytes of messages; in more there was one

}    // namespace

void TornPictures::Watch(AVCodecContext& decoder) {
    if (decoder.codec_id != AV_CODEC_ID_H264) return;
    decoder.opaque = this;
    decoder.draw_horiz_band = Note;
    decoder.slice_flags = SLICE_FLAG_CODED_ORDER | SLICE_FLAG_ALLOW_FIELD;
}

void TornPictures::Send(const MediaPacket& packet, const AVCodecParameters& codec) {
    const AVPacket& coded = *packet.packet;
    const PacketHead head = ReadHead(coded, codec);
    const bool isH264 = codec.codec_id == AV_CODEC_ID_H264, hasHole = HasHole(coded, codec);
    if (isH264 && !hasHole && head.slice == 0 && coded.size < kMostWithoutPicture) return;
    Hold hold(lock_);
    if (packet.isTorn && !pictures_.empty()) pictures_.back().isTorn = true;    // the loss may have begun there
    const bool beginsInHole = hasHole && std::count(coded.data, coded.data + 4, 0) == 4;
    if (beginsInHole && !pictures_.empty()) pictures_.back().hasHole = true;    // whose end looked like filler
    bool isTold = isH264 && coded.pts != AV_NOPTS_VALUE;
    // Where a clock was set, two may have the same time. Then nobody knows which one the decoder speaks of.
    if (const auto twin = Find(coded.pts); isTold && twin != pictures_.rend()) isTold = twin->isTold = false;
    const bool isImage = renewal_.IsWholeAt(coded, codec);
    pictures_.push_back({coded.pts, coded.pos, isImage, head.isReference, packet.isTorn, isTold, hasHole});
    if (pictures_.size() > kMostPictures) pictures_.pop_front();
}

void TornPictures::Clear() {
    Hold hold(lock_);
    pictures_.clear();
    renewal_ = {};
    wasTorn_ = false;
}

std::deque<TornPictures::Picture>::reverse_iterator TornPictures::Find(int64_t shown) {
    return std::find_if(pictures_.rbegin(), pictures_.rend(), [&](auto& picture) { return picture.shown == shown; });
}

void TornPictures::Note(AVCodecContext* decoder, const AVFrame* picture, int*, int from, int structure, int rows) {
    constexpr int kWhole = 3;    // and no field, which is told with twice its rows
    auto& self = *static_cast<TornPictures*>(decoder->opaque);
    Hold hold(self.lock_);
    const auto found = self.Find(picture->pts);
    if (found == self.pictures_.rend()) return;
    Rows& decoded = structure == kWhole ? found->frame : found->fields;
    decoded.count += rows;
    decoded.ends += from + rows >= decoder->height;
}

bool TornPictures::Picture::LacksRows(int height) const {
    const auto areAll = [&](const Rows& rows, int parts) {
        return rows.ends >= parts && rows.count >= (height - kMostUntold) * parts;
    };
    return isTold && !areAll(frame, 1) && !areAll(fields, 2);
}

// It refers to pictures that were decoded since the last whole image that is shown before it. What is shown before that
// image doesn't count. Some pictures tell no time, as behind the key frames of a DVD.
bool TornPictures::IsTorn(std::deque<Picture>::reverse_iterator picture, int height) {
    if (picture == pictures_.rend()) return false;
    const auto image = std::find_if(picture, pictures_.rend(), [&](const Picture& each) {
        return each.isImage && (picture->shown == AV_NOPTS_VALUE || each.shown <= picture->shown);
    });
    const int64_t from = image == pictures_.rend() ? AV_NOPTS_VALUE : image->shown;
    const auto end = image == pictures_.rend() ? image : std::next(image);
    for (auto each = picture; each != end; ++each) {
        // A second field may come in a packet of its own, and is told with the first.
        const auto before = std::next(each);
        const bool isSecond = each->IsEmpty() && before != pictures_.rend() && before->fields.count > 0;
        const bool counts =
            each == picture || (each->isReference && (each->shown == AV_NOPTS_VALUE || each->shown >= from));
        if (counts && (each->hasHole || (!isSecond && each->LacksRows(height)))) return true;
    }
    return picture->isTorn;
}

// Where two pictures have run into one packet, the second tells no time, or that of the first. In an AVI none does.
bool TornPictures::Contain(const AVFrame& picture) {
    Hold hold(lock_);
    const int64_t byte = ByteOf(picture);
    if (picture.pts != AV_NOPTS_VALUE)
        wasTorn_ = IsTorn(Find(picture.pts), picture.height);
    else if (byte >= 0)
        wasTorn_ =
            IsTorn(std::ranges::find(pictures_.rbegin(), pictures_.rend(), byte, &Picture::byte), picture.height);
    return wasTorn_;
}

}    // namespace nolvaret
