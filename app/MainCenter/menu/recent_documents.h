#pragma once

#include <QUrl>

// The desktop's list of the files used last, as file managers and open panels show it.
// One thread at a time may call, and waits for the disk.
struct RecentDocuments {
  static void note(const QUrl& file);
  // Takes out the films by address that older versions noted, with their logins.
  static void forgetAddresses();
  // Takes out this application's entries. A file that another one has opened too stays listed.
  static void clear();
};
