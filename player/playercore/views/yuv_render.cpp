/*
 * Uploads the three planes of a picture into textures of one channel and lets the shaders turn
 * them into RGB, blend the subtitle and rotate. The textures must be made before frames are
 * uploaded, and an upload also stores the rotation and colour matrix that the next draw uses. A
 * nonzero first plane texture marks the set as present; uploads of frames and draws return early
 * without it.
 */
#include "player/playercore/views/yuv_render.h"

#include <QGenericMatrix>

#include "player/playercore/views/picture_converter.h"

namespace {

// The subtitle's coordinates come from the position on the screen, not from textureIn, so
// subtitles stay upright when the picture is turned. Negating y puts their first row at the top: y
// = 1 gives 0.
constexpr char kVertexShader[] = R"(
attribute highp vec4 vertexIn;
attribute highp vec2 textureIn;
varying highp vec2 textureOut, screenOut;
void main() {
  gl_Position = vertexIn;
  textureOut = textureIn;
  screenOut = vec2(vertexIn.x, -vertexIn.y) * 0.5 + 0.5;
})";

// The offsets take away black and the neutral chroma before the matrix is applied. Luma 235 with
// neutral chroma gives (235 - 16) / 255 * 1.1644, about 1, which is white; luma 16 gives 0.
constexpr char kFragmentShader[] = R"(
varying highp vec2 textureOut, screenOut;
uniform sampler2D tex_y, tex_u, tex_v, tex_rgb;
uniform int enableDm;
uniform mediump mat3 toRgb;
void main() {
  mediump vec3 yuv = vec3(texture2D(tex_y, textureOut).r, texture2D(tex_u, textureOut).r,
                          texture2D(tex_v, textureOut).r);
  mediump vec3 rgb = clamp(toRgb * (yuv - vec3(16.0, 128.0, 128.0) / 255.0), 0.0, 1.0);
  if (enableDm == 1) {
    mediump vec4 subtitle = texture2D(tex_rgb, screenOut);
    rgb = mix(rgb, subtitle.rgb, subtitle.a);
  }
  gl_FragColor = vec4(rgb, 1.0);
})";

// Rows of red, green and blue; they expand the video range too.
constexpr float kBt601[] = {1.1644f, 0, 1.5960f, 1.1644f, -0.3918f, -0.8130f, 1.1644f, 2.0172f, 0};
constexpr float kBt709[] = {1.1644f, 0, 1.7927f, 1.1644f, -0.2132f, -0.5329f, 1.1644f, 2.1124f, 0};

// In the order of a triangle strip: bottom left, bottom right, top left, top right. At a quarter
// turn the bottom left reads (1, 1), the picture's bottom right, since uploaded rows start at 0
// with the top one.
constexpr GLfloat kCorners[] = {-1, -1, 1, -1, -1, 1, 1, 1};
// Where the picture's texture is read for them, by quarters that it is turned clockwise.
constexpr GLfloat kTextureCorners[][8] = {{0, 1, 1, 1, 0, 0, 1, 0},
                                          {1, 1, 1, 0, 0, 1, 0, 0},
                                          {1, 0, 0, 0, 1, 1, 0, 1},
                                          {0, 0, 0, 1, 1, 0, 1, 1}};

// By texture unit.
constexpr const char* kSamplers[] = {"tex_y", "tex_u", "tex_v", "tex_rgb"};
// Must match the place of "tex_rgb" in kSamplers. The units below it are also the indices into
// mPlanes.
constexpr int kSubtitleUnit = 3;
constexpr int kSmallestSubtitleWidth = 1920;

// Chroma sizes round up, so an odd edge keeps its sample: 1919x1079 has chroma planes of 960x540.
QSize planeSize(QSize picture, int plane) {
  return plane == 0 ? picture : QSize((picture.width() + 1) / 2, (picture.height() + 1) / 2);
}

}  // namespace

OpenGLYUVRender::OpenGLYUVRender() {
  initializeOpenGLFunctions();
  buildProgram();
}

OpenGLYUVRender::~OpenGLYUVRender() {
  destroyTexture();
  destroyRGBTexture();
}

// Attribute locations take effect at linking, so they are bound before it. If a shader fails to
// compile, linking is skipped and isUsable() stays false.
void OpenGLYUVRender::buildProgram() {
  program.bindAttributeLocation("vertexIn", 0);
  if (program.addShaderFromSourceCode(QOpenGLShader::Vertex, kVertexShader) &&
      program.addShaderFromSourceCode(QOpenGLShader::Fragment, kFragmentShader)) {
    program.link();
  }
}

