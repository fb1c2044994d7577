/*
 * Logs a snapshot of one module: its state and pending flags, then its input pipes, then its
 * output pipes by media type. DumpModule reads them through CPipeAble and leaves the fill level of
 * each pipe to DumpFill.
 */
#include "media/rezav/module/active_module.h"

#include <map>

#include "common/osal/zud_log.h"

namespace {
constexpr const char* kTag = "fw_base_module";

void DumpFill(const char* side, const std::vector<sp<IPipe>>& pipes) {
  for (const sp<IPipe>& pipe : pipes) {
    ZudLogPrint(LOG_ALWAYS, kTag, "\t\t\t*****%s Pipe Size:%d, Free:%d*****", side,
                pipe->GetPipeDataCount(), pipe->GetPipeFreeCount());
  }
}
}  // namespace

void DumpModule(const CPipeAble& module, int32_t state, uint32_t pendingFlags) {
  ZudLogPrint(LOG_ALWAYS, kTag, "\t\t\t*****Module:%s, state:%d, pending%d*****",
              module.GetEndpointName(), state, pendingFlags);
  const std::vector<sp<IPipe>> inputs = module.GetInputPipes();
  ZudLogPrint(LOG_ALWAYS, kTag, "\t\t\t*****Input Pipe Count:%ld*****", std::ssize(inputs));
  DumpFill("Input", inputs);

  // Grouped by the type in each pipe's own spec, so a type without pipes gets no line. Two video
  // pipes and one audio pipe log a vector count of 2.
  std::map<MediaType, std::vector<sp<IPipe>>> outputs;
  for (const sp<IPipe>& pipe : module.GetOutputPipes(MEDIA_ANY))
    outputs[pipe->GetPipeSpec()->media_type].push_back(pipe);
  ZudLogPrint(LOG_ALWAYS, kTag, "\t\t\t*****Output Pipe Vector Count:%ld*****",
              std::ssize(outputs));
  for (const auto& [type, pipes] : outputs) {
    ZudLogPrint(LOG_ALWAYS, kTag, "\t\t\t*****%s has Output Pipe Count:%ld*****",
                MediaTypeName(type), std::ssize(pipes));
    DumpFill("Output", pipes);
  }
}
