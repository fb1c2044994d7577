#pragma once

#include "app/ComponentCenter/controls/views.h"
#include "app/PlayCenter/views/play_look.h"

// Translucent grounds that keep the mouse from the picture beneath them.
class PlayPanelView : public BlockMouseEventView {
 protected:
  PlayPanelView(qreal alpha, QWidget* parent) : BlockMouseEventView(parent) {
    setBackgroundColor(play_look::withAlpha(play_look::kPanelGrey, alpha));
  }
};

// Lies between the picture and a bar at that edge, so that the bar can be read over a bright film.
// It runs out beyond the bar.
class BarShade : public QWidget {
 public:
  BarShade(Qt::Edge edge, int barHeight, QWidget* parent);

 protected:
  void paintEvent(QPaintEvent* event) override;

 private:
  const Qt::Edge mEdge;
  const int mBarHeight;
};

class ControllerBarView : public PlayPanelView {
 public:
  explicit ControllerBarView(QWidget* parent = nullptr) : PlayPanelView(0.5, parent) {}
};

class TitleView : public PlayPanelView {
 public:
  explicit TitleView(QWidget* parent = nullptr) : PlayPanelView(0.5, parent) {}
};

class MediaListView : public PlayPanelView {
 public:
  explicit MediaListView(QWidget* parent = nullptr) : PlayPanelView(0.9, parent) {}
};
