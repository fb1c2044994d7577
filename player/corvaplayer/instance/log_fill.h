#pragma once

#include <span>
#include <string>
#include <string_view>

// For log texts that stand in tables: `format` with its printf conversions replaced by the values,
// in their order. Secrets are blanked.
std::string FillLogText(std::string_view format, std::span<const std::string> values);
