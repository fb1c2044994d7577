/*
 * Drives the video output with frames made on the spot and checks what the render callback
 * receives. The VideoOut fixture opens the output with itself as the context and passes each
 * picture to onFrame, which a test has to set before a picture gets through. Further tests save
 * pictures and read them back with ffmpeg, and convert a frame into shared memory through
 * vizudirFrame.
 */
#include "media/component/hal/video_out_hal.h"

extern "C" {
#include <libavutil/frame.h>
#include <libavutil/imgutils.h>
}

#include <gtest/gtest.h>

#include <filesystem>

#include "media/platform/pixel_buffer.h"
#include "media/rezav/config/app_reporter.h"
#include "tests/support/shell.h"
#include "tests/support/temp_folder.h"
#include "tests/support/wait_until.h"

namespace {

// Black: in the video range Y is 16, U and V are 128, in whatever format.
sp<AVFrame> BlackFrame(int width, int height, AVPixelFormat format = AV_PIX_FMT_YUV420P,
                       AVColorRange range = AVCOL_RANGE_MPEG) {
  const sp<AVFrame> frame = NewFrame();
  frame->width = width;
  frame->height = height;
  frame->format = format;
  frame->color_range = range;
  // The planes are laid out from the size and format, so those have to be set first.
  av_frame_get_buffer(frame.get(), 0);
  // av_image_fill_black takes strides as ptrdiff_t, while the frame has them as int. The fourth
  // stays 0, as the formats used here have three planes at most.
  const ptrdiff_t strides[4] = {frame->linesize[0], frame->linesize[1], frame->linesize[2]};
  av_image_fill_black(frame->data, strides, format, range, width, height);
  return frame;
}

// Reads the block as the views do.
bool IsBlack(const uint8_t* block, const FrameDescriptor& picture) {
  for (int plane = 0; plane < 3; ++plane) {
    // Halving rounds down, so for a picture 65 wide the last of the 33 columns of U and V isn't
    // looked at.
    const int shift = plane == 0 ? 0 : 1;
    for (int y = 0; y < picture.height >> shift; ++y)
      for (int x = 0; x < picture.width >> shift; ++x)
        if (block[y * picture.strides[plane] + x] != (plane == 0 ? 16 : 128)) return false;
    // The product is formed before the shift: a stride of 32 and a height of 36 move the block on
    // by 576 bytes for U or V.
    block += picture.strides[plane] * picture.height >> shift;
  }
  return true;
}

class VideoOut : public testing::Test {
 protected:
  void Open(int width, int height, bool readsPlanes = false) {
    // Having no capture, the lambda converts to a plain function pointer; the fixture comes back
    // through the context instead. Other events must be filtered out, because GetDisplaySize calls
    // this too, in a test where onFrame is empty.
    const auto render = [](void* self, int event, void* record) {
      if (event == RENDER_EVENT_FRAME)
        static_cast<VideoOut*>(self)->onFrame(*static_cast<FrameDescriptor*>(record));
    };
    hal->ApplyHalSettings(
        {.renderSurface = this, .renderCallback = render, .renderReadsPlanes = readsPlanes});
    const VideoTrackInfo description{.codec = {.width = width, .height = height}};
    ASSERT_EQ(hal->OpenDevice(&description), ME_OK);
    EXPECT_EQ(hal->OpenDevice(&description), ME_NOT_NOW);
  }

  int32_t Show(const sp<AVFrame>& frame, BufferDataType type = ETYPE_BUFFER_DATA_FFMPEGFRM) {
    CGBuffer buffer;
    buffer.SetContent(frame);
    buffer.SetDataType(type);
    // These ticks are the 40 ms that the first test expects.
    buffer.pts = 3600;
    return hal->OutputBuffer(buffer);
  }

