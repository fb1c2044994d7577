#pragma once

// The lines that the program writes, without their ends.

#include <optional>
#include <string>

#include "player/corvaplayer/film/film.h"

// "event CODE WHAT EXTRA item …"; texts stand in quotes.
std::string EventLine(int32_t event, int32_t what, int32_t extra, const Param& items);
// "MILLISECONDS MD5"
std::string PictureLine(FrameDescriptor picture, FilmTime time);
// "START_MS END_MS TEXT"; nothing for a track's header.
std::optional<std::string> TextLine(const SubtitleData& subtitle);
