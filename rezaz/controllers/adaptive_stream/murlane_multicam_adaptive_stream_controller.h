// Has the capture-pipeline library decide, once for each request.
#pragma once

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "rezaz/api/thread/mutex.h"
#include "rezaz/controllers/adaptive_stream/adaptive_stream_session.h"
#include "rezaz/controllers/adaptive_stream/multicam_adaptive_stream_controller.h"

namespace rezaz {

class MurlaneMulticamAdaptiveStreamController : public MulticamAdaptiveStreamController {
 public:
  explicit MurlaneMulticamAdaptiveStreamController(const AdaptiveStreamOptions& options);

  std::string GetName() const override { return "MurlaneMulticamAdaptiveStreamController"; }
  Status Configure(const std::vector<AdaptiveStreamCamera>& cameras) override;
  Status Reset() override;
  Status Process(Allocator& allocator, const AdaptiveStreamInput& lead, const AdaptiveStreamInput* follower,
                 AdaptiveStreamOutput* output) override;
  StatusOr<AlwaysOnStreamingConfig> GetAlwaysOnStreamingConfig() const override {
    return MakeAlwaysOnStreamingConfig(options_);
  }
  AdaptiveStreamOutput GetLatestResult() const override;

 private:
  std::shared_ptr<AdaptiveStreamSession> GetSession() const;

  const AdaptiveStreamOptions options_;
  mutable Mutex mutex_;
  std::shared_ptr<AdaptiveStreamSession> session_ ABSL_GUARDED_BY(mutex_);  // null unless it is configured
  std::map<uint32_t, Size> active_array_sizes_ ABSL_GUARDED_BY(mutex_);     // by camera number
};

}  // namespace rezaz
