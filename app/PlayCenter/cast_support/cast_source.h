#pragma once

#include <QString>

// How a renderer gets at a film that the window plays.
struct CastSource {
  // Given a path, or the address of a stream.
  static CastSource of(const QString& film);

  QString address = {};     // a file's path, or a stream's address as it stands in a request
  bool isOnlyHere = false;  // and so goes through the file server
  QString refusal = {};     // for the viewer, in place of an address
};
