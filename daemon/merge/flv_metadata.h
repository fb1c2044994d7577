#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace mxget {

inline constexpr int64_t kFlvHeaderSize = 9;
inline constexpr int64_t kFlvTagHeaderSize = 11;
inline constexpr int64_t kFlvPreviousTagSize = 4;  // the field behind the header and each tag

enum flv_tag_type : uint8_t { kFlvAudioTag = 8, kFlvVideoTag = 9, kFlvScriptTag = 18 };

// The properties of "onMetaData", under their names there. Times are seconds.
struct flv_metadata {
  std::string metadatacreator;
  bool hasKeyframes = false;
  bool hasVideo = false;
  bool hasAudio = false;
  bool hasMetadata = false;
  bool canSeekToEnd = false;
  double duration = 0;
  double datasize = 0;

  double videosize = 0;
  double videocodecid = 0;
  double width = 0;
  double height = 0;
  double framerate = 0;
  double videodatarate = 0;

  double audiosize = 0;
  double audiocodecid = 0;
  double audiosamplerate = 0;
  double audiosamplesize = 0;
  bool stereo = false;
  double audiodatarate = 0;

  double filesize = 0;
  double lasttimestamp = 0;
  double lastkeyframetimestamp = 0;
  double lastkeyframelocation = 0;
  std::vector<double> filepositions;
  std::vector<double> times;

  // From the data of the first tag of its kind.
  void describe_video(std::span<const uint8_t> data);
  void describe_audio(uint8_t first_byte);
  // Takes the picture size that another "onMetaData" tag names, where it does.
  void adopt_picture_size(std::span<const uint8_t> script_tag);

  // The whole tag and the size field behind it; its length doesn't depend on the numbers in it.
  // Nothing when the index of key frames is too long for a tag.
  std::optional<std::vector<uint8_t>> tag() const;
};

// Collects AMF0 data. Each operation returns the number of bytes it added; a value with an empty
// name is an element of an array.
class flv_script_writer {
 public:
  size_t write_flv_script_data_string(std::string_view text);
  size_t write_flv_script_data_object();
  size_t write_flv_script_data_ecma_array(std::string_view name, uint32_t count);
  size_t write_flv_script_data_value_string(std::string_view name, std::string_view text);
  size_t write_flv_script_data_value_bool(std::string_view name, bool value);
  size_t write_flv_script_data_value_double(std::string_view name, double value);
  size_t write_flv_script_data_variable_array(std::string_view name);
  size_t write_flv_script_data_value_array(std::string_view name, uint32_t count);
  size_t write_flv_script_data_variable_array_end();
  size_t write_flv_previous_tag_size(uint32_t size);
  size_t write_number(uint64_t value, size_t width);

  std::vector<uint8_t>& bytes() { return mBytes; }

 private:
  size_t write_value(std::string_view name, uint8_t marker, uint64_t value = 0, size_t width = 0);

  std::vector<uint8_t> mBytes;
};

}  // namespace mxget
