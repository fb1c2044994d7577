#pragma once

#include "media/streams/input/datasrc_protocol.h"
#include "media/streams/interfaces/data_source.h"

// What the stream parser needs of a period.
class IPeriodSourceInfo {
 public:
  // 1 when the period does not begin with a key frame.
  virtual int32_t GetTag() const = 0;
  // Where the period begins in the film.
  virtual int64_t GetStartMs() const = 0;
  virtual void SetStartMs(int64_t milliseconds) = 0;
  virtual bool IsEos() const = 0;
  // The URL under which FFmpeg reads it.
  virtual std::string GetUrl() const = 0;
  virtual int64_t SeekTo(int64_t position) = 0;

  // How many segments may still be handed over without waiting for one to finish.
  std::atomic<int32_t> handOverAllowance{1};

 protected:
  virtual ~IPeriodSourceInfo() = default;
};

// The segments between two discontinuities as one stream of bytes. Another data source, its reader,
// downloads them. The parser's thread reads and seeks; the extractor's makes the other calls.
// Without a reader the commands answer -1.
class CPeriodSource final : public CDataSource, public IPeriodSourceInfo {
 public:
  static constexpr const char* kUrl = "#ADAPTIVE";

  static int32_t guess(const char* url);
  static sp<CDataSource> create(const char* url, const SourceOptions* options);

  CPeriodSource(const char* url, const SourceOptions* options);
  ~CPeriodSource() override { Close(); }

  // These two come before Open.
  void SetUrl(std::string sliceUrl, int32_t sequenceNumber);
  void SetReaderInterruptCallback(const AVIOInterruptCB& interrupt);
  int32_t Open(bool preload) override;
  int32_t Close() override;
  // Its owner closes it.
  void Destroy() override {}
  int32_t SetListener(IDataSourceListener* listener) override;

  // Goes on where the last read ended, whatever the offset.
  int32_t ReadAt(int64_t offset, uint8_t* buffer, int32_t size) override;
  // Goes to the URL of SetSeekUrl, whatever the position.
  int64_t SeekTo(int64_t position) override;
  int64_t GetSize() override;
  bool IsFromNetwork() const override { return true; }
  int32_t GetReaderInfo(AMessage* query);

  int32_t AppendUrl(const std::string& sliceUrl, const SourceOptions& options);
  int32_t UpdateUserAction(int32_t sliceId, const SourceOptions& options);
  int32_t SetMaxSegmentNumber(int32_t number);
  // This segment is the last: the reader of a live stream would wait for more.
  void EndAfter(int32_t number);
  void SetSeekUrl(std::string sliceUrl, int32_t gear);
  bool IsSeeking();
  // A failed seek leaves it without.
  bool HasReader() { return Reader() != nullptr; }

  // Not 0 once no segment will be appended any more.
  void SetEosType(int32_t type) { mEosType = type; }
  int32_t GetEosType() const { return mEosType; }
  bool IsEos() const override { return mEosType != 0; }

  std::string GetUrl() const override { return mInterface.url(); }
  const DataSrcInterface* GetDataSourceInterface() const { return &mInterface; }
  int32_t GetTag() const override { return mHeader.int32Of("PeroidSource Tag"); }
  int32_t GetPeriodIndex() const { return mHeader.int32Of("PeroidSource Index"); }
  // The sequence number that it was opened with.
  int32_t GetFirstSegment() const { return mFirstSegment; }
  int64_t GetStartMs() const override { return mStartMs; }
  void SetStartMs(int64_t milliseconds) override { mStartMs = milliseconds; }

 private:
  sp<CDataSource> Reader();
  int32_t DoReadAt(CDataSource& reader, uint8_t* buffer, int32_t size);
  // These need the lock.
  void FillReaderOptions();
  bool AddReader(const std::string& url);
  int32_t OpenReader(bool preload);
  void DropReader();
  int32_t ReBuildReader();
  int32_t ConfigReader(const AMessage& command, const char* complaint);

  const bool mbAsync;
  const DataSrcInterface mInterface;
  std::atomic<int64_t> mStartMs;
  std::atomic<int32_t> mEosType{0};
  std::atomic<int32_t> mFirstSegment{-1};
  std::atomic<int64_t> mReadOffset{0};

  CMutex mMutex;  // guards the rest; not held while the reader is read
  sp<CDataSource> mpReader;
  SourceOptions mReaderOptions;
  AVIOInterruptCB mInterrupt{};
  std::string mSliceUrl;
  std::string mIntrSeekToUri;
  int32_t mSeekGear = -1;
};
