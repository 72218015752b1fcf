// Turns a frame's statistics, sensor properties, regions and faces into the input of the exposure algorithm.
#pragma once

#include <cstdint>
#include <limits>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "platform/algorithms/z3a/parsed_inputs.h"
#include "rezaz/api/memory/exposure_set.h"
#include "rezaz/api/status/status.h"
#include "rezaz/utils/three_a/algo_parsers/frame_skip_director.h"

namespace rezaz {

// What the parser gets of one frame; the algorithm gets an AeSynchronizedInput. Anything may be missing. Rectangles are
// in pixels of the sensor mode's active array.
struct AeSynchronizedInputs {
  std::shared_ptr<rezaz_api::SensorPerFrameProperties> sensor_properties;
  std::optional<RectF> crop_roi;                  // what the picture shows, in place of the request's crop region
  std::optional<RectF> eis_crop_roi_with_margin;  // what the next statistics should cover
  std::shared_ptr<ExposureSet<std::shared_ptr<rezaz_api::ExposureStatistics>>> exposure_stats;
  std::shared_ptr<rezaz_api::MotionMeteringStats> motion_stats;
  std::shared_ptr<rezaz_api::FaceDetectData> face_detection;
  std::optional<int64_t> soe_timestamp;
};

struct AeParserInput : ThreeAInputHead {
  const std::vector<MeteringRegion>* regions_view = nullptr;
  bool fps_range_changed = false;                                            // keeps the frame from being skipped
  std::vector<SynchronizedFrame<AeSynchronizedInputs>> synchronized_inputs;  // the last is parsed
};

struct AeParseContext {
  const rezaz_api::SensorModeInfo* sensor_mode = nullptr;  // required
  Size stats_image_size;
  uint8_t parse_mode = 0;  // the session's face_auth_mode; in modes 1 and 2 no frame is skipped
  float cap_ae_crop_window_at_high_zoom_level = std::numeric_limits<float>::max();
};

// A subclass knows the layout of one chip. One for each camera; not thread-safe.
class AeInputParser {
 public:
  // `work_record` is not owned and must outlive the results, whose grids lie in it. While an earlier result still holds
  // it, as when the algorithm lags behind, the parser adds records of its own.
  explicit AeInputParser(AeStatsWorkRecord* work_record);
  virtual ~AeInputParser() = default;

  // What is missing or unreadable stays absent in the result. Fails without a frame, for a sensor mode without size or
  // binning, and for a negative saturation level.
  StatusOr<std::shared_ptr<AeAlgoInput>> Parse(const AeParserInput& input, const AeParseContext& context);

  // Null when the statistics have none. Needs no work record.
  std::unique_ptr<ParsedRgbyHistogram> ParseRgbyHistograms(const rezaz_api::ExposureStatistics& stats) const;

 protected:
  // The targets have their sizes. InvalidArgument when the hardware's buffer cannot be read.
  virtual Status ParseMotionStats(const rezaz_api::MotionMeteringStats& stats,
                                  std::span<uint16_t> target_buffer) const = 0;
  virtual Status ParseFlickerStats(const rezaz_api::FlickerStatistics& stats, std::span<uint32_t> samples) const = 0;
  virtual Status ParseRgbyHistogram(const rezaz_api::RgbyHistogram& stats,
                                    ParsedRgbyHistogram::Region& histogram) const = 0;
  virtual Status ParseExposureGridStats(const rezaz_api::CommonPixelGridStatistics& stats, int16_t dark_level,
                                        int16_t saturation, ParsedGridStats& grid) const = 0;
  virtual Status ParseXyDiffSums(const rezaz_api::CommonPixelGridStatistics& stats,
                                 std::array<Plane<uint32_t>, 2>& sums) const = 0;

 private:
  class WorkRecords;

  bool ShouldSkip(const AeParserInput& input, const AeParseContext& context);
  std::unique_ptr<ParsedMotionStats> ParseMotion(const AeSynchronizedInputs& frame) const;
  std::unique_ptr<ParsedAeFlickerStats> ParseFlicker(const AeSynchronizedInputs& frame,
                                                     const AeParseContext& context) const;
  Status ParseExposures(const AeSynchronizedInputs& frame, uint32_t exposure_count, AeAlgoInput& parsed) const;
  Status ParseExposureStats(const rezaz_api::ExposureStatistics& stats, ParsedSpatialStats& record) const;
  Status ParseRoi(const AeParserInput& input, const AeSynchronizedInputs& frame, const AeParseContext& context,
                  AeAlgoInput& parsed) const;
  std::optional<float> GetCappedRoiScale(const CameraMetadata* settings, float cap) const;
  void LogRoi(std::string_view label, const RectF& rect, bool in_active_array = false) const;

  const std::shared_ptr<WorkRecords> work_records_;  // shared with the results
  FrameSkipDirector skip_director_;
  std::optional<int32_t> exposure_compensation_;  // of the last request

  const bool use_pre_lsc_stats_;
  const bool per_exposure_source_off_;  // the primary exposure's statistics stand for all exposures
  const bool skip_ae_;
  const bool force_no_skip_ae_;
  const bool parse_ae_rois_;
  const bool parse_ae_face_landmarks_;
  const bool parse_xy_diff_sums_;
  const bool enable_roi_logs_;
};

}  // namespace rezaz
