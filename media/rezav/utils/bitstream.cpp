/*
 * Finds, inspects and rewrites the units of H.264 and H.265 streams, both where start codes divide
 * them and where lengths do. StartCodeMatcher drives the searches; SplitAnnexB builds on them, and
 * the questions about a sample work on its units or on the searches directly. ByteReader does the
 * same duty for length-prefixed samples and for avcC and hvcC records, where a read that would
 * pass the end gives nothing and ends the walk. Units are passed around as views into the caller's
 * bytes, so that memory must outlive them; only the conversions copy.
 */
#include "media/rezav/utils/bitstream.h"

#include <algorithm>
#include <optional>

#include "common/osal/big_endian.h"
#include "common/osal/zud_log.h"
#include "common/osal/zud_types.h"

namespace {

// H.264 numbers. Type 6, SEI, has no name here but lies within the range that ExamineUnit tests.
enum NalType : int32_t { kSlice = 1, kIdrSlice = 5, kSps = 7, kPps = 8 };

constexpr uint8_t kStartCode[] = {0, 0, 0, 1};
constexpr int32_t kNeededByOthers = 1;

int32_t TypeOf(uint8_t header) { return header & 0x1f; }
bool HasType(ByteSpan unit, NalType type) { return !unit.empty() && TypeOf(unit[0]) == type; }
// Needs a real start code at `code`: whatever does not have its 01 in third place is taken for the
// four-byte form.
size_t StartCodeSize(const uint8_t* code) { return code[2] == 1 ? 3 : 4; }
const uint8_t* EndOf(ByteSpan data) { return data.data() + data.size(); }
int SizeOf(ByteSpan data) { return static_cast<int>(data.size()); }

// The start code of a unit that SplitAnnexB found in `data`.
const uint8_t* StartCodeOf(ByteSpan unit, ByteSpan data) {
  // The three bytes before a unit are 00 00 01 in either form. A zero before them belongs to the
  // code too, but is looked at only if it lies within `data`: for a unit at offset 3 nothing
  // precedes the code.
  const uint8_t* code = unit.data() - 3;
  return code > data.data() && code[-1] == 0 ? code - 1 : code;
}

// Logs the reason and hands the answer back, so that one return statement does both.
bool Tell(bool answer, const char* text) {
  ZudLogPrint(LOG_DEBUG, kNoTag, "%s", text);
  return answer;
}

bool BeginsWithStartCode(ByteSpan sample) {
  return IsAnnexBStart(sample) || Tell(false, "no 00 00 00 01 start prefix");
}

// Takes numbers and runs of bytes off the front of a record. Nothing when too little is left.
class ByteReader {
 public:
  explicit ByteReader(ByteSpan data) : mLeft(data) {}

  size_t left() const { return mLeft.size(); }

  std::optional<ByteSpan> Bytes(size_t count) {
    // A failed read takes nothing, so left() still tells how much there was;
    // LengthPrefixedToAnnexB logs that.
    if (count > mLeft.size()) return std::nullopt;
    const ByteSpan bytes = mLeft.first(count);
    mLeft = mLeft.subspan(count);
    return bytes;
  }

  // The most significant byte comes first.
  std::optional<uint32_t> Number(size_t size) {
    // Callers ask for 1 to 4 bytes, which is what the 32-bit result can hold.
    const auto bytes = Bytes(size);
    if (!bytes) return std::nullopt;
    return static_cast<uint32_t>(GetBE(bytes->data(), size));
  }

 private:
  ByteSpan mLeft;
};

// `bytes` must not lie inside `out`, whose memory may move as it grows.
void Append(std::vector<uint8_t>& out, ByteSpan bytes) {
  std::ranges::copy(bytes, std::back_inserter(out));
}

void AppendUnit(std::vector<uint8_t>& out, ByteSpan unit) {
  Append(out, kStartCode);
  Append(out, unit);
}

// A count, then as many parameter sets, each behind its length. False when one is cut off.
bool AppendSets(std::vector<uint8_t>& out, ByteReader& record, size_t countSize,
                uint32_t countMask = 0xffff) {
  // The reader is shared with the caller and stands behind the list afterwards, ready for the next
  // one. The mask removes bits that share the count's byte: 0xe1 & 0x1f is one set.
  const auto count = record.Number(countSize);
  if (!count) return false;
  for (uint32_t i = 0; i < (*count & countMask); ++i) {
    const auto length = record.Number(2);
    // A length of 0 is valid and yields a bare start code. Sets appended before a cut stay in
    // `out`.
    const auto set = length ? record.Bytes(*length) : std::nullopt;
    if (!set) return false;
    AppendUnit(out, *set);
  }
  return true;
}

// Is shown the bytes one by one. The byte that breaks a match does not begin the next.
class StartCodeMatcher {
 public:
  explicit StartCodeMatcher(int32_t form) : mZeros(form == START_CODE_FOUR_BYTES ? 3 : 2) {}

