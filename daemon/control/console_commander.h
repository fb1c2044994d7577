#pragma once

#include <string>
#include <vector>

#include "common/xo/runtime/io_service_pool.h"
#include "common/xo/runtime/module.h"

namespace mxget {

inline constexpr char text_welcome[] =
    "----------------------------------------------------\n"
    "---------------------  Welcome ---------------------\n"
    "----------------------------------------------------\n\n";

/// The application's way in: runs the lines of standard input, one after another and on a thread
/// of its own, and answers on standard output. The end of the input doesn't end it.
class console_commander : public xo::common::Module {
 public:
  using Module::init;
  virtual int init(std::vector<std::string>& options);
  int start() override;
  /// The reader's loop, which `start` puts on its thread.
  int run() override;
  /// Waits for the command under way, but not for more input.
  int stop(int flags) override;
  int fini() override;

 private:
  enum class Input { more, ended, stopped };

  Input read_input();
  bool stopped_within(int milliseconds) const;
  /// The first `searched` bytes hold no line end.
  void handle_lines(size_t searched);
  void handle_line(const std::string& line, bool inputEnded);

  std::string mWelcome;
  npcommon::iosm mShellPool{npcommon::iosm::VERBOSE};
  int mStopEvent = -1;   // readable from `stop` on; open from init to fini
  std::string mPending;  // the beginning of the next line
};

}  // namespace mxget
