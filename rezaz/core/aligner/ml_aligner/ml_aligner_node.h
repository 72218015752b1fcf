// Has the product's learned algorithm find the motion between the frames of a camera, from their pyramids. It takes the
// align block's place for the merge node.
#pragma once

#include <atomic>
#include <memory>
#include <string>
#include <string_view>

#include "absl/container/flat_hash_set.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/controllers/ml_aligner/ml_aligner_controller.h"
#include "rezaz/core/aligner/alignment_power_mode.h"
#include "rezaz/core/data_types/dump_options.h"
#include "rezaz/core/data_types/front_end_payloads.h"
#include "rezaz/core/data_types/statistics_payloads.h"
#include "rezaz/core/fe/common_fe.h"
#include "rezaz/fabric/ports/request_input_port.h"
#include "rezaz/utils/deferrable.h"

namespace rezaz {

struct MlAlignerNodeSettings {
  bool use_tuning = false;
  DumpOptions dump_options = {};
};

class MlAlignerNode : public Node {
 public:
  using Settings = MlAlignerNodeSettings;

  static StatusOr<std::shared_ptr<MlAlignerNode>> Make(std::string_view name, const DeviceContext& device_context,
                                                       const Settings& settings, const CameraId& camera,
                                                       std::shared_ptr<Allocator> allocator);
  // The allocator is needed; without a throttle nothing is throttled.
  MlAlignerNode(std::string_view name, std::shared_ptr<MlAlignerController> controller,
                std::shared_ptr<PowerThrottleController> throttle, const Settings& settings, const CameraId& camera,
                std::shared_ptr<Allocator> allocator);

  // Of the pictures that are merged, and of those from which the pyramids are made. To be assigned before the start.
  Deferrable<Size>& tnr_input_image_size() { return tnr_input_image_size_; }
  Deferrable<Size>& gp_input_size() { return gp_input_size_; }

  InputProxy request() { return ProxyOf(this, request_); }
  InputProxy gaussian_pyramid_set() { return ProxyOf(this, gaussian_pyramid_set_); }
  InputProxy tuning_point_set() { return ProxyOf(this, tuning_point_set_); }
  InputProxy dpm_mode() { return ProxyOf(this, dpm_mode_); }
  OutputProxy align_map() { return ProxyOf(this, align_map_); }
  OutputProxy dump_data() { return ProxyOf(this, dump_data_); }

  std::string GetClassName() const override { return "MlAlignerNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override;
  void Flush(const FlushMarks&) override { flushed_ = true; }

 protected:
  Status StartImpl() override;
  Status StopImpl() override;

 private:
  Status Align(NodeRun& run);

  const Settings settings_;
  const std::shared_ptr<MlAlignerController> controller_;
  Deferrable<Size> tnr_input_image_size_{"tnr_input_image_size"};
  Deferrable<Size> gp_input_size_{"gp_input_size"};

  RequestInputPort request_{"request", MetadataAccessList(absl::flat_hash_set<uint32_t>())};
  TypedInputPort<GaussianPyramidSet> gaussian_pyramid_set_{"gaussian_pyramid_set"};
  TypedInputPort<TuningPointSet> tuning_point_set_{"tuning_point_set"};
  InputPort dpm_mode_{"dpm_mode", MakePowerModePattern()};
  TypedOutputPort<AlignmentMap> align_map_{"ml_align_map", gaussian_pyramid_set_};
  TypedOutputPort<CamDataDump> dump_data_{"ml_align_node_dump_data", gaussian_pyramid_set_};

  std::shared_ptr<MlAlignerContext> context_;  // from start to stop
  AlignmentPowerMode power_mode_;
  std::atomic<bool> flushed_ = false;  // since the last frame
};

}  // namespace rezaz
