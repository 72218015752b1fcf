// Picks the nearest use case by what sensor, mode and purpose are, not by the texts of their keys. The tuning provider
// asks it when a debug property says so.
#pragma once

#include <cstdint>
#include <map>
#include <vector>

#include "rezaz_iq/z3_shared/protos/tuning_usecase.pb.h"

namespace rezaz {

// The features of a use case, the most important first. Empty, with an error in the log, without a camera sensor.
std::vector<uint32_t> MakeSelectionKey(const zeruzeve::TuningUsecase& use_case);

// Filled by one thread, then read by any.
class TuningSelector {
 public:
  // Replaces a use case that has the same features.
  void AddUsecase(const zeruzeve::TuningUsecase& use_case);

  // Feature by feature the equal value, else the next smaller, else the smallest. All zeros when that leads to no use
  // case.
  const zeruzeve::TuningUsecase& SelectUsecase(const zeruzeve::TuningUsecase& use_case) const;

 private:
  struct SelectorNode {
    zeruzeve::TuningUsecase usecase;
    std::map<uint32_t, SelectorNode> children;
  };

  SelectorNode root_;
};

}  // namespace rezaz
