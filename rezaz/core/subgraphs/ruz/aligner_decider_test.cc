#include "rezaz/core/subgraphs/ruz/aligner_decider.h"

#include "platform/android/properties.h"
#include "rezaz/core/subgraphs/camera_traits.h"
#include "rezaz/core/subgraphs/stream_session_test_util.h"

namespace rezaz {
namespace {

using enum AlignerKind;

TEST(AlignerDeciderTest, FollowsCameraStreamsAndRate) {
  const struct {
    AlignerKind expected;
    LensType lens;
    std::optional<Size> video;
    Size preview = k1080p;
    bool has_ml_aligner = false;
    float fps = 30;
    const char* property = nullptr;  // is set to true
    CameraPosition position = CameraPosition::kRear;
    int32_t revision = 8;
  } kCases[] = {
      {kMlAligner, LensType::kWide, k1080p, k1080p, true},
      {kIlk, LensType::kWide, k1080p, k1080p, true, 30, "vendor.camera.debug.produce_fake_ml_results"},
      {kHwTnrAlign, LensType::kWide, k1080p, k1080p, true, 60},
      {kMlAligner, LensType::kWide, std::nullopt, k1080p, true, 60, "vendor.camera.debug.force_enable_ml_aligner"},
      {kIlk, LensType::kWide, k720p},
      {kHwTnrAlign, LensType::kWide, Size{1280, 704}},
      {kHwTnrAlign, LensType::kWide, k720p, k1080p, false, 30, nullptr, CameraPosition::kRear, 7},
      {kHwTnrAlign, LensType::kWide, std::nullopt},
      {kIlk, LensType::kWide, std::nullopt, {640, 480}, false, 60, "vendor.camera.debug.enable_ilk"},
      {kIlk, LensType::kTele, std::nullopt},
      {kHwTnrAlign, LensType::kTele, std::nullopt, {640, 480}},
      {kHwTnrAlign, LensType::kNormal, k1080p},
      {kIlk, LensType::kNormal, k1080p, k1080p, false, 30, nullptr, CameraPosition::kFront},
      {kHwTnrAlign, LensType::kTele, k1080p, k1080p, false, 30, "vendor.camera.debug.force_ilk_off"},
  };
  for (const auto& row : kCases) {
    SCOPED_TRACE(&row - kCases);
    std::optional<platform::ScopedProperty> property;
    if (row.property != nullptr) property.emplace(row.property, "true");
    const CameraCharacteristics characteristics = {.module_spec = {.position = row.position, .lens_type = row.lens}};
    ParsedStreamInfo streams;
    streams.yuv.preview_stream_output_specs.push_back({.size = row.preview});
    if (row.video) streams.yuv.video_stream_output_spec = {.size = *row.video};
    EXPECT_EQ(DecideAligner({.tnr_enabled = true,
                             .ilk_available = true,
                             .ml_aligner_supported = row.has_ml_aligner,
                             .camera = CameraId(&characteristics, 0, 0),
                             .max_fps = row.fps,
                             .chip_revision = row.revision},
                            streams),
              row.expected);
  }
}

}  // namespace
}  // namespace rezaz
