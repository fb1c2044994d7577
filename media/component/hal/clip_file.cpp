/*
 * Encodes a stretch of a film's pictures as H.264 and its sound as AAC, and writes both into an
 * MP4 file under a staged name that is replaced by the real one at the very end. The public steps
 * run through Do, which holds the lock and closes the clip at the first result other than GOES_ON.
 * A picture is written only when the next one arrives, since its duration is unknown before; sound
 * passes through ClipSound, which cuts it into the encoder's frames. Finish drains both tracks,
 * and Discard frees what is left, whether or not the clip succeeded.
 */
#include "media/component/hal/clip_file.h"

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
}

#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <utility>

#include "common/osal/zud_log.h"

namespace {

constexpr const char* kTag = "clip_file";
constexpr int kUsualFrameRate = 25;  // a hint: the pictures have times of their own
constexpr int64_t kUsualDuration = kTicksPerSecond / kUsualFrameRate;
constexpr int kSoundBitRate = 160'000;
constexpr int kMostSurplus = 250;  // about five seconds of pictures at the pace of the consumers

// Gives an opened encoder, or null when it is not there or refuses its settings. Sound is timed in
// samples and pictures in ticks, so the frames' time stamps need no conversion before encoding.
sp<AVCodecContext> OpenEncoder(AVCodecID codec, const ScreenShotInfo& shot) {
  const AVCodec* const encoder = avcodec_find_encoder(codec);
  if (!encoder) return nullptr;
  // Made for the encoder, which refuses the settings that all others begin with.
  const sp<AVCodecContext> context(avcodec_alloc_context3(encoder),
                                   [](AVCodecContext* ended) { avcodec_free_context(&ended); });
  if (!context) return nullptr;
  // MP4 keeps the codec's headers once for the whole track. The flag must be set before the
  // encoder is opened, and AddTrack then copies the headers.
  context->flags |= AV_CODEC_FLAG_GLOBAL_HEADER;
  if (codec == AV_CODEC_ID_AAC) {
    context->sample_rate = ClipSound::kRate;
    context->sample_fmt = ClipSound::kFormat;
    context->time_base = {1, ClipSound::kRate};
    context->bit_rate = kSoundBitRate;
    av_channel_layout_default(&context->ch_layout, ClipSound::kChannels);
  } else {
    context->width = shot.outputWidth;
    context->height = shot.outputHeight;
    context->pix_fmt = AV_PIX_FMT_YUV420P;
    context->time_base = {1, static_cast<int>(kTicksPerSecond)};
    context->framerate = {kUsualFrameRate, 1};
    context->colorspace = AVCOL_SPC_BT709;
    context->color_primaries = AVCOL_PRI_BT709;
    context->color_trc = AVCOL_TRC_BT709;
    context->color_range = AVCOL_RANGE_MPEG;
  }
  AVDictionary* options = nullptr;
  if (codec == AV_CODEC_ID_H264) {
    av_dict_set(&options, "preset", "veryfast", 0);
    av_dict_set(&options, "crf", "20", 0);
  }
  const int result = avcodec_open2(context.get(), encoder, &options);
  // The encoder leaves the options that it did not use in the dictionary, so it is freed on
  // success as well.
  av_dict_free(&options);
  return result < 0 ? nullptr : context;
}

}  // namespace

ClipFile::~ClipFile() { Discard(); }

// Work runs with the lock held and therefore calls private methods only. The first WHOLE or FAILED
// sets mbOver and discards what is held, so just one caller sees it and later ones get OVER.
template <class Work>
ClipFile::Step ClipFile::Do(Work work) {
  const std::scoped_lock lock(mLock);
  if (mbOver) return OVER;
  const Step step = work();
  if (step == GOES_ON) return step;
  mbOver = true;
  Discard();
  if (step == FAILED)
    ZudLogPrint(LOG_ERROR, kTag, "[ZSCREENSHOT]:no clip at %s", mSettings.shot.outputPath.c_str());
  return step;
}

