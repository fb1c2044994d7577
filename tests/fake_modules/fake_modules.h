#pragma once

#include "media/rezav/module/active_module.h"
#include "media/rezav/module/registry.h"
#include "tests/fake_modules/fake_film.h"

// They bid only for a FakeFilm, and speak with filters and engine as real modules do.
extern const SModuleRegEntry kFakeSourcer;
extern const SModuleRegEntry kFakeHardwareDecoder;
extern const SModuleRegEntry kFakeDecoder;
extern const SModuleRegEntry kFakeConsumer;

// The film that a module is asked for; null for any other source.
FakeFilm* FilmOf(const ModuleRequest& request);

// The run loop and the commands that all made-up modules share.
template <class Active>
class FakeModule : public Active {
 public:
  FakeModule(const char* name, const ModuleRequest& request)
      : Active(name, request), mFilm(*FilmOf(request)), mType(request.mediaType) {
    ++mFilm.liveModules;
  }
  ~FakeModule() override { --mFilm.liveModules; }

  int32_t QueryModuleInfo(AMessage* query) override {
    if (FakeFilm* asked = nullptr; query->findPointer("fake film", &asked))
      query->setPointer("fake film", &mFilm);
    return Active::QueryModuleInfo(query);
  }
  int32_t OnReleaseFromPipe(PipeRecord&) override { return this->PostCmd(SCmd(CMD_PIPE_SPACE)); }

  void OnRun() override {
    this->mState = STATE_RUNNING;
    OnStart();
    this->Reply(ME_OK);
    while (this->mbRun) {
      SCmd cmd;
      if (this->mState == STATE_PENDING) {
        this->GetCmd(cmd);
      } else if (!Work(cmd)) {
        continue;
      }
      this->AckCmd(cmd, Obey(cmd));
    }
  }

 protected:
  virtual void OnStart() {}
  // One step. True when a command came in its place.
  virtual bool Work(SCmd& cmd) = 0;

  virtual int32_t Obey(const SCmd& cmd) {
    switch (cmd.code) {
      case CMD_MODULE_PAUSE:
        this->SetPending(ETYPE_PENDING_PAUSE);
        break;
      case CMD_MODULE_RESUME:
        this->ClearPending(ETYPE_PENDING_PAUSE);
        break;
      case CMD_FLUSH:
        Flush();
        break;
      case CMD_MODULE_STOP:
        this->mbRun = false;
        break;
      case CMD_PIPE_SPACE:
        if (this->IsPending(ETYPE_PENDING_WAITOUT) && this->HasRoomyOutputPipe())
          this->ClearPending(ETYPE_PENDING_WAITOUT);
        break;
      case CMD_CLOCK_NOTIFY:
      case CMD_PENDING_CHANGED:
        break;
      default:
        mFilm.Hear({this->mSpec.kind, mType, cmd});
    }
    return ME_OK;
  }

  virtual void Flush() {
    for (const sp<IPipe>& pipe : this->GetOutputPipes(MEDIA_ANY)) pipe->ClearPipe();
    this->ReturnCurrentBuffer(this->mpCurInPipe);
    this->ClearAllPending();
    this->PostCmd(SCmd(CMD_PIPE_SPACE));
  }

  int32_t ForceStop() override {
    Flush();
    return ME_OK;
  }

  // False, and the module waits for room, when the pipe is full.
  bool Post(IPipe& pipe, const CGBuffer& buffer) {
    if (pipe.PostToPipe(buffer, buffer.GetBufferType() == ETYPE_BUFFER_EOS) == ME_OK) return true;
    this->SetPending(ETYPE_PENDING_WAITOUT);
    return false;
  }

  FakeFilm& mFilm;
  const MediaType mType;
};
