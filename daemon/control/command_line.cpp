#include "daemon/control/command_line.h"

#include <getopt.h>

#include <algorithm>
#include <fstream>

#include "common/osal/number_text.h"

namespace mxget {
namespace {

struct Parsed {
  program_options& settings;
  startup_request request;
};

struct Effect {
  int argument;
  void (*apply)(Parsed& parsed, const char* value);
};

template <int program_options::*kSetting, int kValue = 1>
constexpr Effect kFlag{no_argument,
                       [](Parsed& to, const char*) { to.settings.*kSetting = kValue; }};

template <int program_options::*kSetting>
constexpr Effect kNumber{required_argument, [](Parsed& to, const char* value) {
                           to.settings.*kSetting = LeadingInt32(value);
                         }};

template <std::string program_options::*kSetting>
constexpr Effect kText{required_argument,
                       [](Parsed& to, const char* value) { to.settings.*kSetting = value; }};

constexpr Effect kIgnored{required_argument, [](Parsed&, const char*) {}};
constexpr Effect kHelp{no_argument, [](Parsed& to, const char*) { to.request.help = true; }};
constexpr Effect kCrash{no_argument, [](Parsed& to, const char*) { to.request.crash = true; }};
constexpr Effect kUrl{required_argument,
                      [](Parsed& to, const char* value) { to.request.urls.emplace_back(value); }};
constexpr Effect kSourcePort{required_argument, [](Parsed& to, const char* value) {
                               to.request.udpSourcePort =
                                   static_cast<uint16_t>(LeadingInt32(value));
                             }};

using S = program_options;

constexpr struct Option {
  const char* name;
  char letter;
  Effect effect;
  const char* usage;  // what follows the name; null for an option that the usage doesn't list
} kOptions[] = {
    {"help", 'h', kHelp, " print this help message"},
    {"cfgfile", 'c', kIgnored, " Configuration file"},
    {"background", 0, kFlag<&S::background>, " Go to background immediately after startup"},
    {"uport", 'U', kSourcePort, " command source port via udp"},
    {"loglevel", 0, kNumber<&S::logLevel>, " log level"},
    {"logsink", 0, kNumber<&S::logSinks>, " log destination, such as log_file, debug_server, etc."},
    {"logfile", 0, kText<&S::logFile>, " log file"},
    {"debug", 0, kFlag<&S::debug>,
     " Turn on debug output, meaning various information important to the developers of mxget if "
     "it does not work properly. It also opens a UDP and an HTTP port on 127.0.0.1, through which "
     "every user of this machine can give commands."},
    {"enable-acc", 0, kFlag<&S::accelerator>, " whether or not enable network accelerator"},
    {"idle", 0, kFlag<&S::idle>, " when no file to be downloaded, program will not exit"},
    {"crash", 0, kCrash, " crash this program"},
    {"input-file", 0, kText<&S::inputFile>, " Read URLs from a local or external file"},
    {"bind-address", 0, kText<&S::bindAddress>,
     ",b When making client TCP/IP connections, bind to ADDRESS on the local machine."},
    {"tries", 't', kNumber<&S::tries>,
     " Set the number of tries to number. Specify 0 for infinite retrying."},
    {"no-clobber", 0, kFlag<&S::noClobber, 0>,
     " If a file is downloaded more than once in the same directory, mxget's behaviour depends on "
     "--nc options"},
    {"continue", 0, kFlag<&S::continueDownloads>, " Continue getting a partially-downloaded file"},
    {"timeout", 0, kNumber<&S::networkTimeout>, " Set the network timeout(seconds)"},
    {"dns-timeout", 0, kNumber<&S::resolverTimeout>, " Set the DNS lookup timeout(seconds)"},
    {"connect-timeout", 0, kNumber<&S::connectTimeout>, " Set the connect timeout(seconds)"},
    {"read-timeout", 0, kNumber<&S::readTimeout>, " Set the read/write timeout(seconds)"},
    {"limit-rate", 0, kNumber<&S::rateLimit>,
     " Limit the download speed to amount bytes per seconds"},
    {"wait", 0, kNumber<&S::retryWait>,
     " Wait the specified number of seconds between the retrievals."},
    {"wait-rety", 0, kIgnored,
     " Wait only between retries of failed downloads, not between all retrievals."},
    {"max-http-redirect", 0, kNumber<&S::redirectLimit>,
     " Specifies the maximum number of redirections to follow for a resource."},
    {"url", 'u', kUrl, " URL to be downloaded"},
    {"ua", 0, kText<&S::userAgent>, nullptr},
    {"edbg", 0, kNumber<&S::debug>, nullptr},
};

// What getopt answers for it: its letter, or a number beyond all letters.
int code_of(const Option& option) {
  return option.letter ? option.letter : 256 + static_cast<int>(&option - kOptions);
}

std::vector<option> long_options() {
  std::vector<option> table;
  for (const Option& each : kOptions) {
    table.push_back({each.name, each.effect.argument, nullptr, code_of(each)});
  }
  table.push_back({});
  return table;
}

void append_lines(const std::string& path, std::vector<std::string>& urls) {
  std::ifstream file(path);
  for (std::string line; std::getline(file, line);) {
    if (!line.empty()) urls.push_back(line);
  }
}

}  // namespace

startup_request parse_command_line(int argc, char** argv, program_options& settings) {
  const std::vector<option> table = long_options();
  Parsed parsed{settings, {}};
  optind = 0;
  for (int code; (code = getopt_long(argc, argv, "hc:Du:U:t:", table.data(), nullptr)) != -1;) {
    const Option* const found = std::ranges::find(kOptions, code, code_of);
    if (found != std::end(kOptions)) found->effect.apply(parsed, optarg);
    if (parsed.request.help) return parsed.request;
  }
  parsed.request.urls.insert(parsed.request.urls.end(), argv + optind, argv + argc);
  append_lines(settings.inputFile, parsed.request.urls);
  return parsed.request;
}

std::string usage_text() {
  std::string text = "usage:\n";
  for (const Option& each : kOptions) {
    if (each.usage) text.append("\t--").append(each.name).append(each.usage).append("\n");
  }
  return text;
}

}  // namespace mxget
