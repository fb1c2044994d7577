/*
 * Presents the downloads of a period's segments as one stream of bytes that is read through
 * mInterface. Open has the data source manager build a reader from the header's options; reads go
 * to that reader, commands travel to it as messages, and SeekTo replaces it with one for the URL
 * that SetSeekUrl left. The mutex guards the reader pointer and its options, but a read works on
 * its own shared pointer, so closing or a command need not wait for a slow download.
 */
#include "media/streams/period/period_source.h"

#include <cstring>
#include <utility>

#include "common/osal/log_text.h"
#include "common/osal/number_text.h"
#include "common/osal/zud_log.h"

namespace {
constexpr const char* kTag = "hlx_adaptive_periodsource";
constexpr std::chrono::milliseconds kNoDataPause{10};

// The owner is the object that the constructor gives to mInterface.
int64_t ReadPeriod(void* owner, int64_t offset, uint8_t* buffer, int size) {
  return static_cast<CPeriodSource*>(owner)->ReadAt(offset, buffer, size);
}

void CopyNumbers(const SourceOptions& from, std::initializer_list<const char*> keys, AMessage* to) {
  // A key missing from the options is left out of the message, not sent with a default.
  for (const char* key : keys) {
    if (from.valueOf(key)) to->setInt32(key, from.int32Of(key));
  }
}
}  // namespace

int32_t CPeriodSource::guess(const char* url) {
  if (!url || !std::strstr(url, kUrl)) return 0;
  ZudLogPrint(LOG_VERBOSE, kTag, "CPeriodSource::guess match");
  return DataSourceFactory::kTakes;
}

sp<CDataSource> CPeriodSource::create(const char* url, const SourceOptions* options) {
  if (!ZudCheck(url != nullptr, "CPeriodSource::create without a URL")) return nullptr;
  return std::make_shared<CPeriodSource>(url, options);
}

CPeriodSource::CPeriodSource(const char* url, const SourceOptions* options)
    : CDataSource(url, options, "CIPeriodSource"),
      mbAsync(mHeader.int32Of("msg_process_async") != 0),
      mInterface(this, ReadPeriod) {
  if (const char* start = mHeader.valueOf("start Ms")) mStartMs = LeadingInteger(start);
  handOverAllowance = mHeader.int32Of("concurrent_task_num", 1);
}

void CPeriodSource::SetUrl(std::string sliceUrl, int32_t sequenceNumber) {
  const std::scoped_lock lock(mMutex);
  mSliceUrl = std::move(sliceUrl);
  mFirstSegment = sequenceNumber;
}

void CPeriodSource::SetReaderInterruptCallback(const AVIOInterruptCB& interrupt) {
  const std::scoped_lock lock(mMutex);
  mInterrupt = interrupt;
}

sp<CDataSource> CPeriodSource::Reader() {
  const std::scoped_lock lock(mMutex);
  return mpReader;
}

int32_t CPeriodSource::SetListener(IDataSourceListener* listener) {
  // The present reader hears of it at once; the stored listener serves readers that a later Open
  // or seek builds.
  if (const sp<CDataSource> reader = Reader()) reader->SetListener(listener);
  return CDataSource::SetListener(listener);
}

int32_t CPeriodSource::Open(bool preload) {
  const std::scoped_lock lock(mMutex);
  if (mpReader) {
    ZudLogPrint(LOG_INFO, kTag, "CPeriodSource::Open() is already run!");
    return 0;
  }
  FillReaderOptions();
  if (!AddReader(mSliceUrl)) {
    ZudLogPrint(LOG_ERROR, kTag, "CPeriodSource::Open() add %s failed", LogText(mSliceUrl).c_str());
    return -1;
  }
  const int32_t result = OpenReader(preload);
  ZudLogPrint(result < 0 ? LOG_ERROR : LOG_INFO, kTag, "CPeriodSource::Open datasource ret:%d",
              result);
  return result;
}

