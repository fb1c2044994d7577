/*
 * Runs requests by priority with a limit on how many are under way. Enqueueing checks a request,
 * lets its plug-in prepare it and adds it on a later pass of the event loop. While queued, its
 * completion block is the manager's own, which removes the request and then retries it or calls
 * the owner's block. Started requests stay in the queue until they end, so they count towards the
 * limit and block equal ones.
 */
#include "sdk/support/request_layer.h"

#include <QCryptographicHash>
#include <QJsonArray>
#include <QJsonDocument>

#include <algorithm>

namespace {

constexpr int kNoConnection = 0;

// States 0 and 2 to 4 allow 3 requests at once; others, such as the initial 1, allow 5.
int concurrentRequests(int netState) {
  const bool cellular = netState >= 2 && netState <= 4;
  return cellular || netState == kNoConnection ? 3 : 5;
}

}  // namespace

void VNRequest::setParameter(const QVariant& value, const QString& key) {
  if (value.isValid() && !key.isNull()) mParameters.insert(key, value);
}

// The parameters are ordered by key, so the order of setting them doesn't matter. Priority is
// included: the same question at another priority is a different request.
QByteArray VNRequest::identifier() const {
  QJsonArray texts{"VNRequest", requestType, responseClass ? responseClass->className() : "",
                   priority};
  for (auto it = mParameters.begin(); it != mParameters.end(); ++it) {
    const QJsonValue value = QJsonValue::fromVariant(it.value());
    const QString address = QString::number(reinterpret_cast<quintptr>(it->constData()));
    // A value without a JSON form comes out as null, so the address of its data tells it from
    // others.
    texts << it.key() << (value.isNull() && !it->isNull() ? address : value);
  }
  return QCryptographicHash::hash(QJsonDocument(texts).toJson(), QCryptographicHash::Md5).toHex();
}

void VNRequest::start() {
  if (!mCancelled && startBlock) startBlock();
}

void VNRequest::cancel() {
  // Marked first, so a cancel block that calls cancel() again returns here.
  if (std::exchange(mCancelled, true)) return;
  if (cancelBlock) cancelBlock();
  // Called through a copy, because leaving the queue clears mLeaveQueue while it runs.
  if (const auto leave = mLeaveQueue) leave();
}

VNManager* VNManager::sharedInstance() {
  static auto* manager = new VNManager;
  return manager;
}

void VNManager::registerPlugin(std::shared_ptr<VNPluginProtocol> plugin, const QString& type) {
  if (plugin && !type.isNull()) mPlugins.insert(type, std::move(plugin));
}

const char* VNManager::refusalOf(const VNRequest& request) const {
  if (mNetState == kNoConnection) return VN_ERROR_NO_NETWORK;
  if (!request.responseClass || !request.responseClass->inherits(&VNResponse::staticMetaObject)) {
    return VN_ERROR_UNKNOWN_RESPONSE;
  }
  return mPlugins.contains(request.requestType) ? nullptr : VN_ERROR_UNKNOWN_REQUEST;
}

void VNManager::enqueueWithRequest(const VNRequestPtr& request) {
  // Runs before the checks, thus also for a refused request and again for each retry.
  if (request->willEnqueueBlock) request->willEnqueueBlock();
  if (const char* code = refusalOf(*request)) {
    if (request->completedBlock) request->completedBlock(*request, std::nullopt, VNError{code});
    return;
  }
  mPlugins.value(request->requestType)->parseRequest(request);
  // The identifier and completion block are read in add(), so the caller may still set them after
  // this returns. A refusal, however, has already been reported by then.
  QMetaObject::invokeMethod(
      this, [this, request] { add(request); }, Qt::QueuedConnection);
}

void VNManager::add(const VNRequestPtr& request) {
  const QByteArray identifier = request->identifier();
  if (request->isCancelled() || std::ranges::count(mQueue, identifier, &Entry::identifier)) return;

  // Goes before the first entry of lower priority: into 5, 3, 3 a new 4 goes second and a new 3
  // last.
  const auto place = std::ranges::find_if(
      mQueue, [&](const Entry& entry) { return entry.request->priority < request->priority; });
  // The owner's block must be saved in the entry before the next line replaces it.
  mQueue.insert(place, {request, identifier, request->completedBlock});
  request->completedBlock = std::bind_front(&VNManager::complete, this);
  // A raw pointer, since a shared one stored in the request would keep it alive forever.
  request->mLeaveQueue = [this, queued = request.get()] { take(*queued); };
  startWaiting();
}

void VNManager::startWaiting() {
  // When the limit falls from 5 to 3, running requests go on, and none starts until fewer than 3
  // remain.
  while (std::ranges::count(mQueue, true, &Entry::started) < concurrentRequests(mNetState)) {
    const auto next = std::ranges::find(mQueue, false, &Entry::started);
    if (next == mQueue.end()) return;
    next->started = true;
    const VNRequestPtr request = next->request;  // starting may change the queue
    request->start();
  }
}

void VNManager::complete(VNRequest& request, const std::optional<VNResponse>& response,
                         const std::optional<VNError>& error) {
  // From here the request has its owner's block again, for the final call or for a new round in
  // the queue. A second completion finds no entry and is ignored.
  const VNRequestPtr ended = take(request);
  if (!ended || request.isCancelled() || !request.isValid) return;
  // With the default limit of 1, a listed code raises retryCount from 0 to 1 and queues the
  // request again; the next failure reaches the owner.
  if (error && request.retryErrorCodes.contains(error->code) &&
      request.retryCount < request.maxRetryCount) {
    ++request.retryCount;
    return enqueueWithRequest(ended);
  }
  if (request.completedBlock) request.completedBlock(request, response, error);
}

VNRequestPtr VNManager::take(const VNRequest& request) {
  const auto entry =
      std::ranges::find_if(mQueue, [&](const Entry& e) { return e.request.get() == &request; });
  if (entry == mQueue.end()) return nullptr;
  const VNRequestPtr taken = entry->request;
  // The queue's block may be running: it lives on until the next pass of the event loop.
  auto running = std::exchange(taken->completedBlock, entry->ownersBlock);
  taken->mLeaveQueue = nullptr;
  mQueue.erase(entry);
  // The task also holds the request, which may have no other owner left while its block is
  // running.
  QMetaObject::invokeMethod(
      this, [this, taken, running = std::move(running)] { startWaiting(); }, Qt::QueuedConnection);
  return taken;
}

void VNManager::reachabilityDidChanged(int currentNetState) {
  mNetState = currentNetState;
  if (mNetState == kNoConnection) {
    // Iterates over a copy, as cancelling erases entries from the queue. Priority 2 is cancelled,
    // the default 3 stays.
    for (const Entry& entry : std::vector(mQueue)) {
      if (entry.request->priority < VNRequest::kDefaultPriority) entry.request->cancel();
    }
  }
  // The new state may allow more requests at once than the former one.
  startWaiting();
}
