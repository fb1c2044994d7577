#pragma once

#include <mutex>
#include <vector>

#include "media/streams/interfaces/data_source.h"

// A slice playlist that was handed over as text. Opening registers a source for each slice, and
// reading gives the list with their URLs. They stay registered for as long as this lives.
class PlaylistDataSource : public CDataSource {
 public:
  static sp<CDataSource> create(const char* text, const SourceOptions* options);
  static int32_t guess(const char* text);

  PlaylistDataSource(const char* text, const SourceOptions* options)
      : CDataSource(text, options, "MVPlaylistDataSource") {}
  ~PlaylistDataSource() override;

  // Also begins to load the slice that playback starts in.
  int32_t Open(bool preload) override;
  // Both only after Open.
  int32_t ReadAt(int64_t offset, uint8_t* buffer, int32_t size) override;
  int64_t GetSize() override { return std::ssize(mRewritten); }

 private:
  class StartFinder;

  int32_t parseList();
  SourceOptions ChildOptions() const;
  // The slice's id, or -1.
  int32_t AddSlice(const std::string& url, const SourceOptions& options);
  void PreloadStart(const StartFinder& start) const;

  std::mutex mParseLock;
  bool mParsed = false;
  std::string mRewritten;
  std::vector<int32_t> mSliceIds;
};
