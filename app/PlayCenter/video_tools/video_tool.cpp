/*
 * Names video categories from a fixed table, and decides from the remote configuration whether
 * hardware decoding may be used.
 */
#include "app/PlayCenter/video_tools/video_tool.h"

#include <QDebug>

#include "app/ConfigCenter/prismo/online_config.h"
#include "sdk/values/safe_value.h"

namespace {

constexpr std::pair<int, const char*> kCategories[] = {
    {84, "纪录片"},  {85, "综艺"},  {86, "娱乐"},      {87, "教育"},  {88, "旅游"},
    {89, "时尚"},    {90, "亲子"},  {91, "资讯"},      {92, "原创"},  {94, "搞笑"},
    {95, "音乐"},    {96, "电影"},  {97, "电视剧"},    {98, "体育"},  {99, "游戏"},
    {100, "动漫"},   {102, "广告"}, {103, "生活"},     {104, "汽车"}, {105, "科技"},
    {171, "微电影"}, {172, "网剧"}, {173, "自制栏目"}, {174, "拍客"}, {175, "创意视频"},
    {176, "自拍"},   {177, "少儿"}, {178, "文化"},
};

}  // namespace

QString MirvoVideoTool::transCategory(int64_t category) {
  // The numbers have gaps, such as 93 and 101, so they are searched for and cannot serve as
  // indexes.
  for (const auto& [number, name] : kCategories) {
    if (number == category) return name;
  }
  return {};
}

bool MirvoVideoTool::hardwareDecodeSupported() {
  const QString demand =
      Vantor::getConfigByGroupName("play_scheme_config", "software_decode_enable", {});
  // Only a setting that converts to zero leaves hardware decoding on; any other number turns it
  // off.
  if (MVHD_asLongLong(demand) == 0) return true;
  qInfo() << "software decoding is demanded";
  return false;
}
