/*
 * Asks CropCalculator::Calculate for crops and checks the pixel rectangle or the status code that
 * comes back. One test sweeps a grid of sizes, alignments, zooms and places and holds each crop to
 * general rules; the others compare worked cases. A calculator keeps its first answer for a frame,
 * so a check that must not meet an earlier answer takes a new calculator, another frame number or
 * a Reset. A stub coordinator with fixed replies stands in where the coordinator's limits and
 * failures matter.
 */
#include "rezaz/utils/scaler/crop_calculator.h"

#include <cmath>

#include "rezaz/api/test_support/status_matchers.h"

namespace rezaz {
namespace {

using ::testing::HasSubstr;

constexpr Size kInput = {4000, 3000};
constexpr Size kOutput = {1000, 752};
// Scale ratios from 0.25 to 1, crop starts in steps of 2 and sizes in steps of 4. An output 1000
// wide thus allows crops 1000 to 4000 wide.
constexpr ScalerSpec kSpec = {{0.25f, 1}, {2, 4}};
const NormalizedCrop kWhole;
const NormalizedCrop kMiddleHalf(0.25f, 0.25f, 0.5f, 0.5f);

CropCalculator MakeCalculator(std::shared_ptr<CropCoordinator> coordinator = nullptr, std::optional<int> margin = {}) {
  return CropCalculator(CameraId(), kSpec, std::move(coordinator), margin, std::nullopt, /*cache_size=*/3);
}

// Returns void because the ASSERT macros leave the function with a plain return. The calculator is
// new on each call, so frame 0 is computed every time.
void ExpectValidCrop(Size input, Size output, const ScalerSpec& spec, const NormalizedCrop& target) {
  SCOPED_TRACE(testing::Message() << input << " to " << output << ", " << spec.alignment << ", " << target);
  CropCalculator calculator(CameraId(), spec, nullptr, std::nullopt, std::nullopt, 1);
  ASSERT_OK_AND_ASSIGN(const Rect crop, calculator.Calculate(0, input, kWhole, output, target));
  SCOPED_TRACE(crop);
  const auto [start, size] = spec.alignment;
  ASSERT_TRUE(crop.left() >= 0 && crop.top() >= 0 && crop.right() <= input.width && crop.bottom() <= input.height);
  ASSERT_TRUE(crop.left() % start == 0 && crop.top() % start == 0);
  ASSERT_TRUE(crop.width() % size == 0 && crop.height() % size == 0);
  // The crop must be large enough to fill the output at the highest scale, and small enough for
  // the lowest: at 0.25 to 2, an output 640 wide takes crops from 320 to 2560.
  ASSERT_GE(crop.width() * spec.supported_scale_ratio.max, output.width);
  ASSERT_LE(crop.width() * spec.supported_scale_ratio.min, output.width);
  // Aligned sides can rarely meet the ratio exactly, hence a tolerance.
  ASSERT_NEAR(1.0 * crop.width() / crop.height(), 1.0 * output.width / output.height, 0.04);

  // Left plus right is twice the centre, so a difference of at most one crop width means that the
  // wanted centre lies within the crop. The crop itself may be larger or smaller than what is
  // wanted.
  const RectF wanted = target.ToRectF(input);
  ASSERT_TRUE(std::abs(wanted.left() + wanted.right() - crop.left() - crop.right()) <= crop.width() &&
              std::abs(wanted.top() + wanted.bottom() - crop.top() - crop.bottom()) <= crop.height())
      << "misses the centre of " << wanted;
}

TEST(CropCalculatorTest, EveryCropIsInsideAlignedAndOfTheOutputsShape) {
  for (const Size input : {Size{4000, 3000}, {4080, 3072}, {3840, 2160}, {2016, 1512}}) {
    for (const Size output : {Size{1920, 1080}, {1440, 1080}, {1080, 1080}, {720, 960}, {1408, 1152}, {640, 480}}) {
      for (const PixelAlignment alignment : {PixelAlignment{1, 1}, {2, 4}, {4, 2}, {8, 8}}) {
        // Eleven steps, from 1 to about 23. At the far end the target is much smaller than the
        // scaler can enlarge, so the scale limit decides the size.
        for (float zoom = 1; zoom < 30; zoom *= 1.37f) {
          for (const float place : {0.0f, 0.31f, 0.5f, 1.0f}) {
            const float share = 1 / zoom;
            // The target stays inside the frame and moves from the lower left corner at place 0 to
            // the upper right one at 1.
            const NormalizedCrop target((1 - share) * place, (1 - share) * (1 - place), share, share);
            // An ASSERT in the helper leaves only the helper; this macro also ends the sweep at
            // the first failure.
            ASSERT_NO_FATAL_FAILURE(ExpectValidCrop(input, output, {{0.25f, 2}, alignment}, target));
          }
        }
      }
    }
  }
}

TEST(CropCalculatorTest, MeasuresInTheInputsOwnCropAndAddsTheMargin) {
  EXPECT_THAT(MakeCalculator().Calculate(0, kInput, kWhole, {1600, 1200}, kMiddleHalf),
              IsOkAndHolds(Rect(1000, 750, 3000, 2250)));
  // The input shows just the middle half, so the whole array reaches beyond it on every side and
  // the answer stops at the input's edges.
  EXPECT_THAT(MakeCalculator().Calculate(0, kInput, kMiddleHalf, {2000, 1500}, kWhole),
              IsOkAndHolds(Rect(0, 0, 4000, 3000)));
  // With 150 on each side, 2000x1500 becomes 2300x1800. That is narrower than 4:3, so the width
  // grows to 1800 * 4 / 3 = 2400.
  EXPECT_THAT(MakeCalculator(nullptr, 150).Calculate(0, kInput, kWhole, {2000, 1500}, kMiddleHalf),
              IsOkAndHolds(Rect(800, 600, 3200, 2400)));
}

TEST(CropCalculatorTest, AnOutputHoldsWhatThePicturesThatAreCutFromItShow) {
  constexpr Size kFourByThree = {800, 600}, kWide = {1600, 900}, kPanorama = {1000, 500};
  const NormalizedCrop wide_half(0.25f, 0.3125f, 0.5f, 0.375f);
  // In the fourth case the 4:3 picture shows all of the 2000x1500 target, so a 16:9 output needs
  // 1500 * 16 / 9 = 2667 columns, aligned to 2668. In the last, the 16:9 picture shows 2000x1125
  // and the panorama less, so 1125 rows suffice, aligned to 1124.
  const struct {
    Size output;
    std::vector<Size> pictures;
    NormalizedCrop target;
    Rect crop;
  } cases[] = {
      {{800, 600}, {kFourByThree, kWide}, wide_half, {1000, 750, 3000, 2250}},
      {{1600, 1200}, {kFourByThree, kWide}, wide_half, {1000, 750, 3000, 2250}},  // which is lower than the output
      {{800, 600}, {kFourByThree, kWide}, kMiddleHalf, {1000, 750, 3000, 2250}},
      {{1600, 900}, {kFourByThree, kWide}, kMiddleHalf, {666, 750, 3334, 2250}},
      {{1600, 900}, {kFourByThree, kWide}, kWhole, {0, 374, 4000, 2626}},       // as much as there is
      {{1600, 900}, {kWide, kPanorama}, kMiddleHalf, {1000, 938, 3000, 2062}},  // no more than either shows
  };
  for (const auto& [output, pictures, target, crop] : cases) {
    CropCalculator calculator(CameraId(), kSpec, nullptr, std::nullopt, std::nullopt, /*cache_size=*/3, pictures);
    EXPECT_THAT(calculator.Calculate(0, kInput, kWhole, output, target), IsOkAndHolds(crop)) << output << target;
  }
}

TEST(CropCalculatorTest, AFramesFirstAnswerStandsWhileItIsRemembered) {
  CropCalculator calculator = MakeCalculator();
  const auto crop_of = [&](int frame, const NormalizedCrop& target) {
    // Dereferences the result unchecked, so it suits only requests that succeed.
    return *calculator.Calculate(frame, kInput, kWhole, kOutput, target);
  };
  const Rect zoomed = crop_of(1, kMiddleHalf);
  const Rect whole = crop_of(2, kWhole);
  // If both crops were equal, the checks below could not tell a remembered answer from a new one.
  ASSERT_NE(zoomed, whole);
  crop_of(3, kWhole);
  EXPECT_EQ(crop_of(1, kWhole), zoomed);
  // The fourth frame exceeds the cache size of 3 and pushes out frame 1, which is then computed
  // anew.
  crop_of(4, kWhole);
  EXPECT_EQ(crop_of(1, kWhole), whole);
  EXPECT_EQ(crop_of(2, kMiddleHalf), whole);  // the late frame has pushed nothing out
  calculator.Reset();
  EXPECT_EQ(crop_of(2, kMiddleHalf), zoomed);
}

TEST(CropCalculatorTest, RefusesEmptyCropsAndUnalignedSizes) {
  // A margin of 8 would make an empty crop 16 pixels wide, so emptiness has to be judged before
  // the margin is added.
  CropCalculator calculator = MakeCalculator(nullptr, 8);
  for (const NormalizedCrop& empty : {NormalizedCrop(0, 0, 0, 1), {0, 0, 1, 0}, {1, 1, -1, -1}, {NAN, 0, 1, 1}}) {
    EXPECT_THAT(calculator.Calculate(0, kInput, kWhole, kOutput, empty), StatusIs(StatusCode::kInvalidArgument));
    EXPECT_THAT(calculator.Calculate(0, kInput, empty, kOutput, kWhole), StatusIs(StatusCode::kInvalidArgument));
  }
  EXPECT_THAT(calculator.Calculate(0, kInput, kWhole, {0, 0}, kWhole), StatusIs(StatusCode::kInvalidArgument));
  EXPECT_THAT(calculator.Calculate(0, kInput, kWhole, {1002, 752}, kWhole),
              StatusIs(StatusCode::kInvalidArgument, HasSubstr("is not aligned with 4")));
  // A target wholly outside the frame is not empty and still gets a crop. Frame 0 also shows no
  // trace of the refusals before.
  EXPECT_OK(calculator.Calculate(0, kInput, kWhole, kOutput, {7, 7, 1, 1}));
}

// Follows crops from 1600 by 1200 on that are aligned to 16.
class CoarseCoordinator : public CropCoordinator {
 public:
  StatusOr<Size> GetMaxSupportedCropSize(Size) override { return Size{1600, 1200}; }
  // Fails on purpose: a request succeeds only if it gets by without Process.
  StatusOr<Rect> Process(const Rect&, Size, const PixelAlignment&) override { return InternalError("stuck"); }
  StatusOr<PixelAlignment> GetAlignment(const Rect&, Size) override { return alignment; }

