#include "service/local_service.h"

#include <gtest/gtest.h>
#include <json/json.h>

#include <sstream>
#include <utility>

#include <boost/asio/ip/tcp.hpp>

#include "common/osal/whole_file.h"
#include "tests/support/media_file.h"
#include "tests/support/temp_folder.h"

namespace service {
namespace {

struct Reply {
  int status = 0;
  std::string head;
  std::string body;

  std::string header(const std::string& name) const {
    const size_t line = head.find("\r\n" + name + ": ");
    if (line == head.npos) return "";
    const size_t value = line + name.size() + 4;
    return head.substr(value, head.find('\r', value) - value);
  }
  Json::Value json() const {
    Json::Value value;
    std::istringstream(body) >> value;
    return value;
  }
};

class Service : public testing::Test {
 protected:
  Service() {
    std::filesystem::create_directory(mFolder / "films");
    copy_file(support::mediaFile(), mFolder / "films/a film.mp4");
    copy_file(support::mediaFile(), mFolder / "private.mp4");
    EXPECT_TRUE(WriteWholeFile(mFolder / "films/broken.mp4", "no film"));
  }

  // Takes a path, or an address of the service.
  Reply get(std::string target, const std::string& headers = "") {
    const std::string base = mService.baseAddress();
    if (target.starts_with(base)) target.erase(0, base.size());
    boost::asio::ip::tcp::iostream stream("127.0.0.1", base.substr(base.rfind(':') + 1));
    stream << "GET " << target << " HTTP/1.1\r\nConnection: close\r\n" << headers << "\r\n";
    stream.flush();
    const std::string text(std::istreambuf_iterator<char>(stream), {});
    const size_t end = text.find("\r\n\r\n");
    return {std::stoi(text.substr(9)), text.substr(0, end), text.substr(end + 4)};
  }

  std::string segmentBytes(size_t number) {
    return *ReadWholeFile(mService.films().find("a film")->segments.at(number).file);
  }

  support::TempFolder mFolder;
  LocalService mService{{.films = mFolder / "films", .segmentSeconds = 1}};
};

TEST_F(Service, PlayInformationLeadsToEverySegment) {
  const Json::Value data = get("/ups/get.json?ckey=1&vid=a%20film&ccode=1").json()["data"];
  EXPECT_EQ(data["video"]["title"], "a film");
  EXPECT_NEAR(data["video"]["seconds"].asDouble(), 3, 0.1);

  const Json::Value& segments = data["stream"][0]["segs"];
  ASSERT_EQ(segments.size(), 3u);
  EXPECT_NE(segments[0]["fileid"], segments[1]["fileid"]);
  for (unsigned i = 0; i < segments.size(); ++i) {
    const Reply address = get(segments[i]["cdn_url"].asString());
    ASSERT_EQ(address.status, 302);
    const std::string bytes = get(address.header("Location")).body;
    EXPECT_TRUE(bytes == segmentBytes(i));
    EXPECT_EQ(segments[i]["size"].asUInt64(), bytes.size());
    EXPECT_NEAR(segments[i]["total_milliseconds_video"].asInt(), 1000, 100);
  }
}

TEST_F(Service, TheSistersListLeadsToRangesOfASegment) {
  const Json::Value item = get("/v3/gw?method=item.info.get&itemCodes=a%20film").json();
  EXPECT_EQ(item["multiResult"]["results"][0]["title"], "a film");

  const Json::Value segment = get("/item/segments.json?iid=a%20film").json()["3"][2];
  EXPECT_EQ(segment["no"], 2);
  const std::string xml = get("/f?id=" + segment["k"].asString() + "&sid=91001&hd=3").body;
  ASSERT_TRUE(xml.starts_with("<f>") && xml.ends_with("</f>")) << xml;

  const Reply part = get(xml.substr(3, xml.size() - 7) + "&9201", "Range: bytes=100-199\r\n");
  EXPECT_EQ(part.status, 206);
  EXPECT_EQ(part.header("Content-Range"), "bytes 100-199/" + segment["size"].asString());
  EXPECT_EQ(part.body, segmentBytes(2).substr(100, 100));
}

TEST_F(Service, ServesNothingButTheFilmsOfItsFolder) {
  for (const std::string name : {"missing", "broken", "..%2Fprivate", "../private", ""}) {
    const Json::Value data = get("/ups/get.json?vid=" + name).json()["data"];
    EXPECT_LT(data["error"]["code"].asInt(), 0) << name;
    EXPECT_FALSE(data.isMember("stream")) << name;
    EXPECT_EQ(get("/item/segments.json?iid=" + name).status, 404) << name;
    EXPECT_EQ(get("/media/" + name + "/0.mp4").status, 404) << name;
  }
  for (const char* path : {"/media/a%20film/3.mp4", "/segment/a%20film/-1", "/f?id=a", "/"}) {
    EXPECT_EQ(get(path).status, 404) << path;
  }
}

TEST_F(Service, AFilmThatHasChangedIsCutAgainUnderAnotherId) {
  const auto before = mService.films().find("a film");
  EXPECT_EQ(mService.films().find("a film"), before);

  const auto file = mFolder / "films/a film.mp4";
  const auto written = last_write_time(file);
  copy_file(support::mediaFile({.seconds = 2}), file,
            std::filesystem::copy_options::overwrite_existing);
  last_write_time(file, written + std::chrono::seconds(1));
  const auto after = mService.films().find("a film");
  EXPECT_EQ(after->segments.size(), 2u);
  EXPECT_NE(after->id, before->id);
}

}  // namespace
}  // namespace service
