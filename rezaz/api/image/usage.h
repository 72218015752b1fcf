// Who uses a buffer and how, as bits. They differ from the platform's: convert, never cast.
#pragma once

#include <cstdint>
#include <string>

namespace rezaz {

inline constexpr uint64_t kUsageCpuReadRarely = 1 << 0;
inline constexpr uint64_t kUsageCpuReadOften = 1 << 1;
inline constexpr uint64_t kUsageGpuTexture = 1 << 2;
inline constexpr uint64_t kUsageGpuRenderTarget = 1 << 3;
inline constexpr uint64_t kUsageDisplay = 1 << 4;
inline constexpr uint64_t kUsageProtected = 1 << 5;
inline constexpr uint64_t kUsageVideoEncoder = 1 << 6;
inline constexpr uint64_t kUsageCameraOutput = 1 << 7;
inline constexpr uint64_t kUsageCameraInput = 1 << 8;
inline constexpr uint64_t kUsageCameraReprocessing = 1 << 9;  // both camera bits of the platform
inline constexpr uint64_t kUsageCpuWriteRarely = 1 << 14;
inline constexpr uint64_t kUsageCpuWriteOften = 1 << 15;
inline constexpr uint64_t kUsageJpegInput = 1 << 30;
inline constexpr uint64_t kUsageNoCompression = uint64_t{1} << 52;

// From and to the platform's bits. Bits without a counterpart are dropped, and "often" wins over "rarely".
uint64_t ConvertUsageFromZchToRezaz(uint64_t platform_usage);
uint64_t ConvertUsageFromRezazToZch(uint64_t usage);

// "CpuReadOften|Display", unknown bits as one hexadecimal number, "0" for none.
std::string GrallocUsageToString(uint64_t usage);

}  // namespace rezaz
