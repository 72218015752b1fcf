// Shows what the simulated statistics service received, as texts that a test can compare.
#pragma once

#include <string>
#include <vector>

#include "absl/strings/str_cat.h"
#include "absl/strings/str_join.h"
#include "platform/android/services/simulated_services.h"

namespace rezaz {

// Each value shows its kind: 1, 1L, 1f, true, [1,2], [1,2]f.
inline std::string AtomValueText(const aidl::android::frameworks::stats::VendorAtomValue& value) {
  using enum aidl::android::frameworks::stats::VendorAtomValueTag;
  switch (value.getTag()) {
    case intValue: return absl::StrCat(value.get<intValue>());
    case longValue: return absl::StrCat(value.get<longValue>(), "L");
    case floatValue: return absl::StrCat(value.get<floatValue>(), "f");
    case boolValue: return value.get<boolValue>() ? "true" : "false";
    case repeatedIntValue: return absl::StrCat("[", absl::StrJoin(value.get<repeatedIntValue>().value(), ","), "]");
    case repeatedFloatValue:
      return absl::StrCat("[", absl::StrJoin(value.get<repeatedFloatValue>().value(), ","), "]f");
    default: return "?";
  }
}

// "100170: 5L 8 6L 0" for each atom since the last call.
inline std::vector<std::string> TakeAtomTexts() {
  std::vector<std::string> texts;
  for (const auto& atom : platform::TakeStatsAtoms()) {
    std::string& text = texts.emplace_back(absl::StrCat(atom.atomId, ":"));
    for (const auto& value : atom.values) absl::StrAppend(&text, " ", AtomValueText(value));
  }
  return texts;
}

}  // namespace rezaz
