/*
 * Wraps a stdio file in an object whose operations hold one mutex, for writing or for reading.
 * Both kinds open through OpenFile, which replaces the current file, and close through the shared
 * Close or when the object goes. The reader's public methods take the lock and leave the work to
 * SeekLocked and ReadLocked, which expect it to be held. Failures are logged and returned as
 * codes.
 */
#include "media/rezav/utils/dump_file.h"

#include "common/osal/zud_log.h"

void* CDumpFile::QueryInterface(const InterfaceId& id) {
  return Answer<IObject, CDumpFile>(this, id);
}

const char* CDumpFile::GetObjectName() const {
  const std::scoped_lock lock(mMutex);
  // The lock covers the lookup, not the caller's later use of the pointer; another Open assigns
  // mPath anew.
  return mpFile ? mPath.c_str() : "[no name]";
}

bool CDumpFile::OpenFile(const std::string& path, const char* mode) {
  const std::scoped_lock lock(mMutex);
  // First, or what it still buffers could land in the same file after that was emptied.
  mpFile.reset();
  mpFile.reset(fopen(path.c_str(), mode));
  // Stored even if fopen failed; GetObjectName goes by mpFile, so such a path is not shown.
  mPath = path;
  return mpFile != nullptr;
}

int32_t CDumpFile::Close() {
  const std::scoped_lock lock(mMutex);
  mpFile.reset();
  return ME_OK;
}

int32_t CFileWriter::Open(const std::string& path) {
  // The "e" makes the descriptor close on exec, so that a program started by this process does not
  // inherit it.
  if (OpenFile(path, "we")) return ME_OK;
  ZudLogPrint(LOG_ERROR, kNoTag, "Can not fopen writer file:%s", path.c_str());
  return ME_FILE;
}

int32_t CFileWriter::Write(const void* data, size_t length) {
  const std::scoped_lock lock(mMutex);
  // Writing nothing succeeds on an open file without touching data. ME_OK means that stdio took
  // the bytes, which may still be in its buffer.
  if (mpFile && (length == 0 || fwrite(data, 1, length, mpFile.get()) == length)) return ME_OK;
  ZudLogPrint(LOG_ERROR, kNoTag, "WriteFile Failed!");
  return ME_FILE;
}

int32_t CFileReader::Open(const std::string& path) {
  if (OpenFile(path, "rbe")) return ME_OK;
  ZudLogPrint(LOG_ERROR, kNoTag, "Can not fopen read file:%s", path.c_str());
  return ME_FILE;
}

int32_t CFileReader::Seek(int64_t offset) {
  const std::scoped_lock lock(mMutex);
  return SeekLocked(offset);
}

int32_t CFileReader::Read(void* buffer, size_t length) {
  const std::scoped_lock lock(mMutex);
  return ReadLocked(buffer, length);
}

int32_t CFileReader::ReadAt(int64_t offset, void* buffer, size_t length) {
  const std::scoped_lock lock(mMutex);
  // Seek and read share one lock, so no other thread can move the position in between. The test
  // relies on ME_OK being 0.
  if (const int32_t result = SeekLocked(offset)) return result;
  return ReadLocked(buffer, length);
}

int64_t CFileReader::GetSize() {
  const std::scoped_lock lock(mMutex);
  if (!mpFile) return 0;
  // The size is found by going to the end, so the position is noted first and restored afterwards,
  // even if the first seek failed.
  const off_t position = ftello(mpFile.get());
  const bool atEnd = fseeko(mpFile.get(), 0, SEEK_END) == 0;
  if (!atEnd) ZudLogPrint(LOG_ERROR, kNoTag, "CFileReader seek to SEEK_END failed!");
  const int64_t size = atEnd ? ftello(mpFile.get()) : 0;
  if (fseeko(mpFile.get(), position, SEEK_SET) != 0)
    ZudLogPrint(LOG_WARNING, kNoTag, "CFileReader seek to curPos:%ld failed!", position);
  return size;
}

int32_t CFileReader::SeekLocked(int64_t offset) {
  // A negative offset fails. One past the end succeeds, and a read there then answers ME_NOT_NOW.
  if (mpFile && fseeko(mpFile.get(), offset, SEEK_SET) == 0) return ME_OK;
  ZudLogPrint(LOG_ERROR, kNoTag, "CFileReader seek to %ldfailed!", offset);
  return ME_FILE;
}

int32_t CFileReader::ReadLocked(void* buffer, size_t length) {
  if (mpFile && fread(buffer, 1, length, mpFile.get()) == length) return ME_OK;
  ZudLogPrint(LOG_ERROR, kNoTag, "CFileReader read file failed!");
  // Checking mpFile first keeps feof from a null pointer. After a short read the position is
  // behind the bytes that were delivered.
  return mpFile && feof(mpFile.get()) ? ME_NOT_NOW : ME_FILE;
}
