/*
 * Shows a borrowed widget in a modal dialog and hands it back to its former parent when the dialog
 * finishes or the controller is destroyed.
 */
#include "app/DownloadCenter/task_cells/episode_window.h"

#include <QBoxLayout>
#include <QDialog>

namespace {

constexpr QSize kWindowSize(760, 480);  // three cells side by side

}  // namespace

// The parent must be noted before windowDidLoad() runs, because addWidget() moves the content into
// the dialog.
ShowWndControl::ShowWndControl(const QString& title, QWidget* content)
    : WindowController(title, kWindowSize), mContent(content), mLender(content->parentWidget()) {
  windowDidLoad();
}

void ShowWndControl::windowDidLoad() {
  window()->setObjectName(windowNibName());
  window()->setModal(true);
  auto* layout = new QVBoxLayout(window());
  layout->setContentsMargins({});
  layout->addWidget(mContent);
  mContent->show();
  connect(window(), &QDialog::finished, this, [this] {
    windowWillClose();
    deleteLater();
  });
}

void ShowWndControl::showWindow() {
  center();
  window()->show();
}

void ShowWndControl::windowWillClose() {
  // The destructor calls this again after a normal close; the cleared pointer makes that second
  // call do nothing.
  if (!mContent) return;
  mContent->hide();
  mContent->setParent(mLender);
  mContent = nullptr;
}
