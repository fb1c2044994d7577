/*
 * Settles once how video is drawn and keeps the answer for later callers. The first question
 * probes the machine, unless setVideoSurfaceKind() has stored a kind before it, in which case the
 * probe never runs.
 */
#include "player/playercore/views/surface_kind.h"

#include <QDir>
#include <QGuiApplication>
#include <QOffscreenSurface>
#include <QOpenGLContext>
#include <QOpenGLFunctions>
#include <QOpenGLWidget>
#include <QRegularExpression>

#include <optional>

#include "player/playercore/support/log_manager.h"

namespace {

std::optional<SurfaceKind> decided;

// A software renderer gives a valid context too, so its name has to be checked as well. The cheap
// tests come first and spare a machine without a device the making of a context.
bool hasHardwareOpenGL() {
  if (QGuiApplication::platformName() == "offscreen" || !hasGraphicsDevice()) return false;
  QOffscreenSurface surface;
  surface.create();
  QOpenGLContext context;
  if (!context.create() || !context.makeCurrent(&surface)) {
    consoleLog("Error: Could not choose pixel format!");
    return false;
  }
  const QString renderer =
      reinterpret_cast<const char*>(context.functions()->glGetString(GL_RENDERER));
  const QRegularExpression software("llvmpipe|softpipe|swrast|software|swiftshader",
                                    QRegularExpression::CaseInsensitiveOption);
  // Textures of one channel came with version 3.
  return context.format().majorVersion() >= 3 && !renderer.contains(software);
}

}  // namespace

bool hasGraphicsDevice() {
  return !QDir("/dev").entryList({"dri", "nvidia*", "dxg"}, QDir::Dirs | QDir::System).isEmpty();
}

SurfaceKind videoSurfaceKind() {
  if (!decided) decided = hasHardwareOpenGL() ? SurfaceKind::kOpenGL : SurfaceKind::kPlain;
  return *decided;
}

void setVideoSurfaceKind(SurfaceKind kind) { decided = kind; }

// The window owns the hidden widget and deletes it. With the plain kind nothing is added.
void prepareWindowForVideo(QWidget* window) {
  if (videoSurfaceKind() == SurfaceKind::kOpenGL) (new QOpenGLWidget(window))->hide();
}
