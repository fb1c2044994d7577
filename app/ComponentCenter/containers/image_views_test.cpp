/*
 * Tests the picture widgets, the GIF player and the addresses for the image service. RemoteImages
 * loads from a test server whose answers differ in delay, so that a dropped answer can be told
 * from one still on its way. The pictures are plain or half red and half blue, so a single pixel
 * shows which one was drawn and how it was placed. Results that depend on timers or the network
 * are waited for with runUntil.
 */
#include "app/ComponentCenter/containers/image_views.h"

#include <QPainter>

#include <fstream>

#include "app/ComponentCenter/containers/gif_animation.h"
#include "app/ComponentCenter/containers/hover_image_view.h"
#include "common/osal/product_folders.h"
#include "tests/qt_main/test_window.h"
#include "tests/support/http_server.h"

using support::colorAt;
using support::HttpReply;
using support::runUntil;
using Config = MVOBXImageResizeConfig;
using namespace std::chrono_literals;

namespace {

// Red on the left or the top, blue on the other half.
QPixmap halves(Qt::Orientation orientation = Qt::Horizontal) {
  QPixmap pixmap(100, 100);
  pixmap.fill(Qt::blue);
  const QSize half = orientation == Qt::Horizontal ? QSize(50, 100) : QSize(100, 50);
  QPainter(&pixmap).fillRect(QRect({}, half), Qt::red);
  return pixmap;
}

std::string pngFile(const QColor& color) {
  QImage image(2, 2, QImage::Format_RGB32);
  image.fill(color);
  QBuffer buffer;
  image.save(&buffer, "PNG");
  return buffer.data().toStdString();
}

// One pixel, red and then blue, with no count of loops.
QByteArray gifFile(char centiseconds) {
  // The delay goes into each frame as a single byte, in hundredths of a second: 2 means 20 ms.
  QByteArray file = "GIF89a" + QByteArray::fromHex("0100 0100 800000 ff0000 0000ff");
  for (const char* pixel : {"44", "4c"}) {
    file +=
        QByteArray::fromHex("21f904 00") + centiseconds +
        QByteArray::fromHex(QByteArray("00 0000 2c 00000000 0100 0100 00 0202") + pixel + "0100");
  }
  return file + ';';
}

QColor shown(const QPixmap& image) {
  return image.isNull() ? QColor() : image.toImage().pixelColor(0, 0);
}

// The paths differ in their part: /slow is the answer to be overtaken, /green overtakes it, and
// /later comes after both. One test asks for /missing, which is not served.
class RemoteImages : public testing::Test {
 protected:
  RemoteImages() {
    mServer.serve("/slow", HttpReply{.body = pngFile(Qt::black), .delay = 200ms});
    mServer.serve("/green", HttpReply{.body = pngFile(Qt::green)});
    mServer.serve("/gif", HttpReply{.body = gifFile(2).toStdString()});
    mServer.serve("/later", HttpReply{.body = "", .delay = 600ms});
  }

  QUrl url(const std::string& path) { return QString::fromStdString(mServer.url(path)); }
  bool comesToShow(const QColor& color) {
    return runUntil([&] { return shown(mView.image()) == color; });
  }
  void waitForSlowerAnswers() {
    bool answered = false;
    // Asked last and delayed by 600 ms, against 200 ms for /slow, this answer arrives when an
    // earlier one would have come. The load leaves the picture of mView alone.
    kit::loadImage(url("/later"), &mView, [&](auto&&...) { answered = true; });
    ASSERT_TRUE(runUntil([&] { return answered; }));
  }

  support::HttpServer mServer;
  MVHoverImageView mView;
};

}  // namespace

