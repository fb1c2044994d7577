#pragma once

#include "sdk/support/gateway.h"

// Answers the gateway's questions about the login, and never lets it start one.
class KGateLogin : public LoginProtocol {
 public:
  static KGateLogin* sharedInstantce();

  bool isValidLogin() const override { return false; }
  QVariantMap currentSession() const override;
  void loginWithLoginOption(int, CompletionHandler, CancelationHandler) override;
  void loginWithLoginOption(int, const QVariantMap&, CompletionHandler,
                            CancelationHandler) override {}
  bool isProcessingLogin() const override;
  void markInvalidLogin() override;
  void logout() override;
};
