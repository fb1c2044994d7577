/*
 * Keeps one audio and one video output, and remembers which module uses which. SetupContext
 * creates the outputs, a request enters a module in the map, and the module's later calls are led
 * to its output through that map. Audio has one user at a time: a new request drops the earlier
 * one and reopens the device, if need be with an output made in another way. mHandOver keeps
 * setup, audio requests and stops apart and is taken before mLock, which guards the pointers and
 * the map only briefly and is not held while an output is called.
 */
#include "media/component/hal/hal_manager.h"

#include <algorithm>

#include "common/osal/zud_log.h"
#include "media/component/hal/audio_out_hal.h"
#include "media/component/hal/video_out_hal.h"
#include "media/rezav/config/config.h"
#include "media/rezav/utils/codec_tables.h"

namespace {

// Which way of putting out sound to try: 0 at first, 1 after that one failed to open.
constexpr const char* kAudioWayKey = "set audio hal out";

// Null until a maker is registered; without one, a configured file output can't be created.
std::atomic<FileOutHalMaker> gFileOutHalMaker{nullptr};

// Chooses the output by the kind that is configured for this type of media. Null when there is no
// configuration, the kind is unknown, or the file output does not offer the wanted interface.
template <class View>
sp<View> CreateOutHal(ZudGeneralConfig* owner, MediaType type,
                      Owned<View> (*createPlatformHal)(ZudGeneralConfig*)) {
  const IConfigHAL* config = Query<IConfigHAL>(owner);
  if (!config) return nullptr;
  const int32_t kind = config->GetHalType(type);
  if (kind == HAL_TYPE_OSAL) return createPlatformHal(owner);

  // Read once, so that the pointer tested is also the one called.
  const FileOutHalMaker makeFileHal = gFileOutHalMaker;
  if (kind != HAL_TYPE_FILE || !makeFileHal) return nullptr;
  const sp<IOutputHAL> hal = makeFileHal(owner);
  View* view = Query<View>(hal.get());
  // Points to the interface but shares ownership of the whole object, which stays alive as long as
  // either pointer does.
  return view ? sp<View>(hal, view) : nullptr;
}

}  // namespace

sp<IVideoOutputHAL> CreateVideoOutHal(ZudGeneralConfig* owner) {
  return CreateOutHal(owner, MEDIA_VIDEO, VideoOutHalOSAL_Create);
}

sp<IAudioOutputHAL> CreateAudioOutHal(ZudGeneralConfig* owner) {
  return CreateOutHal(owner, MEDIA_AUDIO, AudioOutHalOSAL_Create);
}

void RegisterFileOutHal(FileOutHalMaker maker) { gFileOutHalMaker = maker; }

CManagerHAL::~CManagerHAL() { ZudLogPrint(LOG_VERBOSE, kNoTag, "Destroy CManagerHAL Done!"); }

void CManagerHAL::Delete() {
  ZudLogPrint(LOG_VERBOSE, kNoTag, "CManagerHAL Delete...");
  CObject::Delete();
}

void* CManagerHAL::QueryInterface(const InterfaceId& id) {
  // The plain pointer carries no ownership, and it is null while there is no output.
  if (id == IAudioOutputHAL::kId) return GetAudioOutHal().get();
  if (id == IVideoOutputHAL::kId) return GetVideoOutHal().get();
  return CObject::QueryInterface(id);
}

// Creates only what is not there yet, so it can be called again. A missing output is logged and
// does not make the setup fail.
int32_t CManagerHAL::SetupContext(const sp<AMessage>& config) {
  const std::scoped_lock handOver(mHandOver);
  sp<IAudioOutputHAL> audio = GetAudioOutHal();
  if (!audio) {
    // Set before the output is created, so that it starts with the first way.
    mpOwner->SetInt32(kAudioWayKey, 0);
    audio = CreateAudioOutHal(mpOwner);
    if (!audio) ZudLogPrint(LOG_WARNING, kNoTag, "No audio out hal!");
  }
  sp<IVideoOutputHAL> video = GetVideoOutHal();
  if (!video) video = CreateVideoOutHal(mpOwner);
  if (!video) ZudLogPrint(LOG_WARNING, kNoTag, "No video out hal!");
  {
    const std::scoped_lock lock(mLock);
    mpAudioOut = audio;
    mpVideoOut = video;
  }

  if (!audio || !config) return ME_OK;
  // A key that is absent leaves the output's own setting as it is.
  if (int32_t mute = 0; config->findInt32("audio mute", &mute)) audio->SetMuted(mute != 0);
  if (float volume = 0; config->findFloat("set audio volume", &volume)) audio->SetVolume(volume);
  return ME_OK;
}

