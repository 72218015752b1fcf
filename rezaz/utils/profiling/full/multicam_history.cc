/*
 * Keeps a bounded history of camera votes, the stored votes at each decision, the resulting
 * activations and zoom samples, and copies it into the performance report on request. Record
 * appends to four separate ring buffers, and AddToReport turns their elements into messages
 * through the Fill overloads without removing them. Clear discards the buffers altogether, so the
 * next Record starts afresh.
 */
#include "rezaz/utils/profiling/full/multicam_history.h"

#include <utility>

#include "rezaz/api/profiling/camera_performance_data.pb.h"
#include "rezaz/api/util/enum.h"

namespace rezaz {
namespace {

void Fill(const ActivationVote& vote, ActivationVoteData& out) {
  out.set_camera_id(vote.camera_id);
  out.set_client_id(EnumToValue(vote.client_id));
  out.set_framework_request_id(vote.framework_request_id);
  out.set_invalidate(vote.invalidate);
  out.set_role(EnumToValue(vote.role));
  // A vote without a zoom range leaves both fields unset instead of writing a 0 that looks like a
  // value.
  if (vote.zoom_range.has_value()) {
    out.set_zoom_min(vote.zoom_range->first);
    out.set_zoom_max(vote.zoom_range->second);
  }
  if (vote.fps_decimation_factor.has_value()) out.set_fps_decimation_factor(*vote.fps_decimation_factor);
}

void Fill(const ConsolidatedActivation& activation, ActivationOutputData& out) {
  out.set_framework_request_id(activation.framework_request_id);
  out.set_camera_id(activation.camera_id);
  out.set_is_follower(activation.is_follower);
  out.set_fps_decimation_factor(activation.fps_decimation_factor);
  for (const ActivationVoteClientId client : activation.clients) out.add_clients(EnumToValue(client));
}

void Fill(const MulticamZoomSample& sample, PerFrameMulitcamDebugData& out) {
  out.set_framework_request_id(sample.framework_request_id);
  out.set_zoom_ratio(sample.zoom_ratio);
  out.set_raw_3a_overwrite(sample.raw_3a_overwrite);
  if (sample.original_zoom_ratio.has_value()) out.set_original_zoom_ratio(*sample.original_zoom_ratio);
}

}  // namespace

void MulticamHistory::Record(uint32_t framework_request_id, Span<const ActivationVote> votes,
                             const ActivationVotes* stored_votes, Span<const ConsolidatedActivation> activations,
                             const std::optional<MulticamZoomSample>& zoom) {
  // Flattened before the lock is taken, so that walking the stored votes does not hold up other
  // callers. The grouping by client and camera can go, as each vote carries both ids.
  Resolution resolution = {.framework_request_id = framework_request_id, .votes = {}};
  if (stored_votes != nullptr) {
    for (const auto& [client, votes_by_camera] : *stored_votes) {
      for (const auto& [camera, vote] : votes_by_camera) resolution.votes.push_back(vote);
    }
  }

  MutexLock lock(mutex_);
  // Happens on the first call even if it brings no votes; from then on the report gets a multicam
  // entry.
  if (!data_.has_value()) data_.emplace(PerMultiCameraData());
  // The kinds fill up at different rates and so reach back differently: at two votes per call,
  // 5000 votes span 2500 calls, while 5000 resolutions span 5000.
  for (const ActivationVote& vote : votes) data_->votes.Push() = vote;
  // A null pointer leaves no resolution, an empty map leaves one without votes.
  if (stored_votes != nullptr) data_->resolutions.Push() = std::move(resolution);
  for (const ConsolidatedActivation& activation : activations) data_->activations.Push() = activation;
  if (zoom.has_value()) data_->zoom_samples.Push() = *zoom;
}

void MulticamHistory::AddToReport(CameraPerformanceDataFile& report) {
  // Held until all four kinds are copied, so that they reflect the same set of calls; Record waits
  // meanwhile.
  MutexLock lock(mutex_);
  if (!data_.has_value()) return;
  MulticamData& out = *report.add_multicam();
  for (const ActivationVote& vote : data_->votes) Fill(vote, *out.add_votes());
  for (const Resolution& resolution : data_->resolutions) {
    ActivationVoteMap& map = *out.add_resolutions();
    map.set_framework_request_id(resolution.framework_request_id);
    for (const ActivationVote& vote : resolution.votes) Fill(vote, *map.add_votes());
  }
  for (const ConsolidatedActivation& activation : data_->activations) Fill(activation, *out.add_outputs());
  for (const MulticamZoomSample& sample : data_->zoom_samples) Fill(sample, *out.add_zoom_samples());
}

void MulticamHistory::Clear() {
  MutexLock lock(mutex_);
  data_.reset();
}

}  // namespace rezaz
