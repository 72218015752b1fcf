/*
 * Writes known bytes into a small graphic buffer, passes it through WriteImageFile and compares
 * the file with values worked out by hand. FileOf makes the buffer and reads the file back, and
 * SamplesOf checks the header and splits the rest into numbers. The cases cover packed and plain
 * raw samples, both chroma orders and the trailer of a JPEG.
 */
#include "host/image_file.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>

namespace host {
namespace {

using android::ui::PixelFormat;
using testing::ElementsAre;
using Bytes = std::vector<uint8_t>;

// The file of a 4 x 2 image whose rows, through all planes, begin with these bytes; nothing when it was not written.
std::optional<std::string> FileOf(PixelFormat format, const std::vector<Bytes>& rows) {
  const bool blob = format == PixelFormat::BLOB;
  const android::vorivu_camera_hal::Stream stream = {.width = 4, .height = 2, .format = format, .buffer_size = 12};
  constexpr uint64_t kReadAndWrite = 0x33;
  // The expected values hold only if the allocator lays rows 64 bytes apart with chroma right
  // after luma, so that row 2 of a YUV picture is its first chroma row.
  constexpr size_t kStride = 64;
  buffer_handle_t buffer = nullptr;
  uint32_t stride = 0;
  android::GraphicBufferAllocator::get().allocate(blob ? 12 : 4, blob ? 1 : 2, static_cast<int32_t>(format), 1,
                                                  kReadAndWrite, &buffer, &stride, "test");
  void* data = nullptr;
  android::GraphicBufferMapper::get().lock(buffer, kReadAndWrite, {4, 2}, &data);
  for (size_t y = 0; y < rows.size(); ++y) std::ranges::copy(rows[y], static_cast<uint8_t*>(data) + y * kStride);
  android::GraphicBufferMapper::get().unlock(buffer);

  const std::string path = testing::TempDir() + "image";
  // Without this, the file of an earlier call could pass for one that this call did not write.
  std::filesystem::remove(path);
  std::string error, content;
  const std::optional<uint64_t> size = WriteImageFile(path, stream, {}, buffer, 1023, &error);
  android::GraphicBufferAllocator::get().free(buffer);
  const bool exists = android::base::ReadFileToString(path, &content);
  // Covers both outcomes: with no picture the size is 0 and content stays empty, while a failed
  // write gives no size and so differs.
  EXPECT_EQ(size, content.size()) << error;
  return exists ? std::optional(content) : std::nullopt;
}

std::vector<int> SamplesOf(const std::optional<std::string>& file, const std::string& header, int sample_bytes) {
  EXPECT_THAT(file, testing::Optional(testing::StartsWith(header)));
  std::vector<int> samples;
  // A missing file gives no samples, so the caller's comparison fails without reading through an
  // empty optional.
  for (size_t i = header.size(); file && i < file->size(); i += sample_bytes) {
    const auto byte = [&](size_t at) { return static_cast<uint8_t>((*file)[at]); };
    samples.push_back(sample_bytes == 1 ? byte(i) : byte(i) << 8 | byte(i + 1));
  }
  return samples;
}

TEST(WriteImageFile, UnpacksRawSamples) {
  // The 9 that opens the second row becomes 36, which is 9 << 2, and shows that the stride is
  // followed. The remaining zeros rely on a new buffer being cleared.
  EXPECT_THAT(SamplesOf(FileOf(PixelFormat::RAW10, {{1, 2, 3, 255, 0b11'10'01'00}, {9}}), "P5\n4 2\n1023\n", 2),
              ElementsAre(4, 9, 14, 1023, 36, 0, 0, 0));
  EXPECT_THAT(SamplesOf(FileOf(PixelFormat::RAW12, {{0x12, 0x45, 0x63, 0, 0xFF, 0xF0}, {9}}), "P5\n4 2\n4095\n", 2),
              ElementsAre(0x123, 0x456, 0, 0xFFF, 0x90, 0, 0, 0));
  // The second sample is 0xFFFF and is cut to the white level of 1023 that FileOf passes.
  EXPECT_THAT(SamplesOf(FileOf(PixelFormat::RAW16, {{0x01, 0x02, 0xFF, 0xFF}, {9}}), "P5\n4 2\n1023\n", 2),
              ElementsAre(0x201, 1023, 0, 0, 9, 0, 0, 0));
}

TEST(WriteImageFile, ShowsRedAsRedInBothChromaOrders) {
  // Luma 100, blue difference 100, red difference 200: about (201, 58, 50).
  const std::vector<int> narrow =
      SamplesOf(FileOf(PixelFormat::YCBCR_420_888, {{100}, {}, {200, 100}}), "P6\n4 2\n255\n", 1);
  // P010 keeps its ten bits at the top of each 16-bit word, so the bytes 0, 100 are 25600 >> 6 =
  // 400, four times the eight-bit value.
  const std::vector<int> wide =
      SamplesOf(FileOf(PixelFormat::YCBCR_P010, {{0, 100}, {}, {0, 100, 0, 200}}), "P6\n4 2\n1023\n", 2);
  ASSERT_EQ(std::pair(narrow.size(), wide.size()), std::pair(24ul, 24ul));
  for (int channel = 0; const int expected : {201, 58, 50}) {
    EXPECT_NEAR(narrow[channel], expected, 2);
    // Moves on to the next channel, so it has to come after the check of the narrow picture.
    EXPECT_NEAR(wide[channel++], 4 * expected, 10);
  }
}

TEST(WriteImageFile, TakesAJpegOnlyWhenItsTrailerFits) {
  // The trailer starts at byte 4 of 12, which leaves four bytes for the JPEG: a size of 3 fits,
  // the 5 in the next case does not, and the last case has a wrong id.
  EXPECT_EQ(FileOf(PixelFormat::BLOB, {{'a', 'b', 'c', 'd', 0xFF, 0, 0, 0, 3, 0, 0, 0}}), "abc");
  EXPECT_EQ(FileOf(PixelFormat::BLOB, {{'a', 'b', 'c', 'd', 0xFF, 0, 0, 0, 5, 0, 0, 0}}), std::nullopt);
  EXPECT_EQ(FileOf(PixelFormat::BLOB, {{'a', 'b', 'c', 'd', 0x00, 0, 0, 0, 3, 0, 0, 0}}), std::nullopt);
}

}  // namespace
}  // namespace host
