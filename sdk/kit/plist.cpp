/*
 * Writes variants as XML property lists and reads them back. writeValue() and readValue() choose
 * by kind and call the map and list helpers, which call them again for what is inside. Reading
 * keeps the values finished before an error: readPlist() throws them away, readDamagedPlist()
 * returns them. writePlist() builds the whole text in memory first, so a value that has no form
 * here fails before the file is opened.
 */
#include "sdk/kit/plist.h"

#include <QDateTime>
#include <QFile>
#include <QSaveFile>
#include <QXmlStreamReader>

namespace kit {
namespace {

// Each level is a recursive call, so unlimited nesting in a file could exhaust the stack. The root
// has depth 0; depth 100 is still read and 101 is an error.
constexpr int kDeepestNesting = 100;

// XML has no way to write most control characters, nor half of a surrogate pair.
QString xmlText(const QString& text) {
  // The way through UTF-8 replaces a lone half of a surrogate pair. The filter then drops control
  // characters other than tab and line breaks, and U+FFFE and U+FFFF.
  QString kept = text.isValidUtf16() ? text : QString::fromUtf8(text.toUtf8());
  return kept.removeIf([](QChar c) {
    return (c < u' ' && c != u'\t' && c != u'\n' && c != u'\r') || c.unicode() >= 0xfffe;
  });
}

bool writeValue(QXmlStreamWriter& xml, const QVariant& value);

bool writeMap(QXmlStreamWriter& xml, const QVariantMap& map) {
  xml.writeStartElement("dict");
  for (auto it = map.begin(); it != map.end(); ++it) {
    xml.writeTextElement("key", xmlText(it.key()));
    // A refusal leaves elements open, so the text written so far is of no use to the caller.
    if (!writeValue(xml, it.value())) return false;
  }
  xml.writeEndElement();
  return true;
}

bool writeList(QXmlStreamWriter& xml, const QVariantList& list) {
  xml.writeStartElement("array");
  for (const QVariant& item : list) {
    if (!writeValue(xml, item)) return false;
  }
  xml.writeEndElement();
  return true;
}

bool writeValue(QXmlStreamWriter& xml, const QVariant& value) {
  switch (value.typeId()) {
    case QMetaType::QVariantMap:
      return writeMap(xml, value.toMap());
    case QMetaType::QVariantList:
    case QMetaType::QStringList:
      return writeList(xml, value.toList());
    case QMetaType::QString:
      xml.writeTextElement("string", xmlText(value.toString()));
      return true;
    case QMetaType::Short:
    case QMetaType::UShort:
    case QMetaType::Int:
    case QMetaType::UInt:
    case QMetaType::Long:
    case QMetaType::ULong:
    case QMetaType::LongLong:
    // Every integer type ends up in one element, so its width is not kept: a small int is read
    // back as a qlonglong.
    case QMetaType::ULongLong:
      xml.writeTextElement("integer", value.toString());
      return true;
    case QMetaType::Float:
    case QMetaType::Double:
      // The fewest digits that read back as the same number: 0.1 is written as 0.1.
      xml.writeTextElement("real",
                           QString::number(value.toDouble(), 'g', QLocale::FloatingPointShortest));
      return true;
    case QMetaType::Bool:
      xml.writeEmptyElement(value.toBool() ? "true" : "false");
      return true;
    case QMetaType::QDateTime:
      // Written in UTC to whole seconds: 1700000000 seconds since the epoch give
      // 2023-11-14T22:13:20Z. Milliseconds are lost.
      xml.writeTextElement("date", value.toDateTime().toUTC().toString(Qt::ISODate));
      return true;
    case QMetaType::QByteArray:
      xml.writeTextElement("data", value.toByteArray().toBase64());
      return true;
    // An invalid variant comes here as well, so one empty value deep inside makes the whole tree
    // unwritable.
    default:
      return false;
  }
}

QVariant readValue(QXmlStreamReader& xml, int depth);

QVariant readMap(QXmlStreamReader& xml, int depth) {
  QVariantMap map;
  while (xml.readNextStartElement()) {
    // raiseError() doesn't leave the loop by itself. readValue() sees the error and returns an
    // invalid value, so nothing is inserted, and the next readNextStartElement() is false.
    if (xml.name() != u"key") xml.raiseError("a key was expected");
    const QString key = xml.readElementText();
    if (!xml.readNextStartElement()) xml.raiseError("no value for " + key);
    if (const QVariant value = readValue(xml, depth + 1); value.isValid()) map.insert(key, value);
  }
  return map;
}

QVariant readList(QXmlStreamReader& xml, int depth) {
  QVariantList list;
  while (xml.readNextStartElement()) {
    // A broken simple value is left out, but a broken map or list still comes back with what it
    // had, so the parts before the damage climb up to the root.
    if (const QVariant value = readValue(xml, depth + 1); value.isValid()) list.append(value);
  }
  return list;
}

QVariant readInteger(const QString& text) {
  bool fits = false;
  const qlonglong number = text.toLongLong(&fits);
  // 9223372036854775807 still fits the signed type; one more, up to 18446744073709551615, needs
  // the unsigned one.
  return fits ? QVariant(number) : QVariant(text.toULongLong());
}

QVariant readValue(QXmlStreamReader& xml, int depth) {
  if (depth > kDeepestNesting) xml.raiseError("nested too deeply");
  if (xml.hasError()) return {};
  const QString kind = xml.name().toString();
  if (kind == "dict") return readMap(xml, depth);
  if (kind == "array") return readList(xml, depth);
  const QString text = xml.readElementText();
  if (xml.hasError()) return {};                                    // It may be half of the text.
  if (kind == "string") return text.isNull() ? QString("") : text;  // null would mean absent
  if (kind == "integer") return readInteger(text);
  if (kind == "real") return text.toDouble();
  if (kind == "true") return true;
  if (kind == "false") return false;
  if (kind == "date") return QDateTime::fromString(text, Qt::ISODate);
  if (kind == "data") return QByteArray::fromBase64(text.toLatin1());
  // The error keeps readPlist() from accepting a file that holds a kind unknown here.
  xml.raiseError("unknown kind of value: " + kind);
  return {};
}

// And whether that is all of it.
std::pair<QVariant, bool> readRoot(const QString& path) {
  QFile file(path);
  // An empty pair means an invalid value that isn't whole, so both readers return an invalid
  // variant.
  if (!file.open(QIODevice::ReadOnly)) return {};
  QXmlStreamReader xml(&file);
  if (!xml.readNextStartElement() || xml.name() != u"plist" || !xml.readNextStartElement()) {
    return {};
  }
  const QVariant root = readValue(xml, 0);
  return {root, !xml.hasError()};
}

}  // namespace

QVariant readPlist(const QString& path) {
  const auto [root, isWhole] = readRoot(path);
  return isWhole ? root : QVariant();
}

QVariant readDamagedPlist(const QString& path) { return readRoot(path).first; }

bool writePlist(const QString& path, const QVariant& root) {
  QByteArray text;
  QXmlStreamWriter xml(&text);
  xml.setAutoFormatting(true);
  xml.writeStartDocument();
  xml.writeDTD(
      "<!DOCTYPE plist PUBLIC \"-//Apple//DTD PLIST 1.0//EN\" "
      "\"http://www.apple.com/DTDs/PropertyList-1.0.dtd\">");
  xml.writeStartElement("plist");
  xml.writeAttribute("version", "1.0");
  if (!writeValue(xml, root)) return false;
  xml.writeEndDocument();
  if (xml.hasError()) return false;

  // The text goes to a temporary file that takes the old one's place only in commit(). If any step
  // before it fails, the old file remains.
  QSaveFile file(path);
  // A full disk shows when the buffer is written, which commit() would do without looking.
  return file.open(QIODevice::WriteOnly) && file.write(text) == text.size() && file.flush() &&
         file.commit();
}

bool fitsPlist(const QVariant& value) {
  QByteArray text;
  // A trial run of what writePlist() does with the value; the text is thrown away.
  QXmlStreamWriter xml(&text);
  return writeValue(xml, value) && !xml.hasError();
}

}  // namespace kit
