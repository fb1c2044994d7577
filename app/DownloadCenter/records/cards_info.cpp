/*
 * Turns the service's answers into cards keyed by episode number and looks them up by episode,
 * position or video id. A parse method names the list in the answer, the first episode number and
 * a reader that knows the item's keys; add then stores the cards. The total and page count are
 * kept beside the map and come from the answer, not from the cards stored. Order matters for
 * trailers: they are numbered from the current total, so the episodes' total has to be set before
 * them.
 */
#include "app/DownloadCenter/records/cards_info.h"

#include <algorithm>

#include "sdk/values/safe_value.h"
#include "sdk/values/time_texts.h"

using namespace operation_limits;

namespace {

constexpr int kMostTidbits = 9;
constexpr int kMostRelatedShows = 8;
constexpr int kMostRelatedVideos = 12;

QVariantList listOf(const QVariant& dictionary, const char* key) {
  return MVHD_arrayValueForKey(dictionary, key).toList();
}

// The answers name the video id and the picture differently, so the caller passes both keys. The
// title also serves as the display text until a reader replaces it.
MPCard cardOf(const QVariant& item, const char* vidKey, const char* imgKey) {
  MPCard card;
  card.title = card.display = MVHD_stringValueForKey(item, "title");
  card.category = MVHD_stringValueForKey(item, "category");
  card.vid = MVHD_stringValueForKey(item, vidKey);
  card.img = MVHD_stringValueForKey(item, imgKey);
  return card;
}

MPCard playlistCard(const QVariant& item) {
  MPCard card = cardOf(item, "id", "thumbnail");
  if (listOf(item, "operation_limit").contains(QString(kDownloadDisabled))) {
    card.operationLimit = kDownloadDisabled;
  }
  return card;
}

MPCard showCard(const QVariant& item) {
  MPCard card = cardOf(item, "videoid", "thumburl");
  // value(0) yields an invalid QVariant for an empty list, where indexing would be out of range.
  card.lang = presentText(MVHD_stringValueForKey(listOf(item, "audiolang").value(0), "lang"));
  card.operationLimit = praseDownloadStatus(listOf(item, "download_status"));
  return card;
}

MPCard singleCard(const QVariant& item) {
  MPCard card = cardOf(item, "videoid", "thumburl");
  card.display = MVHD_stringValueForKey(item, "display");
  card.lang = MVHD_stringValueForKey(item, "lang");
  return card;
}

MPCard trailerCard(const QVariant& item) { return cardOf(item, "videoid", "thumbnail"); }

MPCard relatedShowCard(const QVariant& item) { return cardOf(item, "codeId", "vPicUrl"); }

MPCard clipCard(const QVariant& item) {
  MPCard card = cardOf(item, "codeId", "picUrl");
  card.duration = TimeTool::formatTimeByStr(MVHD_floatValueForKey(item, "totalTime"));
  return card;
}

}  // namespace

QString praseDownloadStatus(const QVariantList& permissions) {
  // The order of this list is the ranking: for DISABLED and VIP_ALLOW together, VIP_ALLOW is found
  // first and returned.
  for (const QString permission : {kAllow, kVipAllow, kDisabled}) {
    if (permissions.contains(permission)) return permission;
  }
  return {};
}

void MPCardsInfo::parseFidVideos(const QVariantMap& answer, int page, int pageCount) {
  parsePage(answer, "videos", page, pageCount, playlistCard);
}

void MPCardsInfo::parseShowsVideos(const QVariantMap& answer, int page, int pageCount) {
  // Without a text as total the whole page is dropped, cards included.
  if (isText(answer["total"])) parsePage(answer, "results", page, pageCount, showCard);
}

void MPCardsInfo::parseOneVideo(const QVariantMap& video) {
  // A total of 1 lets trailers parsed later start at episode 2.
  total = countPage = 1;
  add({video}, 1, MPCard::kFeature, singleCard);
}

void MPCardsInfo::parsePrevueVideos(const QVariantMap& answer) {
  const QVariantList items = listOf(answer, "results");
  if (items.isEmpty() || !isText(answer["total"])) return;
  // Episodes and trailers share one numbering. After 81 episodes the first trailer is 82, and 5
  // trailers raise the total to 86. A second call would append after those again.
  const int64_t before = total;
  add(items, before + 1, MPCard::kTrailer, trailerCard);
  setTotal(before + MVHD_intValueForKey(answer, "total"), kPageSize);
}

void MPCardsInfo::parseTidbitsVideos(const QVariantMap& answer) {
  parseRelated(answer, kMostTidbits, MPCard::kTidbit);
}

void MPCardsInfo::parseShowAboutVideos(const QVariantMap& answer) {
  parseRelated(answer, kMostRelatedShows, MPCard::kAboutShow);
}

