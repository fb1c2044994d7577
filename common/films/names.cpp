/*
 * Reads from the names of files and folders what they hold: show, season, episode, year, language,
 * or whether they are extras, parts or a camera's. Names first pass through shownName(), which
 * keeps hyphens and brackets, or through folded(), which leaves plain words, and each pattern is
 * written for one of these forms. Named groups carry the findings into readMatch(), which fills an
 * EpisodeName. episodeName() and seasonName() judge a name by itself, while countedNames()
 * compares the names of a folder to find numbers that have no mark. Patterns are static in their
 * functions, so each is compiled once, at its first use.
 */
#include "common/films/names.h"

#include <glib.h>

#include <algorithm>
#include <map>
#include <memory>
#include <set>
#include <sstream>

#include "common/films/name_text.h"
#include "common/osal/ascii_text.h"
#include "common/osal/number_text.h"

namespace service {
namespace {

// A Perl regular expression that ignores case, in all scripts. It would read beyond the end of what
// is no UTF-8, so names that people's drives hold are made valid first.
class Pattern {
 public:
  // Owns GLib's result of one match. mReplaced is declared before mInfo, so the text that GLib
  // points into is there first and goes last.
  class Match {
   public:
    // The text must outlive it.
    Match(const GRegex* regex, const std::string& text)
        : mReplaced(isUtf8(text) ? "" : validUtf8(text)) {
      GMatchInfo* info = nullptr;
      // GLib hands out the info even when nothing matched, so it is owned in either case.
      g_regex_match(regex, mReplaced.empty() ? text.c_str() : mReplaced.c_str(),
                    GRegexMatchFlags(0), &info);
      mInfo.reset(info);
    }
    Match(const Match&) = delete;  // GLib keeps the text's address
    Match& operator=(const Match&) = delete;

    explicit operator bool() const { return g_match_info_matches(mInfo.get()); }
    std::string operator[](const char* group) const {
      // Null for a group that took no part in the match or that the pattern lacks, which becomes
      // an empty text. readMatch() relies on this, as few patterns have all its groups.
      const std::unique_ptr<char, decltype(&g_free)> text(
          g_match_info_fetch_named(mInfo.get(), group), g_free);
      return text ? text.get() : "";
    }

   private:
    const std::string mReplaced;  // a text that is no UTF-8
    std::unique_ptr<GMatchInfo, decltype(&g_match_info_unref)> mInfo{nullptr, g_match_info_unref};
  };

  explicit Pattern(const std::string& text)
      : mRegex(g_regex_new(text.c_str(), kOptions, GRegexMatchFlags(0), nullptr)) {}

  // The result is built in place at the caller, as a Match can't be copied.
  Match match(const std::string& text) const { return Match(mRegex, text); }
  bool isIn(const std::string& text) const { return static_cast<bool>(match(text)); }
  std::string removedFrom(const std::string& text) const {
    // Calls itself once at most, since the replaced text is valid.
    if (!isUtf8(text)) return removedFrom(validUtf8(text));
    const std::unique_ptr<char, decltype(&g_free)> rest(
        g_regex_replace_literal(mRegex, text.c_str(), -1, 0, "", GRegexMatchFlags(0), nullptr),
        g_free);
    // If the replacing fails, the text stays whole.
    return rest ? rest.get() : text;
  }

