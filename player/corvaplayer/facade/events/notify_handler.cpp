#include "player/corvaplayer/facade/events/notify_handler.h"

#include "media/player_types/parcel.h"
#include "media/player_types/player_log.h"
#include "player/corvaplayer/facade/corva_player.h"
#include "player/corvaplayer/facade/events/parcel_layouts.h"
#include "player/corvaplayer/instance/report_codes.h"

namespace {
constexpr int32_t kCmdEvent = 100;
constexpr int32_t kCmdLines = 101;
constexpr std::chrono::milliseconds kLineRest{100};
constexpr std::chrono::nanoseconds kStopTimeout = std::chrono::milliseconds(4490);

PlayerLog Log() { return PlayerLog::OfThread(kInterfaceTag); }
}  // namespace

int32_t NotifyHandlerActive::Construct() {
  if (const int32_t error = CActiveObject::Construct()) {
    Log().error("NotifyHandlerActive CActiveObject Construct failed!");
    return error;
  }
  return mpWorkQ->SendCmd(CMD_RUN);
}

void NotifyHandlerActive::Delete() {
  Log().verbose("NotifyHandlerActive::~NotifyHandlerActive Begin.");
  SCmd stop(CMD_STOP_RUN);
  stop.SetNeedReply();
  if (mbRun && GetCmdQueue()->SendMsgRelative(std::move(stop), kStopTimeout) == ME_TIMEOUT)
    Log().error("~NotifyHandlerActive stop timeout:%ld.", kStopTimeout.count());
  Log().verbose("NotifyHandlerActive::~NotifyHandlerActive Done.");
  CActiveObject::Delete();  // ends and joins a thread that has not answered, too
}

void NotifyHandlerActive::notify(int32_t id, int32_t msg, int32_t ext1, int32_t ext2,
                                 Parcel* parcel) {
  Log().verbose("NotifyHandlerActive::notify(player:%d), msg %d, ext1:%d, ext2:%d", id, msg, ext1,
                ext2);
  PlayerEvent event{id, msg, ext1, ext2};
  if (parcel && parcel->dataSize() > 0) event.param = ParcelToParamNotify(msg, ext1, ext2, *parcel);
  notifyEvent(std::move(event));
}

void NotifyHandlerActive::notifyEvent(PlayerEvent event) {
  if (event.msg == MEDIA_EVENT_ENGINE_RELEASED) return;
  if (event.msg == MEDIA_EVENT_ERROR && event.type == corvaplayer::kErrorRestartService)
    return Log().warning("Kill CorvaPlayerService Here...");
  mpWorkQ->PostCmd(kCmdEvent, std::move(event));
}

void NotifyHandlerActive::notifyLine(PlayerEvent line) {
  std::unique_lock lock(mLineLock);
  mLines.push_back(std::move(line));
  if (mLines.size() > 1) return;
  lock.unlock();
  mpWorkQ->PostCmd(kCmdLines);
}

void NotifyHandlerActive::HandOnLines() {
  std::unique_lock lock(mLineLock);
  const std::vector<PlayerEvent> lines = std::exchange(mLines, {});
  lock.unlock();
  for (const PlayerEvent& line : lines) mpPlayer->handleEvent(line);
}

void NotifyHandlerActive::OnRun() {
  Reply(ME_OK);
  for (bool gathersLines = false; mbRun;) {
    SCmd cmd;
    const int32_t result =
        gathersLines ? GetCmdQueue()->WaitMsgRelative(cmd, kLineRest) : GetCmdQueue()->WaitMsg(cmd);
    gathersLines = result == ME_OK && cmd.code == kCmdLines;
    if (gathersLines) continue;
    HandOnLines();
    if (result == ME_OK) ProcessMsg(cmd);
  }
  Log().verbose("NotifyHandlerActive OnRun exit.");
}

void NotifyHandlerActive::ProcessMsg(const SCmd& cmd) {
  if (const auto* event = std::any_cast<PlayerEvent>(&cmd.first)) {
    Log().info("NotifyHandlerActive(msg:%d, type:%d, subType:%d)", event->msg, event->type,
               event->subType);
    mpPlayer->handleEvent(*event);
  }
  if (cmd.code == CMD_STOP_RUN) mbRun = false;
  AckCmd(cmd, ME_OK);
}
