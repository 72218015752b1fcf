/*
 * Programs a block that writes Gaussian pyramid levels and an alias map for each frame of a batch.
 * Configure turns the input description and the tuning into register values, then sets DMA sizes,
 * addresses and enables, and finally records the geometry in the align stats. Sizes come from the
 * first pyramid and serve the whole batch; only the addresses are per frame. The object remembers
 * that it has written its fixed registers, so only the first Configure emits them. After an error
 * the builder may hold a partial setup.
 */
#include "rezaz/silo/hardware/socs/ruz/drivers/ipp/ipp_block_gp.h"

#include <cstddef>
#include <utility>

#include "rezaz/api/math/size_utils.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/tuning/local_tone_mapping_data_v1.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/ipp/ipp_blocks_common.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/ipp/ipp_register_tables.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/ipp/ipp_registers.h"
#include "rezaz_iq/z3_shared/ruz/translators/bayer_pattern_util.h"
#include "rezaz_iq/z3_shared/ruz/translators/register_words.h"
#include "rezaz_iq/z3_shared/ruz/translators/translator_debug_records.h"

namespace rezaz {
namespace {

using namespace ipp;

constexpr int32_t kIppBitDepth = 14;
constexpr uint32_t kHorizontalBlanking = 45;

// Fills gaps with neutral values: no crop means the whole input, and without local tone mapping
// the gains stay 1.
StatusOr<ZtnrGpyrFrameInputs> MakeFrameInputs(Size input_size, const IppGpInput& input, const ImagePyramid& pyramid) {
  ASSIGN_OR_RETURN(const auto pattern, ColorFilterArrangementToBayerPattern(input.color_filter_arrangement));
  ZtnrGpyrFrameInputs inputs{
      .gp_input_resolution = input_size,
      .pre_scaler_crop = input.pre_scaler_crop.value_or(Rect(0, 0, input_size.width, input_size.height)),
      .pre_scaler_output_size = pyramid.GetBaseSize(),
      .bayer_pattern = pattern,
      .ipp_bit_depth = kIppBitDepth,
      .gtm_gains = std::vector(kZtnrGpyrGtmGainCount, 1.f),
      .input_tet = input.input_tet,
      .viewfinder_short_tet = input.viewfinder_short_tet,
      .viewfinder_long_tet = input.viewfinder_long_tet};
  // Overwrites the gains in place, so the vector must already have its full length.
  if (input.local_tone_mapping != nullptr)
    RETURN_IF_ERROR(input.local_tone_mapping->GetGlobalToneMap(kZtnrGpyrGtmGainCount, inputs.gtm_gains.data()));
  return inputs;
}

}  // namespace

Status IppBlockGp::Configure(IoEntryBuilder& io, QmisClient& client, Size input_size, const IppGpInput& input,
                             const TnrAlignData& outputs, CamDataDump* dump_data) {
  // The frame number later indexes the address registers, so the count is checked before anything
  // is written.
  const size_t num_frames = outputs.gaussian_pyramids.size();
  if (num_frames < 1 || num_frames > kMaxBatchSize)
    return InvalidArgumentErrorBuilder() << "dma_configs.size: " << num_frames;
  const ImagePyramid& pyramid = *outputs.gaussian_pyramids.front();
  ASSIGN_OR_RETURN(const ZtnrGpyrFrameInputs inputs, MakeFrameInputs(input_size, input, pyramid));
  // Recorded before translation, so the inputs are kept even if that fails.
  if (dump_data != nullptr)
    dump_data->tuning_records.push_back(MakeTuningRecord<ZtnrGpyrOpaqueMetadata>(input.tuning_bundle, inputs));

  ZtnrGpRegisters values;
  if (!std::exchange(fixed_written_, true)) {
    ZtnrGpFixedRegisters fixed;
    RETURN_IF_ERROR(GetDefaultZtnr(&values, &fixed)) << "ApplyDefaults failed";
    WriteRecord<kGpFixed>(io, core_, fixed);
    io.Write(core_, kGpHBlankCycle, kHorizontalBlanking);
  }
  const auto tuning = input.tuning_bundle != nullptr ? input.tuning_bundle->GetBlock("ZtnrTuning") : nullptr;
  if (tuning == nullptr) return InvalidArgumentError("Translate failed: no ZtnrTuning");
  RETURN_IF_ERROR(TranslateZtnr(*tuning, inputs, &values)) << "Translate failed";
  // Leaves out the tone table, which needs packing and a byte swap first.
  WriteRecord<kGpPerFrame, offsetof(ZtnrGpRegisters, gp_gamm_tab)>(io, core_, values);
  // Entries 1, 2, 3, 4 pack to 0x04030201, and the swap makes that 0x01020304.
  auto curve = PackWords<4>(values.gp_gamm_tab);
  for (uint32_t& word : curve) word = __builtin_bswap32(word);  // its first entry is the highest byte
  WriteTable(io, core_, kGpGammTab, curve);

  RETURN_IF_ERROR(ConfigureDmaSizes(io, pyramid, values.gp_aliasing_size_level)) << "ConfigureDmaSizes failed";
  RETURN_IF_ERROR(WriteDmaAddresses(io, client, outputs)) << "WriteDmaAddresses failed";
  EnableDmas(io, true);

  // Reached only when all entries were built, so a failed call leaves the stats as they were.
  TnrAlignStats& stats = *outputs.align_stats;
  stats.gp_input_resolution = inputs.gp_input_resolution;
  stats.pre_scaler_crop = inputs.pre_scaler_crop;
  stats.pre_scaler_output_size = inputs.pre_scaler_output_size;
  stats.gaussian_pyramid_level = values.gp_global_motion_level;
  return OkStatus();
}

Status IppBlockGp::ConfigureDmaSizes(IoEntryBuilder& io, const ImagePyramid& pyramid,
                                     uint32_t aliasing_size_level) const {
  const auto write = [&](const WriteDmaRegisters& dma, int64_t width, int64_t height, int64_t stride) {
    io.Write(core_, dma.width, width).Write(core_, dma.height, height).Write(core_, dma.stride, stride);
  };
  // Registers and levels advance together. The stride is read before level++ moves on, so stride
  // and size belong to the same level.
  for (int level = kFirstGpLevel; const WriteDmaRegisters& dma : kGpLevelDmas) {
    ASSIGN_OR_RETURN(const int32_t stride, pyramid.GetLevelStride(level));
    const Size size = pyramid.GetLevelSize(level++);
    write(dma, size.width, size.height, stride);
  }
  // The alias map has a bit for each square of this size.
  const int64_t square = 32 << (aliasing_size_level & 7);
  // For a 1920x1080 base and a size level of 0 a square is 32 pixels: 60 bits across need 8 bytes,
  // the stride is 16 and there are 34 rows. Rounding up keeps the partial squares at the right and
  // bottom edges.
  const int64_t row_bytes = DivideRoundUp(DivideRoundUp(pyramid.GetBaseSize().width, square), 8);
  write(kAliasMapDma, row_bytes, DivideRoundUp(pyramid.GetBaseSize().height, square), AlignUp(row_bytes, 16));
  return OkStatus();
}

// `alias_maps` needs an entry for each pyramid, as one index serves both. The buffers are enrolled
// for writing only.
Status IppBlockGp::WriteDmaAddresses(IoEntryBuilder& io, QmisClient& client, const TnrAlignData& outputs) const {
  for (uint32_t frame = 0; frame < outputs.gaussian_pyramids.size(); ++frame) {
    for (int level = kFirstGpLevel; const WriteDmaRegisters& dma : kGpLevelDmas) {
      ASSIGN_OR_RETURN(const auto buffer, outputs.gaussian_pyramids[frame]->GetBufferForLevel(level),
                       "Get GP buffer failed for level " << level);
      ASSIGN_OR_RETURN(const uint64_t address, client.BufferEnroll(buffer, /*dma_read=*/false, /*dma_write=*/true),
                       "Enroll GP DMA buffer failed for level " << level);
      io.Write(core_, dma.addresses[frame], address);
      // Advances last, so that both error texts name the level that failed.
      ++level;
    }
    ASSIGN_OR_RETURN(const uint64_t address,
                     client.BufferEnroll(outputs.alias_maps[frame], /*dma_read=*/false, /*dma_write=*/true),
                     "Enroll alias map DMA buffer failed");
    io.Write(core_, kAliasMapDma.addresses[frame], address);
  }
  return OkStatus();
}

void IppBlockGp::EnableDmas(IoEntryBuilder& io, bool enable) const {
  for (const WriteDmaRegisters& dma : kGpLevelDmas) io.Write(core_, dma.enable, enable);
  io.Write(core_, kAliasMapDma.enable, enable);
}

// Needs neither buffers nor tuning, and leaves fixed_written_ as it is.
void IppBlockGp::Bypass(IoEntryBuilder& io) const {
  io.Write(core_, kGpBypass, 1);
  DisableDma(io);
}

}  // namespace rezaz