void CPeriodSource::FillReaderOptions() {
  // Writes the key even when the header lacks it, with the given default. copyFlag writes only
  // flags that are set, so keep_alive goes in unless the header has it as 0.
  const auto copy = [this](const char* key, int32_t absent) {
    mReaderOptions.add(key, std::to_string(mHeader.int32Of(key, absent)));
  };
  const auto copyFlag = [this](const char* key, int32_t absent) {
    if (mHeader.int32Of(key, absent) != 0) mReaderOptions.add(key, "1");
  };
  copy("playlist_id", -1);
  copy("max_segment_no", -1);
  copy("url_type", 0);
  copy("slice_gear_index", -1);
  copyFlag("msg_process_async", 0);
  copyFlag("is_live", 0);
  copyFlag("keep_alive", 1);
  ZudLogPrint(LOG_VERBOSE, kTag, "mId = %d, idbuf = %s", GetId(),
              mReaderOptions.valueOf("playlist_id"));
  ZudLogPrint(LOG_INFO, kTag, "CPeriodSource::Open() Max segnumberxxx %s",
              mReaderOptions.valueOf("max_segment_no"));
}

bool CPeriodSource::AddReader(const std::string& url) {
  CDataSourceManager* const manager = CDataSourceManager::GetInstance();
  const int32_t id = manager->AddDataSource(url.c_str(), &mReaderOptions);
  ZudLogPrint(LOG_INFO, kTag, "AddDataSource, dsid: %d", id);
  mpReader = manager->GetDataSource(id);
  return mpReader != nullptr;
}

int32_t CPeriodSource::OpenReader(bool preload) {
  // Without a listener the reader is made but not opened, and that still counts as success.
  if (!GetListener()) return 0;
  mpReader->SetListener(GetListener());
  mpReader->SetInterruptCallback(mInterrupt);
  return mpReader->Open(preload);
}

void CPeriodSource::DropReader() {
  // A read under way holds its own pointer, so the object lives on until that read returns.
  if (const sp<CDataSource> reader = std::exchange(mpReader, nullptr))
    CDataSourceManager::GetInstance()->DelDataSource(reader->GetId());
}

int32_t CPeriodSource::Close() {
  const std::scoped_lock lock(mMutex);
  if (mpReader) ZudLogPrint(LOG_INFO, kTag, "Close(), dsid: %d", mpReader->GetId());
  DropReader();
  return 0;
}

int32_t CPeriodSource::ReadAt(int64_t, uint8_t* buffer, int32_t size) {
  const sp<CDataSource> reader = Reader();
  return reader ? DoReadAt(*reader, buffer, size) : -1;
}

int32_t CPeriodSource::DoReadAt(CDataSource& reader, uint8_t* buffer, int32_t size) {
  // Asked first: an end that the reader finds before the last segment is appended is none.
  const int32_t eosType = mEosType;
  const int32_t result = reader.ReadAt(mReadOffset, buffer, size);
  if (result >= 0) {
    // Only delivered bytes move the offset. An error leaves it alone, so a retry asks for the same
    // place.
    mReadOffset += result;
    return result;
  }
  ZudLogPrint(LOG_VERBOSE, kTag, "ReadAt return error: %d, EosType: %d [%p]", result, eosType,
              static_cast<void*>(this));
  // An asynchronous reader may run out of segments while more are still to be appended. Its end
  // then becomes AVERROR(EAGAIN) after a pause of 10 ms, which keeps a retrying caller from
  // spinning. Once the end type is not 0, or without msg_process_async, the end goes through as it
  // is.
  if (!mbAsync || result != AVERROR_EOF || eosType != 0) return result;
  CThread::Sleep(kNoDataPause);
  return AVERROR(EAGAIN);
}

void CPeriodSource::SetSeekUrl(std::string sliceUrl, int32_t gear) {
  const std::scoped_lock lock(mMutex);
  // Ignored without a reader, since SeekTo only replaces one that exists.
  if (!mpReader) return;
  mIntrSeekToUri = std::move(sliceUrl);
  mSeekGear = gear;
}

bool CPeriodSource::IsSeeking() {
  const std::scoped_lock lock(mMutex);
  return !mIntrSeekToUri.empty();
}

