// A block driver's vote for clock and memory bandwidth, which reaches the power management only when it has changed.
// Not thread-safe: drivers add up their contexts under a lock, and vote under it.
#pragma once

#include <algorithm>
#include <cstdint>
#include <memory>
#include <optional>

#include "rezaz/api/status/status.h"
#include "rezaz/qmis/dpm/dpm_bandwidth_controller_v1.h"

namespace rezaz {

struct BlockVote {
  int64_t clock = 0;  // Hz
  int64_t read = 0;   // bytes per second, like the rest
  int64_t write = 0;
  std::optional<int64_t> peak = std::nullopt;  // nothing: as the larger of the two above
  int64_t real_time = 0;

  bool operator==(const BlockVote& other) const { return clock == other.clock && HasBandwidthsOf(other); }
  bool HasBandwidthsOf(const BlockVote& other) const {
    const auto get_peak = [](const BlockVote& vote) { return vote.peak.value_or(std::max(vote.read, vote.write)); };
    return read == other.read && write == other.write && real_time == other.real_time &&
           get_peak(*this) == get_peak(other);
  }
};

class BlockVoter {
 public:
  // Votes in the name of the client's device, which outlives the voter. At first nothing counts as voted: all 0.
  BlockVoter(std::shared_ptr<DpmBandwidthController> dpm, const QmisClient* client,
             ClockFamily family = ClockFamily::kCam);

  // Sends the clock if it has changed, and the bandwidths if one of them has. A vote that is refused is sent again by
  // the next call. Fatal without a controller.
  Status Vote(const BlockVote& vote);

  const BlockVote& last() const { return last_; }  // that was accepted

 private:
  const std::shared_ptr<DpmBandwidthController> dpm_;
  const QmisClient* const client_;
  const ClockFamily family_;
  BlockVote last_;
};

}  // namespace rezaz
