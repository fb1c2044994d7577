// measure_sync [SECONDS]: plays a made-up film on the real engine, first undisturbed and then with
// ten seeks and a pause, and tells how far each picture was from its sound. Then it times the
// forced stop of a blocked read. The figures go to standard error, the engine's log to the output.

#include "common/osal/number_text.h"
#include "tools/measure_sync/measure.h"

int main(int argc, char** argv) {
  const bool inStep = MeasureSync(std::chrono::seconds(argc > 1 ? LeadingInt32(argv[1]) : 20));
  return MeasureForceStop() && inStep ? 0 : 1;
}
