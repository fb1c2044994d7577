#pragma once

#include <cstddef>
#include <string>

// Between UTF-8 and wide text, which holds one code point per element. Nothing is validated.
namespace xo::utils {

/// Returns the bytes written, or with `buf_len` 0 the bytes needed. Stops before a character that
/// does not fit. A negative `count` takes the whole text with its terminator.
int uni_to_u8(const wchar_t* text, int count, char* buf, int buf_len);
/// `out` must hold `len` + 1 elements. Returns the characters before the terminator that it adds.
/// A sequence that the end of the input cuts short is dropped.
int u8_to_uni(wchar_t* out, const char* data, int len);

/// Like u8_to_uni, but writes no more than `out_len` elements.
int utf8_to_unicode(const char* data, size_t len, wchar_t* out, size_t out_len);
/// The text forms end at the first zero character; they return 0, or -1 when nothing is converted.
int utf8_to_unicode(const std::string& in, std::wstring& out);
std::wstring utf8_to_unicode(const std::string& in);

int unicode_to_utf8(const wchar_t* text, size_t count, char* buf, size_t buf_len);
int unicode_to_utf8(const std::wstring& in, std::string& out);
std::string unicode_to_utf8(const std::wstring& in);

// The system's narrow texts are UTF-8 too.
inline int ascii_to_unicode(const char* data, size_t len, wchar_t* out, size_t out_len) {
  return utf8_to_unicode(data, len, out, out_len);
}
inline int ascii_to_unicode(const std::string& in, std::wstring& out) {
  return utf8_to_unicode(in, out);
}
inline std::wstring ascii_to_unicode(const std::string& in) { return utf8_to_unicode(in); }

}  // namespace xo::utils