  std::function<void(const FrameDescriptor&)> onFrame;
  // Declared after onFrame, so it is destroyed before the function that its callback uses.
  const Owned<IVideoOutputHAL> hal = VideoOutHalOSAL_Create(nullptr);
};

TEST_F(VideoOut, HandsOnPlanarPicturesWhateverSizeAndFormatComes) {
  // Besides plain pictures there are odd sizes, 10 bits, other layouts of colour, RGB and full
  // range. Black in full range has a Y of 0, so handing such a frame on unconverted would fail
  // IsBlack, which wants 16.
  const struct {
    int width, height;
    AVPixelFormat format;
    AVColorRange range = AVCOL_RANGE_MPEG;
  } cases[] = {{64, 36, AV_PIX_FMT_YUV420P},
               {1280, 720, AV_PIX_FMT_YUV420P},
               {65, 37, AV_PIX_FMT_YUV420P},
               {64, 36, AV_PIX_FMT_YUV420P10},
               {642, 361, AV_PIX_FMT_YUV444P},
               {642, 361, AV_PIX_FMT_NV12},
               {320, 180, AV_PIX_FMT_RGB24},
               {64, 36, AV_PIX_FMT_YUV420P, AVCOL_RANGE_JPEG},
               {64, 36, AV_PIX_FMT_YUV444P, AVCOL_RANGE_JPEG}};
  // The device stays open at one size, yet each frame is described by its own.
  Open(64, 36);
  for (const auto& c : cases) {
    SCOPED_TRACE(testing::Message() << c.width << " wide, format " << c.format);
    FrameDescriptor shown;
    onFrame = [&](const FrameDescriptor& picture) {
      shown = picture;
      // The block has to be read inside the callback, since it may lie in a copy that the next
      // frame overwrites. Afterwards only the plain values in shown are compared.
      EXPECT_TRUE(IsBlack(static_cast<const uint8_t*>(picture.data), picture));
    };
    EXPECT_EQ(Show(BlackFrame(c.width, c.height, c.format, c.range)), ME_OK);
    EXPECT_EQ(std::tuple(shown.width, shown.height, shown.timeMs),
              std::tuple(c.width, c.height, 40));
  }
  HalParam counts;
  EXPECT_EQ(hal->GetHalParam(HAL_PARAM_VIDEO_RENDER, &counts), ME_OK);
  EXPECT_EQ(counts.renderedFrames, std::ssize(cases));
}

TEST_F(VideoOut, TellsTheRendererWhichColourMatrixThePictureHas) {
  // When the frame tells no colour space the size decides: 1280 by 534 counts as HD, 640 by 360
  // doesn't. A told one wins over the size, as the third and fourth cases show.
  const struct {
    int width, height;
    AVPixelFormat format;
    AVColorSpace told;
    bool hdColours;
  } cases[] = {{640, 360, AV_PIX_FMT_YUV420P, AVCOL_SPC_UNSPECIFIED, false},
               {1280, 534, AV_PIX_FMT_YUV420P, AVCOL_SPC_UNSPECIFIED, true},
               {640, 360, AV_PIX_FMT_YUV420P, AVCOL_SPC_BT709, true},
               {1280, 720, AV_PIX_FMT_NV12, AVCOL_SPC_SMPTE170M, false},
               {1280, 720, AV_PIX_FMT_GBRP, AVCOL_SPC_RGB, false}};
  Open(64, 36);
  for (const auto& c : cases) {
    SCOPED_TRACE(testing::Message() << c.width << " wide, told " << c.told);
    const sp<AVFrame> frame = BlackFrame(c.width, c.height, c.format);
    // This must precede the fill, because for the hardware frame the output asks the PixelBuffer,
    // not the frame, for its colours. Both ways have to give the same answer.
    frame->colorspace = c.told;
    const sp<PixelBuffer> pixels = PixelBuffer::Create(c.width, c.height);
    ASSERT_TRUE(PixelBufferFiller().Fill(*pixels, *frame));
    onFrame = [&](const FrameDescriptor& shown) { EXPECT_EQ(shown.hdColours, c.hdColours); };
    EXPECT_EQ(Show(frame), ME_OK);
    EXPECT_EQ(Show(NewHardwareFrame(pixels), ETYPE_BUFFER_DATA_HARDWARE), ME_OK);
  }
}

TEST_F(VideoOut, ShowsHighDynamicRangeWithTheBrightnessAndColoursOfAUsualFilm) {
  // Film values have 10 bits and screen values 8. Dropping two bits would do for black, 64 / 4 =
  // 16, but would leave the white page at 573 / 4 = 143 instead of 214, so the brightness really
  // has to be mapped.
  const struct {
    const char* what;
    AVColorTransferCharacteristic transfer;
    int film[3], screen[3];  // Y, U and V
  } cases[] = {
      {"black", AVCOL_TRC_SMPTE2084, {64, 512, 512}, {16, 128, 128}},
      {"a white page", AVCOL_TRC_SMPTE2084, {573, 512, 512}, {214, 128, 128}},
      {"a white page in HLG", AVCOL_TRC_ARIB_STD_B67, {721, 512, 512}, {214, 128, 128}},
      {"the sun", AVCOL_TRC_SMPTE2084, {940, 512, 512}, {235, 128, 128}},
      {"a brick", AVCOL_TRC_SMPTE2084, {400, 489, 541}, {109, 116, 153}},
      {"the sea", AVCOL_TRC_SMPTE2084, {389, 558, 496}, {104, 157, 111}},
  };
  Open(64, 36);
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    const sp<AVFrame> frame = BlackFrame(65, 37, AV_PIX_FMT_YUV420P10);
    frame->color_trc = c.transfer;
    for (int plane = 0; plane < 3; ++plane) {
      // With 37 rows of Y, those of U and V round up to 19.
      const int rows = plane == 0 ? 37 : 19;
      // The stride counts bytes and a sample takes two, hence the half. The padding at the end of
      // each row is filled as well.
      std::fill_n(reinterpret_cast<uint16_t*>(frame->data[plane]),
                  frame->linesize[plane] / 2 * rows, c.film[plane]);
    }
    onFrame = [&](const FrameDescriptor& shown) {
      EXPECT_TRUE(shown.hdColours);
      for (int plane = 0; plane < 3; ++plane) {
        // The last sample of each plane is checked, where odd sizes are easiest to get wrong:
        // column 64 of row 36 for Y, column 32 of row 18 for U and V.
        const int last = plane == 0 ? 36 * shown.strides[0] + 64 : 18 * shown.strides[plane] + 32;
        EXPECT_NEAR(shown.planes[plane][last], c.screen[plane], 8) << plane;
      }
    };
    EXPECT_EQ(Show(frame), ME_OK);
  }
}