// The caller owns the returned name. Null pixels only reserve the storage. The minifying filter
// must be set, because the default one expects mipmaps, which are not made here.
GLuint OpenGLYUVRender::makeTexture(GLint internalFormat, GLenum format, QSize size,
                                    const uint8_t* pixels) {
  GLuint texture = 0;
  glGenTextures(1, &texture);
  glBindTexture(GL_TEXTURE_2D, texture);
  glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_LINEAR);
  glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_LINEAR);
  glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_S, GL_CLAMP_TO_EDGE);
  glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_T, GL_CLAMP_TO_EDGE);
  glTexImage2D(GL_TEXTURE_2D, 0, internalFormat, size.width(), size.height(), 0, format,
               GL_UNSIGNED_BYTE, pixels);
  return texture;
}

// To change the size, call destroyTexture() first. The width must be above zero, as it divides.
void OpenGLYUVRender::initTextureWithWidth(int width, int height) {
  if (mPlanes[0]) return;
  mTextureSize = {width, height};
  for (int plane = 0; plane < 3; ++plane) {
    mPlanes[plane] = makeTexture(GL_R8, GL_RED, planeSize(mTextureSize, plane), nullptr);
  }
  // Of the size that subtitles will have. It is not sampled before one has been written into it.
  destroyRGBTexture();
  // Small videos still get a wide subtitle texture of the same shape: 1280x720 gives 1920 * 720 /
  // 1280, so 1920x1080. The product is taken in 64 bits so that it cannot overflow an int.
  const int rgbW = std::max(width, kSmallestSubtitleWidth);
  mRgbSize = {rgbW, static_cast<int>(int64_t{rgbW} * height / width)};
  textureRGB = makeTexture(GL_RGBA8, GL_RGBA, mRgbSize, nullptr);
  mEnableDm = false;
}

// OpenGL ignores the name 0, so a second call does no harm. Zeroing the names lets
// initTextureWithWidth() make new textures.
void OpenGLYUVRender::destroyTexture() {
  glDeleteTextures(mPlanes.size(), mPlanes.data());
  mPlanes = {};
  mTextureSize = {};
}

void OpenGLYUVRender::destroyRGBTexture() {
  glDeleteTextures(1, &textureRGB);
  textureRGB = 0;
  mRgbSize = {};
}

void OpenGLYUVRender::updateTexturePixels(const FrameDescriptor& frame) {
  if (!frame.planes[0] || !mPlanes[0]) return;
  mRotation = frame.rotation;
  mHdColours = frame.hdColours;
  glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
  for (int plane = 0; plane < 3; ++plane) {
    const QSize size = planeSize(mTextureSize, plane);
    glBindTexture(GL_TEXTURE_2D, mPlanes[plane]);
    // Counted in pixels, which here are one byte each, so the stride fits as it is. Padding at the
    // end of a row is skipped.
    glPixelStorei(GL_UNPACK_ROW_LENGTH, frame.strides[plane]);
    glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, size.width(), size.height(), GL_RED, GL_UNSIGNED_BYTE,
                    frame.planes[plane]);
  }
  // Back to the defaults, since the subtitle's upload expects rows without padding.
  glPixelStorei(GL_UNPACK_ROW_LENGTH, 0);
  glPixelStorei(GL_UNPACK_ALIGNMENT, 4);
}

// Storage is reused while the size stays the same; another size needs a new texture.
void OpenGLYUVRender::updateSubtitle(const uint8_t* rgba, int width, int height) {
  if (mRgbSize == QSize(width, height)) {
    glBindTexture(GL_TEXTURE_2D, textureRGB);
    glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, width, height, GL_RGBA, GL_UNSIGNED_BYTE, rgba);
    return;
  }
  destroyRGBTexture();
  mRgbSize = {width, height};
  textureRGB = makeTexture(GL_RGBA8, GL_RGBA, mRgbSize, rgba);
}

void OpenGLYUVRender::renderClear() {
  glClearColor(0, 0, 0, 1);
  glClear(GL_COLOR_BUFFER_BIT);
}

void OpenGLYUVRender::renderWithDstWidth(int, int) {
  if (!mPlanes[0] || !program.bind()) return;
  // Counts down so that unit 0 is the active one afterwards.
  for (int unit = kSubtitleUnit; unit >= 0; --unit) {
    glActiveTexture(GL_TEXTURE0 + unit);
    glBindTexture(GL_TEXTURE_2D, unit == kSubtitleUnit ? textureRGB : mPlanes[unit]);
    program.setUniformValue(kSamplers[unit], unit);
  }
  program.setUniformValue("enableDm", mEnableDm ? 1 : 0);
  program.setUniformValue("toRgb", QMatrix3x3(mHdColours ? kBt709 : kBt601));
  program.enableAttributeArray("vertexIn");
  program.setAttributeArray("vertexIn", kCorners, 2);
  program.enableAttributeArray("textureIn");
  // The rotation must be 0, 90, 180 or 270; 180 picks row 2.
  program.setAttributeArray("textureIn", kTextureCorners[mRotation / 90], 2);
  glDrawArrays(GL_TRIANGLE_STRIP, 0, 4);
}
