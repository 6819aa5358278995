#include "family/decoder/FeedInput.h"

#include <algorithm>
#include <new>
#include <utility>

namespace nolvaret {
namespace {

constexpr int kFeedBuffer = 32 * 1024;
constexpr int kMostBytesAtOnce = 7 * 188;    // so the tables are hardly ahead of what FFmpeg has taken

}    // namespace

FeedInput::FeedInput(AVFormatContext& feed) {
    auto* buffer = static_cast<uint8_t*>(av_malloc(kFeedBuffer));
    if (buffer) context_ = avio_alloc_context(buffer, kFeedBuffer, 0, this, ReadBytes, nullptr, nullptr);
    if (!context_) {
        av_free(buffer);
        throw std::bad_alloc();
    }
    connection_ = std::exchange(feed.pb, context_);
    closesConnection_ = !(feed.flags & AVFMT_FLAG_CUSTOM_IO);
    feed.flags |= AVFMT_FLAG_CUSTOM_IO;    // FFmpeg closes neither
}

FeedInput::~FeedInput() {
    av_freep(&context_->buffer);    // FFmpeg may have replaced the one that we gave
    avio_context_free(&context_);
    if (closesConnection_) avio_closep(&connection_);
}

int FeedInput::ReadBytes(void* self, uint8_t* buffer, int size) {
    auto& input = *static_cast<FeedInput*>(self);
    const int got = avio_read_partial(input.connection_, buffer, std::min(size, kMostBytesAtOnce));
    if (got > 0) input.tables_.Read(buffer, got);
    return got == 0 ? AVERROR_EOF : got;
}

}    // namespace nolvaret
