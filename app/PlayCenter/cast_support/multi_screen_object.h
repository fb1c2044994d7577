#pragma once

#include <QList>

#include <functional>
#include <memory>
#include <mutex>

#include "app/PlayCenter/cast_support/client_object.h"
#include "sdk/kit/weak.h"

namespace multiscreen {
class MultiScreen;
}

// Both listeners are called on the core's threads, and must not wait for the main thread.
class MultiScreenDeviceListener {
 public:
  virtual void onDeviceAdded(const ClientObject& client) = 0;
  virtual void onDeviceRemoved(const QString& uuid, uint64_t protocolType) = 0;

 protected:
  ~MultiScreenDeviceListener() = default;
};

class MultiScreenStateListener {
 public:
  virtual void onIntegerVariableChanged(const QString& /*name*/, int32_t /*value*/) {}
  virtual void onStringVariableChanged(const QString& /*name*/, const QString& /*value*/) {}
  virtual void onBoolVariableChanged(const QString& /*name*/, bool /*value*/) {}

 protected:
  ~MultiScreenStateListener() = default;
};

// The casting core in the application's types. Times are milliseconds, and an int result is 0 or an
// error code. Any thread may call.
class MultiScreenObject {
 public:
  template <class... Value>
  using Success = std::function<void(Value...)>;
  using Failure = std::function<void(int code)>;

  static MultiScreenObject* sharedInstance();
  static QString getVersionName() { return "1.0.0"; }
  static int getversionCode() { return 1; }

  int Init();
  int Release();
  int search();
  QList<ClientObject> getClients();
  ClientObject getCurrentClient();
  int setCurrentClient(const QString& uuid);
  // Stops a renderer, unless it tells that it plays something else than `uri`. It may wait for some
  // ten seconds.
  void leaveClient(const QString& uuid, const QString& uri);
  void setDeviceListener(kit::Weak<MultiScreenDeviceListener> listener);
  void setStateListener(kit::Weak<MultiScreenStateListener> listener);

  int setVantorData(int retryCount, int timeout);
  void setVantorStrData(const QString& json);
  void enableAutoClean(bool on);
  // From now on the control point keeps its renderer history between launches.
  void setHistoryReadAndWrite();
  void downloadDeviceDesUrls(int origin, const QString& data);
  void enableUpnpNoblockingConnect(int timeout, int isenable);
  void setCurrentRounterMac(const QString& mac);
  bool canSetMute(uint64_t protocolType);
  bool canSetVolume(uint64_t protocolType);

  int startHttpServer(int port);
  // The path by which the file server knows this file from now on.
  QString convertHttpFileName(const QString& localPath);
  // The file server gives out this address only; at first, and for the empty text, nothing.
  void offerHttpFile(const QString& url);

  // These wait for the renderer. A getter that fails gives 0, false or the null text.
  int startWithClient(const ClientObject& client, const QString& uri, const QString& metadata,
                      int64_t startPosition, int64_t duration);
  int stop();
  int play();
  int pause();
  int seekTo(int64_t target);
  int setMuteTo(bool on);
  int setVolumeTo(int volume);
  int64_t getMediaDuration();
  int64_t getCurrentPosition();
  bool getMute();
  int getVolume();
  int getMaxVolume();
  int getMinVolume();
  QString getCurrentURI();
  QString getTransportState();
  QString getTransportStatus();
  QString getPlaySpeed();
  int sendAuthenticationWithClient(const ClientObject* client, const QString& password);

  // These return at once. The callbacks may be empty; one of them runs on a thread of the core,
  // or inside the call when the request is refused, or never when the answer is withheld.
  void startWithClient(const ClientObject& client, const QString& uri, const QString& metadata,
                       int64_t startPosition, int64_t duration, Success<> onSuccess,
                       Failure onError);
  void stop(Success<> onSuccess, Failure onError);
  void play(Success<> onSuccess, Failure onError);
  void pause(Success<> onSuccess, Failure onError);
  void seekTo(int64_t target, Success<> onSuccess, Failure onError);
  void setMuteTo(bool on, Success<> onSuccess, Failure onError);
  void setVolumeTo(int volume, Success<> onSuccess, Failure onError);
  void getMediaDuration(Success<int64_t> onSuccess, Failure onError);
  void getCurrentPosition(Success<int64_t> onSuccess, Failure onError);
  void getMute(Success<bool> onSuccess, Failure onError);
  void getVolume(Success<int> onSuccess, Failure onError);
  void getMaxVolume(Success<int> onSuccess, Failure onError);
  void getMinVolume(Success<int> onSuccess, Failure onError);
  void getCurrentURI(Success<QString> onSuccess, Failure onError);
  void getTransportState(Success<QString> onSuccess, Failure onError);
  void getTransportStatus(Success<QString> onSuccess, Failure onError);
  void getPlaySpeed(Success<QString> onSuccess, Failure onError);
  void sendAuthenticationWithClient(const ClientObject& client, const QString& password,
                                    Success<> onSuccess, Failure onError);

 private:
  class MyListener;

  MultiScreenObject();

  multiscreen::MultiScreen* const m_MultiScreen;
  const std::shared_ptr<MyListener> m_Listener;
};
