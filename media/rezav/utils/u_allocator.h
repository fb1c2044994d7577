#pragma once

#include <cstdint>
#include <vector>

// One buffer of samples in a UQueue.
struct UNode {
  // The producer's bytes until the node is put into a data queue, from then on its own copy.
  const uint8_t* data = nullptr;
  int32_t size = 0;
  int64_t value = 0;  // these two are the producer's and travel unchanged
  int64_t word = 0;
  std::vector<uint8_t> ownBuffer{};  // kept for the next use
};

enum UAllocatorType : int32_t { UALLOCATOR_TYPE_PCM = 2, UALLOCATOR_TYPE_YUV = 3 };

class UAllocator {
 public:
  virtual ~UAllocator() = default;

  // Copies the node's bytes into its own buffer and returns that; null when it has no bytes.
  virtual uint8_t* alloc(UNode* node);
  // Releases the node's own buffer.
  virtual void free(UNode* node);

 protected:
  UAllocator(UAllocatorType type, const char* name) : mType(type), mName(name) {}

 private:
  friend class UAllocatorFactory;

  const UAllocatorType mType;
  const char* const mName;
  int32_t mUsers = 0;  // under the factory's lock
};

class UAudioPCMAllocator : public UAllocator {
 public:
  UAudioPCMAllocator() : UAllocator(UALLOCATOR_TYPE_PCM, "UAudioPCMAllocator") {}
};

class UVideoYUVAllocator : public UAllocator {
 public:
  UVideoYUVAllocator() : UAllocator(UALLOCATOR_TYPE_YUV, "UVideoYUVAllocator") {}
};

// The process has one allocator of each type for as long as somebody uses it. Any thread may call.
class UAllocatorFactory {
 public:
  // Null for an unknown type. Each answer must be given back once.
  static UAllocator* GetAllocator(int32_t type);
  static void DestoryAllocator(UAllocator* allocator);
};
