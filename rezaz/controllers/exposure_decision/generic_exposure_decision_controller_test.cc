/*
 * Checks the generic controller's contract through one context: first the three refusals, then a
 * full answer. The inputs are added one at a time, so that each call gets one check further than
 * the last.
 */
#include "rezaz/controllers/exposure_decision/generic_exposure_decision_controller.h"

#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/test_support/status_matchers.h"

namespace rezaz {
namespace {

TEST(GenericExposureDecisionControllerTest, NeedsThreeInputsAndAnswersWithCopiesOfWhatItGot) {
  ASSERT_OK_AND_ASSIGN(const auto context, GenericExposureDecisionController().AcquireContext(CameraId()));
  const ExposureConfig exposure = {.exposure_time_ns = 5};
  const AeStatsConfig stats;
  AeFrameData data;
  // Set to a real object so that the comparison of the metadata below does not merely match null
  // with null.
  data.metadata = std::make_shared<CameraMetadataImplementation>();

  EXPECT_THAT(context->Decide({}), StatusIs(StatusCode::kInvalidArgument, "ae exposure_config is nullptr"));
  // The inputs are given by position, so this relies on exposure_config and ae_data being the
  // first members, in that order.
  EXPECT_THAT(context->Decide({&exposure}), StatusIs(StatusCode::kInvalidArgument, "ae ae_data is nullptr"));
  EXPECT_THAT(context->Decide({&exposure, &data}),
              StatusIs(StatusCode::kInvalidArgument, "ae stats_config is nullptr"));

  const uint8_t moon = 1;
  // `data` serves both as the auto-exposure data and as the final metadata, while saliency, region
  // tracking and the angle limit are left null.
  ASSERT_OK_AND_ASSIGN(const ExposureDecision decision, context->Decide({.exposure_config = &exposure,
                                                                         .ae_data = &data,
                                                                         .stats_config = &stats,
                                                                         .final_metadata = &data,
                                                                         .moon_detection_result = &moon}));
  // A different address with the same value of 5 shows a copy, not an alias of the caller's
  // object.
  EXPECT_NE(decision.exposure_config.get(), &exposure);
  EXPECT_EQ(decision.exposure_config->exposure_time_ns, 5);
  EXPECT_EQ(decision.final_metadata->GetMetadata(), data.metadata);
  EXPECT_EQ(*decision.moon_detection_result, 1);
  // An input left out must come back as null, not as a default value.
  EXPECT_EQ(decision.ois_angle_limit, nullptr);
}

}  // namespace
}  // namespace rezaz
