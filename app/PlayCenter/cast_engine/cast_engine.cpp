// Start-up, the network and the list of renderers.

#include "app/PlayCenter/cast_engine/cast_engine.h"

#include <QRandomGenerator>

#include "app/PlayCenter/cast_support/cast_defaults.h"
#include "app/PlayCenter/cast_support/cast_network.h"
#include "app/PlayCenter/cast_support/vantor_manager.h"
#include "app/PlayCenter/cast_support/wifi_dev_manager.h"
#include "app/PlayCenter/cast_support/wireless_utility.h"
#include "multiscreen/core/file_server.h"
#include "sdk/kit/notifications.h"
#include "sdk/support/reachability.h"
#include "sdk/values/safe_value.h"

namespace {

// With the count below, the ports tried are 8300 to 8399.
constexpr int kFirstPort = 8300;
constexpr int kPortCount = 100;
constexpr int kSearchPasses = 5;
constexpr std::chrono::seconds kSearchInterval{3};
constexpr std::chrono::seconds kPollInterval{1};

MXWirelessWifiDevManager& history() { return *MXWirelessWifiDevManager::sharedInstance(); }

}  // namespace

MXCoreMultiScreevIzudirInternal* MXCoreMultiScreevIzudirInternal::shardeInstance() {
  static auto* engine = new MXCoreMultiScreevIzudirInternal(ReachabilityMonitor::sharedManager());
  return engine;
}

MXCoreMultiScreevIzudirInternal::MXCoreMultiScreevIzudirInternal(ReachabilityMonitor* network) {
  appVersion = MXCoreWirelessUtility::getAppVersion();
  loadLastProjInfo();
  // This sets the pace only; the polling doesn't run until a cast starts the timer.
  positionTimer.setInterval(kPollInterval);
  positionTimer.callOnTimeout(this, [this] { p_keepConnect(); });
  // Single shot, because each pass decides for itself whether another one follows.
  mSearchTimer.setSingleShot(true);
  mSearchTimer.callOnTimeout(this, [this] { p_multiScreenSearch(); });

  const bool hasOwnInterface = cast_network::applySettings();
  // The listeners and the settings are in place before the stack is started, so that its first
  // reports find them.
  player->setDeviceListener(this);
  player->setStateListener(this);
  p_configVantor();
  initStack();
  // When the settings bring their own interface, changes of reachability are not followed and
  // don't restart the stack.
  if (!hasOwnInterface) watchNetwork(network);
  history().updateWifiSSID(getWifiSSID());
}

const MXWirelessVantorManager& MXCoreMultiScreevIzudirInternal::switches() {
  return *MXWirelessVantorManager::sharedInstance();
}

void MXCoreMultiScreevIzudirInternal::postEvent(const QVariantMap& event) {
  kit::Notifications::post(kMXWirelessPlayerEventNotification, event);
}

void MXCoreMultiScreevIzudirInternal::loadLastProjInfo() {
  lastProjInfo = cast_defaults::read(cast_defaults::kLastProjInfo).toMap();
  lastProjUuid = MVHD_stringValueForKey(lastProjInfo, "tvdev_uuid");
  lastProjVid = MVHD_stringValueForKey(lastProjInfo, "video_id");
}

void MXCoreMultiScreevIzudirInternal::startFileServer() {
  // A random start, then upwards with a wrap: from 97 the ports are 8397, 8398, 8399, 8300 and so
  // on, each tried once at most. A port already held ends the loop before it begins, so calling
  // this again is harmless. If none is free the port stays 0, and the next call tries anew.
  const int drawn = QRandomGenerator::global()->bounded(kPortCount);
  for (int tried = 0; tried < kPortCount && httpServerPort == 0; ++tried) {
    const int port = kFirstPort + (drawn + tried) % kPortCount;
    if (player->startHttpServer(port) == 0) httpServerPort = port;
  }
}

QString MXCoreMultiScreevIzudirInternal::getHttpFileUrl(const QString& path) {
  // Tested first, so that no port is taken while there is no network.
  if (MXCoreWirelessUtility::getIPAddress().isNull()) return {};
  startFileServer();
  const QString server = fileServerAddress();
  return server.isEmpty() ? QString() : server + player->convertHttpFileName(path);
}

QString MXCoreMultiScreevIzudirInternal::fileServerAddress() const {
  const QString address = MXCoreWirelessUtility::getIPAddress();
  if (address.isNull() || httpServerPort == 0) return "";
  return "http://" + address + ":" + QString::number(httpServerPort);
}

// Also by an address that this machine had in another network.
bool MXCoreMultiScreevIzudirInternal::isFromHere(const QString& url) const {
  // Section 2 onwards drops the scheme and leaves host, port and path. The host is not compared,
  // just the port with the folder after it.
  return url.section('/', 2).contains(":" + QString::number(httpServerPort) +
                                      multiscreen::kFilesFolder.data());
}

