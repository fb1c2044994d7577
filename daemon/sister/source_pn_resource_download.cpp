// One range of a segment: its real address, unless that is known, then the bytes.

#include <boost/property_tree/ptree.hpp>
#include <boost/property_tree/xml_parser.hpp>
#include <sstream>

#include "daemon/net/cache_aggregation.h"
#include "daemon/net/http_connection.h"
#include "daemon/sister/source_pn_resource.h"
#include "daemon/source/source_log.h"
#include "daemon/task/daemon_lines.h"

namespace mxget {
namespace {

// The answer is one address, and the XML reader takes stack for each level of nesting.
constexpr size_t kLongestAnswer = 16 << 10;

// Nothing when the text is no XML.
std::optional<std::string> element_f(const std::string& xml) {
  if (xml.size() > kLongestAnswer) return std::nullopt;
  std::istringstream input(xml);
  boost::property_tree::ptree document;
  try {
    boost::property_tree::read_xml(input, document);
  } catch (const boost::property_tree::xml_parser_error&) {
    return std::nullopt;
  }
  return document.get("f", "");
}

}  // namespace

int source_pn_resource::download_i(read_ctx_ptr context) {
  if (source_mx_resource_base::download_i(context) < 0) return -1;
  logger().log(LM_DEBUG,
               "source_pn_resource::download_i #%d request for [%" PRId64 ", %" PRId64 "]\n",
               context->nth, context->first, context->last);
  clear_preload_mark(context->nth);
  const auto segment = opened_segment(context->nth);
  if (!segment || segment->realUrl.empty()) return flvsvc_get_flashpath(context);
  context->real_uri = segment->realUrl;
  return cdn_download(context);
}

int source_pn_resource::flvsvc_get_flashpath(read_ctx_ptr context) {
  return request_flash_path(
      context, /*wholeBody=*/true,
      bind_handler(&source_pn_resource::flvsvc_get_flashpath_on_connect, context),
      bind_handler(&source_pn_resource::flvsvc_get_flashpath_on_data, context));
}

void source_pn_resource::flvsvc_get_flashpath_on_connect(const error_code& error,
                                                         connection_ptr connection,
                                                         read_ctx_ptr context) {
  end_flash_path_connect(error, connection, context, SISTER_FLASH_PATH_CONNECT,
                         "source_pn_resource::flvsvc_get_flashpath_on_connect ec %s  #%d [%" PRId64
                         ", %" PRId64 "] real_uri %s\n");
}

void source_pn_resource::flvsvc_get_flashpath_on_data(const error_code& error,
                                                      connection_ptr connection,
                                                      read_ctx_ptr context) {
  log_answer(*connection);
  connection->should_close_sock_ = true;
  notify_step(SISTER_FLASH_PATH_DATA, *connection, error);
  http_response_parser& answer = answer_of(*connection);
  const bool ok = !error && answer.status() == static_cast<int>(http_status_code_t::ok);
  const std::string location = error ? "" : next_address(*context, *connection);
  if (!location.empty()) {
    change_segment(context->nth, [&](segment_record& record) { record.url = location; });
    flvsvc_get_flashpath(context);
  } else if (ok && parse_real_flvpath(context->nth, answer.take_body(), context->real_uri) == 0) {
    change_segment(context->nth,
                   [&](segment_record& record) { record.realUrl = context->real_uri; });
    download_missing(context, connection);
  } else {
    fail_range(error, context, connection);
  }
}

int source_pn_resource::parse_real_flvpath(int segment, const answer_ptr& answer,
                                           std::string& address) {
  if (!answer) return -1;
  const std::string xml(answer->view().substr(0, answer->view().find('\0')));
  logger().log(LM_INFO, "parse_real_flvpath: %s\n", BlankSecrets(xml).c_str());
  const std::optional<std::string> url = element_f(xml);
  if (!url) return -1;
  if (url->empty()) return -2;

  const std::string path = url->substr(0, url->find('?'));
  // Only once: a later address may have another name, while the bytes are in the first file.
  if (cache_aggregation_at(segment)->swap_fname().empty() &&
      prepare_tmp_file(segment, path.substr(path.rfind('/') + 1)) < 0) {
    return -2;
  }
  const size_t period = path.rfind('.');
  if (path != *url && period != path.npos) suffix(path.substr(period + 1));
  address = *url + "&9201";
  return 0;
}

// A file that has only now got its name may hold a part of the segment, or all of it.
void source_pn_resource::download_missing(const read_ctx_ptr& context,
                                          const connection_ptr& finished) {
  const auto cache = cache_aggregation_at(context->nth);
  int64_t present = 0;
  cache->check_cache_blocks1(context->rd, present);
  context->rd += present;
  if (context->rd > cache->max_offset()) {
    download_procedure_bottom_half({}, context, finished);
  } else {
    cdn_download(context);
  }
}

int source_pn_resource::cdn_download(read_ctx_ptr context) {
  return request_range(context, bind_handler(&source_pn_resource::pn_download_on_connect, context),
                       bind_handler(&source_pn_resource::pn_download_on_data, context));
}

void source_pn_resource::pn_download_on_connect(const error_code& error, connection_ptr connection,
                                                read_ctx_ptr context) {
  end_range_connect(error, connection, context, SISTER_RANGE_CONNECT);
}

void source_pn_resource::pn_download_on_data(const error_code& error, connection_ptr connection,
                                             read_ctx_ptr context) {
  notify_step(SISTER_RANGE_DATA, *connection, error);
  if (!error && !answer_of(*connection).dumped) {
    for (const buffer_ptr& sent : connection->send_queue()) {
      logger().log(LM_INFO, "[source_pn_resource::pn_download_on_data:send]%s",
                   BlankSecrets(sent->view()).c_str());
    }
    logger().log(LM_INFO, "[source_pn_resource::pn_download_on_data threadid=%x]%s", 0,
                 answer_summary(*connection).c_str());
  }
  receive_range(error, context, connection);
}

}  // namespace mxget
