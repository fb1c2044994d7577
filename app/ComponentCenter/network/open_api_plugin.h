#pragma once

#include "sdk/support/request_layer.h"

// Sends open-API calls for the request layer. A request brings the unsigned V3_Param_Helper as
// "v3_param" and seconds as "timeout". Make it with std::make_shared.
class VNAFNetworking2Plugin : public VNPluginProtocol,
                              public std::enable_shared_from_this<VNAFNetworking2Plugin> {
 public:
  static constexpr char kRequestType[] = "VNAFNetworking2Plugin";
  static constexpr char kErrorDomain[] = "com.dazuvu.VNAFNetworking2Plugin";
  static constexpr int kUnusableAnswer = -100;

  void parseRequest(const VNRequestPtr& request) override;
  // Completes the request too.
  VNResponse parseResponse(const http::Response& transfer, VNRequest& request) override;
  std::optional<VNError> parseError(const std::optional<http::Error>& error) override;

 private:
  void send(const http::Request& prepared, const http::Operation& operation,
            const VNRequestPtr& request);
};
