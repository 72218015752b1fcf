#pragma once

#include <memory>
#include <string>
#include <vector>

#include "rezaz/controllers/roi_tracking/roi_tracking_instance.h"

namespace rezaz {

class RoiTrackingControllerImplementation final : public RoiTrackingController {
 public:
  // Properties decide on the number and the kind of the trackers.
  RoiTrackingControllerImplementation();

  std::string GetName() const override { return "roi-tracking-controller"; }
  std::unique_ptr<RoiTrackingContext> ConfigureForSession(const RoiTrackingContextOptions& options) override;
  void NotifyFrameDrop(const CameraId& camera, rezaz_api::RoiTrackingInitiator initiator, RoiTrackingDrop drop,
                       int64_t frame_number) override;

 private:
  const RoiTrackingSettings settings_;
  std::vector<std::shared_ptr<RoiTrackingInstance>> instances_;  // one or two
};

}  // namespace rezaz
