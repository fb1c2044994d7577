#include <gmock/gmock.h>

#include <csignal>
#include <ranges>
#include <thread>

#include "app/DownloadCenter/dlcontroller/command_lines.h"
#include "app/DownloadCenter/dlcontroller/dlcimpl.h"
#include "app/DownloadCenter/dlcontroller/dlcontroller_entry.h"
#include "common/osal/product_folders.h"
#include "common/osal/whole_file.h"
#include "tests/support/full_disk.h"
#include "tests/support/http_server.h"
#include "tests/support/noise.h"
#include "tests/support/temp_folder.h"
#include "tests/support/wait_until.h"

namespace xo::svc::dlcontroller {
namespace {

using support::waitUntil;
using testing::ElementsAre;
using testing::HasSubstr;

int entry(const char* name, void* param = nullptr, void* handle = nullptr) {
  return dlcontroller_entry(name, 0, 0, param, handle);
}

template <class Item>
class Heard {
 public:
  void add(const Item& item) {
    const std::scoped_lock lock(mLock);
    mItems.push_back(item);
  }
  std::vector<Item> all() const {
    const std::scoped_lock lock(mLock);
    return mItems;
  }
  std::vector<Item> awaited(size_t count) const {
    EXPECT_TRUE(waitUntil([&] { return all().size() >= count; }));
    return all();
  }

 private:
  mutable std::mutex mLock;
  std::vector<Item> mItems;
};

class Client : public testing::Test, public dlcprocess::CallBack, public IDLControllerCallback {
 protected:
  void SetUp() override {
    ASSERT_EQ(entry("internal.init"), 0);
    ASSERT_EQ(entry("internal.start"), 0);
  }
  void TearDown() override {
    entry("internal.stop");
    entry("internal.fini");
  }

  std::shared_ptr<dlcprocess> run(std::initializer_list<const wchar_t*> command) {
    auto runner = std::make_shared<dlcprocess>(mHome.path());
    runner->setCallBack(this);
    for (const wchar_t* argument : command) runner->addArgument(argument);
    EXPECT_EQ(runner->startProcess(), 0);
    return runner;
  }
  std::unique_ptr<dlcimpl> control() {
    auto controller = std::make_unique<dlcimpl>(mHome.path());
    controller->setCallback(this);
    return controller;
  }

  void onExit(int code) override { mExits.add(code); }
  void parseLine(std::string& line) override { mLines.add(line); }
  void onDLResponse(const dlcrequest& reply) override { mReplies.add(reply); }
  void onDLNotify(const dlcnotification& event) override { mEvents.add(event); }

