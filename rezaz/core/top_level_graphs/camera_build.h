// The state of one camera's subgraph while it is built, and the builders of its nodes. Each builder looks whether its
// node is wanted, makes it, and wires it to the camera's signals; generic_subgraph.cc has the order in which they run.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "rezaz/core/subgraphs/isp_subgraph.h"
#include "rezaz/core/subgraphs/subgraph_build_context.h"
#include "rezaz/core/top_level_graphs/generic_subgraph_options.h"
#include "rezaz/fabric/graph/framework_entry_point.h"

namespace rezaz {

class AutocalNode;
class RetimingNode;
struct AdaptiveStreamMember;
enum class PhaseDetectionInputType : uint32_t;

// Which of the optional producers are in the graph. Decided before any node is made, since consumers switch their
// inputs on by it.
struct CameraFeatures {
  bool lens_af_capable = false;
  bool ois = false;
  bool flash = false;
  bool flicker_processing = false;
  bool dynamic_lsc = false;
  bool face_detection_consumer_connection = false;  // 3A and all others that use faces get them
  bool saliency = false;
  bool ae_telemetry = false;
  bool positive_offsets = false;  // some nodes may look at later frames
  bool roi_tracking = false;
  bool aizoom_roi_tracking = false;  // the tele camera's zoom follows a subject
  bool ois_luma_shading = false;
  bool sls_dehaze = false;
};

// How large the pictures must be on their way, with the margins that stabilisation needs.
struct PictureSizes {
  Size required_input;             // the least that the sensor must give
  Size raw_output;                 // what it is asked for
  Size isp_output;                 // what the image pipe is asked for
  Size aspect_reference = {0, 1};  // has the aspect ratio of that
  float stabilization_margin = 0;  // of the video, on every side, as a fraction
};

// How phase detection reaches autofocus.
struct PhaseDetectionPlan {
  PhaseDetectionInputType input_type{};  // kInvalid: not at all
  bool in_software = false;              // too
  bool sends_views = false;              // the front end stores both views, for that or for a data dump
  HalPixelFormat raw_format = HalPixelFormat::RAW10;
};

struct CameraBuild : SubgraphBuildContext {
  // The camera that the session was opened on.
  const CameraId& node_camera() const { return logical_camera_id ? *logical_camera_id : camera_id; }
  const CameraCharacteristics& characteristics() const { return *camera_id.GetCameraCharacteristics(); }

  const GenericSubgraphOptions& options;
  CameraFeatures features = {};
  PictureSizes sizes = {};
  NormalizedCrop output_crop = {};  // what stabilisation leaves of the picture
  int32_t stabilisation_delay = 0;  // frames for which it holds the video back
  int32_t lens_position_scale = 1;  // of logical lens positions in metadata