 private:
  // DUPNAMES lets the alternatives of a pattern use the same group names, such as "season". The
  // one that matched is read.
  static constexpr auto kOptions =
      GRegexCompileFlags(G_REGEX_CASELESS | G_REGEX_OPTIMIZE | G_REGEX_DUPNAMES);
  GRegex* const mRegex;  // never freed, as the patterns last as long as the program
};

// Between a word and its neighbours. "\b" would see no end between "第" and "S01".
#define WORD(text) "(?<![a-z0-9])(?:" text ")(?![a-z0-9])"
// Five signs reach 999, as in "九百九十九".
#define NUMERAL "(?:\\d{1,4}|[零一二三四五六七八九十百]{1,5})"
#define SEASON "(?:season|staffel|saison|temporada|stagione|сезон)"
// Of a file with several episodes: "E02", "-E02" or "-02".
#define FURTHER(sign) "(?:(?:[ +&-]*" sign "|-)(?<last>\\d{1,3}))*"

// Takes what NUMERAL lets through: digits or Chinese signs. A digit waits until a unit multiplies
// it or the end adds it. "二十三" gives 2 * 10 + 3 = 23, and "一百零五" gives 100 + 0 + 5.
int numberIn(const std::string& numeral) {
  if (const auto number = ParseInteger(numeral)) return static_cast<int>(*number);
  constexpr std::string_view kDigits[] = {"零", "一", "二", "三", "四",
                                          "五", "六", "七", "八", "九"};
  // Each of these signs takes as many bytes in UTF-8, so the text can be cut in equal pieces.
  constexpr size_t kBytes = kDigits[0].size();
  int total = 0, digit = 0;
  for (size_t at = 0; at < numeral.size(); at += kBytes) {
    const std::string_view sign = std::string_view(numeral).substr(at, kBytes);
    const int unit = sign == "十" ? 10 : sign == "百" ? 100 : 0;
    if (unit > 0) {
      // A unit without a digit before it counts once: "十二" is 10 + 2.
      total += std::max(digit, 1) * unit;
      digit = 0;
    } else {
      digit = static_cast<int>(std::ranges::find(kDigits, sign) - kDigits);
    }
  }
  return total + digit;
}

std::string withoutEnd(const std::string& text) {
  // Closing brackets stay, as in "Film (2010)". If nothing else is left, npos + 1 is 0 and the
  // result is empty.
  return text.substr(0, text.find_last_not_of(" -,_:[({") + 1);
}

std::string withoutEdges(const std::string& text) {
  const size_t first = text.find_first_not_of(" -.,_:[](){}");
  return first == text.npos ? "" : withoutEnd(text.substr(first));
}

// What a release's name says about its picture and its makers. "Proper" may also be a title's word.
std::string withoutRelease(const std::string& title) {
  // Cuts from the first such word to the end, with the blanks and brackets before it: "Film
  // [1080p] x" becomes "Film". A name that begins with one becomes empty.
  static const Pattern release("[ (\\[-]*" WORD(
      "\\d{3,4}[pi]|uhd|blu-?ray|web-?dl|webrip|hdtv|dvdrip|b[dr]rip|"
      "[xh] ?26[45]|hevc|remux|ma10p|(?:cd|dis[ck]) ?\\d|(?-i:PROPER|REPACK)") ".*$");
  return withoutEnd(release.removedFrom(title));
}

// The first year from 1900 to 2099, or an empty text. Digits on either side rule it out, so
// "20100" has none.
std::string yearIn(const std::string& name) {
  static const Pattern year("(?<!\\d)(?<year>(?:19|20)\\d\\d)(?![\\dp])");
  return year.match(name)["year"];
}

EpisodeName readMatch(const Pattern::Match& match) {
  EpisodeName name{.show = withoutEdges(match["show"]),
                   .title = withoutRelease(withoutEdges(match["title"]))};
  // A year alone is no title of an episode.
  if (name.title == yearIn(name.title)) name.title.clear();
  if (const std::string season = match["season"]; !season.empty()) name.season = numberIn(season);
  if (const std::string number = match["number"]; !number.empty()) name.number = numberIn(number);
  // The group may repeat, and its last turn is kept: "E01E02E03" gives 1 as the number and 3 as
  // the last.
  if (const std::string last = match["last"]; !last.empty()) name.last = numberIn(last);
  // A range must go upwards. An unset last compares as less than a number, so it simply stays
  // unset.
  if (name.last <= name.number) name.last.reset();
  return name;
}

// The makers' name before an animation's.
std::string withoutMakers(const std::string& name) {
  // The brackets must hold something other than digits, so "[02] Show" keeps its number, and
  // something must follow them, so the name never becomes empty.
  static const Pattern makers("^\\[[^\\]]*[^\\]\\d][^\\]]*\\] *(?=.)");
  return makers.removedFrom(name);
}

// As cameras, phones and daily shows put it into their names.
bool hasDate(const std::string& name) {
  // The second separator must repeat the first, even if that is none: "2019-05-07" and "20190507"
  // are dates, "2019-05.07" isn't.
  static const Pattern date(
      "(?<!\\d)(?:19|20)\\d\\d([-. ]?)(?:0\\d|1[0-2])\\1(?:[0-2]\\d|3[01])(?!\\d)");
  return date.isIn(name);
}

// How many bytes all names begin with, whatever the case of ASCII letters. Needs at least one
// name. Digits at the end are given back, as "Show 10" and "Show 11" share "Show 1" but count from
// "10".
size_t sharedStart(const std::vector<std::string>& names) {
  size_t length = names[0].size();
  for (const std::string& name : names) {
    const auto differs = std::ranges::mismatch(
        names[0], name, [](char a, char b) { return LowerCase(a) == LowerCase(b); });
    length = std::min<size_t>(length, differs.in1 - names[0].begin());
  }
  while (length > 0 && g_ascii_isdigit(names[0][length - 1])) --length;
  return length;
}

// Empty unless all of them count on.
std::vector<EpisodeName> countAll(const std::vector<std::string>& shown) {
  if (shown.size() < 2) return {};
  const size_t start = sharedStart(shown);
  // "01", "01-02" or "1of6".
  static const Pattern counted(
      "^(?<number>\\d+)(?:-(?<last>\\d{1,3})(?![a-z0-9])| ?of ?\\d+)?(?<title>.*)$");

  std::vector<EpisodeName> episodes;
  std::set<int> numbers;
  std::set<std::string> years;
  for (const std::string& name : shown) {
    // The digits may reach the end of the name, where the search finds nothing.
    const size_t end = std::min(name.find_first_not_of("0123456789", start), name.size());
    const auto number = ParseInteger(name.substr(start, end - start));
    const std::string rest = name.substr(end);
    // One name without a short number at this place, or with a year there, rules out the whole
    // list.
    if (!number || end - start > 4 || !yearIn(name.substr(start, 4)).empty()) return {};
    if (hasDate(name) || isCameraName(name)) return {};
    // Two files with the same number aren't counted episodes.
    if (!numbers.insert(static_cast<int>(*number)).second) return {};
    // A name without a year adds an empty text, so the set has one entry if none has a year or all
    // have the same.
    years.insert(yearIn(rest));
    const std::string counting = name.substr(start);
    episodes.push_back(readMatch(counted.match(counting)));
  }
  constexpr int kMostLeftOut = 3;  // so many times as many numbers as files
  // 1, 2 and 9 span 8, within 3 * 3, and count on. 1 and 8 span 7, more than 3 * 2, and don't.
  const bool countOn =
      *numbers.rbegin() - *numbers.begin() <= kMostLeftOut * static_cast<int>(numbers.size());
  // Films of several years whose titles begin with a number.
  return countOn && years.size() == 1 ? episodes : std::vector<EpisodeName>();
}

}  // namespace

std::string shownName(const std::string& name) {
  std::string shown = validUtf8(name);
  // Dots separate words just where no blank does: "Show.S01E02" becomes "Show S01E02", but "Mr.
  // Film 2" keeps its dot.
  const bool hasBlanks = shown.find(' ') != shown.npos;
  std::ranges::replace_if(
      shown, [&](char c) { return c == '_' || (c == '.' && !hasBlanks); }, ' ');
  std::istringstream words(shown);
  std::string joined;
  for (std::string word; words >> word;) joined += (joined.empty() ? "" : " ") + word;
  // A name such as "___" would leave nothing, so it is shown as it is.
  return joined.empty() ? validUtf8(name) : joined;
}

std::string titleName(const std::string& name) {
  const std::string shown = shownName(name);
  const std::string title = withoutRelease(shown);
  // A name that begins with a release's words, such as "1080p", is kept rather than shown empty.
  return title.empty() ? shown : title;
}

// A key that sorts numbers by value when compared as text: "Show 2" gets 19 zeros before its digit
// and "Show 10" gets 18, so 2 comes first. Longer runs than 20 digits get none.
std::string naturalKey(const std::string& name) {
  constexpr size_t kDigits = 20;
  const std::string text = folded(name);
  std::string key;
  for (size_t at = 0; at < text.size(); ++at) {
    // Pads at the first digit of a run only, or zeros would come between its digits.
    if (g_ascii_isdigit(text[at]) && (at == 0 || !g_ascii_isdigit(text[at - 1]))) {
      const size_t digits = std::min(text.find_first_not_of("0123456789", at), text.size()) - at;
      key.append(kDigits - std::min(digits, kDigits), '0');
    }
    key += text[at];
  }
  return key;
}

std::optional<EpisodeName> episodeName(const std::string& name) {
  // The show takes as little as it can, so the earliest mark in the name decides, and among marks
  // at one place the first alternative. "Show S01E02 Title" gives season 1, number 2 and the rest
  // as title.
  static const Pattern pattern(
      "^(?<show>.*?)(?:"
      "(?<![a-z0-9])s(?<season>\\d{1,2})[ .-]?ep?(?<number>\\d{1,4})" FURTHER("(?:s\\d+)?ep?")
      "(?![a-z0-9])|"
      "(?<![a-z0-9])(?<season>\\d{1,2})x(?<number>\\d{2,3})" FURTHER("(?:\\d{1,2})?x")
      "(?![a-z0-9])|"
      "(?<![a-z0-9])season (?<season>\\d{1,2})[ ,-]*episode (?<number>\\d{1,4})(?![a-z0-9])|"
      "(?:第 ?(?<season>" NUMERAL ") ?季 ?)?第 ?(?<number>" NUMERAL
      ")(?: ?集? ?[-~、至到] ?第? ?(?<last>" NUMERAL "))? ?[集话話期回]|"
      "(?<![a-z0-9])(?:ep?|(?:ep|episode|folge|серия) )(?<number>\\d{1,3})" FURTHER("ep?")
      "(?![a-z0-9])|"
      "(?<![a-z0-9])(?<number>\\d{1,3}) (?:серия)"
      ")(?<title>.*)$");
  // "[Makers] Show - 02 [1080p]" or "[Makers] Show [02][1080p]".
  static const Pattern animation(
      "^(?:\\[(?<show>[^\\]]+)\\]|(?<show>.*[^ ])) ?"
      "(?:- (?<number>\\d{2,4})(?:v\\d)?|\\[(?<number>\\d{2,4})(?:v\\d)?\\])"
      "(?= ?[\\[(]|$)");
  const std::string shown = shownName(name), bare = withoutMakers(shown);
  if (const auto match = pattern.match(bare)) return readMatch(match);
  // A bare "- 02" is too weak a sign by itself, so it counts only after a makers' name was taken
  // off.
  if (bare == shown) return {};
  const auto match = animation.match(bare);
  // "[Makers] Film - 2010" names a year, not an episode.
  return match && yearIn(match["number"]).empty() ? std::optional(readMatch(match)) : std::nullopt;
}

std::optional<EpisodeName> seasonName(const std::string& name) {
  // "2. Staffel", but neither "1-2 сезоны" nor "2 сезона", which tell how many there are.
  static const Pattern pattern(
      "^(?<show>.*?)(?:"
      "(?<![a-z0-9])(?:series|" SEASON
      ") ?(?<season>\\d{1,2})(?![a-z0-9])|"
      "(?<![a-z0-9-]|\\d - )(?<season>\\d{1,2})(?:\\.|ª|st|nd|rd|th|-?й)? ?" SEASON
      "(?![a-zа-я0-9])|"
      "(?<![a-z0-9])s(?<season>\\d{1,2})(?![a-z0-9])|"
      "第 ?(?<season>" NUMERAL
      ") ?季"
      ")(?<title>.*)$");
  // Specials have no number of their own and are season 0.
  if (folded(name) == "specials") return EpisodeName{.season = 0};
  const std::string shown = withoutMakers(shownName(name));
  const auto match = pattern.match(shown);
  return match ? std::optional(readMatch(match)) : std::nullopt;
}

// Gives one entry for each name, in the same order, or an empty list if they don't count.
std::vector<EpisodeName> countedNames(const std::vector<std::string>& names) {
  std::vector<std::string> shown;
  for (const std::string& name : names) shown.push_back(withoutMakers(shownName(name)));
  if (auto all = countAll(shown); !all.empty()) return all;

  // Episodes, and something else of their show.
  std::map<std::string, std::vector<size_t>> byStart;  // what stands before the first digit
  for (size_t i = 0; i < shown.size(); ++i) {
    if (const size_t digit = shown[i].find_first_of("0123456789"); digit != std::string::npos)
      byStart[shown[i].substr(0, digit)].push_back(i);
  }
  for (const auto& [start, places] : byStart) {
    const auto isOfShow = [&](const std::string& name) {
      return folded(name).starts_with(folded(start));
    };
    // The counted files must be more than half, and all the others must begin with the same show,
    // so a mixed folder isn't taken for one.
    if (places.size() * 2 <= names.size() || !std::ranges::all_of(shown, isOfShow)) continue;
    std::vector<std::string> counting;
    for (const size_t place : places) counting.push_back(shown[place]);
    const std::vector<EpisodeName> counted = countAll(counting);
    // "Film", "Film 2" and "Film 3" are films.
    if (std::ranges::none_of(counted, [](const auto& name) { return name.number <= 1; })) continue;
    // Files without a number keep an empty entry: of "Show 1", "Show 2" and "Show extras", the
    // third.
    std::vector<EpisodeName> episodes(names.size());
    for (size_t i = 0; i < places.size(); ++i) episodes[places[i]] = counted[i];
    return episodes;
  }
  return {};
}

NameKind kindOfFile(const std::string& name) {
  static const Pattern sample("^sample$|^sample[ -]|[ -]sample$");
  // A first disc is no extra, as it holds the film itself; discs 2 to 9 are.
  static const Pattern extra(
      "^(?:trailer|teaser|featurette|bonus|花絮|预告片?)[ -]?\\d*$|"
      "^(?:making[ -]of|behind the scenes|deleted scenes?)(?![a-z0-9])|"
      "(?<![a-z0-9])(?:nc(?:op|ed)\\d*|(?:cd|dis[ck]) ?[2-9])(?![a-z0-9])|"
      "(?<![a-z0-9])(?:trailer|teaser|featurette|making[ -]of|behind ?the ?scenes|"
      "deleted scenes?|花絮|预告片?)[ -]?\\d*[)\\]]?$|"
      "-(?:deleted|interview|scene|short|other|extra)s?$");
  // Not folded, since the patterns need the hyphen in "Film-deleted".
  const std::string shown = shownName(name);
  if (sample.isIn(shown)) return NameKind::kSample;
  return extra.isIn(shown) ? NameKind::kExtra : NameKind::kFilm;
}

NameKind kindOfFolder(const std::string& name) {
  static const Pattern sample("^samples?$");
  static const Pattern extra(
      "^(?:extras?|featurettes?|behind the scenes|making of|deleted scenes|interviews?|scenes|"
      "shorts|trailers?|bonus.*|other|clips|花絮|特典|预告片?|幕后.*)$");
  // Folded, so that "Behind.The.Scenes" and "behind the scenes" are alike.
  const std::string words = folded(name);
  if (sample.isIn(words)) return NameKind::kSample;
  return extra.isIn(words) ? NameKind::kExtra : NameKind::kFilm;
}

bool isSubtitleFolder(const std::string& name) {
  static const Pattern subtitles("^(?:subs?|subtitles?|字幕)$");
  return subtitles.isIn(folded(name));
}

bool isShelfName(const std::string& name) {
  // The whole name must fit, so "My Movies" is a shelf, but a title that merely contains "movies"
  // isn't.
  static const Pattern shelf(
      "^(?:my )?(?:movies?|films?|videos?|tv|tv ?(?:shows?|series)|shows|series|anime|cartoons?|"
      "documentar(?:y|ies)|kids|downloads?|desktop|documents|new|misc|桌面|文档|电影|影片|视频|"
      "电视剧?|剧集|动漫|动画片?|综艺|纪录片|下载|фильмы|сериалы|видео|filme|serien|peliculas|"
      "séries)$");
  return shelf.isIn(folded(name));
}

bool isBareFileName(const std::string& name) {
  // Every part of the first form may be missing, so a name that folds to nothing is bare too.
  // "VTS_01_1" reaches the second as "vts 01 1".
  static const Pattern bare("^(?:(?:movie|film|video|main|feature|title)? ?\\d*|vts \\d+ \\d)$");
  return bare.isIn(folded(name));
}

bool isCameraName(const std::string& name) {
  // "IMG_1234" arrives as "img 1234". Five digits alone count as well, but not four, which may be
  // a year or an episode.
  static const Pattern camera(
      "^(?:(?:img|mvi|mov|dsc[nf]?|gopr|g[hpx]|dji|m2u|sam|p|c) ?\\d{4,}|\\d{5})$");
  return camera.isIn(folded(name));
}

bool isCameraFolder(const std::string& name) {
  static const Pattern camera(
      "^(?:dcim|private|avchd|bdmv|stream|m4root|clip|mp_root|\\d{3}[a-z_][a-z0-9_]{4})$");
  // Matched unfolded, since folding would turn the underscores that it looks for into blanks.
  return camera.isIn(name);
}

bool isPartName(const std::string& name) {
  static const Pattern part(
      "^(?:(?:dis[ck]|cd|dvd) ?\\d*|"
      "(?:part|teil|chapter|kapitel|section|module|unit|week|day|lesson) ?\\d+(?!\\d).*|"
      "第 ?" NUMERAL " ?[章节部课].*)$");
  // "Season 2" is a part of something, while "Show Season 2" names its show and stands for itself.
  const auto season = seasonName(name);
  return part.isIn(folded(name)) || (season && season->show.empty());
}

bool hasYear(const std::string& name) { return !yearIn(name).empty(); }

// The code for the first word that names a language, or an empty text: "chi eng" gives "zh". The
// table is written as folded() leaves words, without accents, or they would never be found.
std::string languageIn(const std::string& words) {
  static constexpr struct {
    const char* code;
    const char* names;
  } kLanguages[] = {
      {"zh", " zh chi zho chs cht chinese cn sc tc gb big5 中文 中字 简体 繁体 简中 繁中 "},
      {"en", " en eng english "},
      {"de", " de ger deu german deutsch "},
      {"fr", " fr fre fra french francais "},
      {"es", " es spa spanish espanol "},
      {"it", " it ita italian italiano "},
      {"pt", " pt por portuguese portugues "},
      {"ru", " ru rus russian русскии "},
      {"ja", " ja jp jpn japanese 日本語 "},
      {"ko", " ko kor korean "},
      {"pl", " pl pol polish polski "},
      {"nl", " nl dut nld dutch "},
  };
  std::istringstream each(folded(words));
  for (std::string word; each >> word;) {
    for (const auto& language : kLanguages) {
      // The blanks on both sides make it a whole word, so "ren" isn't found within "french".
      if (std::string_view(language.names).find(" " + word + " ") != std::string_view::npos)
        return language.code;
    }
  }
  return "";
}

}  // namespace service
