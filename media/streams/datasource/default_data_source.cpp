/*
 * Answers two questions about a plain URL, and only if the caller has put their keys into the
 * query.
 */
#include "media/streams/datasource/default_data_source.h"

namespace {
// Decided by exclusion: what has none of these schemes and isn't a playlist counts as local, as a
// bare path does.
bool IsLocalFile(std::string_view url) {
  return !url.starts_with("http://") && !url.starts_with("https://") &&
         !url.starts_with("rtsp://") && !url.ends_with(".m3u8");
}
}  // namespace

sp<CDataSource> DefaultDataSource::create(const char* url, const SourceOptions* options) {
  return std::make_shared<DefaultDataSource>(url, options);
}

int32_t DefaultDataSource::getInfo(AMessage* query) {
  int32_t asked = 0;
  if (query->findInt32("datasource_bypass_urls", &asked))
    query->setInt32("datasource_bypass_urls", 1);
  if (query->findInt32("datasource_local_file", &asked))
    query->setInt32("datasource_local_file", IsLocalFile(mDSUrl));
  return ME_OK;
}
