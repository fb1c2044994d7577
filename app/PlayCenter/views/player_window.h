#pragma once

#include <QWidget>

#include <functional>

#include "sdk/kit/weak.h"

class PlayerWindow;

class PlayerWindowDragDelegate {
 public:
  // A subtitle file.
  virtual void playerWindowDidDragFileWithPath(PlayerWindow*, const QString& /*path*/) {}
  virtual void playerWindowDidDragVideoWithPath(PlayerWindow*, const QString& /*path*/) {}

 protected:
  ~PlayerWindowDragDelegate() = default;
};

// The black, frameless window that films play in. It takes dropped films and subtitles.
class PlayerWindow : public QWidget {
  Q_OBJECT

 public:
  PlayerWindow();

  static bool canSuppportSubtitleType(const QString& extension);
  static bool canSupportVideoType(const QString& extension);

  // Takes the view over and keeps it as large as the window, beneath the handles at its edges.
  void setContentView(QWidget* view);

  kit::Weak<PlayerWindowDragDelegate> dragDelegate;
  // May correct the size while an edge is dragged. With `byHeight` that is the top or the bottom.
  std::function<QSize(QSize proposed, bool byHeight)> willResize;

 signals:
  void willClose();
  void didMove();
  void didEndLiveResize();
  void fullScreenChanged(bool fullScreen);
  // It stays active while one of its popovers is.
  void activeChanged(bool active);

 protected:
  void dragEnterEvent(QDragEnterEvent* event) override;
  void dropEvent(QDropEvent* event) override;
  void showEvent(QShowEvent*) override;
  void closeEvent(QCloseEvent*) override { emit willClose(); }
  void moveEvent(QMoveEvent*) override { emit didMove(); }
  void changeEvent(QEvent* event) override;

 private:
  class EdgeHandle;

  void addEdgeHandles();
  void resizeByEdges(Qt::Edges edges, const QRect& start, const QPoint& travel);

  QList<QWidget*> mHandles;
  bool mWasFullScreen = false;
};

// The levels of a window that is, or is not, kept above the others.
inline constexpr int kNormalWindowLevel = 0;
inline constexpr int kStatusWindowLevel = 25;
// Both speak of the window that the view lies in.
int windowLevel(const QWidget* view);
void setWindowLevel(QWidget* view, int level);
