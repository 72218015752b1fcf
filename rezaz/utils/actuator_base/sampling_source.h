// A driver that reads the position of its moving part every few milliseconds.
#pragma once

#include <functional>
#include <vector>

namespace rezaz {

// The driver never makes two of these calls at once, and none after its destruction has begun to stop it.
template <typename Sample>
struct SamplingCallbacks {
  std::function<void(std::vector<Sample>)> on_samples;  // in time order
  std::function<void(bool)> on_sampling_enabled;        // false: no more samples are to be waited for
};

template <typename Sample>
class SamplingSource {
 public:
  virtual ~SamplingSource() = default;

  // Once, before the first power-up.
  virtual void RegisterSamplingCallbacks(SamplingCallbacks<Sample> callbacks) = 0;
};

}  // namespace rezaz
