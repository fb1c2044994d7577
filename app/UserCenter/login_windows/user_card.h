#pragma once

#include "app/ComponentCenter/controls/views.h"
#include "app/ComponentCenter/controls/window_controller.h"

class QLabel;

// The membership icon in its own shape, at the size for a line of text.
QPixmap memberBadge(const QImage& picture);

// The card under the avatar. It shows the session as it is when the card is made.
class UserInfoViewController : public MVView {
 public:
  explicit UserInfoViewController(QWidget* parent = nullptr);

  // Rich text; empty when the expiry is no date.
  static QString expiryText(const QString& mmid, const QString& vipExptime);

  static void PersonCenterClick();
  static void VipCenterClick();
  static void LoginOutClick();

 private:
  QWidget* makeAvatar();
  QLayout* makeNameLine();
  QLayout* makeButtons();
};

// Shows an address as a QR code, for a phone.
class VipMemberWndControl : public WindowController {
 public:
  VipMemberWndControl();

  // Modal.
  void showWindow();

  QString url;
  QString showText;

 private:
  QLabel* const mCodeImageView;
  QLabel* const mShowTextLabel;
};
