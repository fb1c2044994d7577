/*
 * Converts 4:2:0 pictures between separate chroma planes and layouts that interleave chroma in
 * pairs, one of them tiled. ConvertSemi420 picks SplitChroma or Untile by form; ConvertToSemi420
 * goes the other way, for the untiled form only. Buffer sizes are checked before the first byte is
 * copied, so a refused picture leaves the output as it was. Input and output must not overlap,
 * because chroma bytes move to places that are still to be read.
 */
#include "media/rezav/utils/picture_layout.h"

#include <algorithm>

#include "common/osal/zud_log.h"
#include "common/osal/zud_types.h"

namespace {

using Out = std::span<uint8_t>;
using In = std::span<const uint8_t>;

constexpr size_t kTileWidth = 16;
constexpr size_t kLumaTileRows = 32;
constexpr size_t kChromaTileRows = 16;

size_t LumaBytes(PictureSize size) { return static_cast<size_t>(size.lumaWidth) * size.height; }
size_t ChromaPairs(PictureSize size) {
  return static_cast<size_t>(size.chromaWidth) * size.height / 2;
}

bool HoldsPicture(In buffer, PictureSize size) {
  // Must come first: converted to size_t, a negative dimension would become a huge number.
  if (size.lumaWidth < 0 || size.chromaWidth < 0 || size.height < 0) return false;
  // Takes the larger chroma need, because Untile derives chroma from the luma width and the other
  // conversions use chromaWidth.
  return buffer.size() >= LumaBytes(size) + std::max(LumaBytes(size) / 2, 2 * ChromaPairs(size));
}

bool SplitChroma(Out out, In in, PictureSize size) {
  if (!HoldsPicture(out, size) || !HoldsPicture(in, size)) return false;
  const size_t luma = LumaBytes(size), pairs = ChromaPairs(size);
  std::copy_n(in.begin(), luma, out.begin());
  for (size_t i = 0; i < pairs; ++i) {
    // The first byte of a pair goes to the second plane, the other to the first. With 8 luma bytes
    // and 2 pairs, byte 8 moves to 10 and byte 9 to 8.
    out[luma + pairs + i] = in[luma + 2 * i];
    out[luma + i] = in[luma + 2 * i + 1];
  }
  return true;
}

// Where byte x of row y lies in a tiled plane.
size_t TiledOffset(size_t x, size_t y, size_t width, size_t tileRows) {
  // Tiles are numbered row by row. For x 17, y 33, width 64 and 32 tile rows this is tile 5, and
  // the offset is (5 * 32 + 1) * 16 + 1 = 2577.
  const size_t tile = y / tileRows * (width / kTileWidth) + x / kTileWidth;
  return (tile * tileRows + y % tileRows) * kTileWidth + x % kTileWidth;
}

size_t TiledBytes(size_t width, size_t rows, size_t tileRows) {
  // Rounds up to whole tiles: 1080 rows in tiles of 32 occupy 1088.
  return (rows + tileRows - 1) / tileRows * tileRows * width;
}

bool Untile(Out out, In in, PictureSize size) {
  // Rows are copied in runs of 16 bytes, so a width that is no multiple of 16 would run over the
  // end of a row.
  if (!HoldsPicture(out, size) || size.lumaWidth % kTileWidth != 0) return false;
  const size_t width = size.lumaWidth, rows = size.height;
  const size_t chromaStart = TiledBytes(width, rows, kLumaTileRows);
  // The input has its own check, since padding to whole tiles can make it larger than the plain
  // picture.
  if (in.size() < chromaStart + TiledBytes(width, rows / 2, kChromaTileRows)) return false;

  for (size_t y = 0; y < rows; ++y)
    for (size_t x = 0; x < width; x += kTileWidth)
      std::copy_n(&in[TiledOffset(x, y, width, kLumaTileRows)], kTileWidth, &out[y * width + x]);

  const Out first = out.subspan(LumaBytes(size));
  // The second plane follows the first directly, after half the width times half the rows.
  const Out second = first.subspan(width / 2 * (rows / 2));
  // Even bytes go to the first plane here, the reverse of SplitChroma. Both bytes of a pair get
  // the same index: in row 1 of width 16, bytes 2 and 3 go to index 9.
  for (size_t y = 0; y < rows / 2; ++y)
    for (size_t x = 0; x < width; ++x)
      (x % 2 == 0 ? first : second)[(y * width + x) / 2] =
          in[chromaStart + TiledOffset(x, y, width, kChromaTileRows)];
  return true;
}

}  // namespace

int32_t ConvertSemi420(Out out, In in, PictureSize size, int32_t form) {
  if (form != PICTURE_FORM_SEMI_PLANAR && form != PICTURE_FORM_TILED) {
    ZudLogPrint(LOG_DEBUG, kNoTag, "Not support convert form :%d yet", form);
    return ME_FAILED;
  }
  // A picture that does not fit its buffers gives the same ME_FAILED as an unknown form; only the
  // log tells them apart.
  if (form == PICTURE_FORM_TILED ? Untile(out, in, size) : SplitChroma(out, in, size)) return ME_OK;
  ZudLogPrint(LOG_DEBUG, kNoTag, "ConvertSemi420 Failed.");
  return ME_FAILED;
}

int32_t InverseConvert(Out out, In in, PictureSize size, int32_t form) {
  if (form == PICTURE_FORM_SEMI_PLANAR) return ConvertToSemi420(out, in, size);
  ZudLogPrint(LOG_DEBUG, kNoTag, "Not support InverseConvert form :%d yet", form);
  return ME_FAILED;
}

int32_t ConvertToSemi420(Out out, In in, PictureSize size) {
  ZudLogPrint(LOG_DEBUG, kNoTag, "t: %d, %d, %d, %d", static_cast<int>(out.size()), size.lumaWidth,
              size.chromaWidth, size.height);
  if (!HoldsPicture(out, size) || !HoldsPicture(in, size)) {
    ZudLogPrint(LOG_DEBUG, kNoTag, "ConvertToSemi420 Failed.");
    return ME_FAILED;
  }
  const size_t luma = LumaBytes(size), pairs = ChromaPairs(size);
  std::copy_n(in.begin(), luma, out.begin());
  // Undoes SplitChroma: the second plane supplies the first byte of each pair, so converting there
  // and back restores the chroma.
  for (size_t i = 0; i < pairs; ++i) {
    out[luma + 2 * i] = in[luma + pairs + i];
    out[luma + 2 * i + 1] = in[luma + i];
  }
  return ME_OK;
}
