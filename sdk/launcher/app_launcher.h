#pragma once

#include <QHash>
#include <QVariantMap>

#include <array>
#include <functional>
#include <memory>

#include "sdk/kit/serial_queue.h"

class DQZAppConfigurationProtocol {
 public:
  virtual ~DQZAppConfigurationProtocol() = default;
  virtual QVariantMap launchOptions() const = 0;
  virtual void setLaunchOptions(const QVariantMap& options) = 0;
  virtual int currentEnvironment() const { return 0; }
};

struct DQZLaunchItem {
  QString className;
  bool isMainThread = false;
  bool changeable = false;  // may be moved within its stage; this launcher keeps the order
};

// Brings the application's services up in three stages, each once. Main thread only; the two task
// blocks run on the thread of their item.
class DQZAppLauncher {
 public:
  using Launch = std::function<void(const DQZLaunchItem&, DQZAppConfigurationProtocol*)>;
  using TaskBlock = std::function<void(const QString& className, bool isMainThread)>;
  static constexpr char kIdleTaskBegin[] = "MvIdleTaskBegin";

  static DQZAppLauncher* sharedInstance();

  void setAppConfiguration(std::unique_ptr<DQZAppConfigurationProtocol> configuration,
                           const QVariantMap& launchOptions);
  // The stages by their keys; each is a list of items or of lists of items.
  void setLaunchItemsConfig(const QVariantMap& config);

  // These two return when all items of their stage have run.
  void appDidFinishLaunching();
  void homePageDidFinishLaunch();
  // Runs its items later, and then the completion block on the main thread.
  void idleTaskLaunch();
  // 1 to 3 from the start of that stage on.
  int launchStage() const { return mLaunchStage; }

  // What each class name stands for. An item with another name is skipped.
  QHash<QString, Launch> itemClasses;
  TaskBlock taskBeginBlock;
  TaskBlock taskEndBlock;
  std::function<void()> completionBlock;

 private:
  enum StageIndex { kAppLaunch, kHomePage, kIdle, kStageCount };
  struct Stage {
    QList<DQZLaunchItem> items;
    bool begun = false;
  };

  // False when it has begun before.
  bool begin(StageIndex stage);
  void startItems(StageIndex stage);
  void runStage(StageIndex stage);
  void run(const DQZLaunchItem& item) const;

  std::unique_ptr<DQZAppConfigurationProtocol> mConfiguration;
  std::array<Stage, kStageCount> mStages;
  int mLaunchStage = 0;
  kit::SerialQueue mBackground;
};
