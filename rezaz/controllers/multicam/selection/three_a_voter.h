// Votes for what 3A and the application's macro switch want: the ultra-wide for a near subject, or not the tele in the
// dark. 3A says so either by one value or by votes of its own. Not thread-safe.
#pragma once

#include <cstdint>
#include <functional>
#include <vector>

#include "platform/algorithms/z3a/st_3a_overwrite.h"
#include "platform/algorithms/z3a/z3a_coordinator.h"
#include "rezaz/controllers/multicam/selection/electorate.h"

namespace rezaz {

enum class AfMacroMode : uint8_t { kDisabled = 0, kAutoSwitch = 1, kForced = 2 };

class ThreeAVoter {
 public:
  struct Options {
    std::function<MulticamVotes(uint32_t logical_camera)> source;
    bool voting_interface = false;
    bool is_first_party_app = false;
  };

  struct Situation {
    bool is_requesting_capture = false;  // the votes stay as they are
    bool is_toggle_zoom_in_progress = false;
    const MulticamConsolidatedResult* last_result = nullptr;
  };

  ThreeAVoter(const Electorate& electorate, Options options);

  // Gives what 3A said, whether or not it was followed.
  StatusOr<St3aOverwrite> Vote(const MulticamContextRequest& request, const Situation& situation);

  bool KeepsTeleFromLeading() const;

 private:
  Status VoteForOverwrite(St3aOverwrite overwrite, const MulticamContextRequest& request);
  Status VoteForMacro(St3aOverwrite overwrite, const MulticamContextRequest& request);
  void ForwardVotes(MulticamVotes wishes, const MulticamContextRequest& request, const Situation& situation);
  bool Vote3aFilter(const ActivationVote& vote, uint32_t frame) const;
  bool ApplyMacroSwitch(std::vector<ActivationVote>& votes, const MulticamContextRequest& request);
  bool ReadMacroMode(const MulticamContextRequest& request);
  std::string Format3aVotes(const MulticamVotes& wishes) const;

  const Electorate& electorate_;
  const Options options_;
  const bool skip_3a_participant_check_;

  MulticamVotes last_wishes_;
  float last_zoom_ratio_ = 0;
  bool last_macro_requested_ = false;
  AfMacroMode af_macro_mode_ = AfMacroMode::kDisabled;
};

}  // namespace rezaz
