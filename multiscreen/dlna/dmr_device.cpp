#include "multiscreen/dlna/dmr_device.h"

#include <algorithm>
#include <ctime>

namespace dlna {

int64_t WallClockSeconds() { return std::time(nullptr); }

const DeviceService* FindService(const std::vector<DeviceService>& services,
                                 std::string_view type) {
  const auto found = std::ranges::find(services, type, &DeviceService::serviceType);
  return found == services.end() ? nullptr : &*found;
}

}  // namespace dlna
