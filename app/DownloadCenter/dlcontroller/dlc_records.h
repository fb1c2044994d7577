#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <variant>
#include <vector>

// What passes between the daemon's controller and its user. Texts are UTF-8.
namespace xo::svc::dlcontroller {

// The application's process id and the daemon's, in the working path.
inline constexpr char kPidFile[] = "pid";
inline constexpr char kChildPidFile[] = "childPid";

struct dlcfileinfo {
  int32_t tid = 0;
  std::string sn;  // percent-encoded: the title, and after the merge the file's path
  std::string suffix;
  int64_t filesize = 0;
  int32_t duration = 0;
  int64_t starttime = 0;
};

struct dlcstatus {
  int32_t tid = 0;
  std::string state;
};

struct dlcprogress {
  int32_t tid = 0;
  int64_t downloaded = 0;
  int64_t filesize = 0;
  int32_t speed = 0;
};

struct dlcerror {
  int32_t tid = 0;
  std::string desc;
  std::string echi;
  std::string eclo;
};

struct dlcconnect {
  int32_t tid = 0;
  int32_t itype = 0;
  std::string addr;
  int32_t bconnect = 0;
  int32_t refused = 0;  // 1: the machine is there, and no server listens
  int32_t status = 0;   // of an answer that is an error
};

// Its index is the event's kind.
using dlcnotification = std::variant<dlcfileinfo, dlcstatus, dlcprogress, dlcerror, dlcconnect>;

struct dlctask {
  int32_t tid = 0;
  int32_t flags = 0;
  std::string url;
  dlcprogress progress;
  dlcfileinfo fileinfo;
  dlcstatus status;
  std::vector<std::string> cache;  // the files that go when the task is deleted
  // Those of earlier runs too. The film may since come in other parts.
  std::vector<std::string> earlierCache;
};

struct dlcloadresult {
  std::vector<dlctask> tasks;
  int32_t max_concurrent_tasks = 0;
  int32_t max_dl_speed = 0;
};

// A command, or the reply to one.
struct dlcrequest {
  enum Kind : int32_t {
    kUnknown = -1,
    kAdd,
    kDelete,
    kStart,
    kPause,
    kOrder,
    kSetMaxConcurrentTasks,
    kSetMaxDlSpeed,
    kLoad,
    kSave,
    kConnect,
    kRefreshAuthInfo,
    kAdditionParam,
  };
  static constexpr int32_t kReplayTag = -1;  // of the controller's own commands
  static constexpr int32_t kNoFlags = -1;

  Kind kind = kUnknown;
  int32_t tag = 0;  // comes back with the reply
  bool encrypt = false;
  int32_t value = 0;  // an add's flags, a task id or a limit; in a reply the task id
  std::string addition_param = {};
  std::vector<std::string> cache = {};  // of an add: the files that the task had
  std::string url = {};                 // of an order: the task ids, joined by commas
  std::string time_stamp = {};
  std::optional<std::string> auth_mvtk = {};
  std::optional<std::string> auth_stoken = {};
  std::optional<std::string> auth_ptoken = {};

  // Only in replies.
  int32_t count = 0;  // of the tasks that wait or run
  int32_t ec = 0;
  std::string em = {};
  dlcloadresult loaded = {};
};

// Called with the controller's lock held, on the pool's thread; a load that has nothing to replay
// is answered on the thread that asked.
class IDLControllerCallback {
 public:
  virtual void onDLResponse(const dlcrequest& reply) = 0;
  virtual void onDLNotify(const dlcnotification& event) = 0;

 protected:
  ~IDLControllerCallback() = default;
};

class IDLController {
 public:
  // 0 or a negative code. Never waits for the daemon.
  virtual int request(const dlcrequest& command) = 0;

 protected:
  ~IDLController() = default;
};

}  // namespace xo::svc::dlcontroller
