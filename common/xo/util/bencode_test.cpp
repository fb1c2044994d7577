#include "common/xo/util/bencode.h"

#include <gtest/gtest.h>

using namespace npcommon;

TEST(Bencode, ReadsAndWritesEveryKindAndRefusesWhatIsCutShort) {
  const std::pair<std::string, std::string> cases[] = {
      {"i-5e", "i-5e"},
      {"i12xe", "i12e"},
      {"0:", "0:"},
      {"lledee", "lledee"},
      {"d1:bi-3e1:a2:xye", "d1:a2:xy1:bi-3ee"},
      // Refused:
      {"", ""},
      {"ie", ""},
      {"i5", ""},
      {"3:ab", ""},
      {"-1:a", ""},
      {"99999999999999999999:a", ""},
      {"di1ei2ee", ""},
      {"d1:ae", ""},
      {std::string(100'000, 'l'), ""},
  };
  for (const auto& [text, expected] : cases) {
    SCOPED_TRACE(text.substr(0, 30));
    const char* cursor = text.data();
    bencode_entry entry;
    ASSERT_EQ(bdecode_i(cursor, cursor + text.size(), entry), !expected.empty());
    if (expected.empty()) continue;
    EXPECT_EQ(cursor, text.data() + text.size());
    std::string written = ">";
    EXPECT_EQ(bencode_i(written, entry), std::ssize(expected));
    EXPECT_EQ(written, ">" + expected);
  }
}
