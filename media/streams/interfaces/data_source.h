#pragma once

#include <cstdint>
#include <string>

#include "common/foundation/a_message.h"
#include "media/rezav/base/object.h"

class IDataSourceListener;

// Where the bytes of a stream come from, as the sourcers see it. Any thread may call.
class CDataSource {
 public:
  static constexpr InterfaceId kId{{0x3d6f1a52, 0x4b7e90c4, 0x8a21d5f3, 0x64c0be17}};

  virtual ~CDataSource() = default;

  virtual std::string GetUrl() const = 0;
  // Null for none. Once this returns, the one before is not called any more.
  virtual int32_t SetListener(IDataSourceListener*) { return ME_OK; }
  // Fills in the items that it knows.
  virtual int32_t getInfo(AMessage*) { return ME_OK; }
  virtual int32_t SetSession(int32_t) { return ME_OK; }
  // Playback begins, with so many milliseconds of video on their way to the decoder.
  virtual int32_t BeginPlayback(int64_t) { return ME_OK; }
};

// The data sources of the process. Any thread may call; null for one that is unknown.
class CDataSourceManager {
 public:
  // Knows no source until a manager is named in the StreamMakers.
  static CDataSourceManager* GetInstance();

  virtual ~CDataSourceManager() = default;

  virtual sp<CDataSource> GetDataSource(int32_t) { return nullptr; }
  virtual sp<CDataSource> GetDataSourceByUrl(const std::string&) { return nullptr; }
};
