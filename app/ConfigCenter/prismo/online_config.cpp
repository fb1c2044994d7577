/*
 * Fetches the client's remote configuration over HTTP, keeps its map for readers on other threads
 * and renews it by timer. A request stores its configuration, and its reply goes through success,
 * which replaces the map, notifies the readers and starts the timer for the next heart-beat. That
 * beat sends the stored configuration again, so a first request must have set it. Requests to
 * other addresses share the query but touch neither map nor timer. The switch readers at the end
 * look into one entry of the map.
 */
#include "app/ConfigCenter/prismo/online_config.h"

#include <QRandomGenerator>

#include "app/ComponentCenter/network/json_client.h"
#include "app/ComponentCenter/network/open_api_params.h"
#include "app/NUVNotification/commands.h"
#include "sdk/support/device.h"
#include "sdk/values/safe_value.h"
#include "sdk/values/text_additions.h"
#include "sdk/values/url_encode.h"

namespace {

constexpr char kCheckPath[] = "/check";
constexpr char kHeartbeatAction[] = "heartbeat";
constexpr int kDelivered = 0;
constexpr int kUnchanged = 200;

// In seconds. The longest is what a timer can hold.
constexpr int kShortestHeartbeat = 60;
// It is 1,728,000 seconds, or 1,728,000,000 milliseconds, which with the spread added still fits
// the 2,147,483,647 of a 32-bit int.
constexpr int kLongestHeartbeat = 20 * 24 * 3600;
constexpr int kHeartbeatSpread = 60;

}  // namespace

PrismoConfiguration::PrismoConfiguration()
    : ver(QString::fromStdString(SystemInfor::appVersion())),
      pid(OpenapiSecret::clientPid()),
      rid(QString::fromStdString(SystemInfor::randomID())),
      os(QString::fromStdString(SystemInfor::sysVersion())),
      mac(QString::fromStdString(SystemInfor::address())),
      peerid(ZTDevice::ztdid()) {}

PrismoOnlineConfig* PrismoOnlineConfig::shareInstance() {
  // Made once even if two threads ask together, and never deleted, so the callbacks of running
  // requests can hold its pointer.
  static auto* shared = new PrismoOnlineConfig;
  return shared;
}

PrismoOnlineConfig::PrismoOnlineConfig() = default;

QVariant PrismoOnlineConfig::configWithKey(const QString& key) const {
  if (key.isEmpty()) return {};
  const std::lock_guard lock(mLock);
  return mPrismoMethodMap.value(key);
}

void PrismoOnlineConfig::setPrismoMethodMap(QVariantMap map) {
  const std::lock_guard lock(mLock);
  // The old map leaves in the parameter, which is destroyed after the lock is released, so readers
  // don't wait while it is freed.
  mPrismoMethodMap.swap(map);
}

void PrismoOnlineConfig::configWithPrismoConfigurationParam(
    const PrismoConfiguration& configuration, PrismoSuccess onSuccess, ServiceFailure onFailure) {
  // Kept for later: heartbit sends it again, and configWithAction borrows its `ext`.
  config = configuration;
  requestUrl(configuration, std::move(onSuccess), std::move(onFailure));
}

http::Request PrismoOnlineConfig::requestOf(const PrismoConfiguration& c,
                                            const QString& url) const {
  // All values go into one arg call because escaped text can hold percent signs. In a chain of
  // calls, a "%2F" inside the first value would be taken for marker 2 and filled with the second.
  QString query =
      QString("?action=%1&reqtype=%2&cid=%3&ver=%4&pid=%5&rid=%6&os=%7&mac=%8&peerid=%9")
          .arg(escape(c.action), escape(c.reqtype), escape(c.cid), escape(c.ver), escape(c.pid),
               escape(c.rid), escape(c.os), escape(c.mac), escape(c.peerid));
  query += c.asn_loc;
  // The version goes only with a heart-beat and only once a map has been delivered, so that the
  // service can answer that nothing has changed.
  if (c.action == kHeartbeatAction && lastts != 0) query += "&lastts=" + QString::number(lastts);
  if (c.ext.startsWith('&')) query += c.ext;
  return {.url = (url.isEmpty() ? serviceUrl(services::kOnlineConfig, kCheckPath) : url) + query,
          .acceptedContentTypes = {"text/plain"},
          .decodesJson = true};
}

void PrismoOnlineConfig::requestUrl(const PrismoConfiguration& configuration,
                                    PrismoSuccess onSuccess, ServiceFailure onFailure) {
  http::send(
      requestOf(configuration, {}),
      [this, onSuccess](const http::Response& answer) {
        MVJsonClient::serviceTimeStamp(answer);
        success(answer.json);
        if (onSuccess) onSuccess(answer.json);
      },
      [this, onFailure](const http::Error& error, const http::Response&) {
        failure(error);
        if (onFailure) onFailure(error);
      });
}

void PrismoOnlineConfig::configWithAction(PrismoConfiguration configuration, const QString& url,
                                          PrismoSuccess onSuccess, ServiceFailure onFailure) {
  // Whatever the caller has put in `ext` is replaced, by nothing if no configuration is stored
  // yet.
  configuration.ext = config ? config->ext : QString();
  http::send(
      requestOf(configuration, url),
      [onSuccess](const http::Response& answer) {
        if (onSuccess) onSuccess(answer.json);
      },
      [onFailure](const http::Error& error, const http::Response&) {
        if (onFailure) onFailure(error);
      });
}

