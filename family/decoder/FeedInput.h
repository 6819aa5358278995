// Reads the tables of a live transport stream along with FFmpeg.
#pragma once
#include "family/decoder/FFmpeg.h"
#include "family/decoder/StreamTables.h"

namespace nolvaret {

class FeedInput {
public:
    // Takes over the connection of a feed that FFmpeg has opened and looked at, and which is at its beginning again.
    // The feed reads through this from now on, and has to be closed first.
    explicit FeedInput(AVFormatContext& feed);
    ~FeedInput();
    FeedInput(const FeedInput&) = delete;
    FeedInput& operator=(const FeedInput&) = delete;

    const StreamTables& Tables() const { return tables_; }

private:
    static int ReadBytes(void* self, uint8_t* buffer, int size);

    AVIOContext *connection_ = nullptr, *context_ = nullptr;
    bool closesConnection_ = false;    // which FFmpeg has opened itself
    StreamTables tables_;
};

}    // namespace nolvaret
