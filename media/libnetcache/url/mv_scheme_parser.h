#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

// Reads and writes the URL of a slice, which carries the real one and its attributes:
//   mvstream://[[:playerid="3":]][[:url="http://host/a.ts":]]
class MVSchemeParser {
 public:
  // Keys and values, in the URL's order.
  using Attributes = std::vector<std::pair<std::string, std::string>>;

  explicit MVSchemeParser(std::string_view url);

  bool isValid() const { return !mRealUrl.empty(); }
  // Empty when it isn't valid.
  const std::string& realUrl() const { return mRealUrl; }

  // The first attribute with this key. False, with `out` untouched, without one.
  bool getString(std::string_view key, std::string* out) const;
  // Also false unless the whole value is a decimal number that fits.
  bool getInt(std::string_view key, int32_t* out) const;

  // No key may hold a '='. A double quote in a value is written as %22, so that a URL from outside
  // can't add attributes.
  static std::string encode(std::string_view realUrl, const Attributes& attributes);
  // Adds one more attribute to a slice URL, by the same rules.
  static void appendBlock(std::string& url, std::string_view key, std::string_view value);
  // The URL that was read, with another real one in its place.
  std::string withRealUrl(std::string_view realUrl) const;

 private:
  bool parse(std::string_view url);

  Attributes mAttributes;
  std::string mRealUrl;
};

// MVSchemeParser::encode for attributes that are given as "[key:value][key:value]".
std::string EncodeMvsScheme(std::string_view url, std::string_view pairs);
