/*
 * Stores the votes of clients per logical camera and settles them into the cameras that stream for
 * a request, one of which leads. SetActivationVotes checks a batch and stores it; ConsolidateVotes
 * updates the power saving state, then answers from the cache or runs a Consolidation. That merges
 * votes from the weakest client to the strongest, makes sure of a lead, and while too many cameras
 * remain sheds votes from its own copy and merges again. The state of a logical camera is guarded
 * by mutex_, and the lead that comes out is remembered to steer later requests.
 */
#include "rezaz/controllers/multicam/selection/multicam_activation_resolver.h"

#include <algorithm>
#include <functional>

#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/controllers/multicam/camera_fov.h"

namespace rezaz {
namespace {

using Client = ActivationVoteClientId;
using Role = ActivationCameraRole;
using enum ActivationCameraRole;

constexpr Property<int32_t> kPowerSavingThreshold{"vendor.camera.debug.multicam.power_saving_threshold", 60,
                                                  "requests at one zoom ratio before the followers are switched off"};
constexpr Property<bool> kDebugLogging{"vendor.camera.debug.multicam.enable_mar_debug_logging", false,
                                       "logs every vote on a camera and how the votes are settled"};
constexpr Property<bool> kReportVotes{"vendor.camera.debug.multicam.enable_mar_cpa", true,
                                      "false: the performance analyzer is not told of votes"};

// A change in the votes of these clients restarts the count of steady requests, and their
// followers are the votes dropped while power is saved.
constexpr Client kPowerSavingClients[] = {Client::kToggleZoom, Client::k3A, Client::k3ARestriction,
                                          Client::kFovTransition};

// The stronger client's role by the weaker one's.
constexpr Role kRoleLookupTable[5][5] = {
    {kLead, kLead, kLead, kLead, kLead},
    {kFollower, kFollower, kFollower, kFollower, kFollower},
    {kFollower, kFollower, kNonLead, kOn, kOff},
    {kLead, kFollower, kOn, kOn, kOn},
    {kOff, kOff, kOff, kOff, kOff},
};

bool IsPowerSavingClient(Client client) { return std::ranges::count(kPowerSavingClients, client) != 0; }
bool Streams(Role role) { return role != kNonLead && role != kOff; }

// The upper end is excluded, so of two ranges that meet at 2.0 just one holds there. A vote
// without a range holds at any ratio.
bool IsValidAt(const ActivationVote& vote, float zoom_ratio) {
  return !vote.zoom_range || (vote.zoom_range->first <= zoom_ratio && zoom_ratio < vote.zoom_range->second);
}

const ActivationVote* FindVote(const ActivationVotes& votes, Client client, uint32_t camera) {
  const auto of_client = votes.find(client);
  if (of_client == votes.end()) return nullptr;
  const auto vote = of_client->second.find(camera);
  return vote == of_client->second.end() ? nullptr : &vote->second;
}

// Returns null for a vote that may be stored. `later` holds the votes after this one in the batch,
// so each pair is compared once. Withdrawals pass the checks on ids and roles too but are left out
// of the comparison, which lets one batch withdraw a vote and cast it anew.
const char* FindFault(const ActivationVote& vote, Span<const ActivationVote> later, const ActivationVotes& stored) {
  if (vote.camera_id == UINT32_MAX) return "Invalid camera id";
  if (vote.client_id == Client::kInvalid || vote.client_id > Client::kBlending) return "Invalid client id";
  if (vote.role < kLead || vote.role > kOff) return "Invalid camera role";
  const ActivationVote* const earlier = FindVote(stored, vote.client_id, vote.camera_id);
  if (earlier != nullptr && vote.framework_request_id <= earlier->framework_request_id) {
    return "Out of order frame id votes are received";
  }
  if (vote.role == kLead && vote.fps_decimation_factor.value_or(1) != 1) return "Lead camera cannot vote for lower FPS";
  if (vote.fps_decimation_factor == 0u) return "Invalid fps_decimation_factor: 0";
  for (const ActivationVote& other : later) {
    if (vote.invalidate || other.invalidate || other.client_id != vote.client_id) continue;
    if (other.camera_id == vote.camera_id) return "Invalid votes from same client on the same camera";
    // Two leads of one client are accepted when both have zoom ranges, since they may then hold at
    // different ratios. Where both hold, Merge lets the later one win.
    if (vote.role == kLead && other.role == kLead && !(vote.zoom_range && other.zoom_range)) {
      return "Client votes for multiple lead cameras";
    }
  }
  return nullptr;
}

}  // namespace

// One settling of a logical camera's votes.
class MulticamActivationResolver::Consolidation {
 public:
  // The votes are copied, because shedding erases from votes_ while the stored votes must outlast
  // the request. camera_ and resolver_ are references, so the object has to stay within the locked
  // call that makes it.
  Consolidation(const MulticamActivationResolver& resolver, const LogicalCamera& camera, float zoom_ratio,
                uint32_t request_id)
      : resolver_(resolver),
        camera_(camera),
        zoom_ratio_(zoom_ratio),
        request_id_(request_id),
        votes_(camera.votes),
        latest_lead_(camera.latest_lead) {}

