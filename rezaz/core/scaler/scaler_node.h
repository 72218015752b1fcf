// Has a hardware scaler crop every batch of pictures as its requests ask, and scale it into one image for each output:
// the framework's buffers, and the sources of a JPEG. It reports the crop that was applied.
#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "rezaz/api/algo/data_types/three_a_types.h"
#include "rezaz/api/controllers/cam_data_dump/cam_data_dump.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/controllers/scaler/scaler_controller.h"
#include "rezaz/core/data_types/dump_options.h"
#include "rezaz/core/data_types/front_end_payloads.h"
#include "rezaz/core/node_utils/block_contexts.h"
#include "rezaz/core/node_utils/effective_power_mode.h"
#include "rezaz/core/node_utils/optional_ports.h"
#include "rezaz/core/post_processing/stage_roi.h"
#include "rezaz/core/scaler/scaler_context_output_distributor.h"
#include "rezaz/fabric/node/node_run.h"
#include "rezaz/fabric/ports/request_input_port.h"
#include "rezaz/metadata/shared_metadata_source.h"
#include "rezaz/utils/deferrable.h"

namespace rezaz {

struct ScalerNodeConfig {
  CameraId camera;
  int32_t num_outputs = 1;
  int32_t batch_size = 1;
  std::vector<PipelineInfo> pipeline_infos = {};  // one for each context; empty: one context
  InputMedium input_medium = InputMedium::kDma;
  std::vector<IpConnection> input_connections = {};
  std::vector<IpConnection> output_connections = {};
  BufferSecurity security = BufferSecurity::kNonSecure;
  bool snapshot_mode = false;  // the node's name turns it on as well, see snapshot_nodes.h
  bool realtime_priority = false;
  DumpOptions dump_options = {};

  bool scaler_crop_enabled = false;  // the input of the requested crop, and the two outputs of the applied one
  ResultCropMode result_crop_mode = ResultCropMode::kAsRequested;
  Size crop_space_size = {};  // the active array
  bool rotate_and_crop_use_scaler_crop = false;
  bool crops_internal_outputs = false;  // to what the request shows, like those of the framework

  bool exposure_config_enabled = false;

  // No graph of this program sets these.
  bool tuning_point_set_enabled = false;
  bool metadata_output_enabled = false;       // the tone map that the scaler applied
  bool preallocated_outputs_enabled = false;  // the images to fill come on inputs
  bool high_frequency_input_enabled = false;
  InputMedium high_frequency_input_medium = InputMedium::kDma;
};

class ScalerNode : public Node {
 public:
  using Config = ScalerNodeConfig;

  static StatusOr<std::shared_ptr<ScalerNode>> Make(std::string_view name, const DeviceContext& device_context,
                                                    std::shared_ptr<Allocator> allocator, const Config& config);
  ScalerNode(std::string_view name, std::shared_ptr<ScalerController> controller,
             std::shared_ptr<PowerThrottleController> throttle, std::shared_ptr<Allocator> allocator,
             const Config& config);

  // To be assigned before the start; the last two only where there is such an input or crop.
  Deferrable<int32_t>& max_frame_rate() { return max_frame_rate_; }
  Deferrable<Size>& input_size() { return input_size_; }
  Deferrable<Size>& high_frequency_input_size() { return high_frequency_input_size_; }
  Deferrable<NormalizedCrop>& post_warp_crop() { return post_warp_crop_; }

  InputProxy input_image() { return ProxyOf(this, input_image_); }
  InputProxy high_frequency_input_image() { return ProxyOf(this, high_frequency_input_image_); }
  InputProxy scaler_request() { return ProxyOf(this, scaler_request_); }
  InputProxy dpm_mode() { return ProxyOf(this, dpm_mode_); }
  InputProxy scaler_crop_input() { return ProxyOf(this, scaler_crop_input_); }
  InputProxy tuning_point_set() { return ProxyOf(this, tuning_point_set_); }
  InputProxy exposure_config() { return ProxyOf(this, exposure_config_); }
  InputProxy request() { return ProxyOf(this, request_); }
  InputProxy image_allocated(size_t output) { return ProxyOf(this, outputs_.at(output).allocated); }

