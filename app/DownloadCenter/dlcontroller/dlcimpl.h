#pragma once

#include <deque>

#include "app/DownloadCenter/dlcontroller/dlc_records.h"
#include "app/DownloadCenter/dlcontroller/dlcprocess.h"
#include "sdk/kit/serial_queue.h"

struct cJSON;

namespace xo::svc::dlcontroller {

// Of earlier runs, and of no use any more.
std::vector<std::string> outdatedFiles(const dlctask& task);

// The application's end of the protocol with one daemon, which lives as long as this does. It keeps
// the list of the daemon's unfinished tasks, and "dlc.json" from which a later daemon gets them.
class dlcimpl final : public IDLController, public dlcprocess::CallBack {
 public:
  enum Result {
    kInvalid = -1,
    kUnknownTask = -2,
    kStoreMissing = -100,
    kStoreCutShort = -101,
    kStoreMalformed = -102,
    kNotEmpty = -200,
    kStoreUnreadable = -300,
  };

  explicit dlcimpl(std::string workingPath);
  // Gives the daemon a second to end.
  ~dlcimpl();

  // Each load but one refused with kNotEmpty is answered, once.
  int request(const dlcrequest& command) override;
  void onExit(int code) override;
  void parseLine(std::string& line) override;
  void setCallback(IDLControllerCallback* callback) { mCallback = callback; }
  // Heard only while there is no first one.
  void setCallback2(IDLControllerCallback* callback) { mCallback2 = callback; }
  void stopWatch() { mRunner->stopWatch(); }

 private:
  std::string pathOf(const std::string& name) const;
  // How the store names a file, which may move with the working folder.
  std::string nameOf(const std::string& path) const;
  dlctask* findTask(int32_t tid);
  void forgetTask(int32_t tid);
  int reorder(const std::string& ids);
  // Not those that a task lists.
  void removeFiles(const std::vector<std::string>& files) const;

  // dlcimpl_lines.cpp
  void handleMember(std::string_view name, const cJSON* element);
  void handleReply(const cJSON* element);
  void handleStatus(const cJSON* element);
  void handleProgress(const cJSON* element);
  void handleFileInfo(const cJSON* element);
  void handleCache(const cJSON* array);
  void handleError(const cJSON* element);
  void handleConnect(const cJSON* element);
  IDLControllerCallback* callback() const;
  void notify(const dlcnotification& event) const;

  // dlcimpl_store.cpp
  void save();
  int load(const dlcrequest& command);
  int readStore();
  void replay();
  void takeReplayReply(const dlcrequest& reply, int32_t flags);
  void reportLoadResult();

  const std::string mWorkingPath;
  const std::shared_ptr<dlcprocess> mRunner;
  std::atomic<IDLControllerCallback*> mCallback{nullptr};
  std::atomic<IDLControllerCallback*> mCallback2{nullptr};

  std::recursive_mutex mLock;    // guards the rest; a load makes requests of its own
  std::deque<dlctask> mPending;  // replayed, in the order in which the daemon will answer
  std::vector<dlctask> mTasks;
  int32_t max_concurrent_tasks = 3;
  int32_t max_dl_speed = 0;
  dlcrequest mLoadRequest;
  kit::SerialQueue mWriter;  // so that nobody who saves waits for a busy disk
  const std::shared_ptr<std::string> mSavedText = std::make_shared<std::string>();  // the writer's
};

}  // namespace xo::svc::dlcontroller
