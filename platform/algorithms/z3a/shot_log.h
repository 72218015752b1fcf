#pragma once

#include <algorithm>
#include <array>
#include <concepts>
#include <cstdint>

#include "platform/algorithms/z3a/algo_records.h"
#include "platform/algorithms/z3a/precapture.h"

namespace rezaz::z3a {

// What a request made of its frame.
struct Shot {
  bool is_lit() const { return has_torch || led != Precapture::Led::kOff; }

  int64_t frame_number = -1;
  bool is_manual = false;      // the application chose its exposure
  bool shows_pattern = false;  // of the sensor, in place of the scene
  bool has_torch = false;
  Precapture::Led led = Precapture::Led::kOff;
  float milliamps = 0;      // of the LED
  bool is_metered = false;  // by a preflash before it
  double compensation = 0;  // stops
};

// The latest requests of a camera, and which light their frames have. Exposure decides that and keeps the log; white
// balance gets a copy with each result, so that both judge a measured frame by the same facts.
class ShotLog {
 public:
  enum class Light {
    kUnknown,  // it was changing, or a pulse may have lit a frame that it was not for
    kSteady,   // of the scene, and of the torch if that burns
    kPreflash,
    kPulse,
  };

  // Before each request is added: whether a pulse may be burning.
  void NoticeFlash(int64_t frame_number, bool is_burning);
  void Add(const Shot& shot);

  const Shot& latest() const { return shots_.back(); }

  // A request may stand for several frames, from its own on.
  Shot Find(int64_t frame_number) const;

  // Of a measured frame, during which the torch did this.
  Light FindLight(int64_t frame_number, TorchAppliedResult::State torch) const;

  // For a while, or as long as there have been requests, all of them were so.
  template <std::predicate<const Shot&> Predicate>
  bool AreAll(const Predicate& predicate) const {
    return latest().frame_number >= 0 && std::ranges::all_of(shots_, [&](const Shot& shot) {
             return shot.frame_number < 0 || std::invoke(predicate, shot);
           });
  }

  // The flash is part of the light.
  bool is_strobed() const {
    return AreAll([](const Shot& shot) { return shot.led == Precapture::Led::kPulse; });
  }

 private:
  std::array<Shot, 16> shots_;  // the latest last; more than are ever under way
  int64_t last_pulse_frame_ = -1;
};

}  // namespace rezaz::z3a
