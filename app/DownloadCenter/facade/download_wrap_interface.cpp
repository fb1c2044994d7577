/*
 * Forwards the page's calls to a single DlControllerWrap and converts Qt texts to UTF-8 standard
 * strings on the way. Building the object starts the daemon through that wrap, and releasing the
 * wrap stops it. The forwarding methods test the pointer first, which is what makes late calls
 * from the page harmless after the shutdown.
 */
#include "app/DownloadCenter/facade/download_wrap_interface.h"

#include "app/DownloadCenter/facade/controller_wrap.h"
#include "common/osal/product_folders.h"

DownloadWrapInterface::DownloadWrapInterface(DownloadEvents& events)
    : downloader(std::make_unique<DlControllerWrap>(FolderPath(ProductFolder::kWorking), events)) {}

// Defined here because the header only declares DlControllerWrap, and unique_ptr needs the
// complete type to delete it.
DownloadWrapInterface::~DownloadWrapInterface() = default;

// Resetting runs the wrap's destructor, which stops the controller. A second call, or the real
// destructor later, finds a null pointer and does nothing.
void DownloadWrapInterface::destructor() { downloader.reset(); }

void DownloadWrapInterface::onAdd(int tag, const QString& download_url, bool encrypt) {
  if (downloader) downloader->onAdd(tag, download_url.toStdString(), encrypt);
}

void DownloadWrapInterface::onStart(int tid) {
  if (downloader) downloader->onStart(tid);
}

void DownloadWrapInterface::onPause(int tid) {
  if (downloader) downloader->onPause(tid);
}

void DownloadWrapInterface::onDelete(int tid) {
  if (downloader) downloader->onDelete(tid);
}

void DownloadWrapInterface::onLoad() {
  if (downloader) downloader->onLoad();
}

void DownloadWrapInterface::onSave() {
  if (downloader) downloader->onSave();
}

void DownloadWrapInterface::onSetMaxConcurrentTasks(int limit) {
  if (downloader) downloader->onSetMaxConcurrentTasks(limit);
}

void DownloadWrapInterface::onSetMaxDlSpeed(int limit) {
  if (downloader) downloader->onSetMaxDlSpeed(limit);
}

void DownloadWrapInterface::onConnectMxget(const QString& timeStamp) {
  if (downloader) downloader->onConnectMxget(timeStamp.toStdString());
}

void DownloadWrapInterface::onRestart() {
  if (downloader) downloader->restartController();
}

void DownloadWrapInterface::refreshMxgetMvtk(const QString& mvtk, const QString& stoken,
                                             const QString& ptoken) {
  if (!downloader) return;
  downloader->refreshMxgetMvtk(mvtk.toStdString(), stoken.toStdString(), ptoken.toStdString());
}

bool DownloadWrapInterface::onMxgetPidIsExist() const {
  return downloader && DlControllerWrap::isDaemonAlive();
}

// Reads a static atomic, so it needs no living wrap and still answers after `destructor`.
int DownloadWrapInterface::daemonGeneration() { return DlControllerWrap::restart_count; }
