#include "app/ComponentCenter/network/open_api_plugin.h"

#include "app/ComponentCenter/network/open_api_request.h"
#include "sdk/values/safe_value.h"

void VNAFNetworking2Plugin::parseRequest(const VNRequestPtr& request) {
  // A copy: a retry signs the request's own list anew.
  auto list = request->parameterForKey("v3_param").value<V3_Param_Helper>();
  list.signV3Param();
  const http::Request prepared =
      openApiRequest(list, list.requestStr(), MVHD_asDouble(request->parameterForKey("timeout")));

  const http::Operation operation;
  request->cancelBlock = [operation] { operation.cancel(); };
  request->startBlock = [prepared, operation, self = weak_from_this(),
                         owner = std::weak_ptr(request)] {
    if (const auto plugin = self.lock()) plugin->send(prepared, operation, owner.lock());
  };
}

void VNAFNetworking2Plugin::send(const http::Request& prepared, const http::Operation& operation,
                                 const VNRequestPtr& request) {
  const auto answered = [self = weak_from_this(), request](const http::Response& transfer) {
    if (const auto plugin = self.lock()) plugin->parseResponse(transfer, *request);
  };
  const auto failed = [self = weak_from_this(), request](const http::Error& error, const auto&) {
    qInfo("openapi_V3 failure");
    const auto plugin = self.lock();
    if (!plugin || !request->completedBlock) return;
    request->completedBlock(*request, std::nullopt, plugin->parseError(error));
  };
  http::send(prepared, answered, failed, operation);
}

VNResponse VNAFNetworking2Plugin::parseResponse(const http::Response& transfer,
                                                VNRequest& request) {
  const VNResponse response(transfer.json);
  std::optional<http::Error> error;
  if (!isUsableAnswer(transfer.json)) {
    qInfo("openapi_V3 responseObject failure");
    error = http::Error{kUnusableAnswer, "The answer is not usable", kErrorDomain};
  }
  if (request.completedBlock) request.completedBlock(request, response, parseError(error));
  return response;
}

std::optional<VNError> VNAFNetworking2Plugin::parseError(const std::optional<http::Error>& error) {
  if (!error) return std::nullopt;
  return VNError{QString::number(error->code), error->text, error->userInfo};
}
