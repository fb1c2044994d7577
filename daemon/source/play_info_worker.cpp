// The thread that fetches a video's play information. Nobody waits for it: it keeps its source
// alive, and ends quietly when the task has been deleted.

#include <system_error>
#include <thread>

#include "daemon/config/config.h"
#include "daemon/config/stat_vars.h"
#include "daemon/net/buffer.h"
#include "daemon/net/http_status.h"
#include "daemon/net/libcurl_get.h"
#include "daemon/source/play_info_errors.h"
#include "daemon/source/source_log.h"
#include "daemon/source/source_mv_resource.h"
#include "daemon/task/download_context.h"

namespace mxget {
namespace {

using xo::common::Singleton;

constexpr std::chrono::seconds kLongestSilence(30);

bool try_next_host() { return Singleton<config>::instance()->rotate_play_info_hosts(); }

}  // namespace

class source_mv_resource::play_info_worker {
 public:
  play_info_worker(std::shared_ptr<source_mv_resource> from, open_ctx_ptr context)
      : mSource(std::move(from)),
        mContext(std::move(context)),
        mResource(BlankSecrets(mContext->resourceName)) {}

  void operator()() {
    const auto url = mSource->request_url();
    if (!url) return finish(FAILED);
    logger().log(LM_DEBUG, "download_ups_url_str: %s\n", BlankSecrets(*url).c_str());
    std::string body;
    std::string error;
    get_facts facts;
    const int result = libcurl_get(url->c_str(), body, error, kLongestSilence, &facts);

    mTask = mSource->task();
    if (!mTask || mTask->stopped()) return finish(FAILED);
    tell_steps(facts, result);
    if (is_outage(facts.status)) return on_outage(facts.status);
    if (result != 0) {
      return on_failed_transfer(result, error, body.empty() && is_unanswered(result));
    }
    mTask->reset_connection_failures();
    if (body.empty()) return on_empty_answer(error);
    on_answer(std::make_shared<buffer>(body));
  }

 private:
  // The last step, since a tick may open the source again right after it.
  void finish(State outcome, bool wasAnswered = true) {
    mContext->result = outcome == OPENED ? 0 : -1;
    if (outcome == OPEN_FAILED) {
      wasAnswered ? mSource->count_attempt() : mSource->count_missing_server();
    }
    mSource->end_opening(outcome);
    if (outcome == OPENED) mSource->schedule_soon();
    mContext->wakeup();
  }

  void tell_steps(const get_facts& facts, int result) {
    const step_result end = result_of_step(mxget_error_of(result), facts.refused, facts.status);
    const bool connected = result == 0 || !facts.peer.empty();
    mTask->notify_connect(PLAY_INFO_CONNECT, facts.peer, connected ? step_result() : end);
    if (connected) mTask->notify_connect(PLAY_INFO_DATA, facts.peer, end);
  }

  void report(const char* errorClass, int code) {
    mTask->error_class(errorClass);
    mTask->report_ups_error(errorClass, code, "");
  }

  void on_failed_transfer(int result, const std::string& error, bool unanswered) {
    logger().log(LM_INFO, "source_mv_resource::mv_getplaylist_on_connect res %s ec %s\n",
                 mResource.c_str(), error.c_str());
    try_next_host();
    report(ups_outtime_code, result);
    if (unanswered) {  // which is no refusal: the task waits for the network
      mTask->error_class(local_error_code);
    } else if (mTask->count_connection_failure()) {
      mSource->fail_task(kServiceUnreachable, "mv_getplaylist_on_connect failed");
    }
    finish(OPEN_FAILED, !unanswered);
  }

  void on_outage(int status) {
    logger().log(LM_INFO, "source_mv_resource::mv_getplaylist_on_data status %d w.r.t. %s\n",
                 status, mResource.c_str());
    try_next_host();
    report(ups_outtime_code, status);
    finish(OPEN_FAILED, /*wasAnswered=*/false);
  }

  void on_empty_answer(const std::string& error) {
    logger().log(LM_INFO, "source_mv_resource::mv_getplaylist_on_data ec %s w.r.t. %s\n",
                 error.c_str(), mResource.c_str());
    report(ups_service_error_code, 0);
    finish(OPEN_FAILED);
  }

  bool wants_another_version(const answer_ptr& answer) {
    const std::scoped_lock lock(mSource->mLock);
    return mSource->need_second_getplaylist(answer, mSource->mSecondVid, mSource->mWantedLanguage);
  }

  void on_answer(const answer_ptr& answer) {
    if (wants_another_version(answer)) {
      if (mSource->page_getplaylist(mContext) < 0) finish(OPEN_FAILED);
      return;
    }
    const int result = mSource->page_parsevideoinfo(answer, mSource->mVideo);
    if (result < 0) return on_unusable_answer(answer, result);

    if (mTask->status() == DL_DOWNLOADING) mTask->report_ups_data("", "4");
    for (const segment_record& file : mSource->get_seg_info().files) {
      logger().log(LM_INFO, "[source_mv_resource::mv_getplaylist_on_data] %s\n",
                   BlankSecrets(file.url).c_str());
    }
    finish(OPENED);
  }

  void on_unusable_answer(const answer_ptr& answer, int result) {
    logger().log(LM_INFO,
                 "source_mv_resource::mv_getplaylist_on_data failed to parse video info for %s "
                 "ret %d\n",
                 mResource.c_str(), result);
    if ((result == kNotJson || result == kAskAnotherHost) && try_next_host()) {
      logger().log(LM_INFO,
                   "source_mv_resource::mv_getplaylist_on_data empty repsonse from the backend "
                   "server w.r.t %s\n",
                   mResource.c_str());
      return finish(OPEN_FAILED);
    }

    std::string note = "mv_getplaylist_on_data failed";
    int code = kUnusableAnswer;
    if (result == kNoStreams) code = static_cast<int16_t>(page_parseUPSerrorInfo(answer, note));
    mSource->fail_task(code != 0 ? code : kRefusedWithoutCode, note);
    finish(FAILED);
  }

  std::shared_ptr<source_mv_resource> mSource;
  open_ctx_ptr mContext;
  std::string mResource;                    // fit for the log
  std::shared_ptr<download_context> mTask;  // from the answer on
};

int source_mv_resource::page_getplaylist(open_ctx_ptr context) {
  if (evid().empty()) return context->result = -1;
  Singleton<stat_vars>::instance()->request_start_time = stat_vars::Clock::now();
  const auto self = std::static_pointer_cast<source_mv_resource>(shared_from_this());
  try {
    std::thread(play_info_worker(self, context)).detach();
  } catch (const std::system_error&) {
    return context->result = -1;
  }
  return 0;
}

}  // namespace mxget
