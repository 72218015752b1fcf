// What the voters of one session share: its cameras, the zoom ranges in which each may lead, and the resolver that
// takes their votes. The voters hold it while MulticamContext::Create still fills it in; it is constant from the first
// request on.
#pragma once

#include <algorithm>
#include <initializer_list>
#include <memory>
#include <optional>
#include <set>

#include "rezaz/controllers/multicam/camera_fov.h"
#include "rezaz/controllers/multicam/selection/transition_table.h"
#include "rezaz/controllers/power_throttle/power_throttle_controller.h"

namespace rezaz {

struct Electorate {
  const CameraId* Find(uint32_t number) const {
    const auto found = std::ranges::find(all_participants, number, NumberOf);
    return found == all_participants.end() ? nullptr : &*found;
  }

  bool IsRear() const { return logical_camera.GetModuleSpec().position == CameraPosition::kRear; }

  // Withdraws all that these clients voted before, then adds `votes`. Either may be empty.
  Status Replace(std::initializer_list<ActivationVoteClientId> clients, Span<const ActivationVote> votes = {}) const {
    for (const ActivationVoteClientId client : clients) resolver->RemoveClientVotes(logical_camera, client);
    return votes.empty() ? OkStatus() : resolver->SetActivationVotes(votes, logical_camera);
  }
  void Withdraw(std::initializer_list<ActivationVoteClientId> clients) const { Replace(clients).IgnoreError(); }

  bool IsFeatureThrottled(const MulticamContextRequest& request, const CameraId& camera,
                          ThrottleFeature feature) const {
    const ThrottleQuery query = {camera, feature, static_cast<PowerMode>(request.thermal_severity),
                                 request.framework_request_id, request.metadata.get()};
    return power_throttle_controller->GetThrottleDecision(query).IsBypass();
  }

  CameraId logical_camera;
  std::shared_ptr<MulticamActivationResolver> resolver;
  std::shared_ptr<PowerThrottleController> power_throttle_controller;
  bool enable_debug_logs = false;

  std::set<CameraId> fov_transition_participants;
  std::set<CameraId> all_participants;
  CameraRoles roles;

  bool is_lead_camera_locked = false;
  bool zoom_chooses_lead = false;
  LeadMinZoomRatios lead_min_zoom_ratios;             // empty unless the zoom chooses the lead
  std::optional<float> smooth_transition_zoom_ratio;  // from which the tele must lead

  // Where votes of 3A hold.
  std::map<uint32_t, ZoomRange> lead_zoom_ranges_for_3a;
  std::map<uint32_t, ZoomRange> non_lead_zoom_ranges_for_3a;
};

}  // namespace rezaz
