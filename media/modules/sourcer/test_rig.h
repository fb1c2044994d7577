/*
 * Plays the engine's part around one sourcer in tests. Open picks and creates the module for an
 * address and connects a pipe for each of its media types, so it has to succeed before commands,
 * queries or Seek are used. After Run, a test empties the pipes with TakeAll and looks at the
 * noted messages with Messages. The message list has its own lock, so messages may arrive while
 * the test reads.
 */
#pragma once

// A sourcer between a filter that notes its messages and real pipes that the test empties.

#include <gtest/gtest.h>

#include "media/modules/sourcer/sourcers.h"
#include "media/rezav/config/config.h"
#include "media/rezav/module/active_module.h"
#include "media/rezav/module/registry.h"
#include "media/rezav/pipe/pipe.h"
#include "tests/support/wait_until.h"

class SourcerRig : public virtual CObject, public IEngineMsgSink {
 public:
  ~SourcerRig() override {
    if (module && !Query<IActiveObject>(module.get())->IsForceStopped() && mbRunning)
      Send(CMD_MODULE_STOP);
    // The pipes give up their buffers and their link to the module before it is destroyed.
    for (const sp<CPipe>& pipe : pipes) {
      pipe->ClearPipe();
      pipe->DisconnectUpstream();
    }
    module.reset();
  }

  void* QueryInterface(const InterfaceId& id) override { return Answer<IEngineMsgSink>(this, id); }
  // The delay is ignored, so posted and sent messages are both noted at once.
  int32_t PostMsg(SMsg msg, int64_t) override { return MsgProc(msg); }
  int32_t SendMsg(SMsg msg) override { return MsgProc(msg); }
  int32_t MsgProc(SMsg& msg) override {
    const std::scoped_lock lock(mLock);
    mMessages.push_back(msg);
    return ME_OK;
  }

  bool Open(const std::string& url) {
    RegisterSourcers();
    source.url = url;
    const ModuleRequest request{.owner = this, .config = config.get(), .source = &source};
    module = ChooseModule(RegisteredModules(KIND_SOURCER), request)->Create(request);
    if (!module) return false;
    for (const auto& [type, count] : module->GetModuleSpec()->inputs) Connect(type);
    return true;
  }
  void Connect(MediaType type) {
    pipes.push_back(CPipe::CreateModulePipe(this, "test", module->GetModuleSpec()->outputs[type]));
    pipes.back()->SetMediaType(type);
    pipes.back()->ConnectUpstream(Query<CPipeAble>(module.get()));
  }
  int32_t Send(int32_t code) { return module->SendModuleCmd(SCmd(code), true); }
  // Only a module that accepted the command is stopped by the destructor.
  void Run() { mbRunning = Send(CMD_RUN) == ME_OK; }
  // As the engine does it.
  void Seek(int64_t milliseconds) {
    Send(CMD_MODULE_PAUSE);
    Send(CMD_FLUSH);
    SCmd seek(CMD_SEEK);
    // The position travels in ticks, not in milliseconds.
    seek.param.setInt64("position", milliseconds * kTicksPerMs);
    module->SendModuleCmd(seek, true);
    Send(CMD_MODULE_RESUME);
  }

  // By pipe; each ends with its end of stream.
  std::vector<std::vector<CGBuffer>> TakeAll() {
    std::vector<std::vector<CGBuffer>> taken(pipes.size());
    // Each round appends what has arrived since the last one, until every pipe has ended. If that
    // takes too long, the test fails but still gets what was taken.
    EXPECT_TRUE(support::waitUntil([&] {
      for (size_t i = 0; i < pipes.size(); ++i) {
        // The buffer is copied into the result before the loop's step releases the record.
        for (PipeRecord record; pipes[i]->GetBuffer(record) == ME_OK;
             pipes[i]->ReleaseBuffer(record))
          taken[i].push_back(std::get<CGBuffer>(record));
      }
      return std::ranges::all_of(taken, [](const auto& buffers) {
        return !buffers.empty() && buffers.back().GetBufferType() == ETYPE_BUFFER_EOS;
      });
    }));
    return taken;
  }

  std::vector<SMsg> Messages(int32_t code) {
    const std::scoped_lock lock(mLock);
    // A copy made under the lock, so the caller can go through it while more messages come in.
    std::vector<SMsg> found = mMessages;
    std::erase_if(found, [code](const SMsg& msg) { return msg.code != code; });
    return found;
  }
  // The int32 item `answer` of the answer to `question`.
  int32_t Ask(const char* question, const char* answer = nullptr) {
    AMessage query;
    // Stays when a separate `answer` item is missing. Without one, an unanswered question reads as
    // the 0 that the query carries.
    int32_t value = -1000;
    query.setInt32(question, 0);
    module->QueryModuleInfo(&query);
    query.findInt32(answer ? answer : question, &value);
    return value;
  }
  [[nodiscard]] bool AwaitBuffered(int32_t milliseconds) {
    return support::waitUntil([&] { return Ask("buffer duration") >= milliseconds; });
  }

  // Declared before env, which is queried from it, and before module, so that it is destroyed
  // after both.
  const Owned<ZudGeneralConfig> config = ZudGeneralConfig::Create({});
  IConfigEnvContext* const env = Query<IConfigEnvContext>(config.get());
  SourceContext source;
  Owned<IModule> module;
  std::vector<sp<CPipe>> pipes;  // video first

 private:
  bool mbRunning = false;
  std::mutex mLock;
  std::vector<SMsg> mMessages;
};
