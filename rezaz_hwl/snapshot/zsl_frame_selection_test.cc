/*
 * Checks the choice of a frame by its index alone, with requests built from metadata and empty
 * buffers. The first test covers time stamps, null metadata and unequal list lengths. The second
 * starts from two frames that both fit, changes one thing in the settings or in the newer frame,
 * and looks at which frame is chosen then.
 */
#include "rezaz_hwl/snapshot/zsl_frame_selection.h"

#include <functional>
#include <limits>

#include <gtest/gtest.h>

#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz_hwl/snapshot/snapshot_test_util.h"

namespace rezaz {
namespace {

using Metadata = zch::HalCameraMetadata;
using Change = std::function<void(Metadata&)>;

// The closure captures by value, so it owns its tag and values and can be stored in the table of
// cases and run later.
template <typename T>
Change With(uint32_t tag, std::vector<T> values) {
  return [=](Metadata& metadata) { ASSERT_EQ(metadata.Set<T>(tag, std::span<const T>(values)), OK); };
}

Change Without(uint32_t tag) {
  return [=](Metadata& metadata) { metadata.Erase(tag); };
}

zch::CaptureRequest RequestWithFrames(std::initializer_list<int64_t> timestamps) {
  zch::CaptureRequest request = {.settings = MakeSnapshotSettings()};
  for (const int64_t timestamp : timestamps) {
    // An empty buffer will do, as the selection only counts the buffers and reads their metadata.
    request.input_buffers.emplace_back();
    request.input_buffer_metadata.push_back(MakeFrameMetadata(timestamp));
  }
  return request;
}

// Gives -1 when no frame is chosen, so that a refusal can be compared like an index.
int ChosenIndex(const zch::CaptureRequest& request) {
  const std::optional<ZslFrame> frame = SelectZslFrame(request);
  return frame ? static_cast<int>(frame->index) : -1;
}

TEST(ZslFrameSelectionTest, TakesTheNewestFrameAndOfEqualOnesTheLater) {
  EXPECT_EQ(ChosenIndex(RequestWithFrames({10, 30, 20})), 1);
  EXPECT_EQ(ChosenIndex(RequestWithFrames({30, 30, 20})), 1);
  EXPECT_EQ(ChosenIndex(RequestWithFrames({})), -1);

  zch::CaptureRequest request = RequestWithFrames({10, 20});
  // The newer frame loses its metadata, so the older one is taken instead of the request being
  // refused.
  request.input_buffer_metadata[1] = nullptr;
  EXPECT_EQ(ChosenIndex(request), 0);
  const LogCapture log;
  // Now two buffers face one metadata entry, and the whole request is refused although frame 0
  // would still fit.
  request.input_buffer_metadata.pop_back();
  EXPECT_EQ(ChosenIndex(request), -1);
  // The lists agree here, both being empty, but the settings are null.
  EXPECT_EQ(ChosenIndex({}), -1);
}

TEST(ZslFrameSelectionTest, TheFrameMustHaveBeenTakenAsTheRequestAsks) {
  // The expected values tell two failures apart: a change to the settings refuses the request,
  // while a change to the newer frame leaves the older one to be chosen.
  constexpr int kRefused = -1;
  constexpr int kOlder = 0;
  constexpr int kNewest = 1;
  // The older frame does not fit this zoom, so when the newer one fails too, the outcome is
  // kRefused and not kOlder. The tolerance is 0.05 * 2 = 0.1, hence 2.09 passes and 2.11 does not.
  // For the crops, 3900 and 3100 are each 100 off, within 200 and 150, but an origin of 10 against
  // 0 has no tolerance at all.
  const Change zoom_2 = With<float>(ANDROID_CONTROL_ZOOM_RATIO, {2});
  const struct {
    const char* name;
    Change settings;
    Change newest_frame;
    int expected;
  } cases[] = {
      {"flash", With<uint8_t>(ANDROID_FLASH_MODE, {1}), {}, kRefused},
      {"flash off", With<uint8_t>(ANDROID_FLASH_MODE, {0}), {}, kNewest},
      {"exposure on", With<uint8_t>(ANDROID_CONTROL_AE_MODE, {1}), {}, kNewest},
      {"automatic flash", With<uint8_t>(ANDROID_CONTROL_AE_MODE, {2}), {}, kRefused},
      {"external flash", With<uint8_t>(ANDROID_CONTROL_AE_MODE, {5}), {}, kRefused},
      {"no crop", Without(ANDROID_SCALER_CROP_REGION), {}, kRefused},
      {"short crop", With<int32_t>(ANDROID_SCALER_CROP_REGION, {0}), {}, kRefused},
      {"no lock", Without(ANDROID_CONTROL_AE_LOCK), {}, kRefused},
      {"frame without exposure", {}, Without(ANDROID_SENSOR_EXPOSURE_TIME), kOlder},
      {"endless exposure",
       {},
       With<int64_t>(ANDROID_SENSOR_EXPOSURE_TIME, {std::numeric_limits<int64_t>::max()}),
       kOlder},
      {"frame without flash state", {}, Without(ANDROID_FLASH_STATE), kOlder},
      {"flash ready", {}, With<uint8_t>(ANDROID_FLASH_STATE, {2}), kNewest},
      {"flash fired", {}, With<uint8_t>(ANDROID_FLASH_STATE, {3}), kOlder},
      {"other lock", {}, With<uint8_t>(ANDROID_CONTROL_AE_LOCK, {1}), kOlder},
      {"near crop", {}, With<int32_t>(ANDROID_SCALER_CROP_REGION, {0, 0, 3900, 3100}), kNewest},
      {"moved crop", {}, With<int32_t>(ANDROID_SCALER_CROP_REGION, {10, 0, 4000, 3000}), kOlder},
      {"frame with short crop", {}, With<int32_t>(ANDROID_SCALER_CROP_REGION, {0, 0}), kOlder},
      {"near zoom", zoom_2, With<float>(ANDROID_CONTROL_ZOOM_RATIO, {2.09F}), kNewest},
      {"far zoom", zoom_2, With<float>(ANDROID_CONTROL_ZOOM_RATIO, {2.11F}), kRefused},
      {"requested zoom first", zoom_2,
       [&](Metadata& frame) {
         // The standard ratio of 1 would fail by itself; the frame passes only because the vendor
         // tag is looked at first.
         With<float>(ANDROID_CONTROL_ZOOM_RATIO, {1})(frame);
         With<float>(rezaz_vendor_tags::kRequestZoomRatio, {2})(frame);
       },
       kNewest},
  };
  const LogCapture log;
  for (const auto& [name, settings, newest_frame, expected] : cases) {
    // Built anew for each case, so no change carries over to the next.
    zch::CaptureRequest request = RequestWithFrames({10, 20});
    // A `{}` in the table is an empty std::function, which must not be called; it means that this
    // side stays as it is.
    if (settings) settings(*request.settings);
    if (newest_frame) newest_frame(*request.input_buffer_metadata[1]);
    EXPECT_EQ(ChosenIndex(request), expected) << name;
  }
}

}  // namespace
}  // namespace rezaz
