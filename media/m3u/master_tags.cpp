/*
 * Reads the two tags of a master playlist: one describes a variant, the other a rendition that
 * variants refer to by its group. Both split their line into attributes and handle these one by
 * one, stopping at the first that can't be accepted. A variant's values go straight into the
 * pending item's metadata. A rendition is collected as a whole first, because its attributes may
 * come in any order and are checked against each other, and only then joins its group.
 */
#include <utility>

#include "media/m3u/m3u_log.h"
#include "media/m3u/playlist_tags.h"
#include "media/m3u/playlist_text.h"
#include "media/m3u/playlist_url.h"

namespace m3u {
namespace {

// Gives nothing for text that isn't a number and for one that doesn't fit, such as 3000000000,
// instead of cutting it down to 32 bits.
std::optional<int32_t> parseCount(std::string_view text) {
  const std::optional<int64_t> number = parseUnsigned(text);
  if (!number || !std::in_range<int32_t>(*number)) return std::nullopt;
  return static_cast<int32_t>(*number);
}

void storeResolution(std::string_view value, sp<AMessage>& meta) {
  const size_t x = value.find('x');
  if (x == value.npos) return;
  const std::optional<int32_t> width = parseCount(value.substr(0, x));
  const std::optional<int32_t> height = parseCount(value.substr(x + 1));
  // Width and height are stored together or not at all: "640x360" gives both, "640x" neither.
  if (!width || !height) return;
  created(meta).setInt32("width", *width);
  meta->setInt32("height", *height);
}

bool expectQuoted(const Attribute& attribute) {
  if (isQuotedString(attribute.value)) return true;
  M3ULog(LOG_ERROR, "Expected quoted string for %s attribute, got '%s' instead.",
         attribute.key.c_str(), attribute.value.c_str());
  return false;
}

bool storeCodecs(const Attribute& attribute, sp<AMessage>& meta) {
  constexpr std::string_view kVideoType = "video/";
  // The value still has its quotes here. From "video/hevc,audio/aac" the part behind "video/" up
  // to the comma is kept, which is hevc. No "codecs" is stored then, so getTypeURI() takes the
  // variant to have both kinds.
  if (const size_t found = attribute.value.find(kVideoType); found != std::string::npos) {
    const std::string rest = attribute.value.substr(found + kVideoType.size());
    const size_t comma = rest.find(',');
    // Without a comma the name runs up to the closing quote.
    created(meta).setString("vcodec", rest.substr(0, comma == rest.npos ? rest.size() - 1 : comma));
    return true;
  }
  if (!expectQuoted(attribute)) return false;
  created(meta).setString("codecs", unquote(attribute.value));
  return true;
}

bool storeGroupId(const Attribute& attribute, const MediaGroups& groups, sp<AMessage>& meta) {
  if (!expectQuoted(attribute)) return false;
  const AString id = unquote(attribute.value);
  // Only groups declared further up in the playlist are known at this point.
  if (!groups.contains(id)) {
    M3ULog(LOG_ERROR, "Undefined media group '%s' referenced in stream info.", id.c_str());
    return false;
  }
  // Stored under the attribute's own name, "audio" for example, which is the key that getTypeURI()
  // looks up as the kind.
  created(meta).setString(attribute.name, id);
  return true;
}

// False makes the whole playlist malformed. That is kept for missing quotes and unknown groups; an
// unreadable bandwidth or resolution is left out, and unknown attributes are passed over.
bool storeVariantAttribute(const Attribute& attribute, const MediaGroups& groups,
                           sp<AMessage>& meta) {
  const auto& [key, name, value] = attribute;
  if (name == "codecs") return storeCodecs(attribute, meta);
  if (name == "audio" || name == "video" || name == "subtitles") {
    return storeGroupId(attribute, groups, meta);
  }
  if (name == "bandwidth") {
    if (const auto bandwidth = parseCount(value)) created(meta).setInt32(name, *bandwidth);
  } else if (name == "resolution") {
    storeResolution(value, meta);
  } else if (name == "streamtype") {
    created(meta).setString(name, unquote(value));
  }
  return true;
}

// What one "#EXT-X-MEDIA" line says.
struct Rendition {
  // Empty means that the line didn't name the attribute. That differs from NO: parseMedia()
  // refuses even FORCED=NO where the attribute doesn't belong.
  std::optional<MediaGroup::Type> type;
  std::optional<std::string> groupId, language, name, uri;
  std::optional<bool> autoselect, isDefault, forced;