  // Each round leaves one lead among the candidates, found or put there. A round over the limit
  // sheds a vote, drops an empty client or rests one, so the loop comes to an end. Take a limit of
  // 2, a lead on 2 and a follower on 4 from kFovTransition, and kOn on 3 from a stronger client:
  // that makes three candidates, so the follower on 4 is shed and the second round keeps 2 and 3.
  StatusOr<std::vector<ConsolidatedActivation>> Run(const CameraId& logical, uint32_t max_active_cameras) {
    do {
      MergeVotes();
      if (const auto lead = FindLead(); lead != candidates_.end()) {
        // It leads also when its votes have to be shed, unless another camera has led before.
        if (!latest_lead_) latest_lead_ = lead->first;
      } else {
        // Ordinary where only the cameras' own streams are asked for.
        LOG_EVERY_N_SEC(INFO, 5) << "No candidate lead camera after consolidation! zoom_ratio: " << zoom_ratio_
                                 << " logical_camera_id: " << CameraIdToString(logical)
                                 << " last_lead_camera_id: " << latest_lead_.value_or(UINT32_MAX);
        // With an earlier lead an empty set is no error: that camera goes on alone.
        if (!latest_lead_ && candidates_.empty()) return NotFoundError("No candidate vote after consolidation!");
        // It stays when the votes that it was chosen from have to be shed.
        latest_lead_ = PickFallbackLead();
        PutAsLead(*latest_lead_);
      }
      if (candidates_.size() <= max_active_cameras) break;
      RETURN_IF_ERROR(ShedWeakestVotes());
    } while (!votes_.empty());

    std::vector<ConsolidatedActivation> activations;
    for (const auto& [number, vote] : candidates_) activations.push_back(ActivationOf(number, vote));
    return activations;
  }

 private:
  using Candidates = std::map<uint32_t, ActivationVote>;

  // At most one candidate leads, because Merge demotes the former lead before it takes another.
  Candidates::iterator FindLead() {
    return std::ranges::find(candidates_, kLead, [](const auto& entry) { return entry.second.role; });
  }

  bool ShouldSkipForPowerSaving(const ActivationVote& vote) const {
    return vote.role == kFollower && IsPowerSavingClient(vote.client_id) &&
           (camera_.is_power_saving || resting_clients_.contains(vote.client_id));
  }

  // Marks the candidates merged so far and does not erase them, so that a stronger vote still to
  // come can turn them on again. Of two cameras that exclude each other, the one merged last
  // stays.
  void SetIncompatibleCamerasOff(uint32_t active) {
    const auto excluded = resolver_.incompatible_cameras_map_.find(active);
    if (excluded == resolver_.incompatible_cameras_map_.end()) return;
    for (auto& [number, vote] : candidates_) {
      if (excluded->second.contains(number)) vote.role = kOff;
    }
  }

  // Has to wait until the merge is over, since kNonLead and kOff votes are held until then to be
  // weighed against stronger ones.
  void EraseSilentCandidates() {
    std::erase_if(candidates_, [](const auto& entry) { return !Streams(entry.second.role); });
  }

  void MergeVotes() {
    candidates_.clear();
    for (const ClientPriority& rank : resolver_.priority_map_) {
      const auto of_client = votes_.find(rank.client);
      if (of_client == votes_.end()) continue;
      // Goes through an ordered copy, so a client's cameras merge by rising number. If two of its
      // leads hold at this ratio, the higher number takes the lead and the other follows.
      for (const auto& [number, vote] : Candidates(of_client->second.begin(), of_client->second.end())) {
        if (IsValidAt(vote, zoom_ratio_)) Merge(vote);
      }
    }
    for (const auto& [number, vote] : candidates_) {
      // A lead that the platform has ruled out must not come back as the fallback, so it is
      // forgotten before the silent candidates go.
      if (number == latest_lead_ && vote.role == kOff && vote.client_id == Client::kPlatformRestriction) {
        latest_lead_.reset();
      }
    }
    EraseSilentCandidates();
  }

