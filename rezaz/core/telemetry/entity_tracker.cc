/*
 * Follows identified boxes from one frame to the next and counts what becomes of them.
 * TrackEntities first forgets old losses and matches, then compares the new boxes with previous_:
 * identifiers that vanished go into lost_, and identifiers that are new are matched against lost_
 * by distance. Losses are handled before arrivals, so an entity that changes its identifier
 * between two frames is already in lost_ when the new identifier looks for a match.
 */
#include "rezaz/core/telemetry/entity_tracker.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "rezaz/api/log/log.h"

namespace rezaz {
namespace {

constexpr int32_t kNoId = -1;
constexpr int64_t kFramesLost = 60;
constexpr int64_t kFramesAfterMatch = 30;

}  // namespace

void EntityTracker::TrackEntities(int64_t frame_number, EntityBoxes current) {
  // An entity lost in frame 1 can still be matched in frame 61, but not in frame 62. This erasure
  // comes first because lost_ is then cut down to what lost_at_ still holds.
  std::erase_if(lost_at_, [&](const auto& entry) { return frame_number - entry.second > kFramesLost; });
  std::erase_if(lost_, [&](const auto& entry) { return !lost_at_.contains(entry.first); });
  std::erase_if(matched_at_, [&](const auto& entry) { return frame_number - entry.second > kFramesAfterMatch; });

  for (const auto& [id, box] : previous_) {
    if (id != kNoId && !current.contains(id) && !matched_at_.contains(id))
      OnDisappeared(frame_number, id, box, current);
  }
  for (const auto& [id, box] : current) {
    if (!previous_.contains(id)) OnAppeared(frame_number, id, box);
  }
  previous_ = std::move(current);
}

std::optional<EntityTracker::Match> EntityTracker::FindNeighbour(const RectF& box, const EntityBoxes& others) const {
  const auto distance_to = [center = CenterOf(box)](const auto& other) {
    return std::abs(CenterOf(other.second).x - center.x) + std::abs(CenterOf(other.second).y - center.y);
  };
  const auto nearest = std::ranges::min_element(others, {}, distance_to);
  if (nearest == others.end()) return std::nullopt;
  const float distance = distance_to(*nearest);
  // Distance is the horizontal plus the vertical offset. Two boxes with sides of 100 and a factor
  // of 1.5 may be 150 apart.
  if (distance > distance_factor_ * (MeanSide(box) + MeanSide(nearest->second)) / 2) return std::nullopt;
  return Match{nearest->first, distance};
}

void EntityTracker::OnDisappeared(int64_t frame_number, int32_t id, const RectF& box, const EntityBoxes& current) {
  // An identifier that came back too far away to match is still in lost_; try_emplace then keeps
  // its first box and frame.
  lost_.try_emplace(id, box);
  lost_at_.try_emplace(id, frame_number);
  if (logging_) LOG(INFO) << "Disappeared entity (" << kind_ << ") id: " << id;

  const std::optional<Match> neighbour = FindNeighbour(box, current);
  if (!neighbour.has_value()) return;
  ++counts_.occluded;
  if (logging_) {
    LOG(INFO) << "Occluded Entity (" << kind_ << ") ID " << id << " is closest to " << neighbour->id
              << ", distance: " << neighbour->distance;
  }
}

void EntityTracker::OnAppeared(int64_t frame_number, int32_t id, const RectF& box) {
  const std::optional<Match> match = FindNeighbour(box, lost_);
  if (!match.has_value()) {
    ++counts_.appeared;
    if (logging_) LOG(INFO) << "New Entity (" << kind_ << ") ID: " << id;
    return;
  }
  ++(match->id == id ? counts_.reappeared : counts_.switched);
  if (logging_) {
    LOG(INFO) << (match->id == id ? "Reappeared Entity (" : "ID Switched Entity (") << kind_ << ") ID " << match->id
              << " matched to new Entity ID " << id << ", distance: " << match->distance;
  }
  lost_.erase(match->id);
  lost_at_.erase(match->id);
  matched_at_[id] = frame_number;
}

}  // namespace rezaz
