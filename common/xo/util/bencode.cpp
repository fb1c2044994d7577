#include "common/xo/util/bencode.h"

#include <algorithm>
#include <charconv>

namespace npcommon {
namespace {

constexpr int kMaxDepth = 64;

void AppendString(std::string& out, const std::string& bytes) {
  out.append(std::to_string(bytes.size())).append(":").append(bytes);
}

class Decoder {
 public:
  Decoder(const char*& cursor, const char* end) : mCursor(cursor), mEnd(end) {}

  bool value(bencode_entry& entry, int depth) {
    entry.reset();
    if (depth > kMaxDepth) return false;
    if (take('i')) return integer(entry);
    if (take('l')) return list(entry, depth);
    if (take('d')) return dictionary(entry, depth);
    entry.type = bencode_entry::STRING;
    return string(entry.string);
  }

 private:
  bool take(char expected) {
    if (mCursor == mEnd || *mCursor != expected) return false;
    ++mCursor;
    return true;
  }

  bool integer(bencode_entry& entry) {
    entry.type = bencode_entry::INTEGER;
    const char* const digits = std::exchange(mCursor, std::find(mCursor, mEnd, 'e'));
    return std::from_chars(digits, mCursor, entry.integer).ec == std::errc{} && take('e');
  }

  bool string(std::string& bytes) {
    size_t length = 0;
    const auto read = std::from_chars(mCursor, mEnd, length);
    mCursor = read.ptr;
    if (read.ec != std::errc{} || !take(':')) return false;
    if (length > static_cast<size_t>(mEnd - mCursor)) return false;
    bytes.assign(mCursor, length);
    mCursor += length;
    return true;
  }

  bool list(bencode_entry& entry, int depth) {
    entry.type = bencode_entry::LIST;
    while (!take('e')) {
      if (!value(entry.list.emplace_back(), depth + 1)) return false;
    }
    return true;
  }

  bool dictionary(bencode_entry& entry, int depth) {
    entry.type = bencode_entry::DICTIONARY;
    for (std::string key; !take('e');) {
      if (!string(key) || !value(entry[key], depth + 1)) return false;
    }
    return true;
  }

  const char*& mCursor;
  const char* const mEnd;
};

}  // namespace

int bencode_i(std::string& out, const bencode_entry& entry) {
  const size_t before = out.size();
  switch (entry.type) {
    case bencode_entry::UNDEFINED:
      break;
    case bencode_entry::INTEGER:
      out.append("i").append(std::to_string(entry.integer)).append("e");
      break;
    case bencode_entry::STRING:
      AppendString(out, entry.string);
      break;
    case bencode_entry::LIST:
      out += 'l';
      for (const bencode_entry& element : entry.list) bencode_i(out, element);
      out += 'e';
      break;
    case bencode_entry::DICTIONARY:
      out += 'd';
      for (const auto& [key, value] : entry.dictionary) {
        AppendString(out, key);
        bencode_i(out, value);
      }
      out += 'e';
      break;
  }
  return static_cast<int>(out.size() - before);
}

bool bdecode_i(const char*& cursor, const char* end, bencode_entry& entry) {
  return Decoder(cursor, end).value(entry, 0);
}

}  // namespace npcommon
