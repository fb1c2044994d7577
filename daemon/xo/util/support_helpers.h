#pragma once

#include <optional>
#include <string>
#include <string_view>

// What the reports of both programs are packed and labelled with.

struct GZipUtil {
  /// Nothing for empty data or when zlib fails.
  static std::optional<std::string> compressData(std::string_view data);
};

struct Base64 {
  /// Padded, on one line.
  static std::string encode(std::string_view data);
};

struct SystemInfor {
  /// The system's version, such as "6.1.0".
  static std::string sysVersion();
  /// The first number of three parts in the text, else the first of two, else "0.0.0".
  static std::string versionIn(const std::string& text);
};
