/*
 * Checks that an EIS result gives out its crop region and its kernels only once the fence for each
 * has been signalled, and that its metadata grows when the switch for it is on. The tests fill the
 * result by hand and signal the fences themselves, so the order of the calls is the thing under
 * test.
 */
#include "rezaz/core/data_types/eis_result.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/test_support/status_matchers.h"

namespace rezaz {
namespace {

namespace tags = rezaz_vendor_tags;
using testing::ElementsAre;
using testing::UnorderedElementsAre;

TEST(EisResultTest, EachPartWaitsForItsOwnFence) {
  EisResult result;
  result.SetKernels({1, 2}, {3, 4});
  EXPECT_THAT(result.GetCropRoi(), StatusIs(StatusCode::kUnavailable));
  result.result_fence.Signal(OkStatus());
  EXPECT_OK(result.GetCropRoi());
  // The result fence alone does not release the kernels, which were set before either signal.
  EXPECT_THAT(result.GetBlurKernel(), StatusIs(StatusCode::kUnavailable));
  result.kernel_fence.Signal(OkStatus());
  EXPECT_THAT(result.GetBlurKernel(), IsOkAndHolds(ElementsAre(3, 4)));
}

TEST(EisResultTest, PublishesOnlyWhatIsSwitchedOn) {
  EisResult result;
  result.lens_position = 7;
  result.af_values = {1};
  result.SetCropRoi({.tracked_point = {1, 2, 3, 4}});
  EXPECT_THAT(GetTagsFromMetadata(*result.GetMetadata()), ElementsAre(tags::kStabilizationResult));

  result.result_metadata_enabled = true;
  const auto metadata = result.GetMetadata();
  // The values in af_values add no tag, even with the switch on.
  EXPECT_THAT(GetTagsFromMetadata(*metadata), UnorderedElementsAre(tags::kStabilizationResult, tags::kMeanLensPosition,
                                                                   tags::kStabilizationCropRegion));
  EXPECT_THAT(metadata->GetEntryData<float>(tags::kStabilizationCropRegion), ElementsAre(1, 2, 3, 4));
}

}  // namespace
}  // namespace rezaz