TEST_F(RemoteImages, ALateAnswerDoesNotReplaceThePictureSetSince) {
  MVHoverImageView setByHand;
  QLabel label;
  // Four loads are made obsolete: by a newer load, by setImage(), by a second call for the label
  // and by the end of the view.
  mView.sd_setImageWithURL(url("/slow"));
  setByHand.sd_setImageWithURL(url("/slow"));
  obx_setResizedImageWithURL(&label, url("/slow"), {}, {});
  MVHoverImageView().sd_setImageWithURL(url("/slow"));

  mView.sd_setImageWithURL(url("/green"));
  setByHand.setImage(halves());
  obx_setResizedImageWithURL(&label, url("/green"), {}, {});
  ASSERT_TRUE(comesToShow(Qt::green));
  waitForSlowerAnswers();
  EXPECT_EQ(shown(mView.image()), QColor(Qt::green));
  EXPECT_EQ(shown(setByHand.image()), QColor(Qt::red));
  EXPECT_EQ(shown(label.pixmap()), QColor(Qt::green));
}

TEST_F(RemoteImages, AGifLoopsUntilTheNextPicture) {
  mView.sd_setImageWithURL(url("/gif"));
  // The first red may pass unseen. As the file holds two frames, a red after the blue needs a
  // rewind.
  for (const auto color : {Qt::blue, Qt::red, Qt::blue}) ASSERT_TRUE(comesToShow(color));
  mView.sd_setImageWithURL(url("/green"));
  ASSERT_TRUE(comesToShow(Qt::green));
  waitForSlowerAnswers();
  EXPECT_EQ(shown(mView.image()), QColor(Qt::green));
}

TEST_F(RemoteImages, ThePlaceholderStaysAfterAFailure) {
  QLabel label;
  std::optional<QImage> result;
  mView.obx_setResizedImageWithURL(url("/missing"), halves(), Config::configWithHeight(72));
  obx_setResizedImageWithURL(&label, url("/missing"), halves(), Config::configWithHeight(72),
                             {.completed = [&](const QImage& image, auto&) { result = image; }});
  // The view gives no sign of its failure, so the count shows that its request arrived; the wait
  // below leaves time for the answer.
  ASSERT_TRUE(runUntil([&] { return result && mServer.requests().size() == 2; }));
  waitForSlowerAnswers();
  EXPECT_TRUE(result->isNull());
  EXPECT_EQ(shown(mView.image()), QColor(Qt::red));
  EXPECT_EQ(shown(label.pixmap()), QColor(Qt::red));
}

TEST(GifAnimation, SlowsDownFramesWithoutARealDelay) {
  // 0 and 10 ms lie below the shortest delay of 11 ms and become 100 ms; 20 ms is kept.
  const std::pair<char, std::chrono::milliseconds> cases[] = {{0, 100ms}, {1, 100ms}, {2, 20ms}};
  for (const auto& [centiseconds, delay] : cases) {
    EXPECT_EQ(GifAnimation(gifFile(centiseconds), [](auto&) {}).frameDelay(), delay);
  }
}

TEST(GifAnimation, LeavesAVeryLargePictureStill) {
  QByteArray file = gifFile(2);
  // Overwrites the width and height that screenSize() reads, while the frames keep their one
  // pixel: the size of the whole picture must decide.
  file.replace(6, 4, QByteArray::fromHex("44164416"));
  int frames = 0;
  const GifAnimation animation(file, [&](auto&) { ++frames; });
  EXPECT_EQ(frames, 0);
}

TEST(MVOBXImageProcessor, AsksForTheSize) {
  const std::string plain = "http://img.test/a%20b.jpg";
  const auto resized = [&](const std::string& clause) {
    return plain + "?x-obx-process=image/resize" + clause + "/quality,Q_80/sharpen,50";
  };
  // Some values must be ignored: Mode(9) falls back to fixed, its 50 percent goes unused beside a
  // width and a height, and 101 percent leaves the bare address.
  const struct {
    std::string base;
    Config config;
    std::string expected;
  } cases[] = {
      {plain, Config::configWithWidth(200), resized(",w_200")},
      {resized(",w_200"), Config::configWithHeight(72), resized(",h_72")},
      {plain, Config::configWithWidth(300, 200, Config::Mode::Fill),
       resized(",m_fill,h_200,w_300")},
      {plain, Config::configWithWidth(3, 2, Config::Mode(9), 50), resized(",m_fixed,h_2,w_3")},
      {plain, Config::configWithPercentage(50), resized(",p_50,m_fixed,h_0,w_0")},
      {resized(",w_200"), Config::configWithPercentage(101), plain},
      {plain + "?v=1", Config::configWithWidth(200), plain + "?v=1"},
      {"", Config::configWithWidth(200), ""},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(c.config.resizedURL(QUrl(c.base.c_str())).toEncoded().toStdString(), c.expected);
  }
}

