#pragma once

#include "app/DownloadCenter/dlcontroller/dlc_records.h"

namespace xo::svc::dlcontroller {

// The line for the daemon, without its end. Nothing for a kind that is not the daemon's.
std::optional<std::string> commandLine(const dlcrequest& command);

dlcrequest::Kind kindOfCommand(const std::string& name);

}  // namespace xo::svc::dlcontroller
