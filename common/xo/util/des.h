#pragma once

#include <memory>

// Single blocks of DES, which the old playlist interface speaks. Keys and blocks are 8 bytes, and
// input and output may be the same block.

/// Filled by des_ky. Any number of threads may then use it.
struct des_key_schedule {
  struct RoundKeys;
  std::shared_ptr<const RoundKeys> keys;
};

void des_ky(const void* key, des_key_schedule& schedule);
void des_ec(const void* in, void* out, const des_key_schedule& schedule);
void des_dc(const void* in, void* out, const des_key_schedule& schedule);
