// The registers of a scaler's three stages. Each function sets the builder's base offset for itself.
#pragma once

#include <cstdint>

#include "rezaz/qmis/io_entry_builder.h"
#include "rezaz/silo/hardware/socs/common/drivers/scaler_sequence/scaler_sequence.h"

namespace rezaz {

// The first stage, which also smooths jagged edges and dithers.
void ConfigureCropAndUpScaler(int32_t block, const CropAndUpScalerStage& stage, IoEntryBuilder& io);

// The two stages of one output.
class CropAndScalerBlock {
 public:
  CropAndScalerBlock(int32_t block, uint32_t chain, bool converts_to_420)
      : block_(block), base_offset_(0x100 * chain), converts_to_420_(converts_to_420) {}

  void Disable(IoEntryBuilder& io) const;
  void ConfigureCropAndScaler(const CropAndScalerStage& stage, IoEntryBuilder& io) const;
  void ConfigureDownScaler(const DownScalerStage& stage, IoEntryBuilder& io) const;

 private:
  int32_t block_;
  int64_t base_offset_;
  bool converts_to_420_;
};

}  // namespace rezaz