  // The beginning of the code that ends with this byte, or null.
  const uint8_t* Match(const uint8_t* byte) {
    // With three zeros wanted and the 01 at offset 4, the code begins at offset 1. The count is
    // not reset here, so a matcher is done after its first match.
    if (mMatched == mZeros && *byte == 1) return byte - mZeros;
    // A zero too many sets the count back to 0. Thus the three-byte form does not match the tail
    // of 00 00 00 01: its count goes 1, 2, 0, and the 01 finds it short.
    mMatched = mMatched < mZeros && *byte == 0 ? mMatched + 1 : 0;
    return nullptr;
  }

 private:
  const int mZeros;
  int mMatched = 0;
};

// Notes one unit of a sample. True when the answer is settled.
bool ExamineUnit(uint8_t header, int32_t* nalType, int32_t* answer) {
  *nalType = TypeOf(header);
  // The header's upper three bits hold the reference indicator below a bit that is 0 in good data:
  // 0x41 gives 2, 0x01 gives 0.
  const bool essential = *nalType >= kIdrSlice && *nalType <= kPps;
  *answer = essential ? kNeededByOthers : header >> 5;
  // Other types, such as the delimiter 9, leave a provisional answer that stands if the sample
  // ends there.
  return essential || *nalType == kSlice;
}

}  // namespace

const uint8_t* FindStartCode(const uint8_t* begin, const uint8_t* end, int32_t form) {
  if (form != START_CODE_FOUR_BYTES && form != START_CODE_THREE_BYTES) {
    ZudLogPrint(LOG_ERROR, kNoTag, "not supported es type.\n");
    return end;
  }
  StartCodeMatcher matcher(form);
  // The last byte is not shown to the matcher, so a code that ends the data is not reported.
  for (const uint8_t* at = begin; end - at > 1; ++at)
    if (const uint8_t* code = matcher.Match(at)) return code;
  return end;
}

// Both forms in one pass: a search for a form that the data lacks would run to its end each time.
const uint8_t* FindNextStartCode(const uint8_t* begin, const uint8_t* end) {
  StartCodeMatcher four(START_CODE_FOUR_BYTES), three(START_CODE_THREE_BYTES);
  for (const uint8_t* at = begin; end - at > 1; ++at) {
    // The four-byte form goes first because both can match on one byte: after eleven zeros the
    // counts stand at 3 and 2, and the longer code wins.
    if (const uint8_t* code = four.Match(at)) return code;
    if (const uint8_t* code = three.Match(at)) return code;
  }
  return end;
}

bool IsAnnexBStart(ByteSpan data) {
  if (data.size() < 3 || data[0] != 0 || data[1] != 0) return false;
  return data[2] == 1 || (data.size() > 3 && data[2] == 0 && data[3] == 1);
}

std::vector<ByteSpan> SplitAnnexB(ByteSpan data) {
  std::vector<ByteSpan> units;
  // Past this check there is at least one unit, though it may be empty, as for a lone start code.
  // IsSPSPPSOnly relies on that when it reads units[0].
  if (!IsAnnexBStart(data)) return units;
  for (const uint8_t* code = data.data(); code != EndOf(data);) {
    const uint8_t* unit = code + StartCodeSize(code);
    // The next code is also the end of this unit. A start code at the very end is not found and
    // stays in the last unit.
    code = FindNextStartCode(unit, EndOf(data));
    units.emplace_back(unit, code);
  }
  return units;
}

