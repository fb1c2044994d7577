#pragma once

#include <string>
#include <vector>

namespace mxget {

/// A file that names the film which a task's merge makes, until the application has heard of its
/// success. By it, the start after a kill knows the film, and so does a delete. Any thread may
/// call.
class film_note {
 public:
  explicit film_note(const std::string& task_url);

  void write(const std::string& film) const;
  void drop() const;
  /// That film, if it is whole; else empty. While one of the task's segments is left, it may be
  /// another that this one was to replace.
  std::string find(const std::vector<std::string>& segments) const;
  /// Whether another task has made this film, or was killed while it did, and has not told of it.
  bool is_of_another(const std::string& film) const;

 private:
  std::string mPath;
};

}  // namespace mxget
