// Which of the player's parameters reach which control.

#include "media/pipeline/engine/engine_controls.h"
#include "media/pipeline/engine/message_items.h"

namespace {
// An item that is missing and one that was explicitly set to -1 look the same afterwards. The
// value matches the defaults of ShotSpan and ShotEnding.
int32_t Int32OrUnset(const AMessage& params, std::string_view name) {
  return FindInt32(params, name).value_or(-1);
}

float FloatOrUnset(const AMessage& params, std::string_view name) {
  return FindFloat(params, name).value_or(-1.0f);
}

// Reads the whole record whichever request is meant; the control that receives it picks its own
// fields. A missing path becomes an empty one, which VideoShotEnd takes to mean that there is no
// logo.
ScreenShotInfo ReadShot(const AMessage& params) {
  return {.outputPath = FindString(params, "picture shot out path").value_or(""),
          .logoPath = FindString(params, "picture shot logo path").value_or(""),
          .outputWidth = Int32OrUnset(params, "picture shot out width"),
          .outputHeight = Int32OrUnset(params, "picture shot out height"),
          .outputFormat = Int32OrUnset(params, "picture shot out fmt"),
          .logoWidth = Int32OrUnset(params, "picture shot logo width"),
          .logoHeight = Int32OrUnset(params, "picture shot logo height"),
          .logoLeft = Int32OrUnset(params, "picture shot logo left"),
          .logoTop = Int32OrUnset(params, "picture shot logo top")};
}

ShotSpan ReadSpan(const AMessage& params) {
  return {.mode = Int32OrUnset(params, "picture shot mode"),
          .startTime = FindInt64(params, "picture shot start time").value_or(-1),
          .endTime = FindInt64(params, "picture shot end time").value_or(-1)};
}

// The format comes from the same item that ReadShot reads, but for the end of a recording it is
// this copy that reaches the consumers.
ShotEnding ReadEnding(const AMessage& params) {
  return {.outputFormat = Int32OrUnset(params, "picture shot out fmt"),
          .endType = Int32OrUnset(params, "picture shot end type"),
          .cropLeft = Int32OrUnset(params, "picture shot crop left"),
          .cropTop = Int32OrUnset(params, "picture shot crop top"),
          .cropWidth = Int32OrUnset(params, "picture shot crop width"),
          .cropHeight = Int32OrUnset(params, "picture shot crop height")};
}

// Sizes, offsets and scale that are missing become -1, so the receiver has to treat -1 as not
// given.
WaterMarkInfo ReadWaterMark(const AMessage& params) {
  WaterMarkInfo mark{.mode = Int32OrUnset(params, "set water mark mode"),
                     .path = FindString(params, "set water mark path").value_or(""),
                     .width = Int32OrUnset(params, "set water mark width"),
                     .height = Int32OrUnset(params, "set water mark height"),
                     .left = FloatOrUnset(params, "set water mark left"),
                     .top = FloatOrUnset(params, "set water mark top"),
                     .scale = FloatOrUnset(params, "set water mark scale"),
                     .shownWidth = Int32OrUnset(params, "set water mark show width"),
                     .shownHeight = Int32OrUnset(params, "set water mark show height")};
  // The data is passed on as a bare pointer and not copied here. Whoever filled in the parameters
  // has to keep it valid while SetWaterMarkInfo runs.
  params.findPointer("set water mark data", &mark.data);
  return mark;
}
}  // namespace

// An item that is absent leaves its setting as it is. The results are dropped, so one control that
// fails does not keep the others from being applied, and the caller learns nothing of it.
void CEngineControls::ApplyOutputParams(const AMessage& params) {
  ApplyVideoParams(params);
  if (const auto mode = FindInt32(params, "set bluetooth mode")) SetBlueToothMode(*mode);
  if (const auto mute = FindInt32(params, "audio mute")) SetAudioMute(*mute);
  if (const auto volume = FindFloat(params, "set audio volume")) SetVolume(*volume);
  ApplyPanoramaParams(params);
  if (const auto on = FindInt32(params, "audio surround")) SetAudioSurround(*on);
}

