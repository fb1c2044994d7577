/*
 * Translates between the application's Qt types and the standard C++ types of the casting core,
 * and forwards requests to the core's one instance. Values come back through the outOfCore
 * overloads, and a renderer goes in through intoCore. A blocking getter runs through fetch, which
 * turns an error code into a neutral value; a request with callbacks wraps its two functions in an
 * Adapter that the core can keep after the call has returned. Events take a third path: the core
 * calls MyListener, which converts the arguments and passes them to whichever application listener
 * is set at that moment.
 */
#include "app/PlayCenter/cast_support/multi_screen_object.h"

#include <QFile>

#include "app/PlayCenter/cast_support/cast_defaults.h"
#include "multiscreen/core/multi_screen.h"
#include "sdk/values/safe_value.h"

using multiscreen::ClientInfo;
using multiscreen::MultiScreen;

namespace {

// Values as the application takes them. A text is never the null text.
QString outOfCore(const std::string& text) { return presentText(QString::fromStdString(text)); }
// Numbers and booleans pass unchanged. The overload exists so that Adapter and fetch can call
// outOfCore without knowing the kind of value.
auto outOfCore(std::integral auto number) { return number; }

// The application's type for a core type, read off the overloads: std::string gives QString,
// int64_t stays int64_t. The overloads for text and numbers must stand above this line, because
// one declared later would not be found for std::string.
template <class Core>
using AppValue = decltype(outOfCore(std::declval<Core>()));

// The port is not taken over and stays 0. A type other than 1 or 2 becomes kOther.
ClientObject outOfCore(const ClientInfo& client) {
  return {.deviceFrm = client.deviceFrm,
          .type = ClientObject::typeObjectFrom(client.type),
          .name = outOfCore(client.name),
          .uuid = outOfCore(client.uuid),
          .manufacturer = outOfCore(client.manufacturer),
          .model = outOfCore(client.model),
          .ip = outOfCore(client.ip),
          .rcsPort = outOfCore(client.rcsPort),
          .modelVersion = outOfCore(client.modelVersion),
          .dlnaPort = outOfCore(client.dlnaPort),
          .devDesUrl = outOfCore(client.devDesUrl)};
}

// Only these five fields go to the core; the others keep the defaults of ClientInfo. A type such
// as 7 goes in as 0, and a null text as an empty one.
ClientInfo intoCore(const ClientObject& client) {
  return {.name = client.name.toStdString(),
          .type = ClientObject::typeOf(client.type),
          .uuid = client.uuid.toStdString(),
          .ip = client.ip.toStdString(),
          .port = client.port};
}

// One request's pair of callbacks in the form the core expects. The parameters are core types, so
// Adapter<std::string> receives a std::string and calls a Success<QString>, while Adapter<>
// reports success without a value.
template <class... Core>
class Adapter : public multiscreen::MultiScreenCallback<Core...> {
 public:
  Adapter(MultiScreenObject::Success<AppValue<Core>...> success, MultiScreenObject::Failure failure)
      : mSuccess(std::move(success)), mFailure(std::move(failure)) {}

  // Callers may leave a callback empty, and calling an empty std::function would throw, hence the
  // test here and in onError.
  void onSuccess(Core... value) override {
    if (mSuccess) mSuccess(outOfCore(value)...);
  }
  void onError(int code) override {
    if (mFailure) mFailure(code);
  }

 private:
  // Both are const and set before the core gets the object, so its threads can read them without a
  // lock.
  const MultiScreenObject::Success<AppValue<Core>...> mSuccess;
  const MultiScreenObject::Failure mFailure;
};

using ActionCallback = Adapter<>;
using IntCallback = Adapter<int>;
using BoolCallback = Adapter<bool>;
using Int64Callback = Adapter<int64_t>;
using StringCallback = Adapter<std::string>;

// The parameter type int(Core&) picks the blocking overload of a getter over the one with a
// callback, and also deduces Core: &MultiScreen::getVolume gives int. Any result but 0 discards
// the value and gives 0, false or the null text. As a text that was fetched is never null, a null
// text always means failure, whereas a 0 or false may be a real answer.
template <class Core>
AppValue<Core> fetch(MultiScreen* core, int (MultiScreen::*getter)(Core&)) {
  Core value{};
  return (core->*getter)(value) == 0 ? outOfCore(value) : AppValue<Core>();
}

// The pointer stays good until the same thread calls again, because the next call replaces the
// buffer behind it. Each thread has its own buffer, so two threads reading at once do not disturb
// each other.
const char* readHistory(void*) {
  qInfo("###readhistory ");
  thread_local QByteArray text;  // the caller reads it after the call
  const QVariant stored = cast_defaults::read(cast_defaults::kDevHistory);
  text = stored.toString().toUtf8();
  // A null pointer says that nothing was ever stored; a stored empty text gives a pointer to an
  // empty string.
  return stored.isValid() ? text.constData() : nullptr;
}

// Reads the text as UTF-8, the encoding readHistory gives out, so that names outside ASCII survive
// the round trip. A null pointer makes a null QString, which presentText replaces before it is
// stored.
int writeHistory(const char* text) {
  qInfo("###writehistory ");
  cast_defaults::write(cast_defaults::kDevHistory, presentText(QString::fromUtf8(text)));
  return 0;
}

}  // namespace