void MXCoreMultiScreevIzudirInternal::p_configVantor() {
  player->setVantorData(static_cast<int>(switches().projRetryCount()),
                        static_cast<int>(switches().projTimeout()));
  player->enableAutoClean(switches().isEnableDevAliveDetect());
  if (switches().isEnableHistoryDev()) player->setHistoryReadAndWrite();
  player->enableUpnpNoblockingConnect(static_cast<int>(switches().upnpConnectTimeout()),
                                      switches().isEnableUpnpUnblockConnect());
  if (!switches().upnpVantorData().isEmpty()) player->setVantorStrData(switches().upnpVantorData());
}

void MXCoreMultiScreevIzudirInternal::initStack() {
  // Set when the start is asked for, not when it is done: Init runs later on the queue.
  // networkChanged() relies on the flag to avoid a second start.
  isHasInitStack = true;
  multiscreen_queue.async([this] { player->Init(); });
}

void MXCoreMultiScreevIzudirInternal::stopStack() {
  player->stop(nullptr, nullptr);
  // Clearing the turn also drops a projection that was waiting for its answer.
  mTurn = {};  // what is under way gets no answer
  cancelSearchDevice();
  isHasInitStack = false;
  // Goes through the same queue as Init and the searches, so that it takes its place behind those
  // already asked for.
  multiscreen_queue.async([this] { player->Release(); });
}

// Without an interface the stack has silently failed to start, so the present status counts too.
void MXCoreMultiScreevIzudirInternal::watchNetwork(ReachabilityMonitor* network) {
  const auto changed = [this](int status) {
    networkChanged(status > ReachabilityMonitor::kNotReachable);
  };
  if (network->interfaceStatus() == ReachabilityMonitor::kUnknown) network->startMonitoring();
  // Connected before the present status is read, so that no change slips in between.
  connect(network, &ReachabilityMonitor::interfaceStatusChanged, this, changed);
  // The stack has just been asked to start, so a reachable network changes nothing here, while a
  // missing one stops it again.
  changed(network->interfaceStatus());
}

void MXCoreMultiScreevIzudirInternal::networkChanged(bool isReachable) {
  // A further report of a reachable network must not start a running stack twice or empty its
  // list.
  if (isReachable && isHasInitStack) return;
  // Ends the validity of pointers from getMultiScreenDevByUuid(). The chosen renderer is a copy
  // and outlasts this.
  dlnaList.clear();
  if (isReachable) {
    lastAddedWifiSsid = getWifiSSID();
    history().updateWifiSSID(lastAddedWifiSsid);
    initStack();
  } else {
    // While this is empty, checkWifiChange() does nothing.
    lastAddedWifiSsid = QString();
    stopStack();
  }
  // Applies to both directions: the list and the stack that the cast relied on have been replaced
  // or are gone. The event also stops the polling.
  if (mCast.state != kStopped) p_sendWirelessPlayerErrorEvent();
}

void MXCoreMultiScreevIzudirInternal::checkWifiChange() {
  if (!switches().isAutoDetectWifi() || lastAddedWifiSsid.isEmpty()) return;
  currentWifiSsid = lastAddedWifiSsid = getWifiSSID();
  history().updateWifiSSID(currentWifiSsid);
}

void MXCoreMultiScreevIzudirInternal::startSearchDevice() {
  // A new search replaces one under way: the count starts again and the waiting pass is dropped,
  // so the two don't run side by side.
  remainSearchCount = kSearchPasses;
  cancelSearchDevice();
  p_multiScreenSearch();
}

void MXCoreMultiScreevIzudirInternal::p_multiScreenSearch() {
  multiscreen_queue.async([this] { player->search(); });
  // The count includes the pass just asked for. From 5 it goes to 4, 3, 2, 1 and 0, so the passes
  // come at about 0, 3, 6, 9 and 12 seconds.
  if (--remainSearchCount > 0) mSearchTimer.start(kSearchInterval);
}

QStringList MXCoreMultiScreevIzudirInternal::deviceList() {
  // The search goes on in the background. The names returned are those known now, and later finds
  // are told by the "updateDeviceList" event.
  startSearchDevice();
  QStringList names;
  for (const auto& renderer : std::as_const(dlnaList)) names.append(renderer.deviceFullName);
  return names;
}

QVariantList MXCoreMultiScreevIzudirInternal::deviceInfoList() {
  checkWifiChange();
  startSearchDevice();
  // Judged by the renderers present now, before remembered ones are added, so the notice can come
  // with a list that isn't empty.
  if (dlnaList.isEmpty()) notifyNoDevDetected();
  QVariantList list;
  for (const auto& renderer : std::as_const(dlnaList)) list.append(renderer.toDictionary());
  if (switches().isDisplayHistoryDevice()) list += history().offlineWifiHistoryDeviceInfoArr(list);
  return list;
}

QVariantList MXCoreMultiScreevIzudirInternal::rcsDeviceInfoList() {
  // Unlike the other two lists, this one starts no search.
  if (dlnaList.isEmpty()) notifyNoDevDetected();
  QVariantList list;
  for (const auto& renderer : std::as_const(dlnaList)) {
    if (renderer.isRCSDev()) list.append(renderer.toDictionary());
  }
  return list;
}

