// window_player FILM [first|overlay]: plays a film in a window of 1280 × 720 and prints how many
// pictures it showed. "first" ends at the first one; "overlay" moves a widget over them at 60 Hz.

#include <QApplication>
#include <QElapsedTimer>
#include <QTimer>

#include <cstdio>

#include "common/osal/memory_arenas.h"
#include "common/osal/zud_log.h"
#include "media/platform/audio_queue.h"
#include "player/playercore/contracts/scheme_player.h"
#include "player/playercore/facade/core_player.h"
#include "player/playercore/views/frame_store.h"
#include "player/playercore/views/root_layer_view.h"

namespace {

void addMovingOverlay(QWidget& window) {
  auto* const overlay = new QWidget(&window);
  // Half transparent, so the pictures beneath have to be blended with it.
  overlay->setPalette(QPalette(Qt::black, QColor(255, 255, 255, 128)));
  overlay->setAutoFillBackground(true);
  overlay->resize(600, 120);
  auto* const timer = new QTimer(overlay);
  timer->setTimerType(Qt::PreciseTimer);
  // 680 is the window's width of 1280 less the overlay's 600, so it starts again at the left
  // before it would leave the window.
  timer->callOnTimeout([overlay] { overlay->move((overlay->x() + 3) % 680, 100); });
  timer->start(16);
}

}  // namespace

int main(int argc, char** argv) {
  UseOneMemoryArena();
  const WithoutSoundCard silence;  // the application's end releases the session
  const QApplication application(argc, argv);
  const QString mode = QApplication::arguments().value(2);
  ZudLogSetOutput(0);
  QWidget window;
  window.resize(1280, 720);
  MXCorePlayer player;
  player.view()->setParent(&window);
  player.view()->setGeometry(window.rect());
  if (mode == "overlay") addMovingOverlay(window);
  window.show();

  QElapsedTimer clock;
  clock.start();
  player.setVolume(1);
  // The exit code is 0 if the film played to its end and 1 for another stop code.
  player.playWithURL(QApplication::arguments().value(1), kSchemeSoftwareDecoding, false, true, {},
                     [](uint64_t code) { QApplication::exit(code != kStopCompleted); });
  // Without an internal player there is no frame store to watch below.
  if (!player.internalPlayer()) return 1;

  qint64 firstMs = 0;
  FrameStore& store = *static_cast<RootLayerView*>(player.internalPlayer()->view())->frameStore();
  // The store's own handler is copied before it is replaced, and called first, so pictures still
  // reach the view.
  store.onChange = [&, show = store.onChange] {
    show();
    // Goes on until a picture was taken, and not again once its time is noted.
    if (store.takenPictures() == 0 || firstMs > 0) return;
    firstMs = clock.elapsed();
    // Quits from the event loop, after this handler has returned to the store.
    if (mode == "first") QTimer::singleShot(0, &QApplication::quit);
  };
  const int result = QApplication::exec();
  std::printf("%zu pictures, the first after %lld ms\n", store.takenPictures(), firstMs);
  return result;
}
