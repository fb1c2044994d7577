/*
 * Writes a small made-up disc into a temporary folder and asks for the places of its clips. The
 * helpers lay out the fields that the parser reads, with filler between them.
 */
#include "service/films/blu_ray.h"

#include <gtest/gtest.h>

#include <fstream>

#include "tests/support/temp_folder.h"

namespace service {
namespace {

std::string bigEndian(uint32_t number, int size) {
  std::string bytes;
  while (size-- > 0) bytes += static_cast<char>(number >> 8 * size);
  return bytes;
}

// A playlist that shows so many seconds of each clip.
std::string playlist(const std::vector<std::string>& clips, uint32_t seconds) {
  std::string items;
  for (const std::string& clip : clips) {
    // Starts at 1 second, so the out time alone is not the length. "streams" makes the item 27
    // bytes long, so the next one is found only by the length field.
    const std::string item = clip + "M2TS" + bigEndian(1, 2) + bigEndian(0, 1) +
                             bigEndian(45000, 4) + bigEndian((seconds + 1) * 45000, 4) + "streams";
    items += bigEndian(item.size(), 2) + item;
  }
  return "MPLS0200" + bigEndian(20, 4) + std::string(8, '\0') + bigEndian(items.size() + 6, 4) +
         bigEndian(0, 2) + bigEndian(clips.size(), 2) + bigEndian(0, 2) + items;
}

TEST(BluRay, ItsFilmIsTheLongestPlaylistWithoutALoop) {
  const support::TempFolder folder;
  const std::filesystem::path disc = folder.path() / "BDMV";
  create_directories(disc / "PLAYLIST");
  const auto write = [&](const char* name, const std::string& bytes) {
    std::ofstream(disc / "PLAYLIST" / name, std::ios::binary) << bytes;
  };
  write("00000.mpls", playlist({"00009"}, 900));
  // The film: 3 * 400 = 1200 seconds against the 900 before it. The loop that follows would win
  // with 2700.
  write("00001.mpls", playlist({"00007", "00002", "00005"}, 400));
  write("00002.mpls", playlist({"00009", "00009", "00009"}, 900));
  // Promises 8000 seconds, but its items begin at byte 30, and the 10 bytes left are fewer than
  // the 22 that an item needs, so it counts as empty.
  write("00003.mpls", playlist({"00002", "00005"}, 4000).substr(0, 40));
  const struct {
    const char* clip;
    int place;
  } cases[] = {{"00007", 1}, {"00002", 2}, {"00005", 3}, {"00009", 0}};
  for (const auto& c : cases)
    EXPECT_EQ(placeOnBluRay(disc / "STREAM" / (std::string(c.clip) + ".m2ts")), c.place) << c.clip;
  EXPECT_EQ(placeOnBluRay(folder.path() / "00007.m2ts"), 0);
}

}  // namespace
}  // namespace service
