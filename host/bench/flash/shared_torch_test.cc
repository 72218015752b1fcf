/*
 * Switches the torch through cameras 0 and 2, with a session opened in between, and checks the
 * statuses the provider's callback reports after each step.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <map>

#include "host/test_support/loaded_device.h"

namespace host {
namespace {

using hal::TorchMode;
using enum hal::TorchModeStatus;

// The logical camera 0 and the wide 2 have one flash.
TEST(SharedTorchTest, BothOfItsCamerasSeeOneState) {
  LoadedDevice bench(kBench);
  // Keeps the last status per camera; a report from a third camera would add a key and fail the
  // whole-map comparisons.
  std::map<uint32_t, hal::TorchModeStatus> status;
  bench.service().provider().SetCallback(
      {.torch_status = [&](uint32_t camera, hal::TorchModeStatus changed) { status[camera] = changed; }});
  hal::CameraDeviceHwl& logical = bench.camera(0).device();
  hal::CameraDeviceHwl& wide = bench.camera(2).device();
  const auto all_are = [](hal::TorchModeStatus same) {
    return std::map<uint32_t, hal::TorchModeStatus>{{0, same}, {2, same}};
  };

  EXPECT_EQ(wide.SetTorchMode(TorchMode::kOn), android::OK);
  EXPECT_EQ(status, all_are(kAvailableOn));
  auto session = bench.Open(0, {"yuv:640x480"});
  EXPECT_EQ(status, all_are(kNotAvailable)) << "it is the session's";
  // Dropping the session frees the flash, but the torch comes back off, not on as before the
  // session.
  session = nullptr;
  EXPECT_EQ(status, all_are(kAvailableOff));
  EXPECT_EQ(wide.SetTorchMode(TorchMode::kOn), android::OK);
  EXPECT_EQ(logical.SetTorchMode(TorchMode::kOff), android::OK);
  EXPECT_EQ(status, all_are(kAvailableOff));
}

}  // namespace
}  // namespace host
