/*
 * Runs the film service on this machine until SIGHUP, SIGINT or SIGTERM arrives. The arguments
 * become options, to which serve adds the folders before it opens the service and waits. A port of
 * 0 in the options means that none was asked for, so the one noted at an earlier start is tried
 * first. Bad arguments end the program with status 2, an exception while serving with 1.
 */
#include <csignal>
#include <fstream>
#include <iostream>
#include <optional>
#include <string_view>
#include <thread>

extern "C" {
#include <libavutil/log.h>
}

#include "common/osal/number_text.h"
#include "common/osal/product_folders.h"
#include "service/films/ffmpeg.h"
#include "service/local_service.h"

namespace {

constexpr const char* kUsage =
    "mirvo_service [--films FOLDER] [--port N] [--segment-seconds N] [--campaign]\n"
    "Serves the films of a folder, or the user's movies, and samples on 127.0.0.1 and prints its\n"
    "address. With --campaign, those who are signed in are shown a pop-up.\n";

std::optional<service::ServiceOptions> parse(int argc, char** argv) {
  service::ServiceOptions options;
  for (int i = 1; i < argc; ++i) {
    const std::string_view option = argv[i];
    if (option == "--campaign") {
      options.offersCampaign = true;
      continue;
    }
    // All options but --campaign take a value, so one that stands last without it is refused.
    if (++i == argc) return std::nullopt;
    // Read before the option is looked at, so a folder that is no number just gives -1 here. A
    // port of 70000 fails the range check and ends in the last branch, like an unknown option.
    const int64_t number = ParseInteger(argv[i]).value_or(-1);
    const bool isNumber = number >= 0 && number <= UINT16_MAX;
    if (option == "--films") {
      options.films = argv[i];
    } else if (option == "--port" && isNumber) {
      options.port = static_cast<uint16_t>(number);
    } else if (option == "--segment-seconds" && isNumber) {
      options.segmentSeconds = static_cast<int>(number);
    } else {
      return std::nullopt;
    }
  }
  return options;
}

// The client keeps pages and pictures over its starts, and they name the port. So the last one is
// taken again, unless another program has it.
std::unique_ptr<service::LocalService> openUnderLastPort(service::ServiceOptions options) {
  const std::filesystem::path file = options.data / "port";
  if (std::ifstream(file) >> options.port) {
    try {
      return std::make_unique<service::LocalService>(options);
    } catch (const std::exception&) {
      // Any exception while opening leads here, not just a taken port. The options were copied
      // above, not moved, as they are needed again below.
      options.port = 0;
    }
  }
  auto local = std::make_unique<service::LocalService>(std::move(options));
  const std::string address = local->baseAddress();
  // Of an address that ends in ":54321" this notes "54321" for the next start.
  std::ofstream(file) << address.substr(address.rfind(':') + 1);
  return local;
}

// Until a signal comes.
void serve(service::ServiceOptions options) {
  const bool servesUsersFilms = options.films.empty();
  if (servesUsersFilms) options.films = FolderName(ProductFolder::kMovies);
  options.data = FolderPath(ProductFolder::kData) / "service";
  options.cache = FolderPath(ProductFolder::kCache) / "service";
  options.keepsRequests = false;
  av_log_set_level(AV_LOG_QUIET);  // a file that can't be read gets one line, of ours

  sigset_t endings;
  sigemptyset(&endings);
  for (const int ending : {SIGHUP, SIGINT, SIGTERM}) sigaddset(&endings, ending);
  // Must come before the first thread starts. Threads inherit this mask, and one without it could
  // receive the signal and end the program at once, so that sigwait would never return.
  pthread_sigmask(SIG_BLOCK, &endings, nullptr);
  // Makes the folder. Nobody waits, as its drive may not answer.
  if (servesUsersFilms) std::thread(FolderPath, ProductFolder::kMovies).detach();

  const auto local = options.port ? std::make_unique<service::LocalService>(std::move(options))
                                  : openUnderLastPort(std::move(options));
  std::cout << local->baseAddress() << std::endl;
  int ending = 0;
  sigwait(&endings, &ending);
  // The service still exists at this point, as `local` is destroyed only on return.
  service::stopFfmpeg();
}

}  // namespace

int main(int argc, char** argv) {
  const auto options = parse(argc, argv);
  if (!options) {
    std::cerr << kUsage;
    return 2;
  }
  try {
    serve(*options);
  } catch (const std::exception& error) {
    std::cerr << "mirvo_service: " << error.what() << '\n';
    return 1;
  }
  return 0;
}
