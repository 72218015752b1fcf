/*
 * Copies one padded 4 x 2 image into three chroma layouts and compares whole buffers, so swapped
 * chroma and copied padding both show.
 */
#include "rezaz_hwl/conversion/yuv_planes.h"

#include <gtest/gtest.h>

#include <string>

namespace rezaz {
namespace {

TEST(CopyYuvPlanesTest, CbAndCrKeepTheirMeaningInEveryLayout) {
  std::string source = "abcd..efgh..VUvu..";  // 4 x 2, rows of 6 bytes, Cr first
  const android_ycbcr from = {&source[0], &source[13], &source[12], 6, 6, 2};
  const struct {
    int cb, cr;
    size_t step;
    const char* expected;
  } kCases[] = {{9, 8, 2, "abcdefghVUvu#"}, {8, 9, 2, "abcdefghUVuv#"}, {8, 10, 1, "abcdefghUuVv#"}};
  for (const auto& c : kCases) {
    // The image fills 8 + 4 bytes, so the thirteenth must stay '#'.
    std::string out(13, '#');
    CopyYuvPlanes(from, {&out[0], &out[c.cb], &out[c.cr], 4, 2 * c.step, c.step}, 4, 2);
    EXPECT_EQ(out, c.expected);
  }
}

}  // namespace
}  // namespace rezaz
