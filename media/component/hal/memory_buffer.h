#pragma once

#include <cstdint>
#include <string>

// Memory that a picture is laid over. For one thread at a time.
class IMemoryBuffer {
 public:
  IMemoryBuffer() = default;
  virtual ~IMemoryBuffer() = default;
  IMemoryBuffer(const IMemoryBuffer&) = delete;
  IMemoryBuffer& operator=(const IMemoryBuffer&) = delete;

  // Returns the size that it has afterwards. A negative size counts as 0.
  virtual int Resize(int size) = 0;
  virtual uint8_t* GetPointer() const = 0;
  virtual int GetSize() const = 0;
};

// On the heap. Its bytes are not cleared, so they cost nothing until they are written.
class CMemoryBuffer : public IMemoryBuffer {
 public:
  ~CMemoryBuffer() override;

  // A failure leaves it empty.
  int Resize(int size) override;
  uint8_t* GetPointer() const override { return mBytes; }
  int GetSize() const override { return mSize; }

 private:
  uint8_t* mBytes = nullptr;
  int mSize = 0;
};

// Under a name by which other processes of the same user can map it.
class CSharedMemoryBuffer : public IMemoryBuffer {
 public:
  ~CSharedMemoryBuffer() override { SetSharedMemorySize(0); }

  // Once only, before it gets a size. Six random digits are added to the name.
  bool SetSharedMemoryName(const char* name);
  // Empty until it is named.
  const std::string& GetName() const { return mName; }
  // Others have mapped it with its size: it takes another only after size 0, which removes it.
  int SetSharedMemorySize(int size);

  int Resize(int size) override { return SetSharedMemorySize(size); }
  uint8_t* GetPointer() const override { return mMapped; }
  int GetSize() const override { return mSize; }

 private:
  void Map(int size);
  void Unmap();

  std::string mName;
  uint8_t* mMapped = nullptr;
  int mSize = 0;
};
