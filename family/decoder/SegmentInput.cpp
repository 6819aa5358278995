#include "family/decoder/SegmentInput.h"

#include <algorithm>
#include <cstring>

namespace nolvaret {

SegmentInput::SegmentInput(AVFormatContext& feed) : open_(feed.io_open), close_(feed.io_close2) {
    feed.opaque = this;
    feed.io_open = Open;
    feed.io_close2 = Close;
}

bool SegmentInput::HasOtherCodec() {
    for (const auto& [connection, tables] : connections_) {
        if (connection->buf_end > connection->checksum_ptr)
            tables->Read(connection->checksum_ptr, connection->buf_end - connection->checksum_ptr);
        connection->checksum_ptr = connection->buf_end;
    }
    return std::ranges::any_of(tables_, [](const auto& playlist) { return playlist.second.HasOtherCodec(); });
}

// One connection may bring many segments, and this isn't called for each. But all that FFmpeg reads passes through the
// connection's checksum.
int SegmentInput::Open(AVFormatContext* feed, AVIOContext** place, const char* url, int flags, AVDictionary** options) {
    auto& input = *static_cast<SegmentInput*>(feed->opaque);
    const int error = input.open_(feed, place, url, flags, options);
    if (error < 0 || !feed->iformat || std::strcmp(feed->iformat->name, "hls") != 0) return error;
    AVIOContext& connection = **place;
    StreamTables* tables = input.connections_[&connection] = &input.tables_[place];
    connection.checksum = reinterpret_cast<unsigned long>(tables);
    connection.checksum_ptr = connection.buf_ptr;
    connection.update_checksum = ReadBytes;
    return error;
}

int SegmentInput::Close(AVFormatContext* feed, AVIOContext* connection) {
    auto& input = *static_cast<SegmentInput*>(feed->opaque);
    input.connections_.erase(connection);
    return input.close_(feed, connection);
}

unsigned long SegmentInput::ReadBytes(unsigned long tables, const uint8_t* bytes, unsigned size) {
    reinterpret_cast<StreamTables*>(tables)->Read(bytes, size);
    return tables;
}

}    // namespace nolvaret
