#pragma once

#include <cstdint>
#include <string>

// What the cache asks of the application. This is a part of the cache's interface (mvcache.h) that
// the loaders use themselves. Any thread may call; the callbacks run on the thread that asks.

// Writes the host's addresses, separated by ';', as a terminated text.
using mvcache_httpdns_resolver = int32_t (*)(const char* host, char* addresses, int32_t size);
void mvcache_set_httpdns_resolver(mvcache_httpdns_resolver resolver);
// The resolver's result; -1 without one.
int32_t mvcache_httpdns_resolve(const char* host, char* addresses, int32_t size);

using mvcache_free_memory_callback = int64_t (*)();
void mvcache_set_free_memory_callback(mvcache_free_memory_callback callback);
// 256 MB without a callback.
int64_t mvcache_get_free_memory_kb();

// Fills in "WiFi", "Ethernet", "4G" or the like.
using mvcache_network_type_callback = void (*)(std::string& type);
void mvcache_set_network_type_callback(mvcache_network_type_callback callback);
// "NONE" without a callback.
std::string mvcache_get_network_type();

// The peer-assisted engine.
using mvcache_pcdn_command_callback = void (*)(const char* command, const char* argument);
using mvcache_pcdn_query_callback = void (*)(const char* name, const char* parameters, char* answer,
                                             int32_t size);
void mvcache_set_pcdn_callbacks(mvcache_pcdn_command_callback command,
                                mvcache_pcdn_query_callback query);
void mvcache_pcdn_command(const char* command, const char* argument);
// Empty without a callback.
std::string mvcache_pcdn_query(const char* name, const char* parameters);
