// A multi-camera controller for tests of nodes that vote: it keeps the votes, and has no cameras.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "rezaz/controllers/multicam/multicam_controller.h"
#include "rezaz/controllers/multicam/selection/multicam_context.h"

namespace rezaz {

class VoteRecorder : public MulticamController {
 public:
  std::vector<ActivationVote> votes;  // those that hold
  Status outcome;                     // of further votes

  std::string GetName() const override { return "VoteRecorder"; }
  Status SetActivationVote(const ActivationVote& vote) override {
    if (outcome.ok()) votes.push_back(vote);
    return outcome;
  }
  void RemoveClientVotes(ActivationVoteClientId client) override {
    std::erase_if(votes, [&](const ActivationVote& vote) { return vote.client_id == client; });
  }

  CameraSet GetFovTransitionParticipants(const CameraId&, const CameraMetadata*, const std::vector<HwlStreamInfo>&,
                                         const std::shared_ptr<InternalCameraIdMap>&) override {
    return {};
  }
  CameraSet GetNonFovTransitionParticipants(const CameraId&, const CameraMetadata*, const std::vector<HwlStreamInfo>&,
                                            const std::shared_ptr<InternalCameraIdMap>&) override {
    return {};
  }
  uint32_t GetMaxActiveSensorCount() const override { return 2; }
  StatusOr<std::unique_ptr<MulticamContext>> CreateContext(const MulticamContextParams&) override {
    return UnimplementedError("no cameras");
  }
  Status SetActivationVotes(Span<const ActivationVote>, const CameraId&, bool) override { return OkStatus(); }
  CameraFov GetCameraFov(uint32_t) const override { return CameraFov::kWide; }
  std::shared_ptr<const CameraModelMap> GetCameraModelMap(const CameraId&) const override { return nullptr; }
  float GetSmoothTransitionParam(SmoothTransitionParam) const override { return 0; }
  StatusOr<uint32_t> GetSessionIndex(const CameraId&) const override { return 1; }
  void SetPerformanceAnalyzer(const CameraId&, CpaHandle) override {}
  bool IsTwoStageProcessingEnabled() const override { return false; }
  bool IsDeferFenceSignalEnabled() const override { return false; }
};

}  // namespace rezaz
