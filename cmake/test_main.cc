// The main() of every test program. Each run gets a temporary directory of its own, which also holds the root of the
// device's paths, so that programs can run side by side and leave nothing behind.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <string>

#include "platform/android/camera_package.h"
#include "platform/android/properties.h"

int main(int argc, char** argv) {
  std::string directory = std::filesystem::temp_directory_path() / "rezaz-test-XXXXXX";
  if (mkdtemp(directory.data()) == nullptr) {
    std::perror("cannot make a temporary directory");
    return EXIT_FAILURE;
  }
  // The child of a death test inherits these, so its own directory goes away with ours.
  setenv("TMPDIR", directory.c_str(), /*overwrite=*/1);
  setenv("TEST_TMPDIR", (directory + "/").c_str(), /*overwrite=*/1);

  const std::string root = directory + "/root";
  std::filesystem::create_directory(root);
  platform::InstallCameraPackage(root);
  platform::ForceProperty("ro.vendor.camera.root", root);

  GTEST_FLAG_SET(death_test_style, "threadsafe");
  testing::InitGoogleMock(&argc, argv);
  const int result = RUN_ALL_TESTS();

  std::error_code ignored;
  std::filesystem::remove_all(directory, ignored);
  return result;
}
