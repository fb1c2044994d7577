// The HTTP exchanges of a range, as far as both services' are alike.

#include <algorithm>
#include <sstream>

#include "common/xo/util/files.h"
#include "daemon/net/cache_aggregation.h"
#include "daemon/net/http_connection.h"
#include "daemon/net/mxget_error.h"
#include "daemon/source/source_log.h"
#include "daemon/source/source_mx_resource_base.h"
#include "daemon/task/download_context.h"

namespace mxget {
namespace {

constexpr int kIdleSeconds = 10;
constexpr int kConnectSeconds = 8;
constexpr int kOk = 200;
constexpr int kPartialContent = 206;

// The size of the whole segment, as this answer has it. Not positive when it doesn't tell.
int64_t total_of(const http_response_parser& answer) {
  return answer.header("Content-Range").empty() ? answer.content_length()
                                                : answer.instance_length();
}

bool is_unreachable(const boost::system::error_code& error) {
  return error == could_not_resolve || error == could_not_connect;
}

enum class Body { media, text, too_early };

// Every container has a control character among its first bytes; a page or a message has none.
Body judge_beginning(const http_response_parser& answer) {
  constexpr size_t kLookedAt = 512;
  const auto is_binary = [](unsigned char c) { return c < ' ' && (c < '\t' || c > '\r'); };
  size_t left = kLookedAt;
  for (const buffer_ptr& piece : answer.body_pieces) {
    const std::string_view bytes = piece->view().substr(0, left);
    if (std::ranges::any_of(bytes, is_binary)) return Body::media;
    left -= bytes.size();
  }
  return left == 0 || answer.is_finished() ? Body::text : Body::too_early;
}

}  // namespace

int source_mx_resource_base::register_http_connection(int segment,
                                                      const connection_ptr& connection) {
  if (!has_segment(segment)) return -1;
  mConnections[segment] = connection;
  return 0;
}

int source_mx_resource_base::unregister_http_connection(int segment,
                                                        const connection_ptr& connection) {
  connection_ptr registered;
  if (get_http_connection(segment, registered) < 0) return -1;
  if (!connection || connection == registered) mConnections.erase(segment);
  return 0;
}

int source_mx_resource_base::get_http_connection(int segment, connection_ptr& connection) {
  if (!has_segment(segment)) return -1;
  const auto found = mConnections.find(segment);
  connection = found == mConnections.end() ? nullptr : found->second.lock();
  return 0;
}

auto source_mx_resource_base::while_task_lives(handler inner) -> handler {
  return [self = shared_from_this(), inner = std::move(inner)](const error_code& error,
                                                               connection_ptr connection) {
    const auto owner = self->task();
    if (owner && !owner->stopped()) return inner(error, std::move(connection));
    connection->should_close_sock_ = true;
  };
}

auto source_mx_resource_base::start_exchange(const exchange& get,
                                             std::map<std::string, std::string> headers)
    -> connection_ptr {
  const auto connection =
      std::make_shared<http_connection>(host().io_service(), get.wholeBody, get.onConnect,
                                        get.onData, std::make_shared<http_response_parser>());
  connection->idle_timeout(kIdleSeconds);
  connection->connect_timeout(kConnectSeconds);
  return connection->request_url(get.url, std::move(headers)) == 0 ? connection : nullptr;
}

int source_mx_resource_base::start_range_step(const read_ctx_ptr& context, const exchange& get,
                                              std::map<std::string, std::string> headers) {
  const connection_ptr connection = start_exchange(get, std::move(headers));
  if (!connection) return fail_range({}, context, nullptr);
  return register_http_connection(context->nth, connection);
}

int source_mx_resource_base::request_flash_path(const read_ctx_ptr& context, bool wholeBody,
                                                handler onConnect, handler onData) {
  if (!context) return -1;
  const auto segment = opened_segment(context->nth);
  if (!segment) return context->result = -1;
  if (segment->url.empty()) return -1;
  return start_range_step(context,
                          {segment->url, wholeBody, std::move(onConnect), std::move(onData)});
}

void source_mx_resource_base::end_flash_path_connect(const error_code& error,
                                                     const connection_ptr& connection,
                                                     const read_ctx_ptr& context, int itype,
                                                     const char* failure) {
  context->result = 0;
  if (error) {
    fail_range(error, context, connection, kConnectionRefused);
    logger().log(LM_DEBUG, failure, error.message().c_str(), context->nth, context->first,
                 context->last, BlankSecrets(context->real_uri).c_str());
  }
  notify_step(itype, *connection, error);
}

std::string source_mx_resource_base::next_address(source_async_read_ctx& context,
                                                  http_connection& connection) {
  constexpr int kMaxRedirections = 5;
  return http_parser::is_redirect(answer_of(connection).status()) &&
                 context.redirections++ < kMaxRedirections
             ? connection.location()
             : "";
}

int source_mx_resource_base::request_range(const read_ctx_ptr& context, handler onConnect,
                                           handler onData) {
  if (!context) return -1;
  if (state() != OPENED) return context->result = -1;
  const std::string last = context->last < 0 ? "" : std::to_string(context->last);
  return start_range_step(
      context, {context->real_uri, /*wholeBody=*/false, std::move(onConnect), std::move(onData)},
      {{"Range", "bytes=" + std::to_string(context->rd) + "-" + last}});
}

void source_mx_resource_base::end_range_connect(const error_code& error,
                                                const connection_ptr& connection,
                                                const read_ctx_ptr& context, int itype) {
  context->result = 0;
  if (error) fail_range(error, context, connection);
  notify_step(itype, *connection, error);
}

void source_mx_resource_base::receive_range(const error_code& error, const read_ctx_ptr& context,
                                            const connection_ptr& connection) {
  if (const std::string address = error ? "" : next_address(*context, *connection);
      !address.empty()) {
    connection->should_close_sock_ = true;
    context->real_uri = address;
    cdn_download(context);
    return;
  }
  if (error || !store_body(*context, answer_of(*connection))) {
    fail_range(error, context, connection);
    return;
  }
  context->result = 0;
  mServerWait.end();
  download_procedure_bottom_half(error, context, connection);
}

bool source_mx_resource_base::store_body(source_async_read_ctx& context,
                                         http_response_parser& answer) {
  if (answer.status() != kOk && answer.status() != kPartialContent) return false;
  // A body without a length may end after its last piece.
  if (answer.body_pieces.empty()) return context.got_first_data;
  const auto cache = cache_aggregation_at(context.nth);
  if (!context.got_first_data) {
    // Nobody asked for a packed body, and the file must hold the media itself.
    const std::string coding = answer.header("Content-Encoding");
    if (!coding.empty() && coding != "identity") return false;
    // Portals and proxies send their pages as a success. Only the sequel of a file of the size that
    // we know goes unexamined, as media may hold text.
    const int64_t total = total_of(answer);
    const bool isSequel =
        answer.range_first() > 0 && (total <= 0 || total - 1 == cache->max_offset());
    const Body body = isSequel ? Body::media : judge_beginning(answer);
    if (body == Body::too_early) return true;
    context.got_first_data = true;
    if (body == Body::text || !accept_range_head(context, answer)) return false;
  }

  const buffer_list pieces = std::exchange(answer.body_pieces, {});
  for (const buffer_ptr& piece : pieces) {
    piece->start = context.rd;
    context.rd += static_cast<int64_t>(piece->size());
    piece->end = context.rd - 1;
    piece->status(buffer::IN_MEMORY);
  }
  if (context.rd - 1 > cache->max_offset()) return false;
  cache->put_cache_block(task().get(), pieces);
  mWriterSegment = context.nth;
  mWriterPosition = context.rd;
  return cache->state != cache_aggregation::FAILED;
}

// Finds out where the body belongs and how large the segment really is.
bool source_mx_resource_base::accept_range_head(source_async_read_ctx& context,
                                                const http_response_parser& answer) {
  const bool ranged = !answer.header("Content-Range").empty();
  if (!ranged && answer.status() == kOk) context.rd = 0;  // the server sends the whole segment
  if ((ranged ? answer.range_first() : 0) != context.rd) return false;

  const int64_t total = total_of(answer);
  if (total <= 0) return true;
  const auto cache = cache_aggregation_at(context.nth);
  if (total < cache->write_bpos() || total <= answer.range_last() || total > kMaxSegmentSize) {
    return false;
  }
  if (cache->write_bpos() > 0 && total - 1 != cache->max_offset()) {
    // The film was replaced, and these are the old one's bytes. Which finished segments are, too,
    // only a new list can tell.
    xo::utils::filesystem_remove(cache->swap_fname());
    stop_in(OPEN_FAILED);
    return false;
  }
  cache->max_offset(total - 1);
  update_segment_size(context.nth, total);
  return true;
}

int source_mx_resource_base::fail_range(const error_code& error, const read_ctx_ptr& context,
                                        const connection_ptr& connection, int result) {
  context->result = result;
  change_segment(context->nth, [](segment_record& record) { record.realUrl.clear(); });
  download_procedure_bottom_half(error, context, connection);
  if (state() == OPENED && needs_new_list(error, *context, connection)) stop_in(OPEN_FAILED);
  return -1;
}

bool source_mx_resource_base::needs_new_list(const error_code& error,
                                             const source_async_read_ctx& context,
                                             const connection_ptr& connection) {
  // The listed server is away. One behind a redirection is looked up anew for each range.
  if (awaits_server() && context.real_uri.empty()) return true;
  // One refusal may be a whim. After two, the film was replaced or its addresses have expired, and
  // the service may list others by now.
  const bool refused = !error && connection && answer_of(*connection).status() / 100 == 4;
  return refused && ++mRefusals[{context.nth, context.first}] == 2;
}

int source_mx_resource_base::download_procedure_bottom_half(const error_code& error,
                                                            read_ctx_ptr context,
                                                            connection_ptr connection) {
  if (!context) return -1;
  const auto cache = cache_aggregation_at(context->nth);
  cache->wakeup_waiter(context->first, context->rd, context->result);

  const bool answerIsOver =
      connection && (answer_of(*connection).is_finished() || answer_of(*connection).is_erroneous());
  if (context->result >= 0 && !answerIsOver) return 0;
  if (connection) connection->should_close_sock_ = true;
  cache->end_download();
  cache->save_head();  // The next bytes may come only in another run.
  unregister_http_connection(context->nth, connection);
  clear_preload_mark(context->nth);
  // The network or the server may come back, however long that takes. But where the service answers
  // and the address that it gives is dead from the beginning, there is none to wait for.
  const bool isDeadAddress = error && !context->real_uri.empty() && get_download_offset() == 0;
  lacked_server(error, connection) && !isDeadAddress ? count_missing_server() : count_attempt();
  // Short segments would crawl at one a tick. A range that brought nothing waits for the tick, so
  // that a broken server isn't asked without a pause.
  if (context->result >= 0 && context->rd > context->first) schedule_soon();
  return 0;
}

auto source_mx_resource_base::opened_segment(int segment) const -> std::optional<segment_record> {
  segment_record record;
  if (state() != OPENED || get_segment_meta_info(segment, record) < 0) return std::nullopt;
  return record;
}

void source_mx_resource_base::change_segment(int segment,
                                             const std::function<void(segment_record&)>& change) {
  const std::scoped_lock lock(mLock);
  if (has_record(segment)) change(mVideo.files[segment]);
}

void source_mx_resource_base::clear_preload_mark(int segment) {
  const std::scoped_lock lock(mLock);
  if (segment >= 0 && segment < std::ssize(mPreloadMarks)) mPreloadMarks[segment] = false;
}

void source_mx_resource_base::notify_step(int itype, http_connection& connection,
                                          const error_code& error) const {
  if (const auto owner = task()) {
    owner->notify_connect(itype, connection.getaddr(),
                          result_of_step(mxget_error_of(error), connection.was_refused(),
                                         answer_of(connection).status()));
  }
}

bool source_mx_resource_base::lacked_server(const error_code& error,
                                            const connection_ptr& connection) {
  if (is_unreachable(error)) return true;
  if (!connection) return false;
  const http_response_parser& answer = answer_of(*connection);
  const bool hasRefused = answer.status() >= 0 && !http_parser::is_ok_status(answer.status());
  // It may still be starting, or only its gateway is there, or the disk behind it is away.
  const bool fellSilent =
      error && error != invalid_response && !hasRefused && answer.received() == 0;
  return fellSilent || is_outage(answer.status());
}

http_response_parser& source_mx_resource_base::answer_of(http_connection& connection) {
  return *connection.parser_->response_parser_cast();
}

std::string source_mx_resource_base::answer_summary(http_connection& connection) {
  std::ostringstream summary;
  answer_of(connection).dump(summary);
  return BlankSecrets(summary.str());
}

void source_mx_resource_base::log_answer(http_connection& connection) {
  if (answer_of(connection).dumped) return;
  logger().log(LM_INFO, "%s", answer_summary(connection).c_str());
}

}  // namespace mxget