  uint32_t flags() const {
    uint32_t flags = 0;
    // An empty optional doesn't equal true, so a missing attribute counts as NO. Language and
    // address are flagged when they are present, whatever their text.
    if (autoselect == true) flags |= MediaGroup::FLAG_AUTOSELECT;
    if (isDefault == true) flags |= MediaGroup::FLAG_DEFAULT;
    if (forced == true) flags |= MediaGroup::FLAG_FORCED;
    if (language) flags |= MediaGroup::FLAG_HAS_LANGUAGE;
    if (uri) flags |= MediaGroup::FLAG_HAS_URI;
    return flags;
  }
};

bool readType(const std::string& value, std::optional<MediaGroup::Type>& out) {
  static constexpr std::pair<std::string_view, MediaGroup::Type> kTypes[] = {
      {"subtitles", MediaGroup::TYPE_SUBS},
      {"audio", MediaGroup::TYPE_AUDIO},
      {"video", MediaGroup::TYPE_VIDEO},
      {"closed-captions", MediaGroup::TYPE_CC},
  };
  for (const auto& [name, type] : kTypes) {
    if (!EqualsIgnoringCase(value, name)) continue;
    out = type;
    return true;
  }
  M3ULog(LOG_ERROR, "Invalid media group type '%s'", value.c_str());
  return false;
}

bool readQuoted(const char* label, const std::string& value, std::optional<std::string>& out) {
  if (!isQuotedString(value)) {
    M3ULog(LOG_ERROR, "Expected quoted string for %s, got '%s' instead.", label, value.c_str());
    return false;
  }
  out = unquote(value);
  return true;
}

// Capitals don't matter, but any word other than these two refuses the line.
bool readYesOrNo(const char* label, const std::string& value, std::optional<bool>& out) {
  const bool yes = EqualsIgnoringCase(value, "YES");
  if (!yes && !EqualsIgnoringCase(value, "NO")) {
    M3ULog(LOG_ERROR, "Expected YES or NO for %s attribute, got '%s' instead.", label,
           value.c_str());
    return false;
  }
  out = yes;
  return true;
}

bool readUri(const std::string& value, std::string_view baseUri, std::optional<std::string>& out) {
  if (!readQuoted("URI", value, out)) return false;
  AString absolute;
  if (!makeAbsoluteUrl(baseUri, *out, &absolute)) {
    // An address that can't be resolved doesn't refuse the line. The rendition keeps an empty one,
    // which flags() still reports as present.
    M3ULog(LOG_VERBOSE, "Failed to make absolute URI from '%s'.", out->c_str());
  }
  out = absolute.c_str();
  return true;
}

bool readRenditionAttribute(const Attribute& attribute, std::string_view baseUri, Rendition& out) {
  const auto& [key, name, value] = attribute;
  if (name == "type") return readType(value, out.type);
  if (name == "group-id") return readQuoted("GROUP-ID", value, out.groupId);
  if (name == "language") return readQuoted("LANGUAGE", value, out.language);
  if (name == "name") return readQuoted("NAME", value, out.name);
  if (name == "autoselect") return readYesOrNo("AUTOSELECT", value, out.autoselect);
  if (name == "default") return readYesOrNo("DEFAULT", value, out.isDefault);
  if (name == "forced") return readYesOrNo("FORCED", value, out.forced);
  if (name == "uri") return readUri(value, baseUri, out.uri);
  return true;
}

// The pointer belongs to the optional's string and holds only as long as that is neither changed
// nor destroyed.
const char* textOrNull(const std::optional<std::string>& text) {
  return text ? text->c_str() : nullptr;
}

// Type, group and name must be set, as they are read without a check; parseMedia() sees to that.
int32_t addToGroup(const Rendition& rendition, MediaGroups& groups) {
  // The lookup adds an empty entry for a new id, and the next line fills it. The first rendition
  // thus decides the type that all later ones of the group must have.
  sp<MediaGroup>& group = groups[*rendition.groupId];
  if (!group) group = std::make_shared<MediaGroup>(*rendition.type);
  if (group->type() != rendition.type) {
    M3ULog(
        LOG_ERROR,
        "Attempt to put media item under group of different type (groupType = %d, item type = %d",
        group->type(), *rendition.type);
    return M3U_MALFORMED;
  }
  return group->addMediaItem(rendition.name->c_str(), textOrNull(rendition.uri),
                             textOrNull(rendition.language), rendition.flags());
}

}  // namespace

int32_t parseStreamInf(std::string_view line, const MediaGroups& groups, sp<AMessage>& meta) {
  for (const Attribute& attribute : parseAttributes(line)) {
    M3ULog(LOG_VERBOSE, "parseStreamInf key=%s value=%s", attribute.key.c_str(),
           attribute.value.c_str());
    // The attributes before a refused one have been stored in the metadata by then.
    if (!storeVariantAttribute(attribute, groups, meta)) return M3U_MALFORMED;
  }
  return M3U_OK;
}

int32_t parseMedia(std::string_view line, std::string_view baseUri, MediaGroups& groups) {
  Rendition rendition;
  for (const Attribute& attribute : parseAttributes(line)) {
    M3ULog(LOG_VERBOSE, "key=%s value=%s", attribute.key.c_str(), attribute.value.c_str());
    if (!readRenditionAttribute(attribute, baseUri, rendition)) return M3U_MALFORMED;
  }
  // Checked after the loop, since any of the three may stand last in the line.
  if (!rendition.type || !rendition.groupId || !rendition.name) {
    M3ULog(LOG_ERROR, "Incomplete EXT-X-MEDIA element.");
    return M3U_MALFORMED;
  }
  // Captions end here, before the check of FORCED and without a group, so a variant that names
  // their group in a known attribute is refused unless other media share the id.
  if (rendition.type == MediaGroup::TYPE_CC) return M3U_OK;
  if (rendition.forced.has_value() && rendition.type != MediaGroup::TYPE_SUBS) {
    M3ULog(LOG_ERROR, "The FORCED attribute MUST not be present on anything but SUBS media.");
    return M3U_MALFORMED;
  }
  return addToGroup(rendition, groups);
}

}  // namespace m3u
