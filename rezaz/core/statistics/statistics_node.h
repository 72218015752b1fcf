// Has every batch of raw frames measured and scaled down: it gathers what the 3A nodes want to know, runs the front
// end, and sends statistics, small RGB and YUV images and the pyramids for temporal alignment while they are still in
// work.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "rezaz/api/controllers/calibration_data_controller.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/controllers/front_end/front_end_stats_controller.h"
#include "rezaz/core/data_types/front_end_payloads.h"
#include "rezaz/core/data_types/output_frame_stats.h"
#include "rezaz/core/data_types/scaler_request.h"
#include "rezaz/core/data_types/statistics_payloads.h"
#include "rezaz/core/fe/common_fe.h"
#include "rezaz/core/fe/front_end_role_state.h"
#include "rezaz/fabric/ports/request_input_port.h"
#include "rezaz/utils/deferrable.h"
#include "rezaz/utils/scaler/crop_calculator.h"
#include "rezaz/utils/scaler/scaler_spec_provider.h"

namespace rezaz {

struct StatisticsNodeConfig {
  bool bypass_tnr_align_stats = false;  // no alias map, alignment statistics or pyramid

  // Inputs.
  bool tuning_input_enabled = false;
  bool tone_mapping_enabled = false;
  bool ae_config_enabled = false;
  bool awb_config_enabled = false;
  bool awb_data_enabled = false;
  bool white_balance_config_enabled = false;
  bool sensor_properties_enabled = false;
  bool cdaf_config_enabled = false;
  bool pdaf_config_enabled = false;
  bool lsc_tuning_enabled = false;
  bool gp_scaler_request_enabled = false;

  DumpOptions dump_options = {};
  int32_t batch_size = 1;
  bool pdaf_enabled = false;  // where the sensor mode has phase detection
  BufferSecurity security = BufferSecurity::kNonSecure;

  bool fe_scaled_yuv_enabled = false;
  FrameworkStreamId framework_yuv_output = -1;  // a stream that is served by a scaled YUV output
  bool autocal_node_enabled = false;            // not together with that

  // No graph of this program sets these.
  bool bayer_output_to_ipp = true;
  bool drc_stats_enabled = false;
  rezaz_api::ExposureMode exposure_mode = rezaz_api::ExposureMode::kSingleExposure;
  bool scaled_yuv_image_set_enabled = false;
};

class StatisticsNode : public Node, public ScalerSpecProvider {
 public:
  using Config = StatisticsNodeConfig;

  struct Controllers {
    std::shared_ptr<FrontEndStatsController> front_end;
    std::shared_ptr<PowerThrottleController> power_throttle;
    std::shared_ptr<CalibrationDataController> calibration_data;
  };

  // `sensor_output_size`: of the image that the statistics engine gets.
  static StatusOr<std::shared_ptr<StatisticsNode>> Make(std::string_view name, const DeviceContext& device_context,
                                                        std::shared_ptr<Allocator> allocator, Size sensor_output_size,
                                                        const CameraId& camera, const Config& config);
  StatisticsNode(std::string_view name, Controllers controllers, std::shared_ptr<Allocator> allocator,
                 Size sensor_output_size, const CameraId& camera, const Config& config);

  // To be assigned before the start; the last two may stay unassigned.
  Deferrable<rezaz_api::SensorModeInfo>& sensor_mode() { return sensor_mode_; }
  Deferrable<ColorFilterArrangement>& color_filter_arrangement() { return color_filter_arrangement_; }
  Deferrable<Size>& scaled_rgb_size() { return scaled_rgb_size_; }
  Deferrable<Size>& target_yuv_output_size() { return target_yuv_output_size_; }
  Deferrable<Size>& gp_input_size() { return gp_input_size_; }
  // A request for none but these streams needs no alignment.
  Deferrable<absl::flat_hash_set<int32_t>>& bypass_stream_ids() { return bypass_stream_ids_; }

  void SetCropCalculator(std::shared_ptr<CropCalculator> calculator) { crop_calculator_ = std::move(calculator); }
  std::unique_ptr<CropCoordinator> CreateCropCoordinator();
  std::vector<ScalerSpec> GetScalerSpecs() const override { return {controllers_.front_end->GetScalerSpec()}; }
  Size GetScalerOutputSize(Size input, YuvOutputUse use) const {
    return controllers_.front_end->GetScalerOutputSize(input, use);
  }

