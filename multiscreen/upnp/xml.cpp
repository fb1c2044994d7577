/*
 * Puts the ixml library behind a value type and guards what the library gets to parse. A text is
 * first cut into pieces, counted and reduced to its root element, and only that string is parsed.
 * The resulting tree is freed when the last XmlNode pointing into it goes, whichever element that
 * is. Lookups are built on the list of child elements, while additions and printing go straight to
 * the library.
 */
#include "multiscreen/upnp/xml.h"

#include <upnp/ixml.h>

#include <algorithm>

#include "common/osal/ascii_text.h"
#include "multiscreen/upnp/settings.h"

namespace upnp {
namespace {

// The library recurses over children, siblings and attributes alike, so all three are bounded
// before it sees a text.
constexpr int kDeepestNesting = 64;
constexpr int kMostNodes = 4096;

// "&#" covers every numeric reference. Other names do not count, so "&nbsp;" is treated as a bare
// ampersand.
bool startsWithReference(std::string_view text) {
  constexpr std::string_view kReferences[] = {"&quot;", "&lt;", "&gt;", "&apos;", "&amp;", "&#"};
  return std::ranges::any_of(
      kReferences, [&](std::string_view known) { return StartsWithIgnoringCase(text, known); });
}

// Turns "a&b&lt;" into "a&amp;b&lt;": only an ampersand that begins no known reference is
// completed.
void appendMended(std::string_view text, std::string& out) {
  for (size_t i = 0; i < text.size(); ++i) {
    out += text[i];
    if (text[i] == '&' && !startsWithReference(text.substr(i))) out += "amp;";
  }
}

// The first piece of a text.
struct Piece {
  enum Kind { kText, kLiteralText, kTag, kAside };  // asides: comments, declarations, instructions

