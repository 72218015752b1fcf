// The blocks that measure a camera's raw frames and scale them down, as the statistics node sees them.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <ostream>
#include <span>
#include <vector>

#include "rezaz/api/algo/data_types/pdaf_statistics_types.h"
#include "rezaz/api/algo/data_types/three_a_types.h"
#include "rezaz/api/controllers/cam_data_dump/cam_data_dump.h"
#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/image/image_pyramid.h"
#include "rezaz/api/memory/image.h"
#include "rezaz/api/profiling/camera_performance_analyzer.h"
#include "rezaz/api/statistics/cdaf_statistics.h"
#include "rezaz/api/statistics/grid_statistics.h"
#include "rezaz/api/statistics/histogram_statistics.h"
#include "rezaz/api/statistics/pdaf_types.h"
#include "rezaz/api/statistics/pixel_grid_statistics.h"
#include "rezaz/api/statistics/stats_config.h"
#include "rezaz/api/tuning/local_tone_mapping_data_v1.h"
#include "rezaz/api/tuning/tuning_block.h"
#include "rezaz/api/tuning/tuning_point.h"
#include "rezaz/controllers/front_end/front_end_role.h"
#include "rezaz/core/data_types/dump_options.h"
#include "rezaz/core/data_types/tnr_align_stats.h"
#include "rezaz/utils/deferrable.h"
#include "rezaz/utils/scaler/crop_coordinator.h"
#include "rezaz/utils/scaler/scaler_spec.h"

namespace rezaz {

inline constexpr int kMaxNumberOfYuvOutputPorts = 3;

// Who a scaled YUV image is for. Several may share one output.
enum class YuvOutputUse : uint32_t {
  kFaceDetection = 0,
  kMesh = 1,
  kSceneAnalysis = 2,
  kAutocal = 4,
  kFeatures = 5,
  kFramework = 6,
};

// Which of those needs an output of its own; at most one does.
struct YuvOutputRouting {
  bool autocal_node_enabled = false;
  std::optional<int32_t> framework_stream_id = {};
};

// This program's controllers do not read pd_left_gain_map or pd_right_gain_map.
struct FrontEndStatsRequirements : FrontEndRequirements {
  Size bayer_size;
  Size target_yuv_output_size;  // of the framework's stream; the others take their aspect ratio from it
  YuvOutputRouting yuv_routing;
  ColorFilterArrangement color_filter_arrangement{};
  bool bypass_tnr_align_stats = false;  // never any
  bool bayer_output_to_ipp = true;
  bool pd_enabled = false;
  Size pd_size;
  std::vector<float> pd_left_gain_map;  // from the calibration; may be empty
  std::vector<float> pd_right_gain_map;
};

// What is to be measured for one exposure of a batch. Statistics without a configuration are left out.
struct FrontEndControllerInputs {
  SensorTarget target;
  Duration exposure_time;
  float isp_gain = 1;
  float total_exposure_ms = 0;     // times all gains
  float viewfinder_short_tet = 0;  // total exposures that auto-exposure wants shown; 0: unknown
  float viewfinder_long_tet = 0;
  int32_t framework_request_id = -1;
  Image::Sideband sensor_image_sideband;  // of the scaled images too

  bool bypass_tnr_align_stats = true;
  bool front_end_power_save = false;  // the statistics engine rests

  // Each may be null.
  std::shared_ptr<const ExposureConfig> exposure_config;
  std::shared_ptr<const AeStatsConfig> ae_config;
  std::shared_ptr<const AwbStatsConfig> awb_config;
  std::shared_ptr<const CdafStatsConfigV1> cdaf_config;
  std::shared_ptr<const rezaz_api::PdafStatsConfig> pdaf_config;
  std::shared_ptr<const LocalToneMappingDataV1> tone_mapping;
  std::shared_ptr<const TuningBlock> lsc_tuning;  // replaces the tuned tables
  std::shared_ptr<const TuningPoint> tuning_point;
  bool tuning_enabled = false;

