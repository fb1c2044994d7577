/*
 * Checks the records without any pipe: typed command arguments, the reset of a message, shared
 * ownership of buffer content, and access to its bytes. Real FFmpeg packets and frames are used,
 * so their deleters run too.
 */
#include "media/rezav/base/records.h"

#include <gtest/gtest.h>

extern "C" {
#include <libavcodec/packet.h>
#include <libavutil/frame.h>
}

TEST(Command, ArgumentsKeepTheirType) {
  int32_t number = 5;
  SCmd cmd(CMD_SEEK);
  cmd.first = &number;
  EXPECT_EQ(cmd.First<int32_t>(), &number);
  // The std::any holds an int32_t*, and the cast wants exactly that type. Second was never set and
  // gives null as well.
  EXPECT_EQ(cmd.First<int64_t>(), nullptr);
  EXPECT_EQ(cmd.Second<int32_t>(), nullptr);
  cmd.SetNeedReply();
  EXPECT_TRUE(SFilterCmd(cmd, 2).NeedReply());
  cmd.ClearNeedReply();
  EXPECT_FALSE(cmd.NeedReply());
}

TEST(Message, ResetForgetsEverything) {
  SMsg msg(MSG_FIRST_FRAME);
  msg.identity = 4;
  msg.SetSync();
  msg.param.setInt32("value", 1);
  msg.Reset();
  EXPECT_EQ(msg.code, 0);
  EXPECT_EQ(msg.identity, -1);
  EXPECT_FALSE(msg.IsSync());
  EXPECT_EQ(msg.param.countEntries(), 0u);
}

TEST(Buffer, LastCopyFreesTheContent) {
  const auto picture = std::make_shared<int>(1);
  CGBuffer buffer;
  buffer.SetBufferType(ETYPE_BUFFER_DATA);
  buffer.SetContent(NewHardwareFrame(picture));
  EXPECT_EQ(buffer.GetContent<AVFrame>()->opaque, picture.get());
  CGBuffer copy = buffer;
  EXPECT_EQ(buffer.ReleaseContent(), ME_OK);
  // One count is the test's own and one belongs to the frame's deleter. Both buffers share that
  // one frame, so the first release changes nothing and the second brings the count to 1.
  EXPECT_EQ(picture.use_count(), 2);
  EXPECT_EQ(copy.ReleaseContent(), ME_OK);
  EXPECT_EQ(picture.use_count(), 1);
}

TEST(Buffer, PureDataIsThatOfPacketsAndBlocks) {
  const auto packet = NewPacket();
  ASSERT_EQ(av_new_packet(packet.get(), 5), 0);
  const struct {
    CGBuffer::Content content;
    BufferDataType type;
    int32_t size;
  } cases[] = {
      {packet, ETYPE_BUFFER_DATA_FFMPEGPKT, 5},
      {NewFrame(), ETYPE_BUFFER_DATA_FFMPEGFRM, 0},
      {std::make_shared<MemoryBlock>(packet->data, 3), ETYPE_BUFFER_DATA_MEMORY, 3},
      {{}, ETYPE_BUFFER_DATA_FFMPEGPKT, 0},
  };
  for (const auto& [content, type, size] : cases) {
    CGBuffer buffer;
    buffer.SetContent(content);
    // The content is set, but the buffer type is still ETYPE_BUFFER_NONE, which hides the bytes.
    EXPECT_EQ(buffer.PureDataPtr(), nullptr);
    buffer.SetBufferType(ETYPE_BUFFER_DATA);
    EXPECT_EQ(buffer.GetDataType(), type);
    EXPECT_EQ(buffer.PureDataSize(), size);
    EXPECT_EQ(buffer.PureDataPtr() != nullptr, size > 0);
  }
}
