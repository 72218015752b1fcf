/*
 * Checks the byte layouts that ImageFormat::Make computes against a table of expected offsets,
 * strides and buffer sizes, and checks that it turns down input it cannot lay out. Further tests
 * feed Make the strides and plane sizes of the platform's own graphics buffers, and probe
 * conformance and equality. The tests share no state. The layout table goes through PlacesOf,
 * which reduces a format to tuples that can be written as literals and compared.
 */
#include "rezaz/api/image/image_format.h"

#include <climits>
#include <tuple>

#include "platform/android/graphic_buffer_info.h"
#include "rezaz/api/test_support/status_matchers.h"

namespace rezaz {
namespace {

using enum HalPixelFormat;
using enum ImageFormat::ComponentContent;
using Order = ImageFormat::InterleavedChromaOrder;

// Content, buffer, offset, row stride, phase.
using Place = std::tuple<ImageFormat::ComponentContent, int, int, int, int>;

// Leaves out size, bits per pixel and pixel stride, so a wrong value there does not fail the
// layout test.
std::vector<Place> PlacesOf(const ImageFormat& format) {
  std::vector<Place> places;
  for (const auto& c : format.components()) {
    places.emplace_back(c.content, c.buffer_index, c.offset, c.row_stride_bytes, c.pixel_phase);
  }
  return places;
}

TEST(ImageFormatTest, LaysOutComponents) {
  // More than needed: at a stride of 24, four luma rows take 96 bytes and two chroma rows 48.
  // Chroma must start at 100, where the given luma plane ends, not at 96.
  const int32_t kPadded[] = {100, 50};
  // Three sizes without a chroma order select planar chroma: Cb at 128, Cr at 128 + 32 = 160, both
  // with half the luma stride.
  const int32_t kPlanar[] = {128, 32, 32};
  // Each header lies before its payload, so the payloads start at 64 and at 64 + 256 + 64 = 384.
  const int32_t kTiles[] = {64, 256, 64, 128};
  const struct {
    StatusOr<ImageFormat> format;
    // In the order of components(), not of memory: YV12 lists Cb at 256 before Cr at 192.
    std::vector<Place> places;
    // One entry for each buffer. Offsets restart in the second one, as for P010: 4 luma rows of 64
    // bytes, then 2 chroma rows at offset 0.
    std::vector<uint64_t> buffer_sizes;
  } kCases[] = {
      {ImageFormat::Make({6, 2}, RAW10), {{kRaw, 0, 0, 8, 0}}, {16}},
      {ImageFormat::Make({20, 5}, YCBCR_420_888),
       {{kLuma, 0, 0, 32, 0}, {kCb, 0, 160, 32, 1}, {kCr, 0, 160, 32, 0}},
       {224}},
      {ImageFormat::Make({20, 4}, {YCBCR_P010, 64, 2}),
       {{kLuma, 0, 0, 64, 0}, {kCb, 1, 0, 64, 0}, {kCr, 1, 0, 64, 2}},
       {256, 128}},
      {ImageFormat::Make({20, 4}, YCBCR_420_888, Order::kCbCr, 24, kPadded),
       {{kLuma, 0, 0, 24, 0}, {kCb, 0, 100, 24, 0}, {kCr, 0, 100, 24, 1}},
       {150}},
      {ImageFormat::Make({20, 4}, YCBCR_420_888, std::nullopt, 0, kPlanar),
       {{kLuma, 0, 0, 32, 0}, {kCb, 0, 128, 16, 0}, {kCr, 0, 160, 16, 0}},
       {192}},
      {ImageFormat::Make({40, 4}, YV12), {{kLuma, 0, 0, 48, 0}, {kCb, 0, 256, 32, 0}, {kCr, 0, 192, 32, 0}}, {320}},
      {ImageFormat::Make({4, 2}, RGB_888), {{kRed, 0, 0, 12, 0}, {kGreen, 0, 0, 12, 1}, {kBlue, 0, 0, 12, 2}}, {24}},
      {ImageFormat::Make({40, 8}, YCBCR_10_HBWC),
       {{kLumaPayload, 0, 0, 128, 0},
        {kLumaHeader, 0, 1024, 16, 0},
        {kChromaPayload, 0, 1056, 128, 0},
        {kChromaHeader, 0, 1568, 16, 0}},
       {1584}},
      {ImageFormat::Make({40, 4}, YCBCR_420_TILE_6, std::nullopt, 0, kTiles),
       {{kLumaPayload, 0, 64, 64, 0},
        {kLumaHeader, 0, 0, 8, 0},
        {kChromaPayload, 0, 384, 64, 0},
        {kChromaHeader, 0, 320, 8, 0}},
       {512}},
      {ImageFormat::Make({0, 0}, UNSPECIFIED), {}, {0}},
  };
  for (const auto& [format, places, buffer_sizes] : kCases) {
    ASSERT_OK(format);
    EXPECT_EQ(PlacesOf(*format), places) << format->DebugStrVerbose();
    EXPECT_EQ(format->GetBufferSizes(), buffer_sizes) << format->DebugStrVerbose();
  }
}

TEST(ImageFormatTest, RefusesWhatCannotBeLaidOut) {
  // One byte short, as 16 x 4 has two chroma rows of 16 bytes.
  const int32_t kShortChroma[] = {64, 31};
  // Each size fits an int32_t, but their sum does not.
  const int32_t kHuge[] = {INT_MAX, INT_MAX};
  const int32_t kOnePlane[] = {96};
  // The last two cases come close to the limit. At 40000 x 40000 luma takes 1.6 and chroma 0.8
  // billion bytes, so only their sum passes 2 GiB. 46336 squared is 2147024896, still below 2 GiB
  // until headers and chroma are added.
  for (const auto& format : {
           ImageFormat::Make({-1, 4}, RAW16),
           ImageFormat::Make({16, 4}, IMPLEMENTATION_DEFINED),
           ImageFormat::Make({16, 4}, {RAW16, 0}),
           ImageFormat::Make({16, 4}, RAW16, std::nullopt, 31),
           ImageFormat::Make({16, 4}, RAW16, std::nullopt, -32),
           ImageFormat::Make({16, 4}, {YCBCR_420_888, 16, 3}),
           ImageFormat::Make({16, 4}, YCBCR_420_888, std::nullopt, 0, kShortChroma),
           ImageFormat::Make({16, 4}, YCBCR_420_888, std::nullopt, 0, kOnePlane),
           ImageFormat::Make({16, 4}, YCBCR_420_888, std::nullopt, 0, kHuge),
           ImageFormat::Make({INT_MAX, 1}, RAW16),
           ImageFormat::Make({INT_MAX, INT_MAX}, BLOB),
           ImageFormat::Make({40000, 40000}, YCBCR_420_888),
           ImageFormat::Make({46336, 46336}, YCBCR_420_HBWC),
       }) {
    EXPECT_THAT(format, StatusIs(StatusCode::kInvalidArgument));
  }
}

TEST(ImageFormatTest, FitsTheGraphicsBuffersOfThePlatform) {
  for (const HalPixelFormat pixel_format : {RAW10, RAW12, RAW16, Y8, YCBCR_420_888, YCBCR_P010, YCBCR_420_VIDEO,
                                            YCBCR_420_HBWC, YCBCR_10_HBWC, YCBCR_420_HBWC_L64, YCBCR_P010_TILE_6}) {
    for (const Size size : {Size{176, 144}, Size{1920, 1080}, Size{4080, 3072}}) {
      const auto layout = platform::LayOutBuffer({.width = static_cast<uint32_t>(size.width),
                                                  .height = static_cast<uint32_t>(size.height),
                                                  .format = static_cast<int32_t>(pixel_format)});
      std::vector<int32_t> plane_sizes;
      for (const auto& plane : layout->planes) plane_sizes.push_back(plane.totalSizeInBytes);
      // Make refuses planes that are too small, so success means that its computed needs do not
      // exceed what the platform allocates.
      EXPECT_OK(ImageFormat::Make(size, pixel_format, std::nullopt, layout->planes[0].strideInBytes, plane_sizes))
          << FormatToString(pixel_format) << size;
    }
  }
}

TEST(ImageFormatTest, ConformsByItsRealStrides) {
  const ImageFormat format = *ImageFormat::Make({64, 4}, YCBCR_420_888);
  // Built with the default alignment, yet its 64-byte rows happen to be multiples of 64, which is
  // what counts.
  EXPECT_OK(format.ConformsTo(HalImageFormat(YCBCR_420_888, 64)));
  EXPECT_OK(format.ConformsTo(ImageFormat::ChromaSubsampling::k420));
  // These differ in turn by alignment (64 is no multiple of 128), number of buffers and pixel
  // format.
  for (const HalImageFormat other : {HalImageFormat(YCBCR_420_888, 128), {YCBCR_420_888, 16, 2}, {YCBCR_P010}}) {
    EXPECT_THAT(format.ConformsTo(other), StatusIs(StatusCode::kInvalidArgument));
  }
  EXPECT_THAT(format.GetComponentFor(kRaw, false),
              StatusIs(StatusCode::kNotFound, "Image format has no component Raw"));
  // Spelling out the defaults gives an equal format, since the resolved layouts are compared, not
  // the arguments.
  EXPECT_EQ(format, *ImageFormat::Make({64, 4}, YCBCR_420_888, Order::kCrCb, 64));
  EXPECT_NE(format, *ImageFormat::Make({64, 4}, YCBCR_420_888, Order::kCbCr));
}

}  // namespace
}  // namespace rezaz
