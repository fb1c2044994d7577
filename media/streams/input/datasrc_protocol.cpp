/*
 * Serves reads of a "datasrc" URL from a record's callback. Constructing a record enters its
 * pointer in a table under the text that url() makes; opening looks that text up and wraps the
 * record in a context, which keeps its own read position and hands it to the callback. One mutex
 * guards the table but not the reads, which go straight to the record.
 */
#include "media/streams/input/datasrc_protocol.h"

#include <cstdio>
#include <map>
#include <mutex>

#include "common/osal/log_text.h"

namespace {

// A URL is only text: the address in it is never followed, but looked up here.
struct LiveRecords {
  std::mutex lock;
  std::map<std::string, const DataSrcInterface*> byUrl;
};

// Allocated once and never destroyed, so a record with static lifetime can still unregister while
// the process exits.
LiveRecords& Live() {
  static LiveRecords& records = *new LiveRecords;
  return records;
}

class DataSrcContext : public streams::URLContext {
 public:
  explicit DataSrcContext(const DataSrcInterface& record) : mRecord(record) {
    streamed = record.size == -1;
  }
  ~DataSrcContext() override { datasrc_close(); }

  int Read(std::span<uint8_t> buffer) override {
    return datasrc_read(buffer.data(), static_cast<int>(buffer.size()));
  }

 private:
  int datasrc_read(uint8_t* buffer, int size) {
    const int64_t count = mRecord.read(mRecord.owner, mPosition, buffer, size);
    // Only a count from 0 to `size` moves the position. After an error such as AVERROR(EAGAIN) the
    // next read asks at the same offset; after 100 bytes at offset 0 it asks at 100.
    if (count >= 0 && count <= size) mPosition += count;
    return static_cast<int>(count);
  }
  void datasrc_close() {
    av_log(nullptr, AV_LOG_DEBUG, "datasrc_close[%p] ok\n", static_cast<void*>(this));
  }

  const DataSrcInterface& mRecord;
  int64_t mPosition = 0;
};

int datasrc_open(const streams::OpenRequest& request,
                 std::unique_ptr<streams::URLContext>* opened) {
  const std::string url = LogText(request.url);
  av_log(nullptr, AV_LOG_DEBUG, "datasrc_open[%p] begin %s\n", static_cast<void*>(opened),
         url.c_str());
  // Held until the return, so the record's destructor can't take it out of the table and finish
  // while a context is being made from it.
  const std::scoped_lock lock(Live().lock);
  const auto found = Live().byUrl.find(request.url);
  if (found == Live().byUrl.end()) return AVERROR(EINVAL);
  const DataSrcInterface* const record = found->second;
  *opened = std::make_unique<DataSrcContext>(*record);
  av_log(nullptr, AV_LOG_DEBUG, "datasrc_open[%p] ok: %s, addr:%p,ower:%p stream:%d\n",
         static_cast<void*>(opened->get()), url.c_str(), static_cast<const void*>(record),
         record->owner, (*opened)->streamed);
  return 0;
}
}  // namespace

const streams::URLProtocol streams::kDataSrcProtocol{"datasrc", datasrc_open};

DataSrcInterface::DataSrcInterface(void* itsOwner, Read itsRead, int64_t totalSize)
    : owner(itsOwner), read(itsRead), size(totalSize) {
  const std::scoped_lock lock(Live().lock);
  // The key comes from the object's address, so two living records never share one, and the
  // destructor arrives at the same key.
  Live().byUrl[url()] = this;
}

DataSrcInterface::~DataSrcInterface() {
  const std::scoped_lock lock(Live().lock);
  Live().byUrl.erase(url());
}

std::string DataSrcInterface::url() const {
  char text[64];
  snprintf(text, sizeof(text), "datasrc://cInterface: %p", static_cast<const void*>(this));
  return text;
}
