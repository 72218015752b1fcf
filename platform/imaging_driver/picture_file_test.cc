#include "platform/imaging_driver/picture_file.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdio>

#include <jpeglib.h>

#include "platform/android/utils.h"

namespace imaging_driver {
namespace {

using namespace std::string_literals;

// 64 x 32 pixels of one colour.
std::string MakeJpeg(std::vector<uint8_t> pixel) {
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
  info.input_components = pixel.size();
  info.in_color_space = pixel.size() == 1 ? JCS_GRAYSCALE : JCS_RGB;
  jpeg_set_defaults(&info);
  jpeg_set_quality(&info, 100, TRUE);
  jpeg_start_compress(&info, TRUE);
  std::vector<uint8_t> row;
  for (size_t x = 0; x < info.image_width; ++x) row.insert(row.end(), pixel.begin(), pixel.end());
  for (uint8_t* samples = row.data(); info.next_scanline < info.image_height;) jpeg_write_scanlines(&info, &samples, 1);
  jpeg_finish_compress(&info);
  jpeg_destroy_compress(&info);
  return {bytes, bytes + size};
}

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
}

}  // namespace
}  // namespace imaging_driver
