// A device with one small camera, and all the controllers that the 3A nodes need. The algorithms and parsers are the
// real ones; the sensors beside the camera and the throttle answer what the test says.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <utility>
#include <vector>

#include "rezaz/api/controllers/auto_exposure_controller.h"
#include "rezaz/api/controllers/auto_white_balance_controller.h"
#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/controllers/power_throttle/power_throttle_controller.h"
#include "rezaz/core/data_types/request_payload.h"
#include "rezaz/core/data_types/sensor_properties.h"
#include "rezaz/core/data_types/shutter_notification.h"

namespace rezaz {

class ThreeADevice : public DeviceContext {
 public:
  static constexpr Size kImageSize = {512, 384};  // also the active array
  static constexpr uint32_t kCameraId = 2;

  struct Options {
    bool simple_algorithms = false;
    StatsWindowParams window;  // what both algorithms say they want
  };

  // Sets the process's chip revision.
  ThreeADevice() : ThreeADevice(Options()) {}
  explicit ThreeADevice(const Options& options);

  CameraId camera;
  rezaz_api::SensorModeInfo mode;
  rezaz_api::SensorStaticProperties sensor;

  std::map<ThrottleFeature, ThrottleDecision> throttle;
  std::vector<std::pair<int64_t, int64_t>> gyro_queries;  // start and end

  // Each is called after its algorithm has run, and may change what that answered.
  std::function<void(const AeControllerInput&, ResultMetadata, StatusOr<std::vector<AeControllerResult>>&)> on_exposure;
  std::function<void(const AwbControllerInput&, ResultMetadata, StatusOr<std::vector<AwbControllerResult>>&)>
      on_white_balance;
};

// Automatic exposure and white balance at 30 frames a second.
std::shared_ptr<CameraMetadata> MakeAutoSettings();

RequestPayload MakeRequest(uint32_t id, std::shared_ptr<const CameraMetadata> settings = MakeAutoSettings(),
                           absl::flat_hash_set<int32_t> streams = {});

// Stamped. The exposure ends with the start of the frame.
std::shared_ptr<ShutterNotification> MakeShutter(int64_t start_of_frame_ns, Duration exposure = Milliseconds(10));

std::shared_ptr<SensorProperties> MakeSensorProperties(Duration exposure = Milliseconds(10));

}  // namespace rezaz
