// Follows a region of interest from frame to frame. The tracking nodes of all cameras share one or two trackers, so a
// frame may find them taken by a request that goes first.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string_view>

#include "rezaz/api/algo/data_types/roi_tracking_types.h"
#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/memory/image.h"
#include "rezaz/api/sensor/sensor_per_frame.h"

namespace rezaz {

class MulticamController;

// Of the debug property that lets trackers run without a request.
enum class RoiTrackingOperationMode : int32_t {
  kNormalOperation = 0,
  kSelfTestIdle = 1,
  kSelfTestSaliency = 2,
  kSelfTestCentre = 3,
  kSelfTestFixedCropRatio = 4,
  kSelfTestLimitedRate = 5,
  kSelfTestDualInstances = 6,  // autofocus has a tracker of its own
};

// Why a node did not track in a frame.
enum class RoiTrackingDrop : uint32_t {
  kUnknown = 0,
  kRequestDropped = 1,
  kStandby = 2,
  kThrottled = 3,
  kNoImage = 4,
  kNoSaliency = 5,
  kAlreadyProcessed = 6,
  kApplicationTracks = 7,
  kNoRequest = 8,
  kSelfTestIdle = 9,
};
std::string_view RoiTrackingDropToString(RoiTrackingDrop drop);

// The application's requests go before those of 3A.
constexpr bool IsApplicationInitiator(rezaz_api::RoiTrackingInitiator initiator) {
  return initiator >= rezaz_api::RoiTrackingInitiator::kZirAf && initiator <= rezaz_api::RoiTrackingInitiator::kZirAwb;
}

struct RoiTrackingContextOptions {
  CameraId camera;
  bool wants_second_tracker = false;  // where there is one
  Size active_array_size;             // regions are in its pixels

  // Of a logical camera, for a region to stay when the zoom switches cameras. May be null.
  std::shared_ptr<MulticamController> multicam;
  std::optional<CameraId> logical_camera;

  // Of the lens, in mm, for trackers that use the gyroscope.
  float focal_length = 0;
  float sensor_width = 0;
};

struct RoiTrackingInput {
  const RoiTrackingConfig* config = nullptr;
  rezaz_api::RoiTrackingInitiator initiator = rezaz_api::RoiTrackingInitiator::kUnknown;
  std::shared_ptr<Image> image;          // the one that the request is about; done
  int64_t frame_number = 0;              // of that image
  std::shared_ptr<Image> current_image;  // the newest, where a start looks at an older one
  int64_t current_frame_number = 0;
  RoiTrackingOperationMode operation_mode = RoiTrackingOperationMode::kNormalOperation;
  int32_t orientation = 0;                                                 // of the device, in degrees
  std::optional<Rect> scaler_crop;                                         // active-array pixels that the user sees
  std::optional<uint32_t> lead_camera;                                     // of the request, for a logical camera
  std::optional<int64_t> start_of_exposure;                                // ns
  std::shared_ptr<rezaz_api::SensorPerFrameProperties> sensor_properties;  // may be null
};

// One for each node. Its end ends the tracking that its camera has begun.
class RoiTrackingContext {
 public:
  virtual ~RoiTrackingContext() = default;

  // Adds what was found, possibly a result without a region, also when it fails. Internal while another camera or a
  // request that goes first has the tracker.
  virtual Status Process(const RoiTrackingInput& input, RoiTrackingOutputs& outputs) = 0;
};

// One per device. Thread-safe.
class RoiTrackingController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kRoiTracking;

  virtual std::unique_ptr<RoiTrackingContext> ConfigureForSession(const RoiTrackingContextOptions& options) = 0;

  // Several in a row end the tracking of that camera and initiator.
  virtual void NotifyFrameDrop(const CameraId& camera, rezaz_api::RoiTrackingInitiator initiator, RoiTrackingDrop drop,
                               int64_t frame_number) = 0;
};

}  // namespace rezaz
