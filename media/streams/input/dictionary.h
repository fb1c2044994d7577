/*
 * Frees an AVDictionary together with its owner, and hands its entries out as strings or integers.
 */
#pragma once

extern "C" {
#include <libavutil/dict.h>
}

#include <cstdint>
#include <optional>
#include <string>

#include "common/osal/number_text.h"

namespace streams {

// Owns a set of FFmpeg's options.
class Dictionary {
 public:
  Dictionary() = default;
  // av_dict_copy duplicates the entries, so the source stays with its owner. A null source leaves
  // this set empty.
  explicit Dictionary(const AVDictionary* from) { av_dict_copy(&mEntries, from, 0); }
  Dictionary(const Dictionary& other) : Dictionary(other.mEntries) {}
  Dictionary& operator=(const Dictionary&) = delete;
  ~Dictionary() { av_dict_free(&mEntries); }

  void set(const char* key, const std::string& value) {
    av_dict_set(&mEntries, key, value.c_str(), 0);
  }
  void set(const char* key, int64_t value) { av_dict_set_int(&mEntries, key, value, 0); }
  std::optional<std::string> text(const char* key) const {
    const AVDictionaryEntry* const entry = av_dict_get(mEntries, key, nullptr, 0);
    return entry ? std::optional<std::string>(entry->value) : std::nullopt;
  }
  int64_t integerOr(const char* key, int64_t fallback) const {
    return ParseInteger(text(key).value_or("")).value_or(fallback);
  }

  // For FFmpeg functions that take an AVDictionary** and may replace the pointer. Whatever they
  // leave in it is freed by the destructor.
  AVDictionary** slot() { return &mEntries; }

 private:
  AVDictionary* mEntries = nullptr;
};

}  // namespace streams
