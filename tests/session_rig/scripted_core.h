#pragma once

#include <functional>
#include <map>
#include <mutex>

#include "player/session/controller/mirvo_player.h"

namespace rig {

// A facade without an engine. A source is prepared when asked, unless its address holds "silent",
// and refused when it holds "refused"; it shows its first picture when it is started. All else the
// test reports. Callbacks run on the facade's own thread.
class ScriptedCore : public CorvaPlayer {
 public:
  struct Source {
    std::string url;
    bool hasInstance = false;
    bool playing = false;
    bool shown = false;
    int64_t position = 0;
    std::vector<int> seeks{};
    std::map<int, Param> parameters{};  // the last of each key
  };
  static constexpr int64_t kDurationMs = 600'000;

  explicit ScriptedCore(MirvoPlayerNS::MirvoPlayer& session);
  ~ScriptedCore() override;

  // The live source whose file name begins so; -1 without one.
  int idOf(const std::string& part) const;
  Source source(const std::string& part) const;
  size_t sourceCount() const;
  void moveTo(int id, int64_t position);
  void complete(int id);
  void completeSeek(int id);
  void report(int id, int what, int extra = 0, Param param = {});

  void setOnPreparedListener(corvaplayer::OnPreparedListener*) override {}
  void setOnCompletionListener(corvaplayer::OnCompletionListener*) override {}
  void setOnBufferingUpdateListener(corvaplayer::OnBufferingUpdateListener*) override {}
  void setOnSeekCompleteListener(corvaplayer::OnSeekCompleteListener*) override {}
  void setOnVideoSizeChangedListener(corvaplayer::OnVideoSizeChangedListener*) override {}
  void setOnSubtitleDataListener(corvaplayer::OnSubtitleDataListener*) override {}
  void setOnErrorListener(corvaplayer::OnErrorListener*) override {}
  void setOnInfoListener(corvaplayer::OnInfoListener*) override {}
  void setOnInfoExtendListener(corvaplayer::OnInfoExtendListener*) override {}
  int32_t addDataSource(const char* url, const SourceOptions*) override;
  int32_t delDataSource(int32_t id) override;
  int32_t destroy(int32_t id) override;
  int32_t activeDataSource(int32_t id) override;
  int32_t getNextDataSourceId() override { return -1; }
  int32_t PreloadDataSource(int32_t, const Param*) override { return 0; }
  int32_t PreloadDataSource(int32_t, const Param*, int32_t) override { return 0; }
  int32_t prepareAsync(int32_t id) override;
  int32_t start(int32_t id) override;
  int32_t pause(int32_t id) override;
  int32_t seekTo(int32_t ms) override;
  int32_t setParameter(int32_t key, const Param& value, int32_t id) override;
  int32_t setRenderConfig(int32_t key, const Param& value) override {
    return setParameter(key, value, -1);
  }
  int32_t getParameter(int32_t, Param*) override { return PLAYER_INVALID_OPERATION; }
  int32_t getCurrentPosition(int64_t* ms, int32_t id) override;
  int32_t getDuration(int64_t* ms) override;
  int32_t getVideoSize(int32_t*, int32_t*) override { return 0; }
  int32_t setVideoNativeWindow(void*, RenderCallback) override { return 0; }
  int32_t setVideoNativeWindow(void*) override { return 0; }

 private:
  int32_t withSource(int id, const std::function<void(Source&)>& change);
  void later(std::function<void()> callback);

  MirvoPlayerNS::MirvoPlayer& mSession;
  mutable std::mutex mLock;
  std::map<int, Source> mSources;
  int mNextId = 0;
  int mActive = -1;
  MirvoPlayerNS::TimedEventQueue mThread;
};

}  // namespace rig
