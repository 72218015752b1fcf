/*
 * Checks the small helpers that prepare crops, lens positions, sensor samples, focus fields and
 * camera roles, mostly at their edges: missing, malformed or partly failing input. The helpers are
 * called directly, without a graph, and a fake actuator stands in for the lens.
 */
#include <vector>

#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/controllers/actuator/test_support/fake_actuator_controller.h"
#include "rezaz/core/motion_inputs/af_fields.h"
#include "rezaz/core/motion_inputs/camera_crops.h"
#include "rezaz/core/motion_inputs/camera_role.h"
#include "rezaz/core/motion_inputs/lens_positions.h"
#include "rezaz/core/motion_inputs/query_results.h"
#include "rezaz/metadata/camera_metadata_utils.h"

namespace rezaz {
namespace {

TEST(CameraCropsTest, AFrameWithoutACropHasTheLastOneAndARequestIsCutToIt) {
  constexpr Rect kSensor(0, 0, 100, 80);
  CameraCrops crops({100, 80}, kSensor);
  EXPECT_EQ(crops.raw_to_yuv(), kSensor);
  const NormalizedCrop half(0.25f, 0, 0.5f, 1);
  // A start of 0.25 and a width of 0.5 give the columns 25 to 75 of 100; the null that follows
  // must not undo this.
  crops.UpdateRawToYuv(&half);
  crops.UpdateRawToYuv(nullptr);
  EXPECT_EQ(crops.raw_to_yuv(), Rect(25, 0, 75, 80));

  // Only the right edge lies outside the crop, so 90 becomes 75 and the rest stays.
  EXPECT_EQ(crops.ClipToPicture(Rect(50, 10, 90, 20)), Rect(50, 10, 75, 20));
  EXPECT_EQ(crops.ClipToPicture(Rect(75, 10, 90, 20)), kSensor);  // only touches it
  EXPECT_EQ(crops.ClipToPicture(std::nullopt), kSensor);
}

TEST(CameraCropsTest, WhateverNumbersAnApplicationSendsTheCropHasOrderedCorners) {
  const auto crop_of = [](std::array<int32_t, 4> values) {
    CameraMetadataImplementation request;
    UpdateMetadataOrDie(ANDROID_SCALER_CROP_REGION, values, &request);
    return GetRequestedCrop(request);
  };
  // The values are left, top, width and height: 100 - 20 = 80 becomes the left edge and 100 the
  // right one.
  EXPECT_EQ(crop_of({100, 50, -20, 10}), Rect(80, 50, 100, 60));
  // Left plus width exceeds 32 bits here; the exact corners do not matter, only that they stay in
  // order.
  const std::optional<Rect> huge = crop_of({INT32_MAX, 0, INT32_MAX, 1});
  EXPECT_LT(huge->left(), huge->right());
  EXPECT_EQ(GetRequestedCrop(CameraMetadataImplementation()), std::nullopt);
}

TEST(LensPositionsTest, ASampleThatCannotBeConvertedCostsNoOther) {
  struct Lens : FakeActuatorController {
    StatusOr<RawFocusTarget> ConvertFocusRequest(const FocusRequest& request) override {
      // Fails for the middle one of three samples, which shows that those before and after it
      // survive.
      if (request.code == 2) return OutOfRangeError("beyond the calibration");
      return RawFocusTarget{.position = static_cast<float>(request.code)};
    }
  } lens;
  ActuatorReadoutPacket packet;
  for (const uint32_t code : {1, 2, 3}) {
    packet.readout_samples.push_back({.vsync_aligned_timestamp_ns = 10 * code, .dac = code});
  }
  std::optional<LensReadout> readout;
  // The error is reported although the readout has been filled with the other two samples.
  EXPECT_THAT(FillLensReadout(&lens, &packet, 0, readout), StatusIs(StatusCode::kOutOfRange));
  EXPECT_THAT(readout->timestamps, testing::ElementsAre(10, 30));
  ASSERT_EQ(readout->positions.size(), 2u);
  EXPECT_EQ(readout->positions[1].position, 3);
}

TEST(LensPositionsTest, TheMeanTakesBothEndsOfTheExposure) {
  // The outer samples, 1 ns outside the span, have the position 9 and would spoil the mean of 1
  // and 2 if they were counted.
  const LensReadout readout = {.positions = {{.position = 9}, {.position = 1}, {.position = 2}, {.position = 9}},
                               .timestamps = {99, 100, 200, 201}};
  EXPECT_EQ(GetMeanLensPosition(readout, 100, 200), 1.5f);
  // Narrowed by 1 ns at both ends, the span holds no sample at all.
  EXPECT_EQ(GetMeanLensPosition(readout, 101, 199), std::nullopt);
}

TEST(QueryResultsTest, OnlyAnAnsweredQueryHasSamples) {
  EXPECT_FALSE(GetSamplePacketFromQueryResult<GyroSamplePacket>(nullptr).ok());
  // A query that exists but has not been answered is an error, just as a null one is.
  GyroQueryResult result;
  EXPECT_FALSE(GetSamplePacketFromQueryResult(&result).ok());
  const auto packet = std::make_shared<GyroSamplePacket>();
  result.SetPacketAndSignal(packet);
  EXPECT_EQ(*GetSamplePacketFromQueryResult(&result), packet);

  bool is_awake = false;
  // Captured only from here on, because the direct call above may warn about the same empty
  // packet.
  const LogCapture log(android::base::WARNING);
  EXPECT_EQ(FindPacket(&result, is_awake), packet);
  EXPECT_FALSE(is_awake);
  EXPECT_EQ(log.text(), "") << "a sensor may take its time to wake";
}

TEST(AfFieldsTest, MalformedEntriesAreLeftOut) {
  const auto metadata = std::make_shared<CameraMetadataImplementation>();
  UpdateMetadataOrDie(ANDROID_LENS_FOCUS_DISTANCE, 2.5f, metadata.get());
  // The state needs exactly one value and the range below at least three; both get two, so neither
  // is taken over.
  UpdateMetadataOrDie(ANDROID_CONTROL_AF_STATE, std::array<uint8_t, 2>{4, 4}, metadata.get());
  UpdateMetadataOrDie(rezaz_vendor_tags::kObjectDistanceRange, std::array{1.0f, 2.0f}, metadata.get());
  const AfFields fields = ReadAfFields(AfFrameData(metadata));
  EXPECT_EQ(fields.focus_distance, 2.5f);
  EXPECT_FALSE(fields.af_state || fields.object_distance_range);
}

TEST(CameraRoleTest, AFollowerIsNamedAsOneBesideAnActiveLead) {
  MulticamState state = {.lead_camera_id = 2, .num_active_cameras = 2, .num_followers = 1};
  state.followers[0].camera_id = 5;
  EXPECT_TRUE(IsFollower(state, 5));
  EXPECT_FALSE(IsFollower(state, 2));
  // Only the first `num_followers` slots are compared, so a number in an unused slot makes no
  // follower.
  EXPECT_FALSE(IsFollower(state, MulticamState::kNoCamera));
  // The slot still names camera 5, but with a single active camera there is nobody to follow.
  state.num_active_cameras = 1;
  EXPECT_FALSE(IsFollower(state, 5));
}

}  // namespace
}  // namespace rezaz
