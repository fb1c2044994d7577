/*
 * Checks the signatures of requests by computing each digest anew and comparing it with the one
 * sent. Each kind of call has its own recipe and its own secret from the service settings. The
 * signature is first taken out of the parameters it covers, and that is done on a copy, as the
 * question goes on to its interface unchanged.
 */
#include "service/signatures.h"

#include <algorithm>

#include "common/osal/ascii_text.h"
#include "common/osal/hex_text.h"
#include "common/osal/service_settings.h"
#include "common/xo/util/encodings.h"
#include "common/xo/util/md5.h"
#include "service/texts.h"

namespace service {
namespace {

// Takes it out of the parameters that it covers.
std::string takeSignature(Parameters& parameters) {
  const auto node = parameters.extract("sign");
  // A missing signature reads as "", which equals no digest.
  return node ? node.mapped() : "";
}

// Over all names and values in the order of the names; of two equal names the system's is first.
std::string signatureOf(const Parameters& system, const Parameters& business,
                        const std::string& secret) {
  // A multimap, as a name may occur on both sides and both values count. System {b: 2} with
  // business {a: 1, b: 3} gives "a1b2b3".
  std::multimap<std::string, std::string> sorted(system.begin(), system.end());
  sorted.insert(business.begin(), business.end());
  std::string text;
  for (const auto& [name, value] : sorted) text += name + value;
  // Spaces are left as they are here, so that the next line can turn them into "+". A "+" from a
  // value is already encoded by then and can't be mistaken for one.
  text = PercentEncoded(text, "-._~ ");
  std::ranges::replace(text, ' ', '+');
  // The secret is added after the encoding and so goes in as it is.
  return md5Text(text + secret);
}

std::string keyedDigest(const std::string& text, const std::string& key) {
  using xo::crypt::MD5;
  // Sized beforehand, as the digest's raw bytes are written straight into it. The hexadecimal text
  // is lowered because the comparison minds the case.
  std::string digest(MD5::kDigestSize, '\0');
  MD5::endecrypt_md5_encode(
      reinterpret_cast<const unsigned char*>(text.data()), static_cast<int>(text.size()),
      reinterpret_cast<const unsigned char*>(key.data()), static_cast<int>(key.size()),
      reinterpret_cast<unsigned char*>(digest.data()));
  return LowerCase(HexText(digest));
}

}  // namespace

bool isSignedForOpenApi(const Question& question) {
  Parameters system = question.system;
  const std::string given = takeSignature(system);
  // This secret is kept in Base64, unlike the others used here.
  const std::string secret = xo::utils::base64_decode(ValueOf(service_keys::kOpenApiClientSecret));
  return given == signatureOf(system, question.query, secret);
}

bool isSignedForPayInfo(const Question& question) {
  Parameters business = question.query;
  const std::string given = takeSignature(business);
  std::string text;
  for (const auto& [name, value] : business) text += (text.empty() ? "" : "&") + name + "=" + value;
  // Two signatures must match. The one among the system parameters covers the whole query, the
  // inner "sign" included; the inner one covers the rest of the query, written as "a=1&b=2".
  return isSignedForOpenApi(question) &&
         given == keyedDigest(text, ValueOf(service_keys::kPayInfoSigningKey));
}

bool isSignedForPlayLog(const Question& question) {
  Parameters business = question.query;
  const std::string given = takeSignature(business);
  // There are no system parameters here. The signature comes with the query or the form, which
  // readCall has joined, and covers both.
  return given == signatureOf({}, business, ValueOf(service_keys::kPlayLogSecret));
}

bool isSignedForComments(const Question& question) {
  // Both parameters come from the gateway's "data" object, whose fields have replaced the query by
  // now.
  return question.parameter("sign") ==
         md5Text(question.parameter("msg") + ValueOf(service_keys::kBarrageAppSecret));
}

}  // namespace service
