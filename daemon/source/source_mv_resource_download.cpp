// One range of a segment: the flash-path request for its real address, then the bytes.

#include "daemon/net/http_connection.h"
#include "daemon/source/json_members.h"
#include "daemon/source/source_log.h"
#include "daemon/source/source_mv_resource.h"
#include "daemon/task/download_context.h"

namespace mxget {
namespace {

// A segment's address may serve the media itself, which is not to be loaded just to be dropped.
bool too_long_for_an_address(const http_response_parser& answer) {
  constexpr int64_t kLongest = 64 << 10;
  int64_t received = 0;
  for (const buffer_ptr& piece : answer.body_pieces) received += std::ssize(piece->view());
  return std::max(received, answer.content_length()) > kLongest;
}

}  // namespace

int parse_real_flvpath(const buffer_ptr& answer, std::string& address) {
  if (!answer) return -1;
  const auto root = json::parse(answer);
  if (!root || !root->child) return -2;
  address = json::text(root->child, "server");
  return address.empty() ? -3 : 0;
}

int source_mv_resource::download_i(read_ctx_ptr context) {
  if (source_mx_resource_base::download_i(context) < 0) return -1;
  logger().log(LM_DEBUG,
               "source_mv_resource::download_i #%d request for [%" PRId64 ", %" PRId64 "]\n",
               context->nth, context->first, context->last);
  return flvsvc_getflashpath(context);
}

int source_mv_resource::download_procedure_bottom_half(const error_code& error,
                                                       read_ctx_ptr context,
                                                       connection_ptr connection) {
  const bool unanswered = error && connection && answer_of(*connection).status() < 0;
  if (const auto owner = task(); owner && unanswered) owner->error_class(local_error_code);
  source_mx_resource_base::download_procedure_bottom_half(error, context, connection);
  return 0;
}

int source_mv_resource::flvsvc_getflashpath(read_ctx_ptr context) {
  return request_flash_path(
      context, /*wholeBody=*/false,
      bind_handler(&source_mv_resource::flvsvc_getflashpath_on_connect, context),
      bind_handler(&source_mv_resource::flvsvc_getflashpath_on_data, context));
}

void source_mv_resource::flvsvc_getflashpath_on_connect(const error_code& error,
                                                        connection_ptr connection,
                                                        read_ctx_ptr context) {
  end_flash_path_connect(error, connection, context, FLASH_PATH_CONNECT,
                         "source_mv_resource::flvsvc_getflashpath_on_connect ec %s #%d [%" PRId64
                         ", %" PRId64 "] real_uri %s\n");
}

void source_mv_resource::flvsvc_getflashpath_on_data(const error_code& error,
                                                     connection_ptr connection,
                                                     read_ctx_ptr context) {
  http_response_parser& answer = answer_of(*connection);
  const bool tooLong = too_long_for_an_address(answer);
  if (!error && !answer.is_finished() && !tooLong) return;
  connection->should_close_sock_ = true;
  notify_step(FLASH_PATH_DATA, *connection, error);
  if (!error) log_answer(*connection);

  const auto status = static_cast<http_status_code_t>(answer.status());
  const bool hasBody = status == http_status_code_t::ok && !answer.body_pieces.empty();
  std::string address = error ? "" : next_address(*context, *connection);
  const auto segment = opened_segment(context->nth);
  if (error || !segment || (address.empty() && !hasBody)) {
    fail_range(error, context, connection);
    return;
  }

  if (hasBody && !tooLong) parse_real_flvpath(answer.take_body(), address);
  change_segment(context->nth, [&](segment_record& record) { record.realUrl = address; });
  context->real_uri = address.empty() ? segment->url : address;
  cdn_download(context);
}

int source_mv_resource::cdn_download(read_ctx_ptr context) {
  return request_range(context, bind_handler(&source_mv_resource::mv_download_on_connect, context),
                       bind_handler(&source_mv_resource::mv_download_on_data, context));
}

void source_mv_resource::mv_download_on_connect(const error_code& error, connection_ptr connection,
                                                read_ctx_ptr context) {
  if (error) report_range_failure(cnd_outtime_code, connection, *context);
  end_range_connect(error, connection, context, RANGE_CONNECT);
}

void source_mv_resource::mv_download_on_data(const error_code& error, connection_ptr connection,
                                             read_ctx_ptr context) {
  log_answer(*connection);
  notify_step(RANGE_DATA, *connection, error);
  if (error) report_range_failure(cdn_service_error_code, connection, *context);
  receive_range(error, context, connection);
}

void source_mv_resource::report_range_failure(const char* errorClass, connection_ptr connection,
                                              const source_async_read_ctx& context) const {
  const auto owner = task();
  if (!owner) return;
  owner->error_class(errorClass);
  owner->report_ups_error(errorClass, std::max(answer_of(*connection).status(), 0),
                          BlankSecrets(context.real_uri));
}

}  // namespace mxget
