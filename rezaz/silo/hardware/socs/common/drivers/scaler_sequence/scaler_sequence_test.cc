/*
 * Checks the planned crops and sizes against fixed stage limits, without a device, so no buffer is
 * enrolled. Plan wraps a batch of one frame and lets each test vary the sizes, region, policy,
 * mode and bounds. The tests cover the choice of the shared enlargement, the numbering of chains
 * and their split reduction, and crops taken from an enlarged image.
 */
#include "rezaz/silo/hardware/socs/common/drivers/scaler_sequence/scaler_sequence.h"

#include "gmock/gmock.h"
#include "gtest/gtest.h"
#include "rezaz/api/test_support/status_matchers.h"

namespace rezaz {
namespace {

using ::testing::HasSubstr;

// In stage order, each with its range of ratios and its alignment: the shared stage reaches 2.5x,
// the second 0.25x to 24x, and the third only reduces.
const ScalerStageSpecs kSpecs{{{1, 2.5}, {2, 4}}, {{0.25, 24}, {2, 4}}, {{0.0625, 1}, {2, 4}}};

std::shared_ptr<Image> ImageOf(Size size) {
  return *Image::Make(*ImageFormat::Make(size, HalPixelFormat::YCBCR_420_888), {}, {std::make_shared<VirtualBuffer>()});
}

// An empty size stands for an absent output.
StatusOr<ScalerSequence> Plan(Size input, Rect roi, const std::vector<Size>& outputs,
                              ScalerCropPolicy policy = ScalerCropPolicy::kRoi,
                              CropAndUpScalerMode mode = CropAndUpScalerMode::kFractional,
                              std::optional<Rect> bounds = {}) {
  ScalerBatch batch{{ImageOf(input)}, {{}}, roi, bounds};
  for (const Size size : outputs) batch.outputs[0].push_back(size == Size() ? nullptr : ImageOf(size));
  return ScalerSequence::Configure(kSpecs, {.crop_policy = policy, .up_scaler_mode = mode}, batch, nullptr);
}

TEST(ScalerSequenceTest, TheSharedStageEnlargesOnlyWhereItHelps) {
  constexpr int kSide = 400;
  // Each case asks for one output at the least and one at the most ratio of a square input.
  // enlarged_to is the expected width after the shared stage, empty for a bypass: 3x and 4x give
  // 400 * 2.5 = 1000, and 0.5x with 30x gives 400 * 30 / 24 = 500.
  const struct {
    float least, most;
    std::optional<int> enlarged_to;
    std::string_view error;
  } kCases[] = {
      {0.25, 1, {}},
      {2, 3, 800},
      {3, 4, 1000},
      {0.5, 20, {}},
      {0.5, 30, 500},
      {0.01, 1, {}, "Unable to down scale to 0.010000x even"},
      {2, 65, {}, "Unable to up scale to 65.000000x even"},
      {0.02, 48, {}, "Unable to up scale to 48.000000x and down scale to 0.020000x at the same time."},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(testing::Message() << c.least << " to " << c.most);
    const auto square = [](float ratio) { return Size(std::lround(kSide * ratio), std::lround(kSide * ratio)); };
    const auto plan = Plan({kSide, kSide}, {0, 0, kSide, kSide}, {square(c.least), square(c.most)});
    if (!c.error.empty()) {
      EXPECT_THAT(plan.status(), StatusIs(StatusCode::kOutOfRange, HasSubstr(c.error)));
      continue;
    }
    ASSERT_OK(plan.status());
    EXPECT_EQ(plan->crop_and_up_scaler().bypass, !c.enlarged_to);
    // A bypassed stage keeps its default size, hence the 0.
    EXPECT_EQ(plan->crop_and_up_scaler().output_size.width, c.enlarged_to.value_or(0));
  }
  // The 30x output needs 1.25x from the shared stage, which whole steps round down to 1x, so the
  // width stays 400.
  EXPECT_EQ(Plan({400, 400}, {0, 0, 400, 400}, {{200, 200}, {12000, 12000}}, ScalerCropPolicy::kRoi,
                 CropAndUpScalerMode::kInteger)
                ->crop_and_up_scaler()
                .output_size.width,
            400);
}

TEST(ScalerSequenceTest, ChainsAreNumberedOverThePresentOutputsAndShareTheReduction) {
  const auto plan = Plan({4012, 3000}, {2, 0, 4012, 3000}, {{}, {640, 480}, {}, {1920, 1440}});
  ASSERT_OK(plan.status());
  ASSERT_EQ(plan->chains().size(), 2);
  // The crop is 4010x3000. A quarter of it is 1002x750, aligned down to 1000x748, still above
  // 640x480, so the third stage has work left.
  EXPECT_EQ(plan->chains()[0].crop_and_scaler.output_size, Size(1000, 748));
  EXPECT_FALSE(plan->chains()[0].down_scaler.bypass);
  // 1920x1440 is more than a quarter of the crop, so the second stage reaches it alone.
  EXPECT_EQ(plan->chains()[1].crop_and_scaler.output_size, Size(1920, 1440));
  EXPECT_TRUE(plan->chains()[1].down_scaler.bypass);
  EXPECT_THAT(plan->DebugStr(),
              HasSubstr(" -> chain[0]\n  -> crop at (2,0) to 4010x3000\n"
                        "  -> crop_and_scaler scale to 1000x748\n  -> downscaler scale to 640x480\n"));

  CamDataDump dump;
  PublishScalerSetting(*plan, ScalerSettingMetadata::kFinalName, dump);
  EXPECT_THAT(dynamic_cast<const ScalerSettingMetadata&>(*dump.tuning_records.at(0).data).output_sizes,
              testing::ElementsAre(Size(640, 480), Size(1920, 1440)));
}

TEST(ScalerSequenceTest, BoundsOfTheInputDoNotCutTheEnlargedImage) {
  const auto plan = Plan({640, 480}, {160, 120, 480, 360}, {{640, 480}}, ScalerCropPolicy::kFitRoi,
                         CropAndUpScalerMode::kFractional, Rect(160, 120, 480, 360));
  ASSERT_OK(plan.status());
  EXPECT_EQ(plan->crop_and_up_scaler().crop, Rect(160, 120, 480, 360));
  // The bounds are in input pixels. Applied to the doubled image they would cut this crop down to
  // a part of it; instead the chain gets all 640x480.
  EXPECT_EQ(plan->chains()[0].crop_and_scaler.crop, Rect(0, 0, 640, 480));
}

// The alignment is coarse for a small region, and a slow zoom would move in leaps.
TEST(ScalerSequenceTest, ASmallRegionIsCutOutOfItsEnlargedImage) {
  // Even the widest region, 298 pixels, needs more than 2x to fill 640, so the shared stage is in
  // use for every size and the division by its output is valid.
  for (int half = 66; half < 150; ++half) {
    const Rect roi(320 - half, 240 - half * 3 / 4, 320 + half, 240 + half * 3 / 4);
    const auto plan = Plan({640, 480}, roi, {{640, 480}}, ScalerCropPolicy::kFitRoi);
    ASSERT_OK(plan.status());
    const Rect taken = plan->crop_and_up_scaler().crop, crop = plan->chains()[0].crop_and_scaler.crop;
    // Input pixels per enlarged pixel, to compare the chain's crop with the region in the same
    // units.
    const float scale = 1.f * taken.width() / plan->crop_and_up_scaler().output_size.width;
    EXPECT_NEAR(crop.width() * scale, 2 * half, 1.5);
    // The centre has to stay put as well, or the picture would shake sideways during a zoom.
    EXPECT_NEAR(taken.left() + (crop.left() + crop.right()) / 2 * scale, 320, 0.5);
  }
}

}  // namespace
}  // namespace rezaz
