#pragma once

#include <sys/types.h>

#include <atomic>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace boost::system {
class error_code;
}

namespace xo::svc::dlcontroller {

// "mxget/mxget" beside the program, or in the "Resources" of its bundle.
std::wstring get_daemon_path();

// The client's diagnostic print. It writes nothing: the lines hold the user's tokens.
[[gnu::format(printf, 1, 2)]] inline void dlc_print(const char* /*format*/, ...) {}

// Runs a child process and exchanges lines with it. Own it through a shared pointer, and start it
// only while the module runs. Any thread may write; the rest is for the owner's thread.
class dlcprocess : public std::enable_shared_from_this<dlcprocess> {
 public:
  // Called on the module's thread.
  class CallBack {
   public:
    // 1 for a child that a signal ended, 255 for one that could not be executed.
    virtual void onExit(int code) = 0;
    // Never empty, and without its end.
    virtual void parseLine(std::string& line) = 0;

   protected:
    ~CallBack() = default;
  };

  // The child changes into the folder. It ends at the latest with the thread that has started it.
  explicit dlcprocess(std::string folder) : mFolder(std::move(folder)) {}
  ~dlcprocess();

  // The first is the program's path.
  void addArgument(const std::wstring& argument);
  // Waits for a call that is under way.
  void setCallBack(CallBack* callback);

  // 0 or -1.
  int startProcess();
  bool isRunning() const { return mState == State::kRunning; }
  // -1 when there is no child.
  pid_t childId() const;
  // Dropped unless the child runs.
  void writeToStdin(const std::string& line);
  // Whether the child has ended in that time. This end is not reported.
  bool waitExit(int milliseconds);
  void killProcess();
  void stopWatch();
  void cleanProcessResource();

 private:
  enum class State { kStopped, kStarting, kRunning };
  struct Pipes;
  using PipesPtr = std::shared_ptr<Pipes>;
  using error_code = boost::system::error_code;

  PipesPtr pipes() const;
  // The exit code, once, when the child has ended.
  std::optional<int> reap(int options);

  // On the module's thread.
  template <class Step>
  auto whileAlive(Step step, const PipesPtr& pipes);
  void watch(const PipesPtr& pipes);
  void checkProcess(const PipesPtr& pipes, const error_code& error);
  void read(const PipesPtr& pipes);
  void handle_read_from_stdout(const PipesPtr& pipes, const error_code& error, size_t size);
  void line_parser(std::string& line, std::string_view bytes);
  void doWrite(const PipesPtr& pipes, const std::string& text);
  void writeFront(const PipesPtr& pipes);
  void handle_write_to_stdin(const PipesPtr& pipes, const error_code& error, size_t size);

  const std::string mFolder;
  std::vector<std::string> mArguments;
  std::atomic<State> mState{State::kStopped};
  std::atomic<bool> mWatching{false};

  mutable std::mutex mLock;  // guards the next two, and so who may ask for the child's status
  pid_t mChild = -1;
  PipesPtr mPipes;

  std::mutex mCallBackLock;  // held during each call
  CallBack* mcb = nullptr;
};

}  // namespace xo::svc::dlcontroller
