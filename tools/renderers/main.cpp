#include <unistd.h>

#include <cstdio>

#include "tools/renderers/renderers.h"

int main(int argc, char** argv) {
  const auto options = renderers::parseOptions({argv + 1, argv + argc});
  if (!options) {
    std::fputs("usage: renderers [--interface NAME] [--seconds N] [--play ADDRESS --on UDN]\n",
               stderr);
    return 2;
  }

  // The stack tells of its start and end on standard output; our readers want only the results.
  const int results = dup(STDOUT_FILENO);
  if (results < 0 || !std::freopen("/dev/null", "w", stdout)) {
    std::perror("renderers");
    return 1;
  }
  const auto failure = renderers::run(
      *options, [results](const std::string& line) { dprintf(results, "%s\n", line.c_str()); });
  if (failure) std::fprintf(stderr, "renderers: %s\n", failure->c_str());
  return failure ? 1 : 0;
}