  InputProxy tuning_point_set() { return ProxyOf(this, tuning_point_set_); }
  InputProxy tone_mapping() { return ProxyOf(this, tone_mapping_); }
  InputProxy ae_config() { return ProxyOf(this, ae_config_); }
  InputProxy awb_config() { return ProxyOf(this, awb_config_); }
  InputProxy awb_data() { return ProxyOf(this, awb_data_); }
  InputProxy white_balance_config() { return ProxyOf(this, white_balance_config_); }
  InputProxy sensor_properties() { return ProxyOf(this, sensor_properties_); }
  InputProxy cdaf_config() { return ProxyOf(this, cdaf_config_); }
  InputProxy pdaf_config() { return ProxyOf(this, pdaf_config_); }
  InputProxy ae_data() { return ProxyOf(this, ae_data_); }
  InputProxy lsc_tuning() { return ProxyOf(this, lsc_tuning_); }
  InputProxy gp_scaler_request() { return ProxyOf(this, gp_scaler_request_); }
  InputProxy sensor_input_image_set() { return ProxyOf(this, sensor_input_image_set_); }
  InputProxy dpm_mode() { return ProxyOf(this, dpm_mode_); }
  InputProxy request() { return ProxyOf(this, request_); }
  InputProxy exposure_config() { return ProxyOf(this, exposure_config_); }

  OutputProxy exposure_stats() { return ProxyOf(this, exposure_stats_); }
  OutputProxy motion_metering_stats() { return ProxyOf(this, motion_metering_stats_); }
  OutputProxy cdaf_roi() { return ProxyOf(this, cdaf_roi_); }
  OutputProxy cdaf_window() { return ProxyOf(this, cdaf_window_); }
  OutputProxy pdaf_full_frame() { return ProxyOf(this, pdaf_full_frame_); }
  OutputProxy pdaf_window() { return ProxyOf(this, pdaf_window_); }
  OutputProxy lsc() { return ProxyOf(this, lsc_); }
  OutputProxy scaled_rgb() { return ProxyOf(this, scaled_rgb_); }
  OutputProxy scaled_yuv(YuvOutputUse use) { return ProxyOf(this, scaled_yuv_[GetYuvOutputIndex(use)]); }
  OutputProxy scaled_yuv_image_set() { return ProxyOf(this, scaled_yuv_image_set_); }
  OutputProxy alias_map() { return ProxyOf(this, alias_map_); }
  OutputProxy align_stats() { return ProxyOf(this, align_stats_); }
  OutputProxy gaussian_pyramid_set() { return ProxyOf(this, gaussian_pyramid_set_); }
  OutputProxy drc_stats_set() { return ProxyOf(this, drc_stats_set_); }
  OutputProxy dump_data() { return ProxyOf(this, dump_data_); }