  // The vote is stronger than all before it.
  void Merge(ActivationVote vote) {
    if (const auto lead = FindLead();
        vote.role == kLead && lead != candidates_.end() && lead->first != vote.camera_id) {
      lead->second.role = kFollower;
      if (ShouldSkipForPowerSaving(lead->second)) candidates_.erase(lead);
    }
    if (ShouldSkipForPowerSaving(vote)) return;
    if (const auto weaker = candidates_.find(vote.camera_id); weaker != candidates_.end()) {
      ActivationVote& held = weaker->second;
      // The row is the stronger role and the column the weaker, by enum value, so the enum and the
      // table must keep the same order. Rows 0, 1 and 4 ignore the weaker vote. Row 3 with column
      // 0 yields kLead, so a camera can go on leading under a stronger vote that does not ask for
      // a lead.
      vote.role = kRoleLookupTable[static_cast<int>(vote.role)][static_cast<int>(held.role)];
      if (!vote.fps_decimation_factor) vote.fps_decimation_factor = held.fps_decimation_factor;
      // The weaker vote is judged again under its new role: a former lead that now follows may
      // lose its place while power is saved. `held` must not be used after the erase.
      if (vote.role != held.role && resolver_.enable_3a_voting_interface_) {
        held.role = vote.role;
        if (ShouldSkipForPowerSaving(held)) candidates_.erase(weaker);
      }
      if (ShouldSkipForPowerSaving(vote)) return;
    }
    candidates_[vote.camera_id] = vote;
    if (Streams(vote.role)) SetIncompatibleCamerasOff(vote.camera_id);
  }

  // Looks at the stored votes, also those shed in this run. A vote of any client counts if it
  // holds at this ratio, however weak the client.
  bool IsBlocked(uint32_t number) const {
    return std::ranges::any_of(camera_.votes, [&](const auto& of_client) {
      const ActivationVote* const vote = FindVote(camera_.votes, of_client.first, number);
      return vote != nullptr && !Streams(vote->role) && IsValidAt(*vote, zoom_ratio_);
    });
  }

  // The latest lead while it covers the zoom ratio, else the narrowest camera that does.
  std::optional<uint32_t> PickLeadByZoom(bool allow_blocked) const {
    std::optional<uint32_t> narrowest;
    // The thresholds run from the highest ratio down, so the first that fits is the narrowest
    // camera. With starts of 5, 1 and 0.5 and a ratio of 6, the camera from 5 is noted, but a
    // latest lead that starts at 1 and is still a candidate is returned instead.
    for (const auto& [from_ratio, number] : camera_.lead_zoom_thresholds) {
      if (from_ratio > zoom_ratio_ || (!allow_blocked && IsBlocked(number))) continue;
      if (number == latest_lead_ && candidates_.contains(number)) return number;
      if (!narrowest) narrowest = number;
    }
    return narrowest;
  }

  // Needs a latest lead or a candidate, which Run ensures. Without thresholds or candidates the
  // latest lead stays if there is one. Otherwise cameras that a vote rules out are tried in a
  // second pass, and failing that the lowest candidate number leads.
  uint32_t PickFallbackLead() const {
    if (camera_.lead_zoom_thresholds.empty() || candidates_.empty()) {
      return latest_lead_ ? *latest_lead_ : candidates_.begin()->first;
    }
    for (const bool allow_blocked : {false, true}) {
      if (const std::optional<uint32_t> lead = PickLeadByZoom(allow_blocked)) return *lead;
    }
    LOG_EVERY_N_SEC(WARNING, 5) << "No useable lead camera after consolidation, request id: " << request_id_ << ", use "
                                << candidates_.begin()->first << " instead";
    return candidates_.begin()->first;
  }

  void PutAsLead(uint32_t number) {
    // The fresh entry drops the former client, zoom range and frame rate factor. The camera need
    // not have been a candidate.
    candidates_[number] = {.camera_id = number, .role = kLead};
    SetIncompatibleCamerasOff(number);
    EraseSilentCandidates();
  }

