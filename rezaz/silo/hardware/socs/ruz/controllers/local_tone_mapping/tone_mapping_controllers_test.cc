// The controllers over the simulated capture-pipeline library.
#include <bit>

#include "gmock/gmock.h"
#include "gtest/gtest.h"
#include "platform/algorithms/z3a/algo_records.h"
#include "platform/android/utils.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/memory/heap_allocator.h"
#include "rezaz/silo/hardware/socs/ruz/controllers/local_tone_mapping/identity_tone_mapping_controllers.h"
#include "rezaz/silo/hardware/socs/ruz/controllers/local_tone_mapping/ruz_adaptive_lens_shading_controller.h"
#include "rezaz/silo/hardware/socs/ruz/controllers/local_tone_mapping/ruz_local_tone_mapping_context.h"
#include "rezaz/silo/hardware/socs/ruz/controllers/local_tone_mapping/tone_mapping_images.h"
#include "rezaz_iq/controller/test_support/test_frame.h"
#include "rezaz_iq/controller/test_support/tuning_files.h"
#include "rezaz_iq/ruz/controllers/test_support/tinted_stats.h"

namespace rezaz {
namespace {

using ::testing::HasSubstr;
using Data = std::shared_ptr<LocalToneMappingDataV1>;

// Reads one value of a grid cell. The strides are added to a pointer to half, so they count
// elements and not bytes. The default row 6 is the one in which the shading test sets its gain.
float SlopeOf(const Data& data, int column, int row = 6, int bin = 3) {
  const auto& strides = data->grid().GetDesc().strides;
  return static_cast<const android::half*>(
      data->grid().GetData())[column * strides[0] + row * strides[1] + bin * strides[2]];
}

class ToneMappingTest : public testing::Test {
 protected:
  std::shared_ptr<Image> NewImage(Size size, HalPixelFormat format) {
    auto image = *AllocateImage(*allocator_, {.crop_region = NormalizedCrop()},
                                AllocationSpec(*ImageFormat::Make(size, format), kAllocHeap), {"test"});
    // Signalled as done right away, since no producer will do it. A test that wants a failed image
    // has to set a new fence first.
    image->Signal(OkStatus());
    return image;
  }

  // Black on the left, half of full scale on the right.
  std::shared_ptr<Image> NewThumbnail() {
    auto image = NewImage(kToneMappingImageSize, HalPixelFormat::RGB_PLANAR_16);
    const auto mapped = *Image::MappedImage::Make(*image, BufferAccessMode::kWrite);
    auto* const samples = reinterpret_cast<uint16_t*>(mapped->GetPointer(0));
    // The index runs through three planes of 192 rows with 256 samples each, without padding, so i
    // % 256 is the column: 127 is still black, 128 is the first bright one, and 256 begins the
    // next row in black.
    for (int i = 0; i < 3 * 256 * 192; ++i) samples[i] = i % 256 < 128 ? 0 : 16384;
    return image;
  }

  const std::shared_ptr<Allocator> allocator_ = std::make_shared<HeapAllocator>("test");
};

// The members depend on their order: the controller is made from the files, and the context from
// the controller. One context serves a whole test, so its last result carries over from frame to
// frame.
class LocalToneMappingTest : public ToneMappingTest {
 protected:
  LocalToneMappingControllerInput NewInput() {
    return {.frame_number = frame_++,
            .scaled_image = NewThumbnail(),
            .tuning_point = TestFrame().MakePoint(*tuning_),
            .exposure_time = Milliseconds(10)};
  }
  // The status is dereferenced unchecked, so even a frame that lacks something has to come back as
  // a value and not as an error.
  Data Process(const LocalToneMappingControllerInput& input) { return *context_->Process(*allocator_, input, nullptr); }

