// Finds the motion between the frames of a camera with the capture-pipeline library, from small copies of its pictures.
// It takes the align block's place for the merge node.
#pragma once

#include <atomic>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "rezaz/api/controllers/cam_data_dump/cam_data_dump.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/controllers/ilk/ilk_controller.h"
#include "rezaz/core/aligner/alignment_power_mode.h"
#include "rezaz/core/data_types/dump_options.h"
#include "rezaz/core/data_types/front_end_payloads.h"
#include "rezaz/core/fe/common_fe.h"
#include "rezaz/utils/deferrable.h"

namespace rezaz {

struct IlkNodeSettings {
  bool use_tuning = false;
  int32_t batch_size = 1;
  DumpOptions dump_options = {};
};

class IlkNode : public Node {
 public:
  using Settings = IlkNodeSettings;

  static StatusOr<std::shared_ptr<IlkNode>> Make(std::string_view name, const DeviceContext& device_context,
                                                 const Settings& settings, const CameraId& camera,
                                                 std::shared_ptr<Allocator> allocator);
  // The allocator is needed; without a throttle nothing is throttled.
  IlkNode(std::string_view name, std::shared_ptr<IlkController> controller,
          std::shared_ptr<PowerThrottleController> throttle, const Settings& settings, const CameraId& camera,
          std::shared_ptr<Allocator> allocator);

  // Of the pictures that are merged, and of their raw images. To be assigned before the start.
  Deferrable<Size>& source_image_size() { return source_image_size_; }
  Deferrable<Size>& tnr_gp_input_size() { return tnr_gp_input_size_; }
  // What the images on yuv_image() must measure; follows from the source.
  Deferrable<Size>& input_image_size() { return input_image_size_; }

  InputProxy yuv_image() { return ProxyOf(this, yuv_image_); }
  InputProxy dpm_mode() { return ProxyOf(this, dpm_mode_); }
  InputProxy tuning_point_set() { return ProxyOf(this, tuning_point_set_); }
  OutputProxy align_map() { return ProxyOf(this, align_map_); }
  OutputProxy dump_data() { return ProxyOf(this, dump_data_); }

  std::string GetClassName() const override { return "IlkNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override;
  void Flush(const FlushMarks&) override { restarts_ = true; }
  void DumpState(std::ostream& out) override;

 protected:
  Status StartImpl() override;
  Status StopImpl() override;

 private:
  Status AlignBatch(NodeRun& run);
  std::shared_ptr<const TuningPoint> FindTuningPoint(const NodeRun& run) const;

  const Settings settings_;
  const CameraId camera_id_;
  const std::shared_ptr<IlkController> controller_;
  Deferrable<Size> source_image_size_{"source_image_size"};
  Deferrable<Size> tnr_gp_input_size_{"tnr_gp_input_size"};
  Deferrable<Size> input_image_size_{"input_image_size"};

  TypedInputPort<Image> yuv_image_{"yuv_image", WholeBatch(settings_.batch_size)};
  InputPort dpm_mode_{"dpm_mode", MakePowerModePattern(), FirstOfBatch(settings_.batch_size)};
  TypedInputPort<TuningPointSet> tuning_point_set_{"tuning_point_set", FirstOfBatch(settings_.batch_size)};
  TypedOutputPort<AlignmentMap> align_map_{"ilk_align_map", yuv_image_};
  TypedOutputPort<CamDataDump> dump_data_{"ilk_node_dump_data", yuv_image_};

  std::shared_ptr<IlkContext> context_;    // from start to stop; null when there was none to be had
  std::atomic<bool> has_context_ = false;  // for reports from other threads
  AlignmentPowerMode power_mode_;
  std::atomic<bool> restarts_ = false;  // the next frame has none before it
};

}  // namespace rezaz
