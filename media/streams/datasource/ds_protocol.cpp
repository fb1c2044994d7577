#include "media/streams/datasource/ds_protocol.h"

extern "C" {
#include <libavformat/avformat.h>
#include <libavutil/opt.h>
}

#include "common/osal/log_text.h"
#include "common/osal/number_text.h"
#include "media/libnetcache/tools/mv_error.h"
#include "media/streams/datasource/ds_wrapper.h"
#include "media/streams/input/dictionary.h"

namespace streams {
namespace {
constexpr int32_t kSizeUnknown = mv_error_tag("FSZE");

int32_t IdOf(std::string_view url) {
  constexpr std::string_view kPrefix = "DS://id";
  constexpr size_t kMostDigits = 10;
  if (url.starts_with(kPrefix)) url.remove_prefix(kPrefix.size());
  return LeadingInt32(url.substr(0, std::min(kMostDigits, url.find_first_not_of("0123456789"))));
}

class DsContext : public URLContext {
 public:
  ~DsContext() override { ds_close(); }

  int ds_open(const OpenRequest& request);

  int Read(std::span<uint8_t> buffer) override {
    return ds_read(buffer.data(), static_cast<int>(buffer.size()));
  }
  int64_t Seek(int64_t offset, int whence) override { return ds_seek(offset, whence); }
  int64_t SeekTime(int stream, int64_t timestamp, int flags) override {
    return ds_read_seek(stream, timestamp, flags);
  }
  std::string Option(const char* name) const override;

 private:
  int ds_read(uint8_t* buffer, int size);
  int64_t ds_seek(int64_t offset, int whence);
  int64_t ds_read_seek(int stream, int64_t timestamp, int flags);
  void ds_close();