  const TuningFiles files_;
  const std::shared_ptr<TuningController> tuning_ = files_.MakeController();
  const std::shared_ptr<RuzLocalToneMappingContext> context_ =
      *RuzLocalToneMappingContext::Make(tuning_, nullptr, nullptr);
  int64_t frame_ = 0;
};

TEST_F(LocalToneMappingTest, LiftsDarkCells) {
  const LogCapture warnings(android::base::WARNING);
  LocalToneMappingControllerInput input = NewInput();
  const Data first = Process(input);
  // Column 2 lies in the black half of the thumbnail and column 12 in the bright one, so only the
  // dark cell is lifted.
  EXPECT_EQ(SlopeOf(first, 2), 1.25);
  EXPECT_EQ(SlopeOf(first, 12), 1);

  input = NewInput();
  input.segmentation_mask = NewImage({256, 192}, HalPixelFormat::Y8);
  input.residual_luma_shading = std::make_shared<ResidualLumaShading>(Size{2, 2}, std::vector<float>(4, 2));
  const Data shaded = Process(input);
  // The shading of 2 shows as a factor on both slopes: 1.25 * 2 = 2.5 in the dark and 1 * 2 = 2 in
  // the bright.
  EXPECT_EQ(SlopeOf(shaded, 2), 2.5);
  EXPECT_EQ(SlopeOf(shaded, 12), 2);
  EXPECT_EQ(warnings.text(), "");
}

TEST_F(LocalToneMappingTest, AFrameThatLacksSomethingGetsTheResultBefore) {
  const auto without_image = [](auto& input) { input.scaled_image = nullptr; };
  LocalToneMappingControllerInput early = NewInput();
  without_image(early);
  EXPECT_EQ(SlopeOf(Process(early), 2), 1);  // nothing is changed before the first

  // The comparisons with this result are of pointers: a frame that cannot be processed gets this
  // very object, not an equal copy.
  const Data before = Process(NewInput());
  const std::function<void(LocalToneMappingControllerInput&)> kFaults[] = {
      without_image,
      [](auto& input) { input.throttle = ThrottleDecision::FrameRateLimit(1e-3f); },
      [&](auto& input) { input.scaled_image = NewImage({128, 96}, HalPixelFormat::RGB_PLANAR_16); },
      [](auto& input) {
        // NewImage has already signalled success, so the error needs a fresh fence to carry it.
        input.scaled_image->buffers().front()->SetDoneFence(std::make_unique<SoftwareFence>());
        input.scaled_image->buffers().front()->Signal(AbortedError("lost"));
      },
      [](auto& input) {
        // A shading of 4 x 4 needs 16 values and gets 3.
        input.residual_luma_shading = std::make_shared<ResidualLumaShading>(Size{4, 4}, std::vector<float>(3));
      },
  };
  // The faults run one after another on the same context, so none of them may displace the kept
  // result. The loop variable refers into the array, which makes the pointer difference the index
  // of the fault.
  for (const auto& fault : kFaults) {
    LocalToneMappingControllerInput input = NewInput();
    fault(input);
    EXPECT_EQ(Process(input), before) << "fault " << &fault - kFaults;
  }
  LocalToneMappingControllerInput quick = NewInput();
  // A limit this high lets the frame through, so a limit by itself does not bring the old result
  // back.
  quick.throttle = ThrottleDecision::FrameRateLimit(1e6f);
  EXPECT_NE(Process(quick), before);
}

TEST_F(ToneMappingTest, ImagesOfAnotherLayoutAreRefused) {
  // The order of the checks decides the message: the Y8 image of 256 x 192 passes on size and
  // fails on its single component, and the thumbnail, whose size would do for a mask, fails on its
  // three.
  const struct {
    Status status;
    const char* message;
  } kCases[] = {
      {ValidateScaledImage(nullptr), "Missing image"},
      {ValidateScaledImage(NewImage({128, 96}, HalPixelFormat::RGB_PLANAR_16).get()), "Invalid scaled rgb image size"},
      {ValidateScaledImage(NewImage({256, 192}, HalPixelFormat::Y8).get()), "Invalid component count 1"},
      {ValidateSegmentationMask(nullptr), "Missing mask"},
      {ValidateSegmentationMask(NewThumbnail().get()), "Invalid component count 3"},
  };
  for (const auto& [status, message] : kCases) {
    EXPECT_THAT(status, StatusIs(StatusCode::kInvalidArgument, HasSubstr(message)));
  }
  EXPECT_OK(ValidateScaledImage(NewThumbnail().get()));
  EXPECT_OK(ValidateSegmentationMask(NewImage({64, 48}, HalPixelFormat::Y8).get()));
}

TEST_F(ToneMappingTest, PostProcessingWorksTheShadingIn) {
  RuzAdaptiveLensShadingController controller;
  const auto context = *controller.CreateContext(allocator_);
  Data grid = *HeapAllocateLocalToneMappingDataV1();
  grid->SetIdentity();
  TintedStats stats(0);
  // With the flag false the gains of 2 are not applied, and the input grid itself comes back.
  const FactoredLscResidual off({16, 12}, false, std::vector<float>(192, 2));
  std::vector<float> gains(192, 1);
  // Index 6 * 16 + 0 = 96 is column 0 of row 6, so that cell turns to 1 * 1.5 while column 1 stays
  // at 1.
  gains[6 * 16] = 1.5;
  const FactoredLscResidual on({16, 12}, true, gains);
  const FactoredLscResidual small({8, 6}, true, std::vector<float>(48, 4));

  LtmPostProcessingControllerInput input = {.input_grid = grid, .lsc_stats = &stats, .luma_lsc = &off};
  EXPECT_EQ(*context->Process(input), grid);
  // The last good shading holds while there is none, or one of another size.
  for (const FactoredLscResidual* const shading : {&on, static_cast<const FactoredLscResidual*>(nullptr), &small}) {
    // The good shading has to come first, or there would be nothing to hold for the other two. If
    // the small one were used, its gains of 4 would show.
    input.luma_lsc = shading;
    ++input.frame_number;
    ASSERT_OK_AND_ASSIGN(const Data corrected, context->Process(input));
    EXPECT_EQ(SlopeOf(corrected, 0), 1.5);
    EXPECT_EQ(SlopeOf(corrected, 1), 1);
  }
  input.input_grid = *HeapAllocateLocalToneMappingDataV1({.grid_dimensions_descriptor = XylGridSizes{8, 6, 8}});
  EXPECT_THAT(context->Process(input),
              StatusIs(StatusCode::kInvalidArgument, HasSubstr("malformed input affine grid")));
  input.input_grid = nullptr;
  EXPECT_THAT(context->Process(input),
              StatusIs(StatusCode::kInvalidArgument, HasSubstr("malformed input affine grid")));
}

TEST_F(ToneMappingTest, TheIdentityControllersChangeNothing) {
  // The controller is a temporary that is gone after this statement, so the context has to work
  // without it.
  const auto context = *IdentityRuzLocalToneMappingController().CreateContext();
  const Data first = *context->Process(*allocator_, {.scaled_image = NewThumbnail()}, nullptr);
  EXPECT_EQ(SlopeOf(first, 2), 1);
  EXPECT_NE(*context->Process(*allocator_, {}, nullptr), first);
  const auto post_processing = *IdentityRuzLocalToneMappingPostProcessingController().CreateContext(allocator_);
  EXPECT_EQ(*post_processing->Process({.input_grid = first}), first);
}

}  // namespace
}  // namespace rezaz
