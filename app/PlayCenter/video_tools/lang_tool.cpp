/*
 * Translates audio languages through a fixed table, and separately through a map that belongs to
 * the playing video. The static methods read only the table, the others only the map, which
 * updateLangDicCode replaces whole.
 */
#include "app/PlayCenter/video_tools/lang_tool.h"

namespace {

// A language's id is its place here, from 1.
constexpr struct {
  const char* code;
  const char* name;
} kLanguages[] = {
    {"guoyu", "国语"}, {"yue", "粤语"}, {"chuan", "川话"}, {"tai", "台湾"},
    {"min", "闽南"},   {"en", "英语"},  {"ja", "日语"},    {"kr", "韩语"},
    {"in", "印度"},    {"ru", "俄语"},  {"fr", "法语"},    {"de", "德语"},
    {"it", "意语"},    {"es", "西语"},  {"po", "葡语"},    {"th", "泰语"},
};

}  // namespace

VideoLangTool* VideoLangTool::sharedInstance() {
  static auto* instance = new VideoLangTool;
  return instance;
}

QString VideoLangTool::transLangCode2Id(const QString& code) {
  const qsizetype index = allLangCodes().indexOf(code);
  // "guoyu" in row 0 gives "1"; a row inserted before others would shift their ids.
  return index < 0 ? QString() : QString::number(index + 1);
}

QString VideoLangTool::transName2langcode(const QString& name) {
  if (name == "普通话") return "guoyu";
  // "default" has no row, so it has no id either.
  if (name == "未知") return "default";
  for (const auto& language : kLanguages) {
    if (name == language.name) return language.code;
  }
  return {};
}

QStringList VideoLangTool::allLangCodes() {
  QStringList codes;
  for (const auto& language : kLanguages) codes << language.code;
  return codes;
}

QString VideoLangTool::langForLangCode(const QString& code) const {
  const QStringList names = mLangCodeDic.keys(code);
  // Names can share a code; keys come in name order, and the last one wins.
  return names.isEmpty() ? QString() : names.last();
}
