// Turns the plan of one batch into the register writes of a scaler, on either chip. It keeps nothing of a batch, and
// may be used from any thread.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "rezaz/api/memory/image.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/util/chip_revision.h"
#include "rezaz/qmis/io_entry_builder.h"
#include "rezaz/silo/hardware/socs/common/drivers/scaler_sequence/scaler_sequence.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/scaler/blocks/scaler_dma.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/scaler/blocks/scaler_stage_blocks.h"

namespace rezaz {

// What a scaler is made of.
struct ScalerBlocks {
  std::string_view name;  // a literal
  int32_t register_block = 0;
  uint32_t chains = 1;
  // The scaler of the image pipe gets its image from there. It has no read DMA and no first stage, its chain does not
  // convert chroma, and its output can go to a link.
  bool in_pipe = false;
};

class BlocksEngine {
 public:
  BlocksEngine(ChipRevision chip_revision, const ScalerBlocks& blocks);

  int32_t GetMaxNumOutputs() const { return static_cast<int32_t>(blocks_.chains); }

  // InvalidArgument for what a DMA cannot take; FailedPrecondition for a position or size that is not aligned.
  Status CheckConstraints(const ScalerSequence& sequence) const;

  // For a sequence that has passed the check. Chains that it does not use are switched off. The builder's base offset
  // is 0 afterwards.
  Status ConfigureBlocks(const ScalerSequence& sequence, IoEntryBuilder& io) const;
  void StartProcessing(uint32_t batch_size, IoEntryBuilder& io) const;

  // Both of these in one command. Over a link, it then tells the producer of `inputs` to begin; Cancelled or
  // DeadlineExceeded when that has given up before or after.
  Status ProcessOneBatch(const ScalerSequence& sequence, std::span<const std::shared_ptr<Image>> inputs,
                         QmisClient& client) const;

 private:
  struct Chain {
    CropAndScalerBlock stages;
    ScalerDma output;
  };

  void ConfigureInput(const ScalerIoBuffer& input, IoEntryBuilder& io) const;

  const ScalerBlocks blocks_;
  const bool is_pro_;
  std::optional<ScalerDma> input_dma_;
  std::vector<Chain> chains_;
};

}  // namespace rezaz