// Hands the core's events to the application's two listeners.
class MultiScreenObject::MyListener : public multiscreen::MultiScreenListener {
 public:
  using Text = const std::string&;

  // Runs on a thread of the core. Without a listener the event is dropped, not kept for one that
  // is set later.
  void onDeviceAdded(const ClientInfo& client) override {
    MultiScreenDeviceListener* listener = read(deviceListener);
    if (!listener) return;
    ClientObject added = outOfCore(client);
    // A renderer reported here has null texts in these three fields, even if getClients fills them
    // for the same one.
    added.rcsPort = added.modelVersion = added.dlnaPort = QString();
    listener->onDeviceAdded(added);
  }
  // The protocol is narrowed to the values of ClientObject::Type, so it can be compared with the
  // type given in onDeviceAdded.
  void onDeviceRemoved(Text uuid, int protocolType) override {
    if (auto* listener = read(deviceListener)) {
      listener->onDeviceRemoved(outOfCore(uuid), ClientObject::typeObjectFrom(protocolType));
    }
  }
  void onIntegerVariableChanged(Text name, int value) override {
    if (auto* to = read(stateListener)) to->onIntegerVariableChanged(outOfCore(name), value);
  }
  void onStringVariableChanged(Text name, Text value) override {
    if (auto* to = read(stateListener))
      to->onStringVariableChanged(outOfCore(name), outOfCore(value));
  }
  void onBoolVariableChanged(Text name, bool value) override {
    if (auto* to = read(stateListener)) to->onBoolVariableChanged(outOfCore(name), value);
  }

  // The setters of MultiScreenObject lock it from the caller's thread, and read locks it from the
  // core's threads.
  std::mutex lock;  // guards the two
  // Weak, so that being registered does not keep a listener alive.
  kit::Weak<MultiScreenDeviceListener> deviceListener;
  kit::Weak<MultiScreenStateListener> stateListener;

 private:
  // Holds the lock only while it fetches the pointer, not during the listener's call. A listener
  // may therefore set another listener from inside an event; with the lock still held, that would
  // lock the same mutex twice.
  template <class Listener>
  Listener* read(const kit::Weak<Listener>& listener) {
    const std::lock_guard guard(lock);
    return listener.get();
  }
};

// Created on first use, once even if several threads come together. It is held by a pointer, so no
// destructor runs at exit while threads of the core may still deliver events.
MultiScreenObject* MultiScreenObject::sharedInstance() {
  static auto* facade = new MultiScreenObject;
  return facade;
}

// The listener is only made here. The core gets it from setDeviceListener or setStateListener, so
// before the first of these no event arrives.
MultiScreenObject::MultiScreenObject()
    : m_MultiScreen(MultiScreen::GetInstance()), m_Listener(std::make_shared<MyListener>()) {}

int MultiScreenObject::Init() {
  qInfo("lib multiscreen init, 1023_10.");
  return m_MultiScreen->Init();
}

int MultiScreenObject::Release() {
  qInfo("lib multiscreen release.");
  return m_MultiScreen->Release();
}

int MultiScreenObject::search() { return m_MultiScreen->search(); }

// The list is a converted copy; what the core adds or removes later does not show in it.
QList<ClientObject> MultiScreenObject::getClients() {
  QList<ClientObject> clients;
  for (const ClientInfo& client : m_MultiScreen->getClients()) clients.append(outOfCore(client));
  return clients;
}

ClientObject MultiScreenObject::getCurrentClient() {
  return outOfCore(m_MultiScreen->getCurrentClient());
}

int MultiScreenObject::setCurrentClient(const QString& uuid) {
  return m_MultiScreen->setCurrentClient(uuid.toStdString());
}

void MultiScreenObject::leaveClient(const QString& uuid, const QString& uri) {
  m_MultiScreen->leaveClient(uuid.toStdString(), uri.toStdString());
}

// Both setters register the same MyListener, so they may be called in either order, or just one of
// them. An empty listener switches its events off.
void MultiScreenObject::setDeviceListener(kit::Weak<MultiScreenDeviceListener> listener) {
  // Called before the lock is taken, so that the core is not entered while an event on another
  // thread waits for that lock. An event that comes between the two steps still goes to the
  // previous listener, or nowhere if there was none.
  m_MultiScreen->setListener(m_Listener);
  const std::lock_guard lock(m_Listener->lock);
  m_Listener->deviceListener = std::move(listener);
}