TEST(MVOBXImageProcessor, KnowsTheHostsOfTheSetting) {
  EXPECT_FALSE(MVOBXImageProcessor::canHandleURL(QUrl("http://r1.img.test/a.jpg")));
  std::filesystem::create_directories(FolderPath(ProductFolder::kConfig));
  std::ofstream(FolderPath(ProductFolder::kConfig) / "services.json")
      << R"({"keys": {"image_hosts": "pic.test, img.test,"}})";
  EXPECT_TRUE(MVOBXImageProcessor::canHandleURL(QUrl("http://r1.img.test/a.jpg")));
  // The path holds img.test, which does not count. The host would match if the comma at the end of
  // the setting made an empty entry.
  EXPECT_FALSE(MVOBXImageProcessor::canHandleURL(QUrl("http://other.test/img.test")));
}

TEST(MVHoverImageView, GrowsUnderThePointerAndTakesClicks) {
  struct Delegate : QObject, MVHoverImageViewDelegate {
    void mvHoverImageMouseDidEnter(MVHoverImageView*) override { calls += "enter "; }
    void mvHoverImageMouseDidExit(MVHoverImageView*) override { calls += "exit "; }
    std::string calls;
  } delegate;
  support::TestWindow window;
  auto* view = window.add<MVHoverImageView>({0, 0, 100, 100});
  QPixmap framed = halves();
  // The stripe tells the scales apart: at 1.1 the picture starts at -5 and the stripe ends at
  // about -1.7, so column 0 is red; at 1 it covers column 2.
  QPainter(&framed).fillRect(0, 0, 3, 100, Qt::black);
  view->setImage(framed);
  // Set after the view has its size, since a resize reports enter or exit too.
  view->delegate = &delegate;
  view->clickBlock = [&] { delegate.calls += "click "; };

  window.moveTo({50, 50});
  EXPECT_TRUE(runUntil([&] { return colorAt(*view, 0, 50) == Qt::red; }));
  window.click({50, 50});
  window.leave();
  EXPECT_TRUE(runUntil([&] { return colorAt(*view, 2, 50) == Qt::black; }));
  EXPECT_EQ(delegate.calls, "enter click exit ");
}

TEST(NUVImageMaskView, TurnsItsImageOverAndBlursIt) {
  support::TestWindow window;
  auto* view = window.add<NUVImageMaskView>({20, 20, 100, 100});
  view->invertedImage = true;
  view->setImage(halves(Qt::Vertical));
  EXPECT_EQ(colorAt(*view, 50, 45), QColor(Qt::blue));
  EXPECT_FALSE(view->blurredView());

  // The glass reads these when setHasBlur() makes it. A transparent cover is a valid colour and
  // takes the place of the white one, which would pale the colours below.
  view->coverColor = Qt::transparent;
  view->blurRadius = 10;
  view->setHasBlur(true);
  const QColor mixed = colorAt(*view, 50, 45);
  // The border at 50 is 5 points away, within the blur, so red gets in while blue prevails.
  EXPECT_GT(mixed.red(), 40);
  EXPECT_GT(mixed.blue(), mixed.red());
  EXPECT_EQ(colorAt(*view, 50, 99), QColor(Qt::red));
}

TEST(ImageTextFiled, APartialRepaintDoesNotSqueezeThePicture) {
  ImageTextFiled field;
  field.resize(200, 20);
  field.setBackImage(halves());
  // Stretched to 200 points, the picture changes colour at x = 100, between the two places.
  EXPECT_EQ(colorAt(field, 90, 10), QColor(Qt::red));
  EXPECT_EQ(colorAt(field, 110, 10), QColor(Qt::blue));
}
