/*
 * Builds the role-play data from the service's JSON, passing each nested dictionary down to a
 * parser of its own. A missing inner dictionary leaves the defaults in place, while a missing
 * outer one gives no object at all. Roles are kept twice, in a list for their order and in a map
 * for lookup by id.
 */
#include "app/PlayCenter/barrage_models/cosplay_info.h"

#include "app/PlayCenter/barrage_models/barrage_clock.h"

namespace {

constexpr double kRolesLifetime = 30;

// A set, so repeated roles count once; a missing array gives an empty one.
BarrageUserRoles userRolesIn(const QVariant& json) {
  BarrageUserRoles roles;
  for (const QVariant& role : mvbarrage_arrayForKey(json, "roles").toList())
    roles.insert(MVHD_asLongLong(role));
  return roles;
}

}  // namespace

std::optional<MVBarrageCosplayRole> MVBarrageCosplayRole::buildFromJsonDict(const QVariant& json) {
  if (!isDictionary(json)) return std::nullopt;
  MVBarrageCosplayRole role;
  role.roleId = mvbarrage_integerForKey(json, "id");
  role.name = mvbarrage_safeStringForKey(json, "name");
  role.allowedUserRoles = userRolesIn(json);
  role.parseCosplayRoleDataFromDict(mvbarrage_dictionaryForKey(json, "iteminfo"));
  return role;
}

void MVBarrageCosplayRole::parseCosplayRoleDataFromDict(const QVariant& itemInfo) {
  if (!isDictionary(itemInfo)) return;
  avatarUrl = mvbarrage_safeStringForKey(itemInfo, "imgCircle");
  color = mvbarrage_colorValueForKey(itemInfo, "color");
  parseCosplayRoleTipsInfoFromDict(mvbarrage_dictionaryForKey(itemInfo, "tips"));
}

void MVBarrageCosplayRole::parseCosplayRoleTipsInfoFromDict(const QVariant& tips) {
  if (!isDictionary(tips)) return;
  privilegeIconUrl = mvbarrage_safeStringForKey(tips, "icon");
  promptsInfo = mvbarrage_safeStringForKey(tips, "info");
  // The link is read without the empty text as a substitute, so the action's builder is handed a
  // missing one as it is.
  actionModel =
      MVBarrageUserActionModel::buildFromUrlString(mvbarrage_stringForKey(tips, "linkUrl"));
  linkInfo = mvbarrage_safeStringForKey(tips, "linkInfo");
}

std::optional<MVBarrageCosplayInfo> MVBarrageCosplayInfo::buildFromJsonDict(const QVariant& json) {
  const QVariant results = mvbarrage_dictionaryForKey(json, "results");
  if (!results.isValid()) return std::nullopt;
  MVBarrageCosplayInfo info;
  info.parseCosplayBasicInfoFromDict(mvbarrage_dictionaryForKey(results, "tkinfo"));
  info.cosplayRoleArray =
      modelsFromJson<MVBarrageCosplayRole>(mvbarrage_arrayForKey(results, "items"));
  // The map holds its own copies: sorting the list does not touch it, and a later change to a role
  // in one does not reach the other. Of two roles with the same id the list keeps both, the map
  // the last.
  for (const auto& role : info.cosplayRoleArray) info.cosplayRolesDict.insert(role.roleId, role);
  return info;
}

void MVBarrageCosplayInfo::parseCosplayBasicInfoFromDict(const QVariant& taskInfo) {
  if (!isDictionary(taskInfo)) return;
  cosplayId = mvbarrage_integerForKey(taskInfo, "tkid");
  cosplayTitle = mvbarrage_safeStringForKey(taskInfo, "title");
  icon = mvbarrage_safeStringForKey(taskInfo, "cosicon");
  contentPlaceholder = mvbarrage_safeStringForKey(taskInfo, "copy");
}

std::optional<MVBarrageCosplayRole> MVBarrageCosplayInfo::cosplayRoleById(int64_t id) const {
  // Without this check an unknown id would give a default role instead of nothing.
  if (!cosplayRolesDict.contains(id)) return std::nullopt;
  return cosplayRolesDict[id];
}

// Each pass is stable, so the other roles keep their order, and an unknown id changes nothing.
// Roles 1, 2, 3 with the ids 1, 9, 2 end as 2, 1, 3.
void MVBarrageCosplayInfo::sortRolesByIds(const QList<int64_t>& ids) {
  for (const int64_t id : ids) {
    std::stable_partition(cosplayRoleArray.begin(), cosplayRoleArray.end(),
                          [id](const MVBarrageCosplayRole& role) { return role.roleId == id; });
  }
}

std::optional<MVBarrageTaskRoles> MVBarrageTaskRoles::buildFromJsonDict(const QVariant& json) {
  // Checked first because userRolesIn cannot tell a missing array from an empty one.
  if (!mvbarrage_arrayForKey(json, "roles").isValid()) return std::nullopt;
  return MVBarrageTaskRoles{userRolesIn(json), MVBarrageClock::timeForUserDeviceBySecond()};
}

// Exactly 30 seconds still count as fresh. Both times come from the device's clock, so they can be
// subtracted.
bool MVBarrageTaskRoles::isExpired() const {
  return MVBarrageClock::timeForUserDeviceBySecond() - updatedTime > kRolesLifetime;
}
