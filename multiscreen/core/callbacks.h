#pragma once

#include <cstdint>
#include <memory>
#include <string>

// What crosses between the protocols, their registry and the application.
namespace multiscreen {

constexpr int kDlnaProtocol = 1;

// Internal result codes. Callbacks get them as they are, callers that wait after mapErrorCode.
constexpr int kNotSupported = -50001;
constexpr int kUnknownTag = -50002;
constexpr int kNotRunning = -50004;
constexpr int kWrongChannel = -50006;
constexpr int kNoTarget = -90002;  // no protocol, or no renderer
constexpr int kMissingArgument = -90003;
constexpr int kTimedOut = -90004;

// The public code for an internal one. Others stay as they are.
int mapErrorCode(int code);

// A renderer.
struct ClientInfo {
  std::string name = {};
  int32_t type = 0;  // of its protocol
  std::string uuid = {};
  std::string manufacturer = {};
  std::string model = {};
  std::string ip = {};
  std::string rcsPort = {};
  std::string modelVersion = {};
  std::string dlnaPort = {};
  std::string devDesUrl = {};  // of its description
  int32_t deviceFrm = 0;       // 0: discovered; else the origin given to downloadDeviceDesUrls
  int32_t port = 0;            // only what the application hands in
};

// The outcome of one operation, with no value or with one. At most one of the two is called, once,
// on any thread.
template <class... Value>
class MultiScreenCallback {
 public:
  virtual ~MultiScreenCallback() = default;

  virtual void onError(int code) = 0;
  virtual void onSuccess(Value... value) = 0;
};

template <class... Value>
using Callback = std::shared_ptr<MultiScreenCallback<Value...>>;

// Called on the protocols' threads. It must not wait for another thread.
class MultiScreenListener {
 public:
  virtual ~MultiScreenListener() = default;

  virtual void onDeviceAdded(const ClientInfo& client) = 0;
  virtual void onDeviceRemoved(const std::string& uuid, int protocolType) = 0;
  virtual void onIntegerVariableChanged(const std::string& name, int value) = 0;
  virtual void onStringVariableChanged(const std::string& name, const std::string& value) = 0;
  virtual void onBoolVariableChanged(const std::string& name, bool value) = 0;
};

}  // namespace multiscreen
