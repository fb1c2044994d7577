#include "player/playerengine/playinfo/play_model.h"

#include <QSet>

#include <algorithm>

#include "sdk/values/safe_value.h"

namespace {

QString textIn(const QVariant& node, const QString& key) {
  return textOf(MVHD_safeObjectForKey(node, key));
}

QVariantList listIn(const QVariant& node, const QString& key) {
  return MVHD_arrayValueForKey(node, key).toList();
}

}  // namespace

MXEMirvoPlayModel::MXEMirvoPlayModel(const QVariantMap& dataObject, const QString& askedId,
                                     bool isLocal)
    : data(dataObject), isLocalPlay(isLocal) {
  const QVariant video = data.value("video");
  vid = textIn(video, "encodeid");
  if (vid.isEmpty()) vid = askedId;
  mTitle = textIn(video, "title");
  ctype = presentText(textIn(video, "ctype"));
  seconds = amountIn(video, "seconds");
  mShowId = textIn(data.value("show"), "encodeid");
  psid = textIn(data.value("ups"), "psid");
  trialTime = amountIn(data.value("trial"), "time");

  const QVariant dvd = data.value("dvd");
  head = amountIn(dvd, "head");
  tail = amountIn(dvd, "tail");
  for (const QVariant& node : listIn(dvd, "audiolang")) {
    mLanguages.append({textIn(node, "lang"), textIn(node, "langcode"), textIn(node, "vid")});
  }
  for (const QVariant& node : listIn(data, "stream")) {
    if (auto stream = MXEUpsNodeStreamModel::read(node, seconds, isLocal)) mStreams << *stream;
  }
  for (const QVariant& node : listIn(data, "subtitle")) {
    const QString url = playableAddress(textIn(node, "url"), isLocal);
    if (!url.isNull()) mSubtitles.append({textIn(node, "subtitle_lang"), url});
  }
}

bool MXEMirvoPlayModel::choose(const QString& languageWish, const QString& qualityWish) {
  mLangcode = chooseLanguage(codeOfLanguage(languageWish));
  mQuality = chooseQuality(qualityWish);
  return currentStreamModel();
}

QString MXEMirvoPlayModel::chooseLanguage(const QString& wish) const {
  QStringList inOrder;
  for (const MXEUpsNodeStreamModel& stream : mStreams) {
    if (mayPlay(stream.quality)) inOrder << stream.audio_lang;
  }
  // The server decides how long both lists are.
  const QSet<QString> offered(inOrder.begin(), inOrder.end());
  if (!wish.isEmpty() && offered.contains(wish)) return wish;
  for (const Language& language : mLanguages) {
    if (language.vid == vid && offered.contains(language.langcode)) return language.langcode;
  }
  return inOrder.value(0);
}

QString MXEMirvoPlayModel::chooseQuality(const QString& wish) const {
  const QStringList& ranks = risingQualities();
  const qsizetype wished = ranks.indexOf(ranks.contains(wish) ? wish : "mp4");
  const QStringList offered = offeredQualities();
  QString best = offered.value(0);
  for (const QString& name : offered) {
    if (ranks.indexOf(name) <= wished) best = name;
  }
  return best;
}

const MXEUpsNodeStreamModel* MXEMirvoPlayModel::currentStreamModel() const {
  return streamOf(mQuality);
}

bool MXEMirvoPlayModel::isLive() const {
  const MXEUpsNodeStreamModel* stream = currentStreamModel();
  return !isLocalPlay && stream && stream->segs.isEmpty() && stream->milliseconds == 0;
}

QString MXEMirvoPlayModel::codeOfLanguage(const QString& wish) const {
  const auto named = std::ranges::find(mLanguages, wish, &Language::lang);
  return wish.isEmpty() || named == mLanguages.end() ? wish : named->langcode;
}

bool MXEMirvoPlayModel::offersLanguage(const QString& code) const {
  return std::ranges::any_of(mStreams, [&](const MXEUpsNodeStreamModel& stream) {
    return stream.audio_lang == code && mayPlay(stream.quality);
  });
}

const MXEMirvoPlayModel::Language* MXEMirvoPlayModel::listedLanguage(const QString& code) const {
  const auto found = std::ranges::find(mLanguages, code, &Language::langcode);
  return code.isEmpty() || found == mLanguages.end() ? nullptr : &*found;
}

QString MXEMirvoPlayModel::otherVideoIn(const QString& code) const {
  const Language* listed = listedLanguage(code);
  return offersLanguage(code) || !listed || listed->vid == vid ? QString() : listed->vid;
}

QStringList MXEMirvoPlayModel::offeredQualities() const {
  QStringList offered;
  for (const QString& name : risingQualities()) {
    if (mayPlay(name) && streamOf(name)) offered << name;
  }
  if (offered.size() > 1) offered.removeOne("3gphd");
  return offered;
}

bool MXEMirvoPlayModel::listsQuality(const QString& name) const {
  const QVariant lists = MVHD_safeObjectForKey(data.value("video"), "stream_types");
  const auto hasIt = [&](const QVariant& type) {
    return qualityOfStreamType(textOf(type)) == name;
  };
  return !name.isEmpty() && mayPlay(name) && std::ranges::any_of(listIn(lists, mLangcode), hasIt);
}

const MXEUpsNodeStreamModel* MXEMirvoPlayModel::streamOf(const QString& name) const {
  const MXEUpsNodeStreamModel* best = nullptr;
  for (const MXEUpsNodeStreamModel& stream : mStreams) {
    if (stream.audio_lang != mLangcode || stream.quality != name) continue;
    if (!best || stream.isPreferredTo(*best)) best = &stream;
  }
  return best;
}

QString MXEMirvoPlayModel::subtitleUrl() const {
  const auto spoken = std::ranges::find(mSubtitles, mLangcode, &Subtitle::lang);
  return spoken != mSubtitles.end() ? spoken->url : mSubtitles.value(0).url;
}

std::optional<MXCoreURLItems> MXEMirvoPlayModel::videoURLsWithQuality(const QString& name) const {
  const MXEUpsNodeStreamModel* stream = streamOf(name);
  return stream ? stream->urlItems() : MXCoreURLItems();
}
