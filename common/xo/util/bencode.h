#pragma once

#include <cstdint>
#include <list>
#include <map>
#include <string>
#include <utility>

namespace npcommon {

/// A bencoded value. The type says which field counts.
struct bencode_entry {
  enum Type : int32_t { UNDEFINED, INTEGER, STRING, LIST, DICTIONARY };

  bencode_entry() = default;
  explicit bencode_entry(int64_t value) : type(INTEGER), integer(value) {}
  explicit bencode_entry(std::string value) : type(STRING), string(std::move(value)) {}

  /// Adds an undefined entry when there is none. Does not change the type.
  bencode_entry& operator[](const std::string& key) { return dictionary[key]; }
  void reset() { *this = {}; }

  Type type = UNDEFINED;
  std::string string;
  int64_t integer = 0;
  std::list<bencode_entry> list;
  std::map<std::string, bencode_entry> dictionary;
};

/// Appends the entry's text and returns its length.
int bencode_i(std::string& out, const bencode_entry& entry);
/// Reads one value and moves the cursor behind it. Values nested very deep are refused.
bool bdecode_i(const char*& cursor, const char* end, bencode_entry& entry);

}  // namespace npcommon