void MultiScreenObject::setStateListener(kit::Weak<MultiScreenStateListener> listener) {
  m_MultiScreen->setListener(m_Listener);
  const std::lock_guard lock(m_Listener->lock);
  m_Listener->stateListener = std::move(listener);
}

int MultiScreenObject::setVantorData(int retryCount, int timeout) {
  return m_MultiScreen->setVantorData(retryCount, timeout);
}

void MultiScreenObject::setVantorStrData(const QString& json) {
  m_MultiScreen->setVantorStrData(json.toStdString());
}

void MultiScreenObject::enableAutoClean(bool on) { m_MultiScreen->enableAutoClean(on); }

// The core takes plain function pointers, which is why the two are free functions without state of
// their own.
void MultiScreenObject::setHistoryReadAndWrite() {
  m_MultiScreen->setHistoryReadAndWrite(readHistory, writeHistory);
}

void MultiScreenObject::downloadDeviceDesUrls(int origin, const QString& data) {
  m_MultiScreen->downloadDeviceDesUrls(origin, data.toStdString());
}

void MultiScreenObject::enableUpnpNoblockingConnect(int timeout, int isenable) {
  m_MultiScreen->enableUpnpNoblockingConnect(timeout, isenable);
}

void MultiScreenObject::setCurrentRounterMac(const QString& mac) {
  m_MultiScreen->setCurrentRounterMac(mac.toStdString());
}

// False both when the core reports an error and when it answers no; the two cannot be told apart
// here.
bool MultiScreenObject::canSetMute(uint64_t protocolType) {
  bool can = false;
  // The call stands left of && so that `can` is filled in before it is read.
  return m_MultiScreen->canSetMute(ClientObject::typeOf(protocolType), can) == 0 && can;
}

bool MultiScreenObject::canSetVolume(uint64_t protocolType) {
  bool can = false;
  return m_MultiScreen->canSetVolume(ClientObject::typeOf(protocolType), can) == 0 && can;
}

int MultiScreenObject::startHttpServer(int port) { return m_MultiScreen->startHttpServer(port); }

// encodeName gives the path in the bytes the file system uses, which need not be the UTF-8 that
// toStdString would make of the QString directly.
QString MultiScreenObject::convertHttpFileName(const QString& localPath) {
  return outOfCore(m_MultiScreen->convertHttpFileName(QFile::encodeName(localPath).toStdString()));
}

void MultiScreenObject::offerHttpFile(const QString& url) {
  // As it stands in the request, so not decoded.
  const QString path = url.isEmpty() ? "" : "/" + url.section('/', 3).section('?', 0, 0);
  m_MultiScreen->offerHttpFile(path.toStdString());
}

int MultiScreenObject::startWithClient(const ClientObject& client, const QString& uri,
                                       const QString& metadata, int64_t startPosition,
                                       int64_t duration) {
  return m_MultiScreen->start(intoCore(client), uri.toStdString(), metadata.toStdString(),
                              startPosition, duration);
}

int MultiScreenObject::stop() { return m_MultiScreen->stop(); }

int MultiScreenObject::play() { return m_MultiScreen->play(); }

int MultiScreenObject::pause() { return m_MultiScreen->pause(); }

int MultiScreenObject::seekTo(int64_t target) { return m_MultiScreen->seek(target); }

int MultiScreenObject::setMuteTo(bool on) { return m_MultiScreen->setMute(on); }

int MultiScreenObject::setVolumeTo(int volume) { return m_MultiScreen->setVolume(volume); }

// A 0 may also mean that the request failed. The overload with callbacks gets the error code
// instead.
int64_t MultiScreenObject::getMediaDuration() {
  return fetch(m_MultiScreen, &MultiScreen::getMediaDuration);
}

int64_t MultiScreenObject::getCurrentPosition() {
  return fetch(m_MultiScreen, &MultiScreen::getCurrentPosition);
}

bool MultiScreenObject::getMute() { return fetch(m_MultiScreen, &MultiScreen::getMute); }

int MultiScreenObject::getVolume() { return fetch(m_MultiScreen, &MultiScreen::getVolume); }

int MultiScreenObject::getMaxVolume() { return fetch(m_MultiScreen, &MultiScreen::getMaxVolume); }

int MultiScreenObject::getMinVolume() { return fetch(m_MultiScreen, &MultiScreen::getMinVolume); }

// Null if the request failed; a renderer that answers with an empty address gives an empty text
// that is not null.
QString MultiScreenObject::getCurrentURI() {
  return fetch(m_MultiScreen, &MultiScreen::getCurrentURI);
}

QString MultiScreenObject::getTransportState() {
  return fetch(m_MultiScreen, &MultiScreen::getTransportState);
}