  const support::TempHome mHome;
  Heard<int> mExits;
  Heard<std::string> mLines;
  Heard<dlcrequest> mReplies;
  Heard<dlcnotification> mEvents;
};

TEST_F(Client, ExchangesWholeLinesWithAChildInItsFolder) {
  const auto runner =
      run({L"/bin/sh", L"-c",
           LR"(printf 'a\r\nb\0c'; read x; echo d >&2; pwd; ls /proc/$$/fd | wc -l; exec cat)"});
  const std::string big(100000, 'x');
  for (const std::string& line : {std::string("go"), big, std::string("last")})
    runner->writeToStdin(line);
  const auto lines = mLines.awaited(7);
  EXPECT_THAT(lines, ElementsAre("a", "b", "cd", mHome.path().string(), testing::_, big, "last"));
  EXPECT_LE(std::stoi(lines.at(4)), 5);  // the three streams, and the shell's own pipe

  const pid_t child = runner->childId();
  EXPECT_FALSE(runner->waitExit(100));
  runner->killProcess();
  EXPECT_EQ(kill(child, 0), -1);  // reaped too
  runner->setCallBack(nullptr);
}

TEST_F(Client, TellsHowAChildHasEnded) {
  const struct {
    const wchar_t* program;
    const wchar_t* script;
    int code;
  } cases[] = {{L"/bin/sh", L"exit 3", 3}, {L"/bin/sh", L"kill -9 $$", 1}, {L"/missing", L"", 255}};
  size_t count = 0;
  for (const auto& c : cases) {
    const auto runner = run({c.program, L"-c", c.script});
    EXPECT_EQ(mExits.awaited(++count).back(), c.code);
    EXPECT_FALSE(runner->isRunning());
    runner->writeToStdin("dropped");
    runner->setCallBack(nullptr);
  }
}

TEST_F(Client, AChildEndsWithTheThreadThatHasStartedItAsItDoesWithAKilledProgram) {
  std::shared_ptr<dlcprocess> runner;
  std::thread([&] {
    runner = run({L"/bin/sh", L"-c", L"echo started; exec sleep infinity"});
    mLines.awaited(1);
  }).join();
  EXPECT_THAT(mExits.awaited(1), ElementsAre(1));
  runner->setCallBack(nullptr);
}

TEST(CommandLines, HaveTheFormThatTheDaemonReads) {
  using R = dlcrequest;
  const std::pair<R, std::optional<std::string>> cases[] = {
      {{.kind = R::kStart, .tag = 7, .value = 12}, R"({"start":[{"tid":"12","tag":"7"}]})"},
      {{.kind = R::kAdd, .tag = 3, .value = -1, .url = "U\n"},
       R"({"add":[{"tag":"3","url":"U\n"}]})"},
      {{.kind = R::kAdd, .encrypt = true, .url = "U"},
       R"({"add":[{"tag":"0","url":"U","flags":0,"encrypt":true}]})"},
      {{.kind = R::kSetMaxDlSpeed, .value = 512}, R"({"set_max_dl_speed":{"n":"512"}})"},
      {{.kind = R::kRefreshAuthInfo, .auth_mvtk = "", .auth_ptoken = "p"},
       R"({"refresh_auth_info":[{"auth_mvtk":"","auth_ptoken":"p"}]})"},
      {{.kind = R::kOrder, .url = "3,1"}, R"({"order":{"seq" : [3,1]}})"},
      {{.kind = R::kUnknown}, std::nullopt},
  };
  for (const auto& [command, line] : cases) EXPECT_EQ(commandLine(command), line);
}

// Both sides would take the other for dead.
TEST_F(Client, NamesNoProcessOfAnEarlierRunAlsoOnAFullDisk) {
  const std::pair<rlim_t, std::optional<std::string>> cases[] = {
      {0, std::nullopt}, {RLIM_INFINITY, std::to_string(getpid())}};
  for (const auto& [room, application] : cases) {
    for (const char* file : {"pid", "childPid"}) ASSERT_TRUE(WriteWholeFile(mHome / file, "gone"));
    const auto controller = support::onFullDisk(room, [&] { return control(); });
    EXPECT_EQ(ReadWholeFile(mHome / "pid"), application);
    EXPECT_NE(ReadWholeFile(mHome / "childPid"), "gone");
  }
}

TEST_F(Client, KeepsEachReplayedTaskWithItsOwnFilesWhenOneIsRefused) {
  for (const char* file : {"a.seg", "b.seg"}) ASSERT_TRUE(WriteWholeFile(mHome / file, ""));
  ASSERT_TRUE(WriteWholeFile(mHome / "dlc.json", R"({"tasks":[
      {"url":"mvseg://a","cache":[{"cache":"a.seg"}]}, {"url":"mvseg://a"},
      {"url":"mvseg://b","pi":{"filesize":"3000000000"},"cache":[{"cache":"b.seg"}]}]})"));
  const auto controller = control();
  ASSERT_EQ(controller->request({.kind = dlcrequest::kLoad}), 0);
  std::string stored = ReadWholeFile(mHome / "dlc.json").value();
  const auto save = [&] {
    controller->request({.kind = dlcrequest::kSave});
    const std::string before = stored;
    return support::waitUntil([&] {
      stored = ReadWholeFile(mHome / "dlc.json").value();
      return stored != before;
    });
  };
  ASSERT_TRUE(save());  // perhaps while they are still replayed
  EXPECT_THAT(stored, HasSubstr("b.seg"));
  EXPECT_EQ(controller->request({.kind = dlcrequest::kLoad}), dlcimpl::kNotEmpty);

