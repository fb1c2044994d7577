/*
 * Formats log lines on the caller's thread and writes them on the logger's own, into a ring of
 * files of limited size. Log posts each finished line as a command; OnRun takes the commands one
 * by one and passes the lines to WriteLine, which moves to the next file when the present one is
 * full. The open file needs no lock, since Construct opens it before it sends CMD_RUN and from
 * then on only the logger's thread uses it.
 */
#include "media/rezav/base/file_logger.h"

#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <cstdarg>
#include <ctime>

#include "common/osal/product_folders.h"

namespace {
constexpr const char* kFolder = "didozeviz";  // below the product's logs
constexpr int32_t kFiles = 3;
constexpr long kMaxFileSize = 0xF00000;
constexpr int32_t CMD_WRITE = 0;
}  // namespace

FileLogger& FileLogger::Instance() {
  static const Owned<FileLogger> logger = Create(FolderPath(ProductFolder::kLog) / kFolder);
  return *logger;
}

int32_t FileLogger::Construct() {
  if (const int32_t result = CActiveObject::Construct()) return result;
  // Makes only the last level of the path; if its parent is missing, logging stays off.
  mbEnabled = mkdir(mFolder.c_str(), 0755) == 0 || errno == EEXIST;
  if (mbEnabled) Open(ChooseIndex(), "ab+");
  return SendCmd(SCmd(CMD_RUN));
}

void FileLogger::Delete() {
  if (mpWorkQ) SendCmd(SCmd(CMD_STOP_RUN));
  CActiveObject::Delete();
}

std::string FileLogger::FileName(int32_t index) const {
  return mFolder + "/native_" + std::to_string(index) + ".log";
}

int32_t FileLogger::ChooseIndex() const {
  for (int32_t i = 0; i < kFiles; ++i) {
    struct stat file = {};
    // A file that does not exist has room too. If all are full the answer is 0, and the first line
    // written then moves on to file 1.
    if (stat(FileName(i).c_str(), &file) != 0 || file.st_size < kMaxFileSize) return i;
  }
  return 0;
}

void FileLogger::Open(int32_t index, const char* mode) {
  mIndex = index;
  mFile.reset(fopen(FileName(index).c_str(), mode));
  // WriteLine takes the position for the file's size, and in append mode that need not start at
  // the end.
  if (mFile) fseek(mFile.get(), 0, SEEK_END);
}

void FileLogger::Log(int levelIndex, const char* tag, const char* format, ...) {
  static constexpr const char* kLevels[] = {"UNKNOWN", "DEFAULT", "INFO",  "DEBUG", "INFO",
                                            "WARN",    "ERROR",   "FATAL", "SILENT"};
  if (!mbEnabled) return;
  char message[4096];
  va_list arguments;
  va_start(arguments, format);
  vsnprintf(message, sizeof(message), format, arguments);
  va_end(arguments);

  const auto now = std::chrono::system_clock::now().time_since_epoch();
  const time_t seconds = std::chrono::duration_cast<std::chrono::seconds>(now).count();
  const int ms = std::chrono::duration_cast<std::chrono::milliseconds>(now).count() % 1000;
  tm local{};
  localtime_r(&seconds, &local);
  char date[32];
  strftime(date, sizeof(date), "%Y-%m-%d %H:%M:%S", &local);
  const bool known = levelIndex >= 0 && levelIndex < static_cast<int>(std::size(kLevels));
  char line[4196];
  snprintf(line, sizeof(line), "[%s.%03d](%d:%d) %s %s: %s\n", date, ms, getpid(),
           static_cast<int32_t>(pthread_self()), kLevels[known ? levelIndex : 0], tag, message);

  SCmd cmd(CMD_WRITE);
  cmd.param.setString("LOG_DATA", line);
  PostCmd(std::move(cmd));
}

void FileLogger::OnRun() {
  // Answers the CMD_RUN that Construct is waiting on.
  Reply(ME_OK);
  for (SCmd cmd; mbRun;) {
    GetCmd(cmd);
    AString line;
    if (cmd.code == CMD_STOP_RUN) mbRun = false;
    if (cmd.code == CMD_WRITE && cmd.param.findString("LOG_DATA", &line)) WriteLine(line.c_str());
    AckCmd(cmd, ME_OK);
  }
}

void FileLogger::WriteLine(const char* line) {
  // The size is checked before writing, so the last line may run past the limit. After file 2
  // comes 0, and "wb" empties the file it opens.
  if (!mFile || ftell(mFile.get()) >= kMaxFileSize) Open((mIndex + 1) % kFiles, "wb");
  if (mFile) fputs(line, mFile.get());
}
