// Posters, as "ID-SHAPE.jpg": a download names its copy after that. Those of the user's films are
// "ID-SHAPE-TIME.jpg", as clients keep a picture, and a film may still have been on its way.

#include "service/interface.h"

namespace service {
namespace {

// Web pages ask for it at each look otherwise. A film that changes gets another address.
Answer keptAnswer(const std::optional<std::filesystem::path>& file) {
  Answer answer = fileAnswer(file);
  if (file) answer.headers = {"Cache-Control: max-age=3600"};
  return answer;
}

}  // namespace

std::string pictureAddress(const Question& question, const std::string& id, const Shape& shape) {
  const auto entry = question.catalogue().find(id);
  const std::string time =
      entry && entry->title.isOwn() ? "-" + std::to_string(entry->video.time) : "";
  return question.baseAddress + "/picture/" + id + "-" + shape.name + time + ".jpg";
}

std::string markAddress(const Question& question) {
  return question.baseAddress + "/picture/" + kMarkFile;
}

Answer picture(const Question& question) {
  if (question.rest == kMarkFile) return keptAnswer(question.films.mark());
  const std::string id = question.rest.substr(0, question.rest.find('-'));
  const auto entry = question.catalogue().find(id);
  for (const Shape& shape : kShapes) {
    const std::string name = id + "-" + shape.name;
    if (entry && (question.rest == name + ".jpg" || question.rest.starts_with(name + "-"))) {
      return keptAnswer(question.films.poster(*entry, id == entry->title.id, shape));
    }
  }
  return notFound();
}

}  // namespace service
