// Finds out for each batch of a camera what it is taken for and in which light, and sends a tuning point for each of
// its exposures. With that the drivers' controllers get the tuning of their blocks from the tuning controller.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "rezaz/api/controllers/cam_data_dump/cam_data_dump.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/api/tuning/use_case.h"
#include "rezaz/core/data_types/dump_options.h"
#include "rezaz/core/data_types/focus_payloads.h"
#include "rezaz/core/data_types/front_end_payloads.h"
#include "rezaz/core/data_types/scaler_request.h"
#include "rezaz/core/data_types/sensor_properties.h"
#include "rezaz/core/node_utils/effective_power_mode.h"
#include "rezaz/core/node_utils/optional_ports.h"
#include "rezaz/core/tuning/frame_coordinates.h"
#include "rezaz/fabric/graph/graph_configuration.h"
#include "rezaz/fabric/node/node_run.h"
#include "rezaz/fabric/ports/request_input_port.h"
#include "rezaz/metadata/shared_metadata_source.h"
#include "rezaz/utils/deferrable.h"
#include "rezaz_iq/tuning_sensor_state.h"

namespace rezaz {

class CropCalculator;
class DebugInterceptController;
class DeviceContext;
class TuningController;

struct TuningNodeSpec {
  // What the frames are taken for.
  bool dezori_enabled = false;
  bool is_camera_app_zir_or_face_auth = false;
  bool vuzivaz64_enabled = false;
  bool devoza_enabled = false;
  bool video_bokeh_enabled = false;
  bool is_for_rawish_pipeline = false;
  FaceAuthSessionType face_auth_session_type = FaceAuthSessionType::kNone;
  float amberlyn_value = 0;

  // Inputs.
  bool has_preview_scaler_request = false;
  bool has_video_scaler_request = false;
  bool has_pre_scaler_request = false;
  bool has_actuator_position = false;

  bool realtime_scheduling = false;
  int32_t window_skip = 1;  // frames that share one set of points
  DumpOptions dump_flags;

  // No graph of this program sets this.
  rezaz_api::ExposureMode output_exposure_mode = rezaz_api::ExposureMode::kSingleExposure;
};

// While exposure or white balance is missing, the coordinates of the last complete frame stay.
class TuningNode : public Node {
 public:
  // `default_stream_id`: the stream for which a scaler makes the input of the JPEG encoder.
  static StatusOr<std::shared_ptr<TuningNode>> Make(std::string_view name, const DeviceContext& device_context,
                                                    GraphConfiguration graph_configuration, const TuningNodeSpec& spec,
                                                    const CameraId& camera_id,
                                                    std::optional<int32_t> default_stream_id);

  TuningNode(std::string_view name, std::shared_ptr<TuningController> tuning_controller,
             std::shared_ptr<DebugInterceptController> debug_intercept_controller,
             GraphConfiguration graph_configuration, const TuningNodeSpec& spec, const CameraId& camera_id,
             const LensDescription& lens, std::optional<int32_t> default_stream_id);

  // Needed before the start; the calculator only with a pre-scaler.
  Deferrable<TuningSensorModeInfo>& sensor_mode_info() { return sensor_mode_info_; }
  void SetPreScalerCropCalculator(std::shared_ptr<CropCalculator> calculator) {
    pre_scaler_crop_calculator_ = std::move(calculator);
  }

  InputProxy request() { return ProxyOf(this, request_); }
  InputProxy dpm_mode() { return ProxyOf(this, dpm_mode_); }
  InputProxy exposure_configs() { return ProxyOf(this, exposure_configs_); }
  InputProxy ae_frame_data() { return ProxyOf(this, ae_frame_data_); }
  InputProxy awb_frame_data() { return ProxyOf(this, awb_frame_data_); }
  InputProxy preview_scaler_request() { return ProxyOf(this, preview_scaler_request_); }
  InputProxy video_scaler_request() { return ProxyOf(this, video_scaler_request_); }
  InputProxy pre_scaler_request() { return ProxyOf(this, pre_scaler_request_); }
  InputProxy sensor_per_frame_property() { return ProxyOf(this, sensor_per_frame_property_); }
  InputProxy actuator_position() { return ProxyOf(this, actuator_position_); }

