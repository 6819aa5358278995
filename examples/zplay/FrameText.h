// A frame in one line.
#pragma once
#include <nolvaret/Frames.h>

#include <string>

// start=SECONDS stop=SECONDS flags=0x.. video=1920x1080/UYVY/25 audio=2/48000/16/1920 crc=XXXXXXXX
std::string DescribeFrame(IZFFrame* frame);
