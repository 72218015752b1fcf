#include "rezaz/controllers/multicam/selection/three_a_voter.h"

#include <sstream>

#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/camera_metadata.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/controllers/multicam/selection/st_3a_overwrite_convertor.h"
#include "rezaz/utils/active_camera_count.h"

namespace rezaz {
namespace {

using Client = ActivationVoteClientId;
using enum ActivationCameraRole;

constexpr Property<bool> kSkipParticipantCheck{"vendor.camera.debug.multicam.skip_3a_participant_check", false,
                                               "3A may vote for cameras that take no part in zooming"};

std::string AfMacroModeToString(AfMacroMode mode) {
  switch (mode) {
    case AfMacroMode::kDisabled: return "Af macro mode disabled";
    case AfMacroMode::kAutoSwitch: return "Af macro mode auto switch";
    case AfMacroMode::kForced: return "Af macro mode forced";
  }
  return "Unknown af macro mode type " + std::to_string(static_cast<int>(mode));
}

bool IsMacroVote(const ActivationVote& vote) { return vote.client_id == Client::kMacroMode; }

bool Compare3aVotesByRole(const ActivationVote& a, const ActivationVote& b) {
  static constexpr ActivationCameraRole kOrder[] = {kLead, kNonLead, kOff, kFollower, kOn};
  return std::pair(std::ranges::find(kOrder, a.role), a.camera_id) <
         std::pair(std::ranges::find(kOrder, b.role), b.camera_id);
}

bool WouldChangeCameras(const ActivationVote& vote, const MulticamConsolidatedResult* last) {
  if (last == nullptr || vote.invalidate || vote.role == kFollower) return true;
  return vote.camera_id == last->lead_camera_id ? vote.role == kNonLead || vote.role == kOff : vote.role == kLead;
}

}  // namespace

ThreeAVoter::ThreeAVoter(const Electorate& electorate, Options options)
    : electorate_(electorate), options_(std::move(options)), skip_3a_participant_check_(kSkipParticipantCheck.Get()) {}

StatusOr<St3aOverwrite> ThreeAVoter::Vote(const MulticamContextRequest& request, const Situation& situation) {
  MulticamVotes wishes = options_.source(NumberOf(electorate_.logical_camera));
  const St3aOverwrite raw = wishes.overwrite;
  if (situation.is_requesting_capture) {
    if (electorate_.enable_debug_logs) {
      LOG(INFO) << "Ignore 3A overwrite during requesting capture frames, request " << request.framework_request_id;
    }
    return raw;
  }
  const bool wants_macro = options_.voting_interface ? std::ranges::any_of(wishes.votes, IsMacroVote)
                                                     : raw == St3aOverwrite::kUltraWideMacro;
  if (electorate_.IsFeatureThrottled(request, electorate_.logical_camera, ThrottleFeature::kMulticam) ||
      (wants_macro && active_camera_count >= 2)) {
    wishes = {};
  }
  if (options_.voting_interface) {
    ForwardVotes(std::move(wishes), request, situation);
    return raw;
  }
  if (situation.is_toggle_zoom_in_progress) {
    electorate_.Withdraw({Client::k3ARestriction, Client::k3A});
    last_zoom_ratio_ = 0;  // so that they are cast again afterwards
  } else {
    RETURN_IF_ERROR(VoteForOverwrite(wishes.overwrite, request));
  }
  RETURN_IF_ERROR(VoteForMacro(wishes.overwrite, request));
  return raw;
}

Status ThreeAVoter::VoteForOverwrite(St3aOverwrite overwrite, const MulticamContextRequest& request) {
  if (overwrite != last_wishes_.overwrite) {
    LOG(INFO) << "Received new 3A overwrite: " << St3aOverwriteToString(overwrite) << " on frame "
              << request.framework_request_id << ", logical camera " << NumberOf(electorate_.logical_camera);
  } else if (request.zoom_ratio == last_zoom_ratio_) {
    return OkStatus();
  }
  RETURN_IF_ERROR(electorate_.Replace(
      {Client::k3ARestriction, Client::k3A},
      ConvertSt3aOverwrite(overwrite, request.zoom_ratio, request.framework_request_id, electorate_.roles,
                           electorate_.lead_min_zoom_ratios, electorate_.smooth_transition_zoom_ratio)));
  last_zoom_ratio_ = request.zoom_ratio;
  last_wishes_.overwrite = overwrite;
  return OkStatus();
}

bool ThreeAVoter::ReadMacroMode(const MulticamContextRequest& request) {
  const std::optional<uint8_t> value = request.metadata->GetFirst<uint8_t>(rezaz_vendor_tags::kAfMacroMode);
  if (!value) return false;
  if (const auto mode = static_cast<AfMacroMode>(*value); mode != af_macro_mode_) {
    LOG(INFO) << (options_.voting_interface ? "ZIR macro mode change: " : "AF macro mode change: ")
              << AfMacroModeToString(af_macro_mode_) << " -> " << AfMacroModeToString(mode) << ", frame "
              << request.framework_request_id << ", zoom ratio " << request.zoom_ratio;
    af_macro_mode_ = mode;
  }
  return true;
}

Status ThreeAVoter::VoteForMacro(St3aOverwrite overwrite, const MulticamContextRequest& request) {
  if (!ReadMacroMode(request)) return OkStatus();
  if (af_macro_mode_ != AfMacroMode::kForced) {
    if (overwrite != St3aOverwrite::kUltraWideMacro) return electorate_.Replace({Client::kMacroMode});
    if (af_macro_mode_ == AfMacroMode::kDisabled) return OkStatus();
  }
  if (!electorate_.roles.ultrawide) return OkStatus();
  std::vector<ActivationVote> votes;
  for (const CameraId& camera : electorate_.fov_transition_participants) {
    const bool leads = GetCameraFov(camera) == CameraFov::kUltrawide;
    votes.push_back({NumberOf(camera), Client::kMacroMode, request.framework_request_id, false, leads ? kLead : kOff});
  }
  return electorate_.Replace({Client::kMacroMode}, votes);
}

bool ThreeAVoter::Vote3aFilter(const ActivationVote& vote, uint32_t frame) const {
  const CameraId* const camera = electorate_.Find(vote.camera_id);
  if (camera == nullptr) {
    LOG_EVERY_N_SEC(WARNING, 5) << "Camera " << vote.camera_id << " not found in zch_to_camera_id_map_, frame "
                                << frame;
    return true;
  }
  if (electorate_.fov_transition_participants.contains(*camera)) return false;
  LOG_EVERY_N_SEC(WARNING, 5) << "Camera " << vote.camera_id << " (" << CameraIdToString(*camera)
                              << ") is not a smooth transition participant, filtering out 3A vote, frame " << frame;
  return true;
}

// Whether macro is wanted in the end.
bool ThreeAVoter::ApplyMacroSwitch(std::vector<ActivationVote>& votes, const MulticamContextRequest& request) {
  const bool wanted = std::ranges::any_of(votes, IsMacroVote);
  if (!options_.is_first_party_app) return wanted;
  if (!ReadMacroMode(request)) return false;
  if (af_macro_mode_ == AfMacroMode::kDisabled) {
    std::erase_if(votes, IsMacroVote);
    return false;
  }
  if (af_macro_mode_ != AfMacroMode::kForced && !wanted) return false;
  const std::optional<uint32_t> ultrawide = electorate_.roles.ultrawide;
  if (!ultrawide) return true;
  for (ActivationVote& vote : votes) {
    if (vote.camera_id == ultrawide) {
      if (std::exchange(vote.role, kLead) != kLead) vote.client_id = Client::kMacroMode;
      vote.invalidate = false;
    } else if (vote.role == kLead) {
      vote.role = kNonLead;
    }
  }
  if (std::ranges::count(votes, *ultrawide, &ActivationVote::camera_id) == 0) {
    votes.push_back({*ultrawide, Client::kMacroMode, request.framework_request_id, false, kLead, std::nullopt, 1});
  }
  return true;
}

void ThreeAVoter::ForwardVotes(MulticamVotes wishes, const MulticamContextRequest& request,
                               const Situation& situation) {
  std::vector<ActivationVote>& votes = wishes.votes;
  if (!skip_3a_participant_check_) {
    std::erase_if(votes, [&](const ActivationVote& vote) { return Vote3aFilter(vote, request.framework_request_id); });
  }
  const bool macro = ApplyMacroSwitch(votes, request);
  std::ranges::sort(votes, Compare3aVotesByRole);
  for (ActivationVote& vote : votes) {
    const auto& ranges =
        vote.role == kLead ? electorate_.lead_zoom_ranges_for_3a : electorate_.non_lead_zoom_ranges_for_3a;
    vote.zoom_range.reset();
    if ((vote.role == kLead || vote.role == kNonLead) && ranges.contains(vote.camera_id)) {
      vote.zoom_range = ranges.at(vote.camera_id);
    }
  }
  const bool changed = votes != last_wishes_.votes;
  if (changed) {
    LOG(INFO) << "Received new 3A votes: " << Format3aVotes(wishes) << ", current frame "
              << request.framework_request_id << ", logical camera " << NumberOf(electorate_.logical_camera);
  }
  const bool same_situation = last_zoom_ratio_ == request.zoom_ratio && last_macro_requested_ == macro;
  last_zoom_ratio_ = request.zoom_ratio;
  last_macro_requested_ = macro;
  last_wishes_ = wishes;

  if (situation.is_toggle_zoom_in_progress && !macro) {
    electorate_.Withdraw({Client::k3ARestriction, Client::k3A, Client::kMacroMode});
    last_zoom_ratio_ = 0;  // so that they are cast again afterwards
    return;
  }
  if (same_situation && !changed) return;
  if (same_situation && electorate_.resolver->IsPowerSaving(electorate_.logical_camera) &&
      std::ranges::none_of(votes, [&](const auto& vote) { return WouldChangeCameras(vote, situation.last_result); })) {
    LOG_EVERY_N_SEC(INFO, 5) << "Ignore 3A votes in power saving state";
    return;
  }
  // The resolver logs what it refuses, and the request goes on without.
  electorate_.Replace({Client::k3ARestriction, Client::k3A, Client::kMacroMode}, votes).IgnoreError();
}

bool ThreeAVoter::KeepsTeleFromLeading() const {
  return std::ranges::any_of(last_wishes_.votes, [&](const ActivationVote& vote) {
    const CameraId* const camera = electorate_.Find(vote.camera_id);
    return vote.role == kNonLead && camera != nullptr && camera->GetModuleSpec().lens_type == LensType::kTele;
  });
}

std::string ThreeAVoter::Format3aVotes(const MulticamVotes& wishes) const {
  std::ostringstream out;
  out << "(" << St3aOverwriteToString(wishes.overwrite) << ")";
  if (wishes.votes.empty()) return out.str() + "[ ]";
  for (const ActivationVote& vote : wishes.votes) {
    const CameraId* const camera = electorate_.Find(vote.camera_id);
    out << "[" << (camera != nullptr ? GetCameraFov(*camera) : CameraFov::kUnknown) << "(" << vote.camera_id << ") "
        << vote.role << ", client " << vote.client_id << (vote.invalidate ? ", invalidate 1" : "");
    if (vote.zoom_range) out << ", zoom range [" << vote.zoom_range->first << ", " << vote.zoom_range->second << ")";
    out << "], ";
  }
  out << "3A frame " << wishes.votes.back().framework_request_id;
  return out.str();
}

}  // namespace rezaz
