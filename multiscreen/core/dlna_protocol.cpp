#include "multiscreen/core/dlna_protocol.h"

#include <algorithm>
#include <future>

#include "multiscreen/dlna/control_point.h"
#include "multiscreen/dlna/device_manager.h"

namespace multiscreen {
namespace {

using dlna::DlnaControlPoint;
using dlna::kMasterChannel;

constexpr char kInstance[] = "0";
constexpr std::chrono::seconds kLeavingTime{10};  // some take as long to stop
constexpr std::chrono::seconds kAnswerTime{1};

// Only marks that the request has ended.
class DumyCallbackNew : public MultiScreenCallback<> {
 public:
  void onError(int) override { mDone.set_value(); }
  void onSuccess() override { mDone.set_value(); }
  void wait() { mDone.get_future().wait_for(kLeavingTime); }

 private:
  std::promise<void> mDone;
};

class AddressCallback : public MultiScreenCallback<std::string> {
 public:
  void onError(int) override { mAddress.set_value(""); }
  void onSuccess(std::string address) override { mAddress.set_value(std::move(address)); }
  // Empty when the renderer doesn't tell.
  std::string wait() {
    auto answer = mAddress.get_future();
    return answer.wait_for(kAnswerTime) == std::future_status::ready ? answer.get() : "";
  }

