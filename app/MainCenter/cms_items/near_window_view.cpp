/*
 * Keeps a registry of the living views and tells them how far they lie above or below their
 * window, nearest first. Requests made while a pass is pending share that pass.
 */
#include "app/MainCenter/cms_items/near_window_view.h"

#include <QApplication>
#include <QSet>
#include <QTimer>
#include <QWidget>

namespace {

constexpr int kReviewDelayMs = 15;

QSet<NearWindowView*>& allViews() {
  static auto* views = new QSet<NearWindowView*>;
  return *views;
}

qreal distanceFromWindow(const QWidget* view) {
  const QWidget* window = view->window();
  const int top = view->mapTo(window, QPoint()).y();
  const int windowHeight = std::max(1, window->height());
  // 0 while the view overlaps the window. In a window 800 high, a view at 1000, or one 300 high at
  // -500, is 200 away, which gives 0.25.
  return qreal(std::max({0, top - windowHeight, -top - view->height()})) / windowHeight;
}

}  // namespace

NearWindowView::NearWindowView(const QWidget* view) : mView(view) { allViews().insert(this); }

NearWindowView::~NearWindowView() { allViews().remove(this); }

void NearWindowView::scheduleReview() {
  static bool scheduled = false;
  if (std::exchange(scheduled, true)) return;
  QTimer::singleShot(kReviewDelayMs, qApp, [] {
    // Cleared before the pass, so that a request made during a review starts another one.
    scheduled = false;
    std::vector<std::pair<qreal, NearWindowView*>> views;
    for (NearWindowView* view : std::as_const(allViews()))
      views.emplace_back(distanceFromWindow(view->mView), view);
    std::ranges::sort(views);
    for (const auto& [distance, view] : views) view->review(distance);
  });
}
