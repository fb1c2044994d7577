#pragma once

// The lines that the program writes, without their ends.

#include <optional>
#include <string>

#include "media/modules/playback/film_player.h"

// "report CODE name=value …". Blanks in names become "_"; texts stand in quotes.
std::string ReportLine(const SMsg& report);
// "MILLISECONDS MD5"
std::string PictureLine(const FrameDescriptor& picture, FilmTime time);
// "START_MS END_MS TEXT"; nothing unless the report brings a subtitle's text.
std::optional<std::string> TextLine(const SMsg& report);
