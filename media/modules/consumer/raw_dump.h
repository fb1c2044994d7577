#pragma once

// Frames as bare bytes, one after the other. The writer logs what it can't write.

#include "media/rezav/utils/dump_file.h"

struct AVFrame;

// Y, U and V without padding, cut to the given size. Only 8-bit planar 4:2:0 is written.
void WritePicture(CFileWriter& writer, const AVFrame& frame, int width, int height);
// Interleaved sound as one block, planar sound channel by channel.
void WriteSamples(CFileWriter& writer, const AVFrame& frame);
