#pragma once

#include <cstdint>
#include <mutex>
#include <optional>
#include <string>

// A change of server that the player has asked for, from the command until the new server answers
// or fails. Any thread.
class AddressSwitch {
 public:
  bool running() const;
  // `addressInUse` and `waterLevel` are what the player has seen.
  void begin(std::string addressInUse, int32_t waterLevel);
  void setBefore(std::string address, double speed);
  void setAfter(std::string address);
  // Ignored while none runs.
  void setSpeedAfter(double speed);
  void cancel();

  // These end it and give the text of its report; nothing when none runs.
  std::optional<std::string> succeed(int32_t sliceId, int64_t position);
  std::optional<std::string> fail(std::string address, int32_t sliceId, int64_t position);

 private:
  struct Facts {
    int64_t startUs = 0;  // 0 while none runs
    std::string addressInUse = {};
    int32_t waterLevel = -1;
    std::string before = {};
    std::string after = {};
    double speedBefore = -1;
    double speedAfter = -1;
  };

  std::optional<std::string> finish(bool success, int32_t sliceId, int64_t position);

  mutable std::mutex mLock;
  Facts mFacts;
};
