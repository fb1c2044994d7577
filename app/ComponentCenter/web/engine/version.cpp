// Writes what the web engine calls itself, for the part of the client that does not load it.
#include <QtWebEngineCore/qtwebenginecoreglobal.h>

#include <fstream>

int main(int, char** argv) {
  std::ofstream(argv[1]) << "#define WEB_ENGINE_VERSION \"QtWebEngine/" << qWebEngineVersion()
                         << " Chrome/" << qWebEngineChromiumVersion() << "\"\n";
}
