#pragma once

#include <QPixmap>

#include "app/ComponentCenter/containers/image_resize.h"
#include "app/kit/images.h"

class QLabel;
class QPainterPath;

// Of all screens; 0 without any. Sizes asked of the image service are points times this.
qreal maxBackingScaleFactor();

// Stretched to exactly these pixels, fractions cut off. Null for a null image.
QPixmap resizedImage(const QPixmap& image, const QSizeF& pixels);

// How a picture is fitted into its room. It stays in the middle.
enum class ContentGravity { Resize, ResizeAspect, ResizeAspectFill, Center };

// Draws the image into the bounds of `outline`, enlarged about its middle, and not beyond it.
void drawImage(QPainter& painter, const QPixmap& image, const QPainterPath& outline,
               ContentGravity gravity, qreal magnification = 1);

struct ImageLoadOptions {
  // The view keeps its picture while loading; the placeholder comes only after a failure.
  bool placeholderOnFailure = false;
  kit::ImageProgress progress = nullptr;
  // Runs when the view has its picture, with a null image after a failure.
  kit::ImageHandler completed = nullptr;
};

// Shows the placeholder, then the picture as the image service scales it. A later call for the same
// view, or the view's end, drops this load together with its callbacks.
void obx_setResizedImageWithURL(QLabel* view, const QUrl& url, const QPixmap& placeholder,
                                const MVOBXImageResizeConfig& config,
                                const ImageLoadOptions& options = {});