TEST_F(VideoOut, CopiesNothingForARendererThatReadsPlanes) {
  Open(64, 36, true);
  FrameDescriptor shown;
  onFrame = [&](const FrameDescriptor& picture) { shown = picture; };
  for (const AVPixelFormat format : {AV_PIX_FMT_YUV420P, AV_PIX_FMT_YUV420P10}) {
    const sp<AVFrame> frame = BlackFrame(64, 36, format);
    Show(frame);
    EXPECT_EQ(shown.data, nullptr);
    // The same address as in the frame proves that nothing was copied.
    EXPECT_EQ(shown.planes[2], frame->data[2]);
    EXPECT_EQ(shown.deep, format == AV_PIX_FMT_YUV420P10);
  }
  // Full range needs a conversion even for this renderer, so the picture arrives with 8 bits.
  Show(BlackFrame(64, 36, AV_PIX_FMT_YUV420P10, AVCOL_RANGE_JPEG));
  EXPECT_FALSE(shown.deep);
}

TEST_F(VideoOut, LendsThePixelBufferOfAHardwareFrame) {
  Open(100, 36);
  sp<PixelBuffer> kept;
  FrameDescriptor shown;
  onFrame = [&](const FrameDescriptor& picture) {
    shown = picture;
    // The extra reference lets the pixels be read after the block below has dropped its own.
    kept = static_cast<PixelBuffer*>(picture.data)->Retain();
  };
  {
    const sp<PixelBuffer> pixels = PixelBuffer::Create(100, 36);
    ASSERT_TRUE(PixelBufferFiller().Fill(*pixels, *BlackFrame(100, 36)));
    // A buffer refuses a frame of another size. FramePacker relies on that to notice that it needs
    // a new one.
    EXPECT_FALSE(PixelBufferFiller().Fill(*pixels, *BlackFrame(100, 38)));
    const sp<AVFrame> frame = NewHardwareFrame(pixels);
    // The output takes the size from the frame. With a size of 0 IsBlack would compare nothing and
    // pass.
    frame->width = 100;
    frame->height = 36;
    ASSERT_EQ(Show(frame, ETYPE_BUFFER_DATA_HARDWARE), ME_OK);
  }
  EXPECT_EQ(shown.kind, FRAME_KIND_PIXEL_BUFFER);
  // A row of the whole buffer counts all three planes, so it is half as long again as one of Y.
  EXPECT_EQ(kept->GetBytesPerRow(), shown.strides[0] * 3 / 2);
  EXPECT_TRUE(IsBlack(kept->GetBaseAddress(), shown));
}

