#include "rezaz/murlane/utils/mur_frame_conversion.h"

#include <cstring>

#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/memory/allocator_test_util.h"

namespace rezaz {
namespace {

std::shared_ptr<Image> MakeImage(Allocator& heap, HalPixelFormat format) {
  return *AllocateImage(heap, {}, AllocationSpec(*ImageFormat::Make({32, 16}, format), kAllocHeap), {});
}

uint8_t* PlaneOf(const MurFrame& frame, size_t i) { return reinterpret_cast<uint8_t*>(frame.plane_address[i]); }

TEST(MurFrameConversionTest, ImagesAreDescribedWhereTheyLie) {
  HeapAllocator heap("heap");
  struct Case {
    HalPixelFormat pixel_format;
    uint32_t format;
    uint32_t num_planes;
  };
  for (const auto& [pixel_format, format, num_planes] :
       {Case{HalPixelFormat::YCBCR_420_888, kMurFormatNv12, 2}, Case{HalPixelFormat::YCBCR_P010, kMurFormatP010, 2},
        Case{HalPixelFormat::Y8, kMurFormatNv12, 1}}) {
    const auto image = MakeImage(heap, pixel_format);
    ASSERT_OK_AND_ASSIGN(const HeldMurFrame held, ConvertYuvImageToMurFrame(*image));
    const MurFrame& frame = held.frame;
    EXPECT_EQ(frame.format, format);
    EXPECT_EQ(frame.memory_kind, kMurMemoryAddresses);
    ASSERT_EQ(frame.num_planes, num_planes);
    const auto mapping = *Image::MappedImage::Make(*image);
    for (uint32_t i = 0; i < num_planes; ++i) {
      const ImageFormat::Component& plane = image->format().components()[i];
      EXPECT_EQ(PlaneOf(frame, i), mapping->GetPointer(static_cast<int>(i)));
      EXPECT_EQ(frame.width[i], plane.size.width);
      EXPECT_EQ(frame.rows[i], plane.size.height);
      EXPECT_EQ(frame.plane_size[i], plane.size.height * plane.row_stride_bytes);
    }
  }
}

TEST(MurFrameConversionTest, AnAlignmentMapBecomesVectorsAndErrors) {
  HeapAllocator heap("heap");
  const auto packed = *AllocateBuffer(heap, 64, kAllocHeap, GetDoneFenceFactory(), {});
  const uint32_t entry = 0xFFE'7FF'2A;
  std::memcpy(AddressOf(*packed) + 9 * sizeof(entry), &entry, sizeof(entry));  // the second block of the second row
  auto map = AlignmentMap::Make({65, 128}, packed, AlignmentMap::EntryType::kPacked, 2, 16);

  ASSERT_OK_AND_ASSIGN(const HeldMurFrame raw, ConvertPackedAlignmentMapToMurFrame(*map));
  EXPECT_EQ(raw.frame.stride[0], 32u);
  EXPECT_EQ(PlaneOf(raw.frame, 0), AddressOf(*packed));

  ASSERT_OK_AND_ASSIGN(const HeldMurFrame held, ConvertAlignmentMapToMurFrame(*map, heap));
  map.reset();
  const MurFrame& frame = held.frame;
  EXPECT_EQ(frame.width[0], 2u);
  int32_t vector[2];
  std::memcpy(vector, PlaneOf(frame, 0) + frame.stride[0] + sizeof(vector), sizeof(vector));
  EXPECT_THAT(vector, testing::ElementsAre(-2, 2047));
  EXPECT_EQ(PlaneOf(frame, 1)[frame.stride[1] + 1], 0x2A);
}

TEST(MurFrameConversionTest, OnlyImagesWithMemoryComeBack) {
  HeapAllocator heap("heap");
  const auto image = MakeImage(heap, HalPixelFormat::YCBCR_420_888);
  ASSERT_OK_AND_ASSIGN(HeldMurFrame held, ConvertImageToMurFrame(*image, 2, kMurFormatNv21));
  ASSERT_OK_AND_ASSIGN(const auto back, MurFrameToImage(held.frame));
  EXPECT_EQ(back->GetSize(), image->GetSize());
  const auto mapping = *Image::MappedImage::Make(*back);
  EXPECT_EQ(mapping->GetPointer(1), PlaneOf(held.frame, 1));

  held.frame.format = kMurFormatGray8;
  EXPECT_THAT(MurFrameToImage(held.frame), StatusIs(StatusCode::kInvalidArgument, "Unhandled format"));
  EXPECT_THAT(MurFrameToImage({}), StatusIs(StatusCode::kInvalidArgument, "Cannot adapt unknown buffer types"));
}

}  // namespace
}  // namespace rezaz
