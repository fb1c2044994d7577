#include "media/platform/sound_card.h"

#include <SDL.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <mutex>
#include <string_view>

#include "common/osal/late_library.h"
#include "common/osal/zud_log.h"
#include "media/platform/stereo_converter.h"

namespace {

constexpr const char* kTag = "SoundCard";
constexpr Uint16 kFramesPerPeriod = 512;

// With the sound servers' libraries, which the first picture need not wait for.
struct SdlLibrary {
  const LateLibrary library{"libSDL2-2.0.so.0"};
  decltype(&SDL_GetCurrentAudioDriver) currentAudioDriver = library["SDL_GetCurrentAudioDriver"];
  decltype(&SDL_WasInit) wasInit = library["SDL_WasInit"];
  decltype(&SDL_SetHint) setHint = library["SDL_SetHint"];
  decltype(&SDL_InitSubSystem) initSubSystem = library["SDL_InitSubSystem"];
  decltype(&SDL_OpenAudioDevice) openAudioDevice = library["SDL_OpenAudioDevice"];
  decltype(&SDL_GetAudioDeviceStatus) getDeviceStatus = library["SDL_GetAudioDeviceStatus"];
  decltype(&SDL_GetError) getError = library["SDL_GetError"];
  decltype(&SDL_CloseAudioDevice) closeAudioDevice = library["SDL_CloseAudioDevice"];
  decltype(&SDL_PauseAudioDevice) pauseAudioDevice = library["SDL_PauseAudioDevice"];
  decltype(&SDL_TLSCleanup) tlsCleanup = library["SDL_TLSCleanup"];
};

const SdlLibrary& sdl() {
  static const SdlLibrary library;
  return library;
}

std::mutex gDeviceLock;  // SDL's list of open devices has no lock of its own

// SDL's stand-ins for a card don't keep time well enough to play by.
bool HasRealDriver() {
  const char* name = sdl().currentAudioDriver();
  return name && name != std::string_view("dummy") && name != std::string_view("disk");
}

bool HasCard() {
  std::error_code noFolder;
  for (const auto& device : std::filesystem::directory_iterator("/dev/snd", noFolder)) {
    if (device.path().filename().string().starts_with("pcm")) return true;
  }
  return false;
}

bool HasSoundServer() {
  const auto exists = [](const std::filesystem::path& path) {
    std::error_code error;
    return std::filesystem::exists(path, error);
  };
  const std::string user = std::to_string(geteuid());
  const char* const runtime = getenv("XDG_RUNTIME_DIR");
  const std::filesystem::path own = runtime ? runtime : "/run/user/" + user;
  return getenv("PULSE_SERVER") || getenv("PULSE_RUNTIME_PATH") || exists(own / "pulse/native") ||
         exists("/run/pulse/native");
}

// Once it has started it stays: every seek and every change of rate opens the card anew.
bool StartAudio() {
  if (sdl().wasInit(SDL_INIT_AUDIO)) return true;
  sdl().setHint(SDL_HINT_NO_SIGNAL_HANDLERS, "1");  // or SIGINT and SIGTERM would no longer end us
  // Without a card only a sound server can play, but ALSA's driver would go on looking for one.
  // SDL_AUDIODRIVER overrules this.
  sdl().setHint(SDL_HINT_AUDIODRIVER, HasCard() ? nullptr : "pulseaudio");
  return sdl().initSubSystem(SDL_INIT_AUDIO) == 0;
}

// SDL keeps an error text for each thread that calls it, and frees it only for threads of its own.
struct ThreadCleanup {
  ~ThreadCleanup() { sdl().tlsCleanup(); }
};

}  // namespace

std::unique_ptr<SoundCard> SoundCard::Open(int32_t sampleRate, Source source) {
  // While the library is loaded, each new thread of the program waits.
  const bool worthLoading = HasCard() || HasSoundServer() || getenv(SDL_HINT_AUDIODRIVER);
  if (!worthLoading || !sdl().openAudioDevice) {
    ZudLogPrint(LOG_WARNING, kTag, "No sound card, playing silently");
    return nullptr;
  }
  std::unique_ptr<SoundCard> card(new SoundCard(std::move(source)));
  const ThreadCleanup cleanup;
  SDL_AudioSpec wanted{};
  wanted.freq = sampleRate;
  wanted.format = AUDIO_S16SYS;
  wanted.channels = kStereoChannels;
  wanted.samples = kFramesPerPeriod;
  wanted.userdata = card.get();
  wanted.callback = [](void* self, Uint8* bytes, int size) {
    static_cast<SoundCard*>(self)->mSource(
        {reinterpret_cast<int16_t*>(bytes), size / sizeof(int16_t)});
  };
  {
    const std::scoped_lock lock(gDeviceLock);
    if (StartAudio() && HasRealDriver())
      card->mDevice = sdl().openAudioDevice(nullptr, 0, &wanted, nullptr, 0);
  }
  if (card->mDevice != 0) return card;
  ZudLogPrint(LOG_WARNING, kTag, "No sound card, playing silently: %s", sdl().getError());
  return nullptr;
}

SoundCard::~SoundCard() {
  const std::scoped_lock lock(gDeviceLock);
  if (mDevice != 0) sdl().closeAudioDevice(mDevice);
}

void SoundCard::SetPaused(bool paused) { sdl().pauseAudioDevice(mDevice, paused); }

bool SoundCard::IsLost() const { return sdl().getDeviceStatus(mDevice) == SDL_AUDIO_STOPPED; }
