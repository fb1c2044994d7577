#include "daemon/mxget/task/download_context.h"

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
  if (!source::create_source(task, url, encrypt, task->m_source)) task->status(DL_ERRONEOUS);
  return task;
}

int download_context::start() {
  std::lock_guard lock(m_lock);
  const dl_status from = m_status;
  if (from != DL_INITIAL && from != DL_PAUSED && !is_failure(from)) return kNotNow;
  if (from == DL_DOWNLOAD_FAILED) {
    // The source opens anew and resumes from its segment files.
    m_errorCode = 0;
    m_source->state(source::IDLE);
  }
  status(DL_WAITING);
  return 0;
}

int download_context::pause() {
  std::lock_guard lock(m_lock);
  if (is_failure(m_status) || m_status == DL_SUCCEEDED) return kNotNow;
  // The status first: a tick after the hold would start the transfers again.
  status(DL_PAUSED);
  if (!m_source) return 0;
  m_source->cancel_post_processing();
  m_source->hold_on(true);
  return 0;
}

int download_context::stop() {
  std::lock_guard lock(m_lock);
  m_stopped = true;
  if (!m_source) return 0;
  m_source->cancel_post_processing();
  // The source's connections belong to the main pool.
  m_host.post_to_main(
      [closing = m_source] { closing->close(std::make_shared<source_async_close_ctx>(), false); });
  return 0;
}

int download_context::clear() {
  std::lock_guard lock(m_lock);
  if (m_source) m_host.post_to_main([closed = m_source] { closed->clear(); });
  return 0;
}

void download_context::status(dl_status status) {
  std::lock_guard lock(m_lock);
  m_status = status;
  print_info();
  if (is_failure(status) && std::string_view(m_errorClass) == local_error_code) {
    report_ups_error(local_error_code, m_errorCode, "");
  }
}

bool download_context::change_status(dl_status expected, dl_status next) {
  std::lock_guard lock(m_lock);
  if (m_status != expected || m_stopped) return false;
  status(next);
  return true;
}

const char* download_context::status_string() const {
  const dl_status now = m_status;
  return dl_status_string[now == DL_DOWNLOADING && !m_runSlot ? DL_WAITING : now];
}

bool download_context::has_run_permit() const {
  if (!m_source) return false;  // it can be started, but would keep its slot for ever
  const dl_status now = m_status;
  return now == DL_WAITING || now == DL_DOWNLOADING || now == DL_DOWNLOADED ||
         now == DL_MEDIA_MERGING || now == DL_MEDIA_MERGED;
}

bool download_context::may_download() const {
  const dl_status now = m_status;
  return (now == DL_WAITING || now == DL_DOWNLOADING) && m_runSlot && !m_stopped;
}

void download_context::count_connection_failure() {
  std::lock_guard lock(m_connectionLock);
  if (m_connectionFailures++ < kToleratedConnectionFailures) return;
  m_errorCode = kServiceUnreachable;
  m_connectionFailures = 0;
}

void download_context::reset_connection_failures() {
  std::lock_guard lock(m_connectionLock);
  m_connectionFailures = 0;
}

int download_context::timer(int64_t milliseconds) {
  if (milliseconds != kTickMilliseconds || !m_source) return 0;
  if (m_status == DL_DOWNLOADING) {
    print_info();
    if (!m_runSlot && !std::exchange(m_held, true)) m_source->hold_on(true);
  }
  if (!may_download()) return 0;
  m_held = false;
  m_source->timer(kTickMilliseconds);
  follow_source();
  return 0;
}

void download_context::follow_source() {
  std::lock_guard lock(m_lock);
  if (!may_download()) return;  // paused during the source's step
  switch (m_source->state()) {
    case source::OPENING:
    case source::OPENED:
      if (m_status == DL_WAITING) begin_download();
      break;
    case source::FETCHED:
      status(DL_DOWNLOADED);
      m_source->post_processing(true);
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
  if (!m_source->get_seg_info().clientAddress.empty()) report_ups_data("", "4");
}

int download_context::dump(std::vector<std::string>& words, std::ostream& out) {
  const std::string subject = words.empty() ? "" : words.front();
  if (subject == "dlctx") return 0;
  if (subject != "source") {
    out << "Available commands:\n\tdump source\n\tdump dlctx" << std::endl;
    return -1;
  }
  if (!m_source) {
    out << "\tsource unassigned" << std::endl;
    return -1;
  }
  words.erase(words.begin());
  return m_source->dump(words, out);
}

}  // namespace mxget
