#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

// The records of the format "Rest1.0.0". All integers are big-endian.
namespace mxget {

struct QBRestFormatFZ {
  /// The package behind its checksum. Nothing for texts that are empty or too long.
  static std::optional<std::string> convertTraceLogToReqData(const std::string& session,
                                                             const std::string& trace);
  /// A header of 22 bytes, then both texts, each behind its length, compressed.
  static std::optional<std::string> makeAProtocolPackage(const std::string& session,
                                                         const std::string& trace);
};

struct QBRestZlibUtils {
  /// What sender and collector both derive from a text of 1024 characters. Empty for another text.
  static std::string presetDictionary(std::string_view text, int64_t distance);
  /// Nothing when the result would exceed 30720 bytes.
  static std::optional<std::string> compress(std::string_view plain, std::string_view dictionary);
  /// CRC-16/ARC.
  static uint16_t crc(std::string_view bytes);
};

struct QBRestShortUtils {
  static std::string getBytes(size_t value) {
    return {static_cast<char>(value >> 8), static_cast<char>(value)};
  }
};

struct QBRestIntUtils {
  static std::string getBytes(uint32_t value) {
    return QBRestShortUtils::getBytes(value >> 16) + QBRestShortUtils::getBytes(value);
  }
};

}  // namespace mxget
