#include "platform/imaging_driver/picture_file.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdio>

#include <jpeglib.h>
#include <sys/stat.h>

#include "platform/android/utils.h"

namespace imaging_driver {
namespace {

using namespace std::string_literals;

using Pixel = std::vector<uint8_t>;

// 64 x 32 pixels, whose quarters have these colours, row by row.
std::string MakeJpeg(const std::array<Pixel, 4>& quarters) {
  jpeg_compress_struct info;
  jpeg_error_mgr errors;
  info.err = jpeg_std_error(&errors);
  jpeg_create_compress(&info);
  uint8_t bytes[4096];
  uint8_t* output = bytes;
  unsigned long size = sizeof(bytes);
  jpeg_mem_dest(&info, &output, &size);
  info.image_width = 64;
  info.image_height = 32;
  info.input_components = quarters[0].size();
  info.in_color_space = quarters[0].size() == 1 ? JCS_GRAYSCALE : JCS_RGB;
  jpeg_set_defaults(&info);
  jpeg_set_quality(&info, 100, TRUE);
  jpeg_start_compress(&info, TRUE);
  while (info.next_scanline < info.image_height) {
    Pixel row;
    for (size_t x = 0; x < info.image_width; ++x) {
      const Pixel& pixel = quarters[info.next_scanline / 16 * 2 + x / 32];
      row.insert(row.end(), pixel.begin(), pixel.end());
    }
    uint8_t* samples = row.data();
    jpeg_write_scanlines(&info, &samples, 1);
  }
  jpeg_finish_compress(&info);
  jpeg_destroy_compress(&info);
  return {bytes, bytes + size};
}

std::string MakeJpeg(const Pixel& pixel) { return MakeJpeg({pixel, pixel, pixel, pixel}); }

TEST(ReadPictureFile, LinearisesAndRefusesBrokenFiles) {
  const std::string path = testing::TempDir() + "scene." + std::to_string(getpid());
  std::string error;
  const auto read = [&](const std::string& content) {
    EXPECT_TRUE(android::base::WriteStringToFile(content, path));
    return ReadPictureFile(path, &error);
  };
  const std::string jpeg = MakeJpeg({0, 0x76, 0xFF});
  for (const auto& [good, colour] : {std::pair{"P6\n# note\n1 1\n255\n\x00\x76\xFF"s, Rgb{0, 0.18f, 1}},
                                     {"P6 1 1 1000 \x00\x00\x01\xCF\xFF\xFF"s, {0, 0.18f, 1}},
                                     {jpeg, {0, 0.18f, 1}},
                                     {MakeJpeg({0x76}), {0.18f, 0.18f, 0.18f}}}) {
    const std::optional<Picture> picture = read(good);
    ASSERT_TRUE(picture) << error;
    EXPECT_THAT(picture->pixels.back(), testing::Pointwise(testing::FloatNear(0.01f), colour));
  }
  for (const std::string& bad :
       {""s, "P5 1 1 255 abc"s, "P6 1 1 255"s, "P6 -1 1 255 abc"s, "P6 1 1 70000 abcdef"s, "P6 2 1 255 abcde"s,
        "P6 2000000000 2000000000 255 abc"s, jpeg.substr(0, 40), jpeg.substr(0, jpeg.size() - 20)}) {
    error.clear();
    EXPECT_FALSE(read(bad)) << bad;
    EXPECT_THAT(error, testing::StartsWith(path + ": "));
  }
  std::remove(path.c_str());
  EXPECT_FALSE(ReadPictureFile(path, &error));
  ASSERT_EQ(mkfifo(path.c_str(), 0600), 0);  // would be waited for
  EXPECT_FALSE(ReadPictureFile(path, &error));
  EXPECT_EQ(error, path + ": not a regular file");
  std::remove(path.c_str());
}

TEST(ReadPictureFile, TurnsAPhotoUpright) {
  enum Side { kTop, kBottom, kLeft, kRight };
  constexpr struct {
    Side first_row;  // where these two of the stored picture are seen
    Side first_column;
  } kOrientations[] = {{kTop, kLeft}, {kTop, kRight}, {kBottom, kRight}, {kBottom, kLeft},
                       {kLeft, kTop}, {kRight, kTop}, {kRight, kBottom}, {kLeft, kBottom}};
  // Green in the upper half, red in the left one.
  const std::string jpeg = MakeJpeg({Pixel{255, 255, 0}, {0, 255, 0}, {255, 0, 0}, {0, 0, 0}});
  const std::string path = testing::TempDir() + "upright." + std::to_string(getpid());
  for (char orientation = 1; const auto& [first_row, first_column] : kOrientations) {
    SCOPED_TRACE(int{orientation});
    // One entry: the orientation, which is one short number.
    const std::string exif =
        "\xFF\xE1\0\x22"
        "Exif\0\0"
        "II*\0\x8\0\0\0"
        "\1\0"
        "\x12\1\3\0\1\0\0\0"s +
        orientation++ +
        "\0\0\0"
        "\0\0\0\0"s;
    ASSERT_TRUE(android::base::WriteStringToFile(std::string(jpeg).insert(2, exif), path));
    std::string error;
    const std::optional<Picture> picture = ReadPictureFile(path, &error);
    ASSERT_TRUE(picture) << error;
    EXPECT_EQ(picture->width, first_row == kTop || first_row == kBottom ? 64 : 32);
    for (const Side vertical : {kTop, kBottom}) {
      for (const Side horizontal : {kLeft, kRight}) {
        const int x = picture->width * (horizontal == kLeft ? 1 : 3) / 4;
        const int y = picture->height * (vertical == kTop ? 1 : 3) / 4;
        const Rgb& colour = picture->pixels[y * picture->width + x];
        EXPECT_EQ(colour[0] > 0.5f, first_column == horizontal || first_column == vertical);
        EXPECT_EQ(colour[1] > 0.5f, first_row == horizontal || first_row == vertical);
      }
    }
  }
  std::remove(path.c_str());
}

}  // namespace
}  // namespace imaging_driver
