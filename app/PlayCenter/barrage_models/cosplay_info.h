#pragma once

#include <QMap>
#include <QSet>

#include <cstdint>

#include "app/PlayCenter/barrage_models/json_values.h"
#include "app/PlayCenter/barrage_models/user_action.h"

// Role play: a viewer comments as one of the video's characters.

// What a viewer is to the service, such as a member.
using BarrageUserRoles = QSet<int64_t>;

struct MVBarrageCosplayRole {
  static std::optional<MVBarrageCosplayRole> buildFromJsonDict(const QVariant& json);
  void parseCosplayRoleDataFromDict(const QVariant& itemInfo);
  void parseCosplayRoleTipsInfoFromDict(const QVariant& tips);

  int64_t roleId = 0;
  QString avatarUrl;
  QString name;
  int64_t color = kBarrageWhite;
  BarrageUserRoles allowedUserRoles;
  QString promptsInfo;
  QString privilegeIconUrl;
  QString linkInfo;
  MVBarrageUserActionModel::Optional actionModel;
};

struct MVBarrageCosplayInfo {
  static std::optional<MVBarrageCosplayInfo> buildFromJsonDict(const QVariant& json);
  void parseCosplayBasicInfoFromDict(const QVariant& taskInfo);

  std::optional<MVBarrageCosplayRole> cosplayRoleById(int64_t id) const;
  // Moves each of these roles to the front, so the last one ends first.
  void sortRolesByIds(const QList<int64_t>& ids);

  int64_t cosplayId = 0;
  QString contentPlaceholder;
  QString cosplayTitle;
  QString icon;
  QList<MVBarrageCosplayRole> cosplayRoleArray;
  QMap<int64_t, MVBarrageCosplayRole> cosplayRolesDict;
};

struct MVBarrageTaskRoles {
  static std::optional<MVBarrageTaskRoles> buildFromJsonDict(const QVariant& json);
  bool isExpired() const;

  BarrageUserRoles roles;
  double updatedTime = 0;  // seconds on the device's clock
};

using BarrageRolesByTask = QMap<int64_t, MVBarrageTaskRoles>;
