#include "rezaz/drivers/sensors/common/sensor_noise_model.h"

#include <algorithm>

#include "rezaz/api/log/log.h"
#include "rezaz/api/util/enum.h"
#include "rezaz/api/util/saturating_cast.h"

namespace rezaz {

const NoiseProfile* LookupNoiseProfile(std::string_view name, const SensorModuleInfo& module, bool is_dodud_mode,
                                       double iso) {
  if (is_dodud_mode && !module.dodud_noise_profiles) {
    LOG_EVERY_N_SEC(WARNING, 60)
        << name << ": mode-specific noise_profiles not available, falling back to generic noise_profiles";
  }
  const auto whole_iso = SaturatingCast<int32_t>(iso);
  for (const NoiseProfile& profile :
       is_dodud_mode&& module.dodud_noise_profiles ? *module.dodud_noise_profiles : module.noise_profiles) {
    if (profile.iso_min <= whole_iso && whole_iso <= profile.iso_max) return &profile;
  }
  if (module.noise_profiles.empty()) return nullptr;
  LOG_EVERY_N_SEC(WARNING, 5) << name << "No noise profile for iso: " << iso << ", use last noise profile.";
  return &module.noise_profiles.back();
}

std::vector<double> ComputeNoiseModel(const NoiseProfile& profile, ColorFilterArrangement arrangement, double iso,
                                      double digital_gain) {
  constexpr uint32_t kChannels = 4;
  if (arrangement > ColorFilterArrangement::kRggb) return {};
  // Profiles are stored as R, Gr, Gb, B; the other orders swap columns, rows or both.
  const uint32_t swaps = EnumToValue(ColorFilterArrangement::kRggb) - EnumToValue(arrangement);
  std::vector<double> model;
  model.reserve(2 * kChannels);
  for (uint32_t channel = 0; channel < kChannels; ++channel) {
    const double* const s = &profile.coefficients[4 * (channel ^ swaps)];
    model.push_back(std::max(0.0, iso * s[0] + s[1]));
    model.push_back(std::max(0.0, iso * iso * s[2] + digital_gain * digital_gain * s[3]));
  }
  return model;
}

}  // namespace rezaz
