#include "common/foundation/a_string.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstring>

#include "common/osal/ascii_text.h"
#include "common/osal/printf_text.h"
#include "common/osal/zud_log.h"

bool CheckOrder(bool ok, const char* condition, size_t left, size_t right,
                std::source_location at) {
  return ok ||
         ZudCheck(ok, AString::format("%s failed: %zu vs. %zu", condition, left, right).c_str(),
                  at);
}

void AString::setTo(const AString& from, size_t offset, size_t size) {
  if (ZudCheck(&from != this, "CHECK(&from != this) failed."))
    mData.assign(from.mData, offset, size);
}

void AString::insert(const char* text, size_t size, size_t position) {
  if (!CheckOrder(position <= mData.size(), "CHECK_LE( insertionPos,mSize)", position,
                  mData.size()))
    return;
  mData.insert(position, text, size);
}

void AString::erase(size_t start, size_t size) {
  if (!CheckOrder(start < mData.size(), "CHECK_LT( start,mSize)", start, mData.size())) return;
  if (!CheckOrder(size <= mData.size() - start, "CHECK_LE( start + n,mSize)", start + size,
                  mData.size()))
    return;
  mData.erase(start, size);
}

ssize_t AString::find(const char* pattern, size_t start) const {
  if (!CheckOrder(start <= mData.size(), "CHECK_LE( start,size())", start, mData.size())) return -1;
  const char* found = strstr(c_str() + start, pattern);
  return found ? found - c_str() : -1;
}

void AString::trim() { mData = std::string(Trimmed(mData)); }

void AString::tolower() { mData = LowerCase(mData); }

int AString::compare(const AString& other) const { return strcmp(c_str(), other.c_str()); }

uint64_t AString::hash() const {
  uint64_t hash = 0;
  for (const signed char c : mData) hash = hash * 31 + static_cast<uint64_t>(c);
  return hash;
}

AString AString::format(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  std::string text = PrintfText(format, arguments);
  va_end(arguments);
  return text;
}
