#pragma once

#include <QString>

// The texts of these records start empty, not null: the clients send nothing for a null one.

struct UserAccessInfoModel {
  // Leaves the type and the description.
  void reSet() { *this = {.type = type, .error_description = error_description}; }

  int64_t error_code = -1;  // of the last token exchange; 0 is success
  QString type = {};
  QString error_description = {};
  QString access_token = "";  // for the open API
  QString mxid = "";          // the account within the group
  QString stoken = "";        // the passport's session
  QString ptoken = "";        // the passport's lasting token
  QString mvtk = "";          // the service's token
};

struct MyInfo {
  void reSet() { *this = {}; }

  QString error = "-1";  // null once the service has told of the account
  QString userid = "";
  QString name = "";
  QString link = "";  // the user's home page
  QString avatar = "";
  QString avatar_large = "";
  QString gender = "";
  QString description_info = "";
  int64_t videos_count = -1;
  int64_t playlists_count = -1;
  int64_t favorites_count = -1;
  int64_t followers_count = -1;
  int64_t following_count = -1;
  int64_t vv_count = -1;
  bool is_vip = false;
  int64_t is_share = -1;
  int64_t is_verified = -1;
  QString regist_time = "";
};

// The cookies that carry the tokens.
namespace token_cookies {

inline constexpr char kStoken[] = "P_sck";
inline constexpr char kPtoken[] = "P_pck_rm";
inline constexpr char kMvtk[] = "mvtk";

}  // namespace token_cookies
