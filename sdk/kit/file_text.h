#pragma once

#include <QString>
#include <QUrl>

namespace kit {

// The path as a text. Text can't hold a name that is not UTF-8, as old archives bring it: such a
// file gets a link with a readable name in the cache folder, and the text leads there.
QString textOfPath(const QByteArray& path);

// The same for a URL of a file; empty for any other.
QString pathOfUrl(const QUrl& url);

// Of what a viewer names: a file's absolute path, or a stream's address.
QString filmAddress(const QString& named);

}  // namespace kit
