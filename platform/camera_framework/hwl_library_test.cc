/*
 * Checks that `LoadHwlLibrary` reports a useful reason for both kinds of failure, a file that
 * cannot be loaded and a library without the expected functions.
 */
#include "platform/camera_framework/hwl_library.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace android::vorivu_camera_hal {
namespace {

TEST(HwlLibraryTest, SaysWhyAFileIsNoCameraLibrary) {
  std::string error;
  EXPECT_FALSE(LoadHwlLibrary("libabsent.so", &error));
  EXPECT_THAT(error, ::testing::HasSubstr("libabsent.so"));
  // The C math library loads, so the failure comes from the first function looked up.
  EXPECT_FALSE(LoadHwlLibrary("libm.so.6", &error));
  EXPECT_THAT(error, ::testing::HasSubstr("CreateCameraProviderHwl"));
}

}  // namespace
}  // namespace android::vorivu_camera_hal