TEST_F(VideoOut, KeepsThePictureWholeWhenStoppedWhileItIsShown) {
  Open(64, 36);
  onFrame = [&](const FrameDescriptor& picture) {
    // Stop is waited for inside the callback, so this would hang if the output held its lock
    // meanwhile. The pixels must still be readable afterwards.
    std::thread([&] { EXPECT_EQ(hal->Stop(), ME_OK); }).join();
    EXPECT_TRUE(IsBlack(static_cast<const uint8_t*>(picture.data), picture));
  };
  // A frame without planes fails before the callback, so onFrame doesn't stop the output yet. The
  // first black frame does, and still counts as shown; the second finds it closed.
  EXPECT_EQ(Show(NewFrame()), ME_FAILED);
  EXPECT_EQ(Show(NewFrame(), ETYPE_BUFFER_DATA_FFMPEGPKT), ME_NO_MODULE);
  EXPECT_EQ(Show(BlackFrame(64, 36)), ME_OK);
  EXPECT_EQ(Show(BlackFrame(64, 36)), ME_FAILED);
  EXPECT_EQ(hal->Pause(), ME_FAILED);
}

// Black on the left and white on the right.
sp<AVFrame> HalvedFrame(int width, int height) {
  const sp<AVFrame> frame = BlackFrame(width, height);
  for (int y = 0; y < height; ++y)
    std::fill_n(frame->data[0] + y * frame->linesize[0] + width / 2, width / 2, 235);
  return frame;
}

TEST(VideoOutPicture, IsSavedUprightInItsShapeWithTheLogo) {
  const support::TempFolder folder;
  // The quote and the colon have a meaning in ffmpeg's filter descriptions, so this name checks
  // that the logo's path gets through whole.
  support::runShell("ffmpeg -v error -f lavfi -i color=red:s=2x2 -frames 1 \"it's a:logo.png\"",
                    folder.path());
  std::vector<int32_t> reports;
  std::atomic<size_t> reported = 0;
  const std::function<void(SMsg&)> note = [&](SMsg& msg) {
    msg.param.findInt32("info_code", &reports.emplace_back());
    // The saver's thread fills the list and raises the count only afterwards, so the test may read
    // the list once the count is reached.
    ++reported;
  };
  const Owned<ZudGeneralConfig> config = ZudGeneralConfig::Create({});
  AppReporter{[](void* context, SMsg& msg) {
                (*static_cast<const std::function<void(SMsg&)>*>(context))(msg);
              },
              const_cast<std::function<void(SMsg&)>*>(&note)}
      .StoreIn(*config);
  const Owned<IVideoOutputHAL> hal = VideoOutHalOSAL_Create(config.get());
  hal->ApplyHalSettings({.renderSurface = &reports, .renderCallback = [](void*, int, void*) {}});
  const VideoTrackInfo description{
      .codec = {.width = 64, .height = 32, .sampleAspectRatio = {2, 1}, .rotation = 90}};
  ASSERT_EQ(hal->OpenDevice(&description), ME_OK);
  ScreenShotInfo shot{.logoPath = folder / "it's a:logo.png",
                      .logoWidth = 8,
                      .logoHeight = 8,
                      .logoLeft = 4,
                      .logoTop = 12};
  // Nothing has been shown yet, so there is nothing to save.
  EXPECT_EQ(hal->PictureShot(shot), ME_FAILED);

  CGBuffer buffer;
  buffer.SetContent(HalvedFrame(64, 32));
  ASSERT_EQ(hal->OutputBuffer(buffer), ME_OK);
  // The output has to keep the picture by itself from here on.
  buffer.Reset();
  for (const char* name : {"a.png", "a.jpg"}) {
    shot.outputPath = folder / name;
    // While the last picture is being saved the answer is ME_NOT_NOW, so the call is repeated.
    ASSERT_TRUE(support::waitUntil([&] { return hal->PictureShot(shot) == ME_OK; }));
    ASSERT_TRUE(support::waitUntil([&] { return exists(folder / name); }));
    const std::string pixels = support::runShell(
        std::string("ffmpeg -v error -i ") + name + " -f rawvideo -pix_fmt rgb24 -", folder.path());
    // Pixels twice as wide as high make 64 by 32 a shape of 128 by 32, and the quarter turn makes
    // that 32 by 128.
    ASSERT_EQ(pixels.size(), 32u * 128 * 3);
    const auto at = [&](int x, int y, int colour) -> int {
      return static_cast<uint8_t>(pixels[(y * 32 + x) * 3 + colour]);
    };
    // Turned clockwise, the black left half is on top and the white right half below. The logo
    // covers columns 4 to 11 and rows 12 to 19, so the point at 8, 16 is red: much red, hardly any
    // green.
    EXPECT_LT(at(16, 40, 1), 20) << name;
    EXPECT_GT(at(16, 90, 1), 235) << name;
    EXPECT_GT(at(8, 16, 0), 235) << name;
    EXPECT_LT(at(8, 16, 1), 20) << name;
  }
  // Each saved picture gives two reports, its end and its name. The failure further down gives
  // only one, which makes five.
  ASSERT_TRUE(support::waitUntil([&] { return reported == 4; }));
  shot.outputPath = folder / "missing" / "a.png";
  ASSERT_TRUE(support::waitUntil([&] { return hal->PictureShot(shot) == ME_OK; }));
  ASSERT_TRUE(support::waitUntil([&] { return reported == 5; }));
  EXPECT_EQ(reports, (std::vector<int32_t>{15405, 15406, 15405, 15406, 15403}));
}

