/*
 * Checks the stream lists through the public builders, with sensor sizes and switches chosen so
 * that the expected sizes follow from the fixed tables. A helper reduces a list to the sizes of
 * one format in their original order, so the expectations cover order as well as content. The last
 * test chains three builders, feeding the reprocessing and maximum-resolution lists into the
 * multi-resolution one.
 */
#include "rezaz/metadata/stream_configuration_tables.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <functional>

#include "rezaz/api/test_support/log_capture.h"

namespace rezaz {
namespace {

using enum HalPixelFormat;
using enum rezaz_api::StreamType;
using Configurations = std::vector<StreamConfiguration>;
using ::testing::ElementsAre;
using ::testing::FieldsAre;
using ::testing::IsEmpty;

std::vector<Size> SizesOf(const Configurations& streams, HalPixelFormat format,
                          std::optional<int64_t> duration = std::nullopt) {
  std::vector<Size> sizes;
  for (const StreamConfiguration& stream : streams) {
    // Without a duration each stream is compared with its own, so the format alone decides.
    if (stream.format == format && duration.value_or(stream.min_frame_duration) == stream.min_frame_duration)
      sizes.push_back(stream.size);
  }
  return sizes;
}

TEST(StreamConfigurationTablesTest, OffersTheSizesThatFitLargestFirst) {
  const Configurations streams = BuildAvailableStreamConfigurations(
      {.maximum_size = {4000, 3000}, .add_7680x4320 = true, .add_maximum_size = true});
  const std::vector<Size> sizes = SizesOf(streams, YCBCR_420_888);
  // Of the 31 common sizes, 4032x3024 and 4032x2268 are too wide, which leaves 29. 7680x4320 does
  // not fit either, and the maximum size is in the table already and is not added twice. The count
  // holds while the front end's 550x310 is switched off.
  EXPECT_EQ(sizes.size(), 29);
  EXPECT_EQ(sizes.front(), Size(4000, 3000));
  EXPECT_TRUE(std::ranges::is_sorted(sizes, std::greater(), &Size::area));
  EXPECT_EQ(SizesOf(streams, BLOB), sizes);
  EXPECT_THAT(SizesOf(streams, YCBCR_P010), IsEmpty());

  const auto small_rgb = [](Size maximum) {
    return SizesOf(BuildAvailableStreamConfigurations({.maximum_size = maximum, .add_small_rgb = true}), RGB_888);
  };
  EXPECT_THAT(small_rgb({1099, 1000}), IsEmpty());
  EXPECT_THAT(small_rgb({1100, 620}), ElementsAre(Size(550, 310)));
}

TEST(StreamConfigurationTablesTest, OnlyWideSizesWithinTheLimitStayFast) {
  const Configurations streams = BuildAvailableStreamConfigurations({.maximum_size = {4000, 3000},
                                                                     .raw_sizes = {{2000, 1500}, {1600, 900}},
                                                                     .min_frame_duration = 1,
                                                                     .slow_min_frame_duration = 2,
                                                                     .use_slow_duration = true,
                                                                     .limit_size = Size(1800, 1800)});
  // These are the 16:9 sizes of the table within 1800 pixels each way; 1024x768 fits as well but
  // is slow at 4:3.
  EXPECT_THAT(SizesOf(streams, BLOB, 1),
              ElementsAre(Size(1792, 1008), Size(1280, 720), Size(1024, 576), Size(640, 360)));
  EXPECT_THAT(SizesOf(streams, RAW10, 1), ElementsAre(Size(1600, 900)));
  EXPECT_THAT(SizesOf(streams, RAW10, 2), ElementsAre(Size(4000, 3000), Size(2000, 1500)));
}

TEST(StreamConfigurationTablesTest, Raw16FollowsRaw10UnlessItHasItsOwnSizes) {
  StreamConfigurationOptions options = {.maximum_size = {100, 80}, .raw_sizes = {{50, 40}}, .add_raw12 = true};
  EXPECT_THAT(SizesOf(BuildAvailableStreamConfigurations(options), RAW16), ElementsAre(Size(100, 80), Size(50, 40)));
  options.raw16_sizes = {{10, 8}};
  // The separate list replaces the maximum size too, so 100x80 is gone from RAW16.
  EXPECT_THAT(SizesOf(BuildAvailableStreamConfigurations(options), RAW16), ElementsAre(Size(10, 8)));
  EXPECT_THAT(SizesOf(BuildAvailableStreamConfigurations(options), RAW12), ElementsAre(Size(100, 80)));
}

TEST(StreamConfigurationTablesTest, MultiResolutionTakesTheLargestOfEachList) {
  EXPECT_THAT(BuildMaximumResolutionStreamConfigurations({.enabled1 = true}), IsEmpty());
  const Configurations unbinned = BuildMaximumResolutionStreamConfigurations(
      {.raw10_size = {8000, 6000}, .enabled1 = true, .min_frame_duration = 5, .enabled2 = true});
  const Configurations inputs =
      BuildReprocessingStreamConfigurations({.maximum_size = {400, 300}, .add_raw_input = true});
  // The second request fails because the list passed as available holds nothing but a RAW10 input.
  // Its place between two that succeed shows that the search goes on after a failure.
  const MultiResolutionRequest requests[] = {
      {YCBCR_420_888, kOutput, true}, {RAW10, kOutput, false}, {RAW10, kInput, false}};
  const LogCapture log;
  // The maximum-resolution streams have a duration of 5, but the result carries zero.
  EXPECT_THAT(BuildPhysicalMultiResolutionStreamConfigurations(inputs, unbinned, requests),
              ElementsAre(FieldsAre(YCBCR_420_888, Size(1920, 1080), kOutput, 0, 0),
                          FieldsAre(RAW10, Size(400, 300), kInput, 0, 0)));
  // The enums are logged as numbers: 37 is RAW10 and 1 is kOutput.
  EXPECT_THAT(log.text(), ::testing::HasSubstr("format: 37, type: 1, is_max_resolution0"));
}

}  // namespace
}  // namespace rezaz
