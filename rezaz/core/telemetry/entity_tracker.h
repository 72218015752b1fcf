// Judges how well the identifiers of detections hold from frame to frame: whether one that is new takes the place of
// one that was lost, and whether one that was lost went behind a neighbour.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string_view>

#include "rezaz/api/math/geometry.h"

namespace rezaz {

using EntityBoxes = std::map<int32_t, RectF>;  // by identifier

inline float MeanSide(const RectF& box) { return (box.width() + box.height()) / 2; }
inline PointF CenterOf(const RectF& box) { return {box.left() + box.width() / 2, box.top() + box.height() / 2}; }

// Not thread-safe.
class EntityTracker {
 public:
  struct Counts {
    uint32_t occluded = 0;
    uint32_t reappeared = 0;
    uint32_t switched = 0;  // came back under another identifier
    uint32_t appeared = 0;
  };

  // `kind` is a literal for the log. Two boxes are near when their centres are at most `distance_factor` sides apart.
  EntityTracker(std::string_view kind, float distance_factor, bool logging)
      : kind_(kind), distance_factor_(distance_factor), logging_(logging) {}

  void TrackEntities(int64_t frame_number, EntityBoxes current);

  const EntityBoxes& previous() const { return previous_; }  // of the last frame
  const Counts& counts() const { return counts_; }

 private:
  struct Match {
    int32_t id;
    float distance;
  };

  // The nearest of `others`, if it is near.
  std::optional<Match> FindNeighbour(const RectF& box, const EntityBoxes& others) const;
  void OnDisappeared(int64_t frame_number, int32_t id, const RectF& box, const EntityBoxes& current);
  void OnAppeared(int64_t frame_number, int32_t id, const RectF& box);

  const std::string_view kind_;
  const float distance_factor_;
  const bool logging_;
  EntityBoxes previous_;
  EntityBoxes lost_;
  std::map<int32_t, int64_t> lost_at_;     // frame numbers of lost_
  std::map<int32_t, int64_t> matched_at_;  // those that came back lately; losing them again does not count
  Counts counts_;
};

}  // namespace rezaz