ClipFile::Step ClipFile::Open(const Settings& settings) {
  return Do([&] {
    // A second consumer joins the file that is already open, and its settings are ignored.
    if (mpFile) return GOES_ON;
    mSettings = settings;
    return Create() ? GOES_ON : FAILED;
  });
}

// Builds the file in the order that the muxer needs: the streams first, then the opened output,
// then the header. A failure may leave parts behind, which Do discards.
bool ClipFile::Create() {
  ScreenShotInfo& shot = mSettings.shot;
  if (mSettings.end <= mSettings.begin || shot.outputPath.empty()) return false;
  // The colours of H.264 lie between the pixels.
  shot.outputWidth = std::max(shot.outputWidth & ~1, 2);
  // Clearing the lowest bit turns 1081 into 1080; 1 would become 0 and is raised to 2.
  shot.outputHeight = std::max(shot.outputHeight & ~1, 2);
  if (avformat_alloc_output_context2(&mpFile, nullptr, "mp4", nullptr) < 0) return false;
  if (mSettings.tracks.contains(MEDIA_VIDEO)) {
    mDrawer.emplace(PictureDrawer::Form{shot, AV_PIX_FMT_YUV420P,
                                        "out_color_matrix=bt709:out_range=tv", mSettings.crop});
    if (!AddTrack(&mPictures, OpenEncoder(AV_CODEC_ID_H264, shot))) return false;
  }
  if (mSettings.tracks.contains(MEDIA_AUDIO)) {
    // The length of the clip in samples: two seconds give 96000, and ClipSound drops what goes
    // beyond.
    mSamples.emplace(
        av_rescale(mSettings.end - mSettings.begin, ClipSound::kRate, kTicksPerSecond));
    if (!AddTrack(&mSound, OpenEncoder(AV_CODEC_ID_AAC, shot))) return false;
  }
  // The thread's number keeps apart clips that different threads write for the same path. Being in
  // the same folder, the file can later be renamed without copying.
  mStagedPath = shot.outputPath + ".new" + std::to_string(gettid());
  // The prefix keeps a colon in the path from being read as the name of a protocol.
  return avio_open(&mpFile->pb, ("file:" + mStagedPath).c_str(), AVIO_FLAG_WRITE) >= 0 &&
         avformat_write_header(mpFile, nullptr) >= 0;
}

// A null encoder passes on the failure of OpenEncoder. The stream belongs to mpFile and is freed
// with it.
bool ClipFile::AddTrack(Track* track, sp<AVCodecContext> encoder) {
  if (!encoder) return false;
  track->stream = avformat_new_stream(mpFile, nullptr);
  track->encoder = std::move(encoder);
  if (!track->stream) return false;
  track->stream->time_base = track->encoder->time_base;
  return avcodec_parameters_from_context(track->stream->codecpar, track->encoder.get()) >= 0;
}

ClipFile::Step ClipFile::AddPicture(const CGBuffer& picture, const PictureView& view) {
  return Do([&] {
    // Only a track that has not ended shows that the clip still grows, so only its records reset
    // the count.
    if (!mEnded.contains(MEDIA_VIDEO)) mSurplus = 0;
    if (!WritePicture(picture.pts)) return FAILED;
    mOnScreen = {picture, view};
    return GOES_ON;
  });
}

// Writes the picture that is on screen until then.
bool ClipFile::WritePicture(int64_t until) {
  if (!mOnScreen) return true;
  // Cuts the picture's time to the clip. With a clip from 200 to 250, a picture from 100 until 300
  // gets the time 0 and the duration 50.
  const int64_t from = std::max(mOnScreen->buffer.pts, mSettings.begin);
  const int64_t duration = std::min(until, mSettings.end) - from;
  // A picture wholly outside the clip, or one replaced at the same time stamp, is left out without
  // an error.
  if (duration <= 0) return true;
  // Set before encoding, because Encode puts it on the packets and Finish reuses it for the last
  // picture.
  mPictureDuration = duration;
  const sp<AVFrame> drawn = mDrawer->Draw(mOnScreen->buffer, mOnScreen->view);
  if (!drawn) return false;
  drawn->pts = from - mSettings.begin;
  drawn->pict_type = AV_PICTURE_TYPE_NONE;  // it was the film's
  return Encode(mPictures, drawn.get());
}

