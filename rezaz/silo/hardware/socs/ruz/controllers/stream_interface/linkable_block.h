// A block that links can join, as far as the stream-interface controller must know its driver.
//
//   blocks.push_back(MakeLinkableBlock<CsiRequirements>(LinkableBlock::kCsi, csi_driver_));
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "rezaz/api/status/status_builder.h"

namespace rezaz {

struct LinkableBlock {
  enum Kind { kCsi, kPdp, kItp, kZtnrMerge, kGdc0, kGdc1, kMcsc, kScsc, kNumKinds };
  using PowerDown = std::function<Status()>;  // to be called once

  Kind kind;
  std::string driver_name;
  std::function<StatusOr<PowerDown>()> power_up;
  uint32_t max_outputs = 1;
};

// Of a driver whose requirements can ask for a context that only keeps the block powered.
template <typename Requirements, typename Driver>
LinkableBlock MakeLinkableBlock(LinkableBlock::Kind kind, const std::shared_ptr<Driver>& driver) {
  LinkableBlock block{
      kind, driver->GetName(), [driver]() -> StatusOr<LinkableBlock::PowerDown> {
        Requirements requirements{};
        requirements.power_up_only = true;
        ASSIGN_OR_RETURN(auto* const context, driver->AcquireProcessingContext(requirements));
        return LinkableBlock::PowerDown([driver, context] { return driver->ReleaseProcessingContext(context); });
      }};
  if constexpr (requires { driver->GetScalerSpecs(); })
    block.max_outputs = driver->GetScalerSpecs().front().output_count;
  return block;
}

}  // namespace rezaz
