/*
 * Checks how comment sprites move and how a renderer shows them. A small stage stands in for the
 * renderer: it hands a new sprite the bounds, the time and its valid neighbours, then steps a
 * made-up time and looks for overlaps. In the renderer's tests the fixture is the delegate that
 * supplies the timeline, while frames come from the event loop.
 */
#include <gtest/gtest.h>

#include <QTest>

#include "app/PlayCenter/barrage_engine/barrage_renderer.h"

namespace {

constexpr QRectF kBand(0, 0, 1200, 180);

// Sprites of one class, at times that the test names.
struct Stage {
  // The neighbours are gathered before the new sprite joins, so it is not among them. Their bare
  // pointers outlast a growing vector, which moves only the unique_ptrs.
  BarrageSprite& add(const QString& name, QVariantMap params, const QRectF& bounds = kBand) {
    BarrageSprites related;
    for (const auto& sprite : sprites)
      if (sprite->isValid()) related << sprite.get();
    sprites.push_back(BarrageSpriteFactory::createSpriteWithDescriptor({name, params}));
    sprites.back()->activeWithContext(
        {{kBarrageRendererContextCanvasBounds, bounds},
         {kBarrageRendererContextRelatedSpirts, QVariant::fromValue(related)},
         {kBarrageRendererContextTimestamp, now}});
    return *sprites.back();
  }

  // Whether no two that show lie over each other afterwards.
  bool advance(double seconds) {
    now += seconds;
    QList<QRectF> frames;
    for (const auto& sprite : sprites) {
      sprite->updateWithTime(now);
      // Clipped to the band, so a sprite that is wholly outside gives an empty rectangle, which
      // intersects nothing.
      const QRectF frame = QRectF(sprite->position(), sprite->size()) & kBand;
      if (!sprite->isValid()) continue;
      for (const QRectF& other : frames)
        if (other.intersects(frame)) return false;
      frames << frame;
    }
    return true;
  }

  double now = 1;
  std::vector<std::unique_ptr<BarrageSprite>> sprites;
};

// Two sprites enter in each of the first 40 seconds, 0.1 s apart and of different widths. A
// walker's speed covers the band and its own width in 10 s: a width of 60 gives 126. The last
// enters at frame 391, which leaves 20.9 s to go away.
TEST(Sprites, TwoASecondNeverMeetAndAllLeave) {
  for (const QString name : {"BarrageWalkSprite", "BarrageFloatSprite"}) {
    for (const int direction : {1, 2}) {
      Stage stage;
      for (int frame = 0; frame < 600; ++frame) {
        const double width = 60 + frame * 37 % 150;
        if (frame < 400 && frame % 10 < 2) {
          stage.add(name, {{"direction", direction},
                           {"mandatorySize", QSizeF(width, 29)},
                           {"speed", (width + kBand.width()) / 10},
                           {"duration", 2.5}});
        }
        ASSERT_TRUE(stage.advance(0.1)) << qPrintable(name) << direction << " at " << frame;
      }
      for (const auto& sprite : stage.sprites) EXPECT_FALSE(sprite->isValid());
    }
  }
}

// Walkers of 100 by 30 start just outside the edge they come from, hence -100 and -30. Floating
// ones are centred, (1200 - 100) / 2 = 550, and at the bottom 180 - 30 = 150. In empty bounds the
// same sum gives -50.
TEST(Sprites, StartAtTheirEdgeAlsoWhenNoLaneFits) {
  const struct {
    const char* name;
    int direction;
    QRectF bounds;
    QPointF origin;
  } cases[] = {{"BarrageWalkSprite", 1, kBand, {1200, 0}},
               {"BarrageWalkSprite", 2, kBand, {-100, 0}},
               {"BarrageWalkSprite", 3, kBand, {0, -30}},
               {"BarrageWalkSprite", 4, kBand, {0, 180}},
               {"BarrageWalkSprite", 1, {0, 0, 500, 10}, {500, 0}},
               {"BarrageWalkSprite", 1, {}, {0, 0}},
               {"BarrageFloatSprite", 1, kBand, {550, 0}},
               {"BarrageFloatSprite", 2, kBand, {550, 150}},
               {"BarrageFloatSprite", 1, {}, {-50, 0}}};
  for (const auto& c : cases) {
    const QVariantMap params{{"direction", c.direction}, {"mandatorySize", QSizeF(100, 30)}};
    EXPECT_EQ(Stage().add(c.name, params, c.bounds).origin, c.origin) << c.name << c.direction;
  }
}

// Its timeline moves only when the test says so.
class Renderer : public testing::Test, public QObject, public BarrageRendererDelegate {
 protected:
  Renderer() { renderer.delegate = this; }

