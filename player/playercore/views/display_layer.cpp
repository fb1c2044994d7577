/*
 * Shows the current picture with its subtitle on top, in a child widget that paints either with
 * QPainter or with OpenGL. refresh() takes the picture and the subtitle from the store and asks
 * for a repaint; the surface reads both from the layer when it paints. If OpenGL proves unusable,
 * a plain surface takes the place of the first one.
 */
#include "player/playercore/views/display_layer.h"

#include <QOpenGLWidget>
#include <QPaintEvent>
#include <QPainter>

#include "player/playercore/views/frame_store.h"
#include "player/playercore/views/yuv_render.h"

class DisplayLayer::PlainSurface : public QWidget {
 public:
  PlainSurface(const DisplayLayer& layer, QWidget* view) : QWidget(view), mLayer(layer) {
    // Qt no longer clears the background, so each paint must cover the whole surface, with black
    // if there is no picture.
    setAttribute(Qt::WA_OpaquePaintEvent);
  }

 private:
  void paintEvent(QPaintEvent*) override {
    QPainter painter(this);
    const QImage& image = mLayer.getData().image;
    if (image.isNull()) return painter.fillRect(rect(), Qt::black);
    // The image has the surface's size, but for the time from a resize to the next picture.
    const QSize pixels = size() * devicePixelRatio();
    painter.setRenderHint(QPainter::SmoothPixmapTransform, image.size() != pixels);
    painter.drawImage(rect(), image);
    painter.drawImage(rect(), scaledSubtitle(pixels));
  }

  const QImage& scaledSubtitle(QSize pixels) {
    const QImage& subtitle = mLayer.getSubtitle();
    // Emptying the cache also changes its size, so the same subtitle is scaled anew when it
    // returns.
    if (subtitle.isNull()) return mScaled = {};
    // Scales only for a new subtitle or size. A surface of 800x450 at a ratio of 1.5 needs
    // 1200x675 pixels.
    if (subtitle.cacheKey() != mScaledKey || mScaled.size() != pixels) {
      mScaledKey = subtitle.cacheKey();
      mScaled = subtitle.convertToFormat(QImage::Format_ARGB32_Premultiplied)
                    .scaled(pixels, Qt::IgnoreAspectRatio, Qt::SmoothTransformation);
    }
    return mScaled;
  }

  const DisplayLayer& mLayer;
  QImage mScaled;
  qint64 mScaledKey = 0;
};

class DisplayLayer::OpenGLSurface : public QOpenGLWidget {
 public:
  OpenGLSurface(DisplayLayer& layer, QWidget* view) : QOpenGLWidget(view), mLayer(layer) {}
  // Must happen here, while the widget still has its context.
  ~OpenGLSurface() override { releaseRender(); }

 private:
  void initializeGL() override {
    mContextEnds = connect(context(), &QOpenGLContext::aboutToBeDestroyed, this,
                           &OpenGLSurface::releaseRender);
    mRender = std::make_unique<OpenGLYUVRender>();
    // Qt calls this again for a new context, whose textures are empty, so the picture must be
    // uploaded again.
    mUploadedPicture = 0;
    if (mRender->isUsable()) return;
    // Queued, because the fallback deletes this surface, which is still inside its own method.
    QMetaObject::invokeMethod(&mLayer, &DisplayLayer::fallBackToPlainSurface, Qt::QueuedConnection);
  }

  void paintGL() override {
    mRender->renderClear();
    if (!mRender->isUsable()) return;
    uploadPicture();
    uploadSubtitle();
    mRender->renderWithDstWidth(width(), height());
  }

  void uploadPicture() {
    const uint64_t number = mLayer.mStore->takenPictures();
    // A repaint without a new picture, as after a resize, keeps the texture.
    if (std::exchange(mUploadedPicture, number) == number) return;
    const FrameDescriptor& frame = mLayer.getData().frame;
    if (mRender->textureSize() != QSize(frame.width, frame.height)) {
      mRender->destroyTexture();
      mRender->initTextureWithWidth(frame.width, frame.height);
      // Makes uploadSubtitle send the subtitle again after the textures are rebuilt.
      mUploadedSubtitle = 0;
    }
    mRender->updateTexturePixels(frame);
  }

  void uploadSubtitle() {
    const QImage& subtitle = mLayer.getSubtitle();
    mRender->showSubtitle(!subtitle.isNull());
    if (subtitle.isNull() || subtitle.cacheKey() == mUploadedSubtitle) return;
    mUploadedSubtitle = subtitle.cacheKey();
    mRender->updateSubtitle(subtitle.constBits(), subtitle.width(), subtitle.height());
  }

  void releaseRender() {
    if (!mRender) return;
    disconnect(mContextEnds);
    // OpenGL objects can be freed only while their context is current.
    makeCurrent();
    mRender.reset();
    doneCurrent();
  }

  DisplayLayer& mLayer;
  std::unique_ptr<OpenGLYUVRender> mRender;
  QMetaObject::Connection mContextEnds;
  uint64_t mUploadedPicture = 0;
  qint64 mUploadedSubtitle = 0;
};

DisplayLayer::DisplayLayer(std::shared_ptr<FrameStore> store, QWidget* view)
    : mStore(std::move(store)) {
  if (mStore->kind() == SurfaceKind::kOpenGL) {
    mSurface = std::make_unique<OpenGLSurface>(*this, view);
  } else {
    mSurface = std::make_unique<PlainSurface>(*this, view);
  }
  mSurface->setAttribute(Qt::WA_TransparentForMouseEvents);
  // Stays hidden until startPlay.
  mSurface->hide();
}

DisplayLayer::~DisplayLayer() = default;

void DisplayLayer::refresh() {
  mStore->takePicture(mPicture);
  mSubtitle = mStore->getSubtitle();
  mSurface->update();
}

void DisplayLayer::startPlay() { mSurface->show(); }

void DisplayLayer::setFrame(const QRect& frame) { mSurface->setGeometry(frame); }

void DisplayLayer::fallBackToPlainSurface() {
  setVideoSurfaceKind(SurfaceKind::kPlain);
  mStore->setKind(SurfaceKind::kPlain);
  auto plain = std::make_unique<PlainSurface>(*this, mSurface->parentWidget());
  plain->setAttribute(Qt::WA_TransparentForMouseEvents);
  plain->setGeometry(mSurface->geometry());
  plain->show();
  // Comes last, since the old surface supplies the parent and the geometry and is deleted here.
  mSurface = std::move(plain);
}
