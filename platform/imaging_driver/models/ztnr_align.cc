#include "platform/imaging_driver/models/ztnr_align.h"

#include <cstring>

#include "platform/algorithms/pixels/find_shift.h"
#include "platform/imaging_driver/row_bands.h"
#include "platform/thread/mutex.h"

namespace imaging_driver {
namespace {

constexpr int kBlock = 0;
constexpr uint32_t kBatchDone = 2;

enum Register : uint32_t {
  kSwReset = 0x4,
  kBusy = 0x8,
  kStart = 0x30,
  kFramesInBatch = 0x34,  // less one
  kAlignmentBypass = 0x100,
  kImageSize = 0x104,
  kNoiseMapBypass = 0x154,
  // By frame of the batch.
  kCurrentLevel2 = 0x600,
  kPreviousLevel2 = 0x700,
  kNoiseMap = 0x840,
  kAlignmentMap = 0x880,
};

constexpr int kLevel = 2;            // at which the images are compared
constexpr int kAlignmentBlock = 64;  // pixels
constexpr int kNoiseBlock = 16;
constexpr uint16_t kNoise = 64;

constexpr int DivideUp(int value, int by) { return (value + by - 1) / by; }
constexpr int RowStride(int bytes) { return DivideUp(bytes, 32) * 32; }

struct ImageSize {
  explicit ImageSize(const RegisterBank& batch)
      : width(static_cast<int>(batch.Field(kImageSize, 0, 13))),
        height(static_cast<int>(batch.Field(kImageSize, 16, 13))) {}

  int width;
  int height;
};

// An entry for each block of the image, rows padded to 32 bytes. False when the buffer does not hold them.
template <typename Entry>
bool FillMap(DeviceHost& host, uint64_t address, ImageSize size, int block, Entry entry) {
  const int columns = DivideUp(size.width, block);
  const int stride = RowStride(columns * static_cast<int>(sizeof(Entry)));
  const int rows = DivideUp(size.height, block);
  const std::span<std::byte> map = host.Dma(address, size_t{1} * stride * rows);
  if (map.empty()) return false;
  for (int y = 0; y < rows; ++y) {
    for (int x = 0; x < columns; ++x)
      std::memcpy(&map[size_t{1} * y * stride + x * sizeof(Entry)], &entry, sizeof(Entry));
  }
  return true;
}

// 12 bits each, above eight of the matching error.
uint32_t MotionEntry(platform::Shift pixels) {
  return static_cast<uint32_t>(pixels.x) << 20 | (static_cast<uint32_t>(pixels.y) & 0xFFF) << 8;
}

}  // namespace

void ZtnrAlignModel::Reset() {
  ++resets_;
  busy_ = false;
}

uint32_t ZtnrAlignModel::ReadRegister(int block, uint32_t offset) {
  return offset == kBusy ? busy_ : DeviceModel::ReadRegister(block, offset);
}

void ZtnrAlignModel::WriteRegister(int block, uint32_t offset, uint32_t value) {
  if (offset == kSwReset) return value != 0 ? Reset() : void();  // over at once
  DeviceModel::WriteRegister(block, offset, value);
  if (offset != kStart || value == 0) return;
  busy_ = true;
  host().Run([this, batch = host().bank(kBlock), resets = resets_] { Run(batch, resets); });
}

void ZtnrAlignModel::Run(const RegisterBank& batch, uint64_t resets_before) {
  for (uint32_t frame = 0; frame <= batch.Field(kFramesInBatch, 0, 4); ++frame) {
    if (batch.Field(kAlignmentBypass, 0, 1) == 0 && !AlignFrame(batch, frame, resets_before)) return;
    if (batch.Field(kNoiseMapBypass, 0, 1) == 0 && !WriteNoiseMap(batch, frame, resets_before)) return;
  }
  const auto end_unless_reset = [&] {
    mutex_.AssertHeld();
    if (resets_ != resets_before) return false;
    busy_ = false;
    return true;
  };
  host().RaiseEventIf(end_unless_reset, kBatchDone);
}

// The memory stays reachable after a reset, but may have a new user by then: what is found in it comes to nothing.
bool ZtnrAlignModel::AlignFrame(const RegisterBank& batch, uint32_t frame, uint64_t resets_before) {
  const ImageSize size(batch);
  const int width = DivideUp(size.width, 1 << kLevel);
  const int height = DivideUp(size.height, 1 << kLevel);
  const int stride = RowStride(width);
  std::span<const std::byte> current, previous;
  {
    const platform::MutexLock lock(mutex_);
    if (resets_ != resets_before) return false;
    current = host().Dma(batch.Get(kCurrentLevel2 + 4 * frame), size_t{1} * stride * height);
    previous = host().Dma(batch.Get(kPreviousLevel2 + 4 * frame), size_t{1} * stride * height);
    if (current.empty() || previous.empty()) return false;
    TouchEnds(current);
    TouchEnds(previous);
  }
  const auto plane = [stride](std::span<const std::byte> level) {
    return platform::GreyPlane{reinterpret_cast<const uint8_t*>(level.data()), stride};
  };
  platform::Shift shift = platform::FindShift(plane(current), plane(previous), width, height);
  shift = {shift.x << kLevel, shift.y << kLevel};

  const platform::MutexLock lock(mutex_);
  return resets_ == resets_before &&
         FillMap(host(), batch.Get(kAlignmentMap + 4 * frame), size, kAlignmentBlock, MotionEntry(shift));
}

bool ZtnrAlignModel::WriteNoiseMap(const RegisterBank& batch, uint32_t frame, uint64_t resets_before) {
  const platform::MutexLock lock(mutex_);
  return resets_ == resets_before &&
         FillMap(host(), batch.Get(kNoiseMap + 4 * frame), ImageSize(batch), kNoiseBlock, kNoise);
}

}  // namespace imaging_driver
