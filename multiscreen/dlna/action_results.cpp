/*
 * Takes a finished request from the stack to whoever wants its result. HandleActionComplete turns
 * the event into a DmrActionResult, hands it to the callback held in State(), and then sees to
 * automatic play and failure reports. ActionResultCallback, which has the form of such a callback,
 * sorts the results: the control point's own probes update the device list, the others go to the
 * delegate through deliver, which parses the answers that carry values. The same DmrActionContext
 * passes through these steps, so what one takes out is gone for the next.
 */
#include "multiscreen/dlna/action_results.h"

#include "multiscreen/dlna/automatic_play.h"
#include "multiscreen/dlna/control_point_state.h"
#include "multiscreen/dlna/device_manager.h"
#include "multiscreen/dlna/text.h"

namespace dlna {
namespace {

using Delegate = DlnaDeviceDelegeate;

constexpr char kCast[] = "SetAVTransportURI";
// Some renderers answer a cast with "invalid action" and play it all the same.
constexpr int kInvalidActionFault = 401;
constexpr size_t kLongestReport = 1023;

// Actions whose delegate method needs no parsed answer. deliver tries this table first and handles
// the rest by name.
constexpr struct {
  std::string_view action;
  void (Delegate::*operation)(int, Delegate::Renderer, Delegate::Request);
} kPlainResults[] = {
    {kCast, &Delegate::OnSetAVTransportURI},
    {"Play", &Delegate::OnPlay},
    {"Pause", &Delegate::OnPause},
    {"Seek", &Delegate::OnSeek},
    {"Stop", &Delegate::OnStop},
    {"SetVolume", &Delegate::OnSetVolume},
    {"SetMute", &Delegate::OnSetMute},
};

DmrDeviceManager& manager() { return *DmrDeviceManager::GetInstance(); }

// Only "Play" and casts are reported. A cast gives the full message when the manufacturer is
// known, otherwise the bare answer, and a null text when there is no answer either.
void reportFailure(int code, const DmrActionContext& record,
                   const std::optional<std::string>& answerText) {
  const std::string number = std::to_string(code);
  const std::string answer = answerText.value_or("");
  if (record.actionName == "Play") {
    upnp::ReportError("dlna_error_play", "errorcoe:" + number + ", errinfo:" + answer,
                      kLongestReport);
  }
  if (record.actionName != kCast) return;

  constexpr char kTag[] = "dlna_error_set_avt";
  if (!record.manufacturer.empty()) {
    const std::string message =
        "errorcode:" + number + ", mainifacturer:" + record.manufacturer + ",errorString:" + answer;
    upnp::ReportError(kTag, message, kLongestReport);
  } else if (answerText) {
    upnp::ReportError(kTag, answer, kLongestReport);
  } else {
    upnp::ReportErrorVerbatim(kTag, nullptr);
  }
}

// Only a failed connection removes the device; after other errors the list stays as it is. On
// success the renderer is moved out of the record.
void finishProbe(const DmrActionResult& result, DmrActionContext& record) {
  if (result.error == upnp::kSocketConnect && !result.controlUrl.empty()) {
    manager().RemoveDeviceByControlUrl(result.controlUrl);
  } else if (result.error == 0 && record.renderer) {
    manager().AddDevice(std::move(*record.renderer));
  }
}

bool isAboutPresentCast(const DmrDevice& asked) {
  return !asked.mediaUri.empty() && asked.mediaUri == manager().GetPlayingMedia().uri;
}

std::string withPlainAmpersands(std::string uri) {
  ReplaceAll(uri, "&amp;", "&");
  return uri;
}

// An empty TrackURI can't be checked and passes. Otherwise the address must match, the state must
// be kCompleted, and the position must not lie behind the end: with a duration of 100, position
// 130 is withheld. A duration of 0 or less is unknown and skips that last test.
bool isAboutPresentCast(const DmrPositionInfo& answer) {
  if (answer.TrackURI.empty()) return true;
  const PlayingMedia playing = manager().GetPlayingMedia();
  return withPlainAmpersands(answer.TrackURI) == withPlainAmpersands(playing.uri) &&
         playing.state == PlayingMedia::kCompleted &&
         (playing.duration <= 0 || PositionSeconds(answer, playing.duration) <= playing.duration);
}

// Answer is deduced from the parser. The parser also runs for failed results, as nothing here
// looks at the error.
template <typename Answer>
Answer read(void (*parse)(const DmrActionResult&, Answer&), const DmrActionResult& result) {
  Answer answer;
  parse(result, answer);
  return answer;
}

void deliver(Delegate& delegate, const DmrActionResult& result, DmrActionContext& record) {
  const int error = result.error;
  const std::string& action = record.actionName;
  DmrDeviceInfo info;
  if (record.renderer) {
    info = BriefInfo(*record.renderer);
    info.port = record.renderer->port;
  }

  for (const auto& plain : kPlainResults) {
    if (action == plain.action) return (delegate.*plain.operation)(error, info, &record);
  }
  if (action == "GetTransportInfo") {
    // This test goes by the media address stored with the request, so it can come before parsing;
    // the one for positions needs the parsed answer. Requests without a renderer are not filtered.
    if (record.renderer && !isAboutPresentCast(*record.renderer)) return;
    delegate.OnGetTransportInfo(error, info, read(ParseTransportInfo, result), &record);
  } else if (action == "GetPositionInfo") {
    const DmrPositionInfo position = read(ParsePositionInfo, result);
    if (record.renderer && !isAboutPresentCast(position)) return;
    delegate.OnGetPositionInfo(error, info, position, &record);
  } else if (action == "GetMediaInfo") {
    delegate.OnGetMediaInfo(error, info, read(ParseMediaInfo, result), &record);
  } else if (action == "GetVolume") {
    const DmrVolumeInfo volume = read(ParseVolume, result);
    delegate.OnGetVolume(error, info, volume.channel, volume.value, &record);
  } else if (action == "GetMute") {
    const DmrVolumeInfo mute = read(ParseMute, result);
    delegate.OnGetMute(error, info, mute.channel, mute.value != 0, &record);
  } else {
    delegate.OnActionResult(error, info, &record);
  }
}

}  // namespace

void HandleActionComplete(const upnp::ActionEvent& event, DmrActionContext* record) {
  if (!record) return;
  const bool isCast = record->actionName == kCast;
  // A cast that fails with 401 reaches the callback as error 0, yet the report below uses
  // event.error and still sends 401.
  const DmrActionResult result{
      .error = isCast && event.error == kInvalidActionFault ? 0 : event.error,
      .answerText = event.answer ? event.answer->printAsDocument() : std::nullopt,
      .controlUrl = event.controlUrl};

  if (const auto callback = State().actionResultCallback.load()) callback(nullptr, result, record);
  // Runs after the callback, which may have taken the cookie; ActionResultCallback also empties
  // the renderer. So the steps from here on can't count on either.
  if (isCast) PlayAfterCast(event.controlUrl, *record);
  if (event.error != 0) reportFailure(event.error, *record, result.answerText);
}

void ActionResultCallback(void* /*context*/, const DmrActionResult& result,
                          DmrActionContext* record) {
  if (!record->cookie && record->actionName == "GetTransportInfo") {
    finishProbe(result, *record);
  } else {
    // Done for failed casts too, and before the delegate hears of the result.
    if (record->actionName == kCast && record->renderer) {
      manager().CompletePlayingMedia(record->renderer->mediaUri);
    }
    if (Delegate* delegate = manager().GetDelegate()) deliver(*delegate, result, *record);
  }
  record->renderer.reset();
}

}  // namespace dlna
