/*
 * Shows a player's pictures in a widget through libmpv's render interface, either drawn in memory
 * or with OpenGL. Both widgets own a Renderer, which makes the render context and then tells the
 * player that it may load. News of a picture arrives on a thread of libmpv, is posted to the main
 * thread, and there the widget asks whether a picture is new, has it rendered and schedules a
 * repaint. The context is freed before the renderer lets go of the handle, as libmpv demands.
 */
#include "player/playercore/queueplayer/player_layer.h"

#include <mpv/render_gl.h>

#include <QOpenGLContext>
#include <QOpenGLWidget>
#include <QPainter>
#include <QPointer>

#include <span>

#include "player/playercore/queueplayer/mpv_library.h"
#include "player/playercore/queueplayer/queue_player.h"
#include "player/playercore/views/picture_converter.h"
#include "player/playercore/views/surface_kind.h"
#include "sdk/kit/serial_queue.h"

namespace {

// libmpv's renderer. With OpenGL, its context must be current at every call.
class Renderer {
 public:
  // The news come on the main thread, while the receiver lives.
  Renderer(QueuePlayer& player, QObject* receiver, std::function<void()> onNews)
      : mPlayer(&player),
        mHandle(player.handle()),
        mReceiver(receiver),
        mOnNews(std::move(onNews)) {}
  ~Renderer() { close(); }

  void open(const char* api, mpv_opengl_init_params* openGL) {
    mpv_render_param parameters[] = {
        {MPV_RENDER_PARAM_API_TYPE, const_cast<char*>(api)},
        {openGL ? MPV_RENDER_PARAM_OPENGL_INIT_PARAMS : MPV_RENDER_PARAM_INVALID, openGL},
        {}};
    if (mHandle && mpv().renderContextCreate(&mContext, mHandle.get(), parameters) >= 0) {
      mpv().renderContextSetUpdateCallback(mContext, &Renderer::postNews, this);
    }
    // Also told when no context could be made, since the player holds back loading until then and
    // its item would wait for ever.
    if (mPlayer) mPlayer->outputIsReady();
  }

  void close() {
    // The pointer is cleared, so a second call does nothing. OpenGLLayer closes in its own
    // destructor, and the renderer's destructor closes again.
    if (mContext) mpv().renderContextFree(std::exchange(mContext, nullptr));
  }

  bool hasFilm() const { return mPlayer && mPlayer->currentItem(); }
  int rotation() const { return mPlayer ? mPlayer->rotation() : 0; }

  bool hasNewPicture() {
    return mContext && (mpv().renderContextUpdate(mContext) & MPV_RENDER_UPDATE_FRAME);
  }

  // The list is taken by value because two entries are added: one forbids waiting for the
  // picture's display time, which would block the main thread, and an empty one ends the list.
  bool render(std::vector<mpv_render_param> parameters) {
    int blocks = 0;
    parameters.push_back({MPV_RENDER_PARAM_BLOCK_FOR_TARGET_TIME, &blocks});
    parameters.push_back({});
    return mContext && mpv().renderContextRender(mContext, parameters.data()) >= 0;
  }

 private:
  // Runs on a thread of libmpv, where calling the render functions is not allowed. The posted
  // block holds copies and not the renderer, which may be gone when the block runs; the receiver
  // is tested on the main thread, where widgets are destroyed.
  static void postNews(void* context) {
    const auto* const self = static_cast<Renderer*>(context);
    kit::postToMain([receiver = self->mReceiver, onNews = self->mOnNews] {
      if (receiver) onNews();
    });
  }

  // Turns null when the player is destroyed, which the layer may outlive.
  const QPointer<QueuePlayer> mPlayer;
  // Shares the handle, so libmpv's core stays alive while the context exists.
  const std::shared_ptr<mpv_handle> mHandle;
  const QPointer<QObject> mReceiver;
  const std::function<void()> mOnNews;
  mpv_render_context* mContext = nullptr;
};

// Has libmpv draw into an image in memory and paints that image. Rendering happens when news
// arrives or the size changes, and painting just repeats the last image.
class PlainLayer : public QWidget {
 public:
  PlainLayer(QueuePlayer& player, QWidget* parent)
      : QWidget(parent), mRenderer(player, this, [this] {
          if (mRenderer.hasNewPicture()) render();
        }) {
    // The image covers the whole widget, so Qt need not clear it first.
    setAttribute(Qt::WA_OpaquePaintEvent);
    mRenderer.open(MPV_RENDER_API_TYPE_SW, nullptr);
  }

