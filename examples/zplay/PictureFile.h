#pragma once
#include <nolvaret/Frames.h>

#include <string>

// Writes the frame's picture as a PNG file. Throws std::runtime_error.
void WritePicture(IZFFrame* frame, const std::string& path);