  std::string GetClassName() const override { return "StatisticsNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override;
  void Flush(const FlushMarks& marks) override;
  void DumpState(std::ostream& out) override { controllers_.front_end->DumpEventHistory(out); }

 protected:
  Status StartImpl() override;
  Status StopImpl() override;

 private:
  using Inputs = absl::InlinedVector<FrontEndControllerInputs, 1>;  // by exposure
  using Results = absl::InlinedVector<FrontEndStatsResult, 1>;      // by exposure

  int GetYuvOutputIndex(YuvOutputUse use) const;
  void DeclareGroup();
  void AddPdafCalibration(FrontEndStatsRequirements& requirements) const;

  Status ProcessBatch(NodeRun& run);
  StatusOr<Inputs> GetControllerInputsStats(const NodeRun& run);
  void ReadConfigurations(const NodeRun& run, FrontEndControllerInputs& inputs) const;
  Status ReadColorCorrection(const NodeRun& run, FrontEndControllerInputs& inputs);
  Status ChooseGpInput(const NodeRun& run, FrontEndControllerInputs& inputs) const;

  void ProduceStatsOutputs(NodeRun& run, const FrontEndStatsResult& result, int32_t index);
  void ProduceMultiExposureStatsOutputs(NodeRun& run, const Inputs& inputs, const Results& results);
  void ProduceDump(NodeRun& run, const FrontEndStatsResult& result);

  const Config config_;
  const Controllers controllers_;
  const CameraId camera_;
  const Size sensor_output_size_;
  const YuvOutputRouting yuv_routing_;
  const bool front_end_event_log_enabled_;

  Deferrable<rezaz_api::SensorModeInfo> sensor_mode_;
  Deferrable<ColorFilterArrangement> color_filter_arrangement_;
  Deferrable<Size> scaled_rgb_size_;
  Deferrable<Size> target_yuv_output_size_;
  Deferrable<Size> gp_input_size_;
  Deferrable<absl::flat_hash_set<int32_t>> bypass_stream_ids_;
  std::array<Deferrable<Size>, kMaxNumberOfYuvOutputPorts> general_scaler_output_sizes_{
      Deferrable<Size>(), Deferrable<Size>(), Deferrable<Size>()};
  std::shared_ptr<CropCalculator> crop_calculator_;  // may be null

  const WindowParams window_ = FirstOfBatch(config_.batch_size);
  TypedInputPort<TuningPointSet> tuning_point_set_{"tuning_point_set", window_};
  TypedInputPort<LocalToneMappingDataV1> tone_mapping_;
  TypedInputPort<AeStatsConfig> ae_config_{"ae_config", window_};
  TypedInputPort<AwbStatsConfig> awb_config_{"awb_config", window_};
  TypedInputPort<AwbFrameData> awb_data_{"awb_data", window_};
  TypedInputPort<WhiteBalanceConfig> white_balance_config_{"white_balance_config", window_};
  TypedInputPort<SensorProperties> sensor_properties_{"sensor_properties", window_};
  TypedInputPort<CdafStatsConfigV1> cdaf_config_{"cdaf_config", window_};
  TypedInputPort<rezaz_api::PdafStatsConfig> pdaf_config_{"pdaf_config", window_};
  TypedInputPort<AeFrameData> ae_data_{"ae_data", window_};
  TypedInputPort<DavadLscTuning> lsc_tuning_{"lsc_tuning", window_};
  TypedInputPort<ScalerRequest> gp_scaler_request_{"gp_scaler_request", window_};
  TypedInputPort<RawImageSet> sensor_input_image_set_;
  InputPort dpm_mode_{"dpm_mode", MakePowerModePattern(), window_};
  RequestInputPort request_;
  TypedInputPort<ExposureConfig> exposure_config_{"exposure_config", window_};

  TypedOutputPort<ExposureStats> exposure_stats_{"exposure_stats", sensor_input_image_set_};
  TypedOutputPort<rezaz_api::MotionMeteringStats> motion_metering_stats_{"motion_metering_stats",
                                                                         sensor_input_image_set_};
  TypedOutputPort<CdafRoiStatsSet> cdaf_roi_{"cdaf_roi", sensor_input_image_set_};
  TypedOutputPort<CdafWindowStatsSet> cdaf_window_{"cdaf_window", sensor_input_image_set_};
  TypedOutputPort<PdafStats> pdaf_full_frame_{"pdaf_full_frame", sensor_input_image_set_};
  TypedOutputPort<PdafStats> pdaf_window_{"pdaf_window", sensor_input_image_set_};
  TypedOutputPort<LscStats> lsc_{"lsc", sensor_input_image_set_};
  TypedOutputPort<Image> scaled_rgb_{"scaled_rgb", sensor_input_image_set_};
  TypedOutputPort<Image> scaled_yuv_[kMaxNumberOfYuvOutputPorts] = {{"scaled_yuv_0", sensor_input_image_set_},
                                                                    {"scaled_yuv_1", sensor_input_image_set_},
                                                                    {"scaled_yuv_2", sensor_input_image_set_}};
  TypedOutputPort<ImageSet> scaled_yuv_image_set_{"scaled_yuv_image_set", sensor_input_image_set_,
                                                  FrameTypePattern::ForImageSet(config_.exposure_mode)};
  TypedOutputPort<Buffer> alias_map_{"alias_map", sensor_input_image_set_};
  TypedOutputPort<TnrAlignStats> align_stats_{"align_stats", sensor_input_image_set_};
  TypedOutputPort<GaussianPyramidSet> gaussian_pyramid_set_{"gaussian_pyramid_set", sensor_input_image_set_};
  TypedOutputPort<DrcStatsSet> drc_stats_set_{"drc_stats_set", sensor_input_image_set_};  // no front end measures them
  TypedOutputPort<CamDataDump> dump_data_{"statistics_node_dump_data", sensor_input_image_set_};

  std::shared_ptr<FrontEndStatsContext> front_end_context_;
  FrontEndRoleState role_;
  rezaz_api::ColorCorrectionTransformParams last_valid_ccm_;
  OutputFrameStats output_frame_stats_;
};

}  // namespace rezaz
