// Runs one step ahead of the camera-interface node: finds the buffers that the Bayer images of a request are written
// to, and then says that the request is ready, so that no sensor frame is aimed at while a buffer is still waited for.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "rezaz/api/memory/exposure_set.h"
#include "rezaz/core/camera_interface/camera_interface_config.h"
#include "rezaz/core/fe/common_fe.h"
#include "rezaz/fabric/ports/request_input_port.h"

namespace rezaz {

class FrontendRequestNode : public Node {
 public:
  // `sensor_crop`: what the sensor's output shows of the active array. `secondary_stream_id`: a second RAW stream, or
  // -1.
  FrontendRequestNode(std::string_view name, ColorFilterArrangement color_filter_arrangement,
                      const NormalizedCrop& sensor_crop, const CameraInterfaceConfig& camera_interface_config,
                      FrameworkStreamId secondary_stream_id, std::shared_ptr<Allocator> allocator);

  InputProxy request() { return ProxyOf(this, request_); }
  InputProxy dpm_mode() { return ProxyOf(this, dpm_mode_); }
  InputProxy bayer_wdma_crop_rect() { return ProxyOf(this, bayer_wdma_crop_rect_); }  // sensor-output pixels

  OutputProxy frontend_nodes_ready_to_process() { return ProxyOf(this, frontend_nodes_ready_to_process_); }
  OutputProxy raw_bayer_dma_allocation() { return ProxyOf(this, raw_bayer_dma_allocation_); }
  OutputProxy raw_secondary_bayer_dma_allocation() { return ProxyOf(this, raw_secondary_bayer_dma_allocation_); }

  std::string GetClassName() const override { return "FrontendRequestNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override;

 protected:
  Status StopImpl() override;

 private:
  struct Destination;

  Status AllocateForCameraInterfaceNode(NodeRun& run, bool leaves_standby);
  Status CheckCrop(const Rect& crop) const;
  StatusOr<std::optional<Destination>> ChoosePrimary(const RequestPayload& request, const Rect* crop) const;
  StatusOr<std::optional<Destination>> ChooseSecondary(const RequestPayload& request, const Rect* crop) const;
  StatusOr<Destination> MakeFullSizeDestination() const;
  void AllocateAndSend(NodeRun& run, const Destination& destination, TypedOutputPort<RawImageSet>& port);
  void SendReady(NodeRun& run);

  const CameraInterfaceConfig camera_interface_config_;
  const Image::Sideband default_sideband_;
  const FrameworkStreamId secondary_stream_id_;
  const std::shared_ptr<Allocator> allocator_;  // that of the camera-interface node
  const bool drop_first_frames_;
  const bool front_end_event_log_enabled_;

  RequestInputPort request_;
  InputPort dpm_mode_;
  TypedInputPort<Rect> bayer_wdma_crop_rect_;
  TypedOutputPort<ReadySignal> frontend_nodes_ready_to_process_;
  TypedOutputPort<RawImageSet> raw_bayer_dma_allocation_;
  TypedOutputPort<RawImageSet> raw_secondary_bayer_dma_allocation_;

  PowerMode last_power_mode_ = PowerMode::kStandby;
};

}  // namespace rezaz