  Kind kind = kText;
  size_t size = 0;  // 0 when it does not end
  int nodes = 0;
  // 1 for an opening tag, -1 for a closing one, 0 for all else, "<a/>" included.
  int depthChange = 0;
};

// Counts a node for the element and one for each quoted value, that is, each attribute. For <a
// b="1" c="2"> the loop jumps over two values and returns size 15, 3 nodes and depth change 1.
Piece firstTag(std::string_view text) {
  // Searched from 1 to pass the tag's own bracket. A '<' inside a value leaves its quote open, so
  // the tag has no end and the whole text is refused.
  text = text.substr(0, text.find('<', 1));  // no quotes may hide another tag
  int nodes = text.starts_with("</") ? 0 : 1;
  for (size_t at = 0; (at = text.find_first_of("\"'>", at)) != text.npos; ++at, ++nodes) {
    if (text[at] == '>') {
      // A DOCTYPE with declarations in brackets was cut at the inner '<', so it ends without a '>'
      // and never gets here.
      if (text[1] == '!') return {Piece::kAside, at + 1};
      return {Piece::kTag, at + 1, nodes, text[1] == '/' ? -1 : text[at - 1] != '/'};
    }
    at = text.find(text[at], at + 1);  // over an attribute's value
    if (at == text.npos) break;
  }
  return {};
}

// Needs a text that is not empty. The sections are tried before tags, since they may hold brackets
// and quotes that mean nothing.
Piece firstPiece(std::string_view text) {
  constexpr struct {
    std::string_view open, close;
    Piece::Kind kind;
  } kSections[] = {{"<![CDATA[", "]]>", Piece::kLiteralText},
                   {"<!--", "-->", Piece::kAside},
                   {"<?", "?>", Piece::kAside}};
  if (text[0] != '<') return {Piece::kText, std::min(text.find('<'), text.size())};
  for (const auto& [open, close, kind] : kSections) {
    if (!text.starts_with(open)) continue;
    // The search starts behind the opening mark, so "<!-->" does not count as a finished comment.
    const size_t end = text.find(close, open.size());
    return {kind, end == text.npos ? 0 : end + close.size(), 1};
  }
  return firstTag(text);
}

// The root element as the library may have it; none when the text breaks a bound. The library gets
// nothing else: it leaks what stands beside the root, and ends asides by rules of its own.
std::optional<std::string> screened(std::string_view text, bool mendAmpersands) {
  if (text.size() > kLargestDocument) return std::nullopt;
  // Some devices put a byte order mark in front, or send the C string's end along.
  text = WithoutByteOrderMark(text);
  text = text.substr(0, text.find('\0'));

  std::string root;
  int depth = 0;
  int nodes = 0;
  while (!text.empty()) {
    const Piece piece = firstPiece(text);
    if (piece.size == 0) return std::nullopt;
    const std::string_view content = text.substr(0, piece.size);
    text.remove_prefix(piece.size);
    // Asides are dropped inside the root as well, and before the counting, so they use up no
    // nodes.
    if (piece.kind == Piece::kAside || (depth == 0 && Trimmed(content).empty())) continue;
    // Outside the root only one tag may start: "<a/><b/>" and "x<a/>" are both refused.
    if (depth == 0 && (piece.kind != Piece::kTag || !root.empty())) return std::nullopt;

    depth += piece.depthChange;
    nodes += piece.nodes;
    // A negative depth is a closing tag too many. Whether the names of the tags match is left to
    // the library.
    if (depth < 0 || depth > kDeepestNesting || nodes > kMostNodes) return std::nullopt;
    // In a CDATA section an ampersand stands for itself, and mending would change the content.
    if (mendAmpersands && piece.kind != Piece::kLiteralText) {
      appendMended(content, root);
    } else {
      root += content;
    }
  }
  // The text ended inside the root, as when an answer is cut off.
  if (depth != 0) return std::nullopt;
  return root;
}

// The parent takes the child, also when it fails.
bool adopt(IXML_Node* parent, IXML_Node* child) {
  // A null child, from a creation that failed, counts as a failure too.
  if (child && ixmlNode_appendChild(parent, child) == IXML_SUCCESS) return true;
  ixmlNode_free(child);
  return false;
}

}  // namespace

std::optional<XmlNode> XmlNode::parse(std::string_view text) {
  const auto safe = screened(text, SettingsInForce().support_xml_error);
  IXML_Document* document = safe ? ixmlParseBuffer(safe->c_str()) : nullptr;
  if (!document) return std::nullopt;
  // The pointer is to the document's node, but the deleter frees the document, and with it every
  // node below.
  return XmlNode({&document->n, [document](IXML_Node*) { ixmlDocument_free(document); }});
}

std::string XmlNode::localName() const {
  const std::string name = ixmlNode_getNodeName(mNode.get());
  // Without a colon find gives npos, and npos + 1 is 0, so the whole name stays. "u:Play" gives
  // "Play".
  return name.substr(name.find(':') + 1);
}

// Only the first child counts: "x<b/>y" gives "x", and an element in first place gives none, since
// elements have no value.
std::optional<std::string> XmlNode::text() const {
  IXML_Node* first = ixmlNode_getFirstChild(mNode.get());
  const char* value = first ? ixmlNode_getNodeValue(first) : nullptr;
  if (!value) return std::nullopt;
  return value;
}

std::vector<XmlNode> XmlNode::childElements() const {
  std::vector<XmlNode> elements;
  for (auto* node = ixmlNode_getFirstChild(mNode.get()); node;
       node = ixmlNode_getNextSibling(node)) {
    // Points at the child but shares the count of mNode, so a child may outlive the XmlNode it
    // came from.
    if (ixmlNode_getNodeType(node) == eELEMENT_NODE) elements.push_back(XmlNode({mNode, node}));
  }
  return elements;
}

std::optional<XmlNode> XmlNode::child(std::string_view name) const {
  for (const XmlNode& element : childElements()) {
    if (element.localName() == name) return element;
  }
  return std::nullopt;
}

// Adds an element before its descendants, which yields document order; this node itself is not
// tested. The tag is compared with its prefix, unlike in child().
void XmlNode::collect(std::string_view tag, std::vector<XmlNode>& found) const {
  for (const XmlNode& element : childElements()) {
    if (ixmlNode_getNodeName(element.mNode.get()) == tag) found.push_back(element);
    element.collect(tag, found);
  }
}

std::vector<XmlNode> XmlNode::findAll(std::string_view tag) const {
  std::vector<XmlNode> found;
  collect(tag, found);
  return found;
}

std::optional<XmlNode> XmlNode::findFirst(std::string_view tag) const {
  const std::vector<XmlNode> found = findAll(tag);
  if (found.empty()) return std::nullopt;
  return found.front();
}

bool XmlNode::appendElement(const std::string& tag, const std::string& value) {
  IXML_Document* document = ixmlNode_getOwnerDocument(mNode.get());
  IXML_Element* element = ixmlDocument_createElement(document, tag.c_str());
  // If the text cannot be added, the new element stays in the tree empty and the result is false.
  return element && adopt(mNode.get(), &element->n) &&
         adopt(&element->n, ixmlDocument_createTextNode(document, value.c_str()));
}

std::optional<std::string> XmlNode::print() const {
  // The string belongs to the library's allocator and has to go back through its own function.
  const std::unique_ptr<char, void (*)(char*)> printed(ixmlPrintNode(mNode.get()),
                                                       ixmlFreeDOMString);
  if (!printed) return std::nullopt;
  return printed.get();
}

std::optional<std::string> XmlNode::printAsDocument() const {
  const auto printed = print();
  if (!printed) return std::nullopt;
  return "<?xml version=\"1.0\"?>\r\n" + *printed;
}

}  // namespace upnp