const uint8_t* GetSPSPPSPtr(ByteSpan sample) {
  if (!BeginsWithStartCode(sample)) return nullptr;
  const std::vector<ByteSpan> units = SplitAnnexB(sample);
  const uint8_t* found = nullptr;
  for (size_t i = 0; !found && i + 1 < units.size(); ++i) {
    if (!HasType(units[i], kSps)) continue;
    if (HasType(units[i + 1], kPps)) found = StartCodeOf(units[i], sample);
    ++i;
  }
  ZudLogPrint(LOG_DEBUG, kNoTag, "GetSPSPPSPtr get %p, offset:%ld", static_cast<const void*>(found),
              found ? found - sample.data() : -1);
  return found;
}

bool IsStartByIFrame(ByteSpan sample) {
  ZudLogPrint(LOG_DEBUG, kNoTag, "IsStartByIFrame size:%d", SizeOf(sample));
  if (!BeginsWithStartCode(sample)) return false;
  // Only the first unit counts, so parameter sets before the key frame make the answer false.
  if (!HasType(sample.subspan(StartCodeSize(sample.data())), kIdrSlice))
    return Tell(false, "no start by IFrame");
  return Tell(true, "IsStartByIFrame return true");
}

bool HasIDRFrame(ByteSpan sample) {
  ZudLogPrint(LOG_DEBUG, kNoTag, "HasIDRFrame size:%d", SizeOf(sample));
  if (!sample.data()) return Tell(false, "HasIDRFrame return false");
  const uint8_t* const end = EndOf(sample);
  for (const uint8_t* at = sample.data();;) {
    // Steps over the zeros and the 01 of either form to the header. The next search starts from
    // there, so the sample is read once.
    at = std::find_if(FindNextStartCode(at, end), end, [](uint8_t byte) { return byte > 1; });
    if (at == end) return Tell(false, "no 00 00 00 01 prefix");
    if (TypeOf(*at) == kIdrSlice) return Tell(true, "has Idr Frame");
  }
}

bool IsSPSPPSOnly(ByteSpan sample) {
  ZudLogPrint(LOG_DEBUG, kNoTag, "IsSPSPPSOnly SIZE:%d", SizeOf(sample));
  if (!BeginsWithStartCode(sample)) return false;
  const std::vector<ByteSpan> units = SplitAnnexB(sample);
  if (!HasType(units[0], kSps)) return Tell(false, "no start by sps");
  if (units.size() == 1) return Tell(false, "no found next startcode");
  if (!HasType(units[1], kPps)) return Tell(false, "no pps follow by sps");
  if (units.size() == 2) return Tell(true, "IsSPSPPSOnly return true");
  ZudLogPrint(LOG_DEBUG, kNoTag, "no only sps and pps, left size:%ld",
              EndOf(sample) - EndOf(units[1]));
  return false;
}

int32_t GetAnnexbStreamNalInfo(ByteSpan sample, int32_t* nalType) {
  constexpr int kMaxUnits = 4;
  constexpr ptrdiff_t kSmallestUnit = 6;
  ZudLogPrint(LOG_DEBUG, kNoTag, "GetAnnexbStreamNalInfo enter size(%d)", SizeOf(sample));
  int32_t answer = kNeededByOthers;
  const uint8_t* at = sample.data();
  for (int i = 0; i < kMaxUnits; ++i) {
    const uint8_t* code = FindNextStartCode(at, EndOf(sample));
    // Also covers the case of no code found, where the difference is 0, and keeps the header read
    // below within the sample.
    if (EndOf(sample) - code < kSmallestUnit) break;
    if (ExamineUnit(code[StartCodeSize(code)], nalType, &answer)) break;
    // Behind a three-byte code this passes the header too, which has been read already.
    at = code + std::size(kStartCode);
  }
  return answer;
}

