#pragma once

#include "media/streams/interfaces/data_source.h"

// Stands for a plain URL, which the player opens by itself. It reads nothing.
class DefaultDataSource : public CDataSource {
 public:
  static sp<CDataSource> create(const char* url, const SourceOptions* options);
  static int32_t guess(const char*) { return DataSourceFactory::kTakes; }

  DefaultDataSource(const char* url, const SourceOptions* options)
      : CDataSource(url, options, "DefaultDataSource") {}

  // Answers "datasource_bypass_urls" and "datasource_local_file".
  int32_t getInfo(AMessage* query) override;
};
