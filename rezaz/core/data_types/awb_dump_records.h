// What the white-balance node puts into the tuning records of a data dump. The records' names are repeated where these
// are written (awb_result_copies.cc) and read (cam_data_dump_node.cc, and the chips' controllers of the data dump).
#pragma once

#include <string>

#include "rezaz/api/algo/data_types/three_a_types.h"
#include "rezaz/api/metadata/opaque_metadata.h"

namespace rezaz {

// The record "AutoWhiteBalance".
struct AwbDumpSummary : OpaqueMetadata {
  rezaz_api::ColorCorrectionTransformParams color_correction;
  WhiteBalanceConfig gains;
};

// The records "AutoWhiteBalanceBgStats" and "AutoWhiteBalanceDebugBlob".
struct AwbDumpBlob : OpaqueMetadata {
  std::string bytes;
};

}  // namespace rezaz
