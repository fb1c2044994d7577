/*
 * Receives one event notification over an accepted connection. The reader collects bytes up to a
 * delimiter or a count, the head decides how the body is framed, and the request is then judged
 * step by step, each refusal with its own status. Size, time and stop limits sit in the reader's
 * one receiving method, so head and body share them.
 */
#include "multiscreen/upnp/event_server.h"

#include <charconv>

#include "common/osal/ascii_text.h"
#include "common/osal/number_text.h"
#include "multiscreen/upnp/message_head.h"

namespace upnp {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

// Covers the whole request from the reader's construction, so a sender can't extend it by sending
// slowly.
constexpr auto kRequestLimit = 30s;
constexpr auto kLookForStopEvery = 100ms;
// The extra 16 KiB leave room for the head and the chunk lines around a document of the largest
// size.
constexpr size_t kLargestRequest = kLargestDocument + 16 * 1024;

// Reads a connection piece by piece. Every read fails once the request is too long or too late.
class RequestReader {
 public:
  RequestReader(const Socket& connection, const std::stop_token& stop)
      : mConnection(connection), mStop(stop) {}

  // Consumes the delimiter too.
  std::optional<std::string> until(std::string_view delimiter) {
    size_t end;
    // The search starts at the same position after each receive, so a delimiter split between two
    // pieces is still found.
    while ((end = mReceived.find(delimiter, mPosition)) == mReceived.npos) {
      if (!receiveMore()) return std::nullopt;
    }
    const size_t start = std::exchange(mPosition, end + delimiter.size());
    return mReceived.substr(start, end - start);
  }

  std::optional<std::string> bytes(size_t count) {
    // Refused before waiting for data. A negative length turns huge in the cast to size_t and also
    // ends here.
    if (count > kLargestDocument) return std::nullopt;
    while (mReceived.size() - mPosition < count) {
      if (!receiveMore()) return std::nullopt;
    }
    return mReceived.substr(std::exchange(mPosition, mPosition + count), count);
  }

 private:
  bool receiveMore() {
    while (mReceived.size() < kLargestRequest && Clock::now() < mDeadline &&
           !mStop.stop_requested()) {
      // Waiting in short slices lets a stop request be noticed within about 100 ms.
      if (!mConnection.waitReadable(kLookForStopEvery)) continue;
      // A failed read and a closed connection both give an empty piece, which ends the reading.
      const std::string more = mConnection.receive().value_or("");
      mReceived += more;
      return !more.empty();
    }
    return false;
  }

  const Socket& mConnection;
  const std::stop_token& mStop;
  const Clock::time_point mDeadline = Clock::now() + kRequestLimit;
  std::string mReceived;
  size_t mPosition = 0;
};

std::optional<std::string> readChunks(RequestReader& reader) {
  std::string body;
  while (const auto line = reader.until("\r\n")) {
    size_t size = 0;
    // Reads hexadecimal digits and ignores what follows them, so "1a;x=1" announces 26 bytes.
    if (std::from_chars(line->data(), line->data() + line->size(), size, 16).ec != std::errc())
      break;
    const auto chunk = reader.bytes(size);
    if (!chunk || !reader.until("\r\n")) break;
    // Only the empty chunk completes a body: "3", "abc", "0" and a blank line give "abc". An end
    // before that counts as a failure.
    if (size == 0) return body;
    body += *chunk;
  }
  return std::nullopt;
}

std::optional<std::string> readBody(RequestReader& reader, const MessageHead& head) {
  // Chunked framing takes precedence over a content length.
  if (EqualsIgnoringCase(head.header("transfer-encoding"), "chunked")) return readChunks(reader);
  return reader.bytes(static_cast<size_t>(LeadingInteger(head.header("content-length"))));
}

}  // namespace

std::optional<StateEvent> ReceiveEvent(const Socket& connection,
                                       const std::function<bool(const std::string&)>& isSubscribed,
                                       const std::stop_token& stop) {
  const auto answer = [&](const std::string& status) {
    connection.send("HTTP/1.1 " + status + "\r\nContent-Length: 0\r\nConnection: close\r\n\r\n");
    return std::nullopt;
  };
  RequestReader reader(connection, stop);
  const auto head = MessageHead::parse(reader.until("\r\n\r\n").value_or(""));
  // The body is read before the method is judged, so an unreadable one gets 400 whatever the
  // method.
  const auto body = head ? readBody(reader, *head) : std::nullopt;
  if (!body) return answer("400 Bad Request");
  if (!head->startLine.starts_with("NOTIFY ")) return answer("501 Not Implemented");

  const std::string id = head->header("sid");
  if (head->header("nt") != "upnp:event" || head->header("nts") != "upnp:propchange" ||
      !isSubscribed(id)) {
    return answer("412 Precondition Failed");
  }
  const auto variables = XmlNode::parse(*body);
  if (!variables) return answer("400 Bad Request");
  // Answered before the event is returned, so the sender doesn't wait for its handling.
  answer("200 OK");
  return StateEvent{id, LeadingInt32(head->header("seq")), *variables};
}

}  // namespace upnp
