/*
 * Collects page views and custom hits and posts them as signed JSON. The tracker adds the global
 * properties and the time to a hit and emits it; the analytics object adds the account, queues it
 * and starts a timer. When the timer fires, up to 30 events leave the queue in one post, and the
 * end of that post schedules the next. One upload runs at a time, and the queue, the timer and the
 * upload flag together decide when another may start.
 */
#include "sdk/tracking/tracking.h"

#include <QDateTime>
#include <QJsonDocument>
#include <QMessageAuthenticationCode>

#include <utility>

#include "sdk/http/http_client.h"
#include "sdk/support/device.h"

using namespace std::chrono_literals;

namespace {

constexpr char kPageEvent[] = "2001";
constexpr qsizetype kBatchSize = 30;
constexpr qsizetype kLongestQueue = 1000;
constexpr auto kBatchDelay = 2s;

QByteArray jsonOf(const QVariantMap& map) {
  return QJsonDocument::fromVariant(map).toJson(QJsonDocument::Compact);
}

}  // namespace

void ZTTracker::send(QVariantMap hit) {
  // Replaces any "properties" of the hit itself; a page's own properties travel under "args"
  // instead.
  hit["properties"] = mGlobals;
  hit["time"] = QDateTime::currentMSecsSinceEpoch();
  emit sent(hit);
}

void ZTTracker::pageAppear(const void* page, const QString& pageName) {
  // The properties collected for the next page go to this one and are emptied, so they are used
  // once. A page that appears again before it disappears starts afresh.
  mPages[page] = {pageName, std::exchange(mNextProperties, {}), std::chrono::steady_clock::now()};
}

void ZTTracker::updatePageProperties(const void* page, const QVariantMap& properties) {
  if (mPages.contains(page)) mPages[page].properties.insert(properties);
}

void ZTTracker::pageDisAppear(const void* page) {
  if (!mPages.contains(page)) return;
  // Taking the page out makes a second disappearance do nothing. The pointer serves as a key and
  // is not followed.
  const Page left = mPages.take(page);
  ZTOirginalCustomHitBuilder hit;
  hit.setEventId(kPageEvent);
  hit.setPageName(left.name);
  // Whole milliseconds on a clock that ignores changes of the system time: 2.5 seconds give
  // "2500".
  hit.setArg3(QString::number((std::chrono::steady_clock::now() - left.appeared) / 1ms));
  hit.setArgs(left.properties);
  send(hit.build());
}

void ZTTeamWork::setHttpUploadUrl(const QString& url) {
  ZTAnalytics::getInstance()->mUploadUrl = url;
}

void ZTTeamWork::turnOnRealTimeDebug(const QVariantMap& settings) {
  ZTAnalytics* analytics = ZTAnalytics::getInstance();
  analytics->mLabels.insert(settings);
  // Taken out of the labels so that it is not posted with them. Settings without it leave the
  // address empty, which selects the normal one.
  analytics->mDebugUrl = analytics->mLabels.take("debug_api_url").toString();
}

ZTAnalytics* ZTAnalytics::getInstance() {
  static auto* analytics = new ZTAnalytics;
  return analytics;
}

ZTAnalytics::ZTAnalytics() {
  mLabels["ztdid"] = ZTDevice::ztdid();
  mUploadTimer.setSingleShot(true);
  mUploadTimer.callOnTimeout([this] { upload(); });
  QObject::connect(&mTracker, &ZTTracker::sent,
                   [this](const QVariantMap& event) { enqueue(event); });
}

void ZTAnalytics::setAppKey(const QString& key, const QString& secret) {
  mLabels["app_key"] = key;
  mSecret = secret.toUtf8();
}

void ZTAnalytics::updateUserAccount(const QString& nick, const QString& userid) {
  // Cleared first, so nothing of the previous user remains. Events already queued keep the account
  // they were given.
  mAccount.clear();
  if (!nick.isNull()) mAccount["user_nick"] = nick;
  if (!userid.isNull()) mAccount["user_id"] = userid;
}

void ZTAnalytics::enqueue(QVariantMap event) {
  // A full queue refuses the new event and keeps the older ones.
  if (mQueue.size() >= kLongestQueue) return;
  event.insert(mAccount);
  if (mDebug) qInfo("tracking event %s", jsonOf(event).data());
  mQueue.append(event);
  uploadSoon();
}

void ZTAnalytics::uploadSoon() {
  // A running timer keeps its deadline, and during an upload the callback in `upload` calls here
  // again.
  if (mQueue.isEmpty() || mUploading || mUploadTimer.isActive()) return;
  mUploadTimer.start(mQueue.size() >= kBatchSize || !mDebugUrl.isEmpty() ? 0s : kBatchDelay);
}

void ZTAnalytics::upload() {
  QVariantMap batch = mLabels;
  batch["events"] = mQueue.mid(0, kBatchSize);
  // With 70 events waiting, 30 go out and 40 stay, enough for another batch without delay; the
  // last 10 then wait two seconds.
  mQueue = mQueue.mid(kBatchSize);
  http::Request request{.url = mDebugUrl.isEmpty() ? mUploadUrl : mDebugUrl,
                        .method = http::Method::kPost,
                        .body = jsonOf(batch)};
  if (request.url.isEmpty()) return uploadSoon();
  // Signs the very bytes that are posted, so the body must not change after this.
  const QByteArray signature =
      QMessageAuthenticationCode::hash(request.body, mSecret, QCryptographicHash::Sha256);
  request.headers = {{"Content-Type", "application/json"}, {"X-Sign", signature.toHex()}};

  mUploading = true;
  const auto goOn = [this](const auto&...) {
    // Has to be cleared before `uploadSoon`, which returns at once while it is set. Success and
    // failure both come here, so a failed post does not stop the queue.
    mUploading = false;
    uploadSoon();
  };
  http::send(request, goOn, goOn);
}
