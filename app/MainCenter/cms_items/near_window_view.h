#pragma once

#include <QtGlobal>

class QWidget;

// A part of a page that may be very long. It works only while it is near the visible part of its
// window. Main thread only.
class NearWindowView {
 public:
  NearWindowView(const NearWindowView&) = delete;

 protected:
  explicit NearWindowView(const QWidget* view);
  virtual ~NearWindowView();

  // For when one was painted or has got something to do: whatever brings views near paints some of
  // them. A moment later all learn where they are.
  static void scheduleReview();
  // The distance is counted in heights of the window. The nearest are told first.
  virtual void review(qreal distance) = 0;

 private:
  const QWidget* const mView;
};
