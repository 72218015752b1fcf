// The statistics service, which collects telemetry records. Its instance is IStats::descriptor + "/default".
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "platform/android/binder.h"

namespace aidl::android::frameworks::stats {

// In the order of the types in VendorAtomValue: stringValue is 3 and goes with the fourth type,
// std::string. A tag added here needs its type at the same place there.
enum class VendorAtomValueTag : int32_t {
  intValue,
  longValue,
  floatValue,
  stringValue,
  boolValue,
  repeatedIntValue,
  repeatedLongValue,
  repeatedFloatValue
};

using VendorAtomValue =
    ndk::Union<VendorAtomValueTag, int32_t, int64_t, float, std::string, bool, std::optional<std::vector<int32_t>>,
               std::optional<std::vector<int64_t>>, std::optional<std::vector<float>>>;
struct VendorAtom {
  std::string reverseDomainName;
  int32_t atomId = 0;
  // Each value carries its own tag, so one atom can mix types, say an int and a string.
  std::vector<VendorAtomValue> values;
};

class IStats : public ndk::Interface<IStats> {
 public:
  static constexpr char descriptor[] = "android.frameworks.stats.IStats";

  virtual ndk::ScopedAStatus reportVendorAtom(const VendorAtom& atom) = 0;
};

using BnStats = IStats;

}  // namespace aidl::android::frameworks::stats
