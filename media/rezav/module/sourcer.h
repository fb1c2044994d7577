#pragma once

#include <array>
#include <vector>

#include "media/rezav/module/module.h"

struct CurIdentities {
  int32_t audio = kNoTrack;
  int32_t video = kNoTrack;
  int32_t subtitle = kNoTrack;
};

// How decoders, filters and the engine see a sourcer. Any thread may call.
class IModuleSourcer : public ICodecInfoSource {
 public:
  static constexpr InterfaceId kId = interface_id::kModuleSourcer;

  virtual CurIdentities GetCurIdentities() const = 0;
  // Track numbers.
  virtual std::vector<int32_t> GetEnabledTracks(MediaType type) const = 0;
  // ME_OK when the track may be selected, ME_PENDING when it is already, ME_NOT_EXIST when there is
  // no such track.
  virtual int32_t CheckSelectTrack(MediaType type, int32_t track) = 0;
  // The track that the next output pipe of this type is for.
  virtual int32_t SetSpecifiedIdentity(int32_t track, MediaType type) = 0;
  // In ticks. Mode 1 is for a seek before playback starts.
  virtual int32_t SeekSource(int64_t position, int32_t mode) = 0;
  // True when it knows that playback from there would wait in vain for this type: its track has
  // ended, or begins much later.
  virtual bool HasNothingNear(MediaType type, int64_t pts) = 0;
};

// Gets the messages of a data source, on the source's thread.
class IDataSourceListener : public virtual IObject {
 public:
  static constexpr InterfaceId kId = interface_id::kDataSourceListener;

  virtual int32_t MsgProc(SMsg& msg) = 0;
};

// Offered by a sourcer that, while it is queued as the next source, holds back for the playing one.
// Called on the message thread.
class ILoadingControl : public virtual IObject {
 public:
  static constexpr InterfaceId kId = interface_id::kLoadingControl;

  virtual int32_t OnUnderflow() = 0;
  virtual int32_t OnBufferDone() = 0;
};

// Offered by a sourcer that has several renditions to choose from.
class INetAdaptor : public virtual IObject {
 public:
  static constexpr InterfaceId kId = interface_id::kNetAdaptor;

  // Answers "current target".
  virtual int32_t QueryAdaptorParam(AMessage* query) = 0;
  // Not ME_OK for a target that it refuses.
  virtual int32_t SetAdaptorTarget(int32_t target) = 0;
};

// Keeps the book of an input's tracks: which exist, which are enabled, which is the current one of
// its media type and which pipe each feeds. Any thread may call.
class CModuleSourcer : public CModule, public IModuleSourcer, public IDataSourceListener {
 public:
  using CModule::CModule;

  void* QueryInterface(const InterfaceId& id) override;

  std::optional<int32_t> GetFirstEnabledTrack(MediaType type) override;
  std::optional<int32_t> GetCurVideoCodecType() override;
  std::optional<int32_t> QueryNetAdaptor(AMessage* query) override;

  sp<SMediaInfo> GetMediaInfo() override;
  AudioTrackInfo* GetCurAudioInfo() override;
  VideoTrackInfo* GetCurVideoInfo() override;
  SubtitleCodecInfo* GetCurSubtitleInfo() override;

  CurIdentities GetCurIdentities() const override;
  std::vector<int32_t> GetEnabledTracks(MediaType type) const override;
  int32_t CheckSelectTrack(MediaType, int32_t) override { return ME_OK; }
  int32_t SetSpecifiedIdentity(int32_t track, MediaType type) override;
  int32_t SeekSource(int64_t, int32_t) override { return ME_OK; }
  bool HasNothingNear(MediaType, int64_t) override { return false; }

  // Names this sourcer in the message and hands it up.
  int32_t MsgProc(SMsg& msg) override;

  int32_t AddTrackRecord(int32_t identity, int32_t track, MediaType type);
  // Both give kNoTrack for one that is unknown.
  int32_t FindIdentity(int32_t track, MediaType type) const;
  int32_t FindTrack(int32_t identity, MediaType type) const;

  std::vector<int32_t> GetEnabledIdentities(MediaType type) const;
  int32_t EnableTrack(int32_t track, MediaType type);
  int32_t DisableTrack(int32_t track, MediaType type);
  // Enables this track and disables the others of its type.
  int32_t EnableOnlyTrack(int32_t track, MediaType type);
  // ME_OK or ME_FAILED.
  int32_t CheckIdentityEnabled(int32_t identity) const;
  // MEDIA_NONE for one that is not enabled.
  MediaType GetIdentityMediaKind(int32_t identity) const;
  // For a sourcer that needs a current track before a pipe is bound.
  void SetCurIdentity(int32_t identity, MediaType type);

  // Binds the pipe to the specified track, else to the first of its type that has none.
  int32_t RecordToMap(const sp<IPipe>& pipe, MediaType type);
  void DumpTrackMap() const;

  // From the stream's own time base to ticks.
  int64_t ConvertTimestamp(int64_t timeStamp, int32_t identity) const;
  int32_t SetTrackTimeBase(int32_t num, int32_t den, MediaType type, int32_t identity);

 protected:
  TrackTable mTracks;

 private:
  struct Choice {
    std::vector<int32_t> enabled{};  // identities, each once
    int32_t current = kNoTrack;
    int32_t specified = kNoTrack;
  };

  // Whatever is neither sound nor subtitle counts as video.
  static size_t Slot(MediaType type);
  Choice GetChoice(MediaType type) const;
  template <class Change>
  int32_t ChangeEnabled(int32_t track, MediaType type, Change change);
  void LogSourceState(const AMessage& param) const;
  void LogSourceEvent(const SMsg& msg) const;

  mutable CMutex mChoiceLock;
  std::array<Choice, 3> mChoices;
};
