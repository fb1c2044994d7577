#include "daemon/report/analytics/send_service.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <zlib.h>

#include "common/osal/product_folders.h"
#include "common/osal/whole_file.h"
#include "daemon/report/analytics/record_format.h"
#include "tests/support/http_server.h"
#include "tests/support/temp_folder.h"

namespace mxget {
namespace {

using testing::MatchesRegex;

size_t ShortAt(const std::string& bytes, size_t offset) {
  return static_cast<uint8_t>(bytes.at(offset)) << 8 | static_cast<uint8_t>(bytes.at(offset + 1));
}

// Empty unless the data asks for exactly this dictionary.
std::string Inflate(std::string packed, const std::string& dictionary) {
  std::string plain(65536, '\0');
  z_stream stream{};
  inflateInit(&stream);
  stream.next_in = reinterpret_cast<Bytef*>(packed.data());
  stream.avail_in = packed.size();
  stream.next_out = reinterpret_cast<Bytef*>(plain.data());
  stream.avail_out = plain.size();
  if (inflate(&stream, Z_FINISH) == Z_NEED_DICT) {
    inflateSetDictionary(&stream, reinterpret_cast<const Bytef*>(dictionary.data()), 1024);
    if (inflate(&stream, Z_FINISH) == Z_STREAM_END) plain.resize(stream.total_out);
  }
  inflateEnd(&stream);
  return plain.size() == 65536 ? "" : plain;
}

class Analytics : public testing::Test {
 protected:
  Analytics() {
    QBRestSendService::shareInstance().configBasicParamWithQBConfiguration(
        {.appkey = "12345678", .channel = "shop", .usernick = "", .appVersion = ""});
  }

  support::HttpServer mCollector;
  const support::TempHome mHome;
  const support::ScopedVariable mAddress{"MIRVO_SERVICE", mCollector.url("")};
};

TEST_F(Analytics, UploadsARecordThatTheCollectorCanUnpack) {
  std::string text, dictionary;
  for (int i = 0; i < 1024; ++i) text += static_cast<char>('A' + i * 7 % 26);
  for (int i = 0; i < 1024; ++i) dictionary += text[i / 2] ^ text[(i + 100) % 1024];
  ASSERT_TRUE(WriteWholeFile(
      FolderPath(ProductFolder::kConfig) / "services.json",
      R"({"keys":{"rest_signature":"5e","rest_dictionary_distance":"100","rest_dictionary":")" +
          text + "\"}}"));
  mCollector.serve("/rest/ur", {.body = R"({"success":"success"})"});
  ASSERT_TRUE(QBRestSendReq::sendLog(
      {.page = "mxget", .eventId = 61006, .arg1 = "abc", .arg3 = "1", .args = {{"1", "3"}}}));

  const support::HttpRequest request = mCollector.requests().at(0);
  EXPECT_EQ(request.target,
            "/rest/ur?ak=68072315&av=1.0&c=Bcuvwjfpz%55xnopty.7.6.4&v=1.0&s=5e&d=Q%2Bm4tewz31PKBLS"
            "%2BhaX8RCTd&sv=2.0.5_m3&p=iPhone%20OS&t=1408074775&u=&type=rest");
  const std::string head =
      "\r\n----iphone_BOUNDARY--\r\nContent-Disposition: form-data; name=\"resources\"; "
      "filename=\"resources\"\r\nContent-Type: application/octet-stream\r\n\r\n";
  const std::string tail = "\r\n----iphone_BOUNDARY----\r\n";
  ASSERT_THAT(request.body, testing::AllOf(testing::StartsWith(head), testing::EndsWith(tail)));
  const std::string record =
      request.body.substr(head.size(), request.body.size() - head.size() - tail.size());

  ASSERT_EQ(QBRestZlibUtils::crc("123456789"), 0xBB3D);
  EXPECT_EQ(ShortAt(record, 2), QBRestZlibUtils::crc(record.substr(4)));
  EXPECT_EQ(record.substr(0, 2) + record.substr(4, 4) + record.substr(12, 14), std::string(20, 0));
  EXPECT_EQ(ShortAt(record, 8), record.size() - 26);
  const std::string plain = Inflate(record.substr(26), dictionary);
  ASSERT_EQ(ShortAt(record, 10), plain.size());

  const std::string session = plain.substr(2, ShortAt(plain, 0));
  const std::string trace = plain.substr(session.size() + 4);
  EXPECT_EQ(ShortAt(plain, session.size() + 2), trace.size());
  EXPECT_THAT(session,
              MatchesRegex(R"(5\.0\.1\|\|([^|]+\|\|){10}shop\|\|12345678\|\|\|\|(-\|\|){4})"
                           R"(([^|]+\|\|){3}iOS\|\|Rest1\.0\.0\|\|[0-9]{13}\|\|[^|]+\|\|)"
                           R"((-\|\|){4})"));
  EXPECT_THAT(trace, MatchesRegex(R"([-0-9]{10} [:0-9]{8}\|\|[0-9]{13}\|\|mxget\|\|61006\|\|abc)"
                                  R"(\|\|-\|\|1\|\|1=3)"));
}

TEST_F(Analytics, SucceedsOnlyWhenTheCollectorSaysSo) {
  const std::pair<std::string, bool> cases[] = {{R"(cb({"success":"success"}))", true},
                                                {R"({ "success" : "success" })", true},
                                                {R"({"success":"fail"})", false},
                                                {"", false}};
  for (const auto& [answer, accepted] : cases) {
    mCollector.serve("/rest/ur", {.body = answer});
    EXPECT_EQ(QBRestSendReq::sendLog(analytics_event{}), accepted) << answer;
  }
  EXPECT_FALSE(QBRestSendReq::sendLog(analytics_event{.arg1 = std::string(32767, 'a')}));
  EXPECT_EQ(mCollector.requests().size(), std::size(cases));
}

}  // namespace
}  // namespace mxget
