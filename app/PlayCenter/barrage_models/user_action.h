#pragma once

#include <QUrl>
#include <QVariant>

#include <functional>
#include <optional>

class QWidget;

// What a click on a comment leads to.
struct MVBarrageUserActionModel {
  using Optional = std::optional<MVBarrageUserActionModel>;
  enum Type {
    kNone = 0,
    kShowComments = 1,
    kOpenWebPage = 2,
    kPlayVideo = 3,
    kPayVip = 4,
    kShowPanel = 6,
  };

  static Optional buildFromJsonDict(const QVariant& json);
  // Only "native", "http" and "https" links lead anywhere.
  static Optional buildFromUrlString(const QString& link);
  static Optional nativeActionModelWithUrl(const QUrl& url);
  static Optional playVideoActionModelWithUrl(const QUrl& url);
  static Optional openH5ActionModelWithUrl(const QUrl& url);
  static Optional openH5ActionModelWithUrlString(const QString& link);
  static Optional showCommentsActionModelWithUrl(const QUrl& url);
  static MVBarrageUserActionModel goToPayVipActionModel();
  static Optional showPanelActionWithView(QWidget* view, const std::function<void()>& completion);
  static Optional showUserBindingMobilePageActionWithUrl(const QUrl& url);
  static int parseDisplayMethodWithStr(const QVariant& value);

  Type actionType = kNone;
  int displayMethod = 3;  // the service's number for how the target is presented
  QVariantMap parameters = {};
};