int32_t GetMP4StreamNalInfo(ByteSpan sample, ByteSpan avcC, int32_t* nalType) {
  constexpr size_t kLengthSizeAt = 4;
  int32_t answer = kNeededByOthers;
  if (avcC.size() <= kLengthSizeAt) return answer;
  // The low two bits hold the size of the lengths less one: 0xff means four bytes.
  const int lengthSize = (avcC[kLengthSizeAt] & 3) + 1;
  for (ByteReader units(sample);;) {
    const int index = static_cast<int>(sample.size() - units.left());
    const auto length = units.Number(lengthSize);
    if (!length || units.left() == 0) return answer;
    ZudLogPrint(LOG_DEBUG, kNoTag,
                "GetMP4StreamNalInfo headerSize(%d), dataSize(%d), index(%d), size(%d)", lengthSize,
                static_cast<int>(*length), index, SizeOf(sample));
    if (*length == 0) continue;
    // The header is examined before the length is checked, so a unit that is cut off still gives
    // its type.
    if (ExamineUnit(sample[index + lengthSize], nalType, &answer) || !units.Bytes(*length))
      return answer;
  }
}

std::vector<uint8_t> GetAVCCFromSPSPPS(ByteSpan sps, ByteSpan pps) {
  // Bytes 1 to 3 of the SPS are copied into the record, and each set's length must fit in 16 bits.
  if (sps.size() < 4 || std::max(sps.size(), pps.size()) > UINT16_MAX) return {};
  ZudLogPrint(LOG_DEBUG, kNoTag,
              "GetAVCCFromSPSPPS, sps[0] :%d, spslen:%d, ppslen:%d, sps:%p, pps:%p", sps[0],
              SizeOf(sps), SizeOf(pps), static_cast<const void*>(sps.data()),
              static_cast<const void*>(pps.data()));
  constexpr uint8_t kVersion = 1, kFourByteLengths = 0xff, kOneSps = 0xe1, kOnePps = 1;
  std::vector<uint8_t> record{kVersion, sps[1], sps[2], sps[3], kFourByteLengths};
  for (const auto& [count, set] : {std::pair{kOneSps, sps}, std::pair{kOnePps, pps}}) {
    const uint8_t head[] = {count, static_cast<uint8_t>(set.size() >> 8),
                            static_cast<uint8_t>(set.size())};
    Append(record, head);
    Append(record, set);
  }
  return record;
}

std::vector<uint8_t> GetAnnexbSPSPPSFromExtradata(ByteSpan avcC) {
  constexpr size_t kHeaderSize = 5;
  constexpr uint32_t kSpsCountMask = 0x1f;
  std::vector<uint8_t> sets;
  ByteReader record(avcC);
  // The PPS list is read only behind a whole SPS list; otherwise its place is unknown.
  if (record.Bytes(kHeaderSize) && AppendSets(sets, record, 1, kSpsCountMask))
    AppendSets(sets, record, 1);
  ZudLogPrint(LOG_DEBUG, kNoTag, "GetAnnexbSPSPPSFromExtradata return %d", SizeOf(sets));
  return sets;
}

std::vector<uint8_t> GetAnnexbFromHvccExtradata(ByteSpan hvcC) {
  constexpr size_t kHeaderSize = 22;
  std::vector<uint8_t> sets;
  ByteReader record(hvcC);
  const uint32_t arrays = record.Bytes(kHeaderSize) ? record.Number(1).value_or(0) : 0;
  for (uint32_t i = 0; i < arrays; ++i) {
    // The byte with the array's type is passed over unread: sets of all types are written in
    // record order.
    const bool hasType = record.Bytes(1).has_value();
    if (!hasType || !AppendSets(sets, record, 2)) break;
  }
  return sets;
}

int32_t LengthPrefixedToAnnexB(ByteSpan sample, int32_t lengthSize, std::vector<uint8_t>* out) {
  if (lengthSize < 1 || lengthSize > 4) return ME_FAILED;
  std::vector<uint8_t> converted;
  // Exact for four-byte lengths, which start codes replace one for one. Shorter lengths make the
  // result grow beyond it.
  converted.reserve(sample.size());
  for (ByteReader units(sample); units.left() > 0;) {
    const auto length = units.Number(lengthSize);
    if (!length) return ME_FAILED;
    const auto unit = units.Bytes(*length);
    if (!unit) {
      ZudLogPrint(LOG_DEBUG, kNoTag, "nal_size %d, size%d, end-data%ld, nalLength: %d",
                  static_cast<int>(*length), SizeOf(sample), static_cast<long>(units.left()),
                  lengthSize);
      return ME_WRONG_STATE;
    }
    AppendUnit(converted, *unit);
  }
  *out = std::move(converted);
  return ME_OK;
}
