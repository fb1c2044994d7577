#pragma once

#include <filesystem>
#include <optional>
#include <string>

namespace support {

// An empty folder that goes away, with all that is in it, when this does.
class TempFolder {
 public:
  TempFolder();
  ~TempFolder();
  TempFolder(const TempFolder&) = delete;
  TempFolder& operator=(const TempFolder&) = delete;

  const std::filesystem::path& path() const { return mPath; }
  std::filesystem::path operator/(const std::filesystem::path& name) const { return mPath / name; }

 private:
  std::filesystem::path mPath;
};

// Sets or, without a value, removes an environment variable for as long as this lives.
// Make it before the threads that read the environment.
class ScopedVariable {
 public:
  ScopedVariable(std::string name, const std::optional<std::string>& value);
  ~ScopedVariable();
  ScopedVariable(const ScopedVariable&) = delete;
  ScopedVariable& operator=(const ScopedVariable&) = delete;

 private:
  void set(const std::optional<std::string>& value) const;

  const std::string mName;
  std::optional<std::string> mBefore;
};

// A temporary folder that is MIRVO_HOME for as long as it lives.
class TempHome : public TempFolder {
  ScopedVariable mVariable{"MIRVO_HOME", path()};
};

}  // namespace support
