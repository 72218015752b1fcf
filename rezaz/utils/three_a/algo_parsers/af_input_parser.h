// Turns a frame's contrast, motion, regions and subjects into the input of the focus algorithm, with every rectangle
// but the request's own regions in the sensor-output pixels in which the statistics are measured.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "platform/algorithms/z3a/parsed_inputs.h"
#include "rezaz/api/status/status.h"

namespace rezaz {

// How the active array relates to what the statistics engine sees in a focus session, which must have a sensor mode.
struct AfGeometry {
  explicit AfGeometry(const AfConfigData& config);

  RectF ToSensorOutput(const RectF& rect) const;
  RectF ToActiveArray(const RectF& rect) const;
  Point origin() const;

  Size active_array_size;
  Size output_size;
  Point binning;
  RectF sensor_crop;  // active-array pixels
};

// A subclass knows the layout of one chip.
class AfInputParser {
 public:
  AfInputParser();
  virtual ~AfInputParser() = default;

  // Replaces `input.parsed_af` with what the newest frame holds, leaving absent what is missing or unreadable. An input
  // without a frame is fatal.
  Status Parse(AfInput& input_data, const AfConfigData& config) const;

  // For an algorithm that wants the brightness too. InvalidArgument when the hardware's buffer cannot be read.
  virtual StatusOr<std::vector<uint32_t>> ParseLumaHistogram(const rezaz_api::RgbyHistogram& stats) const = 0;

 protected:
  // These fail with InvalidArgument when the hardware's buffer cannot be read. The targets have their sizes.
  // Null from a chip that gives no contrast this way.
  virtual StatusOr<std::unique_ptr<CdafCommonRecord>> ParseCdafCommonROIStats(
      const rezaz_api::CdafCommonStatistics& stats, const rezaz_api::CdafMetaDataV1& metadata) const = 0;
  virtual Status ParseMotionMeteringStats(const rezaz_api::MotionMeteringStats& stats,
                                          std::span<uint16_t> cells) const = 0;
  virtual Status ParseCdafRoiStats(const rezaz_api::CdafCommonStatistics& stats, int32_t values_per_region,
                                   std::span<CdafRegionValues> regions) const = 0;

  // For ParseCdafCommonROIStats; it calls ParseCdafRoiStats.
  StatusOr<CdafPrimaryRegion> ParsePrimaryRoi(const rezaz_api::CdafCommonStatistics& stats,
                                              const rezaz_api::CdafMetaDataV1& metadata) const;

 private:
  std::unique_ptr<ParsedMotionStats> ParseMotion(const AfSynchronizedInput& frame) const;
  std::unique_ptr<CdafCommonRecord> ParseContrast(const AfSynchronizedInput& frame) const;

  const bool parse_af_rois_;
};

}  // namespace rezaz
