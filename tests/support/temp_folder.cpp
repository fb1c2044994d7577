/*
 * Ties a fresh folder and a changed environment variable to the lives of two objects, whose
 * destructors remove the one and put back the other.
 */
#include "tests/support/temp_folder.h"

#include <cstdlib>
#include <system_error>

namespace support {

TempFolder::TempFolder() {
  std::string pattern = std::filesystem::temp_directory_path() / "mirvo_test_XXXXXX";
  // mkdtemp writes the chosen name over the X's, so `pattern` holds the real path afterwards.
  if (!mkdtemp(pattern.data())) throw std::system_error(errno, std::generic_category(), pattern);
  mPath = pattern;
}

TempFolder::~TempFolder() {
  std::error_code ignored;
  // The overload with an error code does not throw for files that cannot be removed, as a
  // destructor must not.
  std::filesystem::remove_all(mPath, ignored);
}

ScopedVariable::ScopedVariable(std::string name, const std::optional<std::string>& value)
    : mName(std::move(name)) {
  // A variable that was not set leaves mBefore empty, and the destructor then removes it again.
  if (const char* before = std::getenv(mName.c_str())) mBefore = before;
  set(value);
}

ScopedVariable::~ScopedVariable() { set(mBefore); }

void ScopedVariable::set(const std::optional<std::string>& value) const {
  if (value) {
    setenv(mName.c_str(), value->c_str(), 1);
  } else {
    unsetenv(mName.c_str());
  }
}

}  // namespace support