  RetimingNode* retiming = nullptr;
  AutocalNode* autocal = nullptr;  // null: none
  std::shared_ptr<IspSubgraph> isp = {};
  std::shared_ptr<AdaptiveStreamMember> adaptive_stream_member = {};  // null: none
};

// picture_sizes.cc
StatusOr<PictureSizes> DecidePictureSizes(const CameraBuild& build);

// sensor_side_nodes.cc
Status AddSensor(CameraBuild& build);
Status AddThreeA(CameraBuild& build);
Status AddStatsParsing(CameraBuild& build);
bool ParsesFlicker(const CameraBuild& build);

// tuning_nodes.cc
Status AddTuning(CameraBuild& build);
Status AddSnapshotTuning(CameraBuild& build);
Status AddRawishTuning(CameraBuild& build);
Status AddDavad(CameraBuild& build);
StatusOr<RegionOfInterest> GetSensorRoi(const CameraBuild& build);  // what the frames show, in binned pixels

// tone_mapping_nodes.cc
Status AddLocalToneMapping(CameraBuild& build);
Status AddOisLumaShading(CameraBuild& build);
Status AddSlsDehaze(CameraBuild& build);
bool CorrectsOisLumaShading(const CameraBuild& build);  // where there is a stabiliser and dynamic lens shading
bool MeasuresHaze(const CameraBuild& build);

// focus_nodes.cc
Status AddFocus(CameraBuild& build);
Status AddSoftwareFocusValue(CameraBuild& build);
PhaseDetectionPlan PlanPhaseDetection(const CameraBuild& build);  // once the sensor's mode is known
Status AddOis(CameraBuild& build);
Status AddAperture(CameraBuild& build);
bool HasVariableAperture(const CameraBuild& build);
Status AddRanging(CameraBuild& build);
bool ExposureLimitsOisAngle(const CameraBuild& build);

// camera_geometry_nodes.cc
Status AddCameraModel(CameraBuild& build);
Status AddAutocal(CameraBuild& build);

// exposure_nodes.cc
Status AddFlash(CameraBuild& build);
Status AddFlickerProcessing(CameraBuild& build);
Status AddBackendAe(CameraBuild& build);
bool AdjustsTone(const CameraBuild& build);  // then tone mapping feeds `unadjusted_ltm_data` alone

// subject_nodes.cc
Status AddFaceDetection(CameraBuild& build);
Status AddSegmentation(CameraBuild& build);
Status AddSceneDetection(CameraBuild& build);
bool GivesDidorovizToExposure(const CameraBuild& build);  // what scene detection says of the subjects
Status AddSaliency(CameraBuild& build);
bool FindsSalientRegions(const CameraBuild& build);  // with a lens that focuses
bool GivesSaliencyToExposure(const CameraBuild& build);
bool ZoomsOnSalientRegions(const CameraBuild& build);
Status AddRoiTracking(CameraBuild& build);
bool TracksRegions(const CameraBuild& build);         // once the stages are known
bool TracksRegionsForZoom(const CameraBuild& build);  // once the stages are known

// stabilisation_nodes.cc
Status AddEis(CameraBuild& build);
Status AddFacestab(CameraBuild& build);
Status AddRectiface(CameraBuild& build);
float GetStabilisationMargin(const CameraBuild& build, Size stream_size);  // that the picture needs on each side
std::optional<rezaz_api::Range<float>> GetCropRatioLimit(const CameraBuild& build);  // for IspSubgraphArgs

// adaptive_stream_nodes.cc
Status AddAdaptiveStream(CameraBuild& build);
Status AddAlwaysOnStreaming(CameraBuild& build);

// bokeh_nodes.cc
Status AddVideoBokeh(CameraBuild& build);
Status AddPortraitBlur(CameraBuild& build);

// enhancement_nodes.cc
Status AddBlurRefinement(CameraBuild& build);
Status AddBlending(CameraBuild& build);
Status AddNibbeProcessing(CameraBuild& build);  // after blending, whose pictures it changes
Status AddEaf(CameraBuild& build);
Status AddVideoEsp(CameraBuild& build);  // when all others that change its stream are there

// debug_gui_nodes.cc
Status AddDebugGui(CameraBuild& build);
bool IsRawInjected();
std::optional<HalPixelFormat> GetInjectedPdFormat(const CameraBuild& build);  // empty: the sensor's image is used

// capture_nodes.cc
Status AddRetiming(CameraBuild& build);
Status AddIsp(CameraBuild& build);
Status AddConditionals(CameraBuild& build);
Status AddTelemetry(CameraBuild& build);
Status AddMetadataAggregator(CameraBuild& build);  // when all sources of metadata are known
Status ConnectStreams(CameraBuild& build);         // when all that change a stream's picture are there

// still_capture_nodes.cc
Status AddJpeg(CameraBuild& build);

// reprocessing_nodes.cc
Status AddReprocessingSaver(CameraBuild& build);  // when all that it saves is there
// The nodes that develop this camera's frames when they come back; gives the way in. Needs options.reprocessing_config.
StatusOr<RequestInjectionInterface*> AddReprocessingSubgraph(const CameraBuild& streaming);

// data_dump_nodes.cc
Status AddDataDump(CameraBuild& build);  // when all that offer a dump are there

// format_converter_nodes.cc
Status AddFormatConverter(CameraBuild& build);

// inflight_limits.cc
Status LimitInflightRequests(CameraBuild& build);

}  // namespace rezaz
