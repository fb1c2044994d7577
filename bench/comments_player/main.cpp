// comments_player VID UID: plays a video of the service in the play window, 1280 × 720, with its
// comments on. Each second it prints the film's time, the pictures shown and the comments in view.

#include <QApplication>
#include <QTimer>

#include <cstdio>

#include "app/ComponentCenter/settings/data_manager.h"
#include "app/DB/realm_fetcher.h"
#include "app/PlayCenter/barrage_engine/sprite_view.h"
#include "app/PlayCenter/control_bar/control_bar.h"
#include "app/PlayCenter/manager/player_manager.h"
#include "app/UserCenter/session/user_manager.h"
#include "common/osal/zud_log.h"
#include "player/playercore/views/frame_store.h"
#include "player/playercore/views/root_layer_view.h"

namespace {

// Searches the window's whole tree anew each time, since comments come and go. Each
// BarrageSpriteView adds one, and the pictures of all video views are summed.
void tell(PlayerWindowController& controller) {
  size_t pictures = 0;
  int comments = 0;
  for (QWidget* child : controller.window()->findChildren<QWidget*>()) {
    if (auto* video = dynamic_cast<RootLayerView*>(child))
      pictures += video->frameStore()->takenPictures();
    comments += dynamic_cast<BarrageSpriteView*>(child) != nullptr;
  }
  const double time = controller.playerControllerBarController()->currentTime();
  std::printf("%.0f %zu %d\n", time, pictures, comments);
  // Into a pipe or file, stdout would hold the lines back until its buffer is full.
  std::fflush(stdout);
}

}  // namespace

int main(int argc, char** argv) {
  const QApplication application(argc, argv);
  ZudLogSetOutput(0);
  // The records, the switch for comments and the user are set before the manager exists, so the
  // film opens with them in place.
  NUVRealmFetcher::sharedInstance()->setup();
  THDataManager::sharedManager()->importWithObject(true, settings_keys::BarrageSwitch);
  UserManager::sharedInstance()->access_my_info.userid = QApplication::arguments().value(2);

  PlayerManager manager;
  manager.openNetFile({{"vid", QApplication::arguments().value(1)}});
  QTimer timer;
  // A coarse timer may be off by five percent, here 50 ms, which would blur counts taken per
  // second.
  timer.setTimerType(Qt::PreciseTimer);
  timer.callOnTimeout([&] {
    // Repeated each second, so a window that has changed its size meanwhile returns to the one
    // measured.
    manager.playerWC()->window()->setGeometry(0, 0, 1280, 720);
    tell(*manager.playerWC());
  });
  timer.start(1000);
  return QApplication::exec();
}
