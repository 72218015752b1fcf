#include "rezaz/controllers/ilk/ilk_controller.h"

#include "gmock/gmock.h"
#include "gtest/gtest.h"
#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/api/util/chip_revision.h"
#include "rezaz/memory/heap_allocator.h"
#include "rezaz_iq/controller/test_support/test_frame.h"
#include "rezaz_iq/controller/test_support/tuning_files.h"
#include "rezaz_iq/z3_shared/ztnr/motion_vector_buffer.h"

namespace rezaz {
namespace {

using ::testing::HasSubstr;

constexpr Size kSize{640, 480};
constexpr Size kReduced{160, 120};

class IlkControllerTest : public testing::Test {
 protected:
  IlkControllerTest() { kChipRevision = ChipRevision::kRuzProA0; }

  std::shared_ptr<IlkContext> NewContext() {
    return *controller_.CreateContext(
        {.camera_id = CameraId(nullptr, 0, 0), .input_image_size = kReduced, .allocation_flags = kAllocHeap},
        allocator_);
  }

  // Of a texture that has moved by so many pixels of the whole frame, which are multiples of 4.
  std::shared_ptr<Image> NewImage(Point moved) const {
    const ImageFormat format = *ImageFormat::Make(kReduced, HalPixelFormat::YCBCR_420_888);
    std::vector<std::shared_ptr<Buffer>> buffers;
    for (const uint64_t size : format.GetBufferSizes())
      buffers.push_back(*AllocateBuffer(*allocator_, size, kAllocHeap, GetDoneFenceFactory(), {"test"}));
    auto image = *Image::Make(format, {}, std::move(buffers));
    const auto mapped = *Image::MappedImage::Make(*image, BufferAccessMode::kWrite);
    const int stride = format.components().front().row_stride_bytes;
    for (int y = 0; y < kReduced.height; ++y) {
      for (int x = 0; x < kReduced.width; ++x) {
        const uint32_t hash = (1000u + x - moved.x / 4) * 2654435761u ^ (1000u + y - moved.y / 4) * 40503u * 65537u;
        mapped->GetPointer(0)[y * stride + x] = hash >> 13;
      }
    }
    return image;
  }

  std::shared_ptr<AlignmentMap> NewMap() const {
    const uint64_t size = MotionVectorLayout{GetMotionVectorGridSize(kSize)}.GetBufferSize();
    return AlignmentMap::Make(kSize,
                              *AllocateBuffer(*allocator_, size, kAllocHeap, GetSoftwareFenceFactory(), {"test"}),
                              AlignmentMap::EntryType::kPacked, 2, 16);
  }

  // Of the last block, which is as good as any.
  static Point MotionOf(const AlignmentMap& map) {
    EXPECT_OK(Fence::GetStatus(map));
    const auto mapped = *map.GetBuffer()->Map(0, map.GetBuffer()->GetSize(), BufferAccessMode::kRead);
    const auto* const entries = reinterpret_cast<const AlignmentMapEntry*>(mapped->GetData());
    const AlignmentMapEntry& entry = entries[(map.GetHeight() - 1) * map.GetRowStride() + map.GetWidth() - 1];
    return {entry.x(), entry.y()};
  }

  IlkProcessInput NewInput(std::vector<std::shared_ptr<Image>> images, float gain = 1) {
    frame_.coordinates.real_gain = gain;
    return {.images = std::move(images),
            .tuning_point = frame_.MakePoint(*tuning_),
            .tnr_input_size = kSize,
            .tnr_gp_input_size = kSize};
  }

  const TuningFiles files_;
  const std::shared_ptr<TuningController> tuning_ = files_.MakeController();
  TestFrame frame_;
  const std::shared_ptr<Allocator> allocator_ = std::make_shared<HeapAllocator>("test");
  IlkController controller_{tuning_};
};

TEST_F(IlkControllerTest, MapsSayWhereTheContentWas) {
  const LogCapture warnings(android::base::WARNING);
  const auto context = NewContext();
  const std::vector<std::shared_ptr<AlignmentMap>> maps = {NewMap(), NewMap(), NewMap(), NewMap()};
  const auto input = NewInput({NewImage({}), NewImage({8, -4}), nullptr, NewImage({4, 0})});
  ASSERT_OK(context->Process(input, maps));
  EXPECT_EQ(MotionOf(*maps[0]), Point(0, 0));  // the first
  EXPECT_EQ(MotionOf(*maps[1]), Point(-8, 4));
  EXPECT_THAT(Fence::GetStatus(*maps[2]),
              StatusIs(StatusCode::kInvalidArgument, HasSubstr("Input is null for frame 2 from camera")));
  EXPECT_EQ(MotionOf(*maps[3]), Point(4, -4));

  // With other tuning, and after a restart.
  const std::vector<std::shared_ptr<AlignmentMap>> next = {NewMap()};
  ASSERT_OK(context->Process(NewInput({NewImage({4, 12})}, /*gain=*/16), next));
  EXPECT_EQ(MotionOf(*next[0]), Point(0, -12));
  context->RestartAlignPipeline();
  const std::vector<std::shared_ptr<AlignmentMap>> restarted = {NewMap(), NewMap()};
  ASSERT_OK(context->Process(NewInput({NewImage({8, 0}), NewImage({0, 0})}), restarted));
  EXPECT_EQ(MotionOf(*restarted[0]), Point(0, 0));
  EXPECT_EQ(MotionOf(*restarted[1]), Point(8, 0));
  EXPECT_EQ(warnings.text(), "");
}

TEST_F(IlkControllerTest, WrongBatchesAreRefused) {
  const auto context = NewContext();
  const std::vector<std::shared_ptr<AlignmentMap>> maps = {NewMap()};
  ASSERT_OK(context->Process(NewInput({NewImage({})}), maps));

  IlkProcessInput no_size = NewInput({NewImage({})}), other_size = no_size;
  no_size.tnr_input_size = {};
  other_size.tnr_input_size = {320, 240};
  const struct {
    IlkProcessInput input;
    std::vector<std::shared_ptr<AlignmentMap>> outputs;
    const char* message;
  } kCases[] = {
      {NewInput({}), {}, "No frame to process"},
      {no_size, {NewMap()}, "tnr_input_size cannot be zero"},
      {other_size, {NewMap()}, "change in TNR input size"},
      {NewInput({NewImage({})}), {NewMap(), NewMap()}, "input size 1 != output size 2"},
      {NewInput({NewImage({})}), {nullptr}, "Missing alignment map output buffer 0"},
  };
  for (const auto& [input, outputs, message] : kCases) {
    EXPECT_THAT(context->Process(input, outputs), StatusIs(StatusCode::kInvalidArgument, HasSubstr(message)));
    for (const auto& map : outputs) EXPECT_TRUE(map == nullptr || !map->IsSignaled());
  }
}

}  // namespace
}  // namespace rezaz
