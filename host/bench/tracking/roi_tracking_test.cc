#include <fmt/format.h>
#include <gtest/gtest.h>

#include <algorithm>

#include "host/test_support/loaded_device.h"
#include "host/test_support/measure.h"

namespace host {
namespace {

constexpr uint32_t kTrackedRegion = 0x8300010d;
constexpr uint32_t kSalientBox = 0x83000139;
constexpr char kStart[] = "0x830000ee=1";
constexpr char kUpdate[] = "0x830000ee=3";
constexpr char kStop[] = "0x830000ee=2";

struct Box {
  double left = 0;
  double top = 0;
  double right = 0;
  double bottom = 0;
  double area() const { return std::max(0., right - left) * std::max(0., bottom - top); }
};

double SharedPart(const Box& a, const Box& b) {
  const Box both = {std::max(a.left, b.left), std::max(a.top, b.top), std::min(a.right, b.right),
                    std::min(a.bottom, b.bottom)};
  return both.area() / (a.area() + b.area() - both.area());
}

// In pixels of the active array, which the 4:3 picture shows whole.
Box FaceIn(const Photo& photo, double width, double height) {
  const Area face = MeasureFace(photo.image());
  return {face.left * width, face.top * height, (face.left + face.width) * width, (face.top + face.height) * height};
}

TEST(RoiTrackingTest, ATouchedSubjectIsFollowedUntilTheApplicationStopsIt) {
  LoadedDevice bench(kBench, {"vendor.camera.sim.scene=portrait"});
  const auto array = bench.camera(2).characteristics().Get<int32_t>(ANDROID_SENSOR_INFO_ACTIVE_ARRAY_SIZE);
  for (const char* const zoom : {"1", "1.5"}) {
    SCOPED_TRACE(zoom);
    const auto session = bench.Open(2, {"yuv:640x480,preview"}, {.settings = {"0x83000081=1"}});
    session->SetExposure();
    session->Set({std::string("android.control.zoomRatio=") + zoom});
    session->Skip(12);
    const Box touched = FaceIn(session->Take(), array[2], array[3]);
    session->Set({fmt::format("android.control.afRegions={:.0f},{:.0f},{:.0f},{:.0f},1", touched.left, touched.top,
                              touched.right, touched.bottom),
                  kStart});
    session->Take();
    session->Set({kUpdate});
    for (const Photo& photo : session->TakeSeries(30)) {
      const auto tracked = photo.result->Get<int32_t>(kTrackedRegion);
      ASSERT_EQ(tracked.size(), 4u) << photo.number;
      const Box region = {double(tracked[0]), double(tracked[1]), double(tracked[2]), double(tracked[3])};
      const Box face = FaceIn(photo, array[2], array[3]);
      EXPECT_GT(SharedPart(region, face), 0.5) << photo.number;
      EXPECT_NEAR((region.left + region.right) / 2, (face.left + face.right) / 2, 0.05 * array[2]) << photo.number;
    }
    session->Set({kStop});
    session->Take();
    EXPECT_TRUE(session->Take().result->Get<int32_t>(kTrackedRegion).empty());
  }
}

// Given as parts of the whole array, whatever the zoom.
TEST(SaliencyTest, WhatDrawsTheEyeIsWhereThePictureShowsIt) {
  LoadedDevice bench(kBench, {"vendor.camera.sim.scene=portrait"});
  const auto session = bench.Open(2, {"yuv:640x480,preview"}, {.settings = {"0x83000081=1"}});
  session->SetExposure();
  for (const double zoom : {1., 1.5}) {
    SCOPED_TRACE(zoom);
    session->Set({fmt::format("android.control.zoomRatio={}", zoom)});
    session->Skip(20);  // It does not look at every frame.
    const Photo photo = session->Take();
    const auto found = photo.result->Get<float>(kSalientBox);
    ASSERT_EQ(found.size(), 4u);
    const Box shown = FaceIn(photo, 1, 1);
    const auto in_array = [&](double position) { return 0.5 + (position - 0.5) / zoom; };
    const Box face = {in_array(shown.left), in_array(shown.top), in_array(shown.right), in_array(shown.bottom)};
    EXPECT_GT(SharedPart({found[0], found[1], found[0] + found[2], found[1] + found[3]}, face), 0.5);
  }
}

}  // namespace
}  // namespace host
