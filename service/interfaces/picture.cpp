// Posters, as "ID-SHAPE.jpg": a download names its copy after that.

#include "service/interface.h"

namespace service {

std::string pictureAddress(const Question& question, const std::string& id, const Shape& shape) {
  return question.baseAddress + "/picture/" + id + "-" + shape.name + ".jpg";
}

std::string markAddress(const Question& question) {
  return question.baseAddress + "/picture/" + kMarkFile;
}

Answer picture(const Question& question) {
  if (question.rest == kMarkFile) return fileAnswer(question.films.mark());
  const std::string id = question.rest.substr(0, question.rest.find('-'));
  const auto entry = question.catalogue().find(id);
  for (const Shape& shape : kShapes) {
    if (entry && question.rest == id + "-" + shape.name + ".jpg") {
      return fileAnswer(question.films.poster(*entry, id == entry->title.id, shape));
    }
  }
  return notFound();
}

}  // namespace service
