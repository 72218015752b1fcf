#pragma once

#include <limits>

namespace rezaz::z3a {

// Climbs to the lens position, from 0 to 1, with the most contrast: in even steps, turning back with half the step
// whenever the contrast drops or the lens reaches an end, until the step is below 0.01.
//
//   ContrastSearch search(lens_position);
//   while (!search.done()) search.Advance(ContrastAt(search.position()));
class ContrastSearch {
 public:
  static constexpr float kCoarseStep = 0.1F;
  static constexpr float kFineStep = 0.03F;  // from a place that is known to be near

  explicit ContrastSearch(float start, float first_step = kCoarseStep);

  // Where to measure next; once done, the result.
  float position() const { return position_; }
  void Advance(double contrast);
  bool done() const { return done_; }

  // False when the contrast was about the same everywhere; the search then ends where it started.
  bool found_peak() const;

 private:
  const float start_;
  float position_;
  float step_;
  int steps_taken_ = 0;
  bool done_ = false;
  bool saw_near_end_ = false;
  bool saw_far_end_ = false;
  float best_position_;
  double best_ = 0;
  double best_since_turn_ = 0;
  double worst_ = std::numeric_limits<double>::infinity();
};

}  // namespace rezaz::z3a
