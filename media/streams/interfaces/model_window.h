#pragma once

#include <algorithm>
#include <array>
#include <cstdint>

// The bitrate model and the speed model look at the last eight segments, oldest first.
constexpr int32_t kModelSteps = 8;

template <class T>
using ModelWindow = std::array<T, kModelSteps>;

// Drops the oldest value.
template <class T>
void Append(ModelWindow<T>& window, std::type_identity_t<T> value) {
  std::shift_left(window.begin(), window.end(), 1);
  window.back() = value;
}
