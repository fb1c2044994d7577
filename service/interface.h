#pragma once

#include <filesystem>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "service/film_library.h"

namespace Json {
class Value;
}

namespace service {

// What a client asks of an interface.
struct Question {
  FilmLibrary& films;
  std::string baseAddress;                   // the service's own, for the addresses in answers
  std::string rest;                          // of the path, behind the interface's; decoded
  std::map<std::string, std::string> query;  // decoded

  // Empty when the query lacks it.
  std::string parameter(const std::string& name) const;
};

struct Answer {
  int status = 200;
  std::vector<std::string> headers = {};
  std::string body = {};
  std::filesystem::path file = {};  // in place of the body; its ranges may be asked for
};

Answer jsonAnswer(const Json::Value& value);
inline Answer notFound() { return {.status = 404}; }

std::string percentEncoded(std::string_view text);
// A "+" stays one: clients send names as they are.
std::map<std::string, std::string> parseQuery(std::string_view query);

// The interfaces, each in its file in interfaces/ and with its path in local_service.cpp. They run
// on the server's threads, several at a time, and may block.
Answer playInfo(const Question& question);
Answer segmentAddress(const Question& question);
Answer sisterItemInfo(const Question& question);
Answer sisterSegmentList(const Question& question);
Answer sisterSegmentAddress(const Question& question);
Answer media(const Question& question);

// Where `media` serves the segment of a segmentKey(); empty when there is no such segment.
std::string mediaAddress(const Question& question, const std::string& key);
// "NAME/NUMBER", not encoded.
std::string segmentKey(const Film& film, size_t number);

}  // namespace service
