// Merges segment files as the daemon does, but keeps them and writes no header before the film.

#include <iostream>

#include "daemon/merge/flv_merger.h"
#include "daemon/merge/mp4_merger.h"

int main(int argc, char** argv) {
  if (argc < 4) {
    std::cerr << "merge_segments OUTPUT.mp4|OUTPUT.flv SEGMENT SEGMENT...\n";
    return 2;
  }
  const std::string output = argv[1];
  const std::vector<std::string> segments(argv + 2, argv + argc);
  const int result = output.ends_with(".flv")
                         ? mxget::CFlvMerger().merge_flv_file(segments, output)
                         : mxget::CMp4_Merger().merge_mp4_file(segments, output);
  if (result != 0) std::cerr << "merge_segments: failed with " << result << '\n';
  return result == 0 ? 0 : 1;
}
