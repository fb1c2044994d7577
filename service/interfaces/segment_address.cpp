// The main service's way from a segment's address in the play information to its bytes.

#include "service/interface.h"

namespace service {

Answer segmentAddress(const Question& question) {
  const std::string key = question.rest.substr(0, question.rest.rfind('.'));
  const std::string address = mediaAddress(question, key);
  if (address.empty()) return notFound();
  return {.status = 302, .headers = {"Location: " + address}};
}

}  // namespace service
