// What a phase-detection engine is told about its camera and about each frame.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "rezaz/api/algo/data_types/segmentation_mask_view.h"
#include "rezaz/api/algo/data_types/statistics_types.h"
#include "rezaz/api/calibration_data/calibration_data.h"
#include "rezaz/api/math/geometry.h"
#include "rezaz/api/memory/image.h"
#include "rezaz/api/metadata/camera_metadata.h"
#include "rezaz/api/sensor/sensor_mode.h"
#include "rezaz/api/sensor/sensor_properties.h"
#include "rezaz/api/statistics/pdaf_types.h"
#include "rezaz/api/time/time.h"
#include "rezaz/core/data_types/focus_payloads.h"

namespace rezaz {

// How a sensor's phase detection comes, which decides about the engine.
enum class PhaseDetectionSolutionType : uint32_t { kDual = 1, kSparse = 2, kQuad = 3 };

// Of a sensor mode: SensorStaticProperties::pd_pipeline_kind.
inline constexpr int32_t kPdDataInterleaved = 0;
inline constexpr int32_t kPdDataSynchronised = 2;  // sparse, but with the exposure of its frame, for the library
inline constexpr int32_t kPdDataInterleavedHdr = 3;

// One direction's image, and the factory's maps for it.
struct PdStreamCalibration {
  Size pd_image_size;           // before the views are separated
  uint32_t row_padding = 0;     // bytes
  PdafCalibration calibration;  // without maps when the module has none of that kind
};

struct PhaseDetectionSpec {
  std::string sensor_name;
  rezaz_api::BinningFactor sensor_binning_factor;
  Size sensor_output_size;
  Size bayer_image_size;  // in whose pixels the windows are
  int32_t pd_data_type = kPdDataInterleaved;
  int32_t pd_bit_depth = 10;
  uint32_t thessa_capability = 1;  // how much the results may be used for
  int32_t frame_scale_base = 100;  // the sensitivity at a total gain of 1
  rezaz_api::SensorPdFormat format;
  PdStreamCalibration horizontal;
  std::optional<PdStreamCalibration> vertical;
  AutoFocusCalibration focus;
};

// This program's controllers do not read af_state.
struct PerFrameInfo {
  uint32_t frame_parameter = 0;  // the request's id
  int32_t real_time_fps = 30;
  float brightness = 0;
  float second_ae_value = -1;
  float scale_factor = 1;  // the total gain
  Duration frame_time;     // for which it was exposed
  ActuatorPosition lens_position = ActuatorPosition();
  std::shared_ptr<SegmentationMaskView> person_probability_mask;
  std::shared_ptr<SegmentationMaskView> class_mask;
  std::shared_ptr<SegmentationMaskView> class_probability_mask;
  std::shared_ptr<const CameraMetadata> metadata;  // of the request
  uint8_t af_state = 0;
  std::optional<rezaz_api::PdafRoi> roi_override;  // around a face
  float selection_value = 0;                       // the zoom
  int64_t start_of_exposure = 0;                   // boot clock, ns
};

// This program's controllers do not read vsync_offset.
struct PdImageSet {
  std::shared_ptr<Image> horizontal;
  std::shared_ptr<Image> vertical;  // may be null
  int64_t start_of_exposure = 0;    // boot clock, ns
  int64_t vsync_offset = 0;         // ns
};

using PdResultsOr = StatusOr<std::unique_ptr<rezaz_api::PdafStatsResults>>;

}  // namespace rezaz
