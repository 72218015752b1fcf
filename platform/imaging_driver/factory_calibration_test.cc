/*
 * Checks that a stale EEPROM file is replaced and that its green shading agrees with frames
 * captured from a grey scene. One helper reads a grid point from the file, the other sums the
 * green pixels of a 64 x 64 window around the same point. Both are divided by their value at the
 * centre (8, 6), so only the falloff is compared and not the absolute level.
 */
#include "platform/imaging_driver/factory_calibration.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "platform/android/utils.h"
#include "platform/imaging_driver/scene.h"

namespace imaging_driver {
namespace {

TEST(ProgramEeproms, ReplacesAnOlderFileWithTheShadingThatTheSensorShows) {
  const std::string directory = testing::TempDir() + "eeproms." + std::to_string(getpid());
  const std::string path = directory + "/eeprom-fyrax-front.bin";
  std::filesystem::create_directories(directory);
  ASSERT_TRUE(android::base::WriteStringToFile("of an earlier build", path));
  ASSERT_TRUE(ProgramEeproms(directory));
  std::string content;
  ASSERT_TRUE(android::base::ReadFileToString(path, &content));
  std::filesystem::remove_all(directory);

  const auto green_level = [&](int column, int row) {
    // Skips the 17 * 13 words of the red plane to reach Gr. The centre, column 8 of row 6, is word
    // 221 + 110 and lies at byte 934.
    const size_t at = 0x110 + 2 * (17 * 13 + row * 17 + column);
    return static_cast<uint8_t>(content.at(at)) * 256.0 + static_cast<uint8_t>(content.at(at + 1));
  };
  Scene scene({.scene = "grey"});
  const auto green_signal = [&](int column, int row) {
    const RawFramePtr frame =
        scene.Capture({3280 * column / 16 - 32, 2464 * row / 12 - 32, 64, 64, 64, 64}, {0.25f}, 1, {}, {});
    double sum = 0;
    for (int i = 0; i < 64 * 64; ++i) sum += BayerColor(i % 64, i / 64) == 1 ? frame->pixels[i] - kBlackLevel : 0;
    return sum;
  };
  // Points on the border would not do: column 0 would start the window at -32, outside the array.
  for (const auto [column, row] : {std::pair{1, 1}, {15, 6}, {8, 11}}) {
    EXPECT_NEAR(green_level(column, row) / green_level(8, 6), green_signal(column, row) / green_signal(8, 6), 0.005);
  }
}

}  // namespace
}  // namespace imaging_driver