  std::optional<double> timeForBarrageRenderer(const BarrageRenderer*) const override {
    ++mLooks;
    return mNow;
  }

  // How many show after a frame at that time.
  int showingAt(double time) {
    // Looks are counted afresh, or one from an earlier frame would end the wait before the new
    // time was used.
    mNow = time;
    mLooks = 0;
    EXPECT_TRUE(QTest::qWaitFor([&] { return mLooks > 0; }, 30'000));
    return renderer.spritesNumberWithName();
  }

  static BarrageDescriptor after(double delay) {
    return {"BarrageFloatTextSprite", {{"text", "hi"}, {"delay", delay}, {"duration", 600}}};
  }

  BarrageRenderer renderer;

 private:
  double mNow = 0;
  mutable int mLooks = 0;
};

// At 1.1 only the two loaded for 1 show. At 2.6 the third is 0.6 s late and is passed over; going
// back to 1.9 and on to 2.1 brings it up without doubling the others.
TEST_F(Renderer, ShowsWhatIsDueAndAgainWhenTheTimeGoesBack) {
  renderer.setRedisplay(true);
  renderer.receive(after(1));  // too early
  renderer.load({after(1), after(1), after(2), {"NoSuchSprite"}});
  renderer.start();
  EXPECT_EQ(showingAt(0.9), 0);
  EXPECT_EQ(showingAt(1.1), 2);
  EXPECT_EQ(showingAt(2.6), 2) << "over half a second late";
  EXPECT_EQ(showingAt(1.9), 2);
  EXPECT_EQ(showingAt(2.1), 3);
  EXPECT_EQ(renderer.spritesNumberWithName("BarrageFloatTextSprite"), 3);
  EXPECT_EQ(renderer.spritesNumberWithName("BarrageFloatSprite"), 0);
  renderer.stop();
  EXPECT_TRUE(renderer.view()->children().isEmpty());
}

TEST_F(Renderer, KeepsCommentsApartWhenTheCanvasShrinks) {
  renderer.view()->resize(1920, 180);
  renderer.start();
  renderer.setSpeed(1e6);
  showingAt(0);
  renderer.setSpeed(1e-6);  // From here on they stand where they are put.
  // Backdating the timestamp places a sprite as if it had already walked: 1000 at speed 200 is 5 s
  // ago.
  const auto walked = [&](double distance, double speed) {
    return BarrageDescriptor{"BarrageWalkSprite",
                             {{"delay", 0.05},
                              {"speed", speed},
                              {"timestamp", renderer.time() - distance / speed},
                              {"mandatorySize", QSizeF(400, 29)}}};
  };
  renderer.load({walked(1000, 200), walked(500, 200)});
  ASSERT_EQ(showingAt(0.1), 2);
  renderer.view()->resize(960, 180);
  renderer.receive(walked(0, 50));
  ASSERT_EQ(showingAt(0.2), 3);

  QList<QRect> frames;
  for (const QWidget* view : renderer.view()->findChildren<QWidget*>()) frames << view->geometry();
  // Places are measured from the new right edge: 960 - 1000 = -40 and 960 - 500 = 460.
  EXPECT_EQ(frames[0].x(), -40);
  EXPECT_EQ(frames[1].x(), 460);
  EXPECT_FALSE(frames[2].intersects(frames[0]) || frames[2].intersects(frames[1]));
}

// The window deletes the canvas as its child. The sprite's duration is 600, so the count of 0 must
// come from that loss and not from its running out.
TEST_F(Renderer, OutlivesTheWindowThatItsCanvasLayIn) {
  renderer.start();
  renderer.receive(after(1));
  {
    QWidget window;
    renderer.view()->setParent(&window);
    EXPECT_EQ(showingAt(1.1), 1);
  }
  EXPECT_TRUE(QTest::qWaitFor([&] { return renderer.spritesNumberWithName() == 0; }, 30'000));
}

}  // namespace
