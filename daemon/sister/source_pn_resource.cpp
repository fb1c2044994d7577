// Opening: the requests for an item's description and for its segments.

#include "daemon/sister/source_pn_resource.h"

#include "common/osal/service_settings.h"
#include "common/xo/util/text.h"
#include "daemon/net/http_connection.h"
#include "daemon/source/source_log.h"
#include "daemon/task/daemon_lines.h"

namespace mxget {
namespace {

constexpr struct {
  std::string_view name;
  const char* number;
} kQualities[] = {{"flv", "2"}, {"mp4", "3"}, {"hd2", "5"}, {"hd3", "99"}};

std::string prefix(const Service& service, const std::string& rest) {
  const ServiceAddress address = AddressOf(service);
  return address ? address.base + rest : "";
}

}  // namespace

std::string infosvc_video_info_uri_prefix() {
  return prefix(services::kSisterItemInfo,
                "/v3/gw?method=item.info.get&appKey=" + ValueOf(service_keys::kSisterItemInfoKey) +
                    "&format=json&itemCodes=");
}

std::string pn_segs_info_uri_prefix() {
  return prefix(services::kSisterSite, "/item/segments.json?iid=");
}

std::string flvsvc_f_uri_prefix() { return prefix(services::kSisterFlashPath, "/f?"); }

void source_pn_resource::desired_quality(const std::string& quality) {
  for (const auto& [name, number] : kQualities) {
    if (name == quality) return source::desired_quality(number);
  }
  source::desired_quality(quality);
}

source::Comparison source_pn_resource::quality_ge(const std::string& a,
                                                  const std::string& b) const {
  if (a.empty() || b.empty()) return INCOMPARABLE;
  return xo::utils::from_string<int>(a) >= xo::utils::from_string<int>(b) ? AT_LEAST : LOWER;
}

int source_pn_resource::open_i(open_ctx_ptr context) {
  if (!may_open(context)) return -1;
  const std::string& url = context->resourceName;
  logger().log(LM_INFO, "[INFO][source_pn_resource::open_i] in res_name = %s\n",
               BlankSecrets(url).c_str());
  {
    const std::scoped_lock lock(mLock);
    mEvid = resource_id(url);
    mPassword.clear();
  }
  if (url.find('?') == url.npos) desired_quality("2");
  for (const query_item& item : query_items(url)) {
    if (!take_common_key(item)) return -1;
  }
  for (const Service& service :
       {services::kSisterSite, services::kSisterItemInfo, services::kSisterFlashPath}) {
    if (const ServiceAddress address = AddressOf(service); !address) {
      fail_task(kServiceUnreachable, address.error);
      return -1;
    }
  }

  state(OPENING);
  if (!get_pellano_video_segs_info(context) || !get_pellano_video_info(context)) {
    end_opening(FAILED);
    return -1;
  }
  context->wait();
  return context->result;
}

void source_pn_resource::end_open(const open_ctx_ptr& context, State outcome) {
  context->result = outcome == OPENED ? 0 : -1;
  end_opening(outcome);
  if (outcome == OPENED) schedule_soon();
  context->wakeup();
}

bool source_pn_resource::get_pellano_video_info(open_ctx_ptr context) {
  return context && !evid().empty() &&
         start_exchange(
             {infosvc_video_info_uri_prefix() + query_value(evid()), /*wholeBody=*/true,
              bind_handler(&source_pn_resource::get_pellano_video_info_on_connect, context),
              bind_handler(&source_pn_resource::get_pellano_video_info_on_data, context)});
}

bool source_pn_resource::get_pellano_video_segs_info(open_ctx_ptr context) {
  return context && !evid().empty() &&
         start_exchange(
             {pn_segs_info_uri_prefix() + query_value(evid()), /*wholeBody=*/true,
              bind_handler(&source_pn_resource::get_pellano_video_segs_info_on_connect, context),
              bind_handler(&source_pn_resource::get_pellano_video_segs_info_on_data, context)});
}

// The item's description is no part of the outcome: an opener waits for the segment list alone.
void source_pn_resource::get_pellano_video_info_on_connect(const error_code& error,
                                                           connection_ptr connection,
                                                           open_ctx_ptr context) {
  if (error) {
    logger().log(LM_INFO, "source_pn_resource::get_pellano_video_info_on_connect res %s ec %s\n",
                 BlankSecrets(context->resourceName).c_str(), error.message().c_str());
  }
  notify_step(ITEM_INFO_CONNECT, *connection, error);
}

void source_pn_resource::get_pellano_video_info_on_data(const error_code& error,
                                                        connection_ptr connection,
                                                        open_ctx_ptr context) {
  log_answer(*connection);
  connection->should_close_sock_ = true;
  notify_step(ITEM_INFO_DATA, *connection, error);
  if (error) {
    logger().log(LM_INFO, "source_pn_resource::get_pellano_video_info_on_data res %s ec %s\n",
                 BlankSecrets(context->resourceName).c_str(), error.message().c_str());
    return;
  }
  const answer_ptr answer = answer_of(*connection).take_body();
  if (parse_pellano_video_info(answer, mVideo) == 0) retain_buffer(mItemInfo, answer);
}

void source_pn_resource::get_pellano_video_segs_info_on_connect(const error_code& error,
                                                                connection_ptr connection,
                                                                open_ctx_ptr context) {
  notify_step(SEGMENT_LIST_CONNECT, *connection, error);
  if (!error) return;
  logger().log(LM_INFO,
               "source_pn_resource::get_pellano_video_segs_info_on_connect res %s ec %s addr %s\n",
               evid().c_str(), error.message().c_str(), connection->getaddr().c_str());
  count_missing_server();
  end_open(context, OPEN_FAILED);
}

void source_pn_resource::get_pellano_video_segs_info_on_data(const error_code& error,
                                                             connection_ptr connection,
                                                             open_ctx_ptr context) {
  log_answer(*connection);
  connection->should_close_sock_ = true;
  notify_step(SEGMENT_LIST_DATA, *connection, error);
  if (error) {
    logger().log(LM_INFO, "source_pn_resource::get_pellano_video_segs_info_on_data res %s ec %s\n",
                 evid().c_str(), error.message().c_str());
  }
  const bool lackedServer = lacked_server(error, connection);
  if (error || lackedServer) {
    lackedServer ? count_missing_server() : count_attempt();
    return end_open(context, OPEN_FAILED);
  }
  if (state() != OPENING) return;
  const answer_ptr answer = answer_of(*connection).take_body();
  if (parse_pellano_video_segs_info(answer, mVideo) < 0) {
    count_attempt();
    return end_open(context, OPEN_FAILED);
  }
  retain_buffer(mSegmentList, answer);
  end_open(context, OPENED);
}

int source_pn_resource::dump_meta_vinfo(std::ostream& out) {
  const std::scoped_lock lock(mLock);
  out << "ID_PN_SEGS_INFO: \n";
  output_buffer(out, mSegmentList);
  out << "ID_PN_VIDEO_INFO: \n";
  output_buffer(out, mItemInfo);
  return 0;
}

}  // namespace mxget
