// What the receiver's contexts need of the clock and of the two buses that its write DMAs hang on.
#pragma once

#include <array>
#include <cstdint>
#include <string>

#include "rezaz/silo/hardware/socs/ruz/drivers/common/block_voter.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/csi/csi_routing.h"

namespace rezaz {

class CsiVote {
 public:
  // A context in standby keeps its clock, and writes nothing.
  void Add(const CsiRouting& routing, PowerMode mode);

  BlockVote Get() const;
  void Log() const;

 private:
  struct Bus {
    int64_t peak = 0;
    std::string wdmas;
  };

  void AddPeak(const CsiRouting& routing, const CsiWdmaRoute& wdma);

  int64_t clock_ = 0;
  int64_t bandwidth_ = 0;
  std::array<Bus, 2> buses_;
};

}  // namespace rezaz
