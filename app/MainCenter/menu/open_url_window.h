#pragma once

#include <QVariantMap>

#include "app/ComponentCenter/controls/window_controller.h"

class QLineEdit;

// Asks for the address of a video's or a show's page.
class OpenURLWindowController : public WindowController {
 public:
  OpenURLWindowController();

  // Modal. Gives "vid", "fid" and "showid" as far as the address has them.
  QVariantMap openURL();
  void comfirm();
  void cancel();

  QLineEdit* const urlField;
  // Whether the last run ended with an address that was accepted.
  bool retValue = false;

 private:
  QVariantMap mIds;
};
