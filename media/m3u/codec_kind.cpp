/*
 * Looks up the first four characters of a codec in a fixed table for the kind, so that
 * "avc1.64001f" is compared as "avc1".
 */
#include "media/m3u/codec_kind.h"

#include <algorithm>
#include <span>

namespace {
constexpr size_t kCodeLength = 4;

// Each entry fills all four characters, with a space at the end where the name is shorter. The
// comparison is exact, capitals included.
constexpr std::string_view kAudioCodes[] = {
    "QDM2", "QDMC", "Qclp", "ac-3", "agsm", "alac", "alaw", "dra1", "dtsc", "dtse", "dtsh", "dtsl",
    "dvi ", "ec-3", "enca", "fl32", "fl64", "g719", "g726", "ima4", "in24", "in32", "lpcm", "m4ae",
    "mlpa", "mp4a", "raw ", "samr", "sawb", "sawp", "sevc", "sqcp", "ssmv", "twos", "ulaw", "vdva"};

constexpr std::string_view kVideoCodes[] = {
    "CFHD", "DV10", "DVOO", "DVOR", "DVTV", "DVVT", "HD10", "M105", "PNTG", "SVQ1", "SVQ3", "Shr0",
    "Shr1", "Shr2", "Shr3", "Shr4", "WRLE", "avc1", "avc2", "avcp", "civd", "drac", "dvh5", "dvh6",
    "dvhp", "encv", "flic", "gif ", "h261", "h263", "jpeg", "mjp2", "mjpa", "mjpb", "mp4v", "mvc1",
    "mvc2", "png ", "resv", "rle ", "rpza", "s263", "svc1", "tga ", "tiff", "vc-1"};

std::span<const std::string_view> codesOf(std::string_view kind) {
  if (kind == "audio") return kAudioCodes;
  if (kind == "video") return kVideoCodes;
  // A kind without a table gets an empty span, in which codecIsType() finds nothing and answers
  // false.
  return {};
}
}  // namespace

bool codecIsType(std::string_view codec, std::string_view kind) {
  return std::ranges::count(codesOf(kind), codec.substr(0, kCodeLength)) > 0;
}
