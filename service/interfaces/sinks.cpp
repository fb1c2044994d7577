// Statistics and reports, which nobody reads here.

#include <json/json.h>

#include "service/interface.h"

namespace service {

Answer sink(const Question&) { return {.headers = {"Content-Type: text/html"}}; }

Answer gatewaySink(const Question&) { return gatewayAnswer(Json::objectValue); }

}  // namespace service