  StatusOr<PixelAlignment> alignment = PixelAlignment{16, 16};
};

TEST(CropCalculatorTest, KeepsTheCoordinatorsLimitsAndPassesOnItsFailure) {
  const auto coordinator = std::make_shared<CoarseCoordinator>();
  CropCalculator calculator = MakeCalculator(coordinator);
  // Its limits must not outlive this refusal.
  const auto ask_for_too_small_an_output = [&] { return calculator.Calculate(9, kInput, kWhole, {320, 240}, kWhole); };
  // A tenth of the input is 400 wide, far below the coordinator's 1600, so its minimum sets the
  // size. The refused 320x240 output allows at most 1280x960 at a scale of 0.25, which is below
  // that minimum.
  for (const int frame : {0, 1}) {
    ASSERT_OK_AND_ASSIGN(const Rect crop, calculator.Calculate(frame, kInput, kWhole, kOutput,
                                                               {0.41f, 0.43f + frame * 0.1f, 0.1f, 0.1f}));
    // The OR of the four numbers is a multiple of 16 only if each of them is.
    EXPECT_EQ((crop.left() | crop.top() | crop.width() | crop.height()) % 16, 0) << crop;
    EXPECT_NEAR(crop.width(), 1616, 16);
    EXPECT_THAT(ask_for_too_small_an_output(), StatusIs(StatusCode::kInvalidArgument, HasSubstr("Min crop size(")));
  }
  // Without an alignment the crop has to go through Process, so the caller sees its internal error
  // and not this one.
  coordinator->alignment = UnavailableError("");
  EXPECT_THAT(calculator.Calculate(2, kInput, kWhole, kOutput, kWhole),
              StatusIs(StatusCode::kInternal, HasSubstr("stuck; Coordinator Process failed")));
}

TEST(CropCalculatorTest, APictureOfTheInputsSizeShowsAllOfIt) {
  // 2268 is 141.75 * 16, yet the whole input is expected back uncut.
  constexpr Size kFullSize = {4032, 2268};  // which is not aligned to the coordinator's 16
  EXPECT_THAT(MakeCalculator(std::make_shared<CoarseCoordinator>()).Calculate(0, kFullSize, kWhole, kFullSize, kWhole),
              IsOkAndHolds(Rect(0, 0, kFullSize.width, kFullSize.height)));
}

}  // namespace
}  // namespace rezaz
