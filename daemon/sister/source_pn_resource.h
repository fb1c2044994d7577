#pragma once

#include <memory>
#include <string>

#include "daemon/source/source_mx_resource_base.h"

namespace mxget {

// How the addresses of the sister service's interfaces begin; empty for one that is not set.
std::string infosvc_video_info_uri_prefix();
std::string pn_segs_info_uri_prefix();
std::string flvsvc_f_uri_prefix();

/// The source of a "pnseg://" task. It is opened once the sister service's segment list is there;
/// the item's title comes beside that. All its exchanges run on the main pool.
class source_pn_resource : public source_mx_resource_base {
 public:
  using answer_ptr = std::shared_ptr<buffer>;

  /// Qualities are numbers here; the main service's names are turned into them.
  void desired_quality(const std::string& quality) override;
  std::string desired_quality() const override { return source::desired_quality(); }
  Comparison quality_ge(const std::string& a, const std::string& b) const override;
  int open_i(open_ctx_ptr context) override;
  int download_i(read_ctx_ptr context) override;
  int dump_meta_vinfo(std::ostream& out) override;

  /// Both are false when the request can't be started.
  bool get_pellano_video_info(open_ctx_ptr context);
  bool get_pellano_video_segs_info(open_ctx_ptr context);
  void get_pellano_video_info_on_connect(const error_code&, connection_ptr, open_ctx_ptr context);
  void get_pellano_video_info_on_data(const error_code&, connection_ptr, open_ctx_ptr context);
  void get_pellano_video_segs_info_on_connect(const error_code&, connection_ptr,
                                              open_ctx_ptr context);
  void get_pellano_video_segs_info_on_data(const error_code&, connection_ptr, open_ctx_ptr context);

  int parse_pellano_video_info(const answer_ptr& answer, mvpn_video_info_ext& video);
  /// A list that can never be downloaded also fails the task.
  int parse_pellano_video_segs_info(const answer_ptr& answer, mvpn_video_info_ext& video);
  /// Negative for a name that is no file's, and for a file that another segment or task has.
  int prepare_tmp_file(int segment, const std::string& name);

  int flvsvc_get_flashpath(read_ctx_ptr context);
  void flvsvc_get_flashpath_on_connect(const error_code&, connection_ptr, read_ctx_ptr context);
  void flvsvc_get_flashpath_on_data(const error_code&, connection_ptr, read_ctx_ptr context);
  /// 0; -1 for an answer that is no XML, -2 when it has no address or one without a usable name.
  int parse_real_flvpath(int segment, const answer_ptr& answer, std::string& address);
  int cdn_download(read_ctx_ptr context) override;
  void pn_download_on_connect(const error_code&, connection_ptr, read_ctx_ptr context);
  void pn_download_on_data(const error_code&, connection_ptr, read_ctx_ptr context);

 private:
  void end_open(const open_ctx_ptr& context, State outcome);
  bool adopt_segments(const mvpn_video_info_ext& video);
  void download_missing(const read_ctx_ptr& context, const connection_ptr& finished);

  // The last answers that could be read, for the dump.
  answer_ptr mItemInfo;
  answer_ptr mSegmentList;
};

}  // namespace mxget
