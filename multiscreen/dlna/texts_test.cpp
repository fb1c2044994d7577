/*
 * Checks the conversions between XML, JSON and plain values without a network: descriptions to
 * device texts, times to seconds, mute answers to numbers and settings texts to settings. Where
 * results come through a process-wide callback or store, the helper or test clears it so that
 * nothing is carried over.
 */
#include <gtest/gtest.h>

#include "multiscreen/dlna/answers.h"
#include "multiscreen/dlna/control_point.h"
#include "multiscreen/dlna/device_text.h"
#include "multiscreen/dlna/text.h"
#include "multiscreen/upnp/settings.h"

namespace dlna {
namespace {

// Has no friendly name, so each test decides whether the renderer is named.
const std::string kIdentity =
    std::string("<UDN>uuid:1</UDN><deviceType>") + kMediaRenderer + "</deviceType>";

std::string deviceText(const std::string& elements, const std::string& url) {
  // Static because a lambda without captures can still reach it, and because the callback stays
  // registered after the return. Clearing it makes an empty result mean that no text was made.
  static std::string text;
  text.clear();
  SetDeviceEventCallback([](int32_t, const std::string& made, const int32_t*) { text = made; });
  MakeDeviceText(upnp::XmlNode::parse("<root>" + elements + "</root>").value(), url, 0, 0);
  return text;
}

TEST(DeviceText, TellsADescriptionInOneLine) {
  const std::string services =
      std::string("<serviceList><service><serviceType>") + kRenderingControl +
      "</serviceType><serviceId>id</serviceId><controlURL>control</controlURL>"
      "<eventSubURL>http://other:1/event</eventSubURL></service></serviceList>";
  // The relative "control" is resolved against the location, giving "/a/control" on its host,
  // while the absolute event address keeps its own host. The quote and backslash are escaped, and
  // the name gets a space at its end.
  EXPECT_EQ(
      deviceText(kIdentity + R"(<friendlyName>"电视\</friendlyName><modelNumber>7</modelNumber>)" +
                     services,
                 "http://10.0.0.2:49152/a/d.xml"),
      R"({"UDN":"uuid:1","deviceType":"urn:schemas-upnp-org:device:MediaRenderer:1",)"
      R"("friendlyName":"\"电视\\ ","manufacturer":"",)"
      R"("location":"http://10.0.0.2:49152/a/d.xml","rcsPort":"13510","ip":"10.0.0.2",)"
      R"("dlnaPort":"49152","modelName":"unknown","modelVersion":"7","serviceList":[{)"
      R"("serviceType":"urn:schemas-upnp-org:service:RenderingControl:1","serviceId":"id",)"
      R"("eventSubURL":"http://other:1/event",)"
      R"("controlURL":"http://10.0.0.2:49152/a/control","SCPDURL":""}]})");
}

TEST(DeviceText, IsMadeOnlyOfANamedRenderer) {
  EXPECT_EQ(deviceText(kIdentity, "http://a:1/"), "");
  // The first device type decides: the renderer type and the name that follow don't help.
  EXPECT_EQ(deviceText("<deviceType>MediaServer:1</deviceType><friendlyName/>" + kIdentity,
                       "http://a:1/"),
            "");
}

TEST(DeviceText, HasAnAddressOnlyWithAPort) {
  const struct {
    // Without a port the host is dropped too. A port with no slash after it leaves the host but
    // reads as "0".
    const char *url, *ip, *port;
  } cases[] = {{"http://10.0.0.2/d.xml", "0", "0"},
               {"http://10.0.0.2:8080", "10.0.0.2", "0"},
               {"http://:80/", "0", "80"},
               {"https://10.0.0.2:443/", "0", "0"}};
  for (const auto& c : cases) {
    const DmrDevice renderer =
        ParseDeviceText(deviceText(kIdentity + "<friendlyName/>", c.url)).value();
    EXPECT_EQ(renderer.ip, c.ip);
    EXPECT_EQ(renderer.port, c.port);
    EXPECT_EQ(renderer.friendlyName, " ");
  }
}

TEST(TimeText, CountsFromTheHours) {
  // "01:02:03.500" is 3600 + 120 + 3, its fraction ignored. A fourth piece is ignored, an empty
  // one counts 0, and a result too large stops at INT32_MAX.
  const std::pair<const char*, int32_t> cases[] = {{"", -1},
                                                   {"NOT_IMPLEMENTED", -1},
                                                   {"01:02:03.500", 3723},
                                                   {"5:30", 19800},
                                                   {"1:00:00:99", 3600},
                                                   {"1::5", 3605},
                                                   {"99999999999:0:0", INT32_MAX}};
  for (const auto& [text, seconds] : cases) EXPECT_EQ(TimeTextToSeconds(text), seconds) << text;
}

TEST(Answers, MuteIsReadInEverySpelling) {
  const std::pair<std::string, int32_t> cases[] = {{"1", 1}, {"true", 1},  {"True", 1}, {"yes", 1},
                                                   {"0", 0}, {"false", 0}, {"", 0}};
  for (const auto& [text, value] : cases) {
    DmrVolumeInfo info;
    ParseMute({0, "<r><CurrentMute>" + text + "</CurrentMute></r>"}, info);
    EXPECT_EQ(info.value, value) << text;
    EXPECT_EQ(info.channel, "Master");
  }
  // An empty channel marks an answer that couldn't be read, since a readable one gets "Master"
  // even when it names none.
  DmrVolumeInfo unread;
  ParseMute({0, "not XML"}, unread);
  EXPECT_EQ(unread.channel, "");
}

TEST(SettingsText, ChangesOnlyWhatItGivesAcceptably) {
  DlnaControlPoint& point = *DlnaControlPoint::GetInstance();
  point.SetVantorStrData(nullptr);
  EXPECT_EQ(upnp::SettingsInForce().connect_retry_count, 2);
  point.SetVantorStrData("not JSON");
  EXPECT_EQ(upnp::SettingsInForce().connect_retry_count, 0);

  point.SetVantorData(4, 7);
  // The key is matched in either case, but the value isn't: "TRUE" doesn't switch is_clean_queue
  // on. " 2x" is read as 2.
  point.SetVantorStrData(
      R"({"IS_CHECK_DES":"true","discover_type":" 2x","is_clean_queue":"TRUE"})");
  // The "false", the -1 for discover_type, the 1000 and the bare true leave the settings as they
  // were; only the -5 is taken.
  point.SetVantorStrData(R"({"is_check_des":"false","discover_type":"-1","proj_timeout":"1000",)"
                         R"("upnp_connect_timeout":"-5","support_xml_error":true})");
  const upnp::DlnaSettings settings = upnp::SettingsInForce();
  EXPECT_EQ(settings.connect_retry_count, 4);
  EXPECT_EQ(settings.proj_timeout, 7);
  EXPECT_EQ(settings.upnp_connect_timeout, -5);
  EXPECT_EQ(settings.discover_type, 2);
  EXPECT_TRUE(settings.is_check_des);
  EXPECT_FALSE(settings.is_clean_queue || settings.support_xml_error);
  // The settings belong to the process, so they are put back for later tests.
  upnp::StoreSettings(std::nullopt);
}

}  // namespace
}  // namespace dlna