int32_t CManagerHAL::ApplyHalSettings() {
  const HalSettings settings = GetHalSettings();
  if (const auto audio = GetAudioOutHal()) audio->ApplyAudioSettings(settings.audioOutput);
  if (const auto video = GetVideoOutHal()) video->ApplyHalSettings(settings);
  return ME_OK;
}

// Milliseconds are handed on where ticks are read, and consumers are timed for that: converted,
// the sound would start 270 ms late.
int32_t CManagerHAL::AlignDeviceDelay() {
  const sp<IOutputHAL> audio = GetAudioOutHal();
  const sp<IOutputHAL> video = GetVideoOutHal();
  const int64_t audioLatency = audio ? audio->GetLatency() : 0;
  const int64_t videoLatency = video ? video->GetLatency() : 0;
  // The quicker output is given the longer latency itself, not the difference: with 210 for audio
  // and 50 for video, video gets 210.
  const int64_t longest = std::max(audioLatency, videoLatency);
  ZudLogPrint(LOG_INFO, kNoTag, "CManagerHAL device max delay:%ld", longest);
  if (audioLatency == videoLatency) return ME_OK;
  // A missing output counts as 0 and may be the quicker one; then there is nothing to set.
  const sp<IOutputHAL>& quicker = audioLatency < videoLatency ? audio : video;
  return quicker ? quicker->SetDeviceDelay(longest) : ME_OK;
}

// Gives a copy made under the lock, so the caller can go on using the output even if it is
// replaced meanwhile.
sp<IAudioOutputHAL> CManagerHAL::GetAudioOutHal() const {
  const std::scoped_lock lock(mLock);
  return mpAudioOut;
}

sp<IVideoOutputHAL> CManagerHAL::GetVideoOutHal() const {
  const std::scoped_lock lock(mLock);
  return mpVideoOut;
}

sp<IOutputHAL> CManagerHAL::GetModuleHal(const IObject* module) const {
  return FindUser(module).hal;
}

int32_t CManagerHAL::RequestAudioOutHal(const IObject* module, const AudioCodecInfo* description) {
  const std::scoped_lock handOver(mHandOver);
  // Reopening would stop the sound that this module is already playing.
  if (CheckModuleRequested(module) == ME_OK) {
    ZudLogPrint(LOG_WARNING, kNoTag, "Module(%p) has already requeseted",
                static_cast<const void*>(module));
    return ME_OK;
  }
  sp<IAudioOutputHAL> audio = ReopenAudioHal(description);
  // Settled before the second attempt: a module that gets its output only in the other way is told
  // ME_REOPENED, not ME_OK.
  const int32_t result = audio ? ME_OK : ME_REOPENED;
  if (!audio && ReCreateAudioHal() == ME_OK) audio = ReopenAudioHal(description);
  if (!audio) return ME_NO_RESOURCE;

  const std::scoped_lock lock(mLock);
  mModuleHal[module] = {MEDIA_AUDIO, audio};
  return result;
}

sp<IAudioOutputHAL> CManagerHAL::ReopenAudioHal(const AudioCodecInfo* description) {
  ZudLogPrint(LOG_INFO, kNoTag, "ReopenAudioHal, Now only have one audio out hal");
  const sp<IAudioOutputHAL> audio = GetAudioOutHal();
  {
    const std::scoped_lock lock(mLock);
    // The earlier user loses its entry before the device changes hands, so its later pause, flush
    // or stop gets ME_NOT_EXIST and does not reach the new user's sound. This holds even if
    // opening then fails.
    std::erase_if(mModuleHal, [](const auto& entry) { return entry.second.type == MEDIA_AUDIO; });
  }
  if (!audio) return nullptr;
  audio->Stop();
  audio->ApplyAudioSettings(nullptr);
  return audio->OpenDevice(description) == ME_OK ? audio : nullptr;
}