// Answers 0 both for a replaced reader and for a seek already dealt with, and a negative number
// when there is no reader, the position is negative or the new reader fails.
int64_t CPeriodSource::SeekTo(int64_t position) {
  const std::scoped_lock lock(mMutex);
  if (!mpReader) {
    ZudLogPrint(LOG_ERROR, kTag, "SeekTo(),mpReader is NULL");
    return -1;
  }
  if (position < 0) {
    ZudLogPrint(LOG_ERROR, kTag, "SeekTo(),pos is not correct %ld", position);
    return position;
  }
  if (mIntrSeekToUri.empty()) {
    ZudLogPrint(LOG_ERROR, kTag, "SeekTo(),mIntrSeekToUri is empty,may be seek is dealed over");
    return 0;
  }
  const std::string url = LogText(mIntrSeekToUri);
  ZudLogPrint(LOG_INFO, kTag, "Enter SeekTo(), seekToUrl: %s", url.c_str());
  // Offsets count from the start of a reader's own stream, so they start over with the new one.
  mReadOffset = 0;
  const int32_t result = ReBuildReader();
  ZudLogReport(LOG_INFO, kTag, "CPeriodSource::Seekto, over url[%s] [%d]", url.c_str(), result);
  // Cleared after a failure too, so IsSeeking turns false and the same seek is not tried again.
  mIntrSeekToUri.clear();
  return result;
}

int32_t CPeriodSource::ReBuildReader() {
  ZudLogPrint(LOG_INFO, kTag, "CPeriodSource::ReBuildReader():Close old reader!");
  DropReader();
  // Has to come before AddReader, which hands these options to the manager.
  mReaderOptions.add("slice_gear_index", std::to_string(mSeekGear));
  const std::string url = LogText(mIntrSeekToUri);
  ZudLogReport(LOG_INFO, kTag, "CPeriodSource::ReBuildReader, url[%s] ", url.c_str());
  if (!AddReader(mIntrSeekToUri)) {
    ZudLogPrint(LOG_ERROR, kTag, "CPeriodSource::ReBuildReader add %s failed", url.c_str());
    return -1;
  }
  if (const int32_t error = OpenReader(false); error < 0) {
    // Dropped so that HasReader shows the failure and later reads answer -1.
    DropReader();
    return error;
  }
  // Nothing has been handed over to the new reader yet, so the allowance returns to its starting
  // value.
  handOverAllowance = mHeader.int32Of("concurrent_task_num", 1);
  return 0;
}

int64_t CPeriodSource::GetSize() {
  const sp<CDataSource> reader = Reader();
  return reader ? reader->GetSize() : 0;
}

int32_t CPeriodSource::GetReaderInfo(AMessage* query) {
  if (const sp<CDataSource> reader = Reader()) reader->getInfo(query);
  return 0;
}

int32_t CPeriodSource::ConfigReader(const AMessage& command, const char* complaint) {
  // The caller's lock is held through Config, so a seek can't replace the reader in between.
  if (mpReader) return mpReader->Config(command);
  ZudLogPrint(LOG_ERROR, kTag, "%s", complaint);
  return -1;
}

int32_t CPeriodSource::AppendUrl(const std::string& sliceUrl, const SourceOptions& options) {
  AMessage command;
  command.setString("append new url", sliceUrl.c_str());
  CopyNumbers(options, {"download timeout", "url_type", "slice_gear_index", "chunk_size"},
              &command);
  const std::scoped_lock lock(mMutex);
  return ConfigReader(command, "has no reader");
}

int32_t CPeriodSource::UpdateUserAction(int32_t sliceId, const SourceOptions& options) {
  AMessage command;
  command.setInt32("action for slice id", sliceId);
  CopyNumbers(options, {"cancel download", "current buffer"}, &command);
  ZudLogPrint(LOG_INFO, kTag, "cancel download in UpdateUserAction (%d)", sliceId);
  const std::scoped_lock lock(mMutex);
  return ConfigReader(command, "cancel download has no reader");
}

int32_t CPeriodSource::SetMaxSegmentNumber(int32_t number) {
  AMessage command;
  command.setInt32("max_segment_no", number);
  ZudLogPrint(LOG_INFO, kTag, "CPeriodSource::SetMaxSegmentNumber() Max segnumberxxx %d", number);
  const std::scoped_lock lock(mMutex);
  // Kept in the options as well, even without a reader, so that a reader built by a later seek is
  // given the limit.
  mReaderOptions.add("max_segment_no", std::to_string(number));
  return ConfigReader(command, "has no reader");
}

void CPeriodSource::EndAfter(int32_t number) {
  AMessage command;
  command.setInt32("max_segment_no", number);
  command.setInt32("is_live", 0);
  const std::scoped_lock lock(mMutex);
  ConfigReader(command, "has no reader");
  // Set after the reader was told its last segment. DoReadAt takes the end type before it reads,
  // so a read that sees the 1 set here asks a reader that already knows.
  mEosType = 1;
}
