#include "daemon/task/download_context.h"

#include <string_view>
#include <utility>

namespace mxget {
namespace {

constexpr int kTickMilliseconds = 1000;
constexpr int kToleratedConnectionFailures = 3;

bool is_failure(dl_status status) {
  return status == DL_DOWNLOAD_FAILED || status == DL_MEDIA_MERGE_FAILED;
}

}  // namespace

std::shared_ptr<download_context> download_context::create_download_context(task_host& host) {
  return std::shared_ptr<download_context>(new download_context(host));
}

std::shared_ptr<download_context> download_context::create_download_context(task_host& host,
                                                                            const std::string& url,
                                                                            bool encrypt) {
  auto task = create_download_context(host);
  if (!source::create_source(task, url, encrypt, task->mSource)) task->status(DL_ERRONEOUS);
  return task;
}

int download_context::start() {
  std::lock_guard lock(mLock);
  const dl_status from = mStatus;
  if (from != DL_INITIAL && from != DL_PAUSED && !is_failure(from)) return kNotNow;
  if (from == DL_DOWNLOAD_FAILED) {
    // The source opens anew and resumes from its segment files.
    mErrorCode = 0;
    mSource->state(source::IDLE);
  }
  status(DL_WAITING);
  return 0;
}

int download_context::pause() {
  std::lock_guard lock(mLock);
  if (is_failure(mStatus) || mStatus == DL_SUCCEEDED) return kNotNow;
  // The status first: a tick after the hold would start the transfers again.
  status(DL_PAUSED);
  if (!mSource) return 0;
  mSource->cancel_post_processing();
  mSource->hold_on(true);
  return 0;
}

int download_context::stop() {
  std::lock_guard lock(mLock);
  mStopped = true;
  if (!mSource) return 0;
  mSource->cancel_post_processing();
  // The source's connections belong to the main pool.
  mHost.post_to_main(
      [closing = mSource] { closing->close(std::make_shared<source_async_close_ctx>(), false); });
  return 0;
}

int download_context::clear() {
  std::lock_guard lock(mLock);
  if (mSource) mHost.post_to_main([closed = mSource] { closed->clear(); });
  return 0;
}

void download_context::status(dl_status status) {
  std::lock_guard lock(mLock);
  mStatus = status;
  print_info();
  if (is_failure(status) && std::string_view(mErrorClass) == local_error_code) {
    report_ups_error(local_error_code, mErrorCode, "");
  }
}

bool download_context::change_status(dl_status expected, dl_status next) {
  std::lock_guard lock(mLock);
  if (mStatus != expected || mStopped) return false;
  status(next);
  return true;
}

const char* download_context::status_string() const {
  const dl_status now = mStatus;
  return dl_status_string[now == DL_DOWNLOADING && !mRunSlot ? DL_WAITING : now];
}

bool download_context::has_run_permit() const {
  if (!mSource) return false;  // it can be started, but would keep its slot for ever
  const dl_status now = mStatus;
  return now == DL_WAITING || now == DL_DOWNLOADING || now == DL_DOWNLOADED ||
         now == DL_MEDIA_MERGING || now == DL_MEDIA_MERGED;
}

bool download_context::takes_slot() const {
  return has_run_permit() && !(may_download() && mSource->awaits_server());
}

bool download_context::may_download() const {
  const dl_status now = mStatus;
  return (now == DL_WAITING || now == DL_DOWNLOADING) && mRunSlot && !mStopped;
}

bool download_context::count_connection_failure() {
  std::lock_guard lock(mConnectionLock);
  if (mConnectionFailures++ < kToleratedConnectionFailures) return false;
  mConnectionFailures = 0;
  return true;
}

void download_context::reset_connection_failures() {
  std::lock_guard lock(mConnectionLock);
  mConnectionFailures = 0;
}

int download_context::timer(int64_t milliseconds) {
  if (milliseconds != kTickMilliseconds || !mSource) return 0;
  if (mStatus == DL_DOWNLOADING) {
    print_info();
    if (!mRunSlot && !std::exchange(mHeld, true)) mSource->hold_on(true);
  }
  if (!may_download()) return 0;
  mHeld = false;
  mSource->timer(kTickMilliseconds);
  follow_source();
  return 0;
}

void download_context::follow_source() {
  std::lock_guard lock(mLock);
  if (!may_download()) return;  // paused during the source's step
  switch (mSource->state()) {
    case source::OPENING:
    case source::OPENED:
      if (mStatus == DL_WAITING) begin_download();
      break;
    case source::FETCHED:
      status(DL_DOWNLOADED);
      mSource->post_processing(true);
      break;
    case source::FAILED:
      status(DL_DOWNLOAD_FAILED);
      break;
    case source::IDLE:
    case source::OPEN_FAILED:
      break;
  }
}

void download_context::begin_download() {
  status(DL_DOWNLOADING);
  if (!mSource->get_seg_info().clientAddress.empty()) report_ups_data("", "4");
}

int download_context::dump(std::vector<std::string>& words, std::ostream& out) {
  const std::string subject = words.empty() ? "" : words.front();
  if (subject == "dlctx") return 0;
  if (subject != "source") {
    out << "Available commands:\n\tdump source\n\tdump dlctx" << std::endl;
    return -1;
  }
  if (!mSource) {
    out << "\tsource unassigned" << std::endl;
    return -1;
  }
  words.erase(words.begin());
  return mSource->dump(words, out);
}

}  // namespace mxget
