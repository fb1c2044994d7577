/*
 * Moves the scroll bar of a filter page by a fixed step per frame and times how long each step
 * takes to be handled. It stops once the bar has stayed at its end for a while, then sorts the
 * times for the median and the 99th percentile.
 */
#include "bench/pages_probe/scrolling.h"

#include <QApplication>
#include <QElapsedTimer>
#include <QScrollBar>
#include <QTimer>

#include "app/ComponentCenter/controls/theme.h"
#include "app/MainCenter/cms_modules/module_list.h"
#include "app/MainCenter/filter_page/filter_page.h"

namespace {

constexpr int kStep = 60;
constexpr int kFrameMs = 16;
// About 2 s at 16 ms each. They must come in a row: results that lengthen the list set the count
// back to zero.
constexpr int kFramesAtRest = 120;

}  // namespace

void measureScrolling() {
  MVColorManager::sharedManager()->mode = MVColorManager::kDarkMode;
  CMSFilterViewController page;
  page.resize(1136, 700);
  page.show();
  page.reloadWith({.filterCategories = {{"排序", {}, {}}}}, "电影");
  QScrollBar* position = page.filterResultView->list->scrollView->verticalScrollBar();

  std::vector<double> frames;
  for (int resting = 0; resting < kFramesAtRest;) {
    QElapsedTimer clock;
    clock.start();
    QEventLoop between;
    QTimer::singleShot(kFrameMs, &between, &QEventLoop::quit);
    between.exec();
    resting = position->value() == position->maximum() ? resting + 1 : 0;
    if (resting > 0) continue;
    position->setValue(position->value() + kStep);
    QApplication::processEvents();
    // With the delay by whatever ran between the frames.
    frames.push_back(double(clock.nsecsElapsed()) / 1e6 - kFrameMs);
  }
  // An empty list has position and maximum both at 0, so it rests from the beginning and yields no
  // frame.
  if (frames.empty()) qFatal("no results have come");
  std::ranges::sort(frames);
  // With 200 frames these are the sorted entries 100 and 198.
  printf("%zu frames over %d points: median %.1f ms, 99 %% below %.1f ms\n", frames.size(),
         position->maximum(), frames[frames.size() / 2], frames[frames.size() * 99 / 100]);
}
