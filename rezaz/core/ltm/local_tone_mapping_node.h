// Sends the local tone mapping of each batch of one camera. It goes by the thumbnail of the very frame, so the image
// pipe must wait for it.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "rezaz/api/algo/data_types/three_a_types.h"
#include "rezaz/api/controllers/cam_data_dump/cam_data_dump.h"
#include "rezaz/controllers/local_tone_mapping/local_tone_mapping_controller.h"
#include "rezaz/controllers/ois/ois_controller.h"
#include "rezaz/core/data_types/flash_state.h"
#include "rezaz/core/data_types/front_end_payloads.h"
#include "rezaz/core/data_types/sensor_properties.h"
#include "rezaz/core/data_types/three_a_payloads.h"
#include "rezaz/core/node_utils/effective_power_mode.h"
#include "rezaz/core/node_utils/optional_ports.h"
#include "rezaz/fabric/graph/graph_configuration.h"
#include "rezaz/fabric/node/node_run.h"
#include "rezaz/fabric/ports/request_input_port.h"

namespace rezaz {

class DeviceContext;

// Fixed for the life of a node, which keeps a const copy. The constructor turns the use_ flags for
// ports into the set of inputs the node waits for, so setting one without connecting a producer
// changes more than the controller's input.
struct LocalToneMappingNodeConfig {
  int32_t batch_size = 1;
  LocalToneMappingCamera camera;
  int32_t sensor_orientation = 0;     // degrees; the next, too, is for the dump only
  // Must not be negative. Multiplied by batch_size to get frames: 3 batches of 2 frames make an
  // offset of 6.
  int32_t sensor_pipeline_delay = 0;  // batches
  // No context is created then, yet the node still takes its inputs and sends identity data for
  // each batch it would otherwise map.
  bool bypass_controller = false;     // the pictures keep their tones
  bool photo_preview_mode = false;    // videos are treated like photos
  bool realtime_priority = false;
  // Opens the dump output and also lets in the inputs that only the dump reads.
  bool enable_dump = false;

  // Which inputs there are besides those that every camera has.
  bool use_tuning_point_set = false;
  bool use_flash_state = false;
  // Also moves the face detection window back by one batch.
  bool use_segmentation_mask = false;
  bool use_face_detection = false;
  bool use_ois_luma_shading = false;
  // Has no effect unless enable_dump is set too.
  bool use_sls_dehaze = false;
  // Independent of use_ois_luma_shading, which opens an input port instead.
  bool use_ois = false;  // samples come from its controller
};

// Maps tones for a single camera. It is declared as not parallelizable, which suits the state that
// MapTones and FetchOisSamples change without a lock.
class LocalToneMappingNode : public Node {
 public:
  using Config = LocalToneMappingNodeConfig;
  // Handing these in directly lets a node be built without a DeviceContext. The tone mapping
  // controller must not be null, as GetScaledImageSize calls through it, and so does StartImpl
  // unless the controller is bypassed.
  struct Controllers {
    std::shared_ptr<LocalToneMappingV1Controller> tone_mapping;
    std::shared_ptr<PowerThrottleController> power_throttle;
    std::shared_ptr<OisController> ois;  // may be null
  };

  static StatusOr<std::shared_ptr<LocalToneMappingNode>> Make(
      std::string_view name, const DeviceContext& device_context, const CameraId& camera_id,
      const GraphConfiguration& graph_configuration, std::shared_ptr<Allocator> allocator, const Config& config);

  LocalToneMappingNode(std::string_view name, Controllers controllers, const CameraId& camera_id,
                       const GraphConfiguration& graph_configuration, std::shared_ptr<Allocator> allocator,
                       const Config& config);

  // Of the thumbnail.
  Size GetScaledImageSize() const { return controllers_.tone_mapping->GetScaledImageSize(); }

  // Every port has a proxy, including those that the configuration leaves out of the input group,
  // so having a proxy doesn't mean that the node listens to the port.
  InputProxy request() { return ProxyOf(this, request_); }
  InputProxy dpm_mode() { return ProxyOf(this, dpm_mode_); }
  InputProxy ae_data() { return ProxyOf(this, ae_data_); }
  InputProxy latest_ae_data() { return ProxyOf(this, latest_ae_data_); }
  InputProxy scaled_image() { return ProxyOf(this, scaled_image_); }
  InputProxy sensor_properties() { return ProxyOf(this, sensor_properties_); }
  InputProxy post_sensor_gain_set() { return ProxyOf(this, post_sensor_gain_set_); }
  InputProxy tuning_point_set() { return ProxyOf(this, tuning_point_set_); }
  InputProxy flash_state() { return ProxyOf(this, flash_state_); }
  InputProxy segmentation_mask() { return ProxyOf(this, segmentation_mask_); }
  InputProxy face_detection() { return ProxyOf(this, face_detection_); }
  InputProxy ois_luma_shading() { return ProxyOf(this, ois_luma_shading_); }
  InputProxy sls_dehaze() { return ProxyOf(this, sls_dehaze_); }

