#pragma once

#include <gtest/gtest.h>
#include <json/json.h>

#include <optional>
#include <string>

#include <boost/asio/ip/tcp.hpp>

#include "common/osal/hex_text.h"
#include "common/osal/service_settings.h"
#include "common/xo/util/encodings.h"
#include "service/interface.h"
#include "service/local_service.h"
#include "service/texts.h"
#include "tests/support/temp_folder.h"
#include "tests/support/wait_until.h"

namespace service {

struct Reply {
  int status = 0;  // 0: the connection was closed without an answer
  std::string head;
  std::string body;

  // The rest of the header line that begins so.
  std::string behind(const std::string& start) const {
    const size_t line = head.find("\r\n" + start);
    if (line == head.npos) return "";
    const size_t value = line + 2 + start.size();
    return head.substr(value, head.find_first_of("\r;", value) - value);
  }
  std::string header(const std::string& name) const { return behind(name + ": "); }
  Json::Value json() const { return jsonObject(body); }
};

// A service on the folder "films", and the requests of a client, over real connections.
class ServiceTest : public testing::Test {
 protected:
  ServiceTest() {
    std::filesystem::create_directory(mFilms);
    restart();
  }

  // Waits for the film: on a busy machine the service answers before it has looked at its folder.
  std::string idOf(const std::string& name) {
    std::string id;
    EXPECT_TRUE(support::waitUntil([&] {
      const auto catalogue = mService->films().catalogue();
      for (const Hit& hit : catalogue->search(name)) id = hit.title.id;
      return !id.empty();
    })) << name;
    return id;
  }

  void restart(ServiceOptions options = {.segmentSeconds = 1}) {
    options.films = mFilms;
    options.data = mHome / "viewers";
    mService.emplace(options);
  }

  // Takes a path, or an address of the service. With a body it is a POST.
  Reply get(std::string target, const std::string& headers = "", const std::string& body = "") {
    const std::string base = mService->baseAddress();
    if (target.starts_with(base)) target.erase(0, base.size());
    boost::asio::ip::tcp::iostream stream("127.0.0.1", base.substr(base.rfind(':') + 1));
    stream << (body.empty() ? "GET " : "POST ") << target << " HTTP/1.1\r\nConnection: close\r\n"
           << "Content-Length: " << body.size() << "\r\n"
           << headers << "\r\n"
           << body << std::flush;
    std::string text(std::istreambuf_iterator<char>(stream), {});
    while (text.starts_with("HTTP/1.1 1")) text.erase(0, text.find("\r\n\r\n") + 4);
    const size_t end = text.find("\r\n\r\n");
    if (end == text.npos) return {};
    return {std::stoi(text.substr(9)), text.substr(0, end), text.substr(end + 4)};
  }

  Json::Value playInfo(const std::string& query, const std::string& headers = "") {
    return get("/ups/get.json?" + query, headers).json()["data"];
  }

  static std::string encoded(const std::string& text) {
    std::string result = PercentEncoded(text, "-._~ ");
    std::ranges::replace(result, ' ', '+');
    return result;
  }

  static std::string queryOf(const Parameters& parameters) {
    std::string query;
    for (const auto& [name, value] : parameters) query += "&" + name + "=" + encoded(value);
    return query;
  }

  static std::string signature(const Parameters& parameters, const std::string& secret) {
    std::string text;
    for (const auto& [name, value] : parameters) text += name + value;
    return md5Text(encoded(text) + secret);
  }

  Json::Value openApi(const std::string& action, const Parameters& business,
                      Parameters system = {}) {
    system["action"] = "mirvo." + action;
    Parameters all = business;
    all.insert(system.begin(), system.end());
    Json::Value block;
    for (const auto& [name, value] : system) block[name] = value;
    block["sign"] =
        signature(all, xo::utils::base64_decode(ValueOf(service_keys::kOpenApiClientSecret)));
    const Reply reply =
        get("/router/rest.json?opensysparams=" + encoded(jsonText(block)) + queryOf(business));
    EXPECT_EQ(reply.status, 200) << action;
    return reply.json();
  }

  Json::Value playLog(const std::string& name, Parameters parameters) {
    parameters["sign"] = signature(parameters, ValueOf(service_keys::kPlayLogSecret));
    return get("/playlog/open/" + name + ".json?" + queryOf(parameters)).json();
  }

  Json::Value comments(const std::string& api, const std::string& json,
                       const std::string& sid = "") {
    Json::Value data;
    data["msg"] = xo::utils::base64encode(json, false);
    data["sign"] = md5Text(data["msg"].asString() + ValueOf(service_keys::kBarrageAppSecret));
    const Reply reply = get("/gw/mopen.mirvo.danmu." + api + "/1.0/", "x-sid: " + sid + "\r\n",
                            "data=" + encoded(jsonText(data)));
    return jsonObject(reply.json()["data"]["result"].asString());
  }

  const support::TempHome mHome;
  const std::filesystem::path mFilms = mHome / "films";
  std::optional<LocalService> mService;
};

}  // namespace service
