/*
 * Runs the life cycle of the control point: Init fills the callback slots and starts the stack,
 * StartSearch registers the client, and Uninit takes both down again. The stack's state and the
 * client handle live in State(), and the helpers that change them hold one lock throughout.
 * Renderers and history are left to DmrDeviceManager.
 */
#include "multiscreen/dlna/control_point.h"

#include <mutex>

#include "multiscreen/dlna/action_results.h"
#include "multiscreen/dlna/client_callback.h"
#include "multiscreen/dlna/device_manager.h"
#include "multiscreen/dlna/discovery.h"
#include "multiscreen/dlna/subscription.h"

namespace dlna {
namespace {

// Keeps start, registration and stop apart. The stack's threads never take it.
std::mutex gStackLock;

DmrDeviceManager& manager() { return *DmrDeviceManager::GetInstance(); }

int32_t StartStack() {
  const std::lock_guard lock(gStackLock);
  // A repeated Init keeps the registered client, so no new StartSearch is needed.
  if (State().stack == kRunning) {
    upnp::UpnpRedetectAddress();
    SendSearch();
    return 0;
  }
  const int32_t result = upnp::UpnpInit();
  // A failed start leaves the state alone, and a later Init tries again.
  if (result == 0) State().stack = kRunning;
  return result;
}

int32_t RegisterAndSearch() {
  const std::lock_guard lock(gStackLock);
  if (State().stack != kRunning) return kNothingSent;
  upnp::ClientHandle client = upnp::kNoClient;
  // On an error the handle is not published, and State().client keeps its former value.
  if (const int32_t error = upnp::UpnpRegisterClient(ControlPointCallback, client)) return error;
  State().client = client;
  SendSearch();
  return 0;
}

int32_t StopStack() {
  const std::lock_guard lock(gStackLock);
  if (State().stack != kRunning) return 0;
  // Taken out before the client is unregistered, so that a thread reading the handle from here on
  // finds kNoClient.
  const upnp::ClientHandle client = State().client.exchange(upnp::kNoClient);
  const int32_t result = client == upnp::kNoClient ? 0 : upnp::UpnpUnRegisterClient(client);
  State().stack = kStopping;
  // If the finish fails, the state stays at kStopping, which IsInited shows as -1. The returned
  // code is that of the unregistration only.
  if (upnp::UpnpFinish() == 0) State().stack = kStopped;
  return result;
}

}  // namespace

DlnaControlPoint* DlnaControlPoint::GetInstance() {
  static DlnaControlPoint instance;
  return &instance;
}

void DlnaControlPoint::Init() {
  // The slots are filled before the stack starts, so that its first events already find a
  // receiver.
  SetActionResultCallback(ActionResultCallback);
  SetEventCallback(EventCallback);
  SetDeviceEventCallback(DeviceEventCallback);
  SetErrorCallback(ErrorReportCallback);
  manager().ClearDevices();
  StartStack();
}

int32_t DlnaControlPoint::StartSearch() { return RegisterAndSearch(); }

int32_t DlnaControlPoint::Search() { return SendSearch(); }

int32_t DlnaControlPoint::LoadHistoryDevices() {
  if (const ReadHistory read = State().readHistory) manager().LoadHistory(read(this));
  return 0;
}

int32_t DlnaControlPoint::Uninit() {
  manager().SetCurrentDeviceRecord(nullptr);
  manager().ClearDevices();
  // Has to come before ClearHistory, which would leave nothing to save.
  manager().SaveHistory();
  const int32_t result = StopStack();
  // Only now: a description that was on its way would fill both lists again.
  manager().ClearDevices();
  manager().ClearHistory();
  return result;
}

void DlnaControlPoint::EnableAutoClean(bool on) { manager().EnableAutoClean(on); }

void DlnaControlPoint::SetHistoryReadAndWrite(ReadHistory read, WriteHistory write) {
  State().readHistory = read;
  State().writeHistory = write;
}

int DlnaControlPoint::SetErrorCallback(upnp::ErrorCallback callback) {
  // The qualified name is needed: a plain SetErrorCallback would find this method itself and
  // recurse.
  return dlna::SetErrorCallback(callback);
}

}  // namespace dlna
