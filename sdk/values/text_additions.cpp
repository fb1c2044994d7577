/*
 * Turns JSON text into Qt values and back, strips HTML from texts, and holds small helpers for
 * addresses, versions and random letters. Bad input does not throw: it gives an invalid value, a
 * null text or a fixed answer.
 */
#include "sdk/values/text_additions.h"

#include <QDebug>
#include <QJsonDocument>
#include <QRandomGenerator>
#include <QRegularExpression>

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>

#include "sdk/values/safe_value.h"

namespace {

// Goes down through nested containers, so one unfit value rejects the whole. NaN and infinity are
// refused because QJsonDocument would silently write them as null.
bool hasJsonForm(const QVariant& value) {
  if (isDictionary(value)) return std::ranges::all_of(value.toMap().values(), hasJsonForm);
  if (isArray(value)) return std::ranges::all_of(value.toList(), hasJsonForm);
  if (isNumber(value)) return std::isfinite(value.toDouble());
  return isText(value) || isJsonNull(value);
}

std::optional<std::array<int64_t, 3>> versionNumbers(const QString& version) {
  const QStringList parts = version.split('.');
  if (parts.size() < 2 || parts.size() > 3) return std::nullopt;
  // Starts as zeros, so a missing third part counts as 0 and "10.12" equals "10.12.0".
  std::array<int64_t, 3> numbers{};
  std::transform(parts.begin(), parts.end(), numbers.begin(), MVHD_asLongLong);
  return numbers;
}

}  // namespace

QVariant toDictionary(const QString& json) {
  QJsonParseError error;
  const QJsonDocument document = QJsonDocument::fromJson(json.toUtf8(), &error);
  if (document.isNull()) qInfo().noquote() << "json解析失败：" + error.errorString();
  // A null document becomes an invalid QVariant, which is how the caller learns of the failure.
  return document.toVariant();
}

QString toString(const QVariantMap& dictionary) {
  if (!hasJsonForm(dictionary)) {
    qWarning("Got an error: %s", "a value has no JSON form");
    return {};
  }
  return QJsonDocument::fromVariant(dictionary).toJson(QJsonDocument::Compact);
}

QString htmlEntityDecode(QString text) {
  // The ampersand has to come last: decoded first, "&amp;lt;" would become "&lt;" and then "<".
  constexpr std::pair<const char*, const char*> kEntities[] = {
      {"&quot;", "\""}, {"&apos;", "'"}, {"&lt;", "<"}, {"&gt;", ">"}, {"&amp;", "&"}};
  for (const auto& [entity, character] : kEntities) text.replace(entity, character);
  return text;
}

QString flattenHTML(const QString& html, bool trimWhiteSpace) {
  QString text = html;
  qsizetype end = 0;
  // Searches the unchanged `html` while removing from the copy, so positions stay valid. Each
  // removal takes out all copies of that tag.
  for (qsizetype begin; (begin = html.indexOf('<', end)) >= 0;) {
    end = html.indexOf('>', begin);
    // An unclosed "<i " is looked up below as "<i >", which is not found, so it stays in the text.
    if (end < 0) end = html.size();
    text.remove(html.sliced(begin, end - begin) + '>');
  }
  return trimWhiteSpace ? text.trimmed() : text;
}

QString flattenHTMLWithoutSpaces(const QString& html, bool trimWhiteSpace) {
  return flattenHTML(html, trimWhiteSpace).remove(' ');
}

bool isUrlAddress(const QString& text) {
  static const QRegularExpression kUrl(QRegularExpression::anchoredPattern(R"([a-zA-z]+://[^\s]*)"),
                                       QRegularExpression::UseUnicodePropertiesOption);
  return kUrl.match(text).hasMatch();
}

int compareSystemVersion(const QString& version, const QString& other) {
  const auto left = versionNumbers(version);
  const auto right = versionNumbers(other);
  // The null checks come first, so neither side is dereferenced empty. Arrays compare part by
  // part: 10.9 is below 10.10.
  if (!left || !right || *left < *right) return -1;
  return *left == *right ? 0 : 1;
}

QString randomStr() {
  QString text(6, ' ');
  for (QChar& letter : text) letter = QChar(QRandomGenerator::global()->bounded('A', 'Z' + 1));
  return text;
}

void trimTerminate(QString& text) {
  while (text.size() > 1 && text.back().isNull()) text.chop(1);
}
