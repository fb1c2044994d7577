#pragma once

#include <map>
#include <mutex>

#include "multiscreen/core/file_server.h"
#include "multiscreen/core/protocol_base.h"

namespace multiscreen {

// The one way into the casting core: it routes each call to a protocol, and offers local files.
// Results are public codes, 50002 where there is no protocol. Any thread may call.
class MultiScreen {
 public:
  using Text = const std::string&;

  // It is never destroyed.
  static MultiScreen* GetInstance();
  virtual ~MultiScreen() = default;

  // For all protocols, until one fails.
  int Init() { return forAll(&ProtocolBase::Init); }
  int Release() { return forAll(&ProtocolBase::Release); }
  int search() { return forAll(&ProtocolBase::search); }
  std::vector<ClientInfo> getClients();
  // That of the first protocol.
  ClientInfo getCurrentClient();
  int setListener(const std::shared_ptr<MultiScreenListener>& listener);

  // These make DLNA the current protocol.
  int setCurrentClient(Text uuid);
  // For a renderer that another one takes over from. It may wait for some ten seconds.
  void leaveClient(Text uuid, Text uri);
  int setVantorData(int retryCount, int timeout);
  int setVantorStrData(Text json);
  int enableAutoClean(bool on);
  int downloadDeviceDesUrls(int origin, Text json);
  void setHistoryReadAndWrite(ProtocolBase::ReadHistory read, ProtocolBase::WriteHistory write);
  void enableUpnpNoblockingConnect(int timeout, int on);
  void setCurrentRounterMac(Text mac);

  int canSetMute(int protocolType, bool& can);
  int canSetVolume(int protocolType, bool& can);
  int sendAuthentication(const ClientInfo& client, Text password);
  void sendAuthentication(const ClientInfo& client, Text password, Callback<> done);

  // Makes the client's protocol the current one.
  int start(const ClientInfo& client, Text uri, Text metadata, int64_t startPosition,
            int64_t duration);
  void start(const ClientInfo& client, Text uri, Text metadata, int64_t startPosition,
             int64_t duration, Callback<> done);
  // Afterwards there is no current protocol.
  int stop();
  void stop(Callback<> done);

  // For the current protocol. Those with a result wait; without a callback the others do nothing.
  int play() { return wait(&ProtocolBase::play); }
  int pause() { return wait(&ProtocolBase::pause); }
  int seek(int64_t target) { return wait(&ProtocolBase::seek, target); }
  int setMute(bool on) { return wait(&ProtocolBase::setMute, on); }
  int setVolume(int volume) { return wait(&ProtocolBase::setVolume, volume); }
  int getMute(bool& on) { return wait(&ProtocolBase::getMute, on); }
  int getVolume(int& volume) { return wait(&ProtocolBase::getVolume, volume); }
  int getMaxVolume(int& volume) { return wait(&ProtocolBase::getMaxVolume, volume); }
  int getMinVolume(int& volume) { return wait(&ProtocolBase::getMinVolume, volume); }
  int getMediaDuration(int64_t& time) { return wait(&ProtocolBase::getMediaDuration, time); }
  int getCurrentPosition(int64_t& time) { return wait(&ProtocolBase::getCurrentPosition, time); }
  int getCurrentURI(std::string& uri) { return wait(&ProtocolBase::getCurrentURI, uri); }
  int getTransportState(std::string& text) { return wait(&ProtocolBase::getTransportState, text); }
  int getTransportStatus(std::string& text) {
    return wait(&ProtocolBase::getTransportStatus, text);
  }
  int getPlaySpeed(std::string& text) { return wait(&ProtocolBase::getPlaySpeed, text); }

  void play(Callback<> done) { send(done, &ProtocolBase::play); }
  void pause(Callback<> done) { send(done, &ProtocolBase::pause); }
  void seek(int64_t target, Callback<> done) { send(done, &ProtocolBase::seek, target); }
  void setMute(bool on, Callback<> done) { send(done, &ProtocolBase::setMute, on); }
  void setVolume(int volume, Callback<> done) { send(done, &ProtocolBase::setVolume, volume); }
  void getMute(Callback<bool> done) { send(done, &ProtocolBase::getMute); }
  void getVolume(Callback<int> done) { send(done, &ProtocolBase::getVolume); }
  void getMaxVolume(Callback<int> done) { send(done, &ProtocolBase::getMaxVolume); }
  void getMinVolume(Callback<int> done) { send(done, &ProtocolBase::getMinVolume); }
  void getMediaDuration(Callback<int64_t> done) { send(done, &ProtocolBase::getMediaDuration); }
  void getCurrentPosition(Callback<int64_t> done) { send(done, &ProtocolBase::getCurrentPosition); }
  void getCurrentURI(Callback<std::string> done) { send(done, &ProtocolBase::getCurrentURI); }
  void getTransportState(Callback<std::string> done) {
    send(done, &ProtocolBase::getTransportState);
  }
  void getTransportStatus(Callback<std::string> done) {
    send(done, &ProtocolBase::getTransportStatus);
  }
  void getPlaySpeed(Callback<std::string> done) { send(done, &ProtocolBase::getPlaySpeed); }

  // 0 when the file server listens, on this port or on that of an earlier call.
  int startHttpServer(int port);
  // Gives the file a path of its own, "/localvideo/" and a number that nobody can guess, for as
  // long as the process lives. For a film that an HTTP server of this machine has, given by its
  // address, the path and query there follow.
  std::string convertHttpFileName(Text localPath);
  // The file server gives out this path only, and what a playlist there names; at first, and for
  // the empty text, nothing.
  void offerHttpFile(Text urlPath);
  // Empty for a path that was never given out.
  std::string getLocalFilePath(Text urlPath);

 private:
  MultiScreen();

  int forAll(int (ProtocolBase::*operation)());
  ProtocolBase* protocolOfType(int type) const;
  // The current protocol stays when there is none of that type.
  ProtocolBase* select(int type);
  // Empty for a path that is not offered.
  std::string offeredFile(Text urlPath);
  // The path beneath that of the offered playlist, the same for each call with this address.
  std::string offerPart(Text address);

  template <class... Parameter>
  int wait(int (ProtocolBase::*operation)(Parameter...), auto&... arguments) {
    ProtocolBase* protocol = mCurrent;
    return mapErrorCode(protocol ? (protocol->*operation)(arguments...) : kNoTarget);
  }

  template <class... Parameter>
  void send(const auto& done, void (ProtocolBase::*operation)(Parameter...), auto... arguments) {
    if (!done) return;
    ProtocolBase* protocol = mCurrent;
    if (!protocol) return done->onError(mapErrorCode(kNoTarget));
    (protocol->*operation)(arguments..., done);
  }

  std::vector<std::unique_ptr<ProtocolBase>> mProtocols;  // never changed
  std::atomic<ProtocolBase*> mCurrent = nullptr;

  std::mutex mFilesLock;
  std::map<std::string, std::string> mFileNames;  // by path; none is removed
  std::string mOfferedPath;
  std::map<std::string, std::string> mOfferedParts;  // addresses by path
  std::mutex mServerLock;
  MXWirelessHttpServerRunnable mFileServer;
};

}  // namespace multiscreen
