/*
 * Routes casting calls to protocol objects and decides what the built-in file server gives out.
 * Calls that name a type or a client look the protocol up, and those that go through select also
 * leave it in mCurrent, which the playback calls use until stop takes it out. For a local film
 * convertHttpFileName comes first, as it makes the path, and offerHttpFile then opens that path to
 * the server. The server calls back into offeredFile and offerPart, which share the file maps with
 * these two under mFilesLock.
 */
#include "multiscreen/core/multi_screen.h"

#include <algorithm>
#include <cstdio>
#include <random>

#include "multiscreen/core/dlna_protocol.h"

namespace multiscreen {
namespace {

// This is already the public code, so callers hand it on without mapping it again.
int noProtocol() { return mapErrorCode(kNoTarget); }

// Televisions fetch from other addresses than they are found at, so who asks tells nothing. Only
// the renderer in use is told this number.
std::string secretNumber() {
  std::random_device random;
  std::string digits;
  // Each draw is joined without padding, so 7 followed by 42 adds "742" and the length varies from
  // number to number.
  for (int part = 0; part < 4; ++part) digits += std::to_string(random());
  return digits;
}

}  // namespace

MultiScreen* MultiScreen::GetInstance() {
  static auto* registry = new MultiScreen;
  return registry;
}

// The server's callbacks capture this, which holds because the one instance is never destroyed.
// mFileServer is declared last, so the maps and locks that the callbacks use exist before it.
MultiScreen::MultiScreen()
    : mFileServer([this](Text path) { return offeredFile(path); },
                  [this](Text address) { return offerPart(address); }) {
  mProtocols.push_back(std::make_unique<Dlna>());
  std::puts("MultiScreen add dlna.");
}

// A failure ends the loop: protocols further on are not called, while those before it have already
// done the operation.
int MultiScreen::forAll(int (ProtocolBase::*operation)()) {
  for (const auto& protocol : mProtocols) {
    if (const int error = (*protocol.*operation)()) return mapErrorCode(error);
  }
  return 0;
}

ProtocolBase* MultiScreen::protocolOfType(int type) const {
  for (const auto& protocol : mProtocols) {
    if (protocol->getProtocolType() == type) return protocol.get();
  }
  return nullptr;
}

// An unknown type falls back on the current protocol, so start with such a client still reaches
// that one; the result is null only when nothing is current either. The assignment yields the
// pointer just stored, not a second read, so another thread's change can't alter what this caller
// gets.
ProtocolBase* MultiScreen::select(int type) {
  ProtocolBase* protocol = protocolOfType(type);
  return protocol ? mCurrent = protocol : mCurrent.load();
}

std::vector<ClientInfo> MultiScreen::getClients() {
  std::vector<ClientInfo> all;
  for (const auto& protocol : mProtocols) {
    const std::vector<ClientInfo> clients = protocol->getClients();
    all.insert(all.end(), clients.begin(), clients.end());
  }
  return all;
}

ClientInfo MultiScreen::getCurrentClient() {
  return mProtocols.empty() ? ClientInfo() : mProtocols.front()->getCurrentClient();
}

int MultiScreen::setListener(const std::shared_ptr<MultiScreenListener>& listener) {
  int result = 0;
  // Each protocol gets the listener, also after one has failed; the code returned is that of the
  // last.
  for (const auto& protocol : mProtocols) result = protocol->setListener(listener);
  return mapErrorCode(result);
}

int MultiScreen::setCurrentClient(Text uuid) {
  ProtocolBase* protocol = select(kDlnaProtocol);
  if (!protocol) return noProtocol();
  protocol->setCurrentClient(uuid);
  return 0;
}

void MultiScreen::leaveClient(Text uuid, Text uri) {
  // Looked up without select, so the current protocol stays the one it was.
  if (ProtocolBase* protocol = protocolOfType(kDlnaProtocol)) protocol->leaveClient(uuid, uri);
}

int MultiScreen::setVantorData(int retryCount, int timeout) {
  ProtocolBase* protocol = select(kDlnaProtocol);
  if (!protocol) return noProtocol();
  protocol->setVantorData(retryCount, timeout);
  return 0;
}

int MultiScreen::setVantorStrData(Text json) {
  ProtocolBase* protocol = select(kDlnaProtocol);
  if (!protocol) return noProtocol();
  protocol->setVantorStrData(json);
  return 0;
}

int MultiScreen::enableAutoClean(bool on) {
  ProtocolBase* protocol = select(kDlnaProtocol);
  return protocol ? protocol->enableAutoClean(on) : noProtocol();
}

int MultiScreen::downloadDeviceDesUrls(int origin, Text json) {
  ProtocolBase* protocol = select(kDlnaProtocol);
  return protocol ? protocol->downloadDeviceDesUrls(origin, json) : noProtocol();
}

void MultiScreen::setHistoryReadAndWrite(ProtocolBase::ReadHistory read,
                                         ProtocolBase::WriteHistory write) {
  if (ProtocolBase* protocol = select(kDlnaProtocol)) protocol->setHistoryReadAndWrite(read, write);
}

void MultiScreen::enableUpnpNoblockingConnect(int timeout, int on) {
  if (auto* protocol = select(kDlnaProtocol)) protocol->enableUpnpNoblockingConnect(timeout, on);
}

void MultiScreen::setCurrentRounterMac(Text mac) {
  if (ProtocolBase* protocol = select(kDlnaProtocol)) protocol->setCurrentRounterMac(mac);
}

int MultiScreen::canSetMute(int protocolType, bool& can) {
  // A mere question must not change the current protocol, hence the plain lookup.
  ProtocolBase* protocol = protocolOfType(protocolType);
  return protocol ? mapErrorCode(protocol->canSetMute(can)) : noProtocol();
}

int MultiScreen::canSetVolume(int protocolType, bool& can) {
  ProtocolBase* protocol = protocolOfType(protocolType);
  return protocol ? mapErrorCode(protocol->canSetVolume(can)) : noProtocol();
}

int MultiScreen::sendAuthentication(const ClientInfo& client, Text password) {
  // The loop ends in 0 when nothing matches, so without this check an unknown type would look like
  // a success.
  if (!protocolOfType(client.type)) return noProtocol();
  for (const auto& protocol : mProtocols) {
    if (protocol->getProtocolType() != client.type) continue;
    if (const int error = protocol->sendAuthentication(client, password)) return error;
  }
  return 0;
}

void MultiScreen::sendAuthentication(const ClientInfo& client, Text password, Callback<> done) {
  if (!done) return;
  ProtocolBase* protocol = protocolOfType(client.type);
  if (!protocol) return done->onError(noProtocol());
  protocol->sendAuthentication(client, password, done);
}

int MultiScreen::start(const ClientInfo& client, Text uri, Text metadata, int64_t startPosition,
                       int64_t duration) {
  ProtocolBase* protocol = select(client.type);
  if (!protocol) return noProtocol();
  Text id = client.type == kDlnaProtocol ? client.uuid : client.name;
  return protocol->start(id, uri, metadata, startPosition, duration);
}

void MultiScreen::start(const ClientInfo& client, Text uri, Text metadata, int64_t startPosition,
                        int64_t duration, Callback<> done) {
  if (!done) return;
  ProtocolBase* protocol = select(client.type);
  if (!protocol) return done->onError(noProtocol());
  if (client.type == kDlnaProtocol) {
    return protocol->start(client.uuid, uri, metadata, startPosition, duration, done);
  }
  protocol->start(client, uri, metadata, startPosition, duration, done);
}

int MultiScreen::stop() {
  // Taken and cleared in one step, so of two threads that stop at once only one reaches the
  // protocol. It is cleared whatever the protocol answers: play and the like then fail until a
  // call selects one again.
  ProtocolBase* protocol = mCurrent.exchange(nullptr);
  return protocol ? protocol->stop() : noProtocol();
}

void MultiScreen::stop(Callback<> done) {
  if (!done) return;
  ProtocolBase* protocol = mCurrent.exchange(nullptr);
  if (!protocol) return done->onError(noProtocol());
  protocol->stop(done);
}

int MultiScreen::startHttpServer(int port) {
  // A lock of its own: if start ran under mFilesLock, offeredFile and offerPart would have to wait
  // for it.
  const std::lock_guard lock(mServerLock);
  return mFileServer.start(port);
}

std::string MultiScreen::convertHttpFileName(Text localPath) {
  std::string name = std::string(kFilesFolder) + secretNumber();
  if (isHttpAddress(localPath)) {
    // The search starts behind the scheme, whose own slashes would match first. An address without
    // a path gives npos, which min turns into the length, so nothing is appended.
    const size_t slash = localPath.find('/', kHttpScheme.size());
    name += localPath.substr(std::min(slash, localPath.size()));
  }
  const std::lock_guard lock(mFilesLock);
  // The key leaves out the query while the returned name keeps it: number 123 and a film at
  // /a/list.m3u8?x=1 give the key /localvideo/123/a/list.m3u8.
  mFileNames[name.substr(0, name.find('?'))] = localPath;
  return name;
}

void MultiScreen::offerHttpFile(Text urlPath) {
  const std::lock_guard lock(mFilesLock);
  // It is later looked up as it stands among keys that have no query. Both members change under
  // one lock, so no request sees the new path with the parts of the earlier playlist.
  mOfferedPath = urlPath;
  mOfferedParts.clear();
}

std::string MultiScreen::offeredFile(Text urlPath) {
  const std::lock_guard lock(mFilesLock);
  // Looked up first, so that parts too are refused once the offered path is empty or unknown.
  const auto film = mFileNames.find(mOfferedPath);
  if (film == mFileNames.end()) return {};
  if (urlPath == mOfferedPath) return film->second;
  const auto part = mOfferedParts.find(urlPath);
  return part == mOfferedParts.end() ? std::string() : part->second;
}

std::string MultiScreen::offerPart(Text address) {
  // The query goes first, as a dot or slash in it would be taken for the file's: seg.ts?t=1.5 must
  // give .ts, not .5.
  const std::string name = address.substr(0, address.find('?'));
  const std::string file = name.substr(name.rfind('/') + 1);
  const std::string ending = file.substr(std::min(file.rfind('.'), file.size()));
  const std::lock_guard lock(mFilesLock);
  // Cuts behind the number: with /localvideo/123/a/list.m3u8 offered, a part gets
  // /localvideo/123/, the hash and its ending. The hash covers the whole address, query included,
  // so addresses that differ only there are hashed apart.
  const std::string film = mOfferedPath.substr(0, mOfferedPath.find('/', kFilesFolder.size()));
  const std::string path = film + "/" + std::to_string(std::hash<std::string>()(address)) + ending;
  mOfferedParts[path] = address;
  return path;
}

std::string MultiScreen::getLocalFilePath(Text urlPath) {
  const std::lock_guard lock(mFilesLock);
  // Unlike offeredFile, this also answers for paths that are not on offer at the moment.
  const auto found = mFileNames.find(urlPath);
  return found == mFileNames.end() ? std::string() : found->second;
}

}  // namespace multiscreen
