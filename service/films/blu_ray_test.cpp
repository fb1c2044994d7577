#include "service/films/blu_ray.h"

#include <gtest/gtest.h>

#include <fstream>

#include "service/films/own_collection.h"
#include "service/films/own_files.h"
#include "tests/support/media_file.h"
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
    const std::string item = clip + "M2TS" + bigEndian(1, 2) + bigEndian(0, 1) +
                             bigEndian(45000, 4) + bigEndian((seconds + 1) * 45000, 4) + "streams";
    items += bigEndian(item.size(), 2) + item;
  }
  return "MPLS0200" + bigEndian(20, 4) + std::string(8, '\0') + bigEndian(items.size() + 6, 4) +
         bigEndian(0, 2) + bigEndian(clips.size(), 2) + bigEndian(0, 2) + items;
}

TEST(BluRay, ItsFilmIsTheLongestPlaylistWhereEachClipCountsOnce) {
  const support::TempFolder folder;
  create_directories(folder.path() / "PLAYLIST");
  const auto write = [&](const char* name, const std::string& bytes) {
    std::ofstream(folder.path() / "PLAYLIST" / name, std::ios::binary) << bytes;
  };
  write("00000.mpls", playlist({"00009"}, 900));
  write("00001.mpls", playlist({"00007", "00002", "00007", "00005"}, 400));
  write("00002.mpls", playlist({"00009", "00009", "00009"}, 900));
  write("00003.mpls", playlist({"00002", "00005"}, 4000).substr(0, 40));
  EXPECT_EQ(filmOfBluRay(folder.path()), (std::vector<std::string>{"00007", "00002", "00005"}));
  EXPECT_TRUE(filmOfBluRay(folder.path() / "PLAYLIST").empty());
}

TEST(BluRay, PlaysWholeAlsoWhereAnEarlierVersionHasReadIt) {
  const support::TempFolder folder;
  const std::filesystem::path films = folder.path() / "films", disc = films / "Heat/BDMV";
  create_directories(disc / "PLAYLIST");
  create_directories(disc / "STREAM");
  std::ofstream(disc / "PLAYLIST/00000.mpls", std::ios::binary) << playlist({"00002", "00001"}, 3);
  for (const char* name : {"00001.m2ts", "00002.m2ts"})
    copy_file(support::mediaFile({.container = "ts"}), disc / "STREAM" / name);
  OwnFiles known = listOwnFiles(films, {}, [] {});
  identify(films, {}, known, [] { return false; });
  for (OwnFile& file : known.films) probe(films, file);
  saveOwnFiles(known, folder.path() / "known");

  OwnCollection collection(films, folder.path() / "known");
  const auto catalogue = collection.catalogue();
  ASSERT_FALSE(catalogue->titles().empty());
  const Video& film = catalogue->titles()[0].videos[0];
  EXPECT_EQ(film.file.stem(), "00002");
  EXPECT_EQ(film.furtherFiles.size(), 1u);
}

}  // namespace
}  // namespace service
