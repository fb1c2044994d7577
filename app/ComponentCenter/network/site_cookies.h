#pragma once

#include "sdk/http/http_client.h"

// Empty when the passport has no address.
QString passportHost();
// Of the service's own pages: the setting with its leading dot, or else the passport's host.
QString cookieDomain();
// A cookie for all those pages. A token goes only over https, or to this machine.
http::Cookie siteCookie(const QString& name, const QString& value, bool isToken);
