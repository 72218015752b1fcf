// Stabilises with the capture-pipeline library. All cameras share one node of it.
#pragma once

#include <array>
#include <memory>
#include <string>

#include "rezaz/api/thread/mutex.h"
#include "rezaz/controllers/eis/eis_session.h"

namespace rezaz {

class MurlaneEisController : public EisController {
 public:
  // The device's settings.
  struct Settings {
    bool reduced_lookahead = false;
    bool crop_window_sample_interval = false;
    bool camera_data_enabled = false;  // the library is told how the cameras' pictures map to one another
  };

  // Fatal when the library refuses its own static properties.
  explicit MurlaneEisController(const Settings& settings);

  std::string GetName() const override { return "MurlaneEisController"; }
  StatusOr<std::unique_ptr<EisContext>> CreateContext(const EisContextOptions& options) override;
  StatusOr<EisStaticInfo> GetStaticInfo(Size size, uint32_t eis_mode) override;
  bool UsesReducedLookahead() const override { return settings_.reduced_lookahead; }
  bool UsesCropWindowSampleInterval() const override { return settings_.crop_window_sample_interval; }
  bool SupportsLensPositionInput() const override;
  Size GetWarpMeshSize() const override { return {33, 33}; }
  bool IsForegroundMaskSupported() const override;
  StatusOr<AllocationSpec> GetForegroundMaskAllocationSpec() const override;

 private:
  StatusOr<std::shared_ptr<EisSession>> GetOrMakeSession(const EisContextOptions& options)
      ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  StatusOr<std::unique_ptr<MurNodeWrapper>> MakeNode(const EisContextOptions& options) const;

  const Settings settings_;
  const bool is_bypassed_;
  const bool is_debugged_;
  const bool logs_modes_;

  Mutex mutex_;  // taken before the session's
  std::weak_ptr<EisSession> session_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz
