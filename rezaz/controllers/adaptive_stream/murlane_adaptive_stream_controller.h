// Has the capture-pipeline library decide, once for each request: in the lead's context, which tells the follower's.
#pragma once

#include <memory>
#include <string>

#include "rezaz/api/thread/mutex.h"
#include "rezaz/controllers/adaptive_stream/adaptive_stream_controller.h"
#include "rezaz/controllers/adaptive_stream/adaptive_stream_session.h"

namespace rezaz {

class MurlaneAdaptiveStreamController : public AdaptiveStreamController {
 public:
  explicit MurlaneAdaptiveStreamController(const AdaptiveStreamOptions& options);

  std::string GetName() const override { return "MurlaneAdaptiveStreamController"; }
  StatusOr<std::unique_ptr<AdaptiveStreamContext>> CreateContext(const AdaptiveStreamCamera& camera) override;
  StatusOr<AlwaysOnStreamingConfig> GetAlwaysOnStreamingConfig() const override {
    return MakeAlwaysOnStreamingConfig(options_);
  }
  AdaptiveStreamOutput GetLatestResult() const override;

 private:
  struct Session;  // lives as long as one of its contexts
  class Context;

  const AdaptiveStreamOptions options_;
  mutable Mutex mutex_;
  std::weak_ptr<Session> session_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz
