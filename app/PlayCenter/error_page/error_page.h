#pragma once

#include <QVariant>

#include "app/ComponentCenter/controls/views.h"
#include "sdk/kit/weak.h"

class MVImageButton;
class MVTextField;
class QLineEdit;
struct OPError;

// An OPError's `code`, which chooses the panel.
namespace page_codes {
inline constexpr int kFinished = 0;
inline constexpr int kNetwork = 1;
inline constexpr int kGeneral = 2;
inline constexpr int kSubscribersOnly = 3;
inline constexpr int kChannelMembersOnly = 5;
inline constexpr int kPayment = 8;
inline constexpr int kAccount = 9;
inline constexpr int kNoRights = 10;
}  // namespace page_codes

class MediaErrorViewControllerDelegate {
 public:
  // Holds the "password" when one was asked for.
  virtual void evReplay(const QVariantMap& extra) = 0;
  virtual void evGohome() = 0;
  virtual void evLogin() = 0;

 protected:
  ~MediaErrorViewControllerDelegate() = default;
};

// Covers the picture when playing has ended or cannot go on, with one of three panels: the end, an
// error, or the offer for a paid video.
class MediaErrorViewController : public BlockMouseEventView {
 public:
  explicit MediaErrorViewController(QWidget* parent = nullptr);

  // Also reports the error to the service.
  void showErrorView(const OPError& error, const QString& vid);
  // Shows no panel; an offer that is on its way is dropped.
  void reset();

  void rePlay();
  // False when that would be in vain.
  bool canPlayAgain() const;
  void enterPlay() { rePlay(); }
  void goHomepage();
  void login();
  void openVip();
  void buyOnce();
  void userTicket();

  kit::Weak<MediaErrorViewControllerDelegate> delegate;

  QWidget* const errorView;
  MVTextField* const errorViewTextField;
  MVTextField* const errorViewErrorCodeTextField;
  MVImageButton* const retryPlayBtn;
  QWidget* const passwordView;
  QLineEdit* const passwordTextField;

  QWidget* const vipView;
  MVImageButton* const userIconBtn;
  MVTextField* const userLogoView;  // asks a guest to sign in
  MVTextField* const userNameTextField;
  MVTextField* const vipViewTextField;
  MVImageButton* const openVipBtn;
  MVImageButton* const buyVideoBtn;
  MVImageButton* const useTicketBtn;

  QWidget* const endView;
  MVTextField* const ztdidTextField;

 private:
  MVImageButton* makeHomeButton();
  void buildErrorView();
  void buildVipView();
  void buildEndView();
  void showPanel(QWidget* panel);

  void refreshPrismoConfigSetting();
  QString errorDescriptionByPrismo(const QString& playerCode) const;
  void updateErrorCodeUI(const OPError& error);
  void showErrorPanel(const QString& message, const QString& code);
  void updateVipPayOrTicketUI(const QString& vid);
  void takePayOffer(const QVariantMap& answer);
  void updatePaymentNeedLoginUI();
  void updatePaymentWithTictet(const QString& link);
  void updatePaymentWithoutTictet(const QString& link);
  void showOffer(const QString& text, MVImageButton* button);
  void updateUserBlock();
  void alertLostLink();
  static void reportRealTimeErrorLog(const OPError& error, const QString& vid);

  QString mBuyLink;
  QVariantList mPlayerrorCfgArray;
  unsigned mResets = 0;
};
