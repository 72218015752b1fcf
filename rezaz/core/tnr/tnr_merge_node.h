// Has the merge block blend each picture with the denoised one before it, as the maps of the align node say, and
// sharpen the result. The denoised picture comes back to the node as the next frame's reference.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "rezaz/api/controllers/cam_data_dump/cam_data_dump.h"
#include "rezaz/api/profiling/node_performance_analyzer.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/api/tuning/local_tone_mapping_data_v1.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/controllers/ztnr_merge/ztnr_merge_controller.h"
#include "rezaz/core/data_types/dump_options.h"
#include "rezaz/core/data_types/front_end_payloads.h"
#include "rezaz/core/fe/common_fe.h"
#include "rezaz/core/node_utils/effective_power_mode.h"
#include "rezaz/core/tnr/last_valid_input.h"
#include "rezaz/core/tnr/look_tracker.h"
#include "rezaz/core/tnr/tnr_node_utils.h"
#include "rezaz/utils/deferrable.h"

namespace rezaz {

struct TnrMergeNodeSettings {
  bool use_tuning = false;
  bool tone_mapping_available = false;  // counts with tuning and sharpening only
  bool realtime_priority = false;
  DumpOptions dump_options = {};
  int32_t batch_size = 1;
  BufferCompression feedback_compression = BufferCompression::kNone;
  PipelineInfo pipeline_info = {};  // real-time, slow motion or recomposition
  std::vector<IpConnection> input_connections = {};
  std::vector<IpConnection> output_connections = {};
  HalImageFormat output_format = HalPixelFormat::YCBCR_420_888;
  std::vector<BufferAccess> output_accesses = {};  // of the final image; empty: any

  // No graph of this program sets these.
  bool async_process = false;        // the block's results are not waited for
  bool bypass_luma_denoise = false;  // with bypass_chroma_denoise: pictures are only sharpened
  bool bypass_chroma_denoise = false;
  bool bypass_sharpen = false;
  bool bypass_noise_map = false;
  bool enable_scaler_otf = false;  // the final image goes to the scaler without memory
};

class TnrMergeNode : public Node {
 public:
  using Settings = TnrMergeNodeSettings;

  // FailedPrecondition when everything is bypassed.
  static StatusOr<std::shared_ptr<TnrMergeNode>> Make(std::string_view name, const Settings& settings,
                                                      const DeviceContext& device_context,
                                                      std::shared_ptr<Allocator> allocator, const CameraId& camera);
  // The allocator is needed; without a throttle nothing is throttled.
  TnrMergeNode(std::string_view name, const Settings& settings, std::shared_ptr<ZtnrMergeController> controller,
               std::shared_ptr<PowerThrottleController> power_throttle_controller, std::shared_ptr<Allocator> allocator,
               const CameraId& camera);

  const HalImageFormat& output_format() const { return settings_.output_format; }

  // To be assigned before the start.
  Deferrable<uint32_t>& max_frame_rate() { return max_frame_rate_; }
  Deferrable<Size>& input_image_size() { return input_image_size_; }
  Deferrable<HalImageFormat>& tnr_input_image_format() { return tnr_input_image_format_; }

  InputProxy initial_image() { return ProxyOf(this, initial_image_); }
  InputProxy merge_feedback_input() { return ProxyOf(this, merge_feedback_input_); }  // from the output below
  InputProxy align_map() { return ProxyOf(this, align_map_); }
  InputProxy noise_map() { return ProxyOf(this, noise_map_); }
  InputProxy stats() { return ProxyOf(this, stats_); }
  InputProxy tuning_point_set() { return ProxyOf(this, tuning_point_set_); }
  InputProxy tone_mapping() { return ProxyOf(this, tone_mapping_); }
  InputProxy request() { return ProxyOf(this, request_); }
  InputProxy white_balance_config() { return ProxyOf(this, white_balance_config_); }
  InputProxy awb_data() { return ProxyOf(this, awb_data_); }
  InputProxy ae_data() { return ProxyOf(this, ae_data_); }
  InputProxy dpm_mode() { return ProxyOf(this, dpm_mode_); }
  InputProxy exposure_config() { return ProxyOf(this, exposure_config_); }

  OutputProxy final_image() { return ProxyOf(this, final_image_); }
  OutputProxy merge_feedback_output() { return ProxyOf(this, merge_feedback_output_); }
  OutputProxy dump_data() { return ProxyOf(this, dump_data_); }