  OutputProxy local_tone_mapping() { return ProxyOf(this, local_tone_mapping_); }
  OutputProxy dump_data() { return ProxyOf(this, dump_data_); }

  std::string GetClassName() const override { return "LocalToneMappingNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override;

 private:
  Status StartImpl() override;
  Status StopImpl() override;

  Status MapTones(NodeRun& run);
  Status SendIdentity(NodeRun& run);
  // Not const, unlike its neighbours, because fetching OIS samples moves next_ois_sample_ns_
  // forward.
  StatusOr<LocalToneMappingControllerInput> AssembleInput(const NodeRun& run, const RequestPayload& request);
  void AddExposure(const NodeRun& run, const AeFrameData& ae, LocalToneMappingControllerInput& input) const;
  bool IsVideo(const RequestPayload& request) const;
  std::shared_ptr<const OisSamplePacket> FetchOisSamples();
  std::shared_ptr<CamDataDump> MakeDump(const NodeRun& run, const LocalToneMappingControllerInput& input) const;

  // Must stay ahead of the windows and ports: members are initialized in the order of declaration,
  // and batch_ and latest_ read their sizes from here. In the same way controllers_ must precede
  // power_mode_.
  const Config config_;
  const Controllers controllers_;
  const CameraId camera_id_;
  const GraphConfiguration graph_configuration_;
  const bool logs_progress_;

  const WindowParams batch_ = {.skip = config_.batch_size};
  // Looks ahead to the batches that the sensor pipeline has yet to deliver. With a batch size of 2
  // and a delay of 3, skip is 2 and both offset and slack are 6. With a delay of 0 the window
  // would match batch_, and the constructor leaves the port out.
  const WindowParams latest_ = {.skip = config_.batch_size,
                                .offset = config_.sensor_pipeline_delay * config_.batch_size,
                                .acceptable_slack = config_.sensor_pipeline_delay * config_.batch_size};
  RequestInputPort request_;
  InputPort dpm_mode_{"dpm_mode", FrameTypePattern::ForControlType(DpmFrame::control_type_id()), batch_};
  TypedInputPort<AeFrameData> ae_data_{"ae_data", batch_};
  TypedInputPort<AeFrameData> latest_ae_data_{"latest_ae_data", latest_};
  TypedInputPort<Image> scaled_image_{"scaled_image", batch_};
  TypedInputPort<SensorProperties> sensor_properties_{"sensor_properties", batch_};
  TypedInputPort<AppliedGainSet> post_sensor_gain_set_{"post_sensor_gain_set", batch_};
  TypedInputPort<TuningPointSet> tuning_point_set_{"tuning_point_set", batch_};
  TypedInputPort<FlashState> flash_state_{"flash_state", batch_};
  TypedInputPort<Image> segmentation_mask_{"segmentation_mask", batch_};
  // Has no initializer here because its window depends on use_segmentation_mask as well as on the
  // batch size; the constructor sets it.
  TypedInputPort<rezaz_api::FaceDetectData> face_detection_;
  TypedInputPort<ResidualLumaShading> ois_luma_shading_{"ois_luma_shading", batch_};
  TypedInputPort<SlsDehazeCoefficients> sls_dehaze_{"sls_dehaze", batch_};
  // Both outputs are built from request_, so they have to be declared after it.
  TypedOutputPort<LocalToneMappingDataV1> local_tone_mapping_{"local_tone_mapping", request_};
  TypedOutputPort<CamDataDump> dump_data_{"local_tone_mapping_node_dump_data", request_};

  // Keeps the last announced mode between batches, answers whether the camera is in standby and
  // decides on throttling.
  EffectivePowerMode power_mode_;

  // From start to stop.
  std::shared_ptr<LocalToneMappingContext> context_;  // null when the controller is bypassed
  // Null before the start and when there is no OIS controller; FetchOisSamples then returns no
  // samples.
  std::unique_ptr<OisPowerHandle> ois_;
  // The first timestamp, in nanoseconds, that hasn't been handed to the controller; 0 asks for
  // everything there is.
  int64_t next_ois_sample_ns_ = 0;
};

}  // namespace rezaz