void MPCardsInfo::parseFidAboutVideos(const QVariantMap& answer) {
  parseRelated(answer, kMostRelatedVideos, MPCard::kAboutPlaylist);
}

void MPCardsInfo::parseSingleAboutVideos(const QVariantMap& answer) {
  parseRelated(answer, kMostRelatedVideos, MPCard::kAboutVideo);
}

void MPCardsInfo::parsePage(const QVariantMap& answer, const char* list, int page, int pageCount,
                            Reader read) {
  const QVariantList items = listOf(answer, list);
  if (items.isEmpty() || pageCount < 1) return;
  // Later pages keep the known total, so trailers already counted in it survive; page 1 sets it
  // afresh.
  if (page == 1 || total == 0) setTotal(MVHD_integerValueForKey(answer, "total"), pageCount);
  // Pages count from 1: page 2 with 40 per page starts at episode 41. The 64-bit product cannot
  // overflow for int arguments.
  add(items, (int64_t{page} - 1) * pageCount + 1, MPCard::kFeature, read);
}

void MPCardsInfo::parseRelated(const QVariantMap& answer, int most, MPCard::Kind kind) {
  // Numbering starts at 1, so on an object that already holds episodes this would overwrite them.
  // The total and page count are left alone.
  add(listOf(answer, "data").mid(0, most), 1, kind,
      kind == MPCard::kAboutShow ? relatedShowCard : clipCard);
}

// An item that is no dictionary leaves a gap.
void MPCardsInfo::add(const QVariantList& items, int64_t firstEpisode, MPCard::Kind kind,
                      Reader read) {
  // The bound on the episode number keeps the cast below from overflowing.
  for (qsizetype i = 0; i < items.size() && firstEpisode + i <= INT32_MAX; ++i) {
    if (!isDictionary(items[i])) continue;
    MPCard card = read(items[i]);
    card.episode = static_cast<int32_t>(firstEpisode + i);
    card.trailer = kind;
    // Parsing a page again replaces its cards rather than doubling them.
    listMPCard[card.episode] = card;
  }
}

void MPCardsInfo::setTotal(int64_t count, int pageSize) {
  constexpr int64_t kMost = INT32_MAX / 2;  // leaves room for sums of episodes and pages
  total = static_cast<int32_t>(std::clamp<int64_t>(count, 0, kMost));
  // Rounds up without first adding to the total: 81 at 40 per page is 2 full pages and a rest, so
  // 3. The page size must be at least 1.
  countPage = total / pageSize + (total % pageSize != 0);
}

const MPCard* MPCardsInfo::cardOfEpisode(int64_t episode) const {
  // A number too large for int would otherwise be cut and might hit a different episode.
  if (!std::in_range<int>(episode)) return nullptr;
  const auto found = listMPCard.constFind(static_cast<int>(episode));
  return found == listMPCard.cend() ? nullptr : &*found;
}

const MPCard* MPCardsInfo::card(int64_t index) const {
  if (const MPCard* exact = cardOfEpisode(index + 1)) return exact;
  // Rounds the position up to a full page: if position 39 is missing, this looks for episode 42,
  // and for position 0 it looks for episode 2.
  return cardOfEpisode((index + kPageSize - 1) / kPageSize * kPageSize + 2);
}

// Takes an episode number to skip but returns a position, which is one less. The map is walked in
// ascending order, so of several cards with the same id the lowest episode wins. An empty id is
// refused, as it would match cards that have none.
int MPCardsInfo::locateCardRemoveIndex(const QString& vid, int fromIndex) const {
  if (vid.isEmpty()) return -1;
  for (const MPCard& each : listMPCard) {
    if (each.vid == vid && each.episode != fromIndex) return each.episode - 1;
  }
  return -1;
}

const MPCard* MPCardsInfo::getCurrentCard(const QString& vid) const {
  const int index = locateCard(vid);
  return index < 0 ? nullptr : card(index);
}

const MPCard* MPCardsInfo::getNextCardRemoveIndex(const QString& vid, int fromIndex) const {
  const int index = locateCardRemoveIndex(vid, fromIndex);
  // Goes through card, so if the id is found at episode 40 and 41 is missing, episode 42 is tried.
  return index < 0 ? nullptr : card(index + 1);
}

const MPCard* MPCardsInfo::getLastCard() const {
  return listMPCard.isEmpty() ? nullptr : &listMPCard.last();
}

// The member pointer selects the text to copy; gaps in the episodes stay gaps in the result.
EpisodeTexts MPCardsInfo::column(QString MPCard::*text) const {
  EpisodeTexts texts;
  for (const MPCard& each : listMPCard) texts[each.episode] = each.*text;
  return texts;
}
