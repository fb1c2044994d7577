#pragma once

#include <QPointer>
#include <QWidget>

// Black, and transparent for the mouse.
class MXEView : public QWidget {
  Q_OBJECT

 public:
  MXEView();
};

// Where the engine shows its pictures. The play window knows it by its class name.
class MXEngineControllerView : public MXEView {
  Q_OBJECT

 public:
  // The core's view fills it, but stays the core's.
  explicit MXEngineControllerView(QWidget* coreView);
  ~MXEngineControllerView() override;

  // Holds until the view is resized.
  void setFrame(const QRect& frame);

 protected:
  void resizeEvent(QResizeEvent*) override { setFrame(rect()); }

 private:
  QPointer<QWidget> mCoreView;
};
