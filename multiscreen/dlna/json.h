#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

struct cJSON;

namespace dlna {

// A JSON value; it keeps its whole document alive. Reading what is missing gives an absent value,
// from which everything else is missing too. Member names match in any letter case.
class Json {
 public:
  // Absent when the text is not JSON.
  static Json parse(const std::string& text);
  static Json object();

  explicit operator bool() const { return mValue != nullptr; }
  Json operator[](const char* name) const;
  // None unless this is a string.
  std::optional<std::string> text() const;
  // Empty unless this is an array.
  std::vector<Json> elements() const;

  // For objects. Members keep the order in which they are added.
  void add(const char* name, const std::string& text);
  void add(const char* name, const std::vector<Json>& elements);

  std::string printOnOneLine() const;
  std::string printIndented() const;

 private:
  explicit Json(std::shared_ptr<cJSON> value) : mValue(std::move(value)) {}

  std::shared_ptr<cJSON> mValue;
};

}  // namespace dlna
