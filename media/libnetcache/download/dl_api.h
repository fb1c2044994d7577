#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <vector>

// The download library: the one place where the cache talks to the network.
//
// A handle runs one transfer at a time and tells everything through one callback. Any thread may
// call; a null handle answers DL_ERR_NULL_HANDLE. The callback runs on the transfer's thread, and
// on its own handle it may call only the DL_GetDownload… functions: the others wait for a lock that
// DL_StopDownload holds until the transfer has ended.

class DLCurl;   // one connection
class MDLCurl;  // one range over as many connections as its host has addresses

// Any other result is libcurl's own code: 6 unknown host, 18 body cut short, 33 wrong range, …
enum DL_Result : int32_t {
  DL_OK = 0,
  DL_ERR_WRITE = 23,  // one of several connections did not bring exactly its share
  DL_ERR_NULL_HANDLE = 1000,
  DL_ERR_BUSY = 1001,
  DL_ERR_INVALID_PARAM = 1002,
  DL_ERR_THREAD = 1003,
  DL_ERR_TIMEOUT = 1006,
  DL_ERR_ABORTED = 1007,
  DL_ERR_CONNECT = 1008,
  DL_ERR_BAD_URL = 1009,
  DL_ERR_TOO_MANY_REDIRECTS = 2000,
  DL_ERR_HTTP_400 = 2001,
  DL_ERR_HTTP_401 = 2002,
  DL_ERR_HTTP_403 = 2003,
  DL_ERR_HTTP_404 = 2004,
  DL_ERR_HTTP_408 = 2005,
  DL_ERR_HTTP_416 = 2006,
  DL_ERR_HTTP_4XX = 2007,
  DL_ERR_HTTP_502 = 2008,
  DL_ERR_HTTP_503 = 2009,
  DL_ERR_HTTP_504 = 2010,
  DL_ERR_HTTP_5XX = 2011,
};

// They take effect at the next transfer.
enum DL_Parameter : int32_t {
  DL_WRITEBUFFER_SIZE_INT,  // of DL_ET_DATA blocks: 1024 (the default) to 16384
  DL_CONN_TIMEOUT_INT,      // seconds, 10; 0 means 300
  DL_VERBOSE_INT,
  DL_RESERVED_INT,
  DL_ENABLE_IPV6_INT,
  DL_DIRECT_MODE_INT,    // data is delivered as it comes, not in blocks; no speed is measured
  DL_RESET_ENABLE_INT,   // 1; with 0, DL_ResetCurlHandle is refused
  DL_IP_ATTEMPTS_INT,    // per address, for MDLCurl
  DL_MAX_REDIRECTS_INT,  // 20
  DL_RESOLVE_ENTRY_STR,  // "host:port:address" that was last tried
};

// What `data` is; it lives for the call only.
enum DL_Event : int32_t {
  // Bytes of the body, from the range's start on, also when the server ignored the range (then
  // they go on to the end of the file, except on MDLCurl). Error pages come too: see
  // ResponseHeaders::carriesContent(). Unless in direct mode or on MDLCurl, each is one block but
  // for the rest after a success. Over RTMP, a DL_ChunkHeader and FLV bytes.
  DL_ET_DATA,
  DL_ET_HEADER,       // one line with its end, not terminated; those of redirects too
  DL_ET_FINISH,       // int32_t result; once, last. The handle is busy until the callback returns.
  DL_ET_INVALID_IP,   // the address that failed, as text
  DL_ET_CONNECT_IP,   // terminated text in DL_ADDRESS_TEXT_SIZE bytes
  DL_ET_PHASE,        // int32_t DL_Phase
  DL_ET_ENGINE_CODE,  // int32_t, libcurl's code of the last attempt
  DL_ET_PROGRESS,     // null; several times a second, also while nothing arrives
};

enum DL_Phase : int32_t {
  DL_PHASE_INIT = 50300,
  DL_PHASE_CONNECTED = 50302,
  DL_PHASE_REQUEST_SENT = 50303,
  DL_PHASE_HEADERS = 50304,
  DL_PHASE_DONE = 50305,
  DL_PHASE_RESOLVED = 50500,
  DL_PHASE_NEW_CONNECTION = 50505,
};

enum DL_FailurePhase : int32_t {
  DL_FAIL_RESOLVE = 50500,
  DL_FAIL_CONNECT = 50501,
  DL_FAIL_RECEIVE = 50502,
  DL_FAIL_REQUEST = 50503,
  DL_FAIL_OTHER = 50504,
};

constexpr int32_t DL_ADDRESS_TEXT_SIZE = 128;
// A request header that begins so is not sent: its rest is the body of a POST.
constexpr char DL_POST_DATA_PREFIX[] = "corvix-inter-post-data:";
// With this request header a body that comes compressed all the same is decoded, else it is
// refused. For files that are read from their beginning to their end.
constexpr char DL_DECODE_HEADER[] = "Accept-Encoding: identity";
// Followed by "timestamp/stream/chunkIndex" of the last DL_ChunkHeader received, an RTMP transfer
// goes on behind that packet; with stream -1 it starts at the time stamp; all -1 is a first start.
constexpr char DL_RTMP_START_PREFIX[] = "RTMPE-START: ";

// Begins every DL_ET_DATA of an RTMP transfer. It may be unaligned: copy it out.
struct DL_ChunkHeader {
  int32_t stream;
  int32_t chunkIndex;
  int64_t timestamp;  // ms
};
static_assert(sizeof(DL_ChunkHeader) == 16);

// How far a transfer got, and where it failed.
struct DL_DebugData {
  int32_t failurePhase = 0;   // 0 or a DL_FailurePhase
  int32_t addressFamily = 0;  // 0 IPv4, 1 IPv6
  std::array<uint8_t, 16> address{};
  std::string statusText;  // the URL, at most 1023 characters
  int32_t phase = DL_PHASE_INIT;
  int64_t elapsedUs = 0;
  int32_t engineCode = 0;

  // "0.0.0.0" before the first address is known.
  std::string addressText() const;
};

// Of the last attempt that has ended. Times are seconds since it began.
struct DL_DownloadInfo {
  int64_t httpCode = 0;
  double nameLookupTime = 0;
  double redirectTime = 0;
  double connectTime = 0;
  double tlsConnectTime = 0;
  double preTransferTime = 0;
  double startTransferTime = 0;
  double downloadSize = 0;
  double downloadSpeed = 0;  // bytes per second
  std::string effectiveUrl;
  std::string primaryIp;
  double contentLength = 0;
  std::string contentType;
};

// `handle` is the DLCurl or the MDLCurl.
using DL_Callback = void (*)(void* handle, void* userData, int32_t event, const void* data,
                             int32_t length);
// Asked with every DL_ET_PROGRESS; not 0 aborts the transfer.
using DL_InterruptFunc = int32_t (*)(void* userData);
using DL_Strings = std::vector<std::string>;

// Null on failure.
DLCurl* DL_CreateHandle();
// Stops the transfer, waits for it and frees the handle.
void DL_CloseHandle(DLCurl* handle);

// Fetches `length` bytes from `start`; 0 means to the end. `headers` are "Name: value". Answers at
// once with `async`, else with the transfer's result. A refused start delivers no event.
int32_t DL_Download(DLCurl* handle, const std::string& url, int64_t start, int64_t length,
                    bool async, DL_Callback pCBFunc, void* userData, const DL_Strings& headers,
                    DL_InterruptFunc pInterruptFunc = nullptr);
// Returns when no event will come any more, or with DL_ERR_TIMEOUT after `limitNs` (0: no limit).
int32_t DL_StopDownload(DLCurl* handle, int64_t limitNs = 0);

// An integer is given as its 4 or 8 bytes.
int32_t DL_SetParameter(DLCurl* handle, int32_t index, const void* value, int32_t length);
// `*value` is valid until the parameter is set or asked for again.
int32_t DL_GetParameter(DLCurl* handle, int32_t index, const void** value, int32_t* length);

// The addresses to try for `host`, in order, before the local DNS. None forgets the host; an empty
// host forgets all.
int32_t DL_AddResolves(DLCurl* handle, std::string host, const DL_Strings& addresses);
// Bytes per second, for the running transfer or else the next one. The limit starts at `max`; an
// adaptive one yields to other traffic of the same interface, down to `min`.
int32_t DL_SetDownloadSpeed(DLCurl* handle, bool enable, int32_t min, int32_t max, bool adaptive);
// Drops the open connections. Parameters and addresses stay.
int32_t DL_ResetCurlHandle(DLCurl* handle);

// Bytes per second; -1 while no transfer runs.
int32_t DL_GetDownloadSpeed(DLCurl* handle, double* speed);
int32_t DL_GetDownloadInfo(DLCurl* handle, DL_DownloadInfo* info);
int32_t DL_GetDownloadDebugData(DLCurl* handle, DL_DebugData* data);

// The same over several connections, for lengths of 16 KiB to 40 MiB and for length 0. The bytes
// arrive in order: the first connection's as they come, the others' when all have ended. Header
// lines are those of the first connection, which asks for its own share only.
MDLCurl* MDL_CreateHandle();
void MDL_CloseHandle(MDLCurl* handle);
int32_t MDL_Download(MDLCurl* handle, const std::string& url, int64_t start, int64_t length,
                     bool async, DL_Callback pCBFunc, void* userData, const DL_Strings& headers,
                     DL_InterruptFunc pInterruptFunc = nullptr);
int32_t MDL_StopDownload(MDLCurl* handle, int64_t limitNs = 0);
int32_t MDL_SetParameter(MDLCurl* handle, int32_t index, const void* value, int32_t length);
int32_t MDL_AddResolves(MDLCurl* handle, std::string host, const DL_Strings& addresses);
// DL_ERR_THREAD while several connections run.
int32_t MDL_SetDownloadSpeed(MDLCurl* handle, bool enable, int32_t min, int32_t max, bool adaptive);
int32_t MDL_ResetCurlHandle(MDLCurl* handle);
// One record for each connection of the last transfer that has ended.
int32_t MDL_GetDownloadDebugData(MDLCurl* handle, std::vector<DL_DebugData>* list);
