/*
 * Feeds one stream and one frame rate range per row through ChooseStreamingModes and compares the
 * whole bit set, so a surplus hint fails as well as a missing one.
 */
#include "rezaz_hwl/streams/streaming_modes.h"

#include <gtest/gtest.h>

#include "rezaz_hwl/test_support/framework_records.h"

namespace rezaz {
namespace {

zch::Stream Video(uint32_t width, uint32_t height) {
  return {.width = width, .height = height, .usage = kVideoEncoderUsage};
}

TEST(StreamingModesTest, FollowFrameRateStreamsAndSwitches) {
  // Distinct bits, so that a row can combine conditions in one number.
  enum { kFront = 1, kFirstParty = 2, kBokeh = 4, kAllSwitches = 8 };
  const struct {
    int32_t min_fps, max_fps;
    zch::Stream stream;
    int flags;
    // 0x10 and 0x20 are the standard and high GPU bits. 0x214 is thus 0x10 with 0x4 for high and
    // 0x200 for the processor hint.
    uint64_t expected;
  } kCases[] = {
      {30, 30, YuvStream(0), 0, 0x12},
      {30, 30, YuvStream(0, 1280, 720), kFront, 0x90},
      {30, 30, YuvStream(0, 1281, 720), kFront, 0x12},
      {30, 30, {.use_case = 5}, 0, 0x90},
      {30, 30, Video(3840, 2160), kBokeh, 0x24},
      {30, 30, Video(3840, 2160), 0, 0x12},
      {30, 30, Video(1920, 1080), kFront | kFirstParty | kAllSwitches, 0x190},
      {30, 30, Video(1920, 1080), kFront | kAllSwitches, 0x90},
      {60, 60, Video(1920, 1080), kFirstParty | kAllSwitches, 0x214},
      {60, 60, Video(3840, 2160), kAllSwitches, 0x54},
      {30, 120, Video(1920, 1080), kAllSwitches, 0x112},
      {240, 240, Video(1920, 1080), 0, 0x18},
      {240, 30, Video(1920, 1080), kAllSwitches, 0x58},
  };
  for (const auto& c : kCases) {
    // Fresh metadata for each row keeps a scene mode from leaking into the next one.
    const zch::StreamConfiguration config = {.streams = {c.stream}, .session_params = MakeZchMetadata()};
    Put<int32_t>(*config.session_params, ANDROID_CONTROL_AE_TARGET_FPS_RANGE, {c.min_fps, c.max_fps});
    if (c.flags & kBokeh) Put<uint8_t>(*config.session_params, ANDROID_CONTROL_EXTENDED_SCENE_MODE, {2});
    const bool on = c.flags & kAllSwitches;
    EXPECT_EQ(ChooseStreamingModes(config, c.flags & kFirstParty, c.flags & kFront, {on, on, on, on}), c.expected)
        << "case " << &c - kCases;
  }
  // Without session parameters the standard bit comes alone, whatever the other arguments.
  EXPECT_EQ(ChooseStreamingModes({}, true, true, {}), 0x2u);
}

}  // namespace
}  // namespace rezaz
