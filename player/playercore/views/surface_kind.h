#pragma once

class QWidget;

// How pictures reach the screen. Both kinds are ordinary child widgets, which others can cover.
enum class SurfaceKind {
  kOpenGL,  // the graphics card converts and scales
  kPlain,   // the processor does; far cheaper than an OpenGL that it must emulate
};

// Decided at the first call. Main thread only, like the rest.
SurfaceKind videoSurfaceKind();
// For the surfaces that are made from now on.
void setVideoSurfaceKind(SurfaceKind kind);

// Call it before a window that will show video is first shown. Qt otherwise replaces the native
// window, with a flicker, when the first OpenGL surface arrives.
void prepareWindowForVideo(QWidget* window);

// Tells without loading a driver, and before there is an application object.
bool hasGraphicsDevice();
