#include "player/playerengine/items/core_player_item.h"

#include <gtest/gtest.h>

#include <QJsonDocument>

#include "player/playerengine/playinfo/play_model.h"

namespace {

QString stream(const QString& type, const QString& language = "zh", const QString& more = {}) {
  return QString(
             "{'stream_type': '%1', 'audio_lang': '%2', 'segs': [{'cdn_url': 'http://h/%1', "
             "'total_milliseconds_audio': '2000'}] %3}")
      .arg(type, language, more);
}

QString streams(const QStringList& list) { return "'stream': [" + list.join(',') + ']'; }

QString addressed(const QString& url) {
  return streams(
      {"{'stream_type': 'mp4', 'segs': [{'cdn_url': 'http://h/a'}, {'cdn_url': '" + url + "'}]}"});
}

TEST(CorePlayerItem, AnAnswerAndTheWishesGiveWhatIsPlayed) {
  const QString twoLanguages =
      "'video': {'encodeid': 'v2'}, 'dvd': {'audiolang': [{'lang': '国语', 'langcode': 'zh', "
      "'vid': 'v1'}, {'langcode': 'en', 'vid': 'v2'}]}, " +
      streams({stream("mp4"), stream("hd2", "en")});
  const QString hls = ", 'm3u8_url': 'https://h/list.m3u8'";
  const struct {
    QString data;
    const char* expected;
    const char* quality = "mp4";
    const char* language = "";
    bool isVip = false;
    bool isLocal = false;
  } cases[] = {
      {streams({stream("mp5hd"), stream("mp4hd"), stream("hd2")}), "zh mp4 http://h/mp4hd 2"},
      {streams({stream("flvhd"), stream("mp4hd"), stream("hd3")}), "zh mp4 http://h/mp4hd 2",
       "hd2"},
      {streams({stream("3gphd"), stream("hd3"), stream("hd2")}), "zh hd2 http://h/hd2 2", "flv"},
      {streams({stream("3gphd")}), "zh 3gphd http://h/3gphd 2"},
      {streams({stream("flv"), stream("hd"), stream("hd3")}), "zh mp4 http://h/hd 2", "auto"},
      {streams({stream("hd3"), stream("hls4hd3_sdr")}), "zh hd3 http://h/hd3 2", "hls4hd3_sdr"},
      {streams({stream("hd3"), stream("hls4hd3_sdr")}), "zh hls4hd3_sdr http://h/hls4hd3_sdr 2",
       "hls4hd3_sdr", "", true},
      {twoLanguages, "zh mp4 http://h/mp4 2", "hd2", "国语"},
      {twoLanguages, "en hd2 http://h/hd2 2", "mp4", "fr"},
      {streams({stream("mp4", "zh", hls)}), "zh mp4 http://h/mp4 2"},
      {"'video': {'seconds': '9'}, " + streams({stream("cmaf4hd", "zh", hls)}),
       "zh mp4 https://h/list.m3u8 9"},
      {streams({"{'stream_type': 'mp4', 'segs': [{}]" + hls + '}'}),
       " mp4 https://h/list.m3u8 0 live"},
      {"'subtitle': [{'url': 'file:///etc/passwd', 'subtitle_lang': 'zh'}, {'url': 'http://h/en'}, "
       "{'url': 'http://h/zh', 'subtitle_lang': 'zh'}], " +
           streams({stream("mp4")}),
       "zh mp4 http://h/mp4 2 http://h/zh"},
      {addressed("file:///a/50%25 b"), " mp4 http://h/a 0 /a/50%25 b 0", "mp4", "", false, true},
      {addressed("file:///etc/passwd"), "nothing"},
      {addressed("/etc/passwd"), "nothing"},
      {addressed("http://h/b\\n/etc/passwd"), "nothing"},
      {streams({stream("mp4", "zh", ", 'm3u8_url': '/etc/passwd'")}), "nothing"},
      {streams({stream("mp4", "zh", ", 'drm_type': 'copyrightDRM'"),
                stream("hd2", "zh", ", 'transfer_mode': 'rtmp'"), stream("mp4hd9")}),
       "nothing"},
      {"'video': [], 'show': 1, 'trial': 'x', 'subtitle': [null, {'url': 3}], 'dvd': {'head': -1, "
       "'audiolang': [7]}, 'stream': [null, [], {'stream_type': 'mp4', 'segs': {}, 'm3u8_url': 1}]",
       "nothing"},
  };
  for (const auto& row : cases) {
    const QJsonDocument json =
        QJsonDocument::fromJson(('{' + row.data + '}').toUtf8().replace('\'', '"'));
    ASSERT_TRUE(json.isObject()) << row.data.toStdString();
    MXEMirvoPlayModel model(json.toVariant().toMap(), "asked", row.isLocal);
    model.isVipUser = row.isVip;
    QStringList played = {"nothing"};
    if (model.choose(row.language, row.quality)) {
      const MXCorePlayerItemImp item(model, 0);
      played = {model.langcode(), MXCorePlayerItemImp::engineQuality(item.quality)};
      for (const auto& slice : item.videoURLs)
        played << slice->url << QString::number(slice->seconds);
      played << item.subtitleUrls;
      if (item.isLive) played << "live";
    }
    EXPECT_EQ(played.join(' ').toStdString(), row.expected) << row.data.toStdString();
  }
}

}  // namespace
