#pragma once

#include <string>

// The servers that the programs speak to, and the keys that they show there. Both are read from
// "services.json" in the configuration folder, anew at each call and on any thread:
//
//   { "addresses": { "play_info": "https://play.example.org:8443" },
//     "keys":      { "NAME": "VALUE" } }
//
// The environment variable MIRVO_SERVICE gives one base address for all that are not set there.

struct Service {
  const char* name;
  // Such a service is reached over https only, unless it runs on this machine.
  bool getsUserTokens = false;
};

struct ServiceKey {
  const char* name;
  const char* builtIn = "";
};

struct ServiceAddress {
  std::string base;   // with its scheme and without a final "/"; empty when there is none
  std::string error;  // why there is none, fit for a log

  explicit operator bool() const { return !base.empty(); }
};

ServiceAddress AddressOf(const Service& service);
std::string ValueOf(const ServiceKey& key);
// Then no service has an address.
bool AreServiceSettingsDamaged();

// Whether a user's tokens may be sent to this URL: over https, or to this machine.
bool IsSafeForTokens(const std::string& url);

namespace services {

// Client and daemon
inline constexpr Service kPlayInfo{"play_info", true};
inline constexpr Service kVideoPage{"video_page"};
inline constexpr Service kClientWeb{"client_web"};

// Daemon
inline constexpr Service kOldPlaylist{"old_playlist", true};
inline constexpr Service kOldFlashPath{"old_flash_path"};
inline constexpr Service kSisterItemInfo{"sister_item_info"};
inline constexpr Service kSisterSite{"sister_site"};
inline constexpr Service kSisterFlashPath{"sister_flash_path"};
inline constexpr Service kStatistics{"statistics"};
inline constexpr Service kAnalytics{"analytics"};

// Client
inline constexpr Service kLiveRoom{"live_room"};
inline constexpr Service kRelatedContent{"related_content"};
inline constexpr Service kStatisticsCollector{"statistics_collector"};
inline constexpr Service kPlayLogCollector{"play_log_collector"};
inline constexpr Service kMembershipOrder{"membership_order"};
inline constexpr Service kOpenApi{"open_api", true};
inline constexpr Service kPlayLog{"play_log", true};
inline constexpr Service kGateway{"gateway", true};
inline constexpr Service kGatewayPreRelease{"gateway_pre_release", true};
inline constexpr Service kOnlineConfig{"online_config"};
inline constexpr Service kUserTracking{"user_tracking"};
inline constexpr Service kContent{"content"};
inline constexpr Service kContentPreRelease{"content_pre_release"};
inline constexpr Service kCampaign{"campaign"};
inline constexpr Service kReferenceSite{"reference_site"};

// Client: web pages
inline constexpr Service kPassport{"passport", true};
inline constexpr Service kUserHome{"user_home"};
inline constexpr Service kSignUp{"sign_up"};
inline constexpr Service kMainSite{"main_site"};
inline constexpr Service kMembershipCentre{"membership_centre"};
inline constexpr Service kFeedback{"feedback"};
inline constexpr Service kDownloadPage{"download_page"};
inline constexpr Service kSearchPage{"search_page"};
inline constexpr Service kSubscribePage{"subscribe_page"};
inline constexpr Service kLiveStream{"live_stream"};
inline constexpr Service kHelpPage{"help_page"};

}  // namespace services

