#pragma once

#include <json/value.h>

#include <optional>
#include <string>

// The manager's JSON. Nothing here throws, whatever the input.

// Strict: no comments, and the root is an object or an array.
std::optional<Json::Value> parseConfigText(const std::string& text);
// Indented by three spaces, members in name order, a newline at the end.
std::string renderConfig(const Json::Value& value);

// These answer a ConfigError. Files may hold comments; a failed write keeps the old file.
int readConfigFile(const std::string& path, Json::Value* value);
int writeConfigFile(const std::string& path, const Json::Value& value);
