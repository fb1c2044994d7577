#pragma once

#include "app/ComponentCenter/settings/settings_keys.h"
#include "app/PlayCenter/barrage_models/cosplay_info.h"
#include "app/PlayCenter/barrage_models/small_records.h"

// Who is watching, and how. Main thread only.

// Its object is the map {key: new value}.
inline constexpr char kMVBarrageUserProfileUpdatedNotification[] =
    "kMVBarrageUserProfileUpdatedNotification";
inline constexpr char MVBarrageUserUpdatedNotification[] = "MVBarrageUserUpdatedNotification";

// The viewer's choices, kept in the settings. What is not chosen reads as the watching default.
class MVBarrageUserProfile {
 public:
  // Carries the filters over from their older form.
  MVBarrageUserProfile();

  bool isBarrageSwitchOn() const { return flag(settings_keys::isBarrageSwitchOn); }
  float viewingAlpha() const { return number(settings_keys::viewingAlpha); }
  float displayArea() const { return number(settings_keys::displayArea); }
  float showDuration() const { return number(settings_keys::showDuration); }
  bool isFilteringTopBarrage() const { return flag(settings_keys::isFilteringTopBarrage); }
  bool isFilteringBottomBarrage() const { return flag(settings_keys::isFilteringBottomBarrage); }
  bool isFilteringColorBarrage() const { return flag(settings_keys::isFilteringColorBarrage); }

  void setIsBarrageSwitchOn(bool on) { write(settings_keys::isBarrageSwitchOn, on); }
  void setViewingAlpha(float value) { write(settings_keys::viewingAlpha, value); }
  void setDisplayArea(float value) { write(settings_keys::displayArea, value); }
  void setShowDuration(float value) { write(settings_keys::showDuration, value); }
  void setIsFilteringTopBarrage(bool on) { write(settings_keys::isFilteringTopBarrage, on); }
  void setIsFilteringBottomBarrage(bool on) { write(settings_keys::isFilteringBottomBarrage, on); }
  void setIsFilteringColorBarrage(bool on) { write(settings_keys::isFilteringColorBarrage, on); }

  bool settingsIsChangedByUserForKey(const QString& key) const;
  // A special watching type shows nothing until the viewer has touched the switch.
  bool isGettingSpecialDisplayAreaSettings(const QString& key) const;

 private:
  QVariant read(const QString& key) const;
  bool flag(const QString& key) const { return booleanOf(read(key)); }
  float number(const QString& key) const { return MVHD_asFloat(read(key)); }
  void write(const QString& key, const QVariant& value);
};

class MVBarrageUserModel {
 public:
  static MVBarrageUserModel* sharedInstance();

  // Null while there is none.
  MVBarrageUser* currentUser() { return mCurrentUser ? &*mCurrentUser : nullptr; }
  void setCurrentUser(const std::optional<MVBarrageUser>& user);

  void updateUserRoles(const BarrageRolesByTask& roles);
  std::optional<MVBarrageTaskRoles> taskRolesForTaskId(int64_t taskId) const;
  // With the member's role exactly when the current user is one.
  BarrageUserRoles userRolesForTaskId(int64_t taskId) const;

  BarrageRolesByTask userRolesMap;
  MVBarrageUserProfile userProfile;

 private:
  std::optional<MVBarrageUser> mCurrentUser;
};
