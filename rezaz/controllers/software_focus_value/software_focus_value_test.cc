#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/controllers/software_focus_value/prebuilt_software_focus_value_controller.h"
#include "rezaz/memory/heap_allocator.h"

namespace rezaz {
namespace {

// The left half is flat, and the right half a checker of single pixels.
std::shared_ptr<GaussianPyramidSet> MakePyramid(Size size) {
  [[clang::no_destroy]] static HeapAllocator allocator("pyramid");
  const ImageFormat format = *ImageFormat::Make(size, HalPixelFormat::Y8);
  const auto image = *AllocateImage(allocator, GetDoneFenceFactory(), {}, AllocationSpec(format, kAllocHeap), {"test"});
  const auto mapped = *Image::MappedImage::Make(*image, BufferAccessMode::kWrite);
  const int stride = format.components().front().row_stride_bytes;
  for (int y = 0; y < size.height; ++y) {
    for (int x = 0; x < size.width; ++x)
      mapped->GetPointer(0)[y * stride + x] = x < size.width / 2 ? 100 : (x + y) % 2 * 100 + 50;
  }
  const auto pyramid = *ImagePyramid::Make(0, 0, size, image->buffers(), HalPixelFormat::Y8);
  return std::make_shared<GaussianPyramidSet>(
      ExposureSetBase<std::shared_ptr<ImagePyramid>>(rezaz_api::ExposureMode::kSingleExposure, {pyramid}));
}

class SoftwareFocusValueTest : public testing::Test {
 protected:
  StatusOr<std::shared_ptr<SwfvData>> Measure(Size size, const RectF& region, int32_t pre_pixels = 8) {
    const auto context = *controller_.AcquireContext(CameraId());
    SwfvConfig config = {.enabled = true, .pyramid_level = 3, .iir_pre_pixels = pre_pixels, .focus_region = region};
    return context->Process({.camera_id = CameraId().GetVorivuCameraHalIdDeprecated(),
                             .request_id = 7,
                             .pyramids = MakePyramid(size),
                             .config = std::make_shared<SwfvConfig>(config),
                             .actuator_position = 0.25F});
  }

  PrebuiltSoftwareFocusValueController controller_{nullptr};
};

TEST_F(SoftwareFocusValueTest, SharpCellsStandOutFromFlatOnes) {
  ASSERT_OK_AND_ASSIGN(const auto data, Measure({400, 240}, {0.25F, 0.25F, 0.75F, 0.75F}));
  ASSERT_EQ(data->cells.size(), 25u);
  for (const int row : {0, 4}) {
    const SwfvData::Cell& flat = data->cells[row * 5];
    const SwfvData::Cell& sharp = data->cells[row * 5 + 4];
    EXPECT_NEAR(flat.luma, 100, 1);
    EXPECT_EQ(flat.bands[0].horizontal + flat.bands[0].vertical, 0);
    EXPECT_NEAR(sharp.bands[0].horizontal, 100, 1);
    EXPECT_NEAR(sharp.bands[0].vertical, 100, 1);
    EXPECT_EQ(sharp.bands[1].horizontal, 0);  // pixels four apart are alike
  }
  EXPECT_EQ(data->request_id, 7u);
  EXPECT_EQ(data->actuator_position, 0.25F);
  EXPECT_EQ(data->pyramid_level, 0u);
}

TEST_F(SoftwareFocusValueTest, TheGridFitsTheRegionAndTheRegionTheImage) {
  struct Case {
    RectF region;
    int grid;  // 0: refused
    Size size = {400, 240};
    int pre_pixels = 8;
  };
  for (const Case& c :
       {Case{{0.5F, 0.5F, 0.6F, 0.7F}, 5}, Case{{0.5F, 0.5F, 0.6F, 0.625F}, 3}, Case{{0.5F, 0.5F, 0.55F, 0.55F}, 1},
        Case{{0, 0, 1, 1}, 5}, Case{{0.95F, 0.95F, 1, 1}, 1}, Case{{-1, -1, 2, 2}, 5},
        Case{{0, 0, 1, 1}, 0, {32, 24}, 64}, Case{{0, 0, 1, 1}, 0, {400, 240}, -9}}) {
    const auto data = Measure(c.size, c.region, c.pre_pixels);
    SCOPED_TRACE(testing::Message() << c.region << " of " << c.size);
    if (c.grid == 0) {
      EXPECT_THAT(data, StatusIs(StatusCode::kInvalidArgument));
    } else {
      ASSERT_OK(data);
      EXPECT_EQ((*data)->grid_width, c.grid);
    }
  }
}

}  // namespace
}  // namespace rezaz
