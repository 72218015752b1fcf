// What the white-balance node puts into the tuning records of a data dump, each under its name.
#pragma once

#include <string>

#include "rezaz/api/algo/data_types/three_a_types.h"
#include "rezaz/api/metadata/opaque_metadata.h"

namespace rezaz {

inline constexpr char kAwbDumpSummary[] = "AutoWhiteBalance";
struct AwbDumpSummary : OpaqueMetadata {
  rezaz_api::ColorCorrectionTransformParams color_correction;
  WhiteBalanceConfig gains;
};

// Both become files, and no part of the tuning debug record.
inline constexpr char kAwbDumpStatistics[] = "AutoWhiteBalanceBgStats";
inline constexpr char kAwbDumpDebugBlob[] = "AutoWhiteBalanceDebugBlob";
struct AwbDumpBlob : OpaqueMetadata {
  std::string bytes;
};

}  // namespace rezaz
