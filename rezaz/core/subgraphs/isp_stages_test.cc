#include "rezaz/core/subgraphs/isp_stages.h"

#include <deque>

#include "platform/android/properties.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/core/subgraphs/camera_traits.h"
#include "rezaz/core/subgraphs/stream_session_test_util.h"

namespace rezaz {
namespace {

namespace tags = rezaz_vendor_tags;

constexpr Size kFull = {4000, 3000};

class PresentController : public Controller {
  std::string GetName() const override { return "present"; }
};

std::string Describe(const IspStages& stages) {
  const std::pair<const char*, bool> names[] = {
      {"back_end", stages.back_end},
      {"tnr", stages.tnr},
      {"warp", stages.mesh_warp},
      {"eis", stages.eis},
      {"rectiface", stages.rectiface},
      {"facestab", stages.facestab},
      {"test_mesh", stages.standalone_mesh_warp},
      {"bifurcate", stages.bifurcate_streams},
      {"snapshot", stages.snapshot_exceeding_video},
      {"eaf", stages.eaf},
  };
  std::string text;
  for (const auto& [name, on] : names) {
    if (on) text += (text.empty() ? "" : " ") + std::string(name);
  }
  return text;
}

TEST(IspStagesTest, FollowFromStreamsSessionAndCamera) {
  std::deque<platform::ScopedProperty> properties;
  for (const std::string stage : {"mesh_warp", "tnr", "eaf", "facestab", "rectiface_node"}) {
    properties.emplace_back("vendor.camera.debug.force_" + stage + "_on", "true");
  }
  DeviceContext device;
  device.AddController({ControllerId::kEis}, std::make_shared<PresentController>());
  device.AddController({ControllerId::kRectiface}, std::make_shared<PresentController>());
  device.AddController({ControllerId::kEaf}, std::make_shared<PresentController>());
  const SubgraphConfig full = MakeGenericSubgraphConfig({}, /*hfr_raw_streaming=*/false);
  SubgraphConfig untuned = full;
  untuned.tuning_enabled = false;
  const auto high_speed = [](float fps) {
    return MakeGenericSubgraphConfig({{fps, fps}, rezaz_api::StreamConfigurationMode::kConstrainedHighSpeed}, false);
  };
  const std::vector<StreamInfo> recording = {Preview(k1080p), Video(k1080p)};

  const struct {
    const char* expected;
    std::vector<StreamInfo> streams;
    SubgraphConfig config;
    std::vector<uint32_t> switches = {};
    CameraPosition position = CameraPosition::kRear;
  } cases[] = {
      {"", {Raw(kFull)}, full},
      {"back_end tnr warp rectiface", {Jpeg(kFull)}, full},
      {"back_end tnr warp rectiface eaf", {Preview(k1080p), Jpeg(kFull)}, full},
      {"back_end warp rectiface", {Preview(k1080p), Jpeg(kFull)}, untuned},
      {"back_end warp test_mesh", {Preview(k1080p), Jpeg(kFull)}, MakeSimpleFeSubgraphConfig({}, /*secure=*/false)},
      {"back_end tnr warp rectiface", {Preview(k1080p)}, full, {tags::kFirstPartyCamera}},
      {"back_end tnr warp rectiface", {Preview(k4k)}, full},
      {"back_end tnr warp rectiface bifurcate snapshot eaf", {Preview(k1080p), Video(k1080p), Jpeg(kFull)}, full},
      {"back_end tnr warp rectiface bifurcate eaf", {Video(k1080p), Jpeg({1920, 1440})}, full},
      {"back_end tnr warp rectiface snapshot",
       {Yuv(k720p), With(Jpeg(k720p), rezaz_api::CustomDataSpace::kJpegR)},
       full},
      {"back_end tnr warp eis bifurcate eaf", recording, full, {tags::kLookaheadEis}},
      {"back_end tnr warp facestab bifurcate eaf", recording, full, {tags::kLookaheadEis}, CameraPosition::kFront},
      {"back_end tnr warp test_mesh eaf", {Preview(k720p)}, full, {tags::kLookaheadEis}, CameraPosition::kFront},
      {"back_end warp rectiface", recording, full, {tags::kFirstPartyCamera, tags::kVuzivaz64Request}},
      {"back_end", recording, MakeComputerVisionSubgraphConfig({}, true, false)},
      {"back_end tnr", recording, high_speed(120)},
      {"back_end", recording, high_speed(240)},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    const CameraCharacteristics characteristics = {.module_spec = {.position = c.position}};
    const GraphConfiguration configuration = MakeConfiguration(CameraId(&characteristics, 0, 0), c.streams, c.switches);
    ASSERT_OK_AND_ASSIGN(const ParsedStreamInfo streams, ParseStreamInfo(c.config, configuration, device));
    EXPECT_EQ(Describe(DecideIspStages(c.config, configuration, streams, device)), c.expected);
  }
}

TEST(IspStagesTest, OnlyTheFirstCustomSceneForbidsBlurRefinement) {
  DeviceContext device;
  device.AddController({ControllerId::kEis}, std::make_shared<PresentController>());
  SubgraphConfig config = MakeGenericSubgraphConfig({}, /*hfr_raw_streaming=*/false);
  config.blur_refinement_node_enabled = true;
  const CameraCharacteristics characteristics;
  const auto is_refined = [&](uint8_t scene) {
    const GraphConfiguration configuration = MakeConfiguration(
        CameraId(&characteristics, 0, 0), {Preview(k1080p), Video(k1080p)}, {tags::kLookaheadEis}, scene);
    ParsedStreamInfo streams = *ParseStreamInfo(config, configuration, device);
    streams.feature.blur_refinement_stream_spec.emplace();
    return DecideIspStages(config, configuration, streams, device).blur_refinement;
  };
  EXPECT_TRUE(is_refined(ANDROID_CONTROL_SCENE_MODE_PORTRAIT));
  EXPECT_FALSE(is_refined(ANDROID_CONTROL_SCENE_MODE_DEVICE_CUSTOM_START));
}

// The templates ask for AUTO, which leaves the choice to the framework: it is no rotation yet.
TEST(IspStagesTest, AutomaticRotateAndCropIsNoRotation) {
  const auto is_requested = [](uint8_t mode, CameraPosition position) {
    const CameraCharacteristics characteristics = {.module_spec = {.position = position}};
    CameraMetadataImplementation parameters;
    UpdateMetadataOrDie(ANDROID_SCALER_ROTATE_AND_CROP, mode, &parameters);
    return IsRotateAndCropRequested(&parameters, CameraId(&characteristics, 0, 0));
  };
  EXPECT_FALSE(is_requested(ANDROID_SCALER_ROTATE_AND_CROP_NONE, CameraPosition::kFront));
  EXPECT_TRUE(is_requested(ANDROID_SCALER_ROTATE_AND_CROP_90, CameraPosition::kFront));
  EXPECT_TRUE(is_requested(ANDROID_SCALER_ROTATE_AND_CROP_270, CameraPosition::kFront));
  EXPECT_FALSE(is_requested(ANDROID_SCALER_ROTATE_AND_CROP_AUTO, CameraPosition::kFront));
  EXPECT_FALSE(is_requested(ANDROID_SCALER_ROTATE_AND_CROP_90, CameraPosition::kRear));
}

}  // namespace
}  // namespace rezaz