  const std::vector<dlctask> tasks = mReplies.awaited(1).at(0).loaded.tasks;
  ASSERT_EQ(tasks.size(), 2u);
  EXPECT_EQ(tasks[1].url, "mvseg://b");
  EXPECT_EQ(tasks[1].progress.filesize, 3000000000);
  for (const auto& [ids, result] : {std::pair("2", -1), {"2,9", -2}, {"2,2", -1}, {"2,1", 0}}) {
    EXPECT_EQ(controller->request({.kind = dlcrequest::kOrder, .url = ids}), result) << ids;
  }
  controller->request({.kind = dlcrequest::kDelete, .value = tasks[1].tid});
  EXPECT_TRUE(exists(mHome / "a.seg"));
  EXPECT_FALSE(exists(mHome / "b.seg"));
  mReplies.awaited(3);
  ASSERT_TRUE(save());
  EXPECT_THAT(stored, Not(HasSubstr("mvseg://b")));
}

TEST_F(Client, AFilmThatComesInOtherPartsAfterARestartLeavesNoneBehind) {
  for (const char* file : {"old", "kept"}) ASSERT_TRUE(WriteWholeFile(mHome / file, ""));
  ASSERT_TRUE(WriteWholeFile(mHome / "dlc.json", R"({"tasks":[
      {"url":"mvseg://a","cache":[{"cache":"old"},{"cache":"kept"}]}]})"));
  const auto controller = control();
  ASSERT_EQ(controller->request({.kind = dlcrequest::kLoad}), 0);
  ASSERT_EQ(mReplies.awaited(1).at(0).loaded.tasks.size(), 1u);
  std::string line = R"({"cache":[{"cache":"new","cacheid":"1"},{"cache":")" +
                     (mHome / "kept").string() + R"(","cacheid":"1"}]})";
  controller->parseLine(line);
  controller->request({.kind = dlcrequest::kSave});
  std::string stored;
  EXPECT_TRUE(waitUntil([&] {
    stored = ReadWholeFile(mHome / "dlc.json").value();
    return stored.find("new") != stored.npos;
  }));
  EXPECT_THAT(stored, Not(HasSubstr(mHome.path().string()))) << "the folder may move";
  EXPECT_TRUE(exists(mHome / "old")) << "the daemon may go on with it after all";
  line = R"({"stn":[{"tid":"1","st":"DL_SUCCEEDED"}]})";
  controller->parseLine(line);
  EXPECT_FALSE(exists(mHome / "old"));
  EXPECT_TRUE(exists(mHome / "kept"));
}

TEST_F(Client, APartOfTwoTasksGoesWithTheSecondDelete) {
  create_directory(mHome / "download");
  ASSERT_TRUE(WriteWholeFile(mHome / "download/part", ""));
  ASSERT_TRUE(WriteWholeFile(mHome / "dlc.json", R"({"tasks":[
      {"url":"mvseg://a","cache":[{"cache":"download/part"}]},
      {"url":"mvseg://b","cache":[{"cache":"download/part"}]}]})"));
  const auto controller = control();
  ASSERT_EQ(controller->request({.kind = dlcrequest::kLoad}), 0);
  ASSERT_EQ(mReplies.awaited(1).at(0).loaded.tasks.size(), 2u);
  for (const int tid : {1, 2}) {
    EXPECT_TRUE(exists(mHome / "download/part"));
    controller->request({.kind = dlcrequest::kDelete, .value = tid});
  }
  EXPECT_FALSE(exists(mHome / "download/part"));
}

// Older versions stored whole paths.
TEST_F(Client, ADeleteAfterTheFolderWasCopiedTakesTheCopysPartsOnly) {
  const support::TempFolder original;
  for (const auto& part : {original / "download/part", mHome / "download/part"}) {
    create_directory(part.parent_path());
    ASSERT_TRUE(WriteWholeFile(part, ""));
  }
  ASSERT_TRUE(
      WriteWholeFile(mHome / "dlc.json", R"({"tasks":[{"url":"mvseg://a","cache":[{"cache":")" +
                                             (original / "download/part").string() + "\"}]}]}"));
  const auto controller = control();
  ASSERT_EQ(controller->request({.kind = dlcrequest::kLoad}), 0);
  ASSERT_EQ(mReplies.awaited(1).at(0).loaded.tasks.size(), 1u);
  controller->request({.kind = dlcrequest::kDelete, .value = 1});
  EXPECT_TRUE(exists(original / "download/part"));
  EXPECT_FALSE(exists(mHome / "download/part"));
}