  sp<CDataSource> mSource;
  std::string mLocation;
  // Where the next read begins; only successful reads and seeks move it.
  int64_t mPosition = 0;
  // Negative when the source doesn't know its size.
  int64_t mSize = 0;
};

int DsContext::ds_open(const OpenRequest& request) {
  // The "location" option goes before the request's own URL.
  mLocation = Dictionary(request.options ? *request.options : nullptr)
                  .text("location")
                  .value_or(request.url);
  const int32_t id = IdOf(request.url);
  av_log(nullptr, AV_LOG_DEBUG, "ds_open, url_id:%d", id);
  mSource = ds_getDataSourceObject(id);
  if (!mSource) {
    av_log(nullptr, AV_LOG_ERROR, "ds_open failed, create obj failed, ret:%d\n", 0);
    return -1;
  }
  av_log(nullptr, AV_LOG_DEBUG, "ds_open _Get_DataSource_Object c->pContext(%p).",
         static_cast<void*>(mSource.get()));
  // Set before opening, so that the caller can also break off an open that blocks.
  ds_setInterruptCallback(mSource.get(), request.interrupt);
  if (const int32_t result = ds_doDataSourceOpen(mSource.get()); result < 0) {
    av_log(nullptr, AV_LOG_ERROR, "ds_open failed, ret:%d\n", result);
    return result;
  }
  mSize = ds_doDataSourceGetSize(mSource.get());
  // A streamed source seeks by time and any other by bytes, so for a given source either ds_seek
  // or ds_read_seek refuses.
  seeksByTime = streamed = ds_isStreamed(mSource.get());
  origin = mSource->IsFromNetwork() ? Origin::kNetwork : Origin::kOwnList;
  av_log(nullptr, AV_LOG_DEBUG, "ds_open get effective url: %s",
         LogText(Option("location")).c_str());
  return 0;
}

// Asked anew each time: a stream may be open before its redirect is known.
std::string DsContext::Option(const char* name) const {
  if (name != std::string_view("location")) return {};
  std::string location = mLocation;
  // Works on a copy, so mLocation keeps what was known at opening.
  ds_getEffectiveUrl(mSource->GetId(), &location);
  return location;
}

int DsContext::ds_read(uint8_t* buffer, int size) {
  const int32_t count = ds_doDataSourceRead(mSource.get(), mPosition, buffer, size);
  if (count == AVERROR_EOF) av_log(nullptr, AV_LOG_DEBUG, "ds_read read EOF");
  // Neither an error nor an empty read moves the position.
  if (count <= 0) return count;
  // A short read is only logged; the caller gets the smaller count, and the position advances by
  // just that much.
  if (count != size) {
    av_log(nullptr, AV_LOG_TRACE, "ds_read error, no matched! wanted size:%d, read size:%d\n", size,
           count);
  }
  mPosition += count;
  return count;
}

int64_t DsContext::ds_seek(int64_t offset, int whence) {
  if (streamed) return AVERROR(ENOSYS);
  // A question, not a move: the position stays. The fresh size is kept for later seeks from the
  // end.
  if (whence == AVSEEK_SIZE) return mSize = ds_doDataSourceGetSize(mSource.get());
  // Without a size there is no end to count from.
  if (whence == SEEK_END && mSize < 0) return kSizeUnknown;
  // With a size of 1000, an offset of -100 from the end becomes 900. For any other whence the
  // offset is passed on as absolute.
  const int64_t result =
      ds_doDataSourceSeek(mSource.get(), whence == SEEK_END ? mSize + offset : offset);
  // After a failed seek, reading goes on from the old position.
  if (result >= 0) mPosition = result;
  return result;
}

int64_t DsContext::ds_read_seek(int stream, int64_t timestamp, int flags) {
  if (!streamed) return -1;
  av_log(nullptr, AV_LOG_DEBUG, "ds_read_seek timestamp=%ld, flag =%d\n", timestamp, flags);
  if (flags & AVSEEK_FLAG_BYTE) return AVERROR(ENOSYS);
  // Without a stream, FFmpeg gives the time in microseconds, and it's turned into milliseconds
  // here. 1500500 becomes 1500 for a backward seek and 1501 otherwise, so rounding never crosses
  // the requested time. With a stream the timestamp is passed on as it is.
  if (stream < 0) {
    timestamp = av_rescale_rnd(timestamp, 1000, AV_TIME_BASE,
                               flags & AVSEEK_FLAG_BACKWARD ? AV_ROUND_DOWN : AV_ROUND_UP);
  }
  if (ds_doDataSourceReadSeek(mSource.get(), timestamp, flags) != 0) return AVERROR(EINVAL);
  av_log(nullptr, AV_LOG_DEBUG, "ds_read_seek timestamp=%ld", timestamp);
  return timestamp;
}

void DsContext::ds_close() {
  av_log(nullptr, AV_LOG_DEBUG, "ds_close %p", static_cast<void*>(mSource.get()));
  ds_closeDataSourceObject(mSource.get());
  ds_setInterruptCallback(mSource.get(), {});  // the source outlives this reader
}

int Open(const OpenRequest& request, std::unique_ptr<URLContext>* opened) {
  auto context = std::make_unique<DsContext>();
  const int result = context->ds_open(request);
  // Only this error leads to the direct way; any other result goes back to the caller.
  if (result == MVERR_SIZE) {
    // Past the cache. A tuner or a camera may serve one client only, so the first one ends before.
    context.reset();
    return ffurl_open_ext({ds_getActualUrl(request.url), request.interrupt, request.options,
                           Origin::kNetwork, request.phaseCode},
                          opened);
  }
  *opened = std::move(context);
  return result;
}

// Only "location" has an effect.
const AVClass* DsClass() {
  // Static, like the class below, because the class keeps a pointer to this table and the protocol
  // keeps one to the class.
  static const AVOption options[] = {
      {"truncate", "", 0, AV_OPT_TYPE_INT, {.i64 = 1}, 0, 1, 0, nullptr},
      {"databytes", "bytes (kb) of cached data", 0, AV_OPT_TYPE_INT, {}, 0, INT_MAX, 0, nullptr},
      {"location",
       "The actual location of the data received",
       0,
       AV_OPT_TYPE_STRING,
       {.str = nullptr},
       0,
       0,
       0,
       nullptr},
      {}};
  static AVClass described{};
  described.class_name = "ds";
  described.item_name = av_default_item_name;
  described.option = options;
  described.version = LIBAVUTIL_VERSION_INT;
  return &described;
}
}  // namespace

const URLProtocol kDsProtocol{"DS", Open, false, DsClass()};

}  // namespace streams
