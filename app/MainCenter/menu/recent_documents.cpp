#include "app/MainCenter/menu/recent_documents.h"

#include <QFile>
#include <QMimeDatabase>
#include <QStandardPaths>

#include <glib.h>

#include <functional>
#include <memory>

#include "common/osal/whole_file.h"

namespace {

constexpr char kApplication[] = "Mirvo";
constexpr char kCommand[] = "mirvo %u";

using Freed = std::unique_ptr<char, decltype(&g_free)>;
using FreedList = std::unique_ptr<char*, decltype(&g_strfreev)>;

// All applications share the file, so one that can't be read is left alone.
void change(const std::function<void(GBookmarkFile*)>& edit) {
  const QString path =
      QStandardPaths::writableLocation(QStandardPaths::GenericDataLocation) + "/recently-used.xbel";
  const std::unique_ptr<GBookmarkFile, decltype(&g_bookmark_file_free)> list(g_bookmark_file_new(),
                                                                             g_bookmark_file_free);
  const bool isNew = !QFile::exists(path);
  if (!isNew &&
      !g_bookmark_file_load_from_file(list.get(), QFile::encodeName(path).data(), nullptr))
    return;
  edit(list.get());
  gsize length = 0;
  const Freed text(g_bookmark_file_to_data(list.get(), &length, nullptr), g_free);
  if (text && WriteWholeFile(path.toStdString(), {text.get(), length}) && isNew)
    QFile::setPermissions(path, QFile::ReadOwner | QFile::WriteOwner);  // as desktops make it
}

// This application's own entries. A file that another one has opened too stays listed.
void takeOut(GBookmarkFile* list, bool (*isMeant)(const char* address)) {
  const FreedList addresses(g_bookmark_file_get_uris(list, nullptr), g_strfreev);
  for (char** address = addresses.get(); *address; ++address) {
    if (!isMeant(*address) ||
        !g_bookmark_file_remove_application(list, *address, kApplication, nullptr))
      continue;
    const FreedList others(g_bookmark_file_get_applications(list, *address, nullptr, nullptr),
                           g_strfreev);
    if (!others || !*others) g_bookmark_file_remove_item(list, *address, nullptr);
  }
}

void takeOutAddresses(GBookmarkFile* list) {
  takeOut(list, [](const char* noted) { return !g_str_has_prefix(noted, "file://"); });
}

}  // namespace

void RecentDocuments::note(const QUrl& file) {
  const QByteArray address = file.toEncoded();
  const QByteArray type = QMimeDatabase()
                              .mimeTypeForFile(file.toLocalFile(), QMimeDatabase::MatchExtension)
                              .name()
                              .toUtf8();
  change([&](GBookmarkFile* list) {
    g_bookmark_file_set_mime_type(list, address.data(), type.data());
    g_bookmark_file_add_application(list, address.data(), kApplication, kCommand);
    takeOutAddresses(list);
  });
}

void RecentDocuments::forgetAddresses() { change(takeOutAddresses); }

void RecentDocuments::clear() {
  change([](GBookmarkFile* list) { takeOut(list, [](const char*) { return true; }); });
}
