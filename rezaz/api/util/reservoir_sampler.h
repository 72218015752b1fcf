// Keeps a uniform random sample of the values offered to it, for telemetry that can report only a few.
// Not thread-safe.
#pragma once

#include <cstdint>
#include <random>
#include <sstream>
#include <string>
#include <string_view>
#include <tuple>
#include <utility>
#include <vector>

#include "rezaz/api/strings/printable.h"
#include "rezaz/api/util/random_seed.h"

namespace rezaz {

template <typename T>
class ReservoirSampler : public Printable {
 public:
  explicit ReservoirSampler(int32_t capacity) : capacity_(capacity), generator_(MakeRandomSeed()) {}

  void Add(T value) {
    ++count_;
    if (std::ssize(samples_) < capacity_) {
      samples_.push_back(std::move(value));
      return;
    }
    const uint64_t slot = std::uniform_int_distribution<uint64_t>(0, count_ - 1)(generator_);
    if (slot < samples_.size()) samples_[slot] = std::move(value);
  }

  // How many values were offered.
  uint64_t count() const { return count_; }
  const std::vector<T>& samples() const { return samples_; }

  // "(count=5, reservoir_samples={3ms, 1ms})". A sample without an operator<< must be a pair or tuple,
  // and shows its first field.
  std::string DebugStr() const override {
    std::ostringstream text;
    text << "(count=" << count_ << ", reservoir_samples={";
    std::string_view separator;
    for (const T& sample : samples_) Print(text << std::exchange(separator, ", "), sample);
    text << "})";
    return text.str();
  }

 private:
  static void Print(std::ostream& out, const T& sample) {
    if constexpr (requires { out << sample; }) {
      out << sample;
    } else {
      out << std::get<0>(sample);
    }
  }

  uint64_t count_ = 0;
  int32_t capacity_;
  std::vector<T> samples_;
  std::minstd_rand0 generator_;
};

}  // namespace rezaz
