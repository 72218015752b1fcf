/*
 * Picks the memory target for each frame of a write DMA channel and packs the pixels into it.
 * StartFrame turns an armed control word into a batch by reading the registers once, so register
 * writes during a batch do not reach it; each later frame takes the batch's next target. A batch
 * counts as running until EndBatch or a reset drops it, even after its last frame has begun, and
 * until then an armed successor waits.
 */
#include "platform/imaging_driver/models/csi_write_dma.h"

#include <algorithm>
#include <vector>

#include "platform/imaging_driver/row_bands.h"
#include "platform/imaging_driver/row_loops/raw_rows.h"

namespace imaging_driver {
namespace {

constexpr uint32_t kChannelStride = 0x100;
constexpr uint32_t kFormat = 0x04;
constexpr uint32_t kSkipSequence = 0x0C;  // slot 0 in the highest bit
constexpr uint32_t kAddresses = 0x10;
constexpr uint32_t kResolution = 0xA4;
constexpr uint32_t kStride = 0xA8;
constexpr uint32_t kNumSlots = 32;

// Of the instance.
constexpr uint32_t kFramesPerBatch = 0x420;  // four bits for each channel, less one
constexpr uint32_t kCompression = 0x440;

struct Packing {
  uint32_t format;
  int bits;
  int group_bytes;  // of four pixels
  void (*pack_row)(std::span<const uint16_t> pixels, int shift, uint8_t* packed);
};
constexpr Packing kPackings[] = {
    {0, 8, 4, PackRaw8Row}, {6, 10, 8, PackRaw16Row}, {7, 10, 5, PackRaw10Row}, {30, 14, 8, PackRaw16Row}};

}  // namespace

void DmaTarget::Store(DeviceHost& host, const RawFramePtr& frame, int bits) const {
  if (compressed) {
    // The frame is kept whole under the key of its address; the one-byte request just tests that
    // memory is there.
    if (!host.Dma(address, 1).empty()) host.machine().KeepCompressed(host.Key(address), frame);
    return;
  }
  const auto packing = std::ranges::find(kPackings, format, &Packing::format);
  const int columns = std::min(width, frame->width);
  if (packing == std::end(kPackings) || columns == 0 || frame->height == 0) return;
  // A started group of four takes its full bytes: 10 columns of format 7 make 3 groups, 15 bytes.
  // The last row counts without its stride's padding, so a buffer that ends right after the pixels
  // suffices.
  const size_t row_bytes = (columns + 3) / 4 * packing->group_bytes;
  const std::span<std::byte> memory = host.Dma(address, stride * (frame->height - 1) + row_bytes);
  if (memory.empty()) return;

  TouchEnds(memory);
  ForEachRowBand(columns, frame->height, [&](int first_row, int end_row) {
    std::vector<uint16_t> row(columns);
    for (int y = first_row; y < end_row; ++y) {
      std::ranges::transform(std::span(&frame->pixels[static_cast<size_t>(y) * frame->width], row.size()), row.begin(),
                             [](uint16_t pixel) { return std::max<int16_t>(pixel, 0); });  // only they can be negative
      // A 14-bit frame in a 10-bit format shifts by 4; a frame with fewer bits than the format
      // shifts by 0.
      packing->pack_row(row, std::max(bits - packing->bits, 0), reinterpret_cast<uint8_t*>(&memory[y * stride]));
    }
  });
  TouchEnds(memory);
}

void DmaTarget::Fill(DeviceHost& host, int rows, uint8_t value) const {
  const size_t size = rows > 0 ? stride * rows : std::max<size_t>(host.DmaSizeFrom(address), 1);
  std::ranges::fill(host.Dma(address, size), std::byte{value});
}

CsiWriteDma::Batch CsiWriteDma::ReadBatch(const RegisterBank& bank) const {
  const uint32_t base = instance_base_ + kChannelStride * channel_;
  Batch batch{.control = bank.Get(base + kControl),
              .size = bank.Field(instance_base_ + kFramesPerBatch, 4 * channel_, 4) + 1};
  DmaTarget target{.format = bank.Field(base + kFormat, 0, 5),
                   .width = static_cast<int>(bank.Field(base + kResolution, 0, 15)),
                   .stride = bank.Get(base + kStride),
                   .compressed = channel_ == 0 && bank.Get(instance_base_ + kCompression) != 0};
  for (uint32_t i = 0; i < batch.size; ++i) {
    // Slots wrap: from 30, a batch of 4 takes 30, 31, 0 and 1. A skipped slot leaves its target
    // empty yet still uses up a frame.
    const uint32_t slot = (bank.Field(base + kControl, 2, 5) + i) % kNumSlots;
    target.address = bank.Get(base + kAddresses + 4 * slot);
    if (bank.Field(base + kSkipSequence, kNumSlots - 1 - slot, 1) == 0) batch.targets[i] = target;
  }
  return batch;
}

// A batch is armed as many frames early as it is long, so it waits for a multiple of its length.
std::optional<CsiWriteDma::Frame> CsiWriteDma::StartFrame(const RegisterBank& bank, uint32_t number,
                                                          std::optional<int> link) {
  if (!batch_ && armed_) {
    Batch batch = ReadBatch(bank);
    // With a length of 4, frames 1, 5 and 9 can begin it; at others it stays armed.
    if ((number - 1) % batch.size != 0) return std::nullopt;
    batch.link = link;
    batch_ = batch;
    armed_ = false;
    ++batches_;
  }
  if (!batch_ || batch_->frames_begun == batch_->size) return std::nullopt;
  const uint32_t index = batch_->frames_begun++;
  return Frame{batches_, index == 0, index + 1 == batch_->size, batch_->targets[index]};
}

void CsiWriteDma::Reset() {
  armed_ = false;
  batch_.reset();
}

// An armed control word survives this, unlike in Reset, so the next batch can still begin.
void CsiWriteDma::ResetIfFedBy(int link) {
  if (batch_ && batch_->link == link) batch_.reset();
}

}  // namespace imaging_driver
