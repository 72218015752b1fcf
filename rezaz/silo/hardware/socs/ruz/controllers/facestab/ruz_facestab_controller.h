#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>

#include "rezaz/api/thread/mutex.h"
#include "rezaz/controllers/facestab/facestab_controller.h"
#include "rezaz/murlane/shared_mur_node.h"

namespace rezaz {

// What all contexts share beside the library's node.
struct FacestabSession {
  AmurControllerUtils utils;
  bool is_stabilized = true;  // the last preview was
};

// Runs the face-stabilising node of the pipeline library, one for all cameras. Without the library the pictures stay as
// they are.
class RuzFacestabController : public FacestabController {
 public:
  RuzFacestabController();

  std::string GetName() const override { return "RuzFacestabController"; }
  StatusOr<std::unique_ptr<FacestabContext>> CreateContext(const FacestabRequirements& requirements) override;
  void SetFov(uint32_t camera_number, float focal_length, float sensor_width, float sensor_height) override;
  float GetCroppingRatio(uint32_t camera_number) const override;
  bool IsLookaheadEnabled() const override { return has_lookahead_; }
  Size GetMeshSize() const override { return {33, 33}; }

 private:
  Status SetUpNode(const FacestabRequirements& requirements, MurNodeWrapper& node) const;

  const bool has_lookahead_;
  const bool sees_previews_;
  const bool is_debugged_;
  bool is_bypassed_;  // set at construction

  mutable Mutex mutex_;
  std::map<uint32_t, float> cropping_ratios_ ABSL_GUARDED_BY(mutex_);  // by camera
  std::weak_ptr<SharedMurNode<FacestabSession>> node_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz
