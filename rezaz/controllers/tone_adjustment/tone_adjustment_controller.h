// Changes a frame's local tone mapping after it was computed, by what exposure knows of the scene. For the back-end
// exposure node.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>

#include "platform/algorithms/z3a/algo_records.h"
#include "platform/algorithms/z3a/parsed_inputs.h"
#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/tuning/local_tone_mapping_data_v1.h"
#include "rezaz/utils/tuning/tuning_utils.h"

namespace rezaz {

class Allocator;

// Any pointer but `ltm_data` may be null. This program's controller reads only that and `tone_tag_floats`.
struct ToneAdjustmentInput {
  rezaz_api::StreamMode stream_mode = rezaz_api::StreamMode::kStillPreview;
  TuningStreamConfig tuning_stream_color;
  uint32_t shared_tone_setting = 0;
  std::shared_ptr<rezaz_api::ExposureStatistics> exposure_stats;
  std::shared_ptr<ParsedRgbyHistogram> rgby_histogram;
  std::shared_ptr<AeBrightness> ae_brightness;
  std::shared_ptr<AlgoResult> ae_algo_result;
  std::shared_ptr<ZovaAeOutput> zova_ae_output;
  std::shared_ptr<AeLedInfluence> ae_frame_record;
  float f_number = 0;
  int32_t min_iso = 0;
  std::optional<int32_t> tone_tag_value;                // the request's kNibbeType
  std::optional<std::array<float, 3>> tone_tag_floats;  // its kNibbeAura, filled up with zeros
  std::shared_ptr<TuningPoint> tuning_point;
  std::shared_ptr<LocalToneMappingDataV1> ltm_data;  // shared with other nodes: not to be changed
};

// Of one camera in one session. Not thread-safe.
class ToneAdjustmentContext {
 public:
  virtual ~ToneAdjustmentContext() = default;
  virtual StatusOr<std::shared_ptr<LocalToneMappingDataV1>> Process(const ToneAdjustmentInput& input) = 0;
};

class ToneAdjustmentController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kToneAdjustment;

  // Not read by this program's controller.
  struct ContextOptions {
    bool dehaze = false;
    bool from_tuning = false;  // each input has a tuning point
    std::shared_ptr<Allocator> allocator;
  };
  virtual StatusOr<std::unique_ptr<ToneAdjustmentContext>> CreateContext(const ContextOptions& options) = 0;
};

}  // namespace rezaz
