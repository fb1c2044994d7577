#pragma once

#include <mutex>
#include <set>
#include <string>
#include <vector>

#include "player/session/base/listener.h"
#include "player/session/base/para.h"

namespace rig {

// Keeps what a session tells. Any thread.
class RecordingListener : public MirvoPlayerNS::Listener {
 public:
  using Para = MirvoPlayerNS::Para;

  void notify(int what, int ext1, int ext2, const std::string& str) override;
  void displaySubtitle(const SubtitleData*) override {}
  MirvoPlayerNS::ParamMap getConfigs(const std::string&) override { return switches; }
  std::string getInfo(const std::string& group, const std::string& key) override;

  std::vector<Para> all(int what) const;
  size_t count(int what) const { return all(what).size(); }
  // The codes that came, of these, in their order.
  std::vector<int> order(const std::set<int>& codes) const;
  // Until it has come so many times. False after a generous limit.
  [[nodiscard]] bool await(int what, size_t times = 1) const;
  void clear();

  // The remote switches of every group. Set them before the first source.
  MirvoPlayerNS::ParamMap switches;

 private:
  mutable std::mutex mLock;
  std::vector<Para> mMessages;
};

}  // namespace rig
