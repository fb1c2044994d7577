#pragma once

#include <optional>
#include <set>

#include "media/component/hal/clip_sound.h"
#include "media/component/hal/picture_drawer.h"

struct AVFormatContext;
struct AVStream;

// A part of a film as an MP4 file, which the consumers of pictures and of sound write together. The
// file comes to its place when it is whole; until then, and after a failure, there is none.
//
// Any thread may call. Times are ticks of the film's time stamps.
class ClipFile {
 public:
  struct Settings {
    ScreenShotInfo shot{};
    PictureArea crop{};
    int64_t begin = 0;
    int64_t end = 0;
    std::set<MediaType> tracks{};
  };
  // The end is told to one caller, as WHOLE or FAILED; all later calls get OVER.
  enum Step { GOES_ON, WHOLE, FAILED, OVER };

  ClipFile() = default;
  ~ClipFile();

  // For each consumer before it writes. The first one's settings hold.
  Step Open(const Settings& settings);
  // Each picture is in the clip for as long as it is on screen.
  Step AddPicture(const CGBuffer& picture, const PictureView& view);
  Step AddSound(const CGBuffer& sound);
  // This track has reached its end; to be told again with each record behind that. The file is
  // whole when all have, or when for long only those bring records.
  Step End(MediaType type);
  Step Fail();

 private:
  struct Track {
    sp<AVCodecContext> encoder;
    AVStream* stream = nullptr;
  };
  struct SeenPicture {
    CGBuffer buffer;
    PictureView view;
  };

  template <class Work>
  Step Do(Work work);
  bool Create();
  bool AddTrack(Track* track, sp<AVCodecContext> encoder);
  bool WritePicture(int64_t until);
  bool WriteSound();
  bool Encode(const Track& track, const AVFrame* frame);
  bool Finish();
  void Discard();

  CMutex mLock;  // guards the rest
  Settings mSettings;
  bool mbOver = false;
  AVFormatContext* mpFile = nullptr;
  std::string mStagedPath;
  std::set<MediaType> mEnded;
  int mSurplus = 0;  // records of ended tracks since another brought one
  bool mbEmpty = true;

  Track mPictures;
  std::optional<PictureDrawer> mDrawer;
  std::optional<SeenPicture> mOnScreen;
  int64_t mPictureDuration = 0;  // of the latest

  Track mSound;
  std::optional<ClipSound> mSamples;
};
