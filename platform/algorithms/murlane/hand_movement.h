// How the hand that holds the phone has moved the picture, by the gyroscope and the stabilised lens.
#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>
#include <span>

#include "absl/functional/function_ref.h"
#include "platform/algorithms/murlane/node_kind.h"

namespace rezaz::murlane {

struct Vector {
  float x = 0;
  float y = 0;

  friend Vector operator*(Vector v, float factor) { return {v.x * factor, v.y * factor}; }
};

// How far the phone has turned, from the rates of its gyroscope.
class Rotation {
 public:
  void Add(std::span<const int64_t> timestamps, std::span<const float> x, std::span<const float> y);

  Vector rate() const { return samples_.empty() ? Vector() : samples_.back().rate; }

  // Against the first angle that was asked for since a pause, and what has been followed since, in radians.
  Vector GetAngle(int64_t time);

  void Follow(Vector angle) { reference_ = {reference_.x + angle.x, reference_.y + angle.y}; }

 private:
  struct Sample {
    int64_t time;
    Vector rate;
    Vector angle;
  };

  void Add(Sample sample, Vector slope);
  Vector Interpolate(int64_t time) const;

  std::deque<Sample> samples_;
  Vector last_slope_;  // of the rates before the last sample
  bool has_reference_ = false;
  Vector reference_;
};

// How far the lens has moved the picture to hold it still. It stops at the end of its reach and sets off again within a
// frame. The last samples that come with a frame are later than its exposure, whose own may have come with the frame
// before.
class LensShift {
 public:
  void Add(std::span<const int64_t> timestamps, std::span<const float> x, std::span<const float> y);

  // In pixels of the sensor. A lens that is not read rests in the middle.
  Vector Get(int64_t time) const;

 private:
  struct Sample {
    int64_t time;
    Vector shift;
  };

  std::deque<Sample> samples_;
};

class HandMovement {
 public:
  // Takes the samples that have come with a frame.
  void Add(const TaggedValues& data);

  // How far the frame's picture has moved since the first that was asked for, in fractions of the sensor's crop.
  // `get_followed` says how much of that, in each direction, the next pictures do without.
  Vector GetShift(const TaggedValues& data, absl::FunctionRef<float(float)> get_followed);

  Vector rate() const { return rotation_.rate(); }  // in radians a second

 private:
  Rotation rotation_;
  LensShift lens_shift_;
};

float GetPixelsPerRadian(const TaggedValues& data);

}  // namespace rezaz::murlane
