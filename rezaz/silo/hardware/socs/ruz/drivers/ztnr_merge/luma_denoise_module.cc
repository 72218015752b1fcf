/*
 * Plans a five-level luma pyramid in one buffer and programs the DMAs that write it and read it
 * back. LumaPyramidLayout::Make checks the image and computes the levels, whose total size fixes
 * the buffers of LumaDenoiseModule. ConfigRegisters then walks each frame's buffer level by level
 * to derive the addresses, and ConfigLinks sets how far the writer runs ahead of the reader.
 */
#include "rezaz/silo/hardware/socs/ruz/drivers/ztnr_merge/luma_denoise_module.h"

#include <utility>
#include <vector>

#include "rezaz/api/math/size_utils.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/common/dma_register_group.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/ztnr_merge/ztnr_merge_registers.h"

namespace rezaz {
namespace {

using ztnr_merge::kBlock;

constexpr int32_t kWdmaL0MinSize = 32;
constexpr int32_t kWdmaL0MaxSize = 16380;

// Each way has a DMA for level 0 and one for the others.
constexpr uint32_t kReadLevel0 = 0x2200, kReadOthers = 0x2400, kWriteLevel0 = 0x2A00, kWriteOthers = 0x2C00;
// Indexed by level minus 1, then by frame. These are full offsets, so they are written with the
// base offset at 0.
constexpr RegisterDescriptor kOtherLevelAddress[] = {{"ztnr_merge", "wdma_l1_img_base_addr_fro", 0x2C50, 16},
                                                     {"ztnr_merge", "wdma_l2_img_base_addr_fro", 0x2C90, 16},
                                                     {"ztnr_merge", "wdma_l3_img_base_addr_fro", 0x2CD0, 16},
                                                     {"ztnr_merge", "wdma_l4_img_base_addr_fro", 0x2D10, 16}};
constexpr RegisterDescriptor kOtherLevelStride{"ztnr_merge", "wdma_l1_img_stride", 0x2D50, 4};
constexpr RegisterDescriptor kColumnHeight{"ztnr_merge", "ztnr_merge_col_height", 0x328C};
constexpr RegisterDescriptor kLinkLines{"ztnr_merge", "ztnr_ivotf_ver_inc_num", 0x3280};
constexpr RegisterDescriptor kLinkBytes{"ztnr_merge", "ztnr_internal_votf_l0_y_byte_cnt", 0x3268, kMaxPyramidLevels};

constexpr uint32_t kBusinfoOfReads = 2;

}  // namespace

StatusOr<LumaPyramidLayout> LumaPyramidLayout::Make(Size image_size, int32_t process_bit, int32_t levels,
                                                    ChipRevision chip_revision) {
  // Both bounds are excluded: sides from 33 to 16379 pass.
  const auto fits = [](int32_t side) { return side > kWdmaL0MinSize && side < kWdmaL0MaxSize; };
  if (!fits(image_size.width) || !fits(image_size.height)) {
    return InvalidArgumentErrorBuilder() << "TNR merge cannot denoise an image of " << image_size;
  }
  if (process_bit != 8 && process_bit != 10) {
    return InvalidArgumentErrorBuilder() << "Process_bit can only be 8 or 10, but got " << process_bit << ".";
  }
  if (levels < 1 || levels > kMaxPyramidLevels) {
    return InvalidArgumentErrorBuilder() << "TNR merge cannot denoise over " << levels << " pyramid levels";
  }
  const bool is_pro = IsPro(chip_revision);
  const bool deep = process_bit == 10;
  LumaPyramidLayout layout;
  // A multiple of 16 can be halved four times without a remainder, so the widths of all five
  // levels are exact.
  int32_t width = AlignUp(image_size.width, 16);
  // Only the requested levels need to halve evenly. For five levels, 1080 rows become 1088, and
  // then 544, 272, 136 and 68.
  int32_t height = AlignUp(image_size.height, 1 << (levels - 1));
  // All five levels are laid out even if fewer are requested. Heights past the requested ones
  // round up: with three levels, 1080 rows give 1080, 540, 270, 135 and 68.
  for (int32_t k = 0; k < kMaxPyramidLevels; ++k) {
    // A sample has two bits more than the image's depth, except in level 0 on a Pro chip, which
    // takes 16. At 10 bits and a width of 1920, level 0 has lines of 2880 bytes, or 3840 on a Pro
    // chip.
    const int32_t bits = k == 0 && is_pro ? 16 : process_bit + 2;
    const int32_t line_bytes = DivideRoundUp(int64_t{bits} * width, 8);
    // Above level 0 a line is first padded to a multiple of 6 bytes, and this can change the
    // stride: 64 bytes become 66, and so 128 instead of 64.
    const int64_t padded = k == 0 ? line_bytes : DivideRoundUp(line_bytes, 6) * 6;
    layout.levels[k] = {width, height, line_bytes, static_cast<int32_t>(AlignUp(padded, 64))};
    width /= 2;
    height = (height + 1) / 2;
  }
  layout.written_data_format = deep ? 8 : 4;
  layout.data_format = layout.written_data_format + (is_pro ? 2 : 0);
  return layout;
}

uint64_t LumaPyramidLayout::size() const {
  uint64_t sum = 0;
  for (const Level& level : levels) sum += level.size();
  return sum;
}

LumaDenoiseModule::LumaDenoiseModule(const LumaPyramidLayout& layout, ChipRevision chip_revision)
    : layout_(layout),
      is_pro_(IsPro(chip_revision)),
      pyramids_("LumaDenoiseModule::AllocateAndConfigLaplacianPyramids", layout.size()) {}

// The addresses are fetched before the first register write, so a failed allocation leaves the
// builder as it was.
Status LumaDenoiseModule::ConfigRegisters(QmisClient& client, uint32_t batch_size, IoEntryBuilder& io) {
  ASSIGN_OR_RETURN(const std::vector<uint64_t> pyramids, pyramids_.GetAddresses(client, batch_size),
                   "Failed to allocate and config luma pyramid in TNR merge.");
  const auto& levels = layout_.levels;
  for (uint32_t slot = 0; slot < batch_size; ++slot) {
    uint64_t address = pyramids[slot];
    for (const uint32_t base : {kWriteLevel0, kReadLevel0}) {
      dma::WriteAddresses(io.SetBaseOffset(base), kBlock, dma::kImgBaseAddr, slot, {&address, 1});
    }
    io.SetBaseOffset(0);
    for (size_t k = 1; k < levels.size(); ++k) {
      // A level begins where the one before it ends. For 1920 by 1080 at 10 bits and five levels
      // on the older chip, level 1 is at 2880 * 1088 = 3133440 bytes and level 2 is 1472 * 544 =
      // 800768 bytes further on.
      address += levels[k - 1].size();
      io.Write(kBlock, kOtherLevelAddress[k - 1][slot], address);
    }
  }

  ConfigLinks(io);
  io.Write(kBlock, kColumnHeight, levels[0].height);
  for (size_t k = 1; k < levels.size(); ++k) io.Write(kBlock, kOtherLevelStride[k - 1], levels[k].stride);
  for (const uint32_t base : {kWriteLevel0, kReadLevel0, kWriteOthers, kReadOthers}) {
    const bool reads = base == kReadLevel0 || base == kReadOthers;
    const bool is_level0 = base == kWriteLevel0 || base == kReadLevel0;
    io.SetBaseOffset(base).Write(kBlock, dma::kEnable, 1);
    // The stride and size registers of the group are set for level 0 only; the strides of the
    // other levels were written above by full offset.
    if (is_level0) {
      dma::WriteStrides(io, kBlock, {levels[0].stride});
      dma::WriteSize(io, kBlock, {levels[0].width, levels[0].height});
    }
    io.Write(kBlock, dma::kDataFormat, is_level0 ? layout_.data_format : reads ? 0 : layout_.written_data_format);
    io.Write(kBlock, dma::kMaxMo, ztnr_merge::kMaxOutstanding);
    io.Write(kBlock, dma::kMaxBl, reads ? ztnr_merge::kReadBurst : ztnr_merge::kWriteBurst);
    if (reads) io.Write(kBlock, dma::kBusinfo, kBusinfoOfReads);
  }
  io.SetBaseOffset(0);
  return OkStatus();
}

// How much the block writes before it reads it back.
void LumaDenoiseModule::ConfigLinks(IoEntryBuilder& io) const {
  constexpr uint32_t kLines = 32;
  constexpr RegisterField kLumaLines{0, 16};
  // Changes the low half only, since ChromaDenoiseModule keeps its line count in the high half.
  io.Modify(kBlock, kLinkLines, kLumaLines(kLines), kLumaLines.mask());
  // A Pro chip gets a byte count for each of the five levels, the older one for level 0 alone.
  const size_t linked_levels = is_pro_ ? layout_.levels.size() : 1;
  for (size_t k = 0; k < linked_levels; ++k) {
    // The lines halve with each level, 32, 16, 8, 4 and 2, to cover the same part of the image.
    // The count uses the line rounded to 16 bytes and not the stride: 180 bytes in level 4 give
    // 192 * 2 = 384.
    io.Write(kBlock, kLinkBytes[k], AlignUp(layout_.levels[k].line_bytes, 16) * (kLines >> k));
  }
}

}  // namespace rezaz
