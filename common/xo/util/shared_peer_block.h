#pragma once

#include <array>
#include <cstdint>
#include <string>

#include "common/xo/util/host_identity.h"
#include "common/xo/util/version.h"

namespace xo::common {

struct Region {
  uint16_t code = 0;
  std::array<uint8_t, 8> detail{};
};

/// The way to the status block that the peer-to-peer accelerator and its companion share with the
/// download programs. Neither exists on this platform, so no block is ever attached and all answer
/// as they do without one: -1, false or nothing. Any thread may call.
class Shm_DurazOdev {
 public:
  static Shm_DurazOdev& instance();

  int start(int /*flags*/) { return -1; }
  int stop() { return 0; }
  int load() const { return -1; }
  bool is_running() const { return false; }

  // The accelerator.
  bool is_servicing(unsigned /*seconds*/) const { return false; }
  bool is_active(unsigned /*seconds*/) const { return false; }
  uint16_t check_acc_port(bool /*servicing*/) const { return 0; }
  const char* get_acc_address(char* /*addr_port*/, char* /*addr*/, uint16_t* /*port*/) const {
    return nullptr;
  }
  bool set_acc_address(const char* /*text*/, uint16_t /*port*/) { return false; }
  int acc_update(const Version&) { return -1; }
  int acc_update(uint16_t /*port*/, uint16_t /*value*/) { return -1; }
  int acc_update(const char* /*version*/) { return -1; }
  int get(Number*, Region*, Version*) const { return -1; }
  int update(uint32_t /*flags*/) { return -1; }
  int update(int64_t /*time*/, int /*count*/) { return -1; }
  int update(int /*value*/) { return -1; }
  int update(int /*value*/, int64_t /*a*/, int64_t /*b*/, int /*mode*/) { return -1; }
  int update(const Region&) { return -1; }
  int update(const Number&) { return -1; }
  int net(int /*value*/) { return -1; }

  // Its companion.
  bool is_cmc_active(unsigned /*seconds*/) const { return false; }
  int cmc_update(const Version&) { return -1; }
  int cmc_update(uint16_t /*a*/, uint16_t /*b*/) { return -1; }
  int cmc_update(int64_t /*time*/) { return -1; }

  // Their starts.
  bool is_need_start_stub(uint32_t /*now*/) { return false; }
  int update_start_reason(const char* /*text*/, int /*kind*/) { return -1; }
  const char* get_start_reason(std::string& out, int /*kind*/) const { return (out = "-").c_str(); }

  /// Turns "a|b" into the block's form of a list: items that end with a zero, and an empty one
  /// last. `out` must hold `max` + 2 bytes. Returns the characters taken, at most `max`.
  static int setup(char* out, int max, const char* text);
  /// Appends such a list as "a|b|".
  static const char* get(const char* items, std::string& out);
};

}  // namespace xo::common
