#include "daemon/report/analytics/record_format.h"

#define ZLIB_CONST
#include <zlib.h>

#include <boost/crc.hpp>

#include "common/osal/number_text.h"
#include "common/osal/service_settings.h"

namespace mxget {
namespace {

constexpr size_t kDictionarySize = 1024;
constexpr size_t kMaxCompressed = 30720;
constexpr size_t kMaxLength = INT16_MAX;

const Bytef* Bytes(std::string_view text) { return reinterpret_cast<const Bytef*>(text.data()); }

std::string BehindItsLength(const std::string& text) {
  return QBRestShortUtils::getBytes(text.size()) + text;
}

}  // namespace

std::optional<std::string> QBRestFormatFZ::convertTraceLogToReqData(const std::string& session,
                                                                    const std::string& trace) {
  const auto package = makeAProtocolPackage(session, trace);
  if (!package) return std::nullopt;
  return QBRestIntUtils::getBytes(QBRestZlibUtils::crc(*package)) + *package;
}

std::optional<std::string> QBRestFormatFZ::makeAProtocolPackage(const std::string& session,
                                                                const std::string& trace) {
  if (session.empty() || session.size() > kMaxLength) return std::nullopt;
  if (trace.empty() || trace.size() + 2 > kMaxLength) return std::nullopt;
  const std::string plain = BehindItsLength(session) + BehindItsLength(trace);
  const std::string dictionary = QBRestZlibUtils::presetDictionary(
      ValueOf(service_keys::kRestDictionary),
      LeadingInteger(ValueOf(service_keys::kRestDictionaryDistance)));
  const auto packed = QBRestZlibUtils::compress(plain, dictionary);
  if (!packed) return std::nullopt;
  return std::string(4, '\0') + QBRestShortUtils::getBytes(packed->size()) +
         QBRestShortUtils::getBytes(plain.size()) + std::string(14, '\0') + *packed;
}

std::string QBRestZlibUtils::presetDictionary(std::string_view text, int64_t distance) {
  if (text.size() != kDictionarySize) return {};
  std::string dictionary(kDictionarySize, '\0');
  for (size_t i = 0; i < kDictionarySize; ++i) {
    const size_t other = (i + static_cast<size_t>(distance)) % kDictionarySize;
    dictionary[i] = static_cast<char>(text[i / 2] ^ text[other]);
  }
  return dictionary;
}

std::optional<std::string> QBRestZlibUtils::compress(std::string_view plain,
                                                     std::string_view dictionary) {
  z_stream stream{};
  if (deflateInit(&stream, Z_DEFAULT_COMPRESSION) != Z_OK) return std::nullopt;
  std::string packed(kMaxCompressed, '\0');
  stream.next_in = Bytes(plain);
  stream.avail_in = static_cast<uInt>(plain.size());
  stream.next_out = reinterpret_cast<Bytef*>(packed.data());
  stream.avail_out = kMaxCompressed;
  const bool ready =
      dictionary.empty() || deflateSetDictionary(&stream, Bytes(dictionary),
                                                 static_cast<uInt>(dictionary.size())) == Z_OK;
  const bool complete = ready && deflate(&stream, Z_FINISH) == Z_STREAM_END;
  packed.resize(stream.total_out);
  deflateEnd(&stream);
  return complete ? std::optional(packed) : std::nullopt;
}

uint16_t QBRestZlibUtils::crc(std::string_view bytes) {
  boost::crc_16_type sum;
  sum.process_bytes(bytes.data(), bytes.size());
  return sum.checksum();
}

}  // namespace mxget
