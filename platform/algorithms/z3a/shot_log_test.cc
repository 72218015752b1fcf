#include "platform/algorithms/z3a/shot_log.h"

#include <gtest/gtest.h>

#include <string>

namespace rezaz::z3a {
namespace {

using Led = Precapture::Led;
using Torch = TorchAppliedResult::State;

// One letter for each frame: its own light as asked for, and what is known of the light that it had.
std::string FindLights(std::string_view asked, Torch torch, bool is_burning = false) {
  ShotLog log;
  for (int64_t frame = 0; frame < std::ssize(asked); ++frame) {
    log.NoticeFlash(frame, is_burning);
    log.Add({.frame_number = frame,
             .has_torch = asked[frame] == 't',
             .led = asked[frame] == 'f'   ? Led::kPulse
                    : asked[frame] == 'p' ? Led::kPreflash
                                          : Led::kOff});
  }
  std::string found;
  for (int64_t frame = 0; frame < std::ssize(asked); ++frame) {
    constexpr char kLetters[] = {'x', '-', 'p', 'f'};
    found += kLetters[static_cast<int>(log.FindLight(frame, torch))];
  }
  return found;
}

TEST(ShotLogTest, KnowsWhatLitAFrameUnlessSomethingChangedMeanwhile) {
  EXPECT_EQ(FindLights("----", Torch::kOff), "----");
  EXPECT_EQ(FindLights("----", Torch::kChanging), "xxxx");
  EXPECT_EQ(FindLights("--tt", Torch::kOn), "xx--");  // what counts is the light of the latest request
  EXPECT_EQ(FindLights("-pp-", Torch::kOn), "-pp-");
  EXPECT_EQ(FindLights("-pp-", Torch::kOff), "-xx-");  // it came late or failed
}

TEST(ShotLogTest, APulseMayLightAllFramesThatWereAskedForWhileItBurns) {
  EXPECT_EQ(FindLights("--f---", Torch::kOff, /*is_burning=*/false), "xxfx--");
  EXPECT_EQ(FindLights("--f---", Torch::kOff, /*is_burning=*/true), "xxfxxx");
}

}  // namespace
}  // namespace rezaz::z3a