  // Whether any of them took part.
  bool WithdrawOutvotedLeads(uint32_t lead) {
    const auto by_zoom = votes_.find(Client::kMulticamContext);
    const auto is_outvoted = [&](const auto& entry) {
      const auto& [number, vote] = entry;
      return vote.role == kLead && vote.zoom_range && number != lead && candidates_.contains(number);
    };
    return by_zoom != votes_.end() && absl::erase_if(by_zoom->second, is_outvoted) != 0;
  }

  // Before the cameras that this client wants, those go that only follow until they may lead, which rest at a steady
  // zoom anyway; then those that would lead at this zoom but for a stronger client; then the lead, when only the zoom
  // chose it and one of the wanted cameras can lead instead.
  bool MakeRoomFor(Client client) {
    // Rests one client per call, so that Run merges again and can stop as soon as the cameras fit.
    for (const ClientPriority& rank : resolver_.priority_map_) {
      if (!IsPowerSavingClient(rank.client) || !votes_.contains(rank.client)) continue;
      if (resting_clients_.insert(rank.client).second) return true;
    }
    const auto lead = FindLead();
    if (lead == candidates_.end()) return false;
    if (WithdrawOutvotedLeads(lead->first)) return true;
    if (FindVote(votes_, client, lead->first) != nullptr) return false;
    const auto& [number, choice] = *lead;
    const bool is_by_zoom = IsPowerSavingClient(choice.client_id) ||
                            (choice.client_id == Client::kMulticamContext && choice.zoom_range.has_value());
    const bool can_be_replaced = std::ranges::any_of(candidates_, [&](const auto& entry) {
      const ActivationVote* const vote = FindVote(votes_, client, entry.first);
      return vote != nullptr && vote->role == kLead;
    });
    if (!is_by_zoom || !can_be_replaced) return false;
    for (auto& [other, votes] : votes_) {
      if (IsPowerSavingClient(other) || other == Client::kMulticamContext) votes.erase(number);
    }
    return true;
  }

  // One vote of the weakest client, of its least committed kind.
  Status ShedWeakestVotes() {
    const auto weakest = std::ranges::find_if(resolver_.priority_map_,
                                              [&](const ClientPriority& rank) { return votes_.contains(rank.client); });
    if (weakest == resolver_.priority_map_.end()) return UnknownError("No client remaining in the activation_vote_map");
    if (!IsPowerSavingClient(weakest->client) && MakeRoomFor(weakest->client)) return OkStatus();
    auto& votes = votes_[weakest->client];
    absl::erase_if(votes, [](const auto& entry) { return !Streams(entry.second.role); });
    // kOn goes first and kLead last, and within a role the highest camera number: of followers on
    // 3 and 5, 5 goes.
    for (const Role role : {kOn, kFollower, kLead}) {
      std::optional<uint32_t> last;
      for (const auto& [number, vote] : votes) {
        if (vote.role == role) last = std::max(number, last.value_or(0));
      }
      if (!last) continue;
      votes.erase(*last);
      LOG(VERBOSE) << "Remove k" << role << " vote from client_id: " << weakest->client;
      return OkStatus();
    }
    // No vote was left to shed, so the empty entry goes and the next round reaches a stronger
    // client.
    votes_.erase(weakest->client);
    return OkStatus();
  }

  ConsolidatedActivation ActivationOf(uint32_t number, const ActivationVote& winner) const {
    ConsolidatedActivation activation{.framework_request_id = request_id_, .camera_id = number};
    activation.is_follower = winner.role != kLead;
    const uint32_t factor = activation.is_follower ? winner.fps_decimation_factor.value_or(1) : 1;
    activation.fps_decimation_factor = factor;
    // A client is listed if its vote agrees with the factor or names none: with a factor of 2, a
    // client that asked for 1 is left out.
    for (const auto& [client, unused] : votes_) {
      const ActivationVote* const vote = FindVote(votes_, client, number);
      if (vote != nullptr && IsValidAt(*vote, zoom_ratio_) && Streams(vote->role) &&
          vote->fps_decimation_factor.value_or(factor) == factor) {
        activation.clients.insert(client);
      }
    }
    if (resolver_.enable_mar_debug_logging_) LOG(INFO) << "Final Consolidated votes: " << winner;
    return activation;
  }