// One film in two qualities, of which the service has lost one by the next run.
TEST_F(Client, ADeleteLeavesThePartsOfTheFilmsOtherQuality) {
  support::HttpServer server;
  const support::ScopedVariable address("MIRVO_SERVICE", server.url(""));
  const auto describe = [&](const std::string& type, const std::string& id) {
    return R"({"stream_type":")" + type + R"(","size":300000,"segs":[{"fileid":")" + id +
           R"(","size":300000,"total_milliseconds_video":9000,"cdn_url":")" + server.url("/where") +
           R"("}]})";
  };
  const auto offer = [&](const std::string& streams) {
    server.serve("/ups/get.json", {.body = R"({"data":{"stream":[)" + streams + "]}}"});
  };
  server.serve("/where", {.headers = {"Location: /media"}, .status = 302});
  server.serve("/media", {.body = support::noise(300000), .mayFinish = [] { return false; }});
  const std::string lowStream = describe("mp4hd", "low");
  const auto folder = FolderPath(ProductFolder::kWorking) / "download";
  const auto low = folder / "low", high = folder / "high";

  for (const bool olderVersionMixedThem : {false, true}) {
    SCOPED_TRACE(olderVersionMixedThem);
    offer(lowStream + "," + describe("mp4hd2", "high"));
    auto controller = control();
    for (const char* quality : {"hd2", "mp4"}) {
      controller->request(
          {.kind = dlcrequest::kAdd, .tag = 1, .url = "mvseg://film?st=" + std::string(quality)});
    }
    for (const int tid : {1, 2}) controller->request({.kind = dlcrequest::kStart, .value = tid});
    std::string stored;
    ASSERT_TRUE(waitUntil([&] {
      controller->request({.kind = dlcrequest::kSave});
      stored = ReadWholeFile(mHome / "dlc.json").value_or("");
      return exists(low) && exists(high) && stored.find("/low") != stored.npos &&
             stored.find("/high") != stored.npos;
    }));
    controller.reset();

    offer(lowStream);
    if (olderVersionMixedThem) {
      stored = ReadWholeFile(mHome / "dlc.json").value();
      ASSERT_TRUE(
          WriteWholeFile(mHome / "dlc.json", stored.replace(stored.find("/high"), 5, "/low")));
    }
    const size_t before = mEvents.all().size();
    controller = control();
    ASSERT_EQ(controller->request({.kind = dlcrequest::kLoad}), 0);
    controller->request({.kind = dlcrequest::kStart, .value = 1});
    // It is refused the other's part, or goes on with one that was both's.
    const auto isOutcome = [&](const dlcnotification& event) {
      const auto* const status = std::get_if<dlcstatus>(&event);
      const auto* const progress = std::get_if<dlcprogress>(&event);
      return olderVersionMixedThem ? progress && progress->downloaded > 0
                                   : status && status->state == "DL_DOWNLOAD_FAILED";
    };
    EXPECT_TRUE(waitUntil(
        [&] { return std::ranges::any_of(mEvents.all() | std::views::drop(before), isOutcome); }));
    controller->request({.kind = dlcrequest::kDelete, .value = 1});
    controller.reset();
    EXPECT_TRUE(exists(low));
    remove(mHome / "dlc.json");
  }
}

TEST_F(Client, AnswersALoadThatFindsNothingAndSurvivesOddLines) {
  const auto controller = control();
  EXPECT_EQ(controller->request({.kind = dlcrequest::kLoad}), dlcimpl::kStoreMissing);
  ASSERT_TRUE(WriteWholeFile(mHome / "dlc.json", "{"));
  EXPECT_EQ(controller->request({.kind = dlcrequest::kLoad}), dlcimpl::kStoreMalformed);
  EXPECT_EQ(mReplies.all().size(), 2u);

  for (std::string line : {"Goodbye", "{oops", R"({"stn":[1,null],"cache":[2],"pgn":7})",
                           R"({"info":[{"tid":"5","td":"1e30"}],"err":{"tid":5,"eclo":-3}})"}) {
    controller->parseLine(line);
  }
  const auto events = mEvents.all();
  ASSERT_EQ(events.size(), 2u);
  EXPECT_EQ(std::get<dlcerror>(events[1]).eclo, "-3");
}

TEST_F(Client, RefusesEntriesOutOfOrderAndForeignHandles) {
  EXPECT_EQ(entry("internal.init"), -1);
  EXPECT_EQ(entry("internal.fini"), -1);
  std::string folder = mHome.path();
  EXPECT_EQ(entry("internal.createDlcontroller", folder.data()), -1);
  void* handle = nullptr;
  ASSERT_EQ(entry("internal.createDlcontroller", folder.data(), &handle), 0);
  const pid_t daemon = std::stoi(ReadWholeFile(mHome / "childPid").value());
  EXPECT_EQ(entry("internal.request", nullptr, handle), -99);
  EXPECT_EQ(entry("internal.releaseDlcontroller", nullptr, handle), 0);
  EXPECT_EQ(kill(daemon, 0), -1);
  dlcrequest save{.kind = dlcrequest::kSave};
  EXPECT_EQ(entry("internal.request", &save, handle), -1);
}

}  // namespace
}  // namespace xo::svc::dlcontroller
