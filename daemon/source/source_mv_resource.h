#pragma once

#include <list>
#include <memory>
#include <optional>
#include <string>

#include "daemon/source/source_mx_resource_base.h"

struct cJSON;

namespace mxget {

struct segments_streamtype_index {
  std::string definition;
  int index = 0;  // in the answer's "stream"
};

/// The source of an "mvseg://" task. A worker thread of its own asks the main service for the
/// video's play information; each range then takes two exchanges on the main pool, the first of
/// which finds the segment's real address.
///
/// The parsers' results are those of play_info_errors.h.
class source_mv_resource : public source_mx_resource_base {
 public:
  using answer_ptr = std::shared_ptr<buffer>;
  using stream_list = std::list<segments_streamtype_index>;

  Comparison quality_ge(const std::string& a, const std::string& b) const override;
  int open_i(open_ctx_ptr context) override;
  int download_i(read_ctx_ptr context) override;
  int download_procedure_bottom_half(const error_code& error, read_ctx_ptr context,
                                     connection_ptr connection) override;
  int dump_meta_vinfo(std::ostream& out) override;

  /// Starts a worker, which ends the opening and wakes the context. -1 without a vid.
  int page_getplaylist(open_ctx_ptr context);
  /// True when the answer names another video for the wanted language; that is then `secondVid`.
  bool need_second_getplaylist(const answer_ptr& answer, std::string& secondVid,
                               const std::string& language);

  int page_parsevideoinfo(const answer_ptr& answer, mvpn_video_info_ext& video);
  int page_parsevideoinfo_new_play_service(const answer_ptr& answer, mvpn_video_info_ext& video);
  int page_parsevideoinfo_old_getplaylist(const answer_ptr& answer, mvpn_video_info_ext& video);
  /// The code of the answer's error object, or 0. `note` changes only when there is one.
  static int page_parseUPSerrorInfo(const answer_ptr& answer, std::string& note);
  static int get_paid_video_exit_code(bool loggedIn, bool vip, int oldCode,
                                      const std::wstring& payType, bool perVideo);

  // An empty `language` admits all streams.
  /// Lists the streams and finds the best definition. The desired quality if one has it, else "".
  std::string get_exsit_streams_from_json(const cJSON* streams, mvpn_video_info_ext& video,
                                          stream_list& listed, const std::string& language);
  /// Finds the last stream of the wanted definition; changes nothing when there is none.
  void get_dest_streams_by_quality(const cJSON* streams, mvpn_video_info_ext& video,
                                   std::string& definition, int& index, const stream_list&,
                                   const std::string& language, const std::string& wanted);
  /// Leaves the one stream to download. A negative index: no destination was found.
  bool process_stream_type(stream_list& listed, int destination) const;
  int get_dest_stream_files(const cJSON* streams, int index, int64_t& total,
                            mvpn_video_info_ext& video);

  int flvsvc_getflashpath(read_ctx_ptr context);
  void flvsvc_getflashpath_on_connect(const error_code&, connection_ptr, read_ctx_ptr context);
  void flvsvc_getflashpath_on_data(const error_code&, connection_ptr, read_ctx_ptr context);
  int cdn_download(read_ctx_ptr context) override;
  void mv_download_on_connect(const error_code&, connection_ptr, read_ctx_ptr context);
  void mv_download_on_data(const error_code&, connection_ptr, read_ctx_ptr context);

 private:
  class play_info_worker;

  struct viewing_rights {
    bool loggedIn = false;
    bool vip = false;
    bool paidShow = false;
    bool trialAllowed = true;
    bool perVideo = false;
    std::wstring payType;
  };

  void take_key(const query_item& item);
  /// The video itself, or its version in the wanted language.
  std::string wanted_vid() const;
  std::optional<std::string> request_url();
  std::string play_service_url(const std::string& base, const download_context& owner);
  std::string old_playlist_url(const std::string& base) const;

  // Steps of both parsers. Those that change the source or the record need `mLock` held.
  static int64_t request_milliseconds();
  bool refuse(const viewing_rights& rights, int oldCode);
  void read_dvd(const cJSON* dvd, const char* languageMember, mvpn_video_info_ext& video);
  void choose_definition(const std::string& definition, mvpn_video_info_ext& video);
  void name_video(const std::string& id, const std::string& title, double seconds,
                  mvpn_video_info_ext& video) const;
  static void log_total_size(const mvpn_video_info_ext& video);
  static bool append_segment(segment_record file, mvpn_video_info_ext& video);
  int adopt_segments(mvpn_video_info_ext& video, int64_t requestMilliseconds);
  void log_answer_lines(const std::string& answer, const mvpn_video_info_ext& video) const;

  viewing_rights read_rights(const cJSON* data, mvpn_video_info_ext& video) const;
  int read_video(cJSON* data, mvpn_video_info_ext& video, int64_t requestMilliseconds);
  stream_list choose_streams(const cJSON* streams, mvpn_video_info_ext& video);

  static viewing_rights read_old_rights(const cJSON* root, const cJSON* item);
  int read_old_answer(const cJSON* root, mvpn_video_info_ext& video, int64_t requestMilliseconds);
  void choose_old_definition(const cJSON* item, mvpn_video_info_ext& video);
  int read_old_segments(const cJSON* item, mvpn_video_info_ext& video);

  void report_range_failure(const char* errorClass, connection_ptr connection,
                            const source_async_read_ctx& context) const;

  // From the task's URL.
  std::string mUserToken;
  std::string mPlaylistId;
  std::string mToken;
  std::string mWantedLanguage;
  std::atomic<bool> mUsePlayService{true};  // else the old playlist service

  std::string mSecondVid;  // of the version in the wanted language
  std::string mDvd;        // the first answer's "dvd", which the second may lack
  std::string mLanguageCode;
  std::string mBestDefinition;
  answer_ptr mAnswer;
};

/// Reads a segment's real address from a flash-path answer. 0; -1 without a buffer, -2 when it is
/// no JSON or empty, -3 when it names no server.
int parse_real_flvpath(const std::shared_ptr<buffer>& answer, std::string& address);

}  // namespace mxget
