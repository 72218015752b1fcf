/*
 * Sizes the chroma buffers from the image, depth and chip, then queues the register writes that
 * point a tile writer and a line reader at them. The constructor fixes format, line length and
 * stride. ConfigRegisters gets one buffer per frame from SlotBuffers and gives both DMAs the same
 * address, so that the reader finds what the writer left.
 */
#include "rezaz/silo/hardware/socs/ruz/drivers/ztnr_merge/chroma_denoise_module.h"

#include <vector>

#include "rezaz/api/math/size_utils.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/common/dma_register_group.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/ztnr_merge/ztnr_merge_registers.h"

namespace rezaz {
namespace {

using ztnr_merge::kBlock;

constexpr uint32_t kWriteTiles = 0x2E00, kReadLines = 0x2600;
constexpr RegisterDescriptor kLinkLines{"ztnr_merge", "ztnr_ivotf_ver_inc_num", 0x3280};
constexpr RegisterDescriptor kLinkBytes{"ztnr_merge", "ztnr_internal_votf_l0_c_byte_cnt", 0x327C};

constexpr uint32_t kBusinfoOfReads = 2;

// A depth other than 8 is taken for 10 bits: 16-bit samples on a Pro chip, packed ones otherwise.
uint32_t DataFormat(int32_t process_bit, ChipRevision chip_revision) {
  constexpr uint32_t k8Bits = 0, kPacked10Bits = 4, k16Bits = 6;
  return process_bit == 8 ? k8Bits : IsPro(chip_revision) ? k16Bits : kPacked10Bits;
}

// For 1000 samples of 10 bits, the older chip needs 1250 bytes, rounded up to 1264. A Pro chip
// first pads to 1008 samples, which at 16 bits make 2016 bytes.
int32_t LineBytes(int32_t width, int32_t process_bit, ChipRevision chip_revision) {
  const int64_t samples = IsPro(chip_revision) ? AlignUp(width, 16) : width;
  const int32_t bits = process_bit == 10 && IsPro(chip_revision) ? 16 : process_bit;
  return AlignUp(DivideRoundUp(samples * bits, 8), 16);
}

}  // namespace

// The initializers use earlier members, so the order of declaration in the class matters. The
// factor of type uint64_t keeps the buffer size from overflowing 32 bits.
ChromaDenoiseModule::ChromaDenoiseModule(Size image_size, int32_t process_bit, ChipRevision chip_revision)
    : size_{image_size.width, image_size.height / 2},
      data_format_(DataFormat(process_bit, chip_revision)),
      line_bytes_(LineBytes(image_size.width, process_bit, chip_revision)),
      stride_(AlignUp(line_bytes_, 64)),
      buffers_("ChromaDenoiseModule::AllocateAndConfigChromaBuffers", uint64_t{1} * stride_ * size_.height) {}

Status ChromaDenoiseModule::ConfigRegisters(QmisClient& client, uint32_t batch_size, IoEntryBuilder& io) {
  constexpr uint32_t kLines = 16;
  constexpr RegisterField kChromaLines{16, 16};
  ASSIGN_OR_RETURN(const std::vector<uint64_t> buffers, buffers_.GetAddresses(client, batch_size),
                   "Failed to allocate and config chroma buffer in TNR merge.");
  // LumaDenoiseModule keeps its own line count in the low half of this register, so only the high
  // half may change.
  io.Modify(kBlock, kLinkLines, kChromaLines(kLines), kChromaLines.mask());
  io.Write(kBlock, kLinkBytes, line_bytes_ * kLines);
  for (const uint32_t base : {kWriteTiles, kReadLines}) {
    const bool reads = base == kReadLines;
    io.SetBaseOffset(base);
    for (uint32_t slot = 0; slot < batch_size; ++slot) {
      dma::WriteAddresses(io, kBlock, dma::kImgBaseAddr, slot, {&buffers[slot], 1});
    }
    io.Write(kBlock, dma::kDataFormat, data_format_);
    dma::WriteSize(io, kBlock, size_);
    dma::WriteStrides(io, kBlock, {stride_});
    io.Write(kBlock, dma::kMaxMo, ztnr_merge::kMaxOutstanding);
    io.Write(kBlock, dma::kMaxBl, reads ? ztnr_merge::kReadBurst : ztnr_merge::kWriteBurst);
    if (reads) io.Write(kBlock, dma::kBusinfo, kBusinfoOfReads);
    io.Write(kBlock, dma::kEnable, 1);
  }
  // The builder keeps its base offset, and the link registers above are given by full offset, so
  // later writes need it back at 0.
  io.SetBaseOffset(0);
  return OkStatus();
}

}  // namespace rezaz