QString MultiScreenObject::getTransportStatus() {
  return fetch(m_MultiScreen, &MultiScreen::getTransportStatus);
}

QString MultiScreenObject::getPlaySpeed() {
  return fetch(m_MultiScreen, &MultiScreen::getPlaySpeed);
}

// A missing client or a null password is refused without asking the core. An empty password that
// is not null goes through.
int MultiScreenObject::sendAuthenticationWithClient(const ClientObject* client,
                                                    const QString& password) {
  if (!client || password.isNull()) return multiscreen::kMissingArgument;
  return m_MultiScreen->sendAuthentication(intoCore(*client), password.toStdString());
}

// The adapter is shared with the core, so it and the two functions live for as long as the core
// holds on to it, whatever the caller does after this returns. The other overloads with callbacks
// work the same way.
void MultiScreenObject::startWithClient(const ClientObject& client, const QString& uri,
                                        const QString& metadata, int64_t startPosition,
                                        int64_t duration, Success<> onSuccess, Failure onError) {
  m_MultiScreen->start(intoCore(client), uri.toStdString(), metadata.toStdString(), startPosition,
                       duration, std::make_shared<ActionCallback>(onSuccess, onError));
}

void MultiScreenObject::stop(Success<> onSuccess, Failure onError) {
  m_MultiScreen->stop(std::make_shared<ActionCallback>(onSuccess, onError));
}

void MultiScreenObject::play(Success<> onSuccess, Failure onError) {
  m_MultiScreen->play(std::make_shared<ActionCallback>(onSuccess, onError));
}

void MultiScreenObject::pause(Success<> onSuccess, Failure onError) {
  m_MultiScreen->pause(std::make_shared<ActionCallback>(onSuccess, onError));
}

void MultiScreenObject::seekTo(int64_t target, Success<> onSuccess, Failure onError) {
  m_MultiScreen->seek(target, std::make_shared<ActionCallback>(onSuccess, onError));
}

void MultiScreenObject::setMuteTo(bool on, Success<> onSuccess, Failure onError) {
  m_MultiScreen->setMute(on, std::make_shared<ActionCallback>(onSuccess, onError));
}

void MultiScreenObject::setVolumeTo(int volume, Success<> onSuccess, Failure onError) {
  m_MultiScreen->setVolume(volume, std::make_shared<ActionCallback>(onSuccess, onError));
}

// The client cannot be missing here, and a null password reaches the core as an empty text.
void MultiScreenObject::sendAuthenticationWithClient(const ClientObject& client,
                                                     const QString& password, Success<> onSuccess,
                                                     Failure onError) {
  m_MultiScreen->sendAuthentication(intoCore(client), password.toStdString(),
                                    std::make_shared<ActionCallback>(onSuccess, onError));
}

void MultiScreenObject::getMediaDuration(Success<int64_t> onSuccess, Failure onError) {
  m_MultiScreen->getMediaDuration(std::make_shared<Int64Callback>(onSuccess, onError));
}

void MultiScreenObject::getCurrentPosition(Success<int64_t> onSuccess, Failure onError) {
  m_MultiScreen->getCurrentPosition(std::make_shared<Int64Callback>(onSuccess, onError));
}

void MultiScreenObject::getMute(Success<bool> onSuccess, Failure onError) {
  m_MultiScreen->getMute(std::make_shared<BoolCallback>(onSuccess, onError));
}

void MultiScreenObject::getVolume(Success<int> onSuccess, Failure onError) {
  m_MultiScreen->getVolume(std::make_shared<IntCallback>(onSuccess, onError));
}

void MultiScreenObject::getMaxVolume(Success<int> onSuccess, Failure onError) {
  m_MultiScreen->getMaxVolume(std::make_shared<IntCallback>(onSuccess, onError));
}

void MultiScreenObject::getMinVolume(Success<int> onSuccess, Failure onError) {
  m_MultiScreen->getMinVolume(std::make_shared<IntCallback>(onSuccess, onError));
}

// The answer is converted on its way to onSuccess and is never null there; a failure goes to
// onError with its code.
void MultiScreenObject::getCurrentURI(Success<QString> onSuccess, Failure onError) {
  m_MultiScreen->getCurrentURI(std::make_shared<StringCallback>(onSuccess, onError));
}

void MultiScreenObject::getTransportState(Success<QString> onSuccess, Failure onError) {
  m_MultiScreen->getTransportState(std::make_shared<StringCallback>(onSuccess, onError));
}

void MultiScreenObject::getTransportStatus(Success<QString> onSuccess, Failure onError) {
  m_MultiScreen->getTransportStatus(std::make_shared<StringCallback>(onSuccess, onError));
}

void MultiScreenObject::getPlaySpeed(Success<QString> onSuccess, Failure onError) {
  m_MultiScreen->getPlaySpeed(std::make_shared<StringCallback>(onSuccess, onError));
}
