/*
 * Answers questions about the machine from the system and the remote switches, and holds small
 * conversions for the bridge to the native player. The functions keep no state and do not depend
 * on each other.
 */
#include "player/playercore/native/software_utility.h"

#include <unistd.h>

#include <QStringList>

#include "media/rezav/utils/component_utils.h"
#include "player/playercore/support/core_utility.h"
#include "player/playercore/support/vantor_helper.h"
#include "sdk/kit/serial_queue.h"
#include "sdk/values/safe_value.h"

int64_t MXCoreSoftwareUtility::getTotalMemorySize() {
  // The page count is widened before the multiplication, and the shift applies to the product:
  // 2097152 pages of 4096 bytes give 8192.
  return int64_t{sysconf(_SC_PHYS_PAGES)} * sysconf(_SC_PAGESIZE) >> 20;
}

int64_t MXCoreSoftwareUtility::getAvailableMemorySize() {
  return std::max<int64_t>(GetFreeMemoryKb(), 0);
}

// The quality is the index into the table, so the order of the rows is fixed and a new quality
// belongs at the end. For example 3 gives 0, 13 gives 10 as the first of the hls5 row, 26 gives 3,
// and 27 is past the end and gives -1. A negative number turned into the unsigned parameter is
// huge and gives -1 too.
int32_t MXCoreSoftwareUtility::hdFlagFromQuality(uint64_t quality) {
  static constexpr int32_t kFlags[] = {
      5,  2,  1,  0,  4,  6, 99, 99,  // 3gphd, flv, mp4, hd2, hd3, mp5hd4, db, sdr
      10, 14, 16, 20, 24,             // hls4, sdr
      10, 14, 16, 20, 24,             // hls5, sdr
      40, 44, 50, 54,                 // hls4, enhanced
      40, 44, 50, 54,                 // hls5, enhanced
      3,                              // auto
  };
  return quality < std::size(kFlags) ? kFlags[quality] : -1;
}

QVariantMap MXCoreSoftwareUtility::parseStringToDicWithinputStr(const QString& input,
                                                                const QString& separator,
                                                                const QString& assignment) {
  return parsePairs(input, separator, assignment);
}

bool MXCoreSoftwareUtility::isCurDeviceArchaic() {
  const QVariant switches = MXVantorHelper::valueForGroup("player_new_core");
  const QString devices = MVHD_stringValueForKey(switches, "archaic_device_list");
  // The names are split at the bar and compared whole, so a machine whose name merely begins like
  // a listed one does not match.
  return devices.split('|').contains(MXCoreUtility::machine());
}

void MXRunOnMainQueueSync(const std::function<void()>& block) { kit::syncOnMain(block); }

void MXRunOnMainQueueMaybeSync(const std::function<void()>& block, bool waits) {
  waits ? kit::syncOnMain(block) : MXRunOnMainQueue(block);
}

QString CorvaCoreSoftIpFromIntegerValue(int64_t value) {
  if (value == 0) return "-1";
  QStringList parts;
  // Takes one byte at each step, the lowest first: 0x0201 gives the parts 1, 2, 0 and 0. The mask
  // drops everything above the byte, so bits beyond the 32nd have no effect.
  for (int shift = 0; shift < 32; shift += 8) parts << QString::number(value >> shift & 0xff);
  return parts.join('.');
}