QString MXCoreMultiScreevIzudirInternal::currentDevice() const {
  return playingDevice ? playingDevice->deviceFullName : QString();
}

QVariantMap MXCoreMultiScreevIzudirInternal::currentDeviceInfo() const {
  if (!playingDevice) return {};
  QVariantMap info = playingDevice->toDictionary();
  // Inserting a map replaces equal keys, so the video's details win over the renderer's, and the
  // last video's id wins over both.
  info.insert(videoInfoDic);
  if (!lastProjVid.isNull()) info["video_id"] = lastProjVid;
  return info;
}

MXCoreMultiScreenDevice* MXCoreMultiScreevIzudirInternal::getMultiScreenDevByUuid(
    const QString& uuid) {
  const auto found = std::ranges::find(dlnaList, uuid, &ClientObject::uuid);
  // A null uuid finds nothing, which lets callers pass one to mean "no renderer".
  return uuid.isNull() || found == dlnaList.end() ? nullptr : &*found;
}

void MXCoreMultiScreevIzudirInternal::updateDlnaDevList(const QString& addedUuid) {
  if (switches().isAutoDetectWifi()) lastAddedWifiSsid = getWifiSSID();
  // The list is built anew from what the control point knows, not patched, so additions and
  // removals take the same path.
  dlnaList.clear();
  for (ClientObject& client : player->getClients()) {
    client.name = client.name.simplified();  // some have line breaks
    // A name of nothing but white space has become empty by now and is skipped too.
    if (client.name.isEmpty() || client.uuid.isEmpty()) continue;
    dlnaList.append(MXCoreMultiScreenDevice::createDevice(client));
    dlnaList.last().deviceFullName = client.name;
    // The renderer is already in the list at this point, but the clients after it are not.
    followListedRenderer(dlnaList.last(), client.uuid == addedUuid);
  }
  // Null after a removal, and when the added renderer was skipped above or has gone again.
  if (const auto* added = getMultiScreenDevByUuid(addedUuid)) reportIfNew(*added);
  postEvent({{"opType", "updateDeviceList"}, {"networkChange", false}});
}

void MXCoreMultiScreevIzudirInternal::followListedRenderer(const MXCoreMultiScreenDevice& renderer,
                                                           bool isAdded) {
  const bool isChosen = playingDevice && playingDevice->uuid == renderer.uuid;
  // The chosen renderer is a copy, so its details have to be refreshed from the new entry.
  if (isChosen) playingDevice = renderer;
  if (renderer.uuid != lastProjUuid) return;
  // Renderers say goodbye and come back while they play. The control point has then forgotten that
  // this one was chosen, and its commands must find it too.
  const bool hasReturned = isChosen ? isAdded : !playingDevice;
  // A chosen renderer counts as returned just when this update was caused by its arrival, not by
  // another's. With none chosen, a listing of the last one used is enough; with a different one
  // chosen, it is not. The flag is consumed only if the first test fails, and then serves for one
  // check.
  if (hasReturned || std::exchange(isNeedCheckProjInfo, false)) checkAndSyncProjInfo(renderer.uuid);
}

void MXCoreMultiScreevIzudirInternal::reportIfNew(const MXCoreMultiScreenDevice& renderer) {
  QSet<QString>& reported = renderer.deviceFrm == 1 ? historyKgateDevUUIDDic : historyDevUUIDDic;
  // A renderer that leaves and comes back is not reported again while its uuid is in the set.
  if (reported.contains(renderer.uuid)) return;
  reported.insert(renderer.uuid);
  notifyZTNewDev(renderer.toZTDictionary());
  // Those of origin 2 are reported but not remembered for this network.
  if (renderer.deviceFrm != 2) history().trySaveWifiDevice(renderer);
}

void MXCoreMultiScreevIzudirInternal::onDeviceAdded(const ClientObject& client) {
  if (client.type != ClientObject::kDlna) return;
  // The uuid is copied because the task runs on the main thread, perhaps after the client is gone.
  kit::postToMain([this, uuid = client.uuid] { updateDlnaDevList(uuid); });
}

void MXCoreMultiScreevIzudirInternal::onDeviceRemoved(const QString&, uint64_t protocolType) {
  // The uuid of the one removed isn't needed, since the list is rebuilt from those that remain.
  // The empty one passed on means that nothing was added.
  if (protocolType == ClientObject::kDlna) kit::postToMain([this] { updateDlnaDevList({}); });
}

// The control point's errors come this way.
void MXCoreMultiScreevIzudirInternal::onStringVariableChanged(const QString& name,
                                                              const QString& value) {
  kit::postToMain([=, this] {
    const bool isMiniServer = name == "miniserver error";
    // Makes the next listing of the last renderer check what it is playing, even if it hasn't been
    // away.
    if (isMiniServer && switches().isProcessMiniServerError()) isNeedCheckProjInfo = true;
    // Errors of the mini server are passed on in any case, others just once the user has cast a
    // video.
    if (isMiniServer || isUserEverProjectVideo) notifyDlnaError(name, value);
  });
}
