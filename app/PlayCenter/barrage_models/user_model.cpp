#include "app/PlayCenter/barrage_models/user_model.h"

#include "app/ComponentCenter/settings/data_manager.h"
#include "app/PlayCenter/barrage_models/barrage_info.h"
#include "app/PlayCenter/barrage_models/watching_settings.h"
#include "sdk/kit/notifications.h"

namespace {

constexpr int64_t kMemberRole = 101;

QVariant stored(const QString& key) {
  return THDataManager::sharedManager()->exportWithObjectForKey(key);
}

void store(const QString& key, const QVariant& value) {
  THDataManager::sharedManager()->importWithObject(value, key);
}

}  // namespace

MVBarrageUserProfile::MVBarrageUserProfile() {
  const QVariantList positions = stored(settings_keys::filteringPositionTypes).toList();
  if (positions.contains(int(BarragePosition::Top)))
    store(settings_keys::isFilteringTopBarrage, true);
  if (positions.contains(int(BarragePosition::Bottom)))
    store(settings_keys::isFilteringBottomBarrage, true);
  if (!stored(settings_keys::textColorWhiteLists).toList().isEmpty())
    store(settings_keys::isFilteringColorBarrage, true);
}

bool MVBarrageUserProfile::settingsIsChangedByUserForKey(const QString& key) const {
  return stored(key).isValid();
}

bool MVBarrageUserProfile::isGettingSpecialDisplayAreaSettings(const QString& key) const {
  return key == settings_keys::displayArea &&
         MVBarrageWatchingSettings::sharedInstance()->defaultWatchingType() !=
             MVBarrageWatchingSettings::kOrdinaryWatchingType &&
         !settingsIsChangedByUserForKey(settings_keys::isBarrageSwitchOn);
}

QVariant MVBarrageUserProfile::read(const QString& key) const {
  if (settingsIsChangedByUserForKey(key)) return stored(key);
  if (isGettingSpecialDisplayAreaSettings(key)) return 0;
  return MVBarrageWatchingSettings::sharedInstance()->defaultSettings().value(key);
}

void MVBarrageUserProfile::write(const QString& key, const QVariant& value) {
  store(key, value);
  kit::Notifications::post(kMVBarrageUserProfileUpdatedNotification, QVariantMap{{key, value}});
}

MVBarrageUserModel* MVBarrageUserModel::sharedInstance() {
  static auto* const instance = new MVBarrageUserModel;
  return instance;
}

void MVBarrageUserModel::setCurrentUser(const std::optional<MVBarrageUser>& user) {
  if (mCurrentUser && mCurrentUser == user) return;
  mCurrentUser = user;
  kit::Notifications::post(MVBarrageUserUpdatedNotification);
}

void MVBarrageUserModel::updateUserRoles(const BarrageRolesByTask& roles) {
  if (roles.isEmpty()) return;
  userRolesMap.insert(roles);
  kit::Notifications::post(MVBarrageUserUpdatedNotification);
}

std::optional<MVBarrageTaskRoles> MVBarrageUserModel::taskRolesForTaskId(int64_t taskId) const {
  if (!userRolesMap.contains(taskId)) return std::nullopt;
  return userRolesMap[taskId];
}

BarrageUserRoles MVBarrageUserModel::userRolesForTaskId(int64_t taskId) const {
  BarrageUserRoles roles = userRolesMap[taskId].roles;
  roles.remove(kMemberRole);
  if (mCurrentUser && mCurrentUser->isVip) roles.insert(kMemberRole);
  return roles;
}
