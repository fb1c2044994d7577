/*
 * Runs a real session and collects what it shows and plays. Frames arrive through onRender() and
 * samples through onSound(), and both store under mLock, which pictures() and secondsHeard() take
 * to read.
 */
#include "tests/session_rig/real_viewing.h"

#include <algorithm>

#include "common/osal/clock_time.h"
#include "media/component/hal/render_events.h"
#include "tests/support/temp_folder.h"

namespace rig {

using namespace MirvoPlayerNS;

RealViewing::RealViewing() {
  // The cache is started once for the process.
  static const support::TempFolder cacheHome;
  MirvoPlayer::initNetCache(cacheHome.path().c_str(), 200, 50, nullptr, 0);
  session.setListener(heard);
}

void RealViewing::open(const std::string& source, const ParamMap& params) {
  session.setDataSource(source.c_str(), params);
  session.setVideoSurface(this, onRender);
  session.prepareAsync();
}

bool RealViewing::play(const std::string& source, const ParamMap& params) {
  // Counted before opening, so that the message of an earlier source does not pass for this one:
  // after one earlier message, it waits for the second.
  const size_t before = heard->count(MEDIA_INFO_PREPARED);
  open(source, params);
  return heard->await(MEDIA_INFO_PREPARED, before + 1) && session.start() == 0;
}

std::vector<RealViewing::Picture> RealViewing::pictures() const {
  const std::scoped_lock lock(mLock);
  return mPictures;
}

double RealViewing::secondsHeard() const {
  const std::scoped_lock lock(mLock);
  return mSecondsHeard;
}

void RealViewing::onSound(std::span<const int16_t> samples, int32_t sampleRate) {
  // Samples of zero count as silence. The division by 2 takes the samples as stereo: 96000 audible
  // ones at a rate of 48000 make one second.
  const auto audible = std::ssize(samples) - std::ranges::count(samples, 0);
  const std::scoped_lock lock(mLock);
  mSecondsHeard += static_cast<double>(audible) / 2 / sampleRate;
}

void RealViewing::onRender(void* self, int event, void* record) {
  // The record is read as a frame for this event alone.
  if (event != RENDER_EVENT_FRAME) return;
  const auto& frame = *static_cast<const FrameDescriptor*>(record);
  auto& viewing = *static_cast<RealViewing*>(self);
  const std::scoped_lock lock(viewing.mLock);
  viewing.mPictures.push_back({SteadyUs(), frame.timeMs, frame.height});
}

}  // namespace rig
