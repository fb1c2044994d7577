#pragma once

#include <cstdio>
#include <memory>
#include <string>

#include "media/rezav/base/object.h"

// What writer and reader have in common. Any thread may call; an operation that fails, or finds no
// open file, answers ME_FILE.
class CDumpFile : public CObject {
 public:
  static constexpr InterfaceId kId{{0x7cf58c11, 0x506a00e5, 0x303ecdaa, 0x339f6421}};

  int32_t Construct() { return ME_OK; }
  void* QueryInterface(const InterfaceId& id) override;
  // The path of the open file, valid until it is closed.
  const char* GetObjectName() const override;

  // Closes the file that was open before.
  virtual int32_t Open(const std::string& path) = 0;
  int32_t Close();

 protected:
  struct CloseFile {
    void operator()(FILE* file) const { fclose(file); }
  };

  bool OpenFile(const std::string& path, const char* mode);

  mutable CMutex mMutex;  // guards the rest
  std::unique_ptr<FILE, CloseFile> mpFile;
  std::string mPath;
};

// Writes streams to files, for whoever looks for a fault.
class CFileWriter : public CDumpFile {
 public:
  static Owned<CFileWriter> Create() { return CreateObject<CFileWriter>(); }

  // Empties a file that exists.
  int32_t Open(const std::string& path) override;
  // The bytes of one call stay together.
  int32_t Write(const void* data, size_t length);
};

class CFileReader : public CDumpFile {
 public:
  static Owned<CFileReader> Create() { return CreateObject<CFileReader>(); }

  int32_t Open(const std::string& path) override;
  int32_t Seek(int64_t offset);
  // ME_NOT_NOW when the file ends first; what it still had is in the buffer then.
  int32_t Read(void* buffer, size_t length);
  int32_t ReadAt(int64_t offset, void* buffer, size_t length);
  // 0 when it can't be told. The position stays.
  int64_t GetSize();

 private:
  int32_t SeekLocked(int64_t offset);
  int32_t ReadLocked(void* buffer, size_t length);
};
