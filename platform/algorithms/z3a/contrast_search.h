#pragma once

#include <optional>
#include <vector>

namespace rezaz::z3a {

// Finds the lens position, from 0 to 1, with the most contrast. It remembers what it has seen and always measures
// beside the best of that: a step farther on a side where it has not been, or else halfway to the nearest place. Each
// measurement thus extends what is known or halves a gap, until the neighbours are close. While everything looks the
// same, it goes on to the ends of its reach and then returns to the start.
//
//   ContrastSearch search(lens_position);
//   while (!search.done()) search.Advance(ContrastAt(search.position()));
//
// The subject may move or change on the way. So the result and its neighbours count only while they are fresh, and
// where one is not what it was at all, the search starts again from there.
class ContrastSearch {
 public:
  // `reach` is how far away the peak is expected. It is followed farther.
  explicit ContrastSearch(float start, float reach = 1);

  // Where to measure next; once done, the result.
  float position() const { return position_; }
  void Advance(double contrast);
  bool done() const { return done_; }

  // False while the contrast is about the same everywhere.
  bool found_peak() const;

  // The sharpest place so far, or the start without a peak.
  float result() const { return found_peak() ? Best()->position : start_; }

  // The highest that was measured.
  std::optional<double> contrast() const { return seen_.empty() ? std::nullopt : std::optional(Best()->contrast); }

 private:
  struct Sight {
    float position = 0;
    double contrast = 0;
    int number = 0;  // of the measurement
  };
  using Sights = std::vector<Sight>;

  Sights::const_iterator Best() const;
  void Remember(double contrast);
  void GoOnAcrossTheReach();
  void GoOnBesideTheBest();
  float StepFrom(float position) const;
  float StepNearer(float from, float end) const;
  float StepFarther(float from, float end) const;
  void End();

  float start_;
  float reach_;
  float position_;
  bool done_ = false;
  int measurements_ = 0;
  Sights seen_;  // in the order of their positions
};

}  // namespace rezaz::z3a
