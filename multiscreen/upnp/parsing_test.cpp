/*
 * Feeds literal texts to the XML parser, the tokenizer of message heads and the SSDP parser, and
 * compares what they accept, refuse and extract. Several cases depend on the process-wide
 * settings, which a test stores before it parses.
 */
#include <gtest/gtest.h>

#include "multiscreen/upnp/message_head.h"
#include "multiscreen/upnp/settings.h"
#include "multiscreen/upnp/ssdp.h"
#include "multiscreen/upnp/xml.h"

namespace upnp {
namespace {

class Parsing : public testing::Test {
  // Stored settings would otherwise leak into the next test, as they belong to the process and not
  // to the fixture.
  void TearDown() override { StoreSettings(std::nullopt); }
};

std::string repeated(const std::string& text, int times) {
  std::string result;
  while (times--) result += text;
  return result;
}

TEST_F(Parsing, ABareAmpersandIsTakenOnlyWhenTheSettingSaysSo) {
  const struct {
    const char* content;
    bool tolerant;
    std::optional<std::string> expected;
  } cases[] = {
      {"Tom & Jerry", false, std::nullopt},
      {"Tom & Jerry", true, "Tom & Jerry"},
      {"&AMP;&lt;&#65;&#x42;&nbsp;", true, "&<AB&nbsp;"},
      {"&#z;", true, std::nullopt},
      {"<![CDATA[a & <b]]>", true, "a & <b"},
  };
  // Tolerance has limits: the unknown entity &nbsp; stays as text, while the broken character
  // reference &#z; is refused even then. Inside CDATA an ampersand needs no escape.
  for (const auto& c : cases) {
    StoreSettings(DlnaSettings{.support_xml_error = c.tolerant});
    // The wrapper holds a '>' in an attribute value and a tag in a comment, neither of which may
    // be taken for markup.
    const auto document =
        XmlNode::parse(std::string("<a b='>'><!-- <c> -->\n<n>") + c.content + "</n><e/></a>");
    EXPECT_EQ(document ? document->findFirst("n")->text() : std::nullopt, c.expected) << c.content;
  }
}

TEST_F(Parsing, DeclarationsAndCommentsArePassedOver) {
  // The comment inside the element holds a tag of the same name and a lone apostrophe; the text
  // must still be just "name".
  const auto document = XmlNode::parse(
      "\xEF\xBB\xBF<?xml version='1.0'?>\r\n<!DOCTYPE r SYSTEM \"r.dtd\">\n"
      "<r><n><!-- <n>it's not this</n> -->name</n></r>\r\n<!-- end -->\n");
  EXPECT_EQ(document.value().findFirst("n").value().text(), "name");
}

TEST_F(Parsing, HostileXmlIsRefused) {
  std::string attributes;
  // The names differ, a0 to a19999, so the refusal can't come from a duplicate attribute.
  for (int i = 0; i < 20'000; ++i) attributes += " a" + std::to_string(i) + "=''";
  // The long text is, with its tags, seven characters over kLargestDocument. In the case with the
  // apostrophes, a scan that pairs quotes across the DOCTYPE and the closing comment would
  // overlook the 1000 nested elements between them.
  const std::string texts[] = {
      repeated("<a>", 1000) + repeated("</a>", 1000),
      "<r>" + repeated("<a/>", 50'000) + "</r>",
      "<r>" + repeated("<![CDATA[x]]>", 15'000) + "</r>",
      "<r" + attributes + "/>",
      "<r>" + std::string(kLargestDocument, 'x') + "</r>",
      R"(<!DOCTYPE r [<!ENTITY e SYSTEM "file:///etc/passwd">]><r>&e;</r>)",
      "<!DOCTYPE ' >" + repeated("<a>", 1000) + repeated("</a>", 1000) + "<!-- '> -->",
      // The library leaks what follows the root element, which the address sanitizer shows.
      "<r/>text",
      "<r/><![CDATA[text]]>",
      "<r/><r/>",
      "<r</r>>text</r>",
      "<r><a></r></a>",
      "<r a='",
      "<r>",
      "<>",
      "",
  };
  for (const std::string& text : texts) EXPECT_FALSE(XmlNode::parse(text)) << text.substr(0, 40);
}

TEST_F(Parsing, BytesAbove126PassOnlyWithTheSettingOrInQuotes) {
  // With the setting on, parentheses and '@' belong to the word and '/' ends it; with it off, '('
  // ends it already.
  EXPECT_EQ(FirstToken("电视(1)@x/2", true), "电视(1)@x");
  EXPECT_EQ(FirstToken("电视", false), std::nullopt);
  EXPECT_EQ(FirstToken("tv(1)", false), "tv");

  const std::string head = "HTTP/1.1 200 OK\r\nServer:  电视 \r\n\r\n";
  // Nothing is stored yet, so the defaults apply and the unquoted name is refused.
  EXPECT_FALSE(MessageHead::parse(head));
  EXPECT_TRUE(MessageHead::parse("HTTP/1.1 200 OK\r\nServer: \"电视\"\r\n\r\n"));
  StoreSettings(DlnaSettings{.is_support_chinese = true});
  EXPECT_EQ(MessageHead::parse(head).value().header("server"), "电视");
}

TEST_F(Parsing, TheServiceNameGivesTheDeviceAndItsType) {
  const struct {
    std::string suffix, type;
  } cases[] = {
      {"", ""},
      {"::upnp:rootdevice", ""},
      {"::urn:schemas-upnp-org:service:AVTransport:1", ""},
      {"::urn:schemas-upnp-org:device:MediaRenderer:1",
       "urn:schemas-upnp-org:device:MediaRenderer:1"},
  };
  // The identifier is the part before "::"; just a device URN after it fills the type. The header
  // names in mixed case and the missing space after "nts:" must not matter.
  for (const auto& c : cases) {
    const auto message = ParseSsdpMessage("NOTIFY * HTTP/1.1\r\nnts:ssdp:byebye\r\nUsn: uuid:tv" +
                                          c.suffix + "\r\n\r\n");
    ASSERT_TRUE(message);
    EXPECT_EQ(message->event.deviceId, "uuid:tv");
    EXPECT_EQ(message->event.deviceType, c.type);
  }
  // A search request is no announcement, and an alive notice with nothing but NTS and USN is not
  // enough.
  EXPECT_FALSE(ParseSsdpMessage(SearchMessage("ssdp:all", 5)));
  EXPECT_FALSE(ParseSsdpMessage("NOTIFY * HTTP/1.1\r\nNTS: ssdp:alive\r\nUSN: uuid:tv\r\n\r\n"));
}

}  // namespace
}  // namespace upnp
