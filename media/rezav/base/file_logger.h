#pragma once

#include <cstdio>
#include <memory>
#include <string>

#include "media/rezav/base/active_object.h"

// Writes log lines to three files in turn, without making the caller wait for them.
class FileLogger : public CActiveObject {
 public:
  static FileLogger& Instance();
  static Owned<FileLogger> Create(const std::string& folder) {
    return CreateObject<FileLogger>(folder);
  }
  explicit FileLogger(std::string folder)
      : CActiveObject("FileLogger"), mFolder(std::move(folder)) {}

  int32_t Construct();
  void Delete() override;
  const char* GetObjectName() const override { return "FileLogger"; }

  // Level 0 is unknown, 1 default, 2 and 4 info, 3 debug, 5 warning, 6 error, 7 fatal, 8 silent.
  [[gnu::format(printf, 4, 5)]] virtual void Log(int levelIndex, const char* tag,
                                                 const char* format, ...);
  void OnRun() override;

 private:
  struct CloseFile {
    void operator()(FILE* file) const { fclose(file); }
  };

  std::string FileName(int32_t index) const;
  int32_t ChooseIndex() const;
  void Open(int32_t index, const char* mode);
  void WriteLine(const char* line);

  const std::string mFolder;
  std::unique_ptr<FILE, CloseFile> mFile;
  int32_t mIndex = -1;
  bool mbEnabled = true;
};
