// Has the image pipe develop every batch of pre-processed raw images into YUV images, cropped and scaled as the request
// asks, and reports the edge, noise-reduction and tone-map settings that were applied.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "rezaz/api/image/alignment_map.h"
#include "rezaz/api/statistics/grid_statistics.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/api/tuning/local_tone_mapping_data_v1.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/controllers/raw_to_yuv/raw_to_yuv_controller.h"
#include "rezaz/core/data_types/dump_options.h"
#include "rezaz/core/data_types/front_end_payloads.h"
#include "rezaz/core/data_types/scaler_request.h"
#include "rezaz/core/data_types/statistics_payloads.h"
#include "rezaz/core/fe/common_fe.h"
#include "rezaz/fabric/ports/request_input_port.h"
#include "rezaz/metadata/shared_metadata_source.h"
#include "rezaz/utils/deferrable.h"
#include "rezaz/utils/scaler/crop_calculator.h"

namespace rezaz {

struct RawToYuvNodeConfig {
  std::string name;
  CameraId camera;
  bool tuning_point_set_enabled = false;
  bool tone_mapping_enabled = false;
  DumpOptions dump_options = {};
  bool scaler_request_enabled = false;
  int32_t batch_size = 1;
  bool high_schedule_priority = false;
  bool snapshot_enabled = false;  // the name turns it on as well, see snapshot_nodes.h

  HalImageFormat output_format = HalPixelFormat::YCBCR_420_888;
  std::vector<BufferAccess> output_accesses = {};  // of all image outputs; empty: any
  BufferSecurity security = BufferSecurity::kNonSecure;
  bool dma_sync_two_stage_fence_enabled = false;
  std::vector<IpConnection> input_connections = {};
  std::vector<IpConnection> output_connections = {};  // the main one first
  PipelineInfo pipeline_info = {};                    // real-time, snapshot or slow motion

  std::vector<int32_t> zsl_stream_ids = {};  // for which the zero-shutter-lag modes mean off

  // No graph of this program sets these.
  rezaz_api::ExposureMode exposure_mode = rezaz_api::ExposureMode::kSingleExposure;
  bool hdr_merge_enabled = false;   // of two exposures
  bool output_otf_enabled = false;  // to the scaler
  bool high_frequency_output_enabled = false;
  HalImageFormat high_frequency_output_format = HalPixelFormat::Y8;
  bool rgbp_tapout_enabled = false;
  bool rgbp_tapout_without_request = false;  // also when the request does not ask for its stream
  HalImageFormat rgbp_tapout_format = {};
  AllocationFlags rgbp_tapout_allocation_flags = kAllocDefault;
  std::optional<int32_t> rgbp_tapout_stream_id = {};
  bool aspect_ratio_input_crop_enabled = false;  // without a scaler request, crop to the shape of the output
  bool crop_region_metadata_enabled = false;     // and report that
};

class RawToYuvNode : public Node, public ScalerSpecProvider {
 public:
  using Config = RawToYuvNodeConfig;

  static bool IsOutputFormatSupported(const DeviceContext& device_context, HalPixelFormat format);

  // FailedPrecondition for an output that the controller or the pipeline cannot serve.
  static StatusOr<std::shared_ptr<RawToYuvNode>> Make(const DeviceContext& device_context,
                                                      std::shared_ptr<Allocator> allocator, const Config& config);
  RawToYuvNode(std::shared_ptr<RawToYuvController> controller, std::shared_ptr<Allocator> allocator,
               const Config& config);

  const Config& config() const { return config_; }
  std::vector<ScalerSpec> GetScalerSpecs() const override { return raw_to_yuv_controller_->GetScalerSpecs(); }
  void SetCropCalculator(std::shared_ptr<CropCalculator> calculator) { crop_calculator_ = std::move(calculator); }

  // To be assigned before the start. Unless it is, the input size is that of the producer.
  Deferrable<uint32_t>& max_frame_rate() { return max_frame_rate_; }
  Deferrable<Size>& input_image_size() { return input_image_size_; }
  Deferrable<Size>& output_image_size() { return output_image_size_; }
  Deferrable<Size>& active_array_size() { return active_array_size_; }
  Deferrable<Point>& sensor_crop_offset() { return sensor_crop_offset_; }

  InputProxy raw_image_set() { return ProxyOf(this, raw_image_set_); }
  InputProxy tone_mapping() { return ProxyOf(this, tone_mapping_); }
  InputProxy tuning_point_set() { return ProxyOf(this, tuning_point_set_); }
  InputProxy awb_data() { return ProxyOf(this, awb_data_); }
  InputProxy white_balance_config() { return ProxyOf(this, white_balance_config_); }
  InputProxy scaler_request() { return ProxyOf(this, scaler_request_); }
  InputProxy dpm_mode() { return ProxyOf(this, dpm_mode_); }
  InputProxy request() { return ProxyOf(this, request_); }
  InputProxy post_sensor_gain_set() { return ProxyOf(this, post_sensor_gain_set_); }
  InputProxy exposure_config() { return ProxyOf(this, exposure_config_); }
  InputProxy motion_stats() { return ProxyOf(this, motion_stats_); }
  InputProxy drc_stats_set() { return ProxyOf(this, drc_stats_set_); }
  InputProxy sensor_properties() { return ProxyOf(this, sensor_properties_); }
  InputProxy ae_data() { return ProxyOf(this, ae_data_); }

