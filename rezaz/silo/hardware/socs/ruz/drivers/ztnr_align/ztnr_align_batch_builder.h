// Turns the batches of the align driver into register programs. It keeps the values that a batch without tuning of its
// own, or with tuning that cannot be translated, takes over from the one before. Not thread-safe.
#pragma once

#include <memory>
#include <optional>
#include <span>

#include "rezaz/api/util/chip_revision.h"
#include "rezaz/controllers/ztnr_align/ztnr_align_controller.h"
#include "rezaz/qmis/qmis_client.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/ztnr_align/ztnr_align_batch.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/ztnr_align/ztnr_align_registers.h"

namespace rezaz {

class ZtnrAlignBatchBuilder {
 public:
  // Fatal for a chip with another align block.
  ZtnrAlignBatchBuilder(QmisClient& client, ChipRevision chip_revision);

  // What only a reset writes.
  void WriteFixedSettings(IoEntryBuilder& io) const;

  // `tuning` has an entry for each exposure. Signals the maps that are bypassed; empty when nothing else is to be done.
  StatusOr<std::optional<ZtnrAlignBatch>> Build(const ZtnrAlignControllerInput& input,
                                                std::span<const ZtnrAlignTuningInputs> tuning,
                                                const ZtnrAlignControllerOutput& output, Allocator& allocator);

  // After a batch that was not accepted: the next one is not compared with it.
  void ForgetTuning() { tuning_is_stale_ = true; }

 private:
  using NoiseRegisters = TranslatorOutputBuffer<ZtnrNoiseMapRegisters>;
  struct Exposure;

  StatusOr<TransactionBuilder> BuildExposure(const Exposure& exposure, ZtnrAlignBatch& batch);
  Status AddAlignment(const Exposure& exposure, ZtnrAlignBatch& batch, IoEntryBuilder& io);
  void TranslateAlignment(const Exposure& exposure, AlignmentMapEntry motion);
  void KeepAlignmentFor(Size image_size, uint32_t first_level, uint32_t last_level);
  Status CheckAlignment(const ImagePyramid& pyramid, int first_level, int last_level) const;
  Status PrepareFilter(ZtnrAlignBatch& batch, Allocator& allocator) const;
  Status AddNoiseMap(const Exposure& exposure, ZtnrAlignBatch& batch, IoEntryBuilder& io);
  StatusOr<NoiseRegisters> TranslateNoiseMap(const Exposure& exposure);
  Status AddPyramids(const PyramidList& pyramids, const ztnr_align::PyramidAddresses& addresses, int first_level,
                     int last_level, IoEntryBuilder& io) const;

  QmisClient& client_;
  const bool is_pro_;
  const bool bypass_tuning_;
  const bool filters_motion_;
  const std::shared_ptr<Allocator> noise_registers_allocator_;

  ZtnrMsaRegisters align_tuning_params_;
  ZtnrMsaFixedRegisters align_fixed_tuning_params_;
  ZtnrNoiseMapFixedRegisters noise_fixed_tuning_params_;
  ZtnrMvlpfValues mvlpf_;
  std::optional<NoiseRegisters> noise_tuning_params_;  // there from the start
  bool tuning_is_stale_ = true;                        // translate it also when it is said to be unchanged
};

}  // namespace rezaz
