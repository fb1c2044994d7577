#include <cstdio>
#include <mutex>
#include <system_error>

#include "common/osal/log_text.h"
#include "multiscreen/dlna/control_point.h"
#include "multiscreen/dlna/device_text.h"
#include "multiscreen/upnp/thread_pool.h"

// Renderers that discovery misses, from a list of description addresses.
namespace dlna {
namespace {

constexpr size_t kMostDownloadsPerList = 10;
constexpr size_t kLongestUrl = 256;
constexpr size_t kLongestMac = 100;

// Both values stay for the life of the process.
std::mutex gLock;
upnp::ThreadPool* gPool = nullptr;
std::string& gRouterMac = *new std::string;

// Null when it can't be made; the next call tries again.
upnp::ThreadPool* CreateDownloadPool() {
  const std::lock_guard lock(gLock);
  try {
    if (!gPool)
      gPool = new upnp::ThreadPool({.minThreads = 2, .maxThreads = 4, .maxQueuedJobs = 40});
  } catch (const std::system_error&) {
    return nullptr;
  }
  return gPool;
}

void DescriptionDownloadJob(const std::string& url, int32_t origin) {
  std::optional<upnp::XmlNode> description;
  if (const int error = upnp::UpnpDownloadXmlDoc(url, description)) {
    std::printf("Error obtaining device description from %s -- error = %d\n", LogText(url).c_str(),
                error);
    return;
  }
  MakeDeviceText(*description, url, 0, origin);
}

void QueueDescriptionDownload(upnp::ThreadPool* pool, int32_t origin,
                              const std::optional<std::string>& url) {
  if (!pool || !url) return;
  pool->add([origin, cut = url->substr(0, kLongestUrl)] { DescriptionDownloadJob(cut, origin); });
}

bool isBehindOurRouter(const Json& entry) {
  const auto mac = entry["MacAddr"].text();
  const std::lock_guard lock(gLock);
  return !mac || gRouterMac.empty() || *mac == gRouterMac;
}

}  // namespace

void DlnaControlPoint::SetCurrentRounterMac(const char* mac) {
  if (!mac) return;
  const std::lock_guard lock(gLock);
  gRouterMac = std::string_view(mac).substr(0, kLongestMac);
}

int32_t DlnaControlPoint::DownloadDeviceDesUrls(int32_t origin, const char* text) {
  if (!text) return -1;
  upnp::ThreadPool* pool = CreateDownloadPool();
  const Json list = Json::parse(text);
  if (!list) return -1;

  size_t accepted = 0;
  for (const Json& element : list["result"].elements()) {
    const Json entry = Json::parse(element.text().value_or(""));
    if (!entry["desUrl"] || !isBehindOurRouter(entry)) continue;
    QueueDescriptionDownload(pool, origin, entry["desUrl"].text());
    if (++accepted == kMostDownloadsPerList) break;
  }
  return 0;
}

}  // namespace dlna
