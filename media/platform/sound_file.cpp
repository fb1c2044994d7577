/*
 * Writes stereo sound to a WAV file whose sizes are known only at the end. Creation puts down a
 * provisional header, each write appends samples, through a resampler when their rate isn't the
 * file's, and finishing goes back to overwrite the header. One mutex guards the public calls on a
 * file; the private helpers take no lock themselves. Write errors gather in the stream's fail
 * state, which the finishing call reports.
 */
#include "media/platform/sound_file.h"

extern "C" {
#include <libavutil/channel_layout.h>
#include <libavutil/samplefmt.h>
}

#include <algorithm>
#include <bit>

namespace {

constexpr int32_t kRateOfAnEmptyFile = 44100;

static_assert(std::endian::native == std::endian::little, "WAV is written as it lies in memory");

// The order and sizes of the fields leave no padding between them, so the struct can be written in
// one piece.
struct WavHeader {
  char riff[4] = {'R', 'I', 'F', 'F'};
  uint32_t riffBytes = 0;
  char format[8] = {'W', 'A', 'V', 'E', 'f', 'm', 't', ' '};
  uint32_t formatBytes = 16;
  uint16_t encoding = 1;  // PCM
  uint16_t channels = kStereoChannels;
  uint32_t sampleRate = 0;
  uint32_t bytesPerSecond = 0;
  uint16_t frameBytes = kStereoFrameBytes;
  uint16_t sampleBits = 16;
  char data[4] = {'d', 'a', 't', 'a'};
  uint32_t dataBytes = 0;
};
static_assert(sizeof(WavHeader) == 44);

// Readers take the largest size to mean "up to the end of the file".
uint32_t ChunkSize(uint64_t bytes) {
  return static_cast<uint32_t>(std::min<uint64_t>(bytes, UINT32_MAX));
}

}  // namespace

std::shared_ptr<SoundFile> SoundFile::Create(const std::filesystem::path& path) {
  std::shared_ptr<SoundFile> file(new SoundFile);
  file->mFile.open(path, std::ios::binary);
  file->WriteHeader();
  return file->mFile ? file : nullptr;
}

void SoundFile::SetRate(int32_t sampleRate) {
  const std::scoped_lock lock(mLock);
  if (mFileRate == 0 && sampleRate > 0) mFileRate = mInputRate = sampleRate;
}

void SoundFile::Write(std::span<const int16_t> samples, int32_t sampleRate) {
  const std::scoped_lock lock(mLock);
  if (!mFile.is_open() || samples.empty()) return;
  if (mFileRate == 0) mFileRate = mInputRate = sampleRate;
  if (sampleRate != mInputRate) ChangeInputRate(sampleRate);
  if (mConverter) return Convert(samples);
  Append(samples);
}

bool SoundFile::Finish() {
  const std::scoped_lock lock(mLock);
  if (mFile.is_open()) {
    // Going back to the file's own rate makes a converter give up its last samples, which must be
    // appended before the header takes the final sizes.
    ChangeInputRate(mFileRate);
    mFile.seekp(0);
    WriteHeader();
    mFile.close();
  }
  return !mFile.fail();
}

void SoundFile::ChangeInputRate(int32_t sampleRate) {
  // The old converter may still hold a few samples; dropped without this call, they would be
  // missing at the join.
  if (mConverter) Convert({});
  mConverter.reset();
  mInputRate = sampleRate;
  if (mInputRate == mFileRate) return;
  AVChannelLayout stereo{};
  av_channel_layout_default(&stereo, kStereoChannels);
  mConverter = StereoConverter::Create(stereo, AV_SAMPLE_FMT_S16, mInputRate, mFileRate);
  // From here on the stream takes no more output, and Finish returns false.
  if (!mConverter) mFile.setstate(std::ios::failbit);
}

// No samples bring out those that the converter holds back.
void SoundFile::Convert(std::span<const int16_t> samples) {
  const auto* plane = reinterpret_cast<const uint8_t*>(samples.data());
  const int frames = static_cast<int>(samples.size() / kStereoChannels);
  const auto converted = mConverter->Convert(plane ? &plane : nullptr, frames);
  if (!converted) return mFile.setstate(std::ios::failbit);
  Append(*converted);
}

void SoundFile::Append(std::span<const int16_t> samples) {
  mFile.write(reinterpret_cast<const char*>(samples.data()), samples.size_bytes());
  mDataBytes += samples.size_bytes();
}

void SoundFile::WriteHeader() {
  const uint32_t rate = mFileRate != 0 ? mFileRate : kRateOfAnEmptyFile;
  // One second at 44100 is 176400 data bytes, which gives a RIFF size of 176400 + 44 - 8 = 176436:
  // the size leaves out its own tag and field.
  const WavHeader header{.riffBytes = ChunkSize(mDataBytes + sizeof(WavHeader) - 8),
                         .sampleRate = rate,
                         .bytesPerSecond = rate * kStereoFrameBytes,
                         .dataBytes = ChunkSize(mDataBytes)};
  mFile.write(reinterpret_cast<const char*>(&header), sizeof(header));
}
