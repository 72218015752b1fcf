#include "rezaz/murlane/utils/amur_controller_utils.h"

#include <numeric>

#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/murlane/utils/proto/murlane_metadata.pb.h"

namespace rezaz {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;
using ::testing::SizeIs;
using Role = AmurControllerUtils::Role;

class AmurControllerUtilsTest : public testing::Test {
 protected:
  // The values of the item with that tag; empty without one.
  template <typename T>
  std::vector<T> Get(MurTag<T> tag) const {
    const auto item = std::ranges::find(items_, tag.id(), &MurMetadataItem::tag);
    if (item == items_.end()) return {};
    const auto* const values = static_cast<const T*>(item->data);
    return {values, values + item->count};
  }

  AmurControllerUtils utils_;
  AmurControllerUtils::Items items_;
};

TEST_F(AmurControllerUtilsTest, TheLibraryNumbersTheCamerasByPlaceAndLens) {
  struct Case {
    ModuleSpec module;
    uint32_t id;
  };
  for (const auto& [module, id] : std::initializer_list<Case>{
           {{CameraPosition::kRear, LensType::kNormal}, 0},
           {{CameraPosition::kRear, LensType::kWide}, 2},
           {{CameraPosition::kRear, LensType::kTele}, 3},
           {{CameraPosition::kRear, LensType::kMultiFov}, AmurControllerUtils::kUnknownCameraId},
           {{CameraPosition::kFront, LensType::kWide}, 1},
           {{CameraPosition::kFrontInner, LensType::kNormal}, 5},
           {{CameraPosition::kRemote, LensType::kNormal}, AmurControllerUtils::kUnknownCameraId}}) {
    EXPECT_EQ(AmurControllerUtils::ToMurlaneCameraId(module), id) << module;
  }
}

TEST_F(AmurControllerUtilsTest, ItemsComeInTheOrderAskedForAndAbsentValuesGiveNone) {
  const MurCropMetadata crop = {.scaler_crop_region = {1, 2, 3, 4}, .af_state = 5};
  utils_.ConvertCropMetadata({mur_tags::kControlAfState, mur_tags::kFocusDistanceDiopter, mur_tags::kScalerCropRegion},
                             crop, items_);
  ASSERT_THAT(items_, SizeIs(2));
  EXPECT_EQ(items_[0].tag, mur_tags::kControlAfState);
  EXPECT_THAT(Get(mur_tags::kControlAfState), ElementsAre(5));
  EXPECT_THAT(Get(mur_tags::kScalerCropRegion), ElementsAre(1, 2, 3, 4));
}

TEST_F(AmurControllerUtilsTest, AStabiliserReportsItsLastSamplesInItsOwnUnit) {
  std::vector<OisSample> samples(25);
  for (int i = 0; i < 25; ++i) {
    samples[i] = {.vsync_aligned_timestamp_ns = i, .dac = {i, -i}, .offset = PointF{1, 2}, .angle = PointF{3, 4}};
  }
  const auto convert = [&](uint32_t unit, Role role) {
    items_.clear();
    utils_.ConvertOisData({mur_tags::kOisTimestamp, mur_tags::kOisXReadout, mur_tags::kOisYDacReadout}, &samples, unit,
                          role, items_);
  };
  convert(0, Role::kLead);
  EXPECT_THAT(Get(mur_tags::kOisTimestamp), SizeIs(20));
  EXPECT_EQ(Get(mur_tags::kOisTimestamp).front(), 5);
  EXPECT_EQ(Get(mur_tags::kOisYDacReadout).back(), -24);
  EXPECT_EQ(Get(mur_tags::kOisXReadout).back(), 1);
  const AmurControllerUtils::Items lead = items_;
  convert(1, Role::kFollower);
  EXPECT_EQ(Get(mur_tags::kOisXReadout).back(), 3);
  convert(2, Role::kFollower);
  EXPECT_THAT(Get(mur_tags::kOisXReadout), IsEmpty());
  EXPECT_THAT(Get(mur_tags::kOisTimestamp), SizeIs(20));
  items_ = lead;  // still there beside the follower's
  EXPECT_EQ(Get(mur_tags::kOisXReadout).back(), 1);
}

TEST_F(AmurControllerUtilsTest, ALensSendsItsFirstPositionsScaled) {
  std::vector<RawFocusTarget> positions(25, {.position = 0.27f, .code = 7});
  std::vector<int64_t> timestamps(25);
  std::iota(timestamps.begin(), timestamps.end(), 0);
  utils_.ConvertLensPositions({mur_tags::kLensVcmRaw, mur_tags::kLensVcmPosition, mur_tags::kLensVcmTimestamp},
                              positions, timestamps, Role::kLead, 10, items_);
  EXPECT_EQ(Get(mur_tags::kLensVcmRaw), std::vector(20, 7));
  EXPECT_EQ(Get(mur_tags::kLensVcmPosition), std::vector(20, 2));
  EXPECT_EQ(Get(mur_tags::kLensVcmTimestamp).back(), 19u);
}

TEST_F(AmurControllerUtilsTest, AQueryWindowCoversTheRowsShownAndGoesOnWhereTheLastSampleWas) {
  StaticPropertyData data = {.active_array_size = {4000, 4000}, .binning_factor = {2, 2}, .crop = {0, 500, 4000, 3000}};
  const FrameTiming timing = {1'000'000'000, Milliseconds(8), Milliseconds(10)};
  // The skew of 3000 of 4000 rows is 7.5 ms, however many are read at once.
  EXPECT_EQ(*utils_.GetGyroQueryWindow(timing, data, false, Milliseconds(1)),
            (SampleQueryWindow{1'005'250'000, 1'014'000'000}));
  EXPECT_EQ(utils_.GetGyroQueryWindow(timing, data, true, {})->start, 1'000'000'000);
  EXPECT_EQ(utils_.GetAccelerometerQueryWindow(timing, data, true, {})->start, 1'005'250'000);

  utils_.ConvertGyroData({}, GyroSamplePacket({{.timestamp_ns = 3}, {.timestamp_ns = 2'000'000'000}}), items_);
  utils_.ConvertGyroData({}, GyroSamplePacket(), items_);
  EXPECT_EQ(*utils_.GetGyroQueryWindow(timing, data, true, {}), (SampleQueryWindow{2'000'000'000, 2'000'000'001}));
  data.active_array_size[1] = 0;
  EXPECT_THAT(utils_.GetGyroQueryWindow(timing, data, true, {}).status(), StatusIs(StatusCode::kInvalidArgument));
}

TEST_F(AmurControllerUtilsTest, ALongFramesMovementIsSentFromItsFirstSampleToItsLast) {
  std::vector<BufferedMotionSample> samples(96);
  for (size_t i = 0; i < samples.size(); ++i) samples[i].timestamp_ns = samples[i].x = i;
  utils_.ConvertGyroData({mur_tags::kGyroTimestamp, mur_tags::kGyroAzimuth}, GyroSamplePacket(samples), items_);
  std::vector<int64_t> every_fifth(20);
  for (size_t i = 0; i < every_fifth.size(); ++i) every_fifth[i] = 5 * i;
  EXPECT_EQ(Get(mur_tags::kGyroTimestamp), every_fifth);
  EXPECT_EQ(Get(mur_tags::kGyroAzimuth).back(), 95);
}

TEST_F(AmurControllerUtilsTest, FacesAndLandmarksBeyondTheLibrarysLimitsAreLeftOut) {
  std::vector<rezaz_api::DetectedFace> faces(11);
  faces[0].landmarks.resize(50);
  faces[1].landmarks.resize(20);
  utils_.ConvertFaces({mur_tags::kFaceIds, mur_tags::kFaceNumLandmarks, mur_tags::kFaceLandmarksXy}, faces, false,
                      items_);
  EXPECT_THAT(Get(mur_tags::kFaceIds), SizeIs(10));
  EXPECT_THAT(Get(mur_tags::kFaceNumLandmarks), ElementsAre(50, 10, 0, 0, 0, 0, 0, 0, 0, 0));
  EXPECT_THAT(Get(mur_tags::kFaceLandmarksXy), SizeIs(120));
}

TEST_F(AmurControllerUtilsTest, AFocusRegionIsFollowedAsFarAsTheCropShowsIt) {
  const auto convert = [&](const RectF& region) {
    items_.clear();
    EXPECT_OK(utils_.ConvertAfRoiTracking(
        {mur_tags::kStabilizationMode, mur_tags::kStabilizationTrackedPoint, mur_tags::kStabilizationTrackedRoiSize},
        region, /*scaler_crop_region=*/{100, 100, 300, 200}, std::nullopt, false, items_));
  };
  convert({50, 120, 200, 160});
  EXPECT_THAT(Get(mur_tags::kStabilizationMode), ElementsAre(4));
  EXPECT_THAT(Get(mur_tags::kStabilizationTrackedPoint), ElementsAre(0.25f, 0.4f));
  EXPECT_THAT(Get(mur_tags::kStabilizationTrackedRoiSize), ElementsAre(100, 40));
  convert({300, 120, 350, 160});
  EXPECT_THAT(items_, IsEmpty());
  EXPECT_FALSE(utils_.UpdateRoiTrackingState(2, {}, SizeF{0, 1}, {}, false).ok());
}

TEST_F(AmurControllerUtilsTest, ANodeLearnsOfAllCamerasAtOnce) {
  MurNodeWrapper node(MurNodeType::kSnapshotEspNode);
  const std::string property = "cameras";
  ASSERT_OK(AmurControllerUtils::SendPerCameraSpecData(
      property, {{0, {.sensor_width_mm = 8, .focal_length_mm = 6.5, .mapping = {{2, {.scale = {0.5f, 0.25f}}}}}}},
      node));
  std::string bytes(64, 0);
  ASSERT_OK(node.GetProperty(property, MetadataType::Byte, static_cast<uint32_t>(bytes.size()), bytes.data()));
  murlane_metadata::PerCameraSpecData message;
  ASSERT_TRUE(message.ParseFromString(bytes.substr(0, bytes.find_last_not_of('\0') + 1)));
  const auto& camera = message.camera_spec_data().at(0);
  EXPECT_EQ(camera.focal_length_mm(), 6.5);
  EXPECT_EQ(camera.fov_mapping_params().at(2).factor_y(), 0.25f);
}

}  // namespace
}  // namespace rezaz
