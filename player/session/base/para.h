#pragma once

#include <cstdint>
#include <map>
#include <string>

namespace MirvoPlayerNS {

// The parameters that come with a data source. Numbers are decimal text.
using ParamMap = std::map<std::string, std::string>;

// What every message and event of the session carries.
struct Para {
  // Leaves str3 and str4 alone.
  void reset() {
    msg = ext1 = ext2 = ext3 = ext4 = -1;
    str.clear();
    str2.clear();
    params.clear();
  }

  int32_t msg = -1;
  int32_t ext1 = -1;
  int32_t ext2 = -1;
  int32_t ext3 = -1;
  int32_t ext4 = -1;
  std::string str{};
  std::string str2{};
  std::string str3{};  // this one and the next do not travel through a queue
  std::string str4{};
  ParamMap params{};
};

}  // namespace MirvoPlayerNS
