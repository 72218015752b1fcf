// What a request asks of the development of its raw image; and, on the way back, what was applied.
#pragma once

#include <cstdint>

#include "rezaz/api/tuning/tonemap_config.h"

namespace rezaz {

enum class ProcessingMode : uint32_t { kOff = 0, kFast = 1, kHighQuality = 2, kZeroShutterLag = 3 };

struct RawToYuvRequestSettings {
  ProcessingMode edge_mode = ProcessingMode::kHighQuality;
  ProcessingMode noise_reduction_mode = ProcessingMode::kHighQuality;
  TonemapConfig tonemap;

  friend bool operator==(const RawToYuvRequestSettings&, const RawToYuvRequestSettings&) = default;
};

}  // namespace rezaz
