#include "app/PlayCenter/barrage_models/user_action.h"

#include <QPointer>
#include <QWidget>

#include "app/PlayCenter/barrage_models/barrage_util.h"
#include "app/PlayCenter/barrage_models/json_values.h"
#include "app/PlayCenter/barrage_models/sdk_configs.h"

namespace {

using Action = MVBarrageUserActionModel;

constexpr int kPlainDisplay = 1;
constexpr int kPanelDisplay = 2;

std::optional<QVariantMap> queryOf(const QUrl& url) {
  return MVBarrageUtil::parametersFromQueryStr(url.query());
}

}  // namespace

Action::Optional Action::buildFromJsonDict(const QVariant& json) {
  Optional action = buildFromUrlString(mvbarrage_stringForKey(json, "url"));
  if (action)
    action->displayMethod = parseDisplayMethodWithStr(MVHD_objectForKey(json, "displayMethod"));
  return action;
}

Action::Optional Action::buildFromUrlString(const QString& link) {
  const QUrl url(link.trimmed());  // It puts scheme and host in lower case.
  if (url.scheme() == "native") return nativeActionModelWithUrl(url);
  if (url.scheme() == "http" || url.scheme() == "https") return openH5ActionModelWithUrl(url);
  return std::nullopt;
}

Action::Optional Action::nativeActionModelWithUrl(const QUrl& url) {
  if (url.host() == "video") return playVideoActionModelWithUrl(url);
  if (url.host() == "go2payvip") return goToPayVipActionModel();
  return std::nullopt;
}

Action::Optional Action::playVideoActionModelWithUrl(const QUrl& url) {
  const auto query = queryOf(url);
  if (!query || !query->contains("id")) return std::nullopt;
  return Action{.actionType = kPlayVideo, .parameters = {{"v", query->value("id")}}};
}

Action::Optional Action::openH5ActionModelWithUrl(const QUrl& url) {
  if (!url.isValid()) return std::nullopt;
  return Action{kOpenWebPage, kPanelDisplay, {{"url", url.toString(QUrl::FullyEncoded)}}};
}

Action::Optional Action::openH5ActionModelWithUrlString(const QString& link) {
  return openH5ActionModelWithUrl(QUrl(link));
}

Action::Optional Action::showCommentsActionModelWithUrl(const QUrl& url) {
  const auto query = queryOf(url);
  if (!query) return std::nullopt;
  return Action{.actionType = kShowComments, .parameters = *query};
}

Action Action::goToPayVipActionModel() { return {.actionType = kPayVip}; }

Action::Optional Action::showPanelActionWithView(QWidget* view,
                                                 const std::function<void()>& completion) {
  if (!view) return std::nullopt;
  return Action{kShowPanel,
                kPanelDisplay,
                {{"view", QVariant::fromValue(QPointer<QWidget>(view))},
                 {"completion", QVariant::fromValue(completion)}}};
}

Action::Optional Action::showUserBindingMobilePageActionWithUrl(const QUrl& url) {
  Optional action = openH5ActionModelWithUrl(url);
  if (action)
    action->displayMethod = MVBarrageDeviceModel::isIPad() ? kPanelDisplay : kPlainDisplay;
  return action;
}

int Action::parseDisplayMethodWithStr(const QVariant& value) {
  if (!hasNumericValue(value)) return kPlainDisplay;
  const int method = MVHD_asInt(value);
  return method == 0 || method == kPanelDisplay ? method : kPlainDisplay;
}
