/*
 * Sends frames and subtitles through the display callback on another thread and checks the pixels
 * that reach the screen, for the plain and the OpenGL surface alike. The fixture puts a
 * RootLayerView into a window of 641x481 and connects the display record to its store. Bars
 * supplies frames with a reference image made by ffmpeg, Stripes a pattern that is lost at smaller
 * sizes. Drawing is asynchronous, so the screen is grabbed again until it matches or the wait
 * ends.
 */
#include "player/playercore/views/root_layer_view.h"

#include <gtest/gtest.h>

#include <QScreen>

#include <thread>

#include "common/osal/whole_file.h"
#include "media/platform/pixel_buffer.h"
#include "player/playercore/views/core_player_view.h"
#include "player/playercore/views/display_record.h"
#include "player/playercore/views/frame_store.h"
#include "tests/qt_main/test_window.h"
#include "tests/support/temp_folder.h"

namespace {

// The picture of ffmpeg's colour bars, and what ffmpeg makes of it.
struct Bars {
  explicit Bars(QSize size, bool hdColours = false) {
    const support::TempFolder folder;
    // The reference is made from the same raw planes that the test delivers, so both conversions
    // start from equal samples. The ffmpeg program must be on the path.
    const QString command =
        QString(
            "cd '%4' && ffmpeg -v error -f lavfi -i smptehdbars -frames 1 -s %1x%2 "
            "-pix_fmt yuv420p a.yuv && ffmpeg -v error -s %1x%2 -i a.yuv -vf "
            "scale=in_color_matrix=%3:flags=accurate_rnd+full_chroma_int a.png")
            .arg(size.width())
            .arg(size.height())
            .arg(hdColours ? "bt709" : "bt601", folder.path().c_str());
    EXPECT_EQ(std::system(qUtf8Printable(command)), 0);
    expected.load((folder.path() / "a.png").c_str());

    const std::string tight = ReadWholeFile(folder.path() / "a.yuv").value();
    const char* row = tight.data();
    frame = {.width = size.width(), .height = size.height(), .hdColours = hdColours};
    for (int plane = 0; plane < 3; ++plane) {
      const int width = plane == 0 ? size.width() : (size.width() + 1) / 2;
      const int rows = plane == 0 ? size.height() : (size.height() + 1) / 2;
      // Each row is followed by 39 bytes of 0xff, so that code which takes the width for the
      // stride, or reads into the padding, gets visibly wrong colours.
      frame.strides[plane] = width + 39;
      padded[plane].assign(frame.strides[plane] * rows, 0xff);
      for (int y = 0; y < rows; ++y, row += width) {
        std::copy_n(row, width, &padded[plane][y * frame.strides[plane]]);
      }
      frame.planes[plane] = padded[plane].data();
    }
  }

  // As a film of 10 bits has it.
  void deepen() {
    frame.deep = true;
    for (int plane = 0; plane < 3; ++plane) {
      std::vector<uint8_t> words;
      // Each sample is multiplied by four and stored as two bytes, the low one first: 235 becomes
      // 940, which is 0xac, 0x03. The padding is widened too, hence the doubled stride.
      for (const int sample : padded[plane]) {
        words.push_back(sample << 2 & 0xff);
        words.push_back(sample >> 6);
      }
      padded[plane].swap(words);
      frame.strides[plane] *= 2;
      frame.planes[plane] = padded[plane].data();
    }
  }

