// The feature switches of one camera's subgraph. A top-level graph makes them once for each camera, from the session,
// the device and the debug properties; the subgraph's builders only read them.
#pragma once

#include <cstdint>
#include <optional>

#include "rezaz/api/algo/data_types/stream_types.h"
#include "rezaz/api/sensor/exposure_mode.h"
#include "rezaz/core/data_types/dump_options.h"

namespace rezaz {

enum class GraphType : uint32_t { kGeneric = 1, kMulticam = 2 };
enum class SubgraphKind : uint32_t { kRealtime = 1, kReprocessing = 2 };
enum class HfrLevel : uint32_t { kNone = 0, kBelow240 = 1, kFrom240 = 2 };

// A switch that is on allows a node; whether it is made also depends on the streams and the device (isp_stages.h).
struct SubgraphConfig {
  // What kind of subgraph it is.
  SubgraphKind subgraph_kind = SubgraphKind::kRealtime;
  bool simple_computer_vision_graph = false;
  bool secure = false;
  rezaz_api::StreamConfigurationMode stream_configuration_mode = rezaz_api::StreamConfigurationMode::kNormal;
  bool simplified_graph = false;  // frames come in batches: constrained high speed, or hfr_raw_streaming
  bool hfr_raw_streaming = false;
  HfrLevel hfr_level = HfrLevel::kNone;
  bool max_resolution_photo_use_case = false;

  // The image processor.
  bool dma_hw_sync_enabled = false;
  bool tuning_enabled = false;
  bool tuning_node_enabled = false;  // with tuning_enabled: dynamic lens shading
  bool ltm_enabled = false;
  bool ltm_post_processing_enabled = false;
  bool ltm_controller_enabled = false;  // the tone curve is adjusted afterwards
  bool ilk_available = false;
  bool ml_aligner_available = false;
  bool raw_to_yuv_output_enabled = false;  // a single stream may come straight from the image pipe
  bool fe_yuv_to_framework_requested = false;
  bool snapshot_exceeding_video_pipeline_enabled = false;
  bool maximum_resolution_based_regions = false;

  // The sensor and what is around it.
  bool dodud_supported = false;
  bool legacy_zavav_sensor_mode_enabled = false;
  bool zavav_sensor_mode_enabled = false;
  bool af_node_enabled = false;
  bool pd_node_enabled = false;
  bool ois_node_enabled = false;
  bool cpi_node_enabled = false;
  bool flash_node_enabled = false;
  bool strobe_controlled_flash_enabled = false;
  bool flicker_processing_enabled = false;

  // Nodes that look at the scene.
  bool face_detection_enabled = false;
  bool scene_detection_enabled = false;
  bool segmentation_node_enabled = false;
  bool segmentation_logging_enabled = false;
  bool roi_tracking_node_enabled = false;
  bool software_focus_value_node_enabled = false;
  int32_t saliency_data_source = 0;  // 0: no saliency

  // Nodes that change the picture.
  bool eis_node_enabled = false;
  bool facestab_node_enabled = false;
  bool rectiface_node_enabled = false;
  bool eaf_node_enabled = false;
  bool blur_refinement_node_enabled = false;
  bool video_bokeh_node_enabled = false;
  bool video_software_denoise_allowed = false;

  // Several cameras.
  bool has_tele_camera = false;
  bool has_reprocessing_input = false;
  bool adaptive_stream_node_enabled = false;
  bool autocal_node_enabled = false;
  bool af_node_instance_sequencer_enabled = false;
  uint32_t multicam_controller_mode = 0;  // 1: the ultra-wide is kept streaming beside a tele that leads
  // Requests are processed in two stages, and retiming ignores the front end's limit of frames in flight.
  bool multicam_controller_flag = false;

  // Debugging.
  DumpOptions cam_data_dump;
  DumpOptions reprocessing_cam_data_dump;
  uint32_t cam_data_dump_mode = 0;
  bool proto_stream_enabled = false;
  bool z3a_network_enabled = false;
  bool z3a_network_backend_core_output = false;
  bool z3a_network_scaler_output = false;
  bool z3a_network_cam_if_output = false;
  bool z3a_network_cam_if_pd_raw_output = false;

  // For graphs of other chips. No graph of this one reads these.
  GraphType graph_type = GraphType::kGeneric;
  bool simple_fe_graph = false;
  bool tnr_align_nm_merge_enabled = false;
  bool scaled_yuv_for_lme_enabled = false;
  bool mcssd_enabled = false;
  bool software_post_sharpen_node_enabled = false;
  bool multiple_cameras_configured = false;

  bool is_reprocessing() const { return subgraph_kind == SubgraphKind::kReprocessing; }
};

// What a top-level graph has found out about a camera. Members are those of SubgraphConfig unless they say otherwise.
struct SubgraphConfigInputs {
  rezaz_api::Range<float> fps_range;
  rezaz_api::StreamConfigurationMode stream_configuration_mode = rezaz_api::StreamConfigurationMode::kNormal;
  bool ltm_enabled = false;
  bool ltm_post_processing_enabled = false;
  bool ltm_controller_enabled = false;
  bool strobe_controlled_flash_enabled = false;
  bool pd_node_enabled = false;
  bool legacy_zavav_sensor_mode_enabled = false;
  bool zavav_sensor_mode_enabled = false;
  uint32_t cam_data_dump_flags = 0;  // a bit for each of the DumpOptions
  uint32_t cam_data_dump_mode = 0;
  bool ilk_available = false;
  bool ml_aligner_available = false;
  bool dodud_supported = false;
  bool multiple_cameras_configured = false;
  bool fe_yuv_to_framework_requested = false;
  bool has_tele_camera = false;
  GraphType graph_type = GraphType::kGeneric;
  SubgraphKind subgraph_kind = SubgraphKind::kRealtime;
  bool dma_hw_sync_default = true;  // unless the property says otherwise
  bool has_reprocessing_input = false;
  bool max_resolution_photo_use_case = false;
  uint32_t multicam_controller_mode = 0;
  bool multicam_controller_flag = false;
  bool af_node_instance_sequencer_enabled = false;
};

// For the graph of a single camera.
SubgraphConfig MakeGenericSubgraphConfig(const SubgraphConfigInputs& inputs, bool hfr_raw_streaming);

// For one physical camera of a logical one.
SubgraphConfig MakeMulticamSubgraphConfig(const SubgraphConfigInputs& inputs,
                                          std::optional<uint8_t> extended_scene_mode, bool secure,
                                          bool simple_computer_vision_graph, bool video_software_denoise_allowed);

// For programs that look at the picture, and for protected sessions: tuning and 3A, and no feature.
SubgraphConfig MakeComputerVisionSubgraphConfig(const SubgraphConfigInputs& inputs, bool simple_computer_vision_graph,
                                                bool secure);

// For sensors that want the front end alone. Reads only the graph type, the flash and the dump of the inputs.
SubgraphConfig MakeSimpleFeSubgraphConfig(const SubgraphConfigInputs& inputs, bool secure);

// The switches that others consult before there is a record.
bool IsFlashNodeAllowed();
bool IsVideoBokehNodeAllowed();

}  // namespace rezaz