void PrismoOnlineConfig::heartbit() {
  if (!config) return;
  // This changes the stored configuration itself, whose other values stay those of the last
  // request.
  config->action = kHeartbeatAction;
  configWithPrismoConfigurationParam(*config, nullptr, nullptr);
}

void PrismoOnlineConfig::success(const QVariant& reply) {
  const QVariantMap envelope = MVHD_dictionaryValueForKey(reply, "e").toMap();
  if (envelope.isEmpty()) return;
  const int code = MVHD_intValueForKey(envelope, "code");
  // The map and its version stay as they are; only the place and the timer are renewed.
  if (code == kUnchanged) return takeEnvelope(envelope);
  if (code != kDelivered) return qInfo("%s", qUtf8Printable(toString(envelope)));

  const QVariantMap map = MVHD_dictionaryValueForKey(reply, "method").toMap();
  if (map.isEmpty()) return;
  // The map must be in place before the notification, since readers read again when it comes. The
  // version moves only with a map that was taken: a delivery with an empty one has returned above.
  setPrismoMethodMap(map);
  NUVNotification::syncPostNotify(commands::kPrismoRefresh);
  lastts = MVHD_integerValueForKey(envelope, "lastts");
  takeEnvelope(envelope);
}

void PrismoOnlineConfig::takeEnvelope(const QVariant& envelope) {
  const QVariantMap place = MVHD_dictionaryValueForKey(envelope, "ipinfo").toMap();
  if (!place.isEmpty()) {
    priLoc = MVHD_stringValueForKey(place, "loc");
    mPriIp = MVHD_stringValueForKey(place, "ip");
    priAsn = MVHD_stringValueForKey(place, "asn");
  }
  if (!mHeartbeat) {
    mHeartbeat = new QTimer;
    // The next beat is timed only when a reply has been taken, so a slow answer doesn't let beats
    // pile up.
    mHeartbeat->setSingleShot(true);
    mHeartbeat->setTimerType(Qt::VeryCoarseTimer);
    mHeartbeat->callOnTimeout([this] { heartbit(); });
  }
  const int asked =
      std::clamp(MVHD_intValueForKey(envelope, "hbtime"), kShortestHeartbeat, kLongestHeartbeat);
  // An "hbtime" of 30 is raised to 60 and gets 0 to 59 more, so the beat comes after 60 to 119
  // seconds. The random part keeps clients that were answered together from returning together.
  // Starting a running timer begins its wait anew.
  mHeartbeat->start(
      std::chrono::seconds(asked + QRandomGenerator::global()->bounded(kHeartbeatSpread)));
}

void PrismoOnlineConfig::failure(const ServiceError& error) {
  setPrismoMethodMap({});
  // A timer set by an earlier reply may still be running when a later request fails.
  if (mHeartbeat) mHeartbeat->stop();
  logFailure("PrismoOnlineConfig", error);
}

QString PrismoOnlineConfig::priIp() {
  // The substitute is kept in the same field, which the next reply with an "ipinfo" overwrites.
  if (mPriIp.isNull()) mPriIp = presentText(QString::fromStdString(SystemInfor::address()));
  return mPriIp;
}

std::optional<std::chrono::milliseconds> PrismoOnlineConfig::heartbeatDelay() const {
  if (!mHeartbeat || !mHeartbeat->isActive()) return std::nullopt;
  // This is the whole wait that was set, not what is left of it.
  return mHeartbeat->intervalAsDuration();
}

void PrismoInterface::initializePrismo(int, PrismoSuccess success, ServiceFailure failure) {
  // The empty braces build a default configuration, whose action is "init". The flag is not used.
  PrismoOnlineConfig::shareInstance()->configWithPrismoConfigurationParam({}, std::move(success),
                                                                          std::move(failure));
}

void PrismoInterface::configWithAction(const QString& action, const QString& serviceUrl,
                                       PrismoSuccess success, ServiceFailure failure) {
  PrismoConfiguration configuration;
  configuration.action = action;
  PrismoOnlineConfig::shareInstance()->configWithAction(configuration, serviceUrl,
                                                        std::move(success), std::move(failure));
}

QString Vantor::getConfigByGroupName(const QString& group, const QString& key,
                                     const QString& defaultConfig, bool*) {
  // A missing group and a missing key both end in a null text and so in the default. With
  // {"g":{"k":1}} as the entry, group "g" and key "k" give "1".
  const QString value = textOf(getGroupConfigByGroupName(group).value_or(QVariantMap()).value(key));
  return value.isNull() ? defaultConfig : value;
}

std::optional<QVariantMap> Vantor::getGroupConfigByGroupName(const QString& group) {
  const QVariant switches = MVHD_dictionaryValueForKey(
      PrismoOnlineConfig::shareInstance()->configWithKey("mvmac_play"), group);
  if (!switches.isValid()) return std::nullopt;
  return switches.toMap();
}