  std::vector<uint8_t> padded[3];
  FrameDescriptor frame;
  QImage expected;
};

int distance(QColor a, QColor b) {
  return std::max(
      {qAbs(a.red() - b.red()), qAbs(a.green() - b.green()), qAbs(a.blue() - b.blue())});
}

// The most levels that the two are apart at the points of a grid. Scalers differ at the bars'
// edges.
int mismatch(const QImage& seen, const QImage& expected) {
  // Points are given as fractions, so the two images may differ in size.
  const auto at = [](const QImage& image, double x, double y) {
    return image.pixelColor(image.width() * x, image.height() * y);
  };
  int most = 0;
  for (double x = 0.03; x < 0.98; x += 0.02) {
    for (double y = 0.03; y < 0.98; y += 0.02) {
      const auto isLike = [&](double dx, double dy) {
        return distance(at(expected, x + dx, y + dy), at(expected, x, y)) <= 1;
      };
      // Leaves out points whose surroundings in the expected image are not of one colour, which
      // are those close to an edge.
      if (!isLike(-0.015, -0.02) || !isLike(0.015, 0.02)) continue;
      most = std::max(most, distance(at(seen, x, y), at(expected, x, y)));
    }
  }
  return most;
}

class Surfaces : public testing::TestWithParam<SurfaceKind> {
 protected:
  void SetUp() override {
#ifdef __SANITIZE_THREAD__
    if (GetParam() == SurfaceKind::kOpenGL) GTEST_SKIP() << "the driver's threads are not followed";
#endif
    // Must come before the view is made, whose constructor reads the kind for its store.
    setVideoSurfaceKind(GetParam());
    window.resize(641, 481);
    prepareWindowForVideo(&window);
    window.show();
    ASSERT_TRUE(QTest::qWaitForWindowExposed(&window, 30'000));
    // Kept to show later that adding the video surface did not make the window get a new native
    // one.
    nativeWindow = window.winId();
    auto* const view = new RootLayerView;
    window.setSchemePlayerView(view);
    display.setDisplayView(view->frameStore());
  }

  void deliver(RenderEvent event, auto record) {
    // The temporary thread is joined at the end of this statement, so the callback has returned,
    // and the record is no longer in use, when deliver() ends.
    std::jthread([&] { MXCoreSoftwarePlayerDisplayCallback(&display, event, &record); });
  }

  void deliverSubtitle(int layer, QRect where, QColor colour) {
    QImage canvas(64, 48, QImage::Format_RGBA8888);
    canvas.fill(Qt::transparent);
    // right() and bottom() belong to the rectangle: a width of 32 from 0 fills columns 0 to 31.
    for (int x = where.left(); x <= where.right(); ++x) {
      for (int y = where.top(); y <= where.bottom(); ++y) canvas.setPixelColor(x, y, colour);
    }
    deliver(RENDER_EVENT_OVERLAY,
            OverlayPicture{{canvas.bits(), canvas.bits() + canvas.sizeInBytes()}, 64, 48, layer});
  }

  QImage screen() { return window.screen()->grabWindow(window.winId()).toImage(); }

  [[nodiscard]] bool shows(QPoint point, QColor colour) {
    // Four levels of tolerance allow for rounding in conversion and blending.
    return support::runUntil([&] { return distance(screen().pixelColor(point), colour) <= 4; });
  }

  MXCorePlayerView window;
  WId nativeWindow = 0;
  MXCoreSoftwarePlayerDisplay display;
};

INSTANTIATE_TEST_SUITE_P(, Surfaces, testing::Values(SurfaceKind::kPlain, SurfaceKind::kOpenGL),
                         [](const auto& row) { return row.index == 0 ? "Plain" : "OpenGL"; });

// Stripes that only the full size can show.
struct Stripes {
  Stripes() {
    // Four dark columns alternate with four bright ones, and as 640 is a multiple of 8 each row
    // starts alike. Column 321 is dark, since 321 / 4 = 80 is even; column 325 is bright, since
    // 325 / 4 = 81 is odd.
    for (size_t at = 0; at < luma->size(); ++at) (*luma)[at] = at / 4 % 2 ? 235 : 16;
    // The owner shares both planes, so the frame stays valid after the Stripes object is gone.
    frame = {.strides = {kWidth, kWidth, kWidth},
             .width = kWidth,
             .height = kHeight,
             .planes = {luma->data(), chroma->data(), chroma->data()},
             .owner = std::make_shared<std::pair<Plane, Plane>>(luma, chroma)};
  }

  static constexpr int kWidth = 640, kHeight = 480;
  using Plane = std::shared_ptr<std::vector<uint8_t>>;
  const Plane luma = std::make_shared<std::vector<uint8_t>>(kWidth * kHeight);
  const Plane chroma = std::make_shared<std::vector<uint8_t>>(kWidth * kHeight, 128);
  FrameDescriptor frame;
};

TEST_P(Surfaces, APausedPictureIsSharpAgainAfterItsWindowHasGrown) {
  // At a quarter of the size a stripe is one pixel wide, so a picture merely stretched from here
  // would not reliably have its edges in place.
  window.resize(160, 120);
  QTest::qWait(50);
  deliver(RENDER_EVENT_FRAME, Stripes().frame);
  // The small picture must have been taken before the window grows, or the test would not cover
  // making it anew.
  ASSERT_TRUE(support::runUntil([&] { return display.displayView()->takenPictures() > 0; }));
  window.resize(Stripes::kWidth, Stripes::kHeight);
  EXPECT_TRUE(shows({321, 240}, Qt::black));
  EXPECT_TRUE(shows({325, 240}, Qt::white));
}

TEST_P(Surfaces, TheFirstPictureWaitsForTheSizeOfAHiddenWindow) {
  window.hide();
  auto* const view = new RootLayerView;
  window.setSchemePlayerView(view);
  display.setDisplayView(view->frameStore());
  deliver(RENDER_EVENT_FRAME, Stripes().frame);
  QTest::qWait(50);
  // The plain surface's store holds the frame back while its room is empty; for OpenGL the planes
  // are stored whatever the size.
  EXPECT_EQ(view->frameStore()->takenPictures(), GetParam() == SurfaceKind::kPlain ? 0u : 1u);
  window.resize(Stripes::kWidth, Stripes::kHeight);
  window.show();
  EXPECT_TRUE(shows({321, 240}, Qt::black));
  EXPECT_TRUE(shows({325, 240}, Qt::white));
}

TEST_P(Surfaces, PicturesHaveTheirTrueColoursAndShape) {
  // The places follow from the window's 641x481. 720x576 at 0.8 is square, so it becomes 481x481
  // at x = (641 - 481) / 2 = 80. 640x360 on its side is 360x640, so its width is 481 * 360 / 640,
  // rounded to 271, at x = 185.
  const struct {
    QSize size;
    double pixelAspect;
    int rotation;
    QRect place;
    bool hdColours = false;
    bool deep = false;
  } cases[] = {{{641, 361}, 1, 0, {0, 60, 641, 361}},
               {{1920, 1080}, 1, 0, {0, 60, 641, 361}, true},
               {{720, 576}, 0.8, 0, {80, 0, 481, 481}},
               {{640, 360}, 1, 90, {185, 0, 271, 481}, true},
               {{640, 360}, 1, 270, {185, 0, 271, 481}},
               {{641, 361}, 1, 180, {0, 60, 641, 361}},
               {{641, 361}, 1, 0, {0, 60, 641, 361}, false, true},
               {{1920, 1080}, 1, 0, {0, 60, 641, 361}, true, true}};
  for (const auto& c : cases) {
    Bars bars(c.size, c.hdColours);
    bars.frame.pixelAspect = c.pixelAspect;
    bars.frame.rotation = c.rotation;
    if (c.deep) bars.deepen();
    const QImage upright = bars.expected.transformed(QTransform().rotate(c.rotation));
    deliver(RENDER_EVENT_FRAME, bars.frame);
    QTest::qWait(50);
    int wrong = 0;
    ASSERT_TRUE(support::runUntil([&] {
      return (wrong = mismatch(screen().copy(c.place), upright)) <= 5;
    })) << c.size.width()
        << ", " << c.rotation << ": " << wrong;
    // Looks two pixels outside the picture: left of it at (78, 9) for a place at (80, 0), above it
    // at (9, 58) for one at (0, 60).
    EXPECT_TRUE(
        shows(c.place.topLeft() - (c.place.x() ? QPoint(2, -9) : QPoint(-9, 2)), Qt::black));
  }
  EXPECT_EQ(window.winId(), nativeWindow);
}

TEST_P(Surfaces, TwoSubtitleLayersAndAWidgetBlendOverThePicture) {
  auto black = PixelBuffer::Create(64, 48);
  FrameDescriptor frame{
      .data = black.get(), .kind = FRAME_KIND_PIXEL_BUFFER, .width = 64, .height = 48};
  for (int plane = 0; plane < 3; ++plane) {
    frame.strides[plane] = black->GetBytesPerRowOfPlane(plane);
    frame.planes[plane] = black->GetBaseAddressOfPlane(plane);
    // Luma 16 with chroma 128 is black in limited range.
    std::fill_n(black->GetBaseAddressOfPlane(plane),
                frame.strides[plane] * black->GetHeightOfPlane(plane), plane == 0 ? 16 : 128);
  }
  deliver(RENDER_EVENT_FRAME, frame);
  // Drops the test's own reference right after delivery, so the store must have converted the
  // picture or kept a reference itself.
  black.reset();
  // The canvas of 64x48 is stretched about tenfold, so this layer covers roughly 320x100 pixels
  // from the corner and the next one the rows from about 300 to 400.
  deliverSubtitle(1, {0, 0, 32, 10}, Qt::red);
  deliverSubtitle(2, {0, 30, 32, 10}, QColor(0, 255, 0, 128));
  QWidget veil(&window);
  veil.setPalette(QPalette(Qt::black, QColor(0, 0, 255, 128)));
  veil.setAutoFillBackground(true);
  veil.setGeometry(200, 0, 400, 100);
  veil.show();

  EXPECT_TRUE(shows({50, 50}, Qt::red));
  EXPECT_TRUE(shows({50, 350}, QColor(0, 128, 0)));
  // Here the half transparent blue widget lies over the red layer: about half of each remains.
  EXPECT_TRUE(shows({250, 50}, QColor(127, 0, 128)));
  // Without a size the overlay becomes a null image, which empties layer 1 and leaves layer 2.
  deliver(RENDER_EVENT_OVERLAY, OverlayPicture{.layer = 1});
  EXPECT_TRUE(shows({50, 50}, Qt::black));
  EXPECT_TRUE(shows({50, 350}, QColor(0, 128, 0)));
  display.setEnableSubtitle(false);
  EXPECT_TRUE(shows({50, 350}, Qt::black));
}

}  // namespace
