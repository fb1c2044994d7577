#pragma once

#include "media/pipeline/filter/general_filter.h"

// Makes the best decoder for each sourcer output that it is told of, and passes the word on.
class CGeneralDecoderFilter : public CGeneralFilter {
 public:
  static Owned<CGeneralDecoderFilter> Create(IMsgSink* engine, ZudGeneralConfig* config) {
    return CreateObject<CGeneralDecoderFilter>(engine, config);
  }
  CGeneralDecoderFilter(IMsgSink* engine, ZudGeneralConfig* config);

  // This filter needs nothing from the environment.
  int32_t AcceptContext(IConfigEnvContext*) { return ME_OK; }
  int32_t MsgProc(SMsg& msg) override;

 private:
  void OnPipeCmd() override;
  void ProcessKeptCmd() override { ProcessFilterCmd(); }
  int32_t ProcessOwnCmd(SCmd& cmd) override;

  int32_t ProcessFilterCmd();
  // Both of these return the answer for the sourcer filter.
  int32_t AcceptModule();
  int32_t PlugIn(const sp<IModule>& decoder, const ModuleRequest& request);
  // Null when there is none. A video decoder that fails makes way for the next best.
  sp<IModule> CreateDecoder(const ModuleRequest& request);
  void PostInfo(const char* name, int32_t value);
};
