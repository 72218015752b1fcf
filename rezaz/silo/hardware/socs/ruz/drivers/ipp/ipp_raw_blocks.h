// The correcting blocks of one context of the pre-processor: sensor gamma, black level, lens shading, bad pixels,
// reconstruction and white balance. Turns the tuning of a batch into register writes.
//
// A value: it is what the hardware has been given so far. Configure a copy, and keep that once its batch is submitted.
#pragma once

#include <cstdint>
#include <optional>

#include "rezaz/api/util/chip_revision.h"
#include "rezaz/qmis/io_entry_builder.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/ipp/ipp_requirements.h"
#include "rezaz_iq/z3_shared/ruz/translators/blc_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/disparity_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/dpc_online_translator.h"
#include "rezaz_iq/z3_shared/ruz/translators/lsc_online_translator.h"

namespace rezaz {

class IppRawBlocks {
 public:
  IppRawBlocks(int32_t core, ChipRevision chip_revision) : core_(core), chip_revision_(chip_revision) {}

  // `batch` is for messages.
  Status Configure(IoEntryBuilder& io, Size size, ColorFilterArrangement arrangement, const IppRawConfig& config,
                   int64_t batch, IppRawOutput& output);

 private:
  Status ConfigureTunedBlocks(IoEntryBuilder& io, Size size, zeruzeve::BayerPattern pattern, const IppRawConfig& config,
                              int64_t batch, IppRawOutput& output);
  Status ConfigureSensorGamma(IoEntryBuilder& io, const TuningBlock& tuning, bool enable);
  Status ConfigureBlc(IoEntryBuilder& io, const TuningBlock* tuning, const BlcInputs& inputs, bool hold_offsets);
  Status ConfigureCgras(IoEntryBuilder& io, const TuningBlock& tuning, const LscInputs& inputs);
  Status ConfigureBpc(IoEntryBuilder& io, const TuningBlock& tuning, const DpcInputs& inputs);
  Status ConfigureReconst(IoEntryBuilder& io, const TuningBlock& tuning, const DisparityInputs& inputs);

  int32_t core_;
  ChipRevision chip_revision_;

  // Whose fixed registers are written.
  bool sensor_gamma_fixed_ = false;
  bool cgras_fixed_ = false;
  bool reconst_fixed_ = false;
  std::optional<IppBpcRegisters> bpc_;  // none until they are; what a translation leaves alone keeps its last value

  std::optional<IppBlcRegisters> written_blc_;
  bool lut_set_b_ = false;  // is written next, while the hardware reads the other
};

}  // namespace rezaz