// Replaces the audio output by one made in the second way. It does not open the device; the caller
// does that with ReopenAudioHal.
int32_t CManagerHAL::ReCreateAudioHal() {
  ZudLogPrint(LOG_INFO, kNoTag, "ReCreateAudioHal, pre audio hal open failed, we try next way!");
  if (!mpOwner) return ME_FAILED;
  mpOwner->SetInt32(kAudioWayKey, 1);
  // Held until the end of the method, because its volume and muting are read after it has been
  // replaced.
  const sp<IAudioOutputHAL> replaced = GetAudioOutHal();
  const sp<IAudioOutputHAL> audio = CreateAudioOutHal(mpOwner);
  {
    const std::scoped_lock lock(mLock);
    // Stored even when null, so the output that failed to open is not used again.
    mpAudioOut = audio;
  }
  if (!audio) {
    ZudLogPrint(LOG_WARNING, kNoTag, "ReCreateAudioHal No audio out hal!");
    return ME_FAILED;
  }
  audio->ApplyAudioSettings(GetHalSettings().audioOutput);
  if (replaced) {
    // Without this the user's volume and muting would be lost with the old output.
    const SoundLevel level = replaced->GetSoundLevel();
    audio->SetVolume(level.volume);
    audio->SetMuted(level.muted);
  }
  return ME_OK;
}

int32_t CManagerHAL::RequestVideoOutHal(const IObject* module, const VideoTrackInfo*) {
  const sp<IOutputHAL> video = GetVideoOutHal();
  std::unique_lock lock(mLock);
  // A module that asks again keeps its first entry. The entry is copied so that the check below
  // can do without the lock.
  const User user = mModuleHal.try_emplace(module, User{MEDIA_VIDEO, video}).first->second;
  lock.unlock();
  ZudAssert(user.hal == video, "mModuleHal.valueAt(index) == mpVideoOut");
  return ME_OK;
}

int32_t CManagerHAL::CheckModuleRequested(const IObject* module) const {
  // An unknown module has the type MEDIA_NONE and so counts as not having asked.
  return FindUser(module).type == MEDIA_AUDIO ? ME_OK : ME_NOT_EXIST;
}

void CManagerHAL::ForgetModule(const IObject* module) {
  const std::scoped_lock lock(mLock);
  // Only the entry goes; the output is neither stopped nor closed.
  mModuleHal.erase(module);
}

int32_t CManagerHAL::PauseModuleHal(const IObject* module) {
  return CallModuleHal(module, &IOutputHAL::Pause);
}

int32_t CManagerHAL::ResumeModuleHal(const IObject* module) {
  return CallModuleHal(module, &IOutputHAL::Resume);
}

int32_t CManagerHAL::FlushModuleHal(const IObject* module) {
  return CallModuleHal(module, &IOutputHAL::Flush);
}

int32_t CManagerHAL::StopModuleHal(const IObject* module) {
  // Without this a former user could find its output here, lose it to a new one, and then stop the
  // sound that the new one has just opened.
  const std::scoped_lock handOver(mHandOver);
  return CallModuleHal(module, &IOutputHAL::Stop);
}

int32_t CManagerHAL::AvoidModuleDeviceDelay(const IObject* module) {
  const User user = FindUser(module);
  if (!user.hal) return ME_NOT_EXIST;
  // Video has nothing to align with when no module consumes audio, so its output is left alone and
  // the call still succeeds.
  if (user.type == MEDIA_VIDEO) {
    IManagerModules* modules = mpOwner->GetManager<IManagerModules>();
    if (!modules || !modules->FindModuleView(KIND_CONSUMER, MEDIA_AUDIO)) return ME_OK;
  }
  return user.hal->AvoidDeviceDelay();
}

HalSettings CManagerHAL::GetHalSettings() const {
  const IConfigHAL* config = Query<IConfigHAL>(mpOwner);
  return config ? config->GetHalSettings() : HalSettings();
}

// Returns a copy, so the output stays alive after the lock is released. For an unknown module the
// output is null.
CManagerHAL::User CManagerHAL::FindUser(const IObject* module) const {
  const std::scoped_lock lock(mLock);
  const auto entry = mModuleHal.find(module);
  return entry == mModuleHal.end() ? User{MEDIA_NONE, nullptr} : entry->second;
}

// The lock is held for the lookup only, so a slow operation on an output does not hold up the
// other modules.
int32_t CManagerHAL::CallModuleHal(const IObject* module, int32_t (IOutputHAL::*operation)()) {
  const sp<IOutputHAL> hal = GetModuleHal(module);
  return hal ? (*hal.*operation)() : ME_NOT_EXIST;
}
