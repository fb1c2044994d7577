#include "app/MainCenter/cms_modules/module_list.h"

#include <QCoreApplication>
#include <QScrollBar>
#include <QWheelEvent>

#include "app/ComponentCenter/controls/views.h"
#include "app/MainCenter/cms_items/page_look.h"
#include "app/kit/live_resize.h"

namespace {

constexpr int kNearEnd = 200;
constexpr int kWheelStep = 40;

// An empty last row keeps the spacing under the last module too.
kit::RowsSource withBottomMargin(const kit::RowsSource& source) {
  return {[=] { return source.numberOfRows() + 1; },
          [=](int row) { return row < source.numberOfRows() ? source.heightOfRow(row) : 0; },
          [=](int row) { return row < source.numberOfRows() ? source.viewForRow(row) : nullptr; }};
}

}  // namespace

ModuleList::ModuleList(kit::RowsSource source, QWidget* parent)
    : QWidget(parent),
      scrollView(new MVScrollView(this)),
      tableView(new NUVSubClickableTableView(withBottomMargin(source))) {
  tableView->setRowSpacing(kCMSModuleVerticalSpacing);
  scrollView->setDocumentView(tableView);
  scrollView->setOuterScrollerWithPosition(MVScrollView::ScrollerPosition::Right, this);
  scrollView->outerScroller()->setKnobColor(look::colors().scrollerColor());
  scrollView->verticalScrollBar()->setSingleStep(kWheelStep);
  connect(scrollView->verticalScrollBar(), &QScrollBar::valueChanged, this, &ModuleList::scrolled);
}

bool ModuleList::isNearEnd() const { return offset() > tableView->height() - height() - kNearEnd; }

void ModuleList::scrollToTop() { scrollView->verticalScrollBar()->setValue(0); }

// Taken in any case, or it would come back here from the scroll bar's parents.
void ModuleList::forwardScrollWheel(QWheelEvent* event) {
  static_cast<QObject*>(scrollView->verticalScrollBar())->event(event);
  event->accept();
}

void ModuleList::resizeEvent(QResizeEvent*) {
  scrollView->setGeometry((width() - contentWidth()) / 2, 0, contentWidth(), height());
  tableView->resize(contentWidth(), tableView->height());
  emit resized();
}

// The item sizes are shared: another list may have changed them meanwhile.
void ModuleList::showEvent(QShowEvent*) {
  kit::watchLiveResize(window());
  emit resized();
}
