#include "daemon/merge/flv_metadata.h"

#include <algorithm>
#include <array>
#include <bit>
#include <variant>

#include "daemon/merge/big_endian.h"

namespace mxget {
namespace {

enum amf_marker : uint8_t {
  kNumber = 0x00,
  kBoolean = 0x01,
  kString = 0x02,
  kObject = 0x03,
  kEcmaArray = 0x08,
  kObjectEnd = 0x09,
  kStrictArray = 0x0A,
};

enum video_codec { kSorenson = 2, kScreen = 3, kVp6 = 4, kVp6Alpha = 5, kScreen2 = 6 };

constexpr size_t kMaxTagData = 0xFFFFFF;

struct picture_size {
  int width = 0;
  int height = 0;
};

// What follows the first byte of a video tag, filled up with zeros.
using picture_header = std::array<uint8_t, 16>;

int bits(const picture_header& header, int first, int count) {
  return static_cast<int>(GetBE64(&header[first / 8]) << first % 8 >> (64 - count));
}

picture_size sorenson_size(const picture_header& header) {
  constexpr picture_size kFormats[] = {{352, 288}, {176, 144}, {128, 96},
                                       {320, 240}, {160, 120}, {}};
  if (bits(header, 0, 17) != 1) return {};
  const int format = bits(header, 30, 3);
  if (format >= 2) return kFormats[format - 2];
  const int width = format == 0 ? 8 : 16;
  return {bits(header, 33, width), bits(header, 33 + width, width)};
}

// The size in blocks of 16, less what the first byte crops.
picture_size vp6_size(const picture_header& header, size_t rows) {
  return {header[rows + 1] * 16 - (header[0] >> 4), header[rows] * 16 - (header[0] & 0x0F)};
}

picture_size size_of(int codec, const picture_header& header) {
  switch (codec) {
    case kSorenson:
      return sorenson_size(header);
    case kScreen:
    case kScreen2:
      return {bits(header, 4, 12), bits(header, 20, 12)};
    case kVp6:
      return vp6_size(header, 3);
    case kVp6Alpha:
      return vp6_size(header, 6);
    default:
      return {};
  }
}

std::optional<double> find_number(std::span<const uint8_t> tag, std::string_view name) {
  const auto found = std::ranges::search(tag, name);
  if (found.empty() || tag.end() - found.end() < 9) return std::nullopt;
  return std::bit_cast<double>(GetBE64(&found.end()[1]));
}

struct property {
  std::string_view name;
  std::variant<bool, double> value;
  bool present = true;
};

// All between the creator and the index, in the order of the file.
std::vector<property> plain_properties(const flv_metadata& m) {
  std::vector<property> all = {
      {"hasKeyframes", m.hasKeyframes},
      {"hasVideo", m.hasVideo},
      {"hasAudio", m.hasAudio},
      {"hasMetadata", m.hasMetadata},
      {"canSeekToEnd", m.canSeekToEnd},
      {"duration", m.duration},
      {"datasize", m.datasize},
      {"videosize", m.videosize, m.hasVideo},
      {"videocodecid", m.videocodecid, m.hasVideo},
      {"width", m.width, m.hasVideo && m.width != 0},
      {"height", m.height, m.hasVideo && m.height != 0},
      {"framerate", m.framerate, m.hasVideo},
      {"videodatarate", m.videodatarate, m.hasVideo},
      {"audiosize", m.audiosize, m.hasAudio},
      {"audiocodecid", m.audiocodecid, m.hasAudio},
      {"audiosamplerate", m.audiosamplerate, m.hasAudio},
      {"audiosamplesize", m.audiosamplesize, m.hasAudio},
      {"stereo", m.stereo, m.hasAudio},
      {"audiodatarate", m.audiodatarate, m.hasAudio},
      {"filesize", m.filesize},
      {"lasttimestamp", m.lasttimestamp},
      {"lastkeyframetimestamp", m.lastkeyframetimestamp, m.hasKeyframes},
      {"lastkeyframelocation", m.lastkeyframelocation, m.hasKeyframes},
  };
  std::erase_if(all, [](const property& each) { return !each.present; });
  return all;
}

void write_array(flv_script_writer& out, std::string_view name, const std::vector<double>& values) {
  out.write_flv_script_data_value_array(name, values.size());
  for (const double value : values) out.write_flv_script_data_value_double({}, value);
}

void write_script(flv_script_writer& out, const flv_metadata& metadata) {
  const std::vector<property> properties = plain_properties(metadata);
  out.write_flv_script_data_object();
  out.write_flv_script_data_ecma_array("onMetaData",
                                       1 + properties.size() + (metadata.hasKeyframes ? 1 : 0));
  out.write_flv_script_data_value_string("metadatacreator", metadata.metadatacreator);
  for (const property& each : properties) {
    if (const bool* flag = std::get_if<bool>(&each.value)) {
      out.write_flv_script_data_value_bool(each.name, *flag);
    } else {
      out.write_flv_script_data_value_double(each.name, std::get<double>(each.value));
    }
  }
  if (metadata.hasKeyframes) {
    out.write_flv_script_data_variable_array("keyframes");
    write_array(out, "filepositions", metadata.filepositions);
    write_array(out, "times", metadata.times);
    out.write_flv_script_data_variable_array_end();
  }
  out.write_flv_script_data_variable_array_end();
}

}  // namespace

void flv_metadata::describe_video(std::span<const uint8_t> data) {
  hasVideo = true;
  if (data.empty()) return;
  const int codec = data[0] & 0x0F;
  picture_header header{};
  std::copy_n(data.begin() + 1, std::min(data.size() - 1, header.size()), header.begin());
  const picture_size size = size_of(codec, header);
  videocodecid = codec;
  width = size.width;
  height = size.height;
}

void flv_metadata::describe_audio(uint8_t first_byte) {
  constexpr double kRates[] = {5500, 11000, 22000, 44100};
  hasAudio = true;
  audiocodecid = first_byte >> 4;
  audiosamplerate = kRates[first_byte >> 2 & 3];
  audiosamplesize = first_byte & 2 ? 16 : 8;
  stereo = first_byte & 1;
}

void flv_metadata::adopt_picture_size(std::span<const uint8_t> script_tag) {
  width = find_number(script_tag, "width").value_or(width);
  height = find_number(script_tag, "height").value_or(height);
}

std::optional<std::vector<uint8_t>> flv_metadata::tag() const {
  flv_script_writer out;
  out.write_number(kFlvScriptTag, 1);
  out.write_number(0, kFlvTagHeaderSize - 1);
  write_script(out, *this);

  const size_t data_size = out.bytes().size() - kFlvTagHeaderSize;
  if (data_size > kMaxTagData) return std::nullopt;
  PutBE(&out.bytes()[1], 3, data_size);
  out.write_flv_previous_tag_size(out.bytes().size());
  return std::move(out.bytes());
}

size_t flv_script_writer::write_flv_script_data_string(std::string_view text) {
  const size_t length_size = write_number(text.size(), text.size() > 0xFFFF ? 4 : 2);
  mBytes.insert(mBytes.end(), text.begin(), text.end());
  return length_size + text.size();
}

size_t flv_script_writer::write_flv_script_data_object() { return write_number(kString, 1); }

size_t flv_script_writer::write_flv_script_data_ecma_array(std::string_view name, uint32_t count) {
  return write_value(name, kEcmaArray, count, 4);
}

size_t flv_script_writer::write_flv_script_data_value_string(std::string_view name,
                                                             std::string_view text) {
  const size_t head = write_value(name, kString);
  return head + write_flv_script_data_string(text);
}

size_t flv_script_writer::write_flv_script_data_value_bool(std::string_view name, bool value) {
  return write_value(name, kBoolean, value, 1);
}

size_t flv_script_writer::write_flv_script_data_value_double(std::string_view name, double value) {
  return write_value(name, kNumber, std::bit_cast<uint64_t>(value), 8);
}

size_t flv_script_writer::write_flv_script_data_variable_array(std::string_view name) {
  return write_value(name, kObject);
}

size_t flv_script_writer::write_flv_script_data_value_array(std::string_view name, uint32_t count) {
  return write_value(name, kStrictArray, count, 4);
}

size_t flv_script_writer::write_flv_script_data_variable_array_end() {
  return write_number(kObjectEnd, 3);
}

size_t flv_script_writer::write_flv_previous_tag_size(uint32_t size) {
  return write_number(size, kFlvPreviousTagSize);
}

size_t flv_script_writer::write_number(uint64_t value, size_t width) {
  mBytes.resize(mBytes.size() + width);
  PutBE(mBytes.data() + mBytes.size() - width, width, value);
  return width;
}

size_t flv_script_writer::write_value(std::string_view name, uint8_t marker, uint64_t value,
                                      size_t width) {
  const size_t before = mBytes.size();
  if (!name.empty()) write_flv_script_data_string(name);
  write_number(marker, 1);
  write_number(value, width);
  return mBytes.size() - before;
}

}  // namespace mxget
