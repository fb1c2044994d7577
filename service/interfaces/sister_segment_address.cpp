// The sister service's way from a segment's key to its bytes.

#include "service/interface.h"

namespace service {

Answer sisterSegmentAddress(const Question& question) {
  const std::string address = mediaAddress(question, question.parameter("id"));
  if (address.empty()) return notFound();
  // The address has no character that XML would want escaped.
  return {.headers = {"Content-Type: text/xml"}, .body = "<f>" + address + "</f>"};
}

}  // namespace service