TEST_F(VideoOut, HasSubtitlesDrawnAtLeast1920Wide) {
  DisplaySize size;
  // No callback has been set yet, and without one there is no size.
  EXPECT_EQ(hal->GetDisplaySize(&size.width, &size.height), ME_FAILED);
  const int cases[][4] = {
      {1280, 720, 1920, 1080}, {3840, 1600, 3840, 1600}, {640, 480, 1920, 1440}};
  for (const auto& c : cases) {
    Open(c[0], c[1]);
    EXPECT_EQ(hal->GetDisplaySize(&size.width, &size.height), ME_OK);
    EXPECT_EQ(std::pair(size.width, size.height), std::pair(c[2], c[3]));
    // Without this the next Open would get ME_NOT_NOW.
    hal->Stop();
  }
}

TEST(vizudirFrame, ConvertsIntoSharedMemoryThatGoesWithItsBuffer) {
  // Linux shows shared memory as files in this folder, so their existence tells whether it has
  // been released.
  std::filesystem::path shared = "/dev/shm";
  {
    CSharedMemoryBuffer memory;
    vizudirFrame frame;
    EXPECT_FALSE(frame.OnDestinationInitialize(8, 8, AV_PIX_FMT_BGRA, &memory)) << "it has no name";
    ASSERT_TRUE(memory.SetSharedMemoryName("frame"));
    EXPECT_FALSE(memory.SetSharedMemoryName("other"));
    ASSERT_TRUE(frame.OnDestinationInitialize(8, 8, AV_PIX_FMT_BGRA, &memory));
    ASSERT_TRUE(frame.OnSourceFrame(*BlackFrame(64, 36), frame.GetDestination().get()));
    // The picture takes 8 × 8 × 4 = 256 bytes, and the last of them is the alpha of the last
    // pixel.
    EXPECT_EQ(memory.GetPointer()[8 * 8 * 4 - 1], 255) << "the last pixel is opaque";
    shared /= memory.GetName();
    EXPECT_TRUE(exists(shared));
    // This size needs 1024 bytes, and the shared memory is expected not to grow from 256.
    EXPECT_FALSE(frame.OnDestinationInitialize(16, 16, AV_PIX_FMT_BGRA, &memory));
  }
  EXPECT_FALSE(exists(shared));
}

}  // namespace
