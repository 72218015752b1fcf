// For tests of what asks for the samples of a lens stabiliser: it has none, and remembers for which times it was asked.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "rezaz/api/algo/data_types/common.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/controllers/ois/ois_controller.h"

namespace rezaz {

// Answers at once and without hardware: settings are accepted and dropped, and PowerUp hands out
// handles that write each sample query into the controller's `queries`. A test runs the code that
// wants samples and then compares that list with the intervals it expects.
class FakeOisController : public OisController {
 public:
  std::string GetName() const override { return "FakeOisController"; }
  StatusOr<std::unique_ptr<OisPowerHandle>> PowerUp(const OisPowerUpRequest&) override {
    // The handle refers back to this controller, which must outlive it.
    return std::make_unique<Handle>(*this);
  }
  Status PowerDownIfIdle() override { return OkStatus(); }
  // Reports the wished mode as already in effect, even a standby.
  StatusOr<OisModeConfig> SetMode(const OisModeConfig& config) override { return config; }
  Status ForwardWhenNotStandby(const OisUpdateRequest&) override { return OkStatus(); }
  void SetDeviceOrientation(uint32_t) override {}
  void AddOisTimestampPair(const TimestampPair&) override {}
  void CancelPendingSampleQueries() override {}
  bool UsesLensPosition() const override { return false; }
  bool SupportOisAdditionalOffset() const override { return false; }
  bool RequiresMovieAngleLimit() const override { return false; }
  bool RequiresDeviceOrientation() const override { return false; }

  // In the order of the calls, repeats included, over all handles.
  std::vector<std::pair<int64_t, int64_t>> queries;  // start and end

 private:
  struct Handle : OisPowerHandle {
    explicit Handle(FakeOisController& owner) : owner(owner) {}
    StatusOr<std::shared_ptr<OisSamplePacket>> QuerySamples(int64_t start_ns, int64_t end_ns) override {
      owner.queries.emplace_back(start_ns, end_ns);
      // The packet is ready but empty, so a caller that waits for it goes on immediately.
      return OisSamplePacket::MakeReady({});
    }
    StatusOr<std::shared_ptr<OisSamplePacket>> FetchSamples(int64_t, int64_t) override {
      // Fails and leaves no entry in `queries`.
      return UnimplementedError("");
    }
    FakeOisController& owner;
  };
};

}  // namespace rezaz
