#include "rezaz/memory/fill_image_with_black.h"

#include <cstring>

#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/memory/allocator_test_util.h"

namespace rezaz {
namespace {

using enum HalPixelFormat;

// Bytes as a pattern that repeats.
struct Repeat {
  int count;
  std::vector<uint8_t> pattern;
};

std::vector<uint8_t> Expand(const std::vector<Repeat>& runs) {
  std::vector<uint8_t> bytes;
  for (const auto& [count, pattern] : runs) {
    for (int i = 0; i < count; ++i) bytes.insert(bytes.end(), pattern.begin(), pattern.end());
  }
  return bytes;
}

// The bytes of all buffers after the fill.
StatusOr<std::vector<uint8_t>> Fill(Size size, HalImageFormat format) {
  HeapAllocator heap("heap");
  const auto image = *AllocateImage(heap, {}, AllocationSpec(*ImageFormat::Make(size, format), kAllocHeap), {});
  for (const auto& buffer : image->buffers()) std::memset(AddressOf(*buffer), 0xEE, buffer->GetSize());
  RETURN_IF_ERROR(FillImageWithBlack(*image));
  std::vector<uint8_t> bytes;
  for (const auto& buffer : image->buffers()) std::copy_n(AddressOf(*buffer), buffer->GetSize(), back_inserter(bytes));
  return bytes;
}

TEST(FillImageWithBlackTest, WritesEveryByte) {
  const struct {
    Size size;
    HalImageFormat format;
    std::vector<Repeat> bytes;
  } kCases[] = {
      {{2, 2}, {YCBCR_420_888, 4}, {{2, {16, 16, 0, 0}}, {1, {128, 128, 0, 0}}}},
      {{2, 2}, {YCBCR_420_888, 4, 2}, {{2, {16, 16, 0, 0}}, {1, {128, 128, 0, 0}}}},
      {{2, 2}, {YCBCR_P010, 6}, {{2, {0, 16, 0, 16, 0, 0}}, {1, {0, 128, 0, 128, 0, 0}}}},
      {{2, 2}, {YV12, 4}, {{2, {16, 16, 0, 0}}, {1, {128}}, {15, {0}}, {1, {128}}, {15, {0}}}},
      {{2, 2}, {YCBCR_422_I, 6}, {{2, {16, 128, 16, 128, 0, 0}}}},
      {{4, 2}, RAW10, {{10, {0}}}},
      {{64, 4}, YCBCR_420_HBWC, {{256, {8}}, {16, {0}}, {128, {1}}, {16, {0}}}},
      {{64, 4}, {YCBCR_420_HBWC, std::nullopt, 2}, {{256, {8}}, {16, {0}}, {128, {1}}, {16, {0}}}},
      {{64, 4}, YCBCR_420_HBWC_L64, {{256, {8}}, {128, {1}}}},
  };
  for (const auto& [size, format, bytes] : kCases) {
    EXPECT_THAT(Fill(size, format), IsOkAndHolds(Expand(bytes))) << format.ToString();
  }
}

TEST(FillImageWithBlackTest, RefusesFormatsWithoutWholeYuvSamples) {
  for (const HalPixelFormat format : {YCBCR_10_PACKED, YCBCR_422_12, RGB_888, BLOB}) {
    EXPECT_THAT(Fill({16, 2}, format), StatusIs(StatusCode::kFailedPrecondition)) << FormatToString(format);
  }
}

}  // namespace
}  // namespace rezaz
