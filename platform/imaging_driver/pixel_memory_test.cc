#include "platform/imaging_driver/pixel_memory.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <fstream>

namespace imaging_driver {
namespace {

size_t MappedBytes() {
  size_t pages = 0;
  std::ifstream("/proc/self/statm") >> pages;
  return pages * sysconf(_SC_PAGESIZE);
}

TEST(PixelMemory, ServesTheNextImageAndKeepsOnlyPartOfWhatManyGiveBack) {
  constexpr size_t kPixels = 8 << 20;
  constexpr size_t kImages = 64;
  uintptr_t places[2];
  for (uintptr_t& place : places) {
    const Pixels image(kPixels);
    place = reinterpret_cast<uintptr_t>(image.data());
  }
  EXPECT_EQ(places[0], places[1]);
  const size_t before = MappedBytes();
  {
    std::vector<Pixels> images;
    for (size_t i = 0; i < kImages; ++i) images.emplace_back(kPixels);
    EXPECT_GE(MappedBytes(), before + (kImages - 1) * kPixels * sizeof(uint16_t));
  }
  EXPECT_LT(MappedBytes(), before + kImages / 2 * kPixels * sizeof(uint16_t));
}

}  // namespace
}  // namespace imaging_driver
