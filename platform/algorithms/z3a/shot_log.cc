#include "platform/algorithms/z3a/shot_log.h"

namespace rezaz::z3a {

using Led = Precapture::Led;
using Torch = TorchAppliedResult::State;

// A pulse also lights frames that it is not for. Which ones is not known, but all of them have been requested by the
// time when their statistics come.
void ShotLog::NoticeFlash(int64_t frame_number, bool is_burning) {
  const bool may_burn = is_burning && std::ranges::count(shots_, Led::kPulse, &Shot::led) > 0;
  if (may_burn || latest().led == Led::kPulse) last_pulse_frame_ = frame_number;
}

void ShotLog::Add(const Shot& shot) {
  std::ranges::rotate(shots_, shots_.begin() + 1);
  shots_.back() = shot;
}

Shot ShotLog::Find(int64_t frame_number) const {
  const auto shot = std::find_if(shots_.rbegin(), shots_.rend(),
                                 [&](const Shot& candidate) { return candidate.frame_number <= frame_number; });
  return shot != shots_.rend() ? *shot : Shot();
}

ShotLog::Light ShotLog::FindLight(int64_t frame_number, Torch torch) const {
  const Shot shot = Find(frame_number);
  if (shot.led == Led::kPulse) return Light::kPulse;
  if (shot.led == Led::kPreflash) return torch == Torch::kOn ? Light::kPreflash : Light::kUnknown;
  const bool is_steady =
      torch != Torch::kChanging && frame_number > last_pulse_frame_ && shot.has_torch == latest().has_torch;
  return is_steady ? Light::kSteady : Light::kUnknown;
}

}  // namespace rezaz::z3a
