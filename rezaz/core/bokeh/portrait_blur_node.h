// Blurs the background of one camera's pictures while portraits are taken.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "rezaz/api/algo/data_types/face_detect_data.h"
#include "rezaz/controllers/bokeh/portrait_blur_controller.h"
#include "rezaz/core/bokeh/bokeh_frame.h"
#include "rezaz/core/data_types/af_frame_data.h"
#include "rezaz/core/data_types/shutter_notification.h"
#include "rezaz/core/motion_inputs/camera_crops.h"
#include "rezaz/core/node_utils/effective_power_mode.h"
#include "rezaz/core/node_utils/optional_ports.h"
#include "rezaz/fabric/node/node_run.h"
#include "rezaz/fabric/ports/request_input_port.h"

namespace rezaz {

class DeviceContext;

struct PortraitBlurNodeSpec {
  CameraId camera_id;
  BokehCamera camera;
  Rect sensor_mode_crop;     // of the active array
  bool is_bypassed = false;  // the pictures go on as they came
  bool has_dual_pd_input = false;
  bool has_af_input = false;
  bool has_face_detection_input = false;
};

class PortraitBlurNode : public Node {
 public:
  static constexpr std::string_view kProcessGroup = "portrait_blur_process_group";

  // NotFound without a controller. On the main rear camera this also votes for the cameras that shall lead while the
  // session lasts, in place of what an earlier one has left.
  static StatusOr<std::shared_ptr<PortraitBlurNode>> Make(std::string_view name, const DeviceContext& device_context,
                                                          const PortraitBlurNodeSpec& spec,
                                                          std::shared_ptr<Allocator> allocator);
  PortraitBlurNode(std::string_view name, std::shared_ptr<PortraitBlurController> controller,
                   const PortraitBlurNodeSpec& spec, std::shared_ptr<Allocator> allocator);

  InputProxy request() { return {this, &request_}; }
  InputProxy dpm_mode() { return {this, &dpm_mode_}; }
  InputProxy shutter_notification() { return {this, &shutter_notification_}; }
  InputProxy pd_raw_buf() { return ProxyOf(this, pd_raw_buf_); }
  InputProxy face_detection() { return ProxyOf(this, face_detection_); }
  InputProxy yuv_image_input() { return {this, &yuv_image_input_}; }
  InputProxy af_data() { return ProxyOf(this, af_data_); }
  OutputProxy yuv_image() { return {this, &yuv_image_}; }

  std::string GetClassName() const override { return "PortraitBlurNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override;

 private:
  Status StartImpl() override;
  Status StopImpl() override;
  Status Blur(NodeRun& run);

  const PortraitBlurNodeSpec spec_;
  const std::shared_ptr<PortraitBlurController> controller_;

  std::unique_ptr<BokehContext> context_;  // from the start to the stop
  EffectivePowerMode power_mode_;
  CameraCrops crops_;

  RequestInputPort request_;
  InputPort dpm_mode_{"dpm_mode", FrameTypePattern::ForControlType(DpmFrame::control_type_id())};
  TypedInputPort<ShutterNotification> shutter_notification_{"shutter_notification"};
  TypedInputPort<Image> pd_raw_buf_{"pd_raw_buf"};
  TypedInputPort<rezaz_api::FaceDetectData> face_detection_{"face_detection"};
  TypedInputPort<Image> yuv_image_input_{"yuv_image", FrameTypePattern::ForImage({{kBokehImageFormat}})};
  TypedInputPort<AfFrameData> af_data_{"af_data"};
  TypedOutputPort<Image> yuv_image_{"yuv_image", request_, FrameTypePattern::ForImage({{kBokehImageFormat}})};
};

}  // namespace rezaz
