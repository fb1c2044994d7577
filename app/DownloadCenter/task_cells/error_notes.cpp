/*
 * Finds the message for a failed download and shortens its code for display. errorMessageFor()
 * treats the members-only code apart, then takes the first text that isn't empty: the configured
 * one, the one from the built-in table, or the general note.
 */
#include "app/DownloadCenter/task_cells/error_notes.h"

#include "app/ConfigCenter/prismo/online_config.h"
#include "app/DownloadCenter/records/task_items.h"
#include "app/UserCenter/session/user_manager.h"
#include "sdk/values/safe_value.h"

namespace {

constexpr char kGeneralNote[] = "缓存出现异常请重试";

QString configuredNote(const QString& code) {
  const QVariant config = PrismoOnlineConfig::shareInstance()->configWithKey("mvmac_playerror_cfg");
  return MVHD_stringValueForKey(MVHD_dictionaryValueForKey(config, "downloadError"), code);
}

}  // namespace

QString downloadErrorNote(const QString& code) {
  // Codes are compared as whole strings, minus sign included: "-1000" finds its note, while "1000"
  // finds none and gives the null text.
  static const struct {
    const char* note;
    QStringList codes;
  } kNotes[] = {
      {kGeneralNote, {task_errors::kDaemonGone}},
      {"磁盘空间不足请清理后重试", {task_errors::kDiskFull}},
      {"视频转码中", {"-1000"}},
      {"视频审核中", {"-1001"}},
      {"屏蔽已被视频", {"-1002"}},
      {"本片暂不支持缓存",
       {"-1003", "-1004", "-2001", "-2002", "-2003", "-2004", "-2005", "-3001", "-3002", "-3003",
        "-3004", "-3005", "-3007", "-3008", "-3009", "-4001", "-4002", "-4005", "-4006", "-9001"}},
      {"缓存异常请稍后重试",
       {"-3006", "-4003", "-4004", "-5001", "-6001", "-6003", "-6004", "-6005"}},
      {"本片不允许下载", {"-4007", "-4008", "-4009", "-4010"}},
  };
  for (const auto& [note, codes] : kNotes) {
    if (codes.contains(code)) return note;
  }
  return {};
}

QString errorMessageFor(const QString& code) {
  // Comes before the configuration, because this text depends on whether the viewer is a member at
  // the time of the call.
  if (code == task_errors::kMembersOnly) {
    return UserManager::sharedInstance()->isPowerVip() ? "请点击重试，开始下载"
                                                       : "请登录或开通黄金会员";
  }
  for (const QString& note : {configuredNote(code), downloadErrorNote(code)}) {
    if (!note.isEmpty()) return note;
  }
  return kGeneralNote;
}

QString shownErrorCode(const QString& code) {
  const qsizetype dash = code.indexOf('-');
  // Only a dash after the first character starts a detail. In "-1000" it is at 0 and in "2001" it
  // is missing, so both stay whole.
  return dash > 0 ? code.left(dash) : code;
}
