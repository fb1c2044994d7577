/*
 * Stores a message's items in a vector in the order they were first set, and finds them by
 * comparing the addresses of interned names. The typed setters and finders end in SetItem() and
 * FindItem(), and the variant's index serves as the item's type. The name table is shared by all
 * messages and has a lock; a message has none, so callers must keep one thread from changing it
 * while another uses it.
 */
#include "common/foundation/a_message.h"

#include <algorithm>
#include <cctype>
#include <cstring>
#include <mutex>
#include <set>
#include <string>

#include "common/osal/osal.h"
#include "common/osal/zud_log.h"

namespace {
constexpr size_t kMaxNumItems = 64;
constexpr int32_t kMaxIndent = 80;

// Reads the highest byte first: 0x61626364 gives 'abcd', while 1 gives 0x00000001. The "%.4s" is
// needed as `code` has no terminating zero.
AString WhatText(uint32_t what) {
  const char code[] = {char(what >> 24), char(what >> 16), char(what >> 8), char(what)};
  const bool printable =
      std::ranges::all_of(code, [](unsigned char c) { return std::isprint(c) != 0; });
  return printable ? AString::format("'%.4s'", code) : AString::format("0x%08x", what);
}
}  // namespace

// A std::set never moves its nodes and nothing is erased here, so the addresses stay valid. One
// lock spans search and insertion, or two threads could both add a name.
const char* ANameTable::Intern(std::string_view name) {
  struct Table {
    CMutex lock;
    std::set<std::string, std::less<>> names;
  };
  static Table& table = *new Table;  // outlives every static message
  const std::scoped_lock lock(table.lock);
  const auto known = table.names.find(name);
  return (known != table.names.end() ? known : table.names.emplace(name).first)->c_str();
}

void AMessage::SetItem(std::string_view name, Value value) {
  const char* interned = ANameTable::Intern(name);
  const auto item = std::ranges::find(mItems, interned, &Item::name);
  if (item != mItems.end()) {
    item->value = std::move(value);
    return;
  }
  // Checked only for new names, so a full message can still replace its items.
  if (!ZudCheck(mItems.size() < kMaxNumItems, "CHECK(mNumItems < kMaxNumItems) failed.")) return;
  mItems.push_back({interned, std::move(value)});
}

const AMessage::Item* AMessage::FindItem(std::string_view name) const {
  const auto item = std::ranges::find(mItems, ANameTable::Intern(name), &Item::name);
  // Points into mItems, so it holds only until an item is added or the message is cleared.
  return item == mItems.end() ? nullptr : &*item;
}

bool AMessage::IsPointee(const Pointer& pointer, std::type_index type) {
  // Always a mistake of the reader, and one that would otherwise look like a missing item.
  return ZudAssert(pointer.type == type, "pointer.type == type");
}

// A null text leaves an item already set under this name as it was.
void AMessage::setString(std::string_view name, const char* text, ssize_t length) {
  if (!text) return;
  Set<kTypeString>(name, AString(text, length < 0 ? strlen(text) : static_cast<size_t>(length)));
}

bool AMessage::findRect(std::string_view name, int32_t* left, int32_t* top, int32_t* right,
                        int32_t* bottom) const {
  const Rect* rect = Find<kTypeRect>(name);
  if (!rect) return false;
  *left = (*rect)[0];
  *top = (*rect)[1];
  *right = (*rect)[2];
  *bottom = (*rect)[3];
  return true;
}

const char* AMessage::getEntryNameAt(size_t index, ItemType* type) const {
  // The cast relies on Value listing its types in the order of ItemType. Type 0 is also
  // kTypeInt32, so only the null name tells that the index is past the end.
  const bool exists = index < mItems.size();
  *type = exists ? static_cast<ItemType>(mItems[index].value.index()) : kTypeInt32;
  return exists ? mItems[index].name : nullptr;
}

// The plain copy shares nested messages, so each is replaced by its own duplicate, level by level;
// a message must therefore not contain itself. Objects, buffers and plain pointers still name the
// same things as before.
sp<AMessage> AMessage::duplicate() const {
  auto copy = std::make_shared<AMessage>(*this);
  for (Item& item : copy->mItems) {
    auto* nested = std::get_if<kTypeMessage>(&item.value);
    if (nested && *nested) *nested = (*nested)->duplicate();
  }
  return copy;
}

// Writes one item for std::visit, which picks the overload by type. Without its own overload an
// sp<Buffer> would convert to sp<void> and print as an object.
struct AMessage::Line {
  const char* name;
  int32_t indent;

  AString operator()(int32_t v) const { return AString::format("int32_t %s = %d", name, v); }
  AString operator()(int64_t v) const { return AString::format("int64_t %s = %ld", name, v); }
  AString operator()(size_t v) const { return AString::format("size_t %s = %zu", name, v); }
  AString operator()(float v) const { return AString::format("float %s = %f", name, v); }
  AString operator()(double v) const { return AString::format("double %s = %f", name, v); }
  AString operator()(const Pointer& v) const {
    return AString::format("void *%s = %p", name, v.address);
  }
  AString operator()(const AString& v) const {
    return AString::format("item stringObj %s = \"%s\"", name, v.c_str());
  }
  AString operator()(const sp<void>& v) const {
    return AString::format("RefBase *%s = %p", name, v.get());
  }
  AString operator()(const sp<AMessage>& v) const {
    // 14 is the two blanks before the item, "AMessage " (9) and " = " (3). With "meta" at indent 0
    // this gives 18, the column where the nested text starts, so its closing brace lines up with
    // it.
    const int32_t nested = indent + static_cast<int32_t>(strlen(name)) + 14;
    return AString::format("AMessage %s = %s", name, v ? v->debugString(nested).c_str() : "");
  }
  AString operator()(const Rect& v) const {
    return AString::format("Rect %s(%d, %d, %d, %d)", name, v[0], v[1], v[2], v[3]);
  }
  AString operator()(const sp<Buffer>&) const {
    ZudCheck(false, "Should not be here.");
    return {};
  }
};

AString AMessage::debugString(int32_t indent) const {
  CheckOrder(indent >= 0 && indent <= kMaxIndent, "CHECK_LT( (size_t)indent,sizeof(kWhitespace))",
             indent, kMaxIndent + 1);
  // Deep nesting can pass the limit, and a negative count would turn into a huge size, hence the
  // clamp. The first line gets no margin, as a nested text continues its item's line.
  const AString margin(std::string(std::clamp(indent, 0, kMaxIndent), ' '));
  AString text("AMessage(what = ");
  text.append(WhatText(mWhat));
  if (mTarget != 0) text.append(AString::format(", target = %d", mTarget));
  text.append(") = {\n");
  for (const Item& item : mItems) {
    text.append(margin);
    text.append("  ");
    text.append(std::visit(Line{item.name, indent}, item.value));
    text.append("\n");
  }
  text.append(margin);
  text.append("}");
  return text;
}
