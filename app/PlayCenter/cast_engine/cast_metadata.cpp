/*
 * Builds the two texts that go to a renderer with a film: the tag at the end of the address and
 * the DIDL-Lite description. Both turn on isRCSDev(), which lets a renderer with the
 * remote-control service have more detail than the rest. The engine tags first and then passes the
 * finished address on, so a description that includes the address names the same one that is sent.
 */
#include "app/PlayCenter/cast_engine/cast_metadata.h"

#include "app/PlayCenter/cast_support/vantor_manager.h"
#include "app/PlayCenter/cast_support/wireless_utility.h"
#include "sdk/values/safe_value.h"

namespace {

// The pieces join into one line without breaks. Two elements are opened here, and kTail closes
// them in reverse order.
constexpr char kHead[] = R"(<DIDL-Lite xmlns="urn:schemas-upnp-org:metadata-1-0/DIDL-Lite/")"
                         R"( xmlns:dc="http://purl.org/dc/elements/1.1/")"
                         R"( xmlns:upnp="urn:schemas-upnp-org:metadata-1-0/upnp/">)"
                         R"(<item id="123" parentID="-1" restricted="1">)";
constexpr char kTail[] = "</item></DIDL-Lite>";
constexpr char kProtocolInfo[] = "http-get:*:video/*:*";
// Without these, one maker's televisions don't let the viewer seek.
constexpr char kSeekableFlags[] = ";DLNA.ORG_OP=01;DLNA.ORG_FLAGS=01700000000000000000000000000000";
constexpr char kClientOs[] = "e";

const MXWirelessVantorManager& switches() { return *MXWirelessVantorManager::sharedInstance(); }

QString element(const QString& tag, const QString& text) {
  return "<" + tag + ">" + text + "</" + tag + ">";
}

// With these, a renderer that has the remote-control service can ask for the video by itself.
QString serviceElements(const QVariantMap& video, const QString& appVersion) {
  const QString showId = textOf(video["show_id"]);
  const QString videoId = textOf(video["video_id"]);
  // The ids are hashed as they stand; with an empty show id and the video v1 the input is
  // projection_from_mirvo__v1.
  const QString pid = MXCoreWirelessUtility::md5("projection_from_mirvo_" + showId + "_" + videoId);
  return element("showId", showId) + element("videoId", videoId) + element("pid", pid) +
         element("isPay", video.value("isPay", "false").toString()) +
         element("isVip", video.value("isVip", "false").toString()) +
         element("playByVid", switches().isPlayByVid() ? "true" : "false") +
         element("clientVersion", appVersion) + element("clientOs", kClientOs);
}

}  // namespace

QString castUrlTag(MXCoreMultiScreenDevice& renderer, const QString& appVersion, int32_t sequence) {
  // "0" fills a place for which there is no value, so the tag keeps its four parts, as in
  // e_1.2_0_0.
  QString modelVersion = "0";
  QString manufacturer = "0";
  if (renderer.isRCSDev()) {
    // Null means not encoded yet, and the result is kept in the renderer for later casts. Empty
    // means encoded with nothing in it, and leaves the "0" standing.
    if (renderer.encodeManufacture.isNull()) {
      renderer.encodeManufacture = MXCoreWirelessUtility::URLEncodedString(renderer.manufacturer);
    }
    if (!renderer.modelVersion.isNull()) modelVersion = renderer.modelVersion;
    if (!renderer.encodeManufacture.isEmpty()) manufacturer = renderer.encodeManufacture;
  }
  // It starts with an ampersand, so the address must already have a query.
  return "&tp=" + QStringList{kClientOs, appVersion, modelVersion, manufacturer}.join('_') +
         "&tpseq=" + QString::number(sequence);
}

QString castMetadata(const MXCoreMultiScreenDevice& renderer, const QString& url,
                     const QString& title, const QVariantMap& video, const QString& appVersion) {
  const bool isLongForm = renderer.isRCSDev();
  QString protocolInfo = kProtocolInfo;
  // The flags go only to renderers that get the short form, and only while the switch is on.
  if (!isLongForm && switches().isAddSamsungDlnaTag() &&
      renderer.manufacturer.contains("samsung", Qt::CaseInsensitive)) {
    protocolInfo += kSeekableFlags;
  }
  // An empty title becomes a single space, so dc:title has some content in either case.
  return kHead + element("upnp:storageMedium", "UNKNOWN") + element("upnp:writeStatus", "UNKNOWN") +
         element("dc:title", title.isEmpty() ? " " : title) +
         (isLongForm ? serviceElements(video, appVersion) : "") + element("dc:creator", "diriv") +
         element("upnp:class", "object.item.videoItem") + "<res protocolInfo=\"" + protocolInfo +
         "\">" + (switches().isMetaDataHasURL() ? url : "") + "</res>" + kTail;
}