namespace service_keys {

// Daemon
inline constexpr ServiceKey kSisterItemInfoKey{"sister_item_info_key", "4e2a6c1f0d93b7a5"};
// The old playlist service's DES keys of 8 characters, by their type, and how it scrambles file
// ids.
inline constexpr ServiceKey kPlaylistKeys11[] = {{"playlist_key_11_first", "r4Tq8mLw"},
                                                 {"playlist_key_11_second", "Zc2vN7hd"}};
inline constexpr ServiceKey kPlaylistKeys13[] = {{"playlist_key_13_first", "b9XeK3su"},
                                                 {"playlist_key_13_second", "Gj6pW1yf"}};
inline constexpr ServiceKey kPlaylistKeys16[] = {{"playlist_key_16_first", "n5HaD0tk"},
                                                 {"playlist_key_16_second", "Vx7gR2qe"}};
inline constexpr ServiceKey kFileIdAlphabet{
    "file_id_alphabet", "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz+-.=_~"};
inline constexpr ServiceKey kFileIdMultiplier{"file_id_multiplier", "25173"};
inline constexpr ServiceKey kFileIdAddend{"file_id_addend", "13849"};
// Goes out in place of a client key when the signing library gives none.
inline constexpr ServiceKey kFallbackClientKey{
    "fallback_client_key",
    "94507DB94D5FBBA09C2B5F143633BEF4789B4E64CBF176BCDD651CDF26D11D90"
    "46E87F238FD59D9512CBC639D4DEB75D6B8FF4128A5FCF58F23133C26D86289F"};
// Without it, no text of a crash is sent.
inline constexpr ServiceKey kCrashAppKey{"crash_app_key"};
// For the analytics collector's URL, and already encoded for it.
inline constexpr ServiceKey kRestAppKey{"rest_app_key", "68072315"};
inline constexpr ServiceKey kRestSignature{"rest_signature"};
inline constexpr ServiceKey kRestDeviceToken{"rest_device_token", "Q%2Bm4tewz31PKBLS%2BhaX8RCTd"};
// 1024 characters and a number, as that collector has them. Unset, records have no dictionary.
inline constexpr ServiceKey kRestDictionary{"rest_dictionary"};
inline constexpr ServiceKey kRestDictionaryDistance{"rest_dictionary_distance"};

// Client
// The name of the host that sends media requests on to a content server; none when empty.
inline constexpr ServiceKey kCdnSchedulingHost{"cdn_scheduling_host"};
// Where a route is traced to while the server of the stream is not known.
inline constexpr ServiceKey kTraceRouteHost{"trace_route_host"};
// Names within the hosts that scale pictures on request, with commas between them.
inline constexpr ServiceKey kImageHosts{"image_hosts"};
// The built-in values below have the right form, but only a stand-in of the service accepts them.
// The open API's client id and secret are written in Base64.
inline constexpr ServiceKey kOpenApiClientId{"open_api_client_id", "NWQwYzdlOTFhM2I2NGYyOA=="};
inline constexpr ServiceKey kOpenApiClientSecret{"open_api_client_secret",
                                                 "YjI5ZTRjNzFmMGE4M2Q1Njk3YzFlMGI0ZDhmMjVhNjM="};
inline constexpr ServiceKey kPayInfoKeyId{"pay_info_key_id", "mv01"};
inline constexpr ServiceKey kPayInfoSigningKey{"pay_info_signing_key",
                                               "8c1f5a7e30d94b62a5e7c09d13f8b246"};
inline constexpr ServiceKey kPlayLogAppKey{"play_log_app_key", "Qm7Kd2Xw9Lp4Rt6z"};
inline constexpr ServiceKey kPlayLogSecret{"play_log_secret", "e47b09c3d1a85f26b3c87d40a9156ef2"};
// With its leading dot. When empty, a cookie goes back only to the host that it was made for.
inline constexpr ServiceKey kCookieDomain{"cookie_domain"};
// For the gateway and the analytics alike.
inline constexpr ServiceKey kApplicationKey{"application_key", "61830475"};
inline constexpr ServiceKey kAnalyticsSecret{"analytics_secret",
                                             "3f9a61c07be24d58a1c6e0947d2b85f3"};
inline constexpr ServiceKey kBarrageAppSecret{"barrage_app_secret",
                                              "Xk4Tn8Qb2Wm6Zr1Vc9Hs3Ld7Pf5Gj0Ya"};
inline constexpr ServiceKey kBarrageReportKey{"barrage_report_key",
                                              "7d20c5e9b1f8436a90e3d6c4a7b51f82"};
// The domains whose pages are the service's own, with commas between them; the passport's host when
// empty.
inline constexpr ServiceKey kServiceDomains{"service_domains"};
// The host whose pages authorise a payment; none when empty.
inline constexpr ServiceKey kPaymentAuthorisationHost{"payment_authorisation_host"};
// The application store that offers the client, and the client's number there.
inline constexpr ServiceKey kStoreHost{"store_host"};
inline constexpr ServiceKey kStoreNumber{"store_number"};
// Names the client to the passport in links that sign a browser in.
inline constexpr ServiceKey kPassportPartnerId{"passport_partner_id", "20190304QRT052614"};
// Shown in the Contact window, unless empty.
inline constexpr ServiceKey kContactPhone{"contact_phone"};
inline constexpr ServiceKey kContactEmail{"contact_email"};
// What the network doctor pings and looks up; nothing when empty.
inline constexpr ServiceKey kCdnEdgeHost{"cdn_edge_host"};
inline constexpr ServiceKey kCdnDiagnosisDomain{"cdn_diagnosis_domain"};
// How renderers with the remote-control service begin their manufacturer; none does when empty.
inline constexpr ServiceKey kRcsManufacturerPrefix{"rcs_manufacturer_prefix"};
// Where renderers are looked for; when empty, on the first usable interface and the standard port.
inline constexpr ServiceKey kUpnpInterface{"upnp_interface"};
inline constexpr ServiceKey kUpnpSsdpPort{"upnp_ssdp_port"};

}  // namespace service_keys