  OutputProxy image(size_t output) { return ProxyOf(this, outputs_.at(output).port); }
  OutputProxy scaler_crop() { return ProxyOf(this, scaler_crop_); }
  OutputProxy second_stage_crop_output() { return ProxyOf(this, second_stage_crop_output_); }
  OutputProxy dump_data() { return ProxyOf(this, dump_data_); }
  OutputProxy metadata() { return ProxyOf(this, metadata_); }

  std::string GetClassName() const override { return "ScalerNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override;
  void Flush(const FlushMarks& marks) override;

 protected:
  Status StartImpl() override;
  Status StopImpl() override;

 private:
  struct Batch;
  struct Output {
    Output(size_t index, const WindowParams& window, InputPort& numbering);

    TypedInputPort<Image> allocated;
    TypedOutputPort<Image> port;
    bool format_logged = false;
  };

  WindowParams ImageWindow(InputMedium medium) const;
  Status CheckInputMedium(InputMedium medium) const;
  StatusOr<ScalerRequirement> MakeRequirement() const;

  bool IsThrottledIdentity(const NodeRun& run) const;
  void PassThrough(NodeRun& run);
  void RefuseInput(const NodeRun& run, int32_t index, const Status& reason) const;

  Status ProcessBatch(NodeRun& run, Batch& batch);
  Status AddFrame(const NodeRun& run, int32_t index, Batch& batch);
  Status ReadControls(const NodeRun& run, const Image& image, const ScalerRequest& plan, Batch& batch) const;
  void NarrowCrops(const Image& source, const ScalerRequest& plan, const Rect& region,
                   const ScalerImages& images) const;
  StatusOr<ScalerImages> ObtainImages(const NodeRun& run, int32_t index, const ScalerOutputAllocationParams& params);
  Status RunContexts(const NodeRun& run, Batch& batch);
  void SendResults(NodeRun& run, const Batch& batch);
  void SendDump(NodeRun& run, int32_t index, const Batch& batch);

  const Config config_;
  const std::shared_ptr<ScalerController> scaler_controller_;
  const bool is_snapshot_scaler_;
  const bool enable_color_space_verification_;
  const std::string debug_log_name_;  // empty: no debug logging
  const bool rotate_and_crop_use_scaler_crop_;

  Deferrable<int32_t> max_frame_rate_{"max_frame_rate"};
  Deferrable<Size> input_size_{"input_size"};
  Deferrable<Size> high_frequency_input_size_{"high_frequency_input_size"};
  Deferrable<NormalizedCrop> post_warp_crop_{"post_warp_crop"};

  const WindowParams all_frames_ = {.size = config_.batch_size, .skip = config_.batch_size};
  const WindowParams first_frame_ = {.size = 1, .skip = config_.batch_size};
  TypedInputPort<Image> input_image_{"input_image", ImageWindow(config_.input_medium)};
  TypedInputPort<Image> high_frequency_input_image_{"high_frequency_input_image",
                                                    ImageWindow(config_.high_frequency_input_medium)};
  TypedInputPort<ScalerRequest> scaler_request_{"scaler_request", all_frames_};
  InputPort dpm_mode_{"dpm_mode", FrameTypePattern::ForControlType(DpmFrame::control_type_id()), first_frame_};
  TypedInputPort<PixelCropRect> scaler_crop_input_{"scaler_crop_input", first_frame_};
  TypedInputPort<TuningPointSet> tuning_point_set_{"tuning_point_set", first_frame_};
  TypedInputPort<ExposureConfig> exposure_config_{"exposure_config", first_frame_};
  RequestInputPort request_;
  std::deque<Output> outputs_;
  TypedOutputPort<ScalerCrop> scaler_crop_{"scaler_crop", input_image_};
  TypedOutputPort<NormalizedCrop> second_stage_crop_output_{"second_stage_crop_output", input_image_};
  TypedOutputPort<CamDataDump> dump_data_{"scaler_node_dump_data", input_image_};
  TypedOutputPort<Metadata> metadata_{"metadata", input_image_};

  ScalerOutputImageAllocator image_allocator_;
  EffectivePowerMode power_mode_;
  int32_t max_outputs_per_context_ = 0;
  BlockContexts<ScalerContext> contexts_;
};

}  // namespace rezaz
