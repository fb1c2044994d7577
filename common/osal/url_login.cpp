#include "common/osal/url_login.h"

std::string WithLoginOf(std::string_view base, std::string target) {
  const size_t scheme = base.find("://");
  if (scheme == base.npos) return target;
  const size_t start = scheme + 3;
  const std::string_view authority = base.substr(start, base.find_first_of("/?#", start) - start);
  const size_t login = authority.rfind('@') + 1;
  const std::string origin =
      std::string(base.substr(0, start)) + std::string(authority.substr(login));
  const bool isSameServer =
      target.starts_with(origin) && target.find_first_of("/?#", start) == origin.size();
  if (isSameServer) target.insert(start, authority.substr(0, login));
  return target;
}
