#include "daemon/control/command_line.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "common/osal/whole_file.h"
#include "common/xo/util/argv.h"
#include "tests/support/temp_folder.h"

namespace mxget {

TEST(CommandLine, SetsTheOptionsInOrderAndCollectsTheUrls) {
  const support::TempFolder folder;
  ASSERT_TRUE(WriteWholeFile(folder / "list", "e\n\nf\r\n"));
  const std::string text =
      "mxget c --debug -u a --edbg=0 --idle -D --wait-retry --wait-rety 9 -t x7 -U 70000 --url=b d "
      "--logfile my.log --input-file=" +
      (folder / "list").string();
  const xo::utils::ARGV words(text.c_str());
  program_options settings;
  const startup_request request = parse_command_line(words.argc, words.argv, settings);

  EXPECT_THAT(request.urls, testing::ElementsAre("a", "b", "c", "d", "e", "f\r"));
  EXPECT_EQ(request.udpSourcePort, 4464);
  EXPECT_EQ(settings.debug, 0);
  EXPECT_EQ(settings.idle, 1);
  EXPECT_EQ(settings.tries, 0);
  EXPECT_EQ(settings.retryWait, 2);
  EXPECT_EQ(settings.logFile, "my.log");
}

}  // namespace mxget
