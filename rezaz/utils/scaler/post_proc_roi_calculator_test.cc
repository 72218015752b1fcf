/*
 * Checks the regions of PostProcRoiCalculator::Calculate against worked pixel values. A table
 * covers the placing of the request and the readable region, and a second test the optional
 * results, which stay absent unless asked for.
 */
#include "rezaz/utils/scaler/post_proc_roi_calculator.h"

#include <gtest/gtest.h>

#include "rezaz/core/data_types/scaler_request.h"

namespace rezaz {
namespace {

TEST(PostProcRoiCalculatorTest, PlacesTheRequestInTheStagesImage) {
  const NormalizedCrop half(0.25f, 0.25f, 0.5f, 0.5f);
  const Rect whole(0, 0, 4000, 3000);
  // "Rounding past the edge" starts at 1000.6 and is 2999.6 wide; rounded apart, these would end
  // at 4001 in an image 4000 wide.
  const struct {
    const char* name;
    NormalizedCrop crop;
    std::optional<NormalizedCrop> input_crop;
    std::optional<NormalizedCrop> post_warp_crop;
    uint32_t rotation;
    Rect requested;
    Rect max;
  } kCases[] = {
      {"zoom", half, {}, {}, 180, {1000, 750, 3000, 2250}, whole},
      {"already cropped", half, half, {}, 0, whole, whole},
      {"beyond the input", {}, half, {}, 0, whole, whole},
      {"warp", half, {}, half, 0, {1500, 1125, 2500, 1875}, {1000, 750, 3000, 2250}},
      {"quarter turn", {}, {}, {}, 270, {875, 0, 3125, 3000}, {875, 0, 3125, 3000}},
      {"rounding past the edge", {0.25015f, 0, 0.7499f, 1}, {}, {}, 0, {1001, 0, 4000, 3000}, whole},
  };
  for (const auto& c : kCases) {
    const ScalerRequest request = {.crop = c.crop, .rotation = c.rotation};
    // crop_for_rotation is set for all cases, so the rotation alone decides: the one with 180 must
    // stay unnarrowed.
    const auto roi =
        PostProcRoiCalculator::Calculate({{{4000, 3000}, c.input_crop}, request, c.post_warp_crop, {}, true});
    EXPECT_EQ(roi.requested_roi, c.requested) << c.name;
    EXPECT_EQ(roi.max_roi, c.max) << c.name;
    EXPECT_FALSE(roi.result_roi || roi.pixel_aligned_result_roi) << c.name;
  }
}

TEST(PostProcRoiCalculatorTest, AlignsAndReportsWhenAsked) {
  // In the 10x10 image this is columns 3 to 8 and rows 5 to 9, odd starts that alignment has to
  // move.
  const ScalerRequest request = {.crop = {0.3f, 0.5f, 0.5f, 0.4f}};
  PostProcRoiCalculator::Input input = {.input_image_info = {.size = {10, 10}, .align_to_even = true},
                                        .scaler_request = request,
                                        .result_roi_source = {{0, Rect(1, 2, 3, 4), {100, 200}}}};
  EXPECT_EQ(PostProcRoiCalculator::Calculate(input).pixel_aligned_result_roi, Rect(2, 4, 8, 8));
  EXPECT_EQ(PostProcRoiCalculator::Calculate(input).result_roi, Rect(1, 2, 3, 4));
  input.result_roi_source->stabilization_mode = 1;
  // 0.3 * 100 = 30 and 0.5 * 200 = 100 give the start, 0.8 * 100 = 80 and 0.9 * 200 = 180 the end.
  EXPECT_EQ(PostProcRoiCalculator::Calculate(input).result_roi, Rect(30, 100, 80, 180));
}

}  // namespace
}  // namespace rezaz
