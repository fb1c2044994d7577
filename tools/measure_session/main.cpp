/*
 * Chooses one of four measurements by the first argument, and checks the number of arguments
 * before it reads the others. Anything that fits no mode prints the usage and ends with 2.
 */
#include <iostream>

#include "common/osal/memory_arenas.h"
#include "common/osal/number_text.h"
#include "common/osal/zud_log.h"
#include "tools/measure_session/measure.h"

int main(int argc, char** argv) {
  UseOneMemoryArena();
  ZudLogSetOutput(0);
  const std::string mode = argc > 1 ? argv[1] : "";
  if (mode == "first" && argc == 4) {
    showFirstPicture(argv[3], LeadingInt32(argv[2]));
  } else if (mode == "figures" && argc == 5) {
    measureSession(argv[3], argv[4], LeadingInt32(argv[2]));
  } else if (mode == "seeks" && argc > 4) {
    measureSeeks(argv[3], LeadingInt32(argv[2]), {argv + 4, argv + argc});
  } else if (mode == "stalls" && argc == 5 && LeadingInt32(argv[4]) > 1) {
    // Numbers below 2 are refused because kill() takes 0 and negative ones for groups of
    // processes, and 1 is the system's first process.
    proveStalls(argv[3], LeadingInt32(argv[2]), LeadingInt32(argv[4]));
  } else {
    std::cerr << "usage: measure_session first SECONDS URL\n"
                 "       measure_session figures SECONDS URL_360P URL_720P\n"
                 "       measure_session seeks SECONDS URL SECOND...\n"
                 "       measure_session stalls SECONDS URL SERVER_PID\n";
    return 2;
  }
}
