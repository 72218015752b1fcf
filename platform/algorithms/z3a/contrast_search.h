#pragma once

#include <limits>

namespace rezaz::z3a {

// Climbs to the lens position, from 0 to 1 and within reach of the start, with the most contrast: in even steps,
// turning back whenever the contrast drops or the lens reaches an end. Once there is a peak it halves the step with
// each turn, until that is below 0.01, and doubles it again while the peak is farther away than it was.
//
//   ContrastSearch search(lens_position);
//   while (!search.done()) search.Advance(ContrastAt(search.position()));
class ContrastSearch {
 public:
  explicit ContrastSearch(float start, float reach = 1);

  // Where to measure next; once done, the result.
  float position() const { return position_; }
  void Advance(double contrast);
  bool done() const { return done_; }

  // False when the contrast was about the same everywhere; the search then ends where it started.
  bool found_peak() const;
  double best() const { return best_; }

 private:
  const float start_;
  const float near_end_;
  const float far_end_;
  float position_;
  const float first_step_;
  float step_;
  int steps_taken_ = 0;
  int steps_since_turn_ = 0;
  bool done_ = false;
  bool saw_near_end_ = false;
  bool saw_far_end_ = false;
  float best_position_;
  double best_ = 0;
  double best_since_turn_ = 0;
  double worst_ = std::numeric_limits<double>::infinity();
};

}  // namespace rezaz::z3a
