#pragma once

#include <QString>
#include <QVariant>

// A map or a list; invalid, and logged, when the text is not JSON.
QVariant toDictionary(const QString& json);
// Compact JSON; the null text, and logged, when a value has no JSON form.
QString toString(const QVariantMap& dictionary);

// Decodes &quot; &apos; &lt; &gt; and &amp;, once.
QString htmlEntityDecode(QString text);
inline QString unescapedHTMLString(const QString& text) { return htmlEntityDecode(text); }
// Removes the tags.
QString flattenHTML(const QString& html, bool trimWhiteSpace);
// Removes the tags and every space.
QString flattenHTMLWithoutSpaces(const QString& html, bool trimWhiteSpace);

bool isUrlAddress(const QString& text);
// -1, 0 or 1 as `version` is below, equal to or above `other`; -1 unless both have 2 or 3 parts.
int compareSystemVersion(const QString& version, const QString& other);
// Six capital letters.
QString randomStr();
// Removes NUL characters from the end, but never the first character.
void trimTerminate(QString& text);
