#pragma once

#include <QString>

// Each prints its figure, and answers whether it could be measured.

// Milliseconds from the play call to the first picture: of the request, the core and the engine.
bool measureStart(const QString& vid);
// The speed of the diagnosis' test download, in KB/s.
bool measureTestDownload(const QString& url);
