/*
 * Builds UPnP actions as XML, posts them in a SOAP envelope to a control address and turns the
 * HTTP answer into an ActionEvent. An action grows through UpnpAddToAction; SoapSendAction prints
 * and checks it before anything goes out, post does the exchange, and readAnswer tells a response
 * from a fault. An empty optional stands for a missing element throughout, so lookups can be
 * chained.
 */
#include "multiscreen/upnp/soap.h"

#include "common/osal/number_text.h"
#include "multiscreen/upnp/errors.h"
#include "multiscreen/upnp/http_client.h"

namespace upnp {
namespace {

constexpr int kHttpOk = 200;
constexpr int kHttpMethodNotAllowed = 405;
constexpr int kHttpServerError = 500;
constexpr int kFaultClassification = 3;
constexpr char kContentType[] = "Content-Type: text/xml; charset=\"utf-8\"";

std::string envelope(const std::string& action) {
  return "<?xml version=\"1.0\"?>\r\n"
         "<s:Envelope xmlns:s=\"http://schemas.xmlsoap.org/soap/envelope/\" "
         "s:encodingStyle=\"http://schemas.xmlsoap.org/soap/encoding/\">\r\n<s:Body>" +
         action + "</s:Body>\r\n</s:Envelope>\r\n";
}

HttpAnswer post(const std::string& url, const std::string& qualifiedName, const std::string& body,
                const std::stop_token& stop) {
  // For the action Play the value ends in "#Play", after the service type.
  const std::string soapAction = "SOAPACTION: \"" + qualifiedName + "\"";
  HttpAnswer answer = HttpExchange({"POST", url, {kContentType, soapAction}, body}, stop);
  if (answer.status != kHttpMethodNotAllowed) return answer;
  // The oldest devices take actions only through the HTTP extension framework.
  const std::string extension = "MAN: \"http://schemas.xmlsoap.org/soap/envelope/\"; ns=01";
  // "ns=01" in the MAN header declares the prefix, which is why the action header is sent as
  // "01-SOAPACTION" here.
  return HttpExchange({"M-POST", url, {kContentType, extension, "01-" + soapAction}, body}, stop);
}

std::optional<XmlNode> descend(std::optional<XmlNode> node,
                               std::initializer_list<std::string_view> path) {
  for (const std::string_view name : path) {
    // After the first name that isn't found the node stays empty, and the rest of the path has no
    // effect.
    if (node) node = node->child(name);
  }
  return node;
}

ActionEvent readAnswer(const HttpAnswer& http, const std::string& name, const std::string& url) {
  // SOAP faults arrive with status 500, so that body is read as well.
  if (http.status != kHttpOk && http.status != kHttpServerError) return {kBadResponse, url};
  const auto body = descend(XmlNode::parse(http.body), {"Envelope", "Body"});
  // For Play the element is PlayResponse; it goes along with the event, so the caller can read the
  // output arguments.
  if (const auto response = descend(body, {name + "Response"})) return {kSuccess, url, response};

  const auto fault = descend(body, {"Fault", "detail", "UPnPError"});
  const auto codeElement = descend(fault, {"errorCode"});
  // Without an errorCode element the code is 0, which the check below turns into kBadResponse.
  const int code = codeElement ? LeadingInt32(codeElement->text().value_or("")) : 0;
  // A fault must pass neither for success nor for one of the stack's own codes.
  if (code <= 0) return {kBadResponse, url};
  ReportError("dlna_error_soap_response", "soap send fail " + std::to_string(kFaultClassification));
  return {code, url, fault};
}

}  // namespace

std::optional<XmlNode> UpnpMakeAction(const std::string& name, const std::string& serviceType) {
  // Parsing a text, in place of building nodes, leaves it to the parser to refuse names that make
  // no XML.
  const auto document =
      XmlNode::parse("<u:" + name + " xmlns:u=\"" + serviceType + "\"></u:" + name + ">");
  return descend(document, {name});
}

int UpnpAddToAction(std::optional<XmlNode>& action, const std::string& name,
                    const std::string& serviceType, const std::string& argument,
                    const std::string& value) {
  // The name and the service type matter while there is no action; later calls just append to the
  // one that exists.
  if (!action) action = UpnpMakeAction(name, serviceType);
  if (!action) return kInvalidDescription;
  return action->appendElement(argument, value) ? kSuccess : kOutOfMemory;
}

ActionEvent SoapSendAction(const std::string& controlUrl, const std::string& serviceType,
                           const XmlNode& action, const std::stop_token& stop) {
  const auto text = action.print();
  if (!text) {
    ReportError("dlna_error_xml", "xml node generate fail");
    return {kOutOfMemory, controlUrl};
  }
  const std::string name = action.localName();
  // The action must carry the prefix "u", as UpnpMakeAction writes it; an element with another
  // prefix or none is refused before the network is touched.
  if (!text->starts_with("<u:" + name)) return {kInvalidAction, controlUrl};
  if (!IsHttpUrl(controlUrl)) {
    ReportError("dlna_error_action_url", "invalid actionr url " + controlUrl);
    return {kInvalidUrl, controlUrl};
  }

  const HttpAnswer http = post(controlUrl, serviceType + "#" + name, envelope(*text), stop);
  if (http.error == kSuccess) return readAnswer(http, name, controlUrl);
  // Each failure gets its own report except kCanceled, which just goes back to the caller.
  if (http.error == kOutOfMemory) {
    ReportError("dlna_error_http", "http_MakeMessage erro");
  } else if (http.error != kCanceled) {
    ReportError("dlna_error_soap_send", "soap send fail " + std::to_string(http.error));
  }
  return {http.error, controlUrl};
}

}  // namespace upnp
