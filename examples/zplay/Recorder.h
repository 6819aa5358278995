// Writes frames into a Matroska file, uncompressed: 4:2:2 pictures and PCM sound.
#pragma once
#include <nolvaret/Frames.h>

#include <string>

#include "FFmpeg.h"

// Everything throws std::runtime_error. The first frame decides the format of the whole file.
class Recorder {
public:
    explicit Recorder(const std::string& path);
    ~Recorder();

    void Write(IZFFrame* frame);
    void Close();

private:
    void Start(const Z_AV_PROPS& format);
    void AddVideo(const Z_VID_PROPS& format);
    void AddAudio(const Z_AUD_PROPS& format);
    void WritePacket(AVStream* stream, uint8_t* data, int size);

    const std::string path_;
    AVFormatContext* file_ = nullptr;
    AVStream *video_ = nullptr, *audio_ = nullptr;
    Z_AV_PROPS format_{};
    int64_t time_ = 0;    // 100 ns; frames follow each other without gaps, whatever their own times are
};
