/*
 * Finds the message for an error number and converts between maps and texts of pairs. Playback
 * errors are spread into a hash for lookup by text, while request errors are searched in their
 * table at each call.
 */
#include "player/playerengine/base/player_constant.h"

#include "player/playercore/support/core_utility.h"
#include "sdk/values/safe_value.h"

namespace {

// Both ends belong to the range, and a single code has the same number twice.
struct CodeRange {
  int first;
  int last;
  const char* message;
};

// The ranges do not overlap, so no row overwrites another's message in the hash. Gaps are left
// without an entry: 31404 has its own, 31405 has none.
constexpr CodeRange kVideoErrors[] = {
    {10000, 10000, "播放器内部错误"},
    {11000, 11009, "设置播放源失败"},
    {11010, 11019, "打开视频失败"},
    {11020, 11200, "准备播放失败"},
    {11300, 11300, "启动播放源失败"},
    {11600, 11600, "读取视频信息失败"},
    {12000, 12000, "跳转位置无效"},
    {12010, 12010, "跳转失败"},
    {13000, 13000, "读取视频数据失败"},
    {13010, 13010, "解码失败"},
    {14000, 14000, "播放中网络出错"},
    {14001, 14001, "视频提前结束"},
    {14002, 14002, "视频编码中途改变"},
    {16001, 16001, "不支持硬件解码"},
    {30000, 30000, "下载视频数据失败"},
    {30010, 30010, "起播超时"},
    {30020, 30020, "缓冲超时"},
    {30030, 30030, "视频地址无效"},
    {30040, 30040, "服务器证书不可信"},
    {31001, 31341, "下载视频数据失败"},
    {31400, 31403, "视频服务器拒绝请求"},
    {31404, 31404, "视频文件不存在"},
    {31408, 31504, "视频服务器出错"},
    {31601, 31612, "下载视频数据失败"},
    {31910, 31910, "起播时连接服务器超时"},
    {31920, 31920, "播放中连接服务器超时"},
    {32910, 32910, "起播时等待数据超时"},
    {32920, 32920, "播放中等待数据超时"},
    {33000, 33504, "调度服务器出错"},
    {33910, 33910, "起播时请求超时"},
    {33920, 33920, "播放中请求超时"},
    {36000, 36000, "读写缓存文件失败"},
    {48001, 48001, "没有可播放的地址"},
};

// Every row here holds a single code, so the order of the rows does not affect the result.
constexpr CodeRange kRequestErrors[] = {
    {400, 400, "请求播放信息失败"},       {20101, 20101, "请求超时"},
    {20102, 20102, "无法解析返回的数据"}, {25001, 25001, "播放服务内部错误"},
    {26001, 26001, "请求参数有误"},       {26003, 26003, "客户端校验未通过"},
    {26004, 26004, "客户端无权播放"},     {27001, 27001, "请求地址无效"},
    {27002, 27002, "不支持的请求地址"},   {27006, 27006, "域名解析失败"},
    {27007, 27007, "重定向次数过多"},     {27008, 27008, "资源不可用"},
    {27010, 27010, "重定向的地址不存在"}, {27012, 27012, "身份验证已取消"},
    {27013, 27013, "需要身份验证"},       {27022, 27022, "需要安全连接"},
    {27100, 27100, "文件不存在"},         {27101, 27101, "地址指向的是文件夹"},
    {27102, 27102, "没有读取权限"},       {27103, 27103, "返回的数据过大"},
    {27300, 27300, "读写文件失败"},       {27301, 27301, "通话中无法联网"},
    {27302, 27302, "请求内容无法重发"},   {27303, 27303, "后台传输失败"},
    {27900, 27900, "其它网络错误"},       {27901, 27901, "没有网络连接"},
    {27902, 27902, "找不到服务器"},       {27903, 27903, "无法连接服务器"},
    {27904, 27904, "网络连接中断"},       {27905, 27905, "安全连接失败"},
    {27906, 27906, "服务器证书不可信"},   {27907, 27907, "不允许使用移动数据"},
    {27908, 27908, "漫游时无法联网"},     {27909, 27909, "请求已取消"},
    {28109, 28109, "网络需要先登录"},     {28110, 28110, "请求被网络拦截"},
    {29999, 29999, "设备未联网"},
};

}  // namespace

// Built at the first call and kept until the program ends, so the reference stays valid. Each code
// of a range gets its own key: 11000 to 11009 becomes ten entries with one message.
const QHash<QString, QString>& MXEnginePlayerConstant::videoErrorInfo() {
  static const auto table = [] {
    QHash<QString, QString> messages;
    for (const auto& [first, last, message] : kVideoErrors) {
      for (int code = first; code <= last; ++code) messages[QString::number(code)] = message;
    }
    return messages;
  }();
  return table;
}

QString MXEnginePlayerConstant::networkErrorMsgWithErrorCode(int64_t code) {
  // HTTP statuses are carried as 20000 plus the status, so 20404 is reported as 404. No row of the
  // table lies in this range.
  if (code >= 20400 && code <= 20599) {
    return QString("请求移动接口失败，HTTP返回 %1").arg(code - 20000);
  }
  for (const auto& [first, last, message] : kRequestErrors) {
    if (code >= first && code <= last) return message;
  }
  // A code that matches no row still gets a text, so callers need not check for an empty one.
  return "网络异常，未知错误";
}

QVariantMap MXEnginePlayerConstant::parseStringToDicWithinputStr(const QString& text,
                                                                 const QString& separator,
                                                                 const QString& assignment) {
  return parsePairs(text, separator, assignment);
}

// The map is sorted by key, so the pairs come out in that order whatever the order of insertion:
// "b" added before "a" is still written after it. The separator stands only between pairs, not
// after the last.
QString MXEnginePlayerConstant::convertDicToStringWithInputDic(const QVariantMap& pairs,
                                                               const QString& separator) {
  QStringList pieces;
  for (const auto& [key, value] : pairs.asKeyValueRange()) pieces << key + '=' + textOf(value);
  return presentText(pieces.join(separator));
}
