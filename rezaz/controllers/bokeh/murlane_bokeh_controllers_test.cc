#include <cstdlib>

#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/controllers/bokeh/murlane_portrait_blur_controller.h"
#include "rezaz/controllers/bokeh/murlane_video_bokeh_controller.h"
#include "rezaz/memory/heap_allocator.h"

namespace rezaz {
namespace {

constexpr Size kSize = {320, 240};
constexpr Size k1080p = {1920, 1080};
constexpr Size k720p = {1280, 720};

class MurlaneBokehControllersTest : public testing::Test {
 protected:
  std::shared_ptr<Image> MakeImage(HalPixelFormat format, const FenceFactory& fences = GetDoneFenceFactory()) {
    return *AllocateImage(heap_, fences, {}, {*ImageFormat::Make(kSize, format), kAllocHeap}, {"test"});
  }

  // A checker of 8 x 8 pixels, and on it an oval in another colour.
  std::shared_ptr<Image> MakePortrait() {
    auto image = MakeImage(HalPixelFormat::YCBCR_420_888);
    const auto mapped = *Image::MappedImage::Make(*image, BufferAccessMode::kReadWrite);
    for (int y = 0; y < kSize.height; ++y) {
      for (int x = 0; x < kSize.width; ++x) {
        mapped->GetPointer(0)[y * kSize.width + x] = (x / 8 + y / 8) % 2 == 0 ? 80 : 160;
        const float dx = (x - 160) / 45.0f;
        const float dy = (y - 120) / 70.0f;
        mapped->GetPointer(1)[y / 2 * kSize.width + x] = dx * dx + dy * dy < 1 ? 128 + (x % 2 == 0 ? -40 : 40) : 128;
      }
    }
    return image;
  }

  static int GetSteepestStep(const Image& image, int y, int from, int to) {
    const auto mapped = *Image::MappedImage::Make(image);
    const uint8_t* const row = mapped->GetPointer(0) + y * kSize.width;
    int steepest = 0;
    for (int x = from + 1; x < to; ++x) steepest = std::max(steepest, std::abs(row[x] - row[x - 1]));
    return steepest;
  }

  void ExpectBlursTheBackground(BokehContext& context, uint32_t frame_number) {
    const auto portrait = MakePortrait();
    const auto picture = MakeImage(HalPixelFormat::YCBCR_420_888);
    const auto depth = MakeImage(HalPixelFormat::Y8);
    BokehContextInput input = {.frame_number = frame_number};
    input.main.image = portrait.get();
    input.main.sensor_crop = Rect(0, 0, 4000, 3000);
    const std::vector<rezaz_api::DetectedFace> faces = {{.rectangle = RectF(1440, 940, 2560, 2060)}};
    input.faces = faces;
    input.main.focus = {.af_mode = 1, .lens_state = 0, .region = Rect(1, 2, 3, 4), .distance = 2.f};
    input.main.focus.target_focus_types.resize(1000);
    input.second = BokehView{.image = portrait.get()};
    ASSERT_OK(context.Process(input, {picture.get(), depth.get()}));
    EXPECT_EQ(GetSteepestStep(*picture, 120, 140, 180), 80);
    EXPECT_LE(GetSteepestStep(*picture, 120, 0, 50), 40);
    const auto map = *Image::MappedImage::Make(*depth);
    EXPECT_EQ(map->GetPointer(0)[120 * kSize.width + 160], 255);
    EXPECT_EQ(map->GetPointer(0)[0], 0);
  }

  HeapAllocator heap_{"heap"};
  CameraCharacteristics characteristics_;
  const BokehCamera data_ = {.active_array_size = {4000, 3000}, .focal_length_mm = 5, .sensor_width_mm = 6};
};

TEST_F(MurlaneBokehControllersTest, PortraitsAndVideosKeepTheSubjectSharpInEverySession) {
  MurlanePortraitBlurController portraits({});
  MurlaneVideoBokehController videos({.sizes = {{k1080p, {k1080p, k720p, {480, 270}}}}});
  for (const uint32_t first_frame : {7u, 0u}) {
    ExpectBlursTheBackground(**portraits.CreateContext(data_), first_frame);
    ExpectBlursTheBackground(**videos.CreateContext({&characteristics_, 0, 0}, data_, k1080p), first_frame);
  }
}

TEST_F(MurlaneBokehControllersTest, AFrameWithoutItsImageFails) {
  MurlanePortraitBlurController controller({});
  const auto context = *controller.CreateContext(data_);
  const auto picture = MakeImage(HalPixelFormat::YCBCR_420_888);
  EXPECT_FALSE(context->Process({}, {picture.get()}).ok());
  const auto failed = MakeImage(HalPixelFormat::YCBCR_420_888, GetSoftwareFenceFactory());
  failed->SignalFences(InternalError("broken"));
  BokehContextInput input;
  input.main.image = failed.get();
  EXPECT_THAT(context->Process(input, {picture.get()}), StatusIs(StatusCode::kInternal));
}

TEST_F(MurlaneBokehControllersTest, PortraitSizes) {
  const Size tall = {1440, 1080};
  const struct {
    std::optional<Size> size_4_3, size_16_9;
    bool asks_4_3;
    std::optional<Size> expected;
  } cases[] = {{tall, k1080p, true, tall},
               {tall, k1080p, false, k1080p},
               {{}, k1080p, true, k1080p},
               {tall, {}, false, std::nullopt},
               {{}, {}, true, std::nullopt}};
  for (const auto& c : cases) {
    const MurlanePortraitBlurController controller({.size_4_3 = c.size_4_3, .size_16_9 = c.size_16_9});
    const StatusOr<Size> size = controller.GetSizeForAspectRatio(c.asks_4_3);
    EXPECT_EQ(size.ok() ? std::optional(*size) : std::nullopt, c.expected);
  }
}

TEST_F(MurlaneBokehControllersTest, VideoSizesDependOnTheCamera) {
  MurlaneVideoBokehController controller({.sizes = {{k1080p, {k1080p, k720p, {480, 270}}}}});
  const CameraId camera(&characteristics_, 0, 0);
  EXPECT_EQ(*controller.GetInputSize(camera, k1080p), k1080p);
  EXPECT_EQ(*controller.GetDepthMapSize(k1080p), Size(480, 270));
  EXPECT_THAT(controller.CreateContext(camera, data_, k720p), StatusIs(StatusCode::kNotFound));
  characteristics_.module_spec.lens_type = LensType::kWide;
  EXPECT_EQ(*controller.GetInputSize(camera, k1080p), k720p);
  characteristics_.module_spec.lens_type = LensType::kTele;
  EXPECT_THAT(controller.CreateContext(camera, data_, k1080p), StatusIs(StatusCode::kInvalidArgument));
}

}  // namespace
}  // namespace rezaz
