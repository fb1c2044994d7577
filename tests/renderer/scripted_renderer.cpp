/*
 * Plays a media renderer that answers UPnP searches, SOAP actions and event subscriptions on the
 * loopback interface. One background thread polls the multicast socket and pushes state changes to
 * the subscriber, while the HTTP server calls perform() for actions and subscribe() for
 * subscriptions. These meet in mVariables: an action or set() changes a value there, and later
 * answers and events are built from it. mLock guards the variables, the scripted replies, the logs
 * and the subscriber, because the thread, the handlers and the test reach them at the same time.
 */
#include "tests/renderer/scripted_renderer.h"

#include <unistd.h>

#include <atomic>
#include <stdexcept>
#include <utility>

#include "multiscreen/upnp/http_client.h"
#include "multiscreen/upnp/settings.h"
#include "multiscreen/upnp/upnp.h"

namespace support {
namespace {

using namespace std::chrono_literals;
using Pairs = std::vector<std::pair<std::string, std::string>>;

constexpr char kLoopback[] = "127.0.0.1";
constexpr char kDeviceType[] = "urn:schemas-upnp-org:device:MediaRenderer:1";
constexpr const char* kServices[] = {"AVTransport", "RenderingControl", "ConnectionManager"};

// Actions that move the transport state. Others, such as Seek, leave it as it was.
const std::map<std::string, std::string> kStateAfter = {
    {"Play", "PLAYING"}, {"Pause", "PAUSED_PLAYBACK"}, {"Stop", "STOPPED"}};
// Arguments that are remembered; others, such as InstanceID, are just logged. As Target lands in
// RelTime, a GetPositionInfo after a Seek tells the sought position.
const std::map<std::string, std::string> kVariableOfArgument = {{"CurrentURI", "URI"},
                                                                {"Target", "RelTime"},
                                                                {"DesiredVolume", "Volume"},
                                                                {"DesiredMute", "Mute"}};
// The elements of each answer, and the variables they show.
const std::map<std::string, Pairs> kAnswers = {
    {"GetTransportInfo",
     {{"CurrentTransportState", "TransportState"},
      {"CurrentTransportStatus", "Status"},
      {"CurrentSpeed", "Speed"}}},
    {"GetPositionInfo",
     {{"TrackDuration", "TrackDuration"},
      {"TrackURI", "URI"},
      {"RelTime", "RelTime"},
      {"AbsTime", "RelTime"}}},
    {"GetMediaInfo", {{"MediaDuration", "TrackDuration"}, {"CurrentURI", "URI"}}},
    {"GetVolume", {{"CurrentVolume", "Volume"}}},
    {"GetMute", {{"CurrentMute", "Mute"}}},
};

std::string element(const std::string& tag, const std::string& content) {
  return "<" + tag + ">" + content + "</" + tag + ">";
}

// Replaces the two characters that would break element text, so "a&b" becomes "a&amp;b". Quotes
// stay, so the result does not suit attributes.
std::string escaped(const std::string& text) {
  std::string result;
  for (const char c : text) result += c == '&' ? "&amp;" : c == '<' ? "&lt;" : std::string(1, c);
  return result;
}

// Declares the answer's prefix on the envelope, as some televisions do.
std::string envelope(const std::string& content) {
  return R"(<s:Envelope xmlns:s="http://schemas.xmlsoap.org/soap/envelope/" xmlns:u="urn:any">)" +
         element("s:Body", content) + "</s:Envelope>";
}

// The control and event paths must match those the constructor serves. The name and manufacturer
// go in unescaped, so they must already be valid XML text.
std::string description(const std::string& udn, const std::string& name,
                        const std::string& manufacturer) {
  std::string services;
  // A string rather than a pointer, so that + can join it to the literals.
  for (const std::string service : kServices) {
    services += element("service",
                        element("serviceType", "urn:schemas-upnp-org:service:" + service + ":1") +
                            element("serviceId", "urn:upnp-org:serviceId:" + service) +
                            element("SCPDURL", service + ".xml") +
                            element("controlURL", "/" + service + "/control") +
                            element("eventSubURL", "/" + service + "/event"));
  }
  return element(
      "root", element("device", element("deviceType", kDeviceType) + element("friendlyName", name) +
                                    element("manufacturer", manufacturer) + element("UDN", udn) +
                                    element("serviceList", services)));
}

// Runs at both ends of a PrivateNetwork, so that settings left by an earlier test do not reach it
// and its own do not outlast it.
void restoreSettings() {
  upnp::StoreSettings(std::nullopt);
  upnp::UpnpSetNoblockingConnect(10, 0);
}

}  // namespace

PrivateNetwork::PrivateNetwork() {
  restoreSettings();
  // The port belongs to mReservation, a socket held for the whole life of this object, so the
  // number stays taken.
  upnp::UpnpSetNetwork({"lo", ssdpPort()});
}

PrivateNetwork::~PrivateNetwork() { restoreSettings(); }

std::string unusedLoopbackAddress() {
  static std::atomic<int> count = 0;
  const int process = getpid();
  return "127." + std::to_string(process / 256 % 254 + 1) + "." + std::to_string(process % 256) +
         "." + std::to_string(count++ % 254 + 1);
}

// The elements go in as they are, so the caller escapes their contents first.
HttpReply soapAnswer(const std::string& action, const std::string& elements) {
  return {.body = envelope(element("u:" + action + "Response", elements))};
}

// The UPnP code travels inside the fault's detail, while the HTTP status is 500 whatever the code.
HttpReply soapFault(int code) {
  const std::string error = element("UPnPError", element("errorCode", std::to_string(code)));
  return {.body = envelope(element("s:Fault", element("detail", error))), .status = 500};
}

ScriptedRenderer::ScriptedRenderer(uint16_t ssdpPort, const std::string& name,
                                   const std::string& manufacturer)
    : mSsdpPort(ssdpPort),
      mGroup(upnp::Socket::ssdpListener(ssdpPort)),
      mVariables{{"TransportState", "STOPPED"},
                 {"Status", "OK"},
                 {"Speed", "1"},
                 {"TrackDuration", "0:10:00"},
                 {"RelTime", "0:00:00"},
                 {"Volume", "20"},
                 {"Mute", "0"}} {
  // Both directions need multicast: mGroup hears the searches, and mSender sends the
  // announcements.
  if (!mGroup.joinSsdpGroup(kLoopback) || !mSender.multicastFrom(kLoopback)) {
    throw std::runtime_error("no multicast on the loopback interface");
  }
  mServer.serve("/description.xml", HttpReply{.body = description(mUdn, name, manufacturer)});
  mServer.serve("/AVTransport/event", std::bind_front(&ScriptedRenderer::subscribe, this));
  // One handler serves the three services, since perform() goes by the name of the action and not
  // by the path.
  for (const std::string service : kServices) {
    mServer.serve("/" + service + "/control", std::bind_front(&ScriptedRenderer::perform, this));
  }
  // Started last, when the sockets, variables and paths are ready. mThread is also the last
  // member, so it is stopped and joined before anything it uses is destroyed.
  mThread = std::jthread([this](const std::stop_token& stop) {
    while (!stop.stop_requested()) {
      // The short wait bounds how long a stop request or a changed state goes unnoticed while no
      // search arrives.
      if (mGroup.waitReadable(20ms)) answerSearch();
      sendEvent();
    }
  });
}

// Ends with the blank line that closes the message head, so it must come last in a message.
std::string ScriptedRenderer::identity(const std::string& target) const {
  return "USN: " + mUdn + "::" + target + "\r\nLOCATION: " + location() +
         "\r\nCACHE-CONTROL: max-age=1800\r\n\r\n";
}

void ScriptedRenderer::notify(const std::string& kind) const {
  mSender.sendTo("NOTIFY * HTTP/1.1\r\nNTS: " + kind + "\r\nNT: " + kDeviceType + "\r\n" +
                     identity(kDeviceType),
                 upnp::Endpoint(upnp::kSsdpGroup, mSsdpPort));
}

void ScriptedRenderer::announce() const { notify("ssdp:alive"); }

void ScriptedRenderer::sayByebye() const { notify("ssdp:byebye"); }

void ScriptedRenderer::answerSearch() {
  sockaddr_in asker{};
  const auto head = upnp::MessageHead::parse(mGroup.receive(&asker).value_or(""));
  // Other traffic on the group, and a receive that failed, end here without an answer or a log
  // entry.
  if (!head || head->startLine != "M-SEARCH * HTTP/1.1") return;
  const std::string target = head->header("st");
  mSender.sendTo("HTTP/1.1 200 OK\r\nST: " + target + "\r\n" + identity(target), asker);
  // Logged after the reply, so a target seen in searches() has already been answered.
  const std::lock_guard lock(mLock);
  mSearches.push_back(target);
}

HttpReply ScriptedRenderer::perform(const HttpRequest& request) {
  // The action is the first child of the body. A request without one makes value() or at() throw.
  const upnp::XmlNode action =
      upnp::XmlNode::parse(request.body).value().findFirst("s:Body").value().childElements().at(0);
  const std::string name = action.localName();
  // The header has to end like :1#Play" with its closing quote. A mismatch is refused before the
  // action is logged, so actions() does not show it.
  if (!request.headers.at("soapaction").ends_with(":1#" + name + "\"")) return soapFault(401);

  const std::lock_guard lock(mLock);
  std::string& line = mActions.emplace_back(name);
  // Changes gather in a copy and are kept only if the action is not scripted. SetVolume with
  // DesiredVolume=35 makes the next GetVolume answer 35; when SetVolume is scripted, it is still
  // logged but the volume stays 20.
  Variables changed = mVariables;
  for (const upnp::XmlNode& argument : action.childElements()) {
    const std::string value = argument.text().value_or("");
    line += " " + argument.localName() + "=" + value;
    const auto variable = kVariableOfArgument.find(argument.localName());
    if (variable != kVariableOfArgument.end()) changed[variable->second] = value;
  }
  if (mScript.contains(name)) return mScript.at(name);

  mVariables = changed;
  // No event is sent from here. The thread notices the new state on its next pass.
  if (kStateAfter.contains(name)) mVariables["TransportState"] = kStateAfter.at(name);
  std::string elements;
  // An action without an entry gets an empty list, and so a response without elements. A variable
  // that was never set, such as URI before any CurrentURI, reads as empty.
  for (const auto& [tag, variable] : kAnswers.contains(name) ? kAnswers.at(name) : Pairs()) {
    elements += element(tag, escaped(mVariables[variable]));
  }
  return soapAnswer(name, elements);
}

HttpReply ScriptedRenderer::subscribe(const HttpRequest& request) {
  const std::lock_guard lock(mLock);
  mActions.push_back(request.method);
  if (request.method == "UNSUBSCRIBE") mSubscriber.clear();
  // A renewal carries no callback and keeps the present subscriber; a new callback replaces it.
  // The address stands in angle brackets, which are cut off: "<abc>" has 5 characters, and
  // substr(1, 3) leaves "abc".
  if (const auto callback = request.headers.find("callback"); callback != request.headers.end()) {
    mSubscriber = callback->second.substr(1, callback->second.size() - 2);
  }
  const auto timeout = request.headers.find("timeout");
  // Without a timeout, as when unsubscribing, the reply is empty. Otherwise the requested time is
  // granted as it is.
  if (timeout == request.headers.end()) return {};
  return {.headers = {"SID: " + mUdn + "-events", "TIMEOUT: " + timeout->second}};
}

void ScriptedRenderer::sendEvent() {
  std::unique_lock lock(mLock);
  const std::string state = mVariables["TransportState"];
  // The order matters: without a subscriber the exchange is skipped, so mStateLastSent stays empty
  // and the first subscriber is told even the initial STOPPED.
  if (mSubscriber.empty() || std::exchange(mStateLastSent, state) == state) return;
  const upnp::HttpRequest event{
      "NOTIFY",
      mSubscriber,
      {"NT: upnp:event", "NTS: upnp:propchange", "SID: " + mUdn + "-events",
       "SEQ: " + std::to_string(mEventCount++)},
      element("propertyset", element("property", element("TransportState", state)))};
  // Released before the request, because the subscriber may answer an event with an action, and
  // perform() needs this lock. The state already counts as sent, so a failed event is not
  // repeated.
  lock.unlock();
  upnp::HttpExchange(event, {});
}

void ScriptedRenderer::script(const std::string& action, HttpReply reply) {
  const std::lock_guard lock(mLock);
  mScript[action] = std::move(reply);
}

void ScriptedRenderer::restore(const std::string& action) {
  const std::lock_guard lock(mLock);
  mScript.erase(action);
}

// Two new transport states between two passes of the thread give one event, with the later state.
void ScriptedRenderer::set(const std::string& variable, const std::string& value) {
  const std::lock_guard lock(mLock);
  mVariables[variable] = value;
}

std::vector<std::string> ScriptedRenderer::actions() const {
  const std::lock_guard lock(mLock);
  return mActions;
}

std::vector<std::string> ScriptedRenderer::searches() const {
  const std::lock_guard lock(mLock);
  return mSearches;
}

}  // namespace support
