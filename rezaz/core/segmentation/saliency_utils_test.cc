#include "rezaz/core/segmentation/saliency_utils.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <vector>

namespace rezaz {
namespace {

using Bytes = std::vector<uint8_t>;

TEST(SimplifyMapTest, SamplesTheMiddleOfEachElementAndPacksWithoutGaps) {
  Bytes ramp(25);
  for (int i = 0; i < 25; ++i) ramp[i] = static_cast<uint8_t>(i);
  const struct {
    const char* what;
    Bytes source;
    Size source_size;
    Size target_size;
    uint8_t bits;
    Bytes expected;
  } kCases[] = {
      {"the low half first", {0, 0xF7, 0, 0x10}, {4, 1}, {2, 1}, 4, {0x1F}},
      {"a bit from 153 on", {0, 152, 0, 153}, {4, 1}, {2, 1}, 1, {0b10}},
      {"rows without padding", Bytes(9, 255), {3, 3}, {3, 3}, 1, {0xFF, 0x01}},
      {"smaller", ramp, {5, 5}, {2, 2}, 8, {6, 9, 21, 24}},
      {"larger", {1, 2}, {2, 1}, {4, 1}, 8, {1, 2, 2, 2}},
      {"empty", ramp, {5, 5}, {0, 3}, 8, {0, 0}},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.what);
    Bytes target(test.expected.size(), 0xAA);
    EXPECT_EQ(SimplifyMap(test.source, test.source_size, test.target_size, test.bits, target), OkStatus());
    EXPECT_EQ(target, test.expected);
  }
}

TEST(SimplifyMapTest, RefusesWhatDoesNotFit) {
  const Bytes source(4);
  Bytes target(1, 0xAA);
  for (const uint8_t bits : {0, 3, 16}) {
    EXPECT_EQ(SimplifyMap(source, {2, 2}, {1, 1}, bits, target).code(), StatusCode::kInvalidArgument);
  }
  EXPECT_EQ(SimplifyMap(source, {3, 2}, {1, 1}, 8, target).code(), StatusCode::kInvalidArgument);
  EXPECT_EQ(SimplifyMap(source, {2, 2}, {3, 3}, 1, target).code(), StatusCode::kInvalidArgument);
  EXPECT_EQ(target, Bytes{0xAA});
}

}  // namespace
}  // namespace rezaz
