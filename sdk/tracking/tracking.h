#pragma once

#include <QHash>
#include <QTimer>
#include <QVariantMap>

// User tracking. Events wait in memory and are posted as JSON in small batches; those that fail to
// arrive, or find the queue full, are dropped. Main thread only.

class ZTOirginalCustomHitBuilder {
 public:
  void setEventId(const QString& id) { mHit["event_id"] = id; }
  void setPageName(const QString& name) { mHit["page"] = name; }
  void setArg1(const QString& text) { mHit["arg1"] = text; }
  void setArg2(const QString& text) { mHit["arg2"] = text; }
  void setArg3(const QString& text) { mHit["arg3"] = text; }
  void setArgs(const QVariantMap& args) { mHit["args"] = args; }
  QVariantMap build() const { return mHit; }

 private:
  QVariantMap mHit;
};

class ZTTracker : public QObject {
  Q_OBJECT

 public:
  // Goes with every event.
  void setGlobalProperty(const QString& key, const QString& value) { mGlobals[key] = value; }
  void send(QVariantMap hit);

  // A page is known by its object. Its event is sent when it disappears.
  void pageAppear(const void* page, const QString& pageName);
  void updatePageProperties(const void* page, const QVariantMap& properties);
  void updateNextPageProperties(const QVariantMap& properties) {
    mNextProperties.insert(properties);
  }
  void pageDisAppear(const void* page);

 signals:
  void sent(const QVariantMap& event);

 private:
  struct Page {
    QString name;
    QVariantMap properties;
    std::chrono::steady_clock::time_point appeared;
  };

  QVariantMap mGlobals;
  QVariantMap mNextProperties;
  QHash<const void*, Page> mPages;
};

struct ZTTeamWork {
  // Without an address nothing is sent.
  static void setHttpUploadUrl(const QString& url);
  // From then on events go at once to "debug_api_url", labelled with the other settings.
  static void turnOnRealTimeDebug(const QVariantMap& settings);
};

class ZTAnalytics {
 public:
  static ZTAnalytics* getInstance();

  ZTTracker* getDefaultTracker() { return &mTracker; }
  void setAppVersion(const QString& version) { mLabels["app_version"] = version; }
  void setChannel(const QString& channel) { mLabels["channel"] = channel; }
  // The secret signs each batch.
  void setAppKey(const QString& key, const QString& secret);
  // Null texts for a guest.
  void updateUserAccount(const QString& nick, const QString& userid);
  // Logs each event.
  void turnOnDebug() { mDebug = true; }

 private:
  friend ZTTeamWork;

  ZTAnalytics();
  void enqueue(QVariantMap event);
  void uploadSoon();
  void upload();

  ZTTracker mTracker;
  QVariantMap mLabels;
  QVariantMap mAccount;
  QByteArray mSecret;
  QString mUploadUrl;
  QString mDebugUrl;
  bool mDebug = false;

  QVariantList mQueue;  // oldest first
  QTimer mUploadTimer;
  bool mUploading = false;
};
