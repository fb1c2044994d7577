#include "multiscreen/dlna/json.h"

#include <cJSON.h>

namespace dlna {
namespace {

std::string takeText(char* printed) {
  const std::unique_ptr<char, void (*)(void*)> owner(printed, cJSON_free);
  return printed ? printed : "";
}

}  // namespace

Json Json::parse(const std::string& text) {
  return Json({cJSON_Parse(text.c_str()), cJSON_Delete});
}

Json Json::object() { return Json({cJSON_CreateObject(), cJSON_Delete}); }

Json Json::operator[](const char* name) const {
  return Json({mValue, cJSON_GetObjectItem(mValue.get(), name)});
}

std::optional<std::string> Json::text() const {
  if (!cJSON_IsString(mValue.get())) return std::nullopt;
  return mValue->valuestring;
}

std::vector<Json> Json::elements() const {
  std::vector<Json> result;
  if (!cJSON_IsArray(mValue.get())) return result;
  for (cJSON* element = mValue->child; element; element = element->next) {
    result.push_back(Json({mValue, element}));
  }
  return result;
}

void Json::add(const char* name, const std::string& text) {
  cJSON_AddStringToObject(mValue.get(), name, text.c_str());
}

void Json::add(const char* name, const std::vector<Json>& elements) {
  cJSON* array = cJSON_AddArrayToObject(mValue.get(), name);
  if (!array) return;
  for (const Json& element : elements) {
    cJSON_AddItemToArray(array, cJSON_Duplicate(element.mValue.get(), true));
  }
}

std::string Json::printOnOneLine() const { return takeText(cJSON_PrintUnformatted(mValue.get())); }

std::string Json::printIndented() const { return takeText(cJSON_Print(mValue.get())); }

}  // namespace dlna
