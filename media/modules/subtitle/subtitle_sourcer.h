#pragma once

#include <optional>
#include <vector>

#include "media/modules/subtitle/subtitle_common.h"
#include "media/modules/subtitle/subtitle_input.h"
#include "media/rezav/module/active_module.h"
#include "media/rezav/module/registry.h"

struct AVStream;

// Reads the packets of a subtitle file or address. Once it is made, only its own thread touches the
// input.
class CModuleFFMpegSubtitleSourcer : public CActiveSourcer {
 public:
  static const SModuleRegEntry kEntry;
  // Opens the request's source, and leaves it for the next Construct on the calling thread. The
  // score is FFmpeg's result.
  static int32_t ParseFile(const ModuleRequest& request);
  static int32_t ClearParser();

  explicit CModuleFFMpegSubtitleSourcer(const ModuleRequest& request);
  ~CModuleFFMpegSubtitleSourcer() override;
  int32_t Construct();
  void Delete() override;

  void OnRun() override;
  int32_t ProcessCmd(SCmd& cmd) override;
  int32_t OnReleaseFromPipe(PipeRecord& record) override;

 private:
  int32_t LoadSource();
  // The first subtitle stream that can be played; kNoTrack when there is none.
  int32_t FindMediaStream();
  int32_t PushSubtitleInfo(const AVStream& stream);
  void TakeFonts();
  void UpdateStreamPtsUnit();
  void SkipOtherStreams();

  bool IsFarAhead();
  void SetReadLimit(int64_t position);
  int32_t DeliverPacket();
  int32_t ReadSubtitlePacket();
  bool ServeWhileWaiting();
  void TakePacket(sp<AVPacket> packet);
  void FillEos();
  int32_t FinalDataProcess(CGBuffer& buffer);

  int32_t Obey(const SCmd& cmd);
  int32_t ForceStop() override;
  void DoFlush();
  int32_t DoDisableTrack(const SCmd& cmd);
  int32_t DoEnableTrack(const SCmd& cmd);
  int32_t DoSelectTrack(const SCmd& cmd);
  int32_t ChangeTrack(const SCmd& cmd, const char* item, const char* complainer,
                      int32_t (CModuleSourcer::*change)(int32_t, MediaType));
  int32_t DoSeek(const SCmd& cmd);
  int SeekInput();
  int32_t SwitchSubtitleSource(const SCmd& cmd);
  bool HasSameStreams(const AVFormatContext& other);
  void DoOffsetTime(const SCmd& cmd);

  FormatContextPtr mpAVFormat;
  std::vector<CodecContextPtr> mStreamContexts;  // what the codec descriptions point to
  bool mbLive = false;
  int64_t mOffset = 0;
  int32_t mPaceStream = -1;        // none in a file of subtitles alone
  int64_t mReadUntil = INT64_MIN;  // ticks, as told by that stream or the last seek
  int64_t mReadLimit = INT64_MAX;
  bool mbMustSeek = false;          // to there, before the next read
  std::optional<SCmd> mWaitingCmd;  // has broken off a read
};
