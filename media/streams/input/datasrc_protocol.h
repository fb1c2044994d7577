#pragma once

#include "media/streams/input/protocols.h"

// Lets FFmpeg read from a callback, through the protocol "datasrc". Its URL opens only while the
// record lives, and the record must outlive what was opened on it.
struct DataSrcInterface {
  // The count, 0 at the end, or an error. After AVERROR(EAGAIN) it is asked again.
  using Read = int64_t (*)(void* owner, int64_t offset, uint8_t* buffer, int size);

  DataSrcInterface(void* itsOwner, Read itsRead, int64_t totalSize = -1);
  ~DataSrcInterface();
  DataSrcInterface(const DataSrcInterface&) = delete;
  DataSrcInterface& operator=(const DataSrcInterface&) = delete;

  std::string url() const;

  void* const owner;
  const Read read;
  int64_t size;  // -1: the stream can't be positioned
};

namespace streams {

// For ffurl_register_protocol.
extern const URLProtocol kDataSrcProtocol;

}  // namespace streams
