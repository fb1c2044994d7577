#pragma once

#include <filesystem>
#include <fstream>
#include <memory>
#include <mutex>
#include <span>

#include "media/platform/stereo_converter.h"

// A WAV file of 16-bit stereo. It takes the rate of the first sound; what comes later at another
// rate is converted, so that it keeps its pitch. Any thread may call.
class SoundFile {
 public:
  // Null when the file can't be created.
  static std::shared_ptr<SoundFile> Create(const std::filesystem::path& path);
  ~SoundFile() { Finish(); }

  // Before the first sound: the file has this rate in place of that sound's.
  void SetRate(int32_t sampleRate);
  void Write(std::span<const int16_t> samples, int32_t sampleRate);
  // Completes the file; later sound is dropped. False when any of it could not be written.
  bool Finish();

 private:
  SoundFile() = default;

  void ChangeInputRate(int32_t sampleRate);
  void Convert(std::span<const int16_t> samples);
  void Append(std::span<const int16_t> samples);
  void WriteHeader();

  std::mutex mLock;  // guards all
  std::ofstream mFile;
  int32_t mFileRate = 0;
  int32_t mInputRate = 0;
  std::unique_ptr<StereoConverter> mConverter;  // while the two differ
  uint64_t mDataBytes = 0;
};
