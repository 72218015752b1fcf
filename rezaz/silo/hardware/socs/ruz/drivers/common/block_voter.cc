#include "rezaz/silo/hardware/socs/ruz/drivers/common/block_voter.h"

#include <utility>

#include "rezaz/api/status/status_builder.h"

namespace rezaz {

BlockVoter::BlockVoter(std::shared_ptr<DpmBandwidthController> dpm, const QmisClient* client, ClockFamily family)
    : dpm_(std::move(dpm)), client_(client), family_(family) {}

Status BlockVoter::Vote(const BlockVote& vote) {
  CHECK(dpm_ != nullptr);
  if (vote == last_) return OkStatus();

  QosRequirement requirement{.device_id = client_->GetDeviceId()};
  if (vote.clock != last_.clock) requirement.frequency = vote.clock;
  if (!vote.HasBandwidthsOf(last_)) {
    requirement.bandwidth_read = vote.read;
    requirement.bandwidth_write = vote.write;
    if (vote.peak) requirement.bandwidth_peak = *vote.peak;
    requirement.bandwidth_rt = vote.real_time;
  }
  RETURN_IF_ERROR(dpm_->ProcessQosRequirements(client_->GetDeviceName(), requirement, family_));
  last_ = vote;
  return OkStatus();
}

}  // namespace rezaz
