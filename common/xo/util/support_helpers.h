#pragma once

#include <cstdint>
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

/// About this machine and the application. Any thread may ask.
struct SystemInfor {
  /// Stays the same on one machine; "Unknown-UUID" when that has no id.
  static std::string UUID();
  /// The hardware address as 12 small digits; empty without one.
  static std::string address();
  /// The address filled up with "0" to 40 characters.
  static std::string peerid();
  static std::string appVersion();
  /// The number of the build.
  static std::string appCFBundleVersion() { return "1"; }
  static std::string deviceType() { return "PC"; }
  /// "a.b.c.d" as one decimal number; "0" unless the text has four parts.
  static std::string ipTransferToLong(const std::string& address);
  /// This installation's number from 1 to 100.
  static std::string randomID();
  /// The system's name; "Linux" when it tells none.
  static std::string osType();
  /// Its version, such as "12"; "0.0.0" when it tells none.
  static std::string osVersion();
  /// The kernel's version, such as "6.1.0".
  static std::string sysVersion();
  /// Bytes on the volume of the working folder; nothing when it doesn't tell.
  static std::optional<uint64_t> fileSystemFreeSpace();
  static std::optional<uint64_t> fileSystemSpace();
  /// The first number of three parts in the text, else the first of two, else "0.0.0".
  static std::string versionIn(const std::string& text);
};