  const MulticamActivationResolver& resolver_;
  const LogicalCamera& camera_;
  const float zoom_ratio_;
  const uint32_t request_id_;
  ActivationVotes votes_;             // those not yet shed
  std::set<Client> resting_clients_;  // whose followers are shed
  std::optional<uint32_t> latest_lead_;
  Candidates candidates_;
};

MulticamActivationResolver::MulticamActivationResolver(std::vector<ClientPriority> priority_map,
                                                       IncompatibleCameras incompatible_cameras_map,
                                                       bool enable_3a_voting_interface)
    : priority_map_(std::move(priority_map)),
      incompatible_cameras_map_(std::move(incompatible_cameras_map)),
      enable_3a_voting_interface_(enable_3a_voting_interface),
      power_saving_threshold_(kPowerSavingThreshold.Get()),
      enable_mar_debug_logging_(kDebugLogging.Get()),
      enable_mar_cpa_(kReportVotes.Get()) {
  CHECK(!priority_map_.empty());
  LOG(INFO) << "Creating MulticamActivationResolver";
  // Lower priority values are stronger. After the reversal the weakest client is in front, and of
  // clients with equal values the one given first is the stronger.
  std::ranges::stable_sort(priority_map_, {}, &ClientPriority::priority);
  std::ranges::reverse(priority_map_);
}

Status MulticamActivationResolver::SetActivationVotes(Span<const ActivationVote> votes, const CameraId& logical,
                                                      bool check_latest_lead) {
  if (votes.empty()) return InvalidArgumentError("No activation votes are received");
  MutexLock lock(mutex_);
  LogicalCamera& camera = cameras_[logical];
  for (const ActivationVote& vote : votes) {
    if (enable_mar_debug_logging_) {
      LOG(INFO) << "Setting activation votes... logical_camera_id: " << CameraIdToString(logical) << " " << vote;
    }
    // A lead that differs from the latest one drops the whole batch and still reports success. So
    // does a lead while no camera has led yet.
    if (!check_latest_lead || vote.role != kLead || vote.camera_id == camera.latest_lead) continue;
    LOG_EVERY_N_SEC(INFO, 5) << "The latest lead camera " << camera.latest_lead.value_or(0)
                             << " is conflicting with the vote: " << vote;
    return OkStatus();
  }
  // The whole batch is checked before the first vote is written, so a fault in one leaves the
  // stored votes as they were.
  for (size_t i = 0; i < votes.size(); ++i) {
    if (const char* const fault = FindFault(votes[i], votes.subspan(i + 1), camera.votes)) {
      LOG(ERROR) << "Invalid vote - " << votes[i];
      return InvalidArgumentError(fault);
    }
  }
  if (enable_mar_cpa_) {
    performance_analyzer_map_[logical].RecordMulticamData(NumberOf(logical), votes[0].framework_request_id, votes,
                                                          nullptr, {}, std::nullopt);
  }
  // Applied in order, so a withdrawal followed by a new vote on the same camera leaves the new
  // vote.
  for (const ActivationVote& vote : votes) {
    const ActivationVote* const earlier = FindVote(camera.votes, vote.client_id, vote.camera_id);
    if (vote.invalidate && earlier == nullptr) continue;
    // A first vote does not count here; UpdatePowerSaving finds it by its snapshot if a power
    // saving client cast it.
    const bool changed =
        vote.invalidate ? IsPowerSavingClient(vote.client_id)
                        : earlier != nullptr && (earlier->role != vote.role || earlier->zoom_range != vote.zoom_range);
    if (changed) camera.stable_request_count = 0;
    camera.cache.reset();
    auto& of_client = camera.votes[vote.client_id];
    of_client[vote.camera_id] = vote;
    if (vote.invalidate) of_client.erase(vote.camera_id);
    if (of_client.empty()) camera.votes.erase(vote.client_id);
  }
  return OkStatus();
}

void MulticamActivationResolver::RemoveClientVotes(const CameraId& logical, Client client) {
  MutexLock lock(mutex_);
  const auto camera = cameras_.find(logical);
  if (camera == cameras_.end() || camera->second.votes.erase(client) == 0) return;
  camera->second.cache.reset();
  if (IsPowerSavingClient(client)) camera->second.stable_request_count = 0;
}

void MulticamActivationResolver::RemoveLogicalCamera(const CameraId& logical) {
  MutexLock lock(mutex_);
  cameras_.erase(logical);
}

void MulticamActivationResolver::UpdateZoomRatioToPhysicalIdListForCameraSession(const CameraId& logical,
                                                                                 const LeadMinZoomRatios& ratios) {
  if (!enable_3a_voting_interface_) return;
  MutexLock lock(mutex_);
  auto& thresholds = cameras_[logical].lead_zoom_thresholds;
  thresholds.clear();
  for (const auto& [number, ratio] : ratios) thresholds.emplace_back(ratio, number);
  // Highest ratio first, as PickLeadByZoom expects. Equal ratios put the higher number first.
  std::ranges::sort(thresholds, std::greater());
}

void MulticamActivationResolver::SetPerformanceAnalyzer(const CameraId& logical, CpaHandle analyzer) {
  MutexLock lock(mutex_);
  performance_analyzer_map_[logical] = analyzer;
}

bool MulticamActivationResolver::IsPowerSaving(const CameraId& logical) const {
  MutexLock lock(mutex_);
  const auto camera = cameras_.find(logical);
  return camera != cameras_.end() && camera->second.is_power_saving;
}

// Runs once per request. A change of the ratio or of a power saving client's votes sets the count
// to 0; otherwise it grows by one. With the default of 60, a change at request 100 leads to power
// saving at request 160 if nothing else changes.
void MulticamActivationResolver::UpdatePowerSaving(LogicalCamera& camera, float zoom_ratio,
                                                   uint32_t framework_request_id) const {
  bool changed = std::exchange(camera.last_zoom_ratio, zoom_ratio) != zoom_ratio;
  for (const Client client : kPowerSavingClients) {
    const auto votes = camera.votes.find(client);
    auto& snapshot = camera.vote_snapshot[client];
    if (votes == camera.votes.end() ? snapshot.empty() : snapshot == votes->second) continue;
    changed = true;
    snapshot.clear();
    if (votes != camera.votes.end()) snapshot = votes->second;
  }
  camera.stable_request_count = changed ? 0 : camera.stable_request_count + 1;
  const bool saves = camera.stable_request_count >= power_saving_threshold_;
  if (std::exchange(camera.is_power_saving, saves) == saves) return;
  LOG(INFO) << (saves ? "Enter power saving, remove follower for power saving clients at zoom ratio: "
                      : "Leave power saving at zoom ratio: ")
            << zoom_ratio << ", framework request id: " << framework_request_id;
}

StatusOr<std::vector<ConsolidatedActivation>> MulticamActivationResolver::ConsolidateVotes(
    uint32_t framework_request_id, const CameraId& logical, uint32_t max_active_cameras, float zoom_ratio) {
  MutexLock lock(mutex_);
  LogicalCamera& camera = cameras_[logical];
  // Comes before the cache is tried, because it must count requests answered from there too, and
  // its result is part of the cache key.
  UpdatePowerSaving(camera, zoom_ratio, framework_request_id);
  if (auto& cache = camera.cache; cache && cache->zoom_ratio == zoom_ratio &&
                                  cache->max_active_cameras == max_active_cameras &&
                                  cache->is_power_saving == camera.is_power_saving) {
    for (ConsolidatedActivation& entry : cache->activations) entry.framework_request_id = framework_request_id;
    return cache->activations;
  }
  if (enable_mar_debug_logging_) {
    LOG(INFO) << "Consolidating votes... framework_request_id: " << framework_request_id
              << " zoom_ratio: " << zoom_ratio << " logical_camera_id: " << CameraIdToString(logical);
  }
  ASSIGN_OR_RETURN(std::vector<ConsolidatedActivation> activations,
                   Consolidation(*this, camera, zoom_ratio, framework_request_id).Run(logical, max_active_cameras));
  // Run leaves one lead on success, so the search finds it. An error returns earlier and leaves
  // the latest lead as it was.
  camera.latest_lead = std::ranges::find(activations, false, &ConsolidatedActivation::is_follower)->camera_id;
  camera.cache = {zoom_ratio, max_active_cameras, camera.is_power_saving, activations};
  if (enable_mar_cpa_) {
    performance_analyzer_map_[logical].RecordMulticamData(NumberOf(logical), framework_request_id, {}, &camera.votes,
                                                          {}, std::nullopt);
  }
  return activations;
}

}  // namespace rezaz
