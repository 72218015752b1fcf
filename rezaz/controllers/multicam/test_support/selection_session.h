// A session of a logical camera that only chooses cameras, request by request. For tests of who leads and who follows.
#pragma once

#include <memory>
#include <set>
#include <string>
#include <vector>

#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/controllers/model_specific_data/model_specific_data_controller_base.h"
#include "rezaz/controllers/multicam/multicam_controller.h"
#include "rezaz/controllers/multicam/selection/multicam_context.h"

namespace rezaz {

// Behind the rear camera 0 stand the wide 2, the ultra-wide 3, the tele 4 and the wide's virtual twin 5; behind the
// front camera 1 the inner 6 and the outer 7 of a phone that folds.
class SelectionPhone : public ModelSpecificDataControllerBase {
 public:
  SelectionPhone();

  CameraId Camera(uint32_t number) const;

 private:
  CameraId Add(uint32_t number, const ModuleSpec& module, float focal_length, float sensor_width);
};

// The stream of a logical camera, as the session has it: one for each physical camera.
std::vector<HwlStreamInfo> OfEach(std::vector<uint32_t> cameras, HwlStreamInfo stream);
HwlStreamInfo Yuv(int32_t width, int32_t height);
HwlStreamInfo PhysicalYuv(uint32_t camera);

class SelectionSession {
 public:
  SelectionSession(std::shared_ptr<MulticamController> controller, const SelectionPhone& phone);
  ~SelectionSession();

  // These hold from the next Open on.
  uint32_t logical_camera = 0;
  std::vector<HwlStreamInfo> streams = OfEach({2, 3, 4, 5}, Yuv(640, 480));
  const std::shared_ptr<CameraMetadata> session_params = std::make_shared<CameraMetadataImplementation>();
  RoiTransformationType roi_transformation_type = RoiTransformationType::kFov;

  // Ends the one before.
  Status Open();

  // For a test that chooses the cameras itself. It must go before this session, which tells it what 3A wants.
  StatusOr<std::unique_ptr<MulticamContext>> MakeContext();

  // These hold from the next request on.
  MulticamContextRequest request;
  const std::shared_ptr<CameraMetadata> settings = std::make_shared<CameraMetadataImplementation>();
  MulticamVotes three_a;
  AdaptiveStreamWish adaptive_stream;
  std::set<ThrottleFeature> throttled;

  // The lead, and behind a "+" each follower: "2+4". "2+4/3" when it gets one request of three.
  std::string Choose(float zoom_ratio);

 private:
  class Throttle;

  const std::shared_ptr<MulticamController> controller_;
  const SelectionPhone& phone_;
  std::unique_ptr<MulticamContext> context_;
};

}  // namespace rezaz
