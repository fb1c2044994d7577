#pragma once

#include <QString>

#include <memory>
#include <mutex>

#include "player/playercore/support/vantor_helper.h"
#include "player/session/base/listener.h"

// So many seconds are read ahead before a film begins, where the service names no other number.
constexpr const char* kBufferTimeBeforePlay = "2";

// Called on the session's threads, which may hold its lock: hand over, and return.
class MXCoreSoftwarePlayerNotifyDelegate {
 public:
  virtual ~MXCoreSoftwarePlayerNotifyDelegate() = default;

  // A message without a text has a null one.
  virtual void notifyCallback(int32_t message, int32_t ext1, int32_t ext2, const QString& info) = 0;
  virtual void displaySubtitle(const SubtitleData*) {}
};

// The application as one native session sees it. It keeps its target alive until clearTarget().
class MXCoreSoftwarePlayerNotify : public MirvoPlayerNS::Listener {
 public:
  using Target = std::shared_ptr<MXCoreSoftwarePlayerNotifyDelegate>;

  explicit MXCoreSoftwarePlayerNotify(Target target) : mTarget(std::move(target)) {}
  // The switches are still answered afterwards.
  void clearTarget();

  void notify(int what, int ext1, int ext2, const std::string& info) override;
  void displaySubtitle(const SubtitleData* subtitle) override;
  std::map<std::string, std::string> getConfigs(const std::string& group) override;
  std::string getInfo(const std::string& type, const std::string& key) override;

 private:
  Target target() const;

  const MXVantorHelper mSwitches;
  mutable std::mutex mLock;
  Target mTarget;
};