 private:
  // Also while hidden: libmpv waits for each picture to be taken.
  void render() {
    // In device pixels, and at least 2 by 2, so there is a buffer even while the widget has no
    // size.
    QSize pixels = (size() * devicePixelRatio()).expandedTo({2, 2});
    // Kept with the image, so a later repaint turns it by the angle it was drawn for. At 90 or 270
    // degrees the sides are swapped: a widget of 640 by 360 gets an image of 360 by 640, which is
    // upright again after the turn in paintEvent().
    mRotation = mRenderer.rotation();
    if (mRotation % 180 != 0) pixels.transpose();
    if (mImage.size() != pixels) mImage = paddedImage(pixels);
    int extent[] = {pixels.width(), pixels.height()};
    size_t stride = mImage.bytesPerLine();
    const bool drawn = mRenderer.render({{MPV_RENDER_PARAM_SW_SIZE, extent},
                                         {MPV_RENDER_PARAM_SW_FORMAT, const_cast<char*>("bgr0")},
                                         {MPV_RENDER_PARAM_SW_STRIDE, &stride},
                                         {MPV_RENDER_PARAM_SW_POINTER, mImage.bits()}});
    // A failed call or a missing context gives black instead of leftover memory.
    if (!drawn) mImage.fill(Qt::black);
    makeOpaque();
    update();
  }

  // Qt copies the fourth byte as it is, and takes it for alpha where the window has one.
  void makeOpaque() {
    auto* const first = reinterpret_cast<uint32_t*>(mImage.bits());
    for (uint32_t& pixel : std::span(first, mImage.sizeInBytes() / 4)) pixel |= 0xff000000;
  }

  void resizeEvent(QResizeEvent*) override {
    if (mRenderer.hasFilm() || mImage.isNull()) render();  // else the last picture stays
  }
  void paintEvent(QPaintEvent*) override {
    // The player switches off libmpv's own turning for this kind of surface, so it is done here.
    const QTransform upright = QTransform().rotate(mRotation);
    QPainter(this).drawImage(rect(), mRotation == 0 ? mImage : mImage.transformed(upright));
  }

  Renderer mRenderer;
  QImage mImage;
  int mRotation = 0;
};

// Has libmpv draw straight into the widget's framebuffer. The renderer is opened in
// initializeGL(), as there is no context before, so the player's loading waits until Qt
// initialises the widget.
class OpenGLLayer : public QOpenGLWidget {
 public:
  OpenGLLayer(QueuePlayer& player, QWidget* parent)
      : QOpenGLWidget(parent), mRenderer(player, this, [this] { onNews(); }) {}

  ~OpenGLLayer() override {
    // Freeing the render context releases OpenGL objects, which needs their context to be current.
    // The renderer's own destructor would come too late for that.
    makeCurrent();
    mRenderer.close();
    doneCurrent();
  }

 private:
  // Only once: all windows share their contexts, so a move to another one keeps this.
  void initializeGL() override {
    mpv_opengl_init_params openGL{};
    openGL.get_proc_address = [](void*, const char* name) {
      return reinterpret_cast<void*>(QOpenGLContext::currentContext()->getProcAddress(name));
    };
    mRenderer.open(MPV_RENDER_API_TYPE_OPENGL, &openGL);
  }

  void paintGL() override {
    // The framebuffer is measured in device pixels: 800 by 450 at a ratio of 1.5 is 1200 by 675.
    const QSize pixels = size() * devicePixelRatio();
    mpv_opengl_fbo target{static_cast<int>(defaultFramebufferObject()), pixels.width(),
                          pixels.height(), 0};
    // OpenGL counts rows from the bottom, so without the flip the picture would stand on its head.
    int flips = 1;
    mRenderer.render({{MPV_RENDER_PARAM_OPENGL_FBO, &target}, {MPV_RENDER_PARAM_FLIP_Y, &flips}});
  }

  void onNews() {
    // Qt makes the context current for paintGL(), but not for a posted call like this one.
    makeCurrent();
    const bool isNew = mRenderer.hasNewPicture();
    // Qt paints no hidden widget, but libmpv waits for each picture to be taken.
    if (isNew && (!isVisible() || window()->isMinimized())) paintGL();
    doneCurrent();
    if (isNew) update();
  }

  Renderer mRenderer;
};

}  // namespace

QWidget* makePlayerLayer(QueuePlayer& player, QWidget* parent) {
  if (videoSurfaceKind() == SurfaceKind::kOpenGL) return new OpenGLLayer(player, parent);
  return new PlainLayer(player, parent);
}