ClipFile::Step ClipFile::AddSound(const CGBuffer& sound) {
  return Do([&] {
    if (!mEnded.contains(MEDIA_AUDIO)) mSurplus = 0;
    const AVFrame* const frame = sound.GetContent<AVFrame>();
    // A record without samples is passed over and does not end the clip.
    if (!frame || frame->nb_samples < 1) return GOES_ON;
    const bool written = mSamples->Put(*frame, sound.pts - mSettings.begin) && WriteSound();
    return written ? GOES_ON : FAILED;
  });
}

bool ClipFile::WriteSound() {
  while (const sp<AVFrame> frame = mSamples->Take(mSound.encoder->frame_size))
    if (!Encode(mSound, frame.get())) return false;
  return true;
}

// Sends one frame and writes the packets that are ready, which may be none or several. A null
// frame makes the encoder give out what it still holds.
bool ClipFile::Encode(const Track& track, const AVFrame* frame) {
  AVCodecContext* const encoder = track.encoder.get();
  if (avcodec_send_frame(encoder, frame) < 0) return false;
  const sp<AVPacket> packet = NewPacket();
  int result = 0;
  while ((result = avcodec_receive_packet(encoder, packet.get())) >= 0) {
    // The track is known by its address, so callers must pass the member itself and not a copy.
    // The duration is set before the rescaling, which converts it along with the time stamps.
    if (&track == &mPictures) packet->duration = mPictureDuration;
    packet->stream_index = track.stream->index;
    // Writing the header may have changed the stream's time base from the one that AddTrack asked
    // for.
    av_packet_rescale_ts(packet.get(), encoder->time_base, track.stream->time_base);
    if (av_interleaved_write_frame(mpFile, packet.get()) < 0) return false;
    mbEmpty = false;
  }
  // EAGAIN means that the encoder wants more frames, and EOF that it has been drained; neither is
  // a failure.
  return result == AVERROR(EAGAIN) || result == AVERROR_EOF;
}

ClipFile::Step ClipFile::End(MediaType type) {
  return Do([&] {
    mEnded.insert(type);
    // When pictures have ended and no sound comes, the 250th such call in a row finishes the clip.
    if (mEnded != mSettings.tracks && ++mSurplus < kMostSurplus) return GOES_ON;
    return Finish() ? WHOLE : FAILED;
  });
}

ClipFile::Step ClipFile::Fail() {
  return Do([] { return FAILED; });
}

bool ClipFile::Finish() {
  // Behind the film's last picture nothing tells how long it lasts.
  const int64_t last = mPictureDuration > 0 ? mPictureDuration : kUsualDuration;
  // The last picture is taken to last as long as the one before it; WritePicture still cuts it at
  // the clip's end.
  if (mOnScreen && !WritePicture(mOnScreen->buffer.pts + last)) return false;
  if (mSamples && !(mSamples->End() && WriteSound())) return false;
  for (const Track* track : {&mPictures, &mSound})
    if (track->encoder && !Encode(*track, nullptr)) return false;
  // Each step runs only if the one before succeeded. The file is closed before it is renamed, so
  // that its content has been written out by then.
  return !mbEmpty && av_write_trailer(mpFile) >= 0 && avio_closep(&mpFile->pb) >= 0 &&
         std::rename(mStagedPath.c_str(), mSettings.shot.outputPath.c_str()) == 0;
}

// What was renamed is no longer found here.
void ClipFile::Discard() {
  if (!mpFile) return;
  avio_closep(&mpFile->pb);
  // The streams are freed here as well, so the tracks that point to them are cleared below.
  avformat_free_context(std::exchange(mpFile, nullptr));
  if (!mStagedPath.empty()) std::remove(mStagedPath.c_str());
  mPictures = {};
  mSound = {};
  mDrawer.reset();
  mOnScreen.reset();
  mSamples.reset();
}
