#include "rezaz/controllers/blur_refinement/murlane_blur_refinement_controller.h"

#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/api/util/chip_revision.h"
#include "rezaz/memory/heap_allocator.h"

namespace rezaz {
namespace {

constexpr Size kSize = {64, 48};

class MurlaneBlurRefinementControllerTest : public testing::Test {
 protected:
  StatusOr<std::unique_ptr<BlurRefinementContext>> MakeContext(Size size = kSize) {
    return controller_.CreateContext({.camera = {&characteristics_, 0, 0}, .input_size = size});
  }

  std::shared_ptr<Image> MakeImage(Size size, HalPixelFormat format) {
    return *AllocateImage(heap_, GetDoneFenceFactory(), {}, {*ImageFormat::Make(size, format), kAllocHeap}, {"test"});
  }

  HeapAllocator heap_{"heap"};
  CameraCharacteristics characteristics_;
  MurlaneBlurRefinementController controller_{/*is_10bit_hdr_supported=*/true};
};

TEST_F(MurlaneBlurRefinementControllerTest, SharpensWhatMovedByMoreThanAPixel) {
  const auto context = *MakeContext();
  const auto image = MakeImage(kSize, HalPixelFormat::YCBCR_420_888);
  const auto mask = MakeImage({64, 48}, HalPixelFormat::Y8);
  const auto mapped = *Image::MappedImage::Make(*image, BufferAccessMode::kReadWrite);
  const CameraMetadataImplementation request;
  const auto get_step = [&](std::vector<float> motion) {  // across an edge of 60
    uint8_t* const luma = mapped->GetPointer(0);
    for (int i = 0; i < kSize.area(); ++i) luma[i] = i % kSize.width < 32 ? 100 : 160;
    EXPECT_OK(context->Process({.metadata = &request,
                                .image = image.get(),
                                .motion_blur_kernel = std::move(motion),
                                .foreground_mask = mask.get()}));
    return luma[32] - luma[31];
  };
  EXPECT_EQ(get_step({}), 60);
  EXPECT_EQ(get_step({0.6f, 0.6f}), 60);
  EXPECT_EQ(get_step({0, -3}), 100);
  EXPECT_FALSE(context->Process({.metadata = &request, .image = image.get(), .deblur_kernel = {1, 2, 3}}).ok());
  EXPECT_THAT(context->Process({.image = image.get()}), StatusIs(StatusCode::kInvalidArgument));
}

TEST_F(MurlaneBlurRefinementControllerTest, WorksOnOneSizeAtATime) {
  auto context = *MakeContext();
  EXPECT_OK(MakeContext());
  EXPECT_THAT(MakeContext({32, 32}), StatusIs(StatusCode::kInvalidArgument));
  context.reset();
  EXPECT_OK(MakeContext({32, 32}));
}

TEST_F(MurlaneBlurRefinementControllerTest, WhatIsSupportedDependsOnTheChip) {
  const std::optional<ChipRevision> revision = kChipRevision;
  const BlurRefinementController::DynamicRangeProfiles hdr = {{1, rezaz_api::DynamicRangeProfile{2}}};
  constexpr Size k1080p = {1920, 1080};
  constexpr Size k4k = {3840, 2160};
  const struct {
    int revision;
    Size size;
    bool is_hdr;
    float max_fps;
    bool expected;
  } cases[] = {{3, k1080p, false, 30, false}, {4, k1080p, true, 30, true},       {4, k1080p, false, 30.5f, false},
               {7, k4k, false, 30, false},    {8, k4k, false, 30, true},         {8, k4k, true, 30, false},
               {8, k1080p, true, 30, true},   {8, {1280, 720}, false, 30, false}};
  for (const auto& c : cases) {
    kChipRevision = ChipRevision{c.revision};
    EXPECT_EQ(controller_.IsSupported(c.size, c.is_hdr ? hdr : BlurRefinementController::DynamicRangeProfiles(),
                                      {15, c.max_fps}),
              c.expected)
        << c.revision << " " << c.size << " " << c.max_fps;
  }
  kChipRevision = revision;
  EXPECT_TRUE(controller_.Is10BitHdrSupported({3839, 2159}));
  EXPECT_FALSE(controller_.Is10BitHdrSupported(k4k));
}

}  // namespace
}  // namespace rezaz
