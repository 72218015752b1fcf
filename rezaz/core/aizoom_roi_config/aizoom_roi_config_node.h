// Asks the zoom controller once a batch which region the tracker is to follow, and passes that on while the zoom is so
// high that it matters.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "rezaz/api/algo/data_types/face_detect_data.h"
#include "rezaz/api/algo/data_types/saliency_data.h"
#include "rezaz/controllers/aizoom/aizoom_controller.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/core/data_types/dpm.h"
#include "rezaz/core/node_utils/optional_ports.h"
#include "rezaz/fabric/node/node_run.h"
#include "rezaz/fabric/ports/request_input_port.h"
#include "rezaz/utils/deferrable.h"

namespace rezaz {

struct AiZoomRoiConfigNodeSpec {
  bool use_face_detect_data = false;
  bool use_saliency_data = false;
  int32_t batch_size = 1;
};

class AiZoomRoiConfigNode : public Node {
 public:
  static StatusOr<std::shared_ptr<AiZoomRoiConfigNode>> Make(std::string_view name, const DeviceContext& device_context,
                                                             const AiZoomRoiConfigNodeSpec& spec,
                                                             const CameraId& camera_id);
  AiZoomRoiConfigNode(std::string_view name, std::shared_ptr<AiZoomController> controller,
                      const AiZoomRoiConfigNodeSpec& spec, const CameraId& camera_id);

  Deferrable<Size>& active_array_size() { return active_array_size_; }  // to be assigned before the start

  InputProxy request() { return {this, &request_}; }
  InputProxy dpm_mode() { return {this, &dpm_mode_}; }
  InputProxy face_detect_data() { return ProxyOf(this, face_detect_data_); }
  InputProxy saliency_data() { return ProxyOf(this, saliency_data_); }
  InputProxy aizoom_roi_tracking_data() { return {this, &aizoom_tracking_data_}; }
  InputProxy zir_roi_tracking_data() { return {this, &zir_tracking_data_}; }
  OutputProxy roi_tracking_config() { return {this, &roi_tracking_config_}; }

  std::string GetClassName() const override { return "AiZoomRoiConfigNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override;

 protected:
  Status StartImpl() override;
  Status StopImpl() override;

 private:
  using TrackingData = FencedPayload<RoiTrackingOutputs>;

  Status Configure(NodeRun& run);
  std::shared_ptr<TrackingData> FindTrackedRegions(const NodeRun& run) const;

  const CameraId camera_id_;
  const std::shared_ptr<AiZoomController> controller_;
  std::unique_ptr<AiZoomContext> context_;  // while started
  Deferrable<Size> active_array_size_{"active_array_size"};

  RequestInputPort request_;
  InputPort dpm_mode_;
  TypedInputPort<rezaz_api::FaceDetectData> face_detect_data_;
  TypedInputPort<SaliencyData> saliency_data_;
  TypedInputPort<TrackingData> aizoom_tracking_data_;  // of the batch before
  TypedInputPort<TrackingData> zir_tracking_data_;     // of the application's tracker
  TypedOutputPort<RoiTrackingConfigList> roi_tracking_config_{"roi_tracking_config", request_};
};

}  // namespace rezaz
