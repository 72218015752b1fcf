// All that is decided about one camera's subgraph when its streams are configured. The builders ask no further
// questions of the session, so every graph that is built from one record has the same nodes.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <set>
#include <string>

#include "rezaz/api/memory/allocator.h"
#include "rezaz/core/backend_ae/tone_adjustment_dump.h"
#include "rezaz/core/subgraphs/isp_stages.h"
#include "rezaz/core/subgraphs/parsed_stream_info.h"
#include "rezaz/core/subgraphs/subgraph_config.h"
#include "rezaz/fabric/graph/graph_configuration.h"
#include "rezaz/utils/camera_mode/guess_camera_mode.h"

namespace rezaz {

class SessionContext;

// What the top-level graph gives.
struct GenericSubgraphArgs {
  std::string name;  // before the name of every node and allocator
  SubgraphConfig subgraph_config;
  std::optional<SubgraphConfig> reprocessing_config = {};  // of a camera whose raw frames may come back
  GraphConfiguration graph_configuration;                  // of this camera alone
  SessionContext* session_context = nullptr;
  std::shared_ptr<Allocator> session_allocator;
  std::shared_ptr<Allocator> statistics_allocator;
  std::set<CameraId> session_camera_ids;
};

struct GenericSubgraphOptions : GenericSubgraphArgs {
  const CameraMetadata* session_params() const {
    return graph_configuration.GetSessionParams(camera_id);
  }  // may be null
  bool is_first_party() const { return IsFirstPartyApp(app_info); }

  DeviceContext* device_context = nullptr;
  CameraId camera_id;
  ParsedStreamInfo parsed_stream_info;
  IspStages stages;

  // The session.
  AppType app_info = AppType::kUnknown;
  CameraMode camera_mode = CameraMode::kDefault;  // no builder asks for it yet
  rezaz_api::Range<float> ae_target_fps_range;
  uint8_t scene_mode = 0;
  uint8_t face_auth_mode = 0;    // 0: none
  bool video_telephony = false;  // no warp margin, and the sensor bins
  bool video_call_power_saving = false;
  bool scene_mode_is_portrait = false;
  bool scene_mode_is_custom = false;
  bool rear_wide_portrait_mode = false;   // the camera only assists another's portrait
  bool video_bokeh_on_rear_wide = false;  // the camera only assists another's video bokeh
  int32_t batch_size = 1;

  // The sensor and the lens.
  bool sensor_binning_requested = false;
  bool specific_aspect_ratio_video = false;
  bool camera_in_session_set = false;  // another camera of the session uses the same sensor
  int32_t sensor_sync_mode = 0;
  float aperture_value = 0;
  bool amberlyn_report_settlement_time = false;

  // Features beyond the stages.
  bool face_detection_enabled = false;
  bool segmentation_enabled = false;
  bool segmentation_consumer_connection = false;
  bool adaptive_stream_enabled = false;
  bool autocal_enabled = false;
  bool always_on_streaming_enabled = false;
  bool video_bokeh_mode = false;
  bool portrait_blur_node_enabled = false;
  bool format_converter_enabled = false;
  bool blending_enabled = false;
  bool nibbe_processing_enabled = false;
  bool rawish_conditional_enabled = false;  // only requests that ask for a video without warp and scalers pay for it
  bool separate_back_end_path = false;      // and it has tuning of its own
  bool large_ml_ae_model = false;
  ToneAdjustmentMode tone_adjustment_mode = ToneAdjustmentMode::kOff;
  int32_t mesh_margin = 0;  // pixels on every side
};

// Also tells the power throttle of the session, the session of formats that it changes, and the calibration of the
// aperture. InvalidArgument for a configuration that the camera cannot serve.
StatusOr<GenericSubgraphOptions> MakeGenericSubgraphOptions(GenericSubgraphArgs args);

// Tells the device's controllers what they must know of the session; they keep it until the next session does the same.
// MakeGenericSubgraphOptions() calls this. A graph that is used again, after other sessions, needs another call.
Status PrepareControllers(const GenericSubgraphOptions& options);

}  // namespace rezaz
