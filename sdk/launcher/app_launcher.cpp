/*
 * Flattens the configured launch items into one list per stage and runs each list when its stage
 * begins. Main-thread items run inline in list order; the others go to one serial background
 * queue. The first two stages block on that queue, whereas the idle stage posts its work and
 * returns. A stage begins once, so its items, the configuration and the class table must be in
 * place before then.
 */
#include "sdk/launcher/app_launcher.h"

#include <QDateTime>
#include <QElapsedTimer>

#include <utility>

#include "sdk/kit/notifications.h"
#include "sdk/support/trace_file.h"

namespace {

constexpr const char* kStageKeys[] = {"app_launch_initialize", "homepage_launch_initialize",
                                      "idle_launch_initialize"};

QList<DQZLaunchItem> itemsOf(const QVariant& list) {
  QList<DQZLaunchItem> items;
  // An element that is itself a list adds its items here and then fails the "class" test; a map
  // adds none here and passes it. So [[a, b], c] becomes a, b, c.
  for (const QVariant& element : list.toList()) {
    items += itemsOf(element);
    const QVariantMap item = element.toMap();
    if (item["class"].typeId() != QMetaType::QString) continue;
    items.append(
        {item["class"].toString(), item["isMainThread"].toBool(), item["changeable"].toBool()});
  }
  return items;
}

}  // namespace

DQZAppLauncher* DQZAppLauncher::sharedInstance() {
  static auto* launcher = new DQZAppLauncher;
  return launcher;
}

void DQZAppLauncher::setAppConfiguration(std::unique_ptr<DQZAppConfigurationProtocol> configuration,
                                         const QVariantMap& launchOptions) {
  mConfiguration = std::move(configuration);
  mConfiguration->setLaunchOptions(launchOptions);
}

void DQZAppLauncher::setLaunchItemsConfig(const QVariantMap& config) {
  for (int stage = 0; stage < kStageCount; ++stage) {
    // A missing key leaves the stage empty, and a new configuration replaces the former items.
    mStages[stage].items = itemsOf(config[kStageKeys[stage]]);
  }
}

void DQZAppLauncher::appDidFinishLaunching() {
  if (begin(kAppLaunch)) runStage(kAppLaunch);
}

void DQZAppLauncher::homePageDidFinishLaunch() {
  if (!begin(kHomePage)) return;
  QElapsedTimer span;
  span.start();
  runStage(kHomePage);
  CorvaHA::shareInstance()->logger.append(0, QDateTime::currentMSecsSinceEpoch(),
                                          QString::number(span.elapsed()), "homeDidFinishLaunch");
}

void DQZAppLauncher::idleTaskLaunch() {
  if (!begin(kIdle)) return;
  kit::Notifications::post(kIdleTaskBegin);
  // Reads the block when the stage ends, so it may still be set after the stage has begun.
  const auto complete = [this] {
    if (completionBlock) completionBlock();
  };
  kit::postToMain([this, complete] {
    startItems(kIdle);
    // Passes through the background queue first, which puts completion behind the idle items
    // queued there.
    mBackground.async([complete] { kit::postToMain(complete); });
  });
}

bool DQZAppLauncher::begin(StageIndex stage) {
  // Marked before any item runs, so an item that calls its own stage again changes nothing.
  if (std::exchange(mStages[stage].begun, true)) return false;
  mLaunchStage = stage + 1;
  return true;
}

void DQZAppLauncher::startItems(StageIndex stage) {
  for (const DQZLaunchItem& item : std::as_const(mStages[stage].items)) {
    if (item.isMainThread) {
      run(item);
    } else {
      // The task holds a copy, as a new configuration may replace the list while it waits.
      mBackground.async([this, item] { run(item); });
    }
  }
}

void DQZAppLauncher::runStage(StageIndex stage) {
  startItems(stage);
  // An empty task returns only after those queued before it. The main thread is blocked meanwhile,
  // so a background item must not wait for it.
  mBackground.sync([] {});
}

void DQZAppLauncher::run(const DQZLaunchItem& item) const {
  const Launch launch = itemClasses.value(item.className);
  if (!launch) return qWarning("There is no launch item %s", qUtf8Printable(item.className));
  if (taskBeginBlock) taskBeginBlock(item.className, item.isMainThread);
  launch(item, mConfiguration.get());
  if (taskEndBlock) taskEndBlock(item.className, item.isMainThread);
}