  std::string GetClassName() const override { return "TnrMergeNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override;
  void Flush(const FlushMarks& marks) override;
  std::vector<AllocationSpec> GetAllocationSpecs(const Allocator* allocator) override;

 protected:
  Status StartImpl() override;
  Status StopImpl() override;

 private:
  using Images = std::vector<std::shared_ptr<Image>>;

  static MetadataAccessList GetRequestTags();
  FrameTypePattern MakeFinalPattern() const;
  // Of the first frame of the batch in the window of initial images, which also shows the batch before it.
  int32_t first_own_image() const { return bypass_all_denoise_ ? 0 : settings_.batch_size; }
  bool is_linked() const { return context_->IsInputLinked(); }

  bool IsThrottled(const NodeRun& run) const;
  void LogPowerMode(const NodeRun& run, PowerMode mode);
  void ForwardImages(NodeRun& run);
  void FollowView(const NodeRun& run);
  Status WaitForImages(const NodeRun& run) const;
  void KeepDenoisedImage(const NodeRun& run);

  Status MergeBatch(NodeRun& run);
  Status GetTuningInputs(const NodeRun& run, ZtnrMergeControllerInput& input);
  Status GetDenoiseInputs(const NodeRun& run, Size size, ZtnrMergeControllerInput& input);
  bool ObtainStats(const NodeRun& run, Size size, ZtnrMergeControllerInput& input);
  StatusOr<std::shared_ptr<Image>> FindReference(const NodeRun& run, Size size);
  Status PrepareSharpenOutputs(const Images& sources, NodePerformanceAnalyzer& performance, Images& outputs);
  Status PrepareDenoiseOutputs(const Images& sources, NodePerformanceAnalyzer& performance, Images& outputs);
  void AddInputsToDump(const ZtnrMergeControllerInput& input, CamDataDump& dump) const;
  void ReleaseProducer(const NodeRun& run, const Status& status) const;

  const Settings settings_;
  const bool bypass_all_denoise_ = settings_.bypass_luma_denoise && settings_.bypass_chroma_denoise;
  const std::shared_ptr<ZtnrMergeController> controller_;
  const CameraId camera_id_;
  HalImageFormat output_format_ = settings_.output_format;
  Deferrable<uint32_t> max_frame_rate_;
  Deferrable<Size> input_image_size_;
  Deferrable<HalImageFormat> tnr_input_image_format_;

  const WindowParams all_frames_ = WholeBatch(settings_.batch_size);
  const WindowParams first_frame_ = FirstOfBatch(settings_.batch_size);
  TypedInputPort<Image> initial_image_;
  TypedInputPort<Image> merge_feedback_input_;
  TypedInputPort<AlignmentMap> align_map_{"align_map", all_frames_};
  TypedInputPort<Buffer> noise_map_{"noise_map", all_frames_};
  TypedInputPort<TnrAlignStats> stats_{"stats", first_frame_};
  TypedInputPort<TuningPointSet> tuning_point_set_{"tuning_point_set", first_frame_};
  TypedInputPort<LocalToneMappingDataV1> tone_mapping_{"tone_mapping", first_frame_};
  RequestInputPort request_{"request", GetRequestTags(), first_frame_};
  TypedInputPort<WhiteBalanceConfig> white_balance_config_{"white_balance_config", first_frame_};
  TypedInputPort<AwbFrameData> awb_data_{"awb_data", first_frame_};
  TypedInputPort<AeFrameData> ae_data_{"ae_data", all_frames_};
  InputPort dpm_mode_{"dpm_mode", MakePowerModePattern(), first_frame_};
  TypedInputPort<ExposureConfig> exposure_config_{"exposure_config", first_frame_};

  TypedOutputPort<Image> merge_feedback_output_;
  TypedOutputPort<CamDataDump> dump_data_{"tnr_merge_node_dump_data", initial_image_};
  TypedOutputPort<Image> final_image_{"final_image", initial_image_, MakeFinalPattern()};

  // Written by start and stop, under the mutex, which only Flush needs for reading.
  Mutex context_mutex_;
  std::shared_ptr<ZtnrMergeContext> context_;

  // The rest belongs to the batches, which run one after the other.
  EffectivePowerMode power_mode_;
  PowerMode context_power_mode_ = PowerMode::kUndefined;
  BrightnessStatusTracker brightness_;
  LookTracker look_{request_, white_balance_config_, awb_data_};
  LastValidInput<AlignmentMap> last_align_map_{"alignment map", settings_.batch_size};
  LastValidInput<Buffer> last_noise_map_{"noise map", settings_.batch_size};
  LastValidInput<Image> last_reference_{"reference frame", settings_.batch_size};
  LastValidInput<TnrAlignStats> last_stats_{"stats", settings_.batch_size};
  bool initial_image_may_stand_in_ = false;
  bool logged_final_format_ = false;
  bool logged_feedback_format_ = false;
};

}  // namespace rezaz
