/*
 * Fetches the campaign strategy, picks the first campaign and puts it over the base window.
 * Control runs from RequestService() through takeStrategy() to offer(), which has the service
 * confirm the exposure before it builds a controller. Replies come later, so the base window is
 * held in a QPointer and checked again when they arrive. mTcWC holds the latest controller, and
 * the remaining methods act on it.
 */
#include "app/MainCenter/top_cover/top_cover_manage.h"

#include "app/ComponentCenter/settings/data_manager.h"
#include "app/ComponentCenter/settings/settings_keys.h"
#include "app/ConfigCenter/prismo/online_config.h"
#include "app/MainCenter/cms_data/members.h"
#include "app/MainCenter/top_cover/cover_controller.h"
#include "app/MainCenter/top_cover/report_log.h"
#include "app/NUVNotification/commands.h"
#include "sdk/kit/notifications.h"
#include "sdk/values/text_additions.h"

namespace {

constexpr int kNoCampaign = 100;

// A stored user id without a known viewer means that a sign-in may still be under way.
bool awaitsAutomaticLogin() {
  return !isViewerKnown() &&
         THDataManager::sharedManager()->exportWithObjectForKey(settings_keys::user_id).isValid();
}

}  // namespace

TopCoverManage* TopCoverManage::shareInstance() {
  static auto* manager = new TopCoverManage;
  return manager;
}

void TopCoverManage::RequestService(QWidget* baseWindow) {
  PrismoInterface::configWithAction(
      "getstrategy", campaignUrl(),
      [this, window = QPointer(baseWindow)](const QVariant& answer) {
        if (window) takeStrategy(answer, window);
      },
      [](const ServiceError& error) { logFailure("getstrategy", error); });
}

void TopCoverManage::takeStrategy(const QVariant& answer, QWidget* baseWindow) {
  const auto code = campaignCodeOf(answer);
  // Having no campaign is an ordinary answer and ends here silently; other codes except 0 are
  // logged.
  if (!code || code == kNoCampaign) return;
  if (code != 0) return qInfo("%s", qUtf8Printable(toString(Members{answer}.map("e"))));
  // An empty list yields an empty map, which the check for the id then turns away.
  const QVariantMap campaign = Members{answer}["method"].list("forcibly_screen").value(0).toMap();
  if (!isNumber(campaign.value("activity_id"))) return;
  if (!awaitsAutomaticLogin()) return offer(campaign, baseWindow);

  // The handler needs its own connection to disconnect itself, and that exists only after
  // observe() returns; the shared pointer lets it be filled in then. One refresh uses up the wait.
  const auto waiting = std::make_shared<QMetaObject::Connection>();
  *waiting =
      kit::Notifications::observe(commands::kUserStatusRefresh, baseWindow, [=, this](auto&) {
        offer(campaign, baseWindow);
        QObject::disconnect(*waiting);
      });
}

void TopCoverManage::offer(const QVariantMap& campaign, QWidget* baseWindow) {
  // Also reached after a refresh, which may leave the viewer unknown.
  if (!isViewerKnown()) return;
  const QString id = textOf(campaign["activity_id"]);
  confirmScene(PrismoReportLog::kPop, id, [=, this, window = QPointer(baseWindow)](bool accepted) {
    const QVariant way = campaign["open_way"], picture = campaign["pic_url"],
                   seconds = campaign["auto_close_time_s"];
    if (!accepted || !window || !isText(way) || !isText(picture) || !isNumber(seconds)) return;
    if (mTcWC) mTcWC->deleteLater();
    mTcWC = new TopCoverWindowController;
    // The base window now owns the controller; when it goes, mTcWC becomes null by itself.
    mTcWC->setParent(window);
    mTcWC->configWindowStyle(way.toString(), picture.toString(), MVHD_asInt(seconds), id, window);
    mTcWC->window()->show();
  });
}

TopCoverWindowController* TopCoverManage::tcWC() const { return mTcWC; }

// The controller may outlive its closed window, so its existence alone doesn't count as shown.
bool TopCoverManage::isTopCoverShow() const { return mTcWC && mTcWC->window()->isVisible(); }

void TopCoverManage::closeTopCover() {
  if (mTcWC) mTcWC->closeBtnClick();
}
