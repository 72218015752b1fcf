#pragma once

#include <limits>

namespace rezaz::z3a {

// Climbs to the lens position, from 0 to 1, with the most contrast: in even steps, turning back whenever the contrast
// drops or the lens reaches an end. Once there is a peak it halves the step with each turn, until that is below 0.01,
// and doubles it again while the peak is farther away than it was. Only what it has seen since the turn before the last
// counts, and it starts again when the contrast leaps, since the subject may move or change on the way.
//
//   ContrastSearch search(lens_position);
//   while (!search.done()) search.Advance(ContrastAt(search.position()));
class ContrastSearch {
 public:
  // `reach` is how far away the peak is expected. It is followed farther.
  explicit ContrastSearch(float start, float reach = 1);

  // Where to measure next; once done, the result.
  float position() const { return position_; }
  void Advance(double contrast);
  bool done() const { return done_; }

  // False when the contrast was about the same everywhere; the search then ends where it started.
  bool found_peak() const { return best().contrast > worst_ * kPeakRatio; }

  // The highest on the way. Where the result has less, the subject has moved.
  double contrast() const { return highest_; }

 private:
  static constexpr double kPeakRatio = 1.05;

  struct Sight {
    float position = 0;
    double contrast = 0;
  };

  const Sight& best() const { return best_.contrast > best_before_turn_.contrast ? best_ : best_before_turn_; }
  bool IsOfAnotherSubject(double contrast) const;

  float start_;
  float reach_;
  float near_end_;
  float far_end_;
  float position_;
  float step_;
  int steps_ = 0;
  int rising_steps_ = 0;  // since the last turn
  int level_steps_ = 0;   // since the last turn or rise
  bool done_ = false;
  bool saw_near_end_ = false;
  bool saw_far_end_ = false;
  Sight last_;
  Sight best_;  // since the last turn
  Sight best_before_turn_;
  double highest_ = 0;
  double worst_ = std::numeric_limits<double>::infinity();
};

}  // namespace rezaz::z3a