void CEngineControls::ApplyVideoParams(const AMessage& params) {
  // The test is for presence, not for value, so a 0 is applied like any other number. The call
  // through a member pointer still reaches an override in a derived class.
  const auto withOne = [&](const char* name, int32_t (CEngineControls::*set)(int32_t)) {
    if (const auto value = FindInt32(params, name)) (this->*set)(*value);
  };
  // Half a pair is ignored, because no earlier value is kept here to complete it. A "surface
  // width" of 1280 without a "surface height" changes nothing.
  const auto withBoth = [&](const char* firstName, const char* secondName,
                            int32_t (CEngineControls::*set)(int32_t, int32_t)) {
    const auto first = FindInt32(params, firstName);
    const auto second = FindInt32(params, secondName);
    if (first && second) (this->*set)(*first, *second);
  };
  withBoth("render mode", "vr type", &CEngineControls::SetRenderMode);
  withOne("set night mode level", &CEngineControls::SetNightMode);
  withBoth("set color blind type", "set color blind level", &CEngineControls::SetColorBlindType);
  withOne("set local hdr version", &CEngineControls::SetHdrVersion);
  withOne("set render half", &CEngineControls::SetRenderHalf);
  withOne("set tc config lux", &CEngineControls::SetTcConfigParam);
  withBoth("set image detect", "set image detect interval", &CEngineControls::SetDetectImage);
  withBoth("surface width", "surface height", &CEngineControls::SetSurfaceSize);
}

// The four gyroscope values count only together, and so do the length, type and pointer of the
// matrix. The switches at the end stand alone.
void CEngineControls::ApplyPanoramaParams(const AMessage& params) {
  const auto x = FindFloat(params, "gyroscope param x");
  const auto y = FindFloat(params, "gyroscope param y");
  const auto z = FindFloat(params, "gyroscope param z");
  const auto w = FindFloat(params, "gyroscope param w");
  if (x && y && z && w) SetGyroscopeParam(*x, *y, *z, *w);

  const auto length = FindInt32(params, "gyroscope matrix length");
  const auto type = FindInt32(params, "gyroscope matrix type");
  const float* matrix = nullptr;
  // The pointer is looked for only once length and type are there, and the setter is called only
  // if it was found.
  if (length && type && params.findPointer("gyroscope matrix pointer", &matrix))
    SetGyroscopeMatrix(*length, matrix, *type);

  if (const auto active = FindInt32(params, "gyroscope active")) SetGyroscopActive(*active != 0);
  if (const auto on = FindInt32(params, "set binocularMode")) SetBinocularMode(*on != 0);
  if (const auto orientation = FindInt32(params, "vr orientation")) SetOrientation(*orientation);
}

// At most one request is carried out per message, and a shot goes before a watermark: if both are
// asked for, the watermark is not set. An empty result means that nothing was asked for, which
// differs from a request that ended in ME_OK.
std::optional<int32_t> CEngineControls::ApplyPictureRequest(const AMessage& params) {
  // This tests whether there is a result, not what it is, so a failed shot is returned too and
  // does not fall through to the watermark.
  if (const auto result = ApplyShotRequest(params)) return result;
  if (FindInt32(params, "set water mark mode")) return SetWaterMarkInfo(ReadWaterMark(params));
  return std::nullopt;
}

// The trigger only has to be present; its value is not read. The other items then choose the
// action. An output path with a format takes a single picture, and the path alone starts a
// recording. Without a path, an end type ends the recording, and failing that, "picture shot image
// again" repeats the image.
std::optional<int32_t> CEngineControls::ApplyShotRequest(const AMessage& params) {
  if (!FindInt32(params, "picture shot trigger")) return std::nullopt;
  // The path is asked for first, so an end type in the same message has no effect.
  if (FindString(params, "picture shot out path")) {
    if (FindInt32(params, "picture shot out fmt")) return PictureShot(ReadShot(params));
    return VideoShotStart(ReadSpan(params), ReadShot(params));
  }
  if (FindInt32(params, "picture shot end type"))
    return VideoShotEnd(ReadSpan(params), ReadEnding(params), ReadShot(params));
  if (FindInt32(params, "picture shot image again")) return VideoImageShotAgain();
  // A trigger with none of these items counts as no request, and the caller goes on to look for a
  // watermark.
  return std::nullopt;
}

// Each item is applied by itself and goes to the audio decoder's module. As the results are
// dropped, a missing module goes unnoticed here.
void CEngineControls::ApplyDolbyParams(const AMessage& params) {
  if (const auto on = FindInt32(params, "dolby dap onoff")) SetDolbyDAP(*on);
  if (const auto endpoint = FindInt32(params, "dolby stereo endpoint")) SetDolbyEndPoint(*endpoint);
  if (const auto level = FindInt32(params, "dolby dialog enhancer")) SetDolbyDialogEnhancer(*level);
}
