#include "rezaz/api/image/usage.h"

#include <gtest/gtest.h>

namespace rezaz {
namespace {

TEST(UsageTest, CpuUseIsANumberAndReprocessingIsTwoBits) {
  const std::pair<uint64_t, uint64_t> kCases[] = {
      {0x2, kUsageCpuReadRarely},
      {0x23, kUsageCpuReadOften | kUsageCpuWriteRarely},
      {0x20030, kUsageCameraOutput | kUsageCpuWriteOften},
      {0x60000, kUsageCameraOutput | kUsageCameraInput | kUsageCameraReprocessing},
      {0x20000800, kUsageNoCompression | kUsageDisplay},
  };
  for (const auto& [platform_usage, usage] : kCases) {
    EXPECT_EQ(ConvertUsageFromZchToRezaz(platform_usage | 0x800000), usage);
    EXPECT_EQ(ConvertUsageFromRezazToZch(usage), platform_usage);
  }
  EXPECT_EQ(GrallocUsageToString(kUsageCpuReadOften | kUsageDisplay | 0x400), "CpuReadOften|Display|0x400");
}

}  // namespace
}  // namespace rezaz
