#pragma once

// The data sources as protocols and demuxers use them. A null source does nothing and answers 0.

#include "media/streams/interfaces/data_source.h"

sp<CDataSource> ds_getDataSourceObject(int32_t id);
int32_t ds_doDataSourceOpen(CDataSource* source);
int32_t ds_doDataSourceRead(CDataSource* source, int64_t offset, uint8_t* buffer, int32_t size);
int64_t ds_doDataSourceSeek(CDataSource* source, int64_t position);
int64_t ds_doDataSourceReadSeek(CDataSource* source, int64_t timeMs, int32_t flags);
int64_t ds_doDataSourceGetSize(CDataSource* source);
// The source stays registered.
int32_t ds_closeDataSourceObject(CDataSource* source);
bool ds_isStreamed(CDataSource* source);
void ds_setInterruptCallback(CDataSource* source, const AVIOInterruptCB& interrupt);

// -1 for an unknown id. `url` stays as it is unless the source was redirected.
int32_t ds_getEffectiveUrl(int32_t id, std::string* url);
// The URL that stands behind a "DS://" one; empty when there is none.
std::string ds_getActualUrl(const std::string& internalUrl);
// Registers the URL and answers the one that plays it; on failure empty, with `id` untouched.
std::string ds_addDataSource(const std::string& url, int32_t* id);
void ds_preloadSource(const std::string& url);
