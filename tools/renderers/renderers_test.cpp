/*
 * Plays a film on a scripted renderer over the loopback interface, and checks which arguments are
 * refused. The play helper gathers the printed lines and also moves the renderer's state on, so
 * the outcome doesn't hang on timing.
 */
#include "tools/renderers/renderers.h"

#include <gmock/gmock.h>

#include "tests/renderer/scripted_renderer.h"

namespace renderers {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::StartsWith;

class Renderers : public testing::Test {
 protected:
  std::optional<std::string> play(const std::string& udn, std::chrono::seconds searchTime) {
    return run({{"lo", mNetwork.ssdpPort()}, searchTime, "http://host/film", udn},
               [this](const std::string& line) {
                 mLines.push_back(line);
                 // The film ends only after PLAYING was reported. Without this, follow would poll
                 // for ever.
                 if (line == "state PLAYING") mTelevision.set("TransportState", "STOPPED");
               });
  }

  // Comes before the renderer, which takes its port from it when constructed.
  const support::PrivateNetwork mNetwork;
  support::ScriptedRenderer mTelevision{mNetwork.ssdpPort()};
  std::vector<std::string> mLines;
};

TEST_F(Renderers, AFilmIsFollowedToItsEnd) {
  EXPECT_EQ(play(mTelevision.udn(), 30s), std::nullopt);
  EXPECT_THAT(mLines, ElementsAre(StartsWith("{\"UDN\":\"" + mTelevision.udn()), "state PLAYING",
                                  "state STOPPED"));
}

TEST_F(Renderers, AMissingOrRefusingRendererIsAFailure) {
  // This UDN never appears, so a longer search would only cost time.
  EXPECT_EQ(play("uuid:absent", 0s), "renderer not found: uuid:absent");
  mTelevision.script("SetAVTransportURI", support::soapFault(714));
  EXPECT_EQ(play(mTelevision.udn(), 30s), "SetAVTransportURI failed with 714");
}

TEST(RenderersOptions, SenselessArgumentsAreRefused) {
  // In turn: no renderer, no address, no value, no number, an unknown name.
  const std::vector<std::string> cases[] = {
      {"--play", "a"}, {"--on", "b"}, {"--seconds"}, {"--seconds", "x"}, {"--what", "1"}};
  for (const auto& arguments : cases) EXPECT_FALSE(parseOptions(arguments)) << arguments[0];
  EXPECT_EQ(parseOptions({"--seconds", "2", "--play", "a", "--on", "b"}).value().searchTime, 2s);
}

}  // namespace
}  // namespace renderers
