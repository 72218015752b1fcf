// Builds the transactions of the image pipe's batches. The shadow banks keep what was written, so most blocks are
// translated again only when what they depend on has changed: it remembers what the batch before was built from. Not
// thread-safe.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <utility>

#include "rezaz/api/memory/allocator.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/util/chip_revision.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/itp/core/itp_core.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/itp/itp_frame.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/itp/itsc_driver.h"

namespace rezaz {

// Outlives what it builds.
class ItpFrameBuilder {
 public:
  ItpFrameBuilder(ChipRevision chip_revision, QmisClient* client, const ItpCore* core, bool debug_logging);

  // For a configuration that has its context and images, and takes the rest from `frame`. What is built must be queued,
  // or else be followed by ForgetBanks.
  Status Build(const ItpFrame& frame, FrameConfiguration& config);
  // The frame that was built will run: the next one gets the other set of tone-mapping grids.
  void OnQueued() { ltm_uses_set_b_ = !ltm_uses_set_b_; }

  // After a reset, and whenever the banks may not hold the last batch's values.
  void ForgetBanks() { in_banks_.reset(); }

  const TonemapConfig& applied_tonemap() const { return applied_tonemap_; }  // of the batch built last

 private:
  struct BankContents {
    const ItpProcessingContext* context;
    Size input_size;
    std::optional<ColorFilterArrangement> arrangement;
    std::optional<WhiteBalanceGainArray> white_balance_gains;
    float digital_gain;
    std::optional<std::pair<std::array<float, 9>, std::array<float, 3>>> color_matrix;
    RawToYuvRequestSettings settings;

    bool operator==(const BankContents&) const = default;
  };

  Status BuildShadowTransaction(const ItpFrame& frame, bool update_iq_blocks, FrameConfiguration& config);
  Status ConfigureIqBlocks(const ItpBlockInputs& inputs, IoEntryBuilder& io);
  Status ConfigureClut(const ItpBlockInputs& inputs, IoEntryBuilder& io, FrameConfiguration& config);
  Status BuildCopyShadowTransaction(FrameConfiguration& config) const;
  Status BuildOneShotTransaction(const ItpFrame& frame, FrameConfiguration& config) const;

  const ChipRevision chip_revision_;
  QmisClient* const client_;
  const ItpCore* const core_;
  const ItscDriver itsc_;
  const bool debug_logging_;
  const std::shared_ptr<Allocator> clut_allocator_;

  std::optional<BankContents> in_banks_;
  TonemapConfig applied_tonemap_;
  bool ltm_uses_set_b_ = false;
  uint8_t clut_version_ = 1;
};

}  // namespace rezaz