 private:
  std::promise<std::string> mAddress;
};

DlnaControlPoint& point() { return *DlnaControlPoint::GetInstance(); }
dlna::DmrDeviceManager& renderers() { return *dlna::DmrDeviceManager::GetInstance(); }
bool isRunning() { return point().IsInited() == dlna::kRunning; }

ClientInfo clientOf(const dlna::DmrDevice& renderer) {
  return {.name = renderer.friendlyName,
          .type = kDlnaProtocol,
          .uuid = renderer.UDN,
          .manufacturer = renderer.manufacturer,
          .model = renderer.modelName,
          .ip = renderer.ip,
          .rcsPort = renderer.rcsPort,
          .modelVersion = renderer.modelVersion,
          .dlnaPort = renderer.dlnaPort,
          .devDesUrl = renderer.location,
          .deviceFrm = renderer.origin};
}

bool playsAnother(const dlna::DmrDevice& renderer, const std::string& uri) {
  const auto asked = std::make_shared<AddressCallback>();
  auto cookie = std::make_unique<CallParamNew>(asked, "uri");
  if (point().GetMediaInfo(kInstance, std::move(cookie), &renderer) != 0) return false;
  const std::string playing = asked->wait();
  return playing.starts_with("http") && playing != uri;
}

void fail(const CallParamNew& param, int code) {
  std::visit([code](const auto& done) { done->onError(code); }, param.payload);
}

}  // namespace

void DlnaInitTask::Execute() {
  point().Init();
  point().StartSearch();
  point().LoadHistoryDevices();
}

void DlnaUnintTask::Execute() { point().Uninit(); }

Dlna::Dlna() { mTasks.ResetStopping(); }

Dlna::~Dlna() {
  Dlna::Release();
  mTasks.StopAllTasks();
  if (renderers().GetDelegate() == this) renderers().SetDelegate(nullptr);
}

int Dlna::Init() {
  renderers().SetDelegate(this);
  mTasks.StartTask(std::make_shared<DlnaInitTask>());
  return 0;
}

int Dlna::Release() {
  if (isRunning()) mTasks.StartTask(std::make_shared<DlnaUnintTask>());
  return 0;
}

int Dlna::search() { return point().Search(); }

std::vector<ClientInfo> Dlna::getClients() {
  std::vector<ClientInfo> clients;
  std::ranges::transform(renderers().CopyDevices(), std::back_inserter(clients), clientOf);
  return clients;
}

ClientInfo Dlna::getCurrentClient() {
  return clientOf(renderers().CopyCurrentDevice().value_or(dlna::DmrDevice()));
}

void Dlna::setCurrentClient(Text uuid) { selectRenderer(uuid); }

void Dlna::leaveClient(Text uuid, Text uri) {
  const auto renderer = renderers().FindDevice(uuid);
  if (!renderer || (!uri.empty() && playsAnother(*renderer, uri))) return;
  const auto stopped = std::make_shared<DumyCallbackNew>();
  if (point().Stop(kInstance, std::make_unique<CallParamNew>(stopped), &*renderer) != 0) return;
  stopped->wait();
}

std::optional<dlna::DmrDevice> Dlna::selectRenderer(Text uuid) {
  const std::lock_guard lock(mCurrentLock);
  return renderers().SetCurrentDevice(uuid) ? renderers().CopyCurrentDevice() : std::nullopt;
}

std::optional<dlna::DmrDevice> Dlna::currentRenderer() {
  const std::lock_guard lock(mCurrentLock);
  return renderers().CopyCurrentDevice();
}

int Dlna::setListener(std::shared_ptr<MultiScreenListener> listener) {
  const std::lock_guard lock(mListenerLock);
  mListener.swap(listener);
  return 0;
}

std::shared_ptr<MultiScreenListener> Dlna::listener() {
  const std::lock_guard lock(mListenerLock);
  return mListener;
}

int Dlna::setVantorDataAndAutoClean(int retryCount, int timeout, bool autoClean) {
  point().SetVantorDataAndAutoClean(retryCount, timeout, autoClean);
  return syncTimeout = std::max(timeout, kUsualWait);
}

int Dlna::setVantorData(int retryCount, int timeout) {
  point().SetVantorData(retryCount, timeout);
  return syncTimeout = std::max(timeout, kUsualWait);
}

int Dlna::enableAutoClean(bool on) {
  point().EnableAutoClean(on);
  return 0;
}

void Dlna::setHistoryReadAndWrite(ReadHistory read, WriteHistory write) {
  point().SetHistoryReadAndWrite(read, write);
}

int Dlna::downloadDeviceDesUrls(int origin, Text json) {
  return point().DownloadDeviceDesUrls(origin, json.c_str());
}

void Dlna::enableUpnpNoblockingConnect(int timeout, int on) {
  point().EnableUpnpNoblockingConnect(timeout, on);
}

void Dlna::setCurrentRounterMac(Text mac) { point().SetCurrentRounterMac(mac.c_str()); }

void Dlna::setVantorStrData(Text json) { point().SetVantorStrData(json.c_str()); }

int Dlna::canSetMute(bool& can) {
  can = true;
  return 0;
}

int Dlna::canSetVolume(bool& can) { return canSetMute(can); }

void Dlna::sendToCurrent(const CallParamNew& param, const Send& send) {
  if (!isRunning()) return fail(param, kNotRunning);
  const auto renderer = currentRenderer();
  if (!renderer) return fail(param, kNoTarget);
  if (const int32_t refusal = send(std::make_unique<CallParamNew>(param), &*renderer)) {
    fail(param, refusal);
  }
}

void Dlna::request(const CallParamNew& param, auto operation, const auto&... arguments) {
  sendToCurrent(param, [&](dlna::Cookie&& cookie, const dlna::DmrDevice* renderer) {
    return (point().*operation)(kInstance, arguments..., std::move(cookie), renderer);
  });
}

void Dlna::subscribeEvent(Text, Callback<> done) {
  sendToCurrent(CallParamNew(done), [](dlna::Cookie&& cookie, const dlna::DmrDevice* renderer) {
    point().SubscribeEvent(kInstance, renderer->friendlyName.c_str(), std::move(cookie), renderer);
    return cookie ? dlna::kNothingSent : 0;
  });
}

void Dlna::unsubscribeEvent(Callback<> done) {
  sendToCurrent(CallParamNew(done, "uri"), [](dlna::Cookie&& cookie, const dlna::DmrDevice* to) {
    point().UnSubscribeEvent(kInstance, to->friendlyName.c_str(), std::move(cookie), to);
    return cookie ? dlna::kNothingSent : 0;
  });
}

void Dlna::start(Text uuid, Text uri, Text metadata, int64_t, int64_t duration, Callback<> done) {
  const auto renderer = selectRenderer(uuid);
  if (!renderer) return done->onError(kNoTarget);
  renderers().SetPlayingMedia(uri, dlna::PlayingMedia::kRecorded, duration / 1000);
  const int32_t refusal = point().SetAVTransportURI(
      kInstance, uri, metadata, std::make_unique<CallParamNew>(done), &*renderer);
  if (refusal) done->onError(refusal);
}

void Dlna::stop(Callback<> done) { request(CallParamNew(done), &DlnaControlPoint::Stop); }

void Dlna::play(Callback<> done) { request(CallParamNew(done), &DlnaControlPoint::Play); }

void Dlna::pause(Callback<> done) { request(CallParamNew(done), &DlnaControlPoint::Pause); }

void Dlna::getCurrentPosition(Callback<int64_t> done) {
  request(CallParamNew(done), &DlnaControlPoint::GetPositionInfo);
}

void Dlna::seek(int64_t target, Callback<> done) {
  request(CallParamNew(done), &DlnaControlPoint::Seek, "REL_TIME", msToTimeText(target));
}

void Dlna::setMute(bool on, Callback<> done) {
  request(CallParamNew(done), &DlnaControlPoint::SetMute, kMasterChannel, on ? "true" : "false");
}

void Dlna::getMute(Callback<bool> done) {
  request(CallParamNew(done), &DlnaControlPoint::GetMute, kMasterChannel);
}

void Dlna::setVolume(int volume, Callback<> done) {
  request(CallParamNew(done), &DlnaControlPoint::SetVolume, kMasterChannel, std::to_string(volume));
}

void Dlna::getVolume(Callback<int> done) {
  request(CallParamNew(done), &DlnaControlPoint::GetVolume, kMasterChannel);
}

void Dlna::getTransportState(Callback<std::string> done) {
  request(CallParamNew(done, "state"), &DlnaControlPoint::GetTransportInfo);
}

void Dlna::getTransportStatus(Callback<std::string> done) {
  request(CallParamNew(done, "status"), &DlnaControlPoint::GetTransportInfo);
}

void Dlna::getPlaySpeed(Callback<std::string> done) {
  request(CallParamNew(done, "speed"), &DlnaControlPoint::GetTransportInfo);
}

void Dlna::getMediaDuration(Callback<int64_t> done) {
  request(CallParamNew(done, "duration"), &DlnaControlPoint::GetMediaInfo);
}

void Dlna::getCurrentURI(Callback<std::string> done) {
  request(CallParamNew(done, "uri"), &DlnaControlPoint::GetMediaInfo);
}

void Dlna::sendAuthentication(const ClientInfo&, Text, Callback<> done) {
  done->onError(kNotSupported);
}

}  // namespace multiscreen