  // The colours of the scaled images.
  std::optional<WhiteBalanceConfig> white_balance_config;
  std::optional<rezaz_api::ColorCorrectionTransformParams> color_correction;  // to sRGB

  Size scaled_rgb_size{128, 96};
  std::optional<Rect> gp_input_region;  // of the Bayer image: what the pyramid and the scaled YUV images show
  std::optional<Size> gp_input_size;    // level 0 of the pyramid; else the Bayer size
};

// What is measured for it, each with its own fence. Null or empty: not measured.
struct FrontEndStatsResult {
  using YuvImages = std::array<std::shared_ptr<Image>, kMaxNumberOfYuvOutputPorts>;

  std::shared_ptr<rezaz_api::CommonPixelGridStatistics> ae_stats;
  std::shared_ptr<rezaz_api::CommonPixelGridStatistics> pre_lsc_ae_stats;
  std::shared_ptr<rezaz_api::UnclippedPixelGridStatistics> uae_stats;
  std::shared_ptr<rezaz_api::CommonPixelGridStatistics> awb_stats;
  std::shared_ptr<LscStats> lsc_stats;
  std::shared_ptr<rezaz_api::BgsStatistics> bilateral_grid_stats;
  std::shared_ptr<rezaz_api::MotionMeteringStats> motion_metering_stats;
  std::shared_ptr<rezaz_api::FlickerStatistics> flicker_stats;
  std::array<std::shared_ptr<rezaz_api::RgbyHistogram>, 3> histograms;
  std::shared_ptr<rezaz_api::CdafCommonStatistics> cdaf_roi_stats;
  std::shared_ptr<rezaz_api::CdafCommonStatistics> cdaf_window_stats;
  std::shared_ptr<PdafStats> pdaf_full_frame_stats;
  std::shared_ptr<PdafStats> pdaf_window_stats;
  std::shared_ptr<Image> scaled_rgb;
  YuvImages scaled_yuv;

  std::shared_ptr<TnrAlignStats> align_stats;
  std::vector<std::shared_ptr<Buffer>> alias_maps;               // one for each frame
  std::vector<std::shared_ptr<ImagePyramid>> gaussian_pyramids;  // one for each frame

  // Given by the node, for the context to add to. Null: nothing is dumped.
  std::shared_ptr<CamDataDump> dump;
  DumpOptions dump_options;
};

class FrontEndStatsContext : public FrontEndRoleContext {
 public:
  // Programs the batch and fills one result for each exposure. A statistics engine that is programmed too late is no
  // failure: its results stay empty. NotFound: another block was. Aborted: the front end recovers.
  virtual Status Process(Allocator& allocator, std::span<const FrontEndControllerInputs> inputs, int64_t frame_number,
                         std::span<FrontEndStatsResult> results, CpaHandle performance_analyzer) = 0;

  virtual Status NotifyGraphStop() = 0;
};

class FrontEndStatsController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kFrontEnd;

  virtual StatusOr<std::shared_ptr<FrontEndStatsContext>> AcquireStatsContext(
      const FrontEndStatsRequirements& requirements) = 0;

  // Of the scaled YUV image for that use, when the picture has the shape of `input`.
  virtual Size GetScalerOutputSize(Size input, YuvOutputUse use) const = 0;
  virtual int GetYuvOutputIndex(YuvOutputUse use, const YuvOutputRouting& routing) const = 0;

  // Of the scaler in front of the pyramid.
  virtual ScalerSpec GetScalerSpec() const = 0;

  virtual std::unique_ptr<CropCoordinator> CreateCropCoordinator(
      Size sensor_output_size, Deferrable<Size>& rgb_scaler_output_size,
      std::array<Deferrable<Size>, kMaxNumberOfYuvOutputPorts>& general_scaler_output_sizes) const = 0;

  virtual void DumpEventHistory(std::ostream& out) const = 0;
};

}  // namespace rezaz
