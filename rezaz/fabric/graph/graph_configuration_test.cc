#include "rezaz/fabric/graph/graph_configuration.h"

#include <gtest/gtest.h>

#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/core/data_types/hwl_types.h"

namespace rezaz {
namespace {

using rezaz_api::StreamConfigurationMode;
using rezaz_api::StreamType;
using rezaz_api::StreamUseCase;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::UnorderedElementsAre;

const CameraId kWide(nullptr, 2, 2);
const CameraId kTele(nullptr, 3, 3);

HwlStreamInfo Stream(int32_t id, HalPixelFormat format = HalPixelFormat::YCBCR_420_888,
                     StreamUseCase use_case = StreamUseCase::kPreview, StreamType type = StreamType::kOutput) {
  return {.stream_id = id,
          .stream_type = type,
          .use_case = use_case,
          .usage = uint64_t{1} << id,
          .format = format,
          .dynamic_range_profile = rezaz_api::DynamicRangeProfile::kHlg10};
}

TEST(GraphConfigurationTest, KeepsWhatItHadWhenSomethingComesTwice) {
  GraphConfiguration configuration;
  EXPECT_THAT(configuration.AddStreams(kWide, {Stream(1), Stream(2), Stream(2, HalPixelFormat::BLOB), Stream(3)}),
              StatusIs(StatusCode::kInvalidArgument, HasSubstr("stream ID (2)")));
  EXPECT_EQ(configuration.CountStreamsWithFormat(HalPixelFormat::YCBCR_420_888), 2);
  EXPECT_FALSE(configuration.HasStream(3));
  EXPECT_THAT(configuration.UpdateIsTunable(3, true), StatusIs(StatusCode::kNotFound));

  ASSERT_OK(configuration.SetStreamConfigurationMode(kWide, StreamConfigurationMode::kConstrainedHighSpeed));
  EXPECT_THAT(configuration.SetStreamConfigurationMode(kWide, StreamConfigurationMode::kNormal),
              StatusIs(StatusCode::kInvalidArgument));
  EXPECT_THAT(configuration.GetStreamConfigurationMode(kWide),
              IsOkAndHolds(StreamConfigurationMode::kConstrainedHighSpeed));
}

TEST(GraphConfigurationTest, QueriesTellOutputsAndTunableStreamsFromTheOthers) {
  GraphConfiguration configuration;
  ASSERT_OK(configuration.AddStreams(
      kWide, {Stream(0), Stream(1, HalPixelFormat::RAW10), Stream(2, HalPixelFormat::Y8, StreamUseCase::kVendor1),
              Stream(3, HalPixelFormat::YV12, StreamUseCase::kDefault, StreamType::kInput),
              Stream(4, HalPixelFormat::BLOB, StreamUseCase::kStillCapture)}));
  const GraphConfiguration::StreamIds ids = {0, 1, 2, 3, 9};

  EXPECT_THAT(configuration.GetFormats(ids),
              UnorderedElementsAre(HalPixelFormat::YCBCR_420_888, HalPixelFormat::RAW10, HalPixelFormat::Y8));
  EXPECT_THAT(configuration.GetTunableUseCases(ids), ElementsAre(StreamUseCase::kPreview));
  EXPECT_EQ(configuration.CountStreamsOfTypeZero(), 1);
  EXPECT_EQ(configuration.GetDynamicRangeProfile(0), rezaz_api::DynamicRangeProfile::kHlg10);
  EXPECT_EQ(configuration.GetDynamicRangeProfile(3), rezaz_api::DynamicRangeProfile::kStandard);
  ASSERT_OK(configuration.UpdateIsTunable(2, true));
  EXPECT_EQ(configuration.GetCombinedTunableUsage(ids), 0b101u);
}

TEST(GraphConfigurationTest, ACameraConfigurationHasThatCamerasStreamsAndMode) {
  GraphConfiguration configuration;
  ASSERT_OK(configuration.AddStreams(kWide, {Stream(0)}));
  ASSERT_OK(configuration.AddStreams(kTele, {Stream(1)}));
  ASSERT_OK(configuration.SetStreamConfigurationMode(kTele, StreamConfigurationMode::kConstrainedHighSpeed));
  configuration.physical_streams_grouped = configuration.configured_for_logical_camera = true;

  const auto tele = configuration.MakeCameraConfiguration(kTele);
  EXPECT_THAT(tele->GetStreamCameraId(0), StatusIs(StatusCode::kNotFound));
  EXPECT_THAT(tele->GetStreamCameraId(1), IsOkAndHolds(kTele));
  EXPECT_THAT(tele->GetStreamConfigurationMode(kTele), IsOkAndHolds(StreamConfigurationMode::kConstrainedHighSpeed));
  EXPECT_TRUE(tele->physical_streams_grouped);
  EXPECT_FALSE(tele->configured_for_logical_camera);
}

}  // namespace
}  // namespace rezaz
