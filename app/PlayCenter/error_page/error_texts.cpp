/*
 * Looks codes up in constant tables, from top to bottom, and keeps no state. The message is sought
 * among the server reasons, then by play code, then in the second-level ranges, and ends in an
 * apology, so it is not empty for an unknown code. The choice of panel depends on the play code
 * alone and is made independently of the message.
 */
#include "app/PlayCenter/error_page/error_texts.h"

#include <algorithm>

namespace {

constexpr char kTimedOut[] = "网络连接超时，请检查网络后点击重新播放";
constexpr char kDamaged[] = "视频文件已损坏，建议重新缓存视频后播放";
constexpr char kBusy[] = "系统繁忙，请稍后重试";
constexpr char kWrongPassword[] = "您输入的密码错误，请重新输入密码";
constexpr char kApology[] = "接受我的膝盖，原谅我的伤害，请您稍后重试";
constexpr char kPlayFailed[] = "视频播放失败，请重试";
constexpr char kInternal[] = "系统内部异常导致播放失败，请试一下重启设备";
constexpr char kFault[] = "检测到视频播放故障，建议您先通过重试恢复";
constexpr char kNoNetwork[] = "网络连接异常，请检查设置";
constexpr char kBadResource[] = "获取视频资源有误，建议您稍后再试";
constexpr char kNoServer[] = "服务器连接异常，建议您稍后再试";
constexpr char kNetworkBusy[] = "当前网络忙，请重试";

// No code stands here twice, so the order of these rows is free.
constexpr std::pair<int, const char*> kPlayCodeTexts[] = {
    {400, kTimedOut},
    {1005, kTimedOut},
    {1008, kTimedOut},
    {1002, kDamaged},
    {1006, kDamaged},
    {1007, kBusy},
    {-1004, kBusy},
    {1009, "播放错误，请稍候重试"},
    {-4006, "客户端暂不支持该格式，请到移动端观看"},
    {-4005, "抱歉本视频出错，请您观看其他视频或稍后重试"},
    {-4002, "该视频Mirvo暂无播放版权"},
    {-4001, "该视频仅限中国大陆地区播放"},
    {-3009, "您的账号分享不合法，超过了IP上限！"},
    {-3005, "抱歉，视频未开播"},
    {-3004, "抱歉，预售未开始"},
    {-3003, "抱歉，付费视频下线"},
    {-3001, "提示该视频为付费视频并提供付费操作"},
    {-2005, "抱歉，该视频为私有视频"},
    {-2004, "提示订阅可看并提供付费操作"},
    {-2003, kWrongPassword},
    {-107, kWrongPassword},
    {-2002, "该视频是私密视频，请输入观看密码"},
    {-2001, "该视频被设置为仅好友可观看"},
    {-308, "自频道视频，请先进行订阅"},
    {-301, "密码被修改，请重新登录观看"},
};

// The first row that holds the code counts.
constexpr struct {
  // Both ends are inclusive. Narrow rows must stand before the wide ones that contain them: 20408
  // stops at its own row, 20450 goes on to 20400-20499, and 20700 falls through to 20000-29999.
  int first;
  int last;
  const char* text;
} kLevel2Texts[] = {
    {10010, 10010, kPlayFailed},  {13000, 13009, kPlayFailed},
    {11000, 11000, kInternal},    {11300, 11300, kInternal},
    {10000, 19999, kFault},       {20101, 20101, kNoNetwork},
    {20408, 20408, kNoNetwork},   {20504, 20504, kNoNetwork},
    {20102, 20102, kBadResource}, {20400, 20499, kBadResource},
    {28109, 28110, kBusy},        {28000, 28999, "接受我的膝盖，原谅我的伤害"},
    {20500, 20599, kNoServer},    {20000, 29999, "网络被很卡很卡星人攻占"},
    {30000, 30000, kFault},       {30010, 30010, kNetworkBusy},
    {30020, 30020, kNetworkBusy}, {40001, 40002, kNoServer},
};

// What keeps a server from sending a film. The play code alone would call it damaged.
constexpr std::pair<int, const char*> kServerTexts[] = {
    {30040, "服务器证书不可信，无法播放"},
    {31401, "服务器拒绝访问，请检查用户名和密码"},
    {31408, kBusy},
    {31502, kBusy},
    {31503, kBusy},
    {31504, kBusy},
};

// Shares no code with kPasswordCodes. -4007 and -3008 have no row in kPlayCodeTexts, so their
// message comes from the second-level code or is the apology.
constexpr int kCodesWithoutRetry[] = {-4007, -4005, -4002, -4001, -3008, -3005,
                                      -3004, -3003, -2005, -2004, -2001, -308};
constexpr int kPasswordCodes[] = {-2003, -2002, -107};

}  // namespace

// For example, 1006 with 31503 gives the busy text, 1006 with 31404 the damaged one, and 7 with 0
// matches nothing and gives the apology.
QString getDetailErrorMsg(int64_t playerCode, int64_t level2) {
  for (const auto& [code, text] : kServerTexts) {
    if (code == level2) return text;
  }
  for (const auto& [code, text] : kPlayCodeTexts) {
    if (code == playerCode) return text;
  }
  // Reached only when the play code has no text of its own: 1006 with 20408 still tells of a
  // damaged file.
  for (const auto& row : kLevel2Texts) {
    if (level2 >= row.first && level2 <= row.last) return row.text;
  }
  return kApology;
}

// A code in neither list, even an unknown one, leaves the viewer the retry.
ErrorPanel errorPanelFor(int64_t playerCode) {
  if (std::ranges::count(kCodesWithoutRetry, playerCode)) return ErrorPanel::WithoutRetry;
  return std::ranges::count(kPasswordCodes, playerCode) ? ErrorPanel::Password
                                                        : ErrorPanel::WithRetry;
}