  OutputProxy yuv_image() { return ProxyOf(this, yuv_image_); }
  OutputProxy rgbp_image_tapout() { return ProxyOf(this, rgbp_image_tapout_); }
  OutputProxy high_frequency_image() { return ProxyOf(this, high_frequency_image_); }
  OutputProxy crop() { return ProxyOf(this, crop_); }  // what the image shows of the active array; sent before it
  OutputProxy dump_data() { return ProxyOf(this, dump_data_); }
  OutputProxy metadata() { return ProxyOf(this, metadata_); }
  OutputProxy hdr_weight_map() { return ProxyOf(this, hdr_weight_map_); }

  std::string GetClassName() const override { return "RawToYuvNode"; }
  Status OnGraphFinalize() override;
  Status ProcessInput(const InputFrameMap& inputs) override;
  void Flush(const FlushMarks& marks) override;

 protected:
  Status StartImpl() override;
  Status StopImpl() override;

 private:
  struct Batch;

  FrameTypePattern MakeImagePattern(const HalImageFormat& format, size_t link) const;
  Status CheckDeferredValues() const;

  Status ProcessBatch(NodeRun& run, Batch& batch);
  bool HasRequiredInputs(const NodeRun& run) const;
  Status ReadControls(const NodeRun& run, RawToYuvControllerInput& input) const;
  bool DecideDmaSync(const NodeRun& run);
  Status AllocateFrame(const NodeRun& run, int32_t index, Batch& batch);
  StatusOr<std::shared_ptr<Image>> AllocateYuvImage(const NodeRun& run, const Image::Sideband& sideband, bool dma_sync);
  StatusOr<std::shared_ptr<Image>> Allocate(const NodeRun& run, const char* step, const Image::Sideband& sideband,
                                            const AllocationSpec& spec, bool two_stage_fence = false);
  Status ChooseInputCrop(const NodeRun& run, Batch& batch) const;

  void SendWeightMap(NodeRun& run, Batch& batch);
  void SendResults(NodeRun& run, const Batch& batch);
  void SendDumps(NodeRun& run, const Batch& batch);

  const Config config_;
  const std::shared_ptr<RawToYuvController> raw_to_yuv_controller_;
  const bool is_snapshot_pipe_;
  std::shared_ptr<CropCalculator> crop_calculator_;  // may be null

  Deferrable<uint32_t> max_frame_rate_;
  Deferrable<Size> input_image_size_;  // also that of the high-frequency output
  Deferrable<Size> output_image_size_;
  Deferrable<Size> active_array_size_;
  Deferrable<Point> sensor_crop_offset_;
  std::optional<HalImageFormat> input_format_;

  const WindowParams all_frames_ = WholeBatch(config_.batch_size);
  const WindowParams first_frame_ = FirstOfBatch(config_.batch_size);
  TypedInputPort<RawImageSet> raw_image_set_;
  TypedInputPort<LocalToneMappingDataV1> tone_mapping_{"tone_mapping", all_frames_};
  TypedInputPort<TuningPointSet> tuning_point_set_{"tuning_point_set", all_frames_};
  TypedInputPort<AwbFrameData> awb_data_{"awb_data", all_frames_};
  TypedInputPort<WhiteBalanceConfig> white_balance_config_{"white_balance_config", all_frames_};
  TypedInputPort<ScalerRequest> scaler_request_{"scaler_request", all_frames_};
  InputPort dpm_mode_{"dpm_mode", MakePowerModePattern(), first_frame_};
  RequestInputPort request_;
  TypedInputPort<AppliedGainSet> post_sensor_gain_set_{"post_sensor_gain_set", first_frame_};
  TypedInputPort<ExposureConfig> exposure_config_{"exposure_config", first_frame_};
  TypedInputPort<rezaz_api::MotionMeteringStats> motion_stats_{"motion_stats", first_frame_};
  TypedInputPort<DrcStatsSet> drc_stats_set_{"drc_stats_set", first_frame_};
  TypedInputPort<SensorProperties> sensor_properties_{"sensor_properties", first_frame_};
  TypedInputPort<AeFrameData> ae_data_{"ae_data", first_frame_};

  TypedOutputPort<Image> yuv_image_{"yuv_image", raw_image_set_, MakeImagePattern(config_.output_format, 0)};
  TypedOutputPort<Image> rgbp_image_tapout_{"rgbp_image_tapout", raw_image_set_,
                                            MakeImagePattern(config_.rgbp_tapout_format, 0)};
  TypedOutputPort<Image> high_frequency_image_{"high_frequency_image", raw_image_set_,
                                               MakeImagePattern(config_.high_frequency_output_format, 1)};
  TypedOutputPort<NormalizedCrop> crop_{"crop", raw_image_set_};
  TypedOutputPort<CamDataDump> dump_data_{"raw_to_yuv_node_dump_data", raw_image_set_};
  TypedOutputPort<Metadata> metadata_{"metadata", raw_image_set_};
  TypedOutputPort<HdrWeightMap> hdr_weight_map_{"hdr_weight_map", raw_image_set_};

  // Written by start and stop, under the mutex, which only Flush needs for reading.
  Mutex context_mutex_;
  std::shared_ptr<RawToYuvContext> context_;

  PowerMode power_mode_ = PowerMode::kUndefined;  // the latest that was announced
  bool power_mode_pending_ = false;               // the context has not taken it yet
  bool dma_sync_enabled_ = false;
  bool formats_logged_ = false;
};

}  // namespace rezaz
