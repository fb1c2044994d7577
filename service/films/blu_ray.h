#pragma once

#include <filesystem>
#include <string>
#include <vector>

namespace service {

// The clips of a disc's main film, which is its longest playlist: "00012" for the file
// "BDMV/STREAM/00012.m2ts". `disc` is the folder "BDMV".
std::vector<std::string> filmOfBluRay(const std::filesystem::path& disc);

}  // namespace service
