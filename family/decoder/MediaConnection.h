// A target that FFmpeg has opened, with all that this reads through.
#pragma once
#include <nolvaret/Results.h>

#include <memory>
#include <string>

#include "family/decoder/FeedInput.h"
#include "family/decoder/FileInput.h"
#include "family/decoder/Reading.h"
#include "family/decoder/RtpInput.h"
#include "family/decoder/SegmentInput.h"

namespace nolvaret {

// Else a file of this machine, which may still lead to streams.
bool IsRemote(const std::string& target);
bool NamesStreams(const std::string& target);

// On the reading thread.
struct MediaConnection {
    std::unique_ptr<FileInput> file;    // these before what reads from them
    std::unique_ptr<RtpInput> rtp;
    std::unique_ptr<FeedInput> feed;
    std::unique_ptr<SegmentInput> segments;
    MediaFilePtr media;

    // `firstSegment`: there a live playlist is to begin. `before`: the times of the same one, until now. A file that is
    // there already is read from its beginning again.
    HRESULT Open(Reading& reading, const char* firstSegment = nullptr, const SegmentTimes* before = nullptr);
    // What is in it, and how fast it comes.
    HRESULT FindStreams(Reading& reading, std::shared_ptr<MediaInfo>* info, SenderPace* pace);
    // What SegmentInput has learned stays.
    void Close();
};

// For FFmpeg, with the client's own.
AVDictionary* MakeOptions(const Reading& reading);

}    // namespace nolvaret
