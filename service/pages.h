#pragma once

#include <string>
#include <string_view>

#include "service/interface.h"

namespace service {

// For HTML, also within an attribute.
std::string escaped(std::string_view text);
// A file of pages/, with each "{{NAME}}" replaced by its value, which must be HTML already.
std::string filled(std::string_view file, const Parameters& values);

// The title and the text are escaped here, the content is not.
Answer page(const std::string& title, const std::string& content);
Answer plainPage(const std::string& title, const std::string& text);

}  // namespace service