  OutputProxy tuning_point_set() { return ProxyOf(this, tuning_point_set_); }
  OutputProxy cam_data_dump() { return ProxyOf(this, cam_data_dump_); }
  OutputProxy response_metadata() { return ProxyOf(this, response_metadata_); }

  std::string GetClassName() const override { return "TuningNode"; }
  Status ProcessInput(const InputFrameMap& inputs) override;
  void DumpState(std::ostream& out) override;

 private:
  struct FrameInputs;

  // What the main scaler gets.
  struct PreScaled {
    float ratio = 1;
    NormalizedCrop crop;  // of the active array
    Size size;
  };

  Status StartImpl() override;
  Status StopImpl() override;

  Status ProcessRequest(NodeRun& run);
  const ScalerRequest* GetScalerRequest(const NodeRun& run, const TypedInputPort<ScalerRequest>& port,
                                        std::string_view drop_text) const;
  StatusOr<TuningPointSet> ComputeTuningPoints(const FrameInputs& inputs);
  std::shared_ptr<CamDataDump> MakeDump(const TuningPointSet& points) const;

  int32_t StreamIdOf(const ScalerOutputSpec& output) const;
  GraphConfiguration::StreamIds GetRequestedStreamIds(const FrameInputs& inputs) const;
  rezaz_api::StreamMode ChooseStreamMode(const FrameInputs& inputs, const GraphConfiguration::StreamIds& ids) const;
  UseCase MakeUseCase(const FrameInputs& inputs, const StreamInfo& stream, rezaz_api::StreamMode stream_mode) const;
  void NoteUseCase(const UseCase& use_case, const TuningSensorState& state, const StreamInfo& stream);

  Status UpdateCoordinates(const FrameInputs& inputs, rezaz_api::StreamMode stream_mode);
  StatusOr<PreScaled> ComputePreScaling(const FrameInputs& inputs) const;
  float ComputeMainScalerRatio(const FrameInputs& inputs, rezaz_api::StreamMode stream_mode,
                               const PreScaled& pre_scaled) const;
  void OfferCoordinatesToDebugGui(const FrameInputs& inputs);

  const std::shared_ptr<TuningController> tuning_controller_;
  const std::shared_ptr<DebugInterceptController> debug_intercept_controller_;  // may be null
  const GraphConfiguration graph_configuration_;
  const TuningNodeSpec spec_;
  const CameraId camera_id_;
  const LensDescription lens_;
  const std::optional<int32_t> default_stream_id_;
  const std::optional<rezaz_api::StreamMode> fixed_stream_mode_;
  const bool serves_snapshots_;
  const bool enable_tuning_usecase_log_;
  const bool enable_color_space_logs_;
  Deferrable<TuningSensorModeInfo> sensor_mode_info_;
  std::shared_ptr<CropCalculator> pre_scaler_crop_calculator_;

  const WindowParams window_ = {.skip = spec_.window_skip};
  RequestInputPort request_;
  InputPort dpm_mode_;
  TypedInputPort<ExposureConfig> exposure_configs_{"exposure_configs", window_};
  TypedInputPort<AeFrameData> ae_frame_data_{"ae_frame_data", window_};
  TypedInputPort<AwbFrameData> awb_frame_data_{"awb_frame_data", window_};
  TypedInputPort<ScalerRequest> preview_scaler_request_{"preview_scaler_request", window_};
  TypedInputPort<ScalerRequest> video_scaler_request_{"video_scaler_request", window_};
  TypedInputPort<ScalerRequest> pre_scaler_request_{"pre_scaler_request", window_};
  TypedInputPort<SensorProperties> sensor_per_frame_property_{"sensor_per_frame_property", window_};
  TypedInputPort<ActuatorPosition> actuator_position_{"actuator_position", window_};
  TypedOutputPort<TuningPointSet> tuning_point_set_{"tuning_point_set", request_};
  TypedOutputPort<CamDataDump> cam_data_dump_{"cam_data_dump", request_};
  TypedOutputPort<SharedMetadataSource> response_metadata_{"response_metadata", request_};

  EffectivePowerMode power_mode_{camera_id_, /*throttle=*/nullptr};
  ExposureCoordinates coordinates_ = MakeInitialCoordinates(spec_.amberlyn_value);  // these outlast a stop
  std::optional<float> lens_position_;
  int32_t frame_counter_ = 0;  // since the start or the last standby

  Mutex mutex_;  // reports come from another thread
  std::optional<UseCase> last_use_case_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz
