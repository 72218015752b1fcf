#include "rezaz/core/roi_tracking/application_regions.h"

#include <map>
#include <vector>

#include "gtest/gtest.h"
#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/metadata/vendor_tags.h"

namespace rezaz {
namespace {

namespace tags = rezaz_vendor_tags;
using Initiator = rezaz_api::RoiTrackingInitiator;
using Request = rezaz_api::RoiTrackingRequest;

const std::vector<int32_t> kRegion = {300, 40, 100, 20, 1};

TEST(ApplicationRegionsTest, TheFocusRegionGoesFirst) {
  const struct {
    std::map<uint32_t, std::vector<int32_t>> settings;
    std::optional<Initiator> initiator;  // none: nothing is asked
    Request request = Request::kStart;
  } kCases[] = {
      {{{ANDROID_CONTROL_AF_REGIONS, kRegion}}, std::nullopt},
      {{{tags::kAfRoiTrackingRequest, {1}}}, std::nullopt},
      {{{tags::kAfRoiTrackingRequest, {1}}, {ANDROID_CONTROL_AF_REGIONS, {0, 0, 9, 9, 0}}}, std::nullopt},
      {{{tags::kAfRoiTrackingRequest, {1}}, {ANDROID_CONTROL_AF_REGIONS, kRegion}}, Initiator::kZirAf},
      {{{tags::kAeRoiTrackingRequest, {1}}, {ANDROID_CONTROL_AE_REGIONS, kRegion}}, Initiator::kZirAe},
      {{{tags::kAwbRoiTrackingRequest, {1}}, {ANDROID_CONTROL_AWB_REGIONS, kRegion}}, Initiator::kZirAwb},
      {{{tags::kAeRoiTrackingRequest, {2}}, {tags::kAfRoiTrackingRequest, {3}}}, Initiator::kZirAfAe, Request::kUpdate},
  };
  for (int number = 0; const auto& [settings, initiator, request] : kCases) {
    SCOPED_TRACE(number++);
    CameraMetadataImplementation metadata;
    for (const auto& [tag, values] : settings) metadata.InsertOrUpdateRaw(tag, RawValues::Of(values));
    const std::optional<RoiTrackingConfig> config = ReadTrackingRequest(metadata);
    ASSERT_EQ(config.has_value(), initiator.has_value());
    if (!config) continue;
    EXPECT_EQ(config->tracking_initiator, *initiator);
    EXPECT_EQ(config->tracking_request, request);
    if (request == Request::kStart) {
      EXPECT_EQ(config->tracking_roi.at(0).roi, RectF(100, 20, 300, 40));
    }
  }
}

TEST(ApplicationRegionsTest, TheWayBackUndoesTheStabilisersCrop) {
  const PictureGeometry geometry = {.array_size = {1000, 800},
                                    .corrected_array_size = {1000, 800},
                                    .scaler_crop = Rect(250, 200, 750, 600),
                                    .stabilisation = EisCropRoi{.crop_window = {300, 260, 700, 580}},
                                    .maps_by_crop_only = true};
  const TrackingRoi shown = {.id = 3, .roi = RectF(350, 300, 450, 400)};
  const TrackingRoi tracked = MapToTrackedPicture(shown, geometry, Initiator::kZirAf);
  EXPECT_EQ(tracked.roi, RectF(380, 340, 460, 420));
  // The application gets it as it lies in its picture, which is zoomed twice.
  const TrackingRoi told = MapToApplication(tracked, geometry, Initiator::kZirAf, {1000, 800});
  EXPECT_EQ(told.id, 3u);
  ASSERT_TRUE(told.roi);
  EXPECT_NEAR(told.roi->left(), 200, 0.1);
  EXPECT_NEAR(told.roi->top(), 200, 0.1);
  EXPECT_NEAR(told.roi->right(), 400, 0.1);
  EXPECT_NEAR(told.roi->bottom(), 400, 0.1);
}

TEST(ApplicationRegionsTest, AtALongZoomARegionStaysWhereAStillMeshLeavesIt) {
  const WarpMesh still({5, 4});
  const PictureGeometry geometry = {.array_size = {1000, 800},
                                    .corrected_array_size = {1000, 800},
                                    .scaler_crop = Rect(450, 360, 550, 440),
                                    .stabilisation = EisCropRoi{.crop_window = {450, 360, 550, 440}},
                                    .mesh = &still,
                                    .raw_to_yuv_crop = {0.25f, 0.25f, 0.5f, 0.5f},
                                    .zoom_ratio = 16};
  const TrackingRoi shown = {.id = 3, .roi = RectF(500, 380, 540, 420)};
  const TrackingRoi tracked = MapToTrackedPicture(shown, geometry, Initiator::kZirAf);
  ASSERT_TRUE(tracked.roi);
  EXPECT_NEAR(tracked.roi->left(), 500, 1);
  EXPECT_NEAR(tracked.roi->top(), 380, 1);
  EXPECT_NEAR(tracked.roi->right(), 540, 1);
}

TEST(ApplicationRegionsTest, AStabiliserThatTellsNoCropCountsAsNone) {
  PictureGeometry geometry = {.array_size = {1000, 800},
                              .corrected_array_size = {1000, 800},
                              .scaler_crop = Rect(250, 200, 750, 600),
                              .maps_by_crop_only = true};
  const TrackingRoi shown = {.id = 3, .roi = RectF(350, 300, 450, 400)};
  const auto map = [&] {
    return std::pair(MapToTrackedPicture(shown, geometry, Initiator::kZirAf).roi,
                     MapToApplication(shown, geometry, Initiator::kZirAf, {1000, 800}).roi);
  };
  const auto without = map();
  EXPECT_EQ(without.first, shown.roi);
  EXPECT_EQ(without.second, RectF(200, 200, 400, 400));
  geometry.stabilisation = EisCropRoi();
  EXPECT_EQ(map(), without);
}

}  // namespace
}  // namespace rezaz
