#pragma once

#include <string>

#include "media/configcenter/store/remote_switch_source.h"

struct SubtitleData;

namespace MirvoPlayerNS {

// The application as a session sees it. The session calls it from several threads at once, often
// with its lock held. So every method hands over and returns: it calls no operation of the
// session, least of all release(), which joins the calling thread.
class Listener : public RemoteSwitchSource {
 public:
  // `what` is one of notification_codes.h. Unused numbers are -1.
  virtual void notify(int what, int ext1, int ext2, const std::string& str) = 0;
  // The pointer is good during the call only.
  virtual void displaySubtitle(const SubtitleData* subtitle) = 0;
};

}  // namespace MirvoPlayerNS
