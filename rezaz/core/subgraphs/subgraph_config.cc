/*
 * Turns what a top-level graph knows of a camera, together with the debug properties, into one
 * SubgraphConfig. The helpers build in layers: base values, then session values, then those of a
 * full graph. Each public maker starts from the layer it needs and overwrites single members
 * afterwards, so the order of assignments decides which value stays. A property read with Get()
 * brings its own default, while Find().value_or() lets the session supply the default and still
 * lets a property that is set win.
 */
#include "rezaz/core/subgraphs/subgraph_config.h"

#include "platform/android/metadata/camera_metadata.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/feature_properties.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/properties/three_a_properties.h"

namespace rezaz {
namespace {

// The pointer to member lets one loop fill any bool of the record, so a switch that depends on
// nothing but its property needs a table row and no code.
struct Switch {
  bool SubgraphConfig::* member;
  Property<bool> property;
};

// Of every full graph.
constexpr Switch kSwitches[] = {
    {&SubgraphConfig::tuning_enabled, kForceTuningOn},
    {&SubgraphConfig::ois_node_enabled, {"vendor.camera.debug.force_ois_on", true, "the optical stabiliser's node"}},
    {&SubgraphConfig::face_detection_enabled, kEnableFaceDetection},
    {&SubgraphConfig::software_focus_value_node_enabled,
     {"vendor.camera.debug.enable_software_focus_value_node", true, "focus values computed from the picture"}},
};

// Of full graphs that take their frames one at a time; off in batches.
constexpr Switch kFeatureSwitches[] = {
    {&SubgraphConfig::eis_node_enabled, kForceEisOn},
    {&SubgraphConfig::facestab_node_enabled, kForceFacestabOn},
    {&SubgraphConfig::eaf_node_enabled, kForceEafOn},
    {&SubgraphConfig::blur_refinement_node_enabled, kForceBlurRefinementOn},
    {&SubgraphConfig::scene_detection_enabled, {"vendor.camera.debug.enable_scene_detection", true, "scene detection"}},
    {&SubgraphConfig::cpi_node_enabled, {"vendor.camera.debug.force_cpi_node_on", true, "the camera-parameter node"}},
    {&SubgraphConfig::rectiface_node_enabled,
     {"vendor.camera.debug.force_rectiface_node_on", true, "face rectification"}},
    {&SubgraphConfig::adaptive_stream_node_enabled,
     {"vendor.camera.debug.force_adaptive_stream_node_on", true, "the adaptive-stream node"}},
    {&SubgraphConfig::segmentation_logging_enabled,
     {"vendor.camera.debug.enable_segmentation_logging", false, "segmentation logs its masks"}},
    {&SubgraphConfig::snapshot_exceeding_video_pipeline_enabled,
     {"vendor.camera.debug.enable_snapshot_exceeding_video_pipeline", true,
      "a path of its own for a JPEG that is larger than the video"}},
    {&SubgraphConfig::proto_stream_enabled,
     {"vendor.camera.debug.proto_stream_enabled", false, "BLOB and unknown YUV streams carry data, not pictures"}},
    {&SubgraphConfig::maximum_resolution_based_regions,
     {"vendor.camera.debug.maximum_resolution_based_regions", false, "regions count in the maximum-resolution array"}},
    {&SubgraphConfig::scaled_yuv_for_lme_enabled,
     {"vendor.camera.debug.enable_scaled_yuv_for_lme", false,
      "no effect on this chip (a scaled picture for motion estimation)"}},
    {&SubgraphConfig::mcssd_enabled,
     {"vendor.camera.debug.enable_mcssd", true, "no effect on this chip (detection of bodies and pets)"}},
};

// Of every graph.
constexpr Switch kDebugGuiSwitches[] = {
    {&SubgraphConfig::z3a_network_backend_core_output,
     {"vendor.camera.debug.z3a_network.isp_output.backend_core_output", false,
      "the debug GUI sees the back end's YUV"}},
    {&SubgraphConfig::z3a_network_scaler_output,
     {"vendor.camera.debug.z3a_network.isp_output.scaler_output", false,
      "the debug GUI sees the preview and the video"}},
    {&SubgraphConfig::z3a_network_cam_if_output,
     {"vendor.camera.debug.z3a_network.isp_output.cam_if_output", false,
      "the debug GUI sees the raw image, where the session has a RAW stream"}},
    {&SubgraphConfig::z3a_network_cam_if_pd_raw_output,
     {"vendor.camera.debug.z3a_network.isp_output.cam_if_pd_raw_output", false,
      "the debug GUI sees the phase-detection image"}},
};

// Read with Find(), so when the property is unset the value comes from dma_hw_sync_default of the
// inputs and not from the default written here.
constexpr Property<bool> kDmaHwSync{"vendor.camera.debug.force_dma_hw_sync_on", true,
                                    "blocks read while their producer writes; a logical camera has its own default"};
constexpr Property<bool> kAutofocus{"vendor.camera.debug.force_af_on", true, "the autofocus nodes"};
constexpr Property<bool> kFlash{"vendor.camera.debug.force_flash_on", true, "the flash node"};
// Read in two ways: MakeSessionConfig uses the default given here, and the multicam maker replaces
// that result with one whose default is true.
constexpr Property<bool> kAutocal{"vendor.camera.debug.enable_autocal_node", false,
                                  "calibration between cameras; true by default for a logical camera"};
constexpr Property<bool> kSegmentation{"vendor.camera.debug.force_segmentation_node_on", true,
                                       "segmentation below 60 frames a second"};
constexpr Property<bool> kHighPowerSegmentation{"vendor.camera.debug.enable_high_power_segmentation", false,
                                                "segmentation from 60 frames a second on"};
constexpr Property<bool> kRoiTracking{"vendor.camera.debug.enable_roi_tracking_node", true,
                                      "tracking of regions; false by default at high speed"};
constexpr Property<bool> kVideoBokeh{"vendor.camera.debug.enable_video_bokeh_node", true, "video bokeh"};
constexpr Property<bool> kSoftwarePostSharpen{"vendor.camera.debug.enable_software_post_sharpen_node", true,
                                              "no effect on this chip (sharpening in software)"};
constexpr Property<bool> kBypassTnr{"vendor.camera.debug.bypass_tnr_align_nm_merge", false,
                                    "no effect on this chip (temporal denoise without alignment and merge)"};
// The default that counts is the secure argument of MakeComputerVisionSubgraphConfig, because the
// property is read with Find().
constexpr Property<bool> kOutputFromRawToYuv{"vendor.camera.debug.output_from_raw_to_yuv_enabled", true,
                                             "a computer-vision graph with one stream needs no scaler and does not "
                                             "zoom; false by default but for secure streams"};
constexpr Property<int32_t> kDebugGuiNetwork{"vendor.camera.debug.z3a_network", 0,
                                             "above 0: the 3A debug GUI is served"};
constexpr Property<int32_t> kSaliencyDataSource{"vendor.camera.debug.saliency_data_source", 1, "0: no saliency node"};
constexpr Property<int32_t> kReprocessingDumpFlags{"vendor.camera.debug.reprocessing_cam_data_dump_flags", 0,
                                                   "what is dumped of reprocessed frames; also with \"persist.\""};

// Compared with the lower end of the frame rate range, whereas kHighestSpeedFps is compared with
// the upper end.
constexpr float kHighPowerFps = 60;
constexpr float kHighestSpeedFps = 240;

// Overwrites each listed member whatever it held before, so anything that must override a table
// has to be assigned after this call. The array reference lets the compiler deduce the row count,
// which keeps tables of different lengths usable.
template <size_t kCount>
void Read(const Switch (&switches)[kCount], SubgraphConfig& config) {
  for (const Switch& row : switches) config.*row.member = row.property.Get();
}

// What all flavours have.
SubgraphConfig MakeBaseConfig(const SubgraphConfigInputs& inputs) {
  SubgraphConfig config;
  config.graph_type = inputs.graph_type;
  config.dma_hw_sync_enabled = kDmaHwSync.Find().value_or(inputs.dma_hw_sync_default);
  // Stays true for the computer vision and simple front end graphs; a full graph replaces it with
  // the value of kForceTuningOn from kSwitches.
  config.tuning_enabled = true;
  config.tnr_align_nm_merge_enabled = !kBypassTnr.Get();
  config.strobe_controlled_flash_enabled = inputs.strobe_controlled_flash_enabled;
  config.cam_data_dump = DumpOptions::FromBitMap(inputs.cam_data_dump_flags);
  config.cam_data_dump_mode = inputs.cam_data_dump_mode;
  // The debug GUI's output switches are read below even when this is false, so they alone do not
  // tell that the GUI is served.
  config.z3a_network_enabled = kDebugGuiNetwork.Get() > 0;
  Read(kDebugGuiSwitches, config);
  return config;
}

// What all but the simple front end have.
SubgraphConfig MakeSessionConfig(const SubgraphConfigInputs& inputs) {
  SubgraphConfig config = MakeBaseConfig(inputs);
  config.subgraph_kind = inputs.subgraph_kind;
  config.stream_configuration_mode = inputs.stream_configuration_mode;
  config.multiple_cameras_configured = inputs.multiple_cameras_configured;
  config.fe_yuv_to_framework_requested = inputs.fe_yuv_to_framework_requested;
  config.max_resolution_photo_use_case = inputs.max_resolution_photo_use_case;
  config.flicker_processing_enabled = kEnableFlickerProcessing.Get();
  config.autocal_node_enabled = kAutocal.Get();
  return config;
}

// The base for generic and multicam graphs. With simplified set, the per-frame features keep the
// false they have in a fresh record, and what the device offers for them is masked out too.
SubgraphConfig MakeFullConfig(const SubgraphConfigInputs& inputs, bool simplified) {
  SubgraphConfig config = MakeSessionConfig(inputs);
  // Has to come before tuning_node_enabled is set below, which copies the tuning_enabled that this
  // table writes.
  Read(kSwitches, config);
  // When this is skipped the properties of the table are not consulted at all, so setting one of
  // them cannot turn its feature on in a batched graph.
  if (!simplified) Read(kFeatureSwitches, config);
  config.simplified_graph = simplified;
  config.tuning_node_enabled = config.tuning_enabled;
  config.ltm_enabled = inputs.ltm_enabled;
  config.ltm_post_processing_enabled = inputs.ltm_post_processing_enabled;
  config.ltm_controller_enabled = inputs.ltm_controller_enabled;
  config.ilk_available = !simplified && inputs.ilk_available;
  config.ml_aligner_available = !simplified && inputs.ml_aligner_available;
  config.dodud_supported = !simplified && inputs.dodud_supported;
  config.legacy_zavav_sensor_mode_enabled = inputs.legacy_zavav_sensor_mode_enabled;
  config.zavav_sensor_mode_enabled = inputs.zavav_sensor_mode_enabled;
  config.af_node_enabled = kAutofocus.Get();
  config.pd_node_enabled = inputs.pd_node_enabled;
  config.flash_node_enabled = kFlash.Get();
  // The minimum rate decides: a range of 30 to 60 is not high power, since 30 is below 60, but a
  // fixed 60 to 60 is. Batched graphs count as high power at any rate.
  const bool is_high_power = simplified || inputs.fps_range.min >= kHighPowerFps;
  // Just one of the two properties is read. Forcing segmentation on through kSegmentation
  // therefore has no effect in a high-power session, which looks at kHighPowerSegmentation.
  config.segmentation_node_enabled = (is_high_power ? kHighPowerSegmentation : kSegmentation).Get();
  // Being simplified changes only the default here: a property that is set wins in either kind of
  // graph, unlike the switches of kFeatureSwitches.
  config.roi_tracking_node_enabled = kRoiTracking.Find().value_or(!simplified);
  config.software_post_sharpen_node_enabled = kSoftwarePostSharpen.Find().value_or(!simplified);
  config.saliency_data_source = kSaliencyDataSource.Get();
  return config;
}

}  // namespace

// Either constrained high speed or raw streaming makes the graph simplified, but the level is set
// for high speed without raw streaming alone. A maximum of 240 gives kFrom240, 120 gives
// kBelow240, and all other sessions keep kNone.
SubgraphConfig MakeGenericSubgraphConfig(const SubgraphConfigInputs& inputs, bool hfr_raw_streaming) {
  const bool high_speed = inputs.stream_configuration_mode == rezaz_api::StreamConfigurationMode::kConstrainedHighSpeed;
  SubgraphConfig config = MakeFullConfig(inputs, /*simplified=*/high_speed || hfr_raw_streaming);
  config.hfr_raw_streaming = hfr_raw_streaming;
  if (high_speed && !hfr_raw_streaming) {
    config.hfr_level = inputs.fps_range.max >= kHighestSpeedFps ? HfrLevel::kFrom240 : HfrLevel::kBelow240;
  }
  return config;
}

SubgraphConfig MakeMulticamSubgraphConfig(const SubgraphConfigInputs& inputs,
                                          std::optional<uint8_t> extended_scene_mode, bool secure,
                                          bool simple_computer_vision_graph, bool video_software_denoise_allowed) {
  // Leaves before any multicam member is set: the scene mode, the software denoise permission and
  // the tele and controller inputs have no influence on a computer vision graph.
  if (secure || simple_computer_vision_graph) {
    LOG(INFO) << "Attempting to configure MulticamGraph for computer vision mode: "
              << (secure ? "secure" : "non-secure");
    // The two flags go in the opposite order from this function's own parameters. Both are bool,
    // so the compiler would not notice a swap.
    return MakeComputerVisionSubgraphConfig(inputs, simple_computer_vision_graph, secure);
  }
  // Never simplified, even if the stream configuration mode is constrained high speed, so the
  // feature table is always read here. A minimum rate of 60 or more still selects the high-power
  // segmentation switch.
  SubgraphConfig config = MakeFullConfig(inputs, /*simplified=*/false);
  config.video_software_denoise_allowed = video_software_denoise_allowed;
  // An absent scene mode compares unequal to any value, so bokeh stays off without a special case.
  config.video_bokeh_node_enabled =
      kVideoBokeh.Get() && extended_scene_mode == ANDROID_CONTROL_EXTENDED_SCENE_MODE_BOKEH_CONTINUOUS;
  // Replaces what MakeSessionConfig stored with a default of false. A property set to false still
  // turns calibration off.
  config.autocal_node_enabled = kAutocal.Find().value_or(true);
  // Must follow MakeFullConfig, whose feature table would otherwise put the property's value back.
  config.mcssd_enabled = false;
  config.has_tele_camera = inputs.has_tele_camera;
  config.has_reprocessing_input = inputs.has_reprocessing_input;
  config.reprocessing_cam_data_dump = DumpOptions::FromBitMap(kReprocessingDumpFlags.GetWithPersistFallback());
  config.multicam_controller_mode = inputs.multicam_controller_mode;
  config.multicam_controller_flag = inputs.multicam_controller_flag;
  config.af_node_instance_sequencer_enabled = inputs.af_node_instance_sequencer_enabled;
  // Kept last so that it overrides the values set above. The kind was copied from the inputs by
  // MakeSessionConfig, so the test is valid by now.
  if (config.is_reprocessing()) {
    config.ltm_post_processing_enabled = false;
    config.segmentation_node_enabled = false;
    config.tnr_align_nm_merge_enabled = false;
    // Replaces the options taken from the inputs' dump flags: for reprocessed frames the
    // reprocessing property alone decides what is dumped, while cam_data_dump_mode still comes
    // from the inputs.
    config.cam_data_dump = config.reprocessing_cam_data_dump;
  }
  return config;
}

// Starts from the session layer and not the full one, so neither kSwitches nor kFeatureSwitches is
// read and those features stay off whatever their properties say.
SubgraphConfig MakeComputerVisionSubgraphConfig(const SubgraphConfigInputs& inputs, bool simple_computer_vision_graph,
                                                bool secure) {
  SubgraphConfig config = MakeSessionConfig(inputs);
  config.simple_computer_vision_graph = simple_computer_vision_graph;
  config.secure = secure;
  // A secure graph that is not also a simple one gets no autofocus, even with the property on.
  config.af_node_enabled = simple_computer_vision_graph && kAutofocus.Get();
  // Follows the device's strobe control and ignores kFlash, which the other flavours consult.
  config.flash_node_enabled = inputs.strobe_controlled_flash_enabled;
  // A request for front end YUV wins over everything, including a property set to true. Without
  // such a request and with the property unset, a secure session gets true and a non-secure one
  // false.
  config.raw_to_yuv_output_enabled =
      kOutputFromRawToYuv.Find().value_or(secure) && !inputs.fe_yuv_to_framework_requested;
  return config;
}

// Skips the session layer, so the subgraph kind, the stream configuration mode and the flicker and
// calibration switches keep the defaults of the record.
SubgraphConfig MakeSimpleFeSubgraphConfig(const SubgraphConfigInputs& inputs, bool secure) {
  SubgraphConfig config = MakeBaseConfig(inputs);
  config.simple_fe_graph = true;
  config.secure = secure;
  config.flash_node_enabled = kFlash.Get();
  return config;
}

// Reads the same property as the full and simple front end makers, so the answer agrees with their
// records as long as the property does not change in between.
bool IsFlashNodeAllowed() { return kFlash.Get(); }
// True is necessary but not sufficient for the node: MakeMulticamSubgraphConfig also demands the
// continuous bokeh scene mode.
bool IsVideoBokehNodeAllowed() { return kVideoBokeh.Get(); }

}  // namespace rezaz
