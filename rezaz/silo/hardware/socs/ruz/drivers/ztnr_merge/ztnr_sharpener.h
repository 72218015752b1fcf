// The last stage of the merge block: sharpens the merged image and writes it to memory, to the next block, or to both.
// Keeps its tuning from frame to frame. Not thread-safe.
#pragma once

#include <memory>
#include <span>

#include "rezaz/api/controllers/cam_data_dump/cam_data_dump.h"
#include "rezaz/api/memory/image.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/tuning/tuning_bundle.h"
#include "rezaz/qmis/io_entry_builder.h"
#include "rezaz_iq/z3_shared/ruz/translators/ztnr_sharpener_online_translator.h"

namespace rezaz {

class ZtnrSharpener {
 public:
  explicit ZtnrSharpener(bool bypass_tuning);

  void WriteFixedRegisters(IoEntryBuilder& io) const;  // after every reset

  // A frame without tuning keeps that of the one before. `tuning` and `dump` may be null.
  Status ApplyTuning(bool bypass, const std::shared_ptr<const TuningBundle>& tuning,
                     std::span<const float> gtm_gain_lut, CamDataDump* dump);

  // For the first image of each kind; one of them may be null.
  Status ConfigOutputMode(const Image* dma_output, const Image* otf_output, IoEntryBuilder& io);

  bool IsBypassed() const;

 private:
  const bool bypass_tuning_;
  ZsharpTuningParams zsharp_tuning_params_;
  ZsharpFixedTuningParams zsharp_fixed_tuning_params_;
};

}  // namespace rezaz
