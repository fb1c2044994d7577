#pragma once

#include "common/foundation/a_message.h"
#include "media/rezav/base/object.h"

class ZudGeneralConfig;

class IParamGetHandler : public virtual IObject {
 public:
  static constexpr InterfaceId kId = interface_id::kParamGetHandler;

  // The message asks by holding an item such as "duration" and gets the answer written into it.
  // Only one question is answered. The module that knows is asked on the caller's thread.
  virtual int32_t GetParam(const sp<AMessage>& query) = 0;
};

class IParamSetHandler : public virtual IObject {
 public:
  static constexpr InterfaceId kId = interface_id::kParamSetHandler;

  // Gets the parameters last, after all other parts of the engine.
  virtual int32_t SetParam(const sp<AMessage>& params) = 0;
};

class CParamGetHandler : public virtual CObject, public IParamGetHandler {
 public:
  explicit CParamGetHandler(ZudGeneralConfig* owner) : mpOwner(owner) {}

  void* QueryInterface(const InterfaceId& id) override {
    return Answer<IParamGetHandler, IObject>(this, id);
  }
  int32_t GetParam(const sp<AMessage>& query) override;

 private:
  ZudGeneralConfig* const mpOwner;
};

// No parameter is left for it to handle.
class CParamSetHandler : public virtual CObject, public IParamSetHandler {
 public:
  void* QueryInterface(const InterfaceId& id) override {
    return Answer<IParamSetHandler, IObject>(this, id);
  }
  int32_t SetParam(const sp<AMessage>&) override { return ME_OK; }
};
