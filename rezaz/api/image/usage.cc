#include "rezaz/api/image/usage.h"

#include <fmt/format.h>

#include <vector>

#include "rezaz/api/strings/strings.h"

namespace rezaz {
namespace {

struct UsageBit {
  const char* name;
  uint64_t bit;
  uint64_t platform_value;
  uint64_t platform_field = platform_value;  // the bits that hold the value
};

// The platform keeps CPU use as two numbers, in which "often" has the bits of "rarely" and one more.
constexpr uint64_t kCpuReadField = 0xF;
constexpr uint64_t kCpuWriteField = 0xF0;

constexpr UsageBit kUsageBits[] = {
    {"CpuReadRarely", kUsageCpuReadRarely, 0x2, kCpuReadField},
    {"CpuReadOften", kUsageCpuReadOften, 0x3, kCpuReadField},
    {"GpuTexture", kUsageGpuTexture, 0x100},
    {"GpuRenderTarget", kUsageGpuRenderTarget, 0x200},
    {"Display", kUsageDisplay, 0x800},
    {"Protected", kUsageProtected, 0x4000},
    {"VideoEncoder", kUsageVideoEncoder, 0x10000},
    {"CameraOutput", kUsageCameraOutput, 0x20000},
    {"CameraInput", kUsageCameraInput, 0x40000},
    {"CameraReprocessing", kUsageCameraReprocessing, 0x60000},
    {"CpuWriteRarely", kUsageCpuWriteRarely, 0x20, kCpuWriteField},
    {"CpuWriteOften", kUsageCpuWriteOften, 0x30, kCpuWriteField},
    {"JpegInput", kUsageJpegInput, 0x40000000},
    {"NoCompression", kUsageNoCompression, 0x20000000},
};

}  // namespace

uint64_t ConvertUsageFromZchToRezaz(uint64_t platform_usage) {
  uint64_t usage = 0;
  for (const UsageBit& entry : kUsageBits) {
    if ((platform_usage & entry.platform_field) == entry.platform_value) usage |= entry.bit;
  }
  return usage;
}

uint64_t ConvertUsageFromRezazToZch(uint64_t usage) {
  uint64_t platform_usage = 0;
  for (const UsageBit& entry : kUsageBits) {
    if (usage & entry.bit) platform_usage |= entry.platform_value;
  }
  return platform_usage;
}

std::string GrallocUsageToString(uint64_t usage) {
  if (usage == 0) return "0";
  std::vector<std::string> names;
  for (const UsageBit& entry : kUsageBits) {
    if (usage & entry.bit) names.emplace_back(entry.name);
    usage &= ~entry.bit;
  }
  if (usage != 0) names.push_back(fmt::format("{:#x}", usage));
  return StrJoin(names, "|");
}

}  // namespace rezaz
