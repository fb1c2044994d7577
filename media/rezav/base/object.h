#pragma once

#include <cstdint>
#include <memory>
#include <new>
#include <type_traits>
#include <utility>

#include "common/osal/osal.h"
#include "common/osal/zud_types.h"

struct InterfaceId {
  uint32_t words[4];
  bool operator==(const InterfaceId&) const = default;
};

// The identifiers of the base interfaces. Each interface names its own as kId.
namespace interface_id {
constexpr InterfaceId kObject{{0x312f2221, 0x45d51e0a, 0xc5bc0195, 0x113019fb}};
constexpr InterfaceId kActiveObject{{0x79aebf72, 0x4dc6e5af, 0xe16b9cbc, 0xae044a8a}};
constexpr InterfaceId kFilter{{0x362112df, 0x4ed56db6, 0x82a480ac, 0x1ff8f873}};
constexpr InterfaceId kMsgSink{{0xf5a4e309, 0x4b513469, 0x716f538f, 0x5c668b43}};
constexpr InterfaceId kEngineMsgSink{{0x7cf5ac14, 0x406100ef, 0x303ec2ad, 0x33916421}};
constexpr InterfaceId kComponent{{0x8eed9efc, 0x458fb080, 0x74034889, 0x8ccddf69}};
constexpr InterfaceId kActiveEngine{{0xe38f9fec, 0x4f19180c, 0xe229b2a2, 0x6a6d04a3}};
constexpr InterfaceId kAppMsgSink{{0x23ff7834, 0x4b72e67d, 0x2a365899, 0x896dac12}};
constexpr InterfaceId kPlaybackEngine{{0x5d0c71a4, 0x4f3be829, 0xb7e2409d, 0x1c96a35f}};
constexpr InterfaceId kMsgSys{{0x7be9474e, 0x44466931, 0xe7086c97, 0xb1493279}};
constexpr InterfaceId kMsgPort{{0x7be9472e, 0x44466a31, 0xe7086c97, 0xb1499259}};
constexpr InterfaceId kModule{{0xec8cd13c, 0x4d39916e, 0x226363b8, 0xd51036bb}};
constexpr InterfaceId kModuleSourcer{{0xec8cd13c, 0x4d39916e, 0x226363b8, 0xd51136bb}};
constexpr InterfaceId kModuleDecoder{{0x30701487, 0x4aa9b9c4, 0x17ee08b2, 0x890eb5ce}};
constexpr InterfaceId kModuleConsumer{{0xec8cd13c, 0x4d39916e, 0x226363b8, 0xd51336bb}};
constexpr InterfaceId kClockListener{{0xdcb5e870, 0x4e6ee58f, 0xf2b3b4a0, 0x56278dfb}};
constexpr InterfaceId kClockSource{{0xdcb5e870, 0x4e6ee58f, 0x22b3b4a0, 0x56278dab}};
constexpr InterfaceId kPipeAble{{0x7cf5ac14, 0x406100ef, 0x303ec2ad, 0x339f6421}};
constexpr InterfaceId kPipeHooks{{0x7cf5ac14, 0x406100ef, 0x373eb2ad, 0x33916421}};
constexpr InterfaceId kNetAdaptor{{0x7cf57c11, 0xb16a10e5, 0xc03b2dff, 0x339f6421}};
constexpr InterfaceId kLoadingControl{{0x5be1a7c2, 0x4c0d93e8, 0x9a41f6b7, 0x20d85e13}};
constexpr InterfaceId kDataSourceListener{{0x91c47d0a, 0x4e72b5f1, 0x8d3c60ae, 0x6f19c2b4}};
constexpr InterfaceId kConfigHAL{{0x000efd66, 0x4378fef3, 0xa55f868c, 0x599c0da9}};
constexpr InterfaceId kConfigEnvContext{{0x000efd66, 0x4378fef3, 0xb55f868c, 0x529c0da9}};
constexpr InterfaceId kConfigManager{{0x000efd66, 0x4378fef3, 0xc55f868c, 0x579c0da9}};
constexpr InterfaceId kConfigTimeStamp{{0x000efd66, 0x43bcfef3, 0xc55f869c, 0x579c0da9}};
constexpr InterfaceId kConfigNetPolicy{{0x12357c11, 0xb17912e5, 0xc03b2dff, 0x339f6421}};
constexpr InterfaceId kParamGetHandler{{0x7cf57c11, 0xb06a12e5, 0x303ecdaa, 0x339f64b1}};
constexpr InterfaceId kParamSetHandler{{0x7cf57c11, 0xb16a00e5, 0xc03ecdaa, 0x339f6421}};
}  // namespace interface_id

// Root of every framework interface. Interfaces derive from it virtually.
class IObject {
 public:
  static constexpr InterfaceId kId = interface_id::kObject;

  // Asked through Query; answers null for an interface that the object does not have.
  virtual void* QueryInterface(const InterfaceId& id) = 0;
  // Ends what the object runs while all of it still exists, then frees it.
  virtual void Delete() = 0;
  virtual void Dump() {}
  virtual const char* GetObjectName() const { return nullptr; }
  virtual int32_t GetId() const { return -1; }

 protected:
  virtual ~IObject() = default;
};

// Another interface of the same object, or null.
template <class I>
I* Query(IObject* object) {
  static_assert(std::is_same_v<I, IObject> || I::kId != IObject::kId,
                "the interface needs a kId of its own");
  return object ? static_cast<I*>(object->QueryInterface(I::kId)) : nullptr;
}

// For QueryInterface: `self` as the one of `Interfaces` that `id` names, or null.
template <class... Interfaces, class Self>
void* Answer(Self* self, const InterfaceId& id) {
  void* answer = nullptr;
  ((id == Interfaces::kId ? (answer = static_cast<Interfaces*>(self)) : nullptr), ...);
  return answer;
}

class CObject : public virtual IObject {
 public:
  void* QueryInterface(const InterfaceId& id) override { return Answer<IObject>(this, id); }
  void Delete() override { delete this; }
  const char* GetObjectName() const override { return "CObject"; }
};

inline void SafeDeleteObject(IObject* object) {
  const CThread::NoExit cleanUp;
  if (object) object->Delete();
}

struct ObjectDeleter {
  void operator()(IObject* object) const { SafeDeleteObject(object); }
};

template <class T>
using Owned = std::unique_ptr<T, ObjectDeleter>;

// What the Create of a class does: allocates and constructs; null when Construct fails.
template <class T, class... Arguments>
Owned<T> CreateObject(Arguments&&... arguments) {
  Owned<T> object(new T(std::forward<Arguments>(arguments)...));
  return object->Construct() == ME_OK ? std::move(object) : nullptr;
}
