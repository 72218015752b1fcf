// Turns a frame's white-balance grids, crop, and faces or touch region into the input of the white-balance algorithm.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "platform/algorithms/z3a/parsed_inputs.h"
#include "rezaz/api/memory/allocator.h"
#include "rezaz/api/memory/exposure_set.h"
#include "rezaz/api/status/status.h"
#include "rezaz/utils/three_a/algo_parsers/frame_skip_director.h"

namespace rezaz {

// Anything may be missing.
struct AwbParserInput : ThreeAInputHead {
  int64_t stats_frame_number = 0;
  std::shared_ptr<ExposureSet<std::shared_ptr<rezaz_api::ExposureStatistics>>> stats;
  std::shared_ptr<rezaz_api::FaceDetectData> face_detection;
  // No caller gives these two yet.
  std::optional<NormalizedCrop> tracked_roi;  // of the tracking frame
  std::optional<RectF> crop_override;         // active-array pixels
};

struct AwbParseOptions {
  uint8_t region_mode = 0;  // the session's face_auth_mode; touch regions count in modes 1 and 2
  const rezaz_api::SensorModeInfo* sensor_mode = nullptr;  // required
  bool multi_exposure = false;                             // parse the long exposure too; off in every graph
  RectF tracking_frame;                                    // sensor-output pixels; see MakeStatsGridRoi
  // Grids are filled every so many frames: at other frame rates, at a fixed 60, and at 15 to 60.
  AwbParsingPeriods grid_parse_periods{1, 1, 1};
};

// Values of ParsedAwbSimpleStatistics::parse_state.
inline constexpr uint32_t kAwbGridParsed = 0;
inline constexpr uint32_t kAwbGridSkipped = 1;

// A subclass knows the layout of one chip. One for each camera; not thread-safe.
class AwbInputParser {
 public:
  explicit AwbInputParser(bool allow_skip_at_60fps);
  virtual ~AwbInputParser() = default;

  // Statistics that are missing or unreadable leave `bg_stats` absent. The grids, of 276 KB each, come from the
  // allocator, which must outlive the result; null is allowed but slower.
  StatusOr<std::shared_ptr<ParsedAwbInput>> Parse(const AwbParserInput& input, const AwbParseOptions& options,
                                                  Allocator* allocator);

 protected:
  // Fill all of the grid but its capacity; it is not initialised. InvalidArgument when the hardware's buffer cannot be
  // read.
  virtual Status ParseBgStats(const rezaz_api::CommonPixelGridStatistics& grid_stats,
                              ParsedAwbSimpleStatistics::Grid& grid) const = 0;
  virtual Status ParseWindowBgStats(const rezaz_api::CommonPixelGridStatistics& grid_stats, size_t window_index,
                                    ParsedAwbSimpleStatistics::Grid& grid) const = 0;

 private:
  struct BgStatsContext;

  StatusOr<ParsedAwbInput::Stats> ParseStats(const AwbParserInput& input, const AwbParseOptions& options,
                                             Allocator* allocator, bool skip_grid) const;
  // Without an index, of the whole frame.
  StatusOr<BgStatsRecord> BuildBgStatsRecord(const BgStatsContext& context, std::optional<size_t> window_index) const;
  StatusOr<ParsedAwbStatsStorage> ParseAwbGridStats(const rezaz_api::CommonPixelGridStatistics& stats,
                                                    const BgStatsContext& context,
                                                    std::optional<size_t> window_index) const;

  FrameSkipDirector skip_director_;
  const bool allow_skip_at_60fps_;
  const bool force_no_skip_;
};

}  // namespace rezaz
