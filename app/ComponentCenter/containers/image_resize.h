#pragma once

#include <QUrl>

// What the image service is asked to make of a picture, in pixels. 0 is "not set".
struct MVOBXImageResizeConfig {
  enum class Mode : unsigned { Fixed = 0, Lfit = 1, Mfit = 2, Fill = 3, Pad = 4 };

  static MVOBXImageResizeConfig configWithWidth(unsigned width, unsigned height = 0,
                                                Mode mode = Mode::Fixed, unsigned percentage = 0) {
    return {width, height, mode, percentage};
  }
  static MVOBXImageResizeConfig configWithHeight(unsigned height) { return {.height = height}; }
  static MVOBXImageResizeConfig configWithPercentage(unsigned percentage) {
    return {.percentage = percentage};
  }

  // The address of the picture in this size.
  QUrl resizedURL(const QUrl& url) const;

  unsigned width = 0;
  unsigned height = 0;
  Mode mode = Mode::Fixed;  // for a width with a height
  unsigned percentage = 0;  // 1 to 100, for neither of them
};

// Turns the address of a picture into that of a scaled copy. For any thread.
class MVOBXImageProcessor {
 public:
  // An earlier request for scaling is replaced. An address that has another query, or is none,
  // comes back as it is.
  static QString resizeWithBaseURLString(const QString& base, const MVOBXImageResizeConfig& config);
  // Whether the host is one of the setting "image_hosts", or holds one of them in its name.
  static bool canHandleURL(const QUrl& url);
};
