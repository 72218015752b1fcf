#include "rezaz_iq/z3_shared/ztnr/filter_motion_vectors.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz_iq/z3_shared/ztnr/motion_vector_buffer.h"

namespace rezaz {
namespace {

TEST(FilterMotionVectorsTest, BlendsABlockWithThoseThatMoveAlike) {
  const struct {
    std::string_view what;
    MvFilterOptions options;
    Point block;
    Point moving;  // this block moves 32 to the left, and no other moves
    int32_t expected;
    Size frame = {1920, 1080};
  } cases[] = {
      {"whole weights", {false, 16, {32, 0, 0}}, {5, 5}, {5, 5}, -8},
      {"half the strength", {false, 8, {32, 0, 0}}, {5, 5}, {5, 5}, -20},
      {"a quarter of the weights", {false, 16, {5, 3, 32}}, {5, 5}, {5, 5}, -18},
      {"an edge", {false, 16, {8, 16, 31}}, {5, 5}, {5, 5}, -32},
      {"the wide filter", {false, 16, {32, 0, 0}, 5}, {5, 5}, {7, 3}, -1},
      {"the border reflects", {false, 16, {32, 0, 0}}, {0, 5}, {1, 5}, -8},
      {"so does the far one", {false, 16, {32, 0, 0}}, {29, 16}, {28, 15}, -8},
      {"beyond the margin", {false, 16, {32, 0, 0}, 3, true, 7}, {0, 5}, {1, 5}, 0},
      {"within it", {false, 16, {32, 0, 0}, 3, true, 8}, {0, 5}, {1, 5}, -8},
      {"a wide frame", {false, 16, {32, 0, 0}}, {32, 5}, {31, 5}, -4, {4032, 3024}},
      {"too few rows", {false, 16, {32, 0, 0}, 5}, {1, 1}, {1, 1}, -32, {640, 128}},
  };
  constexpr uint32_t kOtherData = 0xA5;
  for (const auto& c : cases) {
    const MotionVectorLayout layout = {GetMotionVectorGridSize(c.frame)};
    std::vector<uint32_t> input(layout.GetBufferSize() / 4, kOtherData);
    input[layout.IndexOf(c.moving.y, c.moving.x)] = 0xFE000000 | kOtherData;
    std::vector<uint32_t> output(input.size());
    FilterMotionVectors(c.options, c.frame, input.data(), output.data());
    const uint32_t word = output[layout.IndexOf(c.block.y, c.block.x)];
    EXPECT_EQ(MotionVector::FromWord(word).horizontal, c.expected) << c.what;
    EXPECT_EQ(word & 0xFFFFF, kOtherData) << c.what;
  }
  EXPECT_EQ(MotionVectorLayout{GetMotionVectorGridSize({1920, 1080})}.GetBufferSize(), 2176);
  EXPECT_EQ(MotionVector::FromWord(0x003FFE00), (MotionVector{.vertical = -2, .horizontal = 3}));
}

TEST(FilterMotionVectorsTest, NamesTheInvalidOption) {
  const std::pair<MvFilterOptions, std::string> cases[] = {
      {{.lowpass_filter_strength = 17}, "strength: 17"},
      {{.inpainting_margin = -1}, "margin: -1"},
      {{true, 0, {64, 0, -1}}, "threshold 2 is negative: -1"},
      {{true, 0, {0, 64, 0}}, "threshold 1 is: 64"},
      {{.filter_size = 4}, "size: 4"},
  };
  for (const auto& [options, text] : cases) {
    EXPECT_THAT(ValidateMvFilterOptions(options), StatusIs(StatusCode::kInvalidArgument, testing::HasSubstr(text)));
  }
}

}  // namespace
}  // namespace rezaz
