#pragma once

#include <QOpenGLFunctions>
#include <QOpenGLShaderProgram>

#include <array>

#include "media/component/hal/render_events.h"

// Draws a 4:2:0 picture of video range, with subtitles over it, into the whole viewport.
// Its context must be current at every call, and when it is made and deleted.
class OpenGLYUVRender : private QOpenGLFunctions {
 public:
  OpenGLYUVRender();
  ~OpenGLYUVRender();

  // False when the driver refused the shaders.
  bool isUsable() const { return program.isLinked(); }
  QSize textureSize() const { return mTextureSize; }

  // Does nothing while the planes have textures.
  void initTextureWithWidth(int width, int height);
  void destroyTexture();
  void destroyRGBTexture();

  // Of the textures' size. The planes of both kinds of frame lie in main memory.
  void updateTexturePixels(const FrameDescriptor& frame);
  void updateTexturePixelsHW(const FrameDescriptor& frame) { updateTexturePixels(frame); }
  void updateSubtitle(const uint8_t* rgba, int width, int height);
  void showSubtitle(bool show) { mEnableDm = show; }

  void renderClear();
  void renderWithDstWidth(int width, int height);

 private:
  void buildProgram();
  GLuint makeTexture(GLint internalFormat, GLenum format, QSize size, const uint8_t* pixels);

  QOpenGLShaderProgram program;
  std::array<GLuint, 3> mPlanes{};  // Y, U and V
  QSize mTextureSize;
  int mRotation = 0;
  bool mHdColours = false;
  GLuint textureRGB = 0;
  QSize mRgbSize;
  bool mEnableDm = false;
};
