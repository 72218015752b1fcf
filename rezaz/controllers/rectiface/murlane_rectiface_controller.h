// Rectifies and stabilises with the capture-pipeline library. The cameras on one side of the phone share its nodes.
#pragma once

#include <map>
#include <memory>
#include <string>

#include "rezaz/api/thread/mutex.h"
#include "rezaz/controllers/rectiface/rectiface_session.h"

namespace rezaz {

class MurlaneRectifaceController : public RectifaceController {
 public:
  // The device's settings.
  struct Settings {
    bool query_interval_option = false;  // GetQueryIntervalOption()
    bool camera_data_enabled = false;    // the library is told how the cameras' pictures map to one another
  };

  // Fatal when the library refuses its own static properties.
  explicit MurlaneRectifaceController(const Settings& settings);

  std::string GetName() const override { return "MurlaneRectifaceController"; }
  StatusOr<std::unique_ptr<RectifaceContext>> CreateContext(const RectifaceContextOptions& options) override;
  float GetEisCropRatio(bool is_first_party) const override {
    return is_first_party ? first_party_crop_ratio_ : crop_ratio_;
  }
  std::optional<std::pair<float, float>> GetTeleMinCropRange(const CameraId& camera, bool enable) const override;
  bool GetQueryIntervalOption() const override { return settings_.query_interval_option; }
  Size GetWarpMeshSize() const override { return {33, 33}; }

 private:
  std::shared_ptr<RectifaceSession> GetOrMakeSession(const RectifaceContextOptions& options)
      ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void AddCamera(const RectifaceContextOptions& options, RectifaceCamera camera, RectifaceSession& session) const;

  const Settings settings_;
  const bool is_bypassed_;
  float crop_ratio_;
  float first_party_crop_ratio_;

  Mutex mutex_;  // taken before a session's
  std::map<CameraPosition, std::weak_ptr<RectifaceSession>> sessions_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz
