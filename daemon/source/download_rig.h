#pragma once

#include <gmock/gmock.h>

#include <boost/asio/post.hpp>
#include <cstdarg>
#include <future>

#include "common/osal/whole_file.h"
#include "common/xo/runtime/io_service_pool.h"
#include "common/xo/runtime/log_manager.h"
#include "daemon/config/config.h"
#include "daemon/task/download_context.h"
#include "service/local_service.h"
#include "tests/support/http_server.h"
#include "tests/support/media_file.h"
#include "tests/support/noise.h"
#include "tests/support/shell.h"
#include "tests/support/temp_folder.h"
#include "tests/support/wait_until.h"

// For the tests of both sources.
namespace mxget::rig {

namespace fs = std::filesystem;
using task_ptr = std::shared_ptr<download_context>;

// Texts that several threads add to.
class Journal {
 public:
  void add(std::string text) {
    const std::scoped_lock lock(mLock);
    mTexts.push_back(std::move(text));
  }
  std::vector<std::string> with(const std::string& part) const {
    const std::scoped_lock lock(mLock);
    std::vector<std::string> found = mTexts;
    std::erase_if(found, [&](const std::string& text) { return text.find(part) == text.npos; });
    return found;
  }

 private:
  mutable std::mutex mLock;
  std::vector<std::string> mTexts;
};

struct RecordingLog : xo::common::Log_Manager, Journal {
  std::function<void(const std::string&)> onLine;  // on the thread that writes it

  using Log_Manager::log;
  int log(xo::common::Log_Priority, const char* format, ...) override {
    va_list arguments;
    va_start(arguments, format);
    char text[4096];
    vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    add(text);
    if (onLine) onLine(text);
    return 0;
  }
};

// Holds up the thread that waits at it until it is opened, at the latest when it goes.
class Gate {
 public:
  ~Gate() { open(); }
  void open() { mOpening.reset(); }
  auto waiter() const {
    return [opened = mOpened] { opened.wait(); };
  }

 private:
  std::optional<std::promise<void>> mOpening{std::in_place};
  std::shared_future<void> mOpened = mOpening->get_future();
};

// Bytes in which a misplaced piece shows.
using support::noise;

inline std::string replaced(std::string text, const std::string& mark, const std::string& value) {
  for (size_t at = 0; (at = text.find(mark, at)) != text.npos; at += value.size()) {
    text.replace(at, mark.size(), value);
  }
  return text;
}

template <class Source>
struct Host final : task_host {
  std::shared_ptr<source> make_source(source_kind) override {
    ++sources;
    return std::shared_ptr<Source>(new Source, [this](Source* gone) {
      delete gone;
      --sources;
    });
  }
  boost::asio::io_context& io_service() override { return *mainPool.get_io_service(); }
  void post_to_main(std::function<void()> job) override { boost::asio::post(io_service(), job); }
  void post_to_merge(std::function<void()> job) override {
    boost::asio::post(*mergePool.get_io_service(), job);
  }
  bool is_heard() const override { return heard; }
  auth_tokens auth_info() const override { return {"secret-m", "secret-s", "secret-p"}; }
  std::string addition_info(VER_INFO which) const override { return "v " + std::to_string(which); }
  std::string get_ups_ckey(const std::string&, std::string& timeStamp, std::string& clientIp,
                           std::string& deviceId) override {
    std::tie(timeStamp, clientIp, deviceId) = std::tuple("7", "10.0.0.1", "device");
    return clientKey;
  }
  void report_mac_ups_to_corva(const std::string& query) override { reports.add(query); }
  void report_mac_down_error_to_corva(const std::string& query) override { reports.add(query); }

  Journal reports;
  std::string clientKey = "KEY";
  std::atomic<bool> heard{true};
  std::atomic<int> sources{0};  // that are alive
  npcommon::iosm mainPool{0};
  npcommon::iosm mergePool{0};
};

// A daemon with real pools in a folder of its own, whose ticks come when the test waits. All
// services are `server`, until `serve_film` puts the local service in its place.
template <class Source>
class Daemon {
  template <class T>
  using Singleton = xo::common::Singleton<T>;

 public:
  Daemon() {
    fs::current_path(home.path());
    Singleton<xo::common::Log_Manager>::singleton_.reset(&log, false);
    use_service(server.url(""));
    for (npcommon::iosm* pool : {&host.mainPool, &host.mergePool}) {
      pool->init(1, 0, 1, "pool");
      pool->start();
    }
  }
  ~Daemon() {
    host.mergePool.stop(npcommon::iosm::FINISH);
    EXPECT_TRUE(sources_are_gone());  // and with them their workers
    host.mainPool.stop(npcommon::iosm::WAIT);
    Singleton<xo::common::Log_Manager>::singleton_.reset(nullptr, false);
    fs::current_path(mFolderBefore);
  }

  static config& settings() { return *Singleton<config>::instance(); }

  // As "film", in segments of a second.
  fs::path serve_film(const support::MediaOptions& options) {
    const fs::path film = home / ("film." + options.container);
    fs::copy_file(support::mediaFile(options), film);
    mService.emplace(service::ServiceOptions{.films = home.path(), .segmentSeconds = 1});
    use_service(mService->baseAddress());
    return film;
  }

  // Started. When the last copy goes, the task is dropped as at the daemon's end: its files stay.
  task_ptr add(const std::string& url) {
    const task_ptr task = download_context::create_download_context(host, url, false);
    task->run_slot(true);
    task->start();
    return {task.get(), [this, task = task](download_context*) mutable {
              task->stop();
              task.reset();
              on_main([] {});
            }};
  }
  void remove(task_ptr& task) {
    task->stop();
    task->clear();
    task.reset();
  }

  void on_main(const std::function<void()>& job) {
    std::packaged_task<void()> call(job);
    auto done = call.get_future();
    boost::asio::post(host.io_service(), std::move(call));
    done.get();
  }
  void tick(const task_ptr& task) {
    on_main([&] { task->timer(1000); });
  }
  // Each after the attempt that the last one began has ended: then nothing holds the source but its
  // task.
  void settled_ticks(const task_ptr& task, int count) {
    for (int i = 0; i < count; ++i) {
      tick(task);
      ASSERT_TRUE(support::waitUntil([&] {
        bool idle = false;
        on_main([&] { idle = task->get_source().use_count() == 1; });
        return idle;
      }));
    }
  }
  [[nodiscard]] bool tick_until(const task_ptr& task, const std::function<bool()>& happened) {
    return support::waitUntil([&] {
      tick(task);
      return happened();
    });
  }
  dl_status finish(const task_ptr& task) {
    EXPECT_TRUE(tick_until(task, [&] { return !task->has_run_permit(); }));
    // A merge tidies up after it has told its success.
    const auto tidied = [&] { return task->get_source().use_count() <= 1; };
    EXPECT_TRUE(task->status() != DL_SUCCEEDED || support::waitUntil(tidied));
    return task->status();
  }
  bool sources_are_gone() const {
    return support::waitUntil([this] { return host.sources == 0; });
  }
  void hold_merges(const Gate& gate) { host.post_to_merge(gate.waiter()); }

  // Without its header.
  std::string film(const std::string& path) const {
    return ReadWholeFile(home / path).value_or(std::string(34, ' ') + "none").substr(34);
  }
  std::vector<std::string> files_in(const std::string& folder) const {
    std::vector<std::string> names;
    std::error_code none;
    for (const auto& file : fs::directory_iterator(home / folder, none)) {
      names.push_back(file.path().filename());
    }
    return names;
  }
  std::vector<std::string> targets(const std::string& prefix) const {
    std::vector<std::string> found;
    for (const auto& request : server.requests()) {
      if (request.target.starts_with(prefix)) found.push_back(request.target);
    }
    return found;
  }
  std::vector<std::string> ranges() const {
    std::vector<std::string> found;
    for (auto& request : server.requests()) {
      if (request.headers.contains("range")) found.push_back(request.headers["range"]);
    }
    return found;
  }
  // The replies in turn, and the last for ever.
  void serve_in_turn(const std::string& path, std::vector<support::HttpReply> replies) {
    server.serve(path, [replies, asked = std::make_shared<size_t>()](const auto&) {
      return replies[std::min((*asked)++, replies.size() - 1)];
    });
  }
  // The checksums of the decoded pictures.
  std::string pictures(const std::string& media) const {
    EXPECT_TRUE(WriteWholeFile(home / "media", media));
    return support::runShell(
        "ffmpeg -v error -i media -an -fps_mode passthrough -f framemd5 - |"
        " grep -v '^#' | cut -d, -f6",
        home.path());
  }

  support::TempHome home;
  RecordingLog log;
  Host<Source> host;
  support::HttpServer server;

 private:
  void use_service(const std::string& address) {
    mAddress.emplace("MIRVO_SERVICE", address);
    settings().reset();
  }

  const fs::path mFolderBefore = fs::current_path();
  std::optional<support::ScopedVariable> mAddress;
  std::optional<service::LocalService> mService;
};

}  // namespace mxget::rig
