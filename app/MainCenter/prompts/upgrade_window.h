#pragma once

#include <QString>

#include "app/ComponentCenter/controls/window_controller.h"

class QPlainTextEdit;

// Tells of a new version and where to get it.
class UpgradeWndController : public WindowController {
 public:
  UpgradeWndController();

  void setVersion(const QString& version);
  void setAppleStoreShow(bool show) { mShowAppleStore = show; }
  void setDownloadUrl(const QString& url) { mDownloadUrl = url; }
  // Modal.
  void showWindow();

  // Nothing is remembered: the next start offers it again.
  void IgnoreTheVersion();
  void GoMirvoDownloadPage();
  void GoAppStore();

  QPlainTextEdit* const upgradeInfo;
  FlatButton* const appleStoreBtn;

 private:
  bool mShowAppleStore = false;
  QString mDownloadUrl;
};
