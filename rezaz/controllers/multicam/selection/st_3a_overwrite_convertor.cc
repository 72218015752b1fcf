#include "rezaz/controllers/multicam/selection/st_3a_overwrite_convertor.h"

#include "rezaz/api/log/log.h"

namespace rezaz {
namespace {

using Camera = std::optional<uint32_t>;

struct Choice {
  Camera lead, follower;
};

Choice Choose(St3aOverwrite overwrite, float zoom_ratio, const CameraRoles& r, const LeadMinZoomRatios& zoom_min_map,
              bool tele_required) {
  const auto covering = [&](std::initializer_list<Camera> candidates) {
    return GetCameraIdByZoomRatio(zoom_ratio, zoom_min_map, candidates);
  };
  const Camera wide_type = covering({r.wide_virtual, r.wide});
  switch (overwrite) {
    using enum St3aOverwrite;
    case kWide:
      if (tele_required) return {r.tele};
      return {!r.wide || covering({r.wide}) ? r.wide : r.ultrawide};
    case kTele: return {r.tele};
    case kUltraWide:
    case kUltraWideMacro: return {r.ultrawide};
    case kWideVirtual: return {r.wide_virtual};
    case kTeleVirtual: return {r.tele_virtual};
    case kFrontWide: return {r.front_wide};
    case kFrontVirtual: return {r.front_virtual};
    case kWideWithFollower: return {r.wide, r.tele};
    case kUltrawideWithFollower:
      return wide_type || r.wide ? Choice{r.ultrawide, wide_type ? wide_type : r.wide} : Choice{};
    case kWideVirtualWithFollower: return r.tele ? Choice{r.wide_virtual, r.tele} : Choice{};
    case kBlockTele: return {tele_required ? r.tele : wide_type};
    case kBlockVirtual: return {r.front_wide || !r.wide ? r.front_wide : covering({r.tele, r.wide, r.ultrawide})};
    default: return {};
  }
}

}  // namespace

std::string_view St3aOverwriteToString(St3aOverwrite overwrite) {
  constexpr std::string_view kNames[] = {"None",
                                         "Wide",
                                         "Tele",
                                         "UltraWide",
                                         "WideVirtual",
                                         "FrontWide",
                                         "FrontVirtual",
                                         "WideWithFollower",
                                         "UltrawideWithFollower",
                                         "WideVirtualWithFollower",
                                         "TeleVirtual",
                                         "BlockTele",
                                         "BlockVirtual",
                                         "UltraWideMacro"};
  const auto index = static_cast<size_t>(overwrite);
  return index < std::size(kNames) ? kNames[index] : "Unknown 3A Overwrite";
}

Camera GetCameraIdByZoomRatio(float zoom_ratio, const LeadMinZoomRatios& zoom_min_map,
                              std::initializer_list<Camera> candidates) {
  for (const Camera& camera : candidates) {
    if (camera && zoom_min_map.contains(*camera) && zoom_ratio >= zoom_min_map.at(*camera)) return camera;
  }
  return std::nullopt;
}

std::vector<ActivationVote> ConvertSt3aOverwrite(St3aOverwrite overwrite, float zoom_ratio,
                                                 uint32_t framework_request_id, const CameraRoles& roles,
                                                 const LeadMinZoomRatios& zoom_min_map,
                                                 std::optional<float> tele_required_from) {
  using enum St3aOverwrite;
  if (overwrite == kNone) return {};
  const bool tele_required =
      roles.tele && zoom_min_map.contains(*roles.tele) && tele_required_from && zoom_ratio >= *tele_required_from;
  if (overwrite == kBlockTele && !roles.tele) {
    LOG_EVERY_N_SEC(WARNING, 5) << "There is no Tele camera to block";
    return {};
  }
  if (overwrite == kBlockTele && !tele_required && !GetCameraIdByZoomRatio(zoom_ratio, zoom_min_map, {roles.tele})) {
    return {};
  }

  const Choice choice = Choose(overwrite, zoom_ratio, roles, zoom_min_map, tele_required);
  if (!choice.lead) {
    LOG(ERROR) << St3aOverwriteToString(overwrite) << " conversion failed. Request id: " << framework_request_id
               << " current zoom ratio " << zoom_ratio;
    return {};
  }
  if (!GetCameraIdByZoomRatio(zoom_ratio, zoom_min_map, {choice.lead})) {
    LOG_EVERY_N_SEC(WARNING, 5) << "Camera " << *choice.lead << " cannot cover zoom ratio " << zoom_ratio
                                << ", request id " << framework_request_id << ", 3A overwrite value "
                                << St3aOverwriteToString(overwrite);
    return {};
  }

  const bool restricts = overwrite == kWide || overwrite == kBlockTele || overwrite == kBlockVirtual;
  ActivationVote vote{.camera_id = *choice.lead,
                      .client_id = restricts ? ActivationVoteClientId::k3ARestriction : ActivationVoteClientId::k3A,
                      .framework_request_id = framework_request_id,
                      .fps_decimation_factor = 1};
  std::vector<ActivationVote> votes = {vote};
  if (choice.follower) {
    vote.camera_id = *choice.follower;
    vote.role = ActivationCameraRole::kFollower;
    votes.push_back(vote);
  }
  return votes;
}

}  // namespace rezaz
