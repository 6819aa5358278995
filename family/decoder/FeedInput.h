// The connection to a live feed as FFmpeg reads it. Its tables are read along.
#pragma once
#include <string>

#include "family/decoder/FFmpeg.h"
#include "family/decoder/StreamTables.h"

namespace nolvaret {

class FeedInput {
public:
    FeedInput() = default;
    ~FeedInput();
    FeedInput(const FeedInput&) = delete;
    FeedInput& operator=(const FeedInput&) = delete;

    // Takes the options that are for the connection. Below 0: FFmpeg's error.
    int Open(const std::string& url, const AVIOInterruptCB& cancelled, AVDictionary** options);
    AVIOContext* Context() { return context_; }
    const StreamTables& Tables() const { return tables_; }

private:
    static int ReadBytes(void* self, uint8_t* buffer, int size);

    AVIOContext *connection_ = nullptr, *context_ = nullptr;
    StreamTables tables_;
};

}    // namespace nolvaret
