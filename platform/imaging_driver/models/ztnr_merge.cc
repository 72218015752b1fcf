#include "platform/imaging_driver/models/ztnr_merge.h"

#include <cstring>
#include <thread>
#include <utility>
#include <vector>

#include "platform/imaging_driver/row_bands.h"
#include "platform/imaging_driver/row_loops/merge_rows.h"

namespace imaging_driver {
namespace {

constexpr int kMergeBlock = 0;
constexpr int kLinkIp = 4;
constexpr int kLinkDma = 0;

enum Register : uint32_t {
  kPreviousImage = 0x1A00,  // these are the bases of DMAs
  kCurrentImage = 0x1E00,
  kDenoisedImage = 0x2800,
  kSharpenedImage = 0x3000,

  kMotionMaps = 0x1850,
  kNoiseMaps = 0x1890,
  kReadFromLink = 0x1E3C,
  kBypass = 0x3214,
  kLumaWeight = 0x3230,
  kChromaWeight = 0x3238,
  kNoiseFactor = 0x323C,
  kMergeOff = 0x3288,
};

constexpr uint32_t kFrameStart = 0;
constexpr uint32_t kFrameEnd = 1;

// The driver takes a sooner end for a leftover of what it has flushed.
constexpr std::chrono::microseconds kShortestFrame(1500);

template <typename Entry>
constexpr int PaddedLength(int columns) {
  constexpr int kAlignment = 32 / sizeof(Entry);
  return (columns + kAlignment - 1) / kAlignment * kAlignment;
}

// With an entry for each block of pixels, in rows that are padded to 32 bytes. Empty when it is not mapped as a whole.
template <typename Entry>
std::vector<Entry> ReadMap(DeviceHost& host, uint64_t address, int columns, int rows) {
  const std::span<const std::byte> bytes = host.Dma(address, sizeof(Entry) * PaddedLength<Entry>(columns) * rows);
  std::vector<Entry> entries(bytes.size() / sizeof(Entry));
  std::memcpy(entries.data(), bytes.data(), bytes.size());
  return entries;
}

constexpr int Blocks(int pixels, int block) { return (pixels + block - 1) / block; }

}  // namespace

ZtnrMergeModel::ZtnrMergeModel(DeviceHost& host)
    : DeviceModel(host),
      queue_(host, kMergeBlock, /*bus_address=*/0, [this](CommandQueue::Frame frame) { Run(frame); }) {}

void ZtnrMergeModel::PowerOff() {
  Reset();
  pool_.Clear();
}

uint32_t ZtnrMergeModel::ReadRegister(int block, uint32_t offset) {
  uint32_t value = 0;
  return block == kMergeBlock && queue_.Read(offset, &value) ? value : DeviceModel::ReadRegister(block, offset);
}

void ZtnrMergeModel::WriteRegister(int block, uint32_t offset, uint32_t value) {
  if (block != kMergeBlock || !queue_.Write(offset, value)) DeviceModel::WriteRegister(block, offset, value);
  // The producer begins only after this, so what waits on the link belongs to a frame that is gone.
  if (block == kMergeBlock && offset == kReadFromLink && (value & 1) != 0)
    host().machine().FlushLink(kLinkIp, kLinkDma);
}

void ZtnrMergeModel::Run(const CommandQueue::Frame& frame) {
  if (frame.first) {
    batch_registers_ = host().bank(kMergeBlock);
    batch_is_whole_ = queue_.RaiseEvent(frame, kFrameStart);
    earliest_end_ = host().machine().Now() + kShortestFrame;
  }
  batch_is_whole_ = batch_is_whole_ && MergeFrame(frame);
  if (!frame.last || !batch_is_whole_) return;
  while (host().machine().Now() < earliest_end_) std::this_thread::yield();  // asleep it would seem idle to the sensors
  queue_.RaiseEvent(frame, kFrameEnd);
}

bool ZtnrMergeModel::MergeFrame(const CommandQueue::Frame& frame) {
  const RegisterBank& bank = batch_registers_;
  YuvFramePtr output;
  if (bank.Field(kReadFromLink, 0, 1) != 0) {
    output = queue_.TakeLink(frame, kLinkIp);
  } else {
    const platform::MutexLock lock(mutex_);
    if (queue_.WasReset(frame)) return false;  // the buffers may be gone
    output = ReadYuv(host(), ReadSurface(bank, kCurrentImage, frame.index), pool_);
  }
  if (output == nullptr) return false;
  if (bank.Field(kMergeOff, 0, 1) == 0) output = Merge(frame, output);

  const platform::MutexLock lock(mutex_);
  if (queue_.WasReset(frame) || output == nullptr) return false;
  for (const uint32_t dma : {kDenoisedImage, kSharpenedImage}) {
    if (IsDmaEnabled(bank, dma) && !WriteYuv(host(), ReadSurface(bank, dma, frame.index), output)) return false;
  }
  return true;
}

// Null when an input is missing.
YuvFramePtr ZtnrMergeModel::Merge(const CommandQueue::Frame& frame, const YuvFramePtr& current) {
  const RegisterBank& bank = batch_registers_;
  const int width = current->width, height = current->height;
  const int motion_columns = Blocks(width, MergeMaps::kMotionBlock),
            noise_columns = Blocks(width, MergeMaps::kNoiseBlock);
  YuvFramePtr previous;
  std::vector<uint32_t> motion;
  std::vector<uint16_t> noise;
  {
    const platform::MutexLock lock(mutex_);
    if (queue_.WasReset(frame)) return nullptr;
    previous = ReadYuv(host(), ReadSurface(bank, kPreviousImage, frame.index), pool_);
    motion = ReadMap<uint32_t>(host(), bank.Get(kMotionMaps + 4 * frame.index), motion_columns,
                               Blocks(height, MergeMaps::kMotionBlock));
    noise = ReadMap<uint16_t>(host(), bank.Get(kNoiseMaps + 4 * frame.index), noise_columns,
                              Blocks(height, MergeMaps::kNoiseBlock));
  }
  if (previous == nullptr || previous->width != width || previous->height != height || motion.empty() ||
      noise.empty()) {
    return nullptr;
  }
  const MergeMaps maps{motion.data(), PaddedLength<uint32_t>(motion_columns), noise.data(),
                       PaddedLength<uint16_t>(noise_columns), static_cast<int>(bank.Field(kNoiseFactor, 0, 8))};

  const std::shared_ptr<YuvFrame> merged = pool_.New(current->width, current->height);
  MergePlane luma{false,
                  current->y.data(),
                  previous->y.data(),
                  merged->y.data(),
                  width,
                  height,
                  static_cast<int>(bank.Field(kLumaWeight, 0, 10))};
  MergePlane chroma{true,
                    current->uv.data(),
                    previous->uv.data(),
                    merged->uv.data(),
                    width / 2,
                    height / 2,
                    static_cast<int>(bank.Field(kChromaWeight, 16, 10))};
  constexpr int kFullWeight = 1024;
  if (bank.Field(kBypass, 4, 1) != 0) luma.weight = kFullWeight;
  if (bank.Field(kBypass, 8, 1) != 0) chroma.weight = kFullWeight;
  ForEachRowBand(width, height, [&](int first_row, int end_row) {
    MergeRows(luma, maps, first_row, end_row);
    MergeRows(chroma, maps, first_row / 2, end_row / 2);
  });
  return merged;
}

}  // namespace imaging_driver
