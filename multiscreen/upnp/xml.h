#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

struct _IXML_Node;

namespace upnp {

// The most that a device may send as one description, answer or event.
constexpr size_t kLargestDocument = 256 * 1024;

// A document or one of its elements; it keeps the document alive. Several threads may read at once.
class XmlNode {
 public:
  // None for a text that is not XML, or is larger, deeper or richer in nodes than a device needs.
  // Follows the setting support_xml_error.
  static std::optional<XmlNode> parse(std::string_view text);

  // Without its namespace prefix.
  std::string localName() const;
  // The value of the first child, unescaped. None for an empty element.
  std::optional<std::string> text() const;
  std::vector<XmlNode> childElements() const;
  std::optional<XmlNode> child(std::string_view localName) const;
  // The elements of that name at any depth below, in document order.
  std::vector<XmlNode> findAll(std::string_view tag) const;
  std::optional<XmlNode> findFirst(std::string_view tag) const;

  // Appends <tag>value</tag> to this element.
  [[nodiscard]] bool appendElement(const std::string& tag, const std::string& value);

  std::optional<std::string> print() const;
  // With the XML declaration in front.
  std::optional<std::string> printAsDocument() const;

 private:
  explicit XmlNode(std::shared_ptr<_IXML_Node> node) : mNode(std::move(node)) {}
  void collect(std::string_view tag, std::vector<XmlNode>& found) const;

  std::shared_ptr<_IXML_Node> mNode;  // shares the ownership of the whole document
};

}  // namespace upnp
