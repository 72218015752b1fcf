#include "platform/imaging_driver/models/ztnr_merge.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <utility>
#include <vector>

#include "platform/imaging_driver/row_bands.h"
#include "platform/imaging_driver/row_loops/merge_rows.h"

namespace imaging_driver {
namespace {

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

// The driver takes a sooner end for a leftover of what it has flushed.
constexpr std::chrono::microseconds kShortestBatch(1500);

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

// How far the picture has another brightness, from 0 to 1, as the coarsest level of the hardware's pyramid notices.
// Single pixels would decide by their noise whether they take over the old one, and leave blotches.
float BrightnessChange(const YuvFrame& current, const YuvFrame& previous, const MergeMaps& maps) {
  constexpr int kBlock = MergeMaps::kNoiseBlock;
  constexpr int kStep = 4;     // looks at every fourth block in both directions
  std::vector<float> changes;  // of the blocks, as parts of what passes for noise
  for (int row = 0; (row + 1) * kBlock <= current.height; row += kStep) {
    for (int column = 0; (column + 1) * kBlock <= current.width; column += kStep) {
      int difference = 0;
      for (int y = row * kBlock; y < (row + 1) * kBlock; ++y) {
        const size_t begin = size_t{1} * y * current.width + column * kBlock;
        for (size_t i = begin; i < begin + kBlock; ++i) difference += current.y[i] - previous.y[i];
      }
      const int noise = maps.noise[row * maps.noise_stride + column] * maps.noise_factor >> 7;
      changes.push_back(static_cast<float>(difference) / static_cast<float>(kBlock * kBlock * std::max(noise, 1)));
    }
  }
  if (changes.empty()) return 0;
  std::ranges::sort(changes);
  const size_t third = changes.size() / 3;  // what moves changes less than that, or both ways
  const float change = changes[third] + changes[changes.size() - 1 - third];
  return std::min(change * change, 1.F);  // next to nothing for noise
}

}  // namespace

ZtnrMergeModel::ZtnrMergeModel(DeviceHost& host) : YuvEngineModel(host, {.shortest_batch = kShortestBatch}) {}

void ZtnrMergeModel::WriteRegister(int block, uint32_t offset, uint32_t value) {
  YuvEngineModel::WriteRegister(block, offset, value);
  // The producer begins only after this, so what waits on the link belongs to a frame that is gone.
  if (block == kEngineBlock && offset == kReadFromLink && (value & 1) != 0)
    host().machine().FlushLink(kLinkIp, kLinkDma);
}

bool ZtnrMergeModel::RunFrame(const Frame& frame, const RegisterBank& bank) {
  YuvFramePtr output = bank.Field(kReadFromLink, 0, 1) != 0
                           ? queue().TakeLink(frame, kLinkIp)
                           : ReadImage(frame, ReadSurface(bank, kCurrentImage, frame.index));
  if (output == nullptr) return false;
  if (bank.Field(kMergeOff, 0, 1) == 0) output = Merge(frame, bank, output);

  const platform::MutexLock lock(mutex_);
  if (queue().WasReset(frame) || output == nullptr) return false;
  for (const uint32_t dma : {kDenoisedImage, kSharpenedImage}) {
    if (IsDmaEnabled(bank, dma) && !WriteYuv(host(), ReadSurface(bank, dma, frame.index), output)) return false;
  }
  return true;
}

// Null when an input is missing.
YuvFramePtr ZtnrMergeModel::Merge(const Frame& frame, const RegisterBank& bank, const YuvFramePtr& current) {
  const int width = current->width, height = current->height;
  const int motion_columns = Blocks(width, MergeMaps::kMotionBlock),
            noise_columns = Blocks(width, MergeMaps::kNoiseBlock);
  YuvFramePtr previous;
  std::vector<uint32_t> motion;
  std::vector<uint16_t> noise;
  {
    const platform::MutexLock lock(mutex_);
    if (queue().WasReset(frame)) return nullptr;
    previous = ReadYuv(host(), ReadSurface(bank, kPreviousImage, frame.index));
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

  const std::shared_ptr<YuvFrame> merged = MakeYuvFrame(current->width, current->height);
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
  // Gradually, or the brightness of a fade would come in steps.
  const float change = BrightnessChange(*current, *previous, maps);
  for (int* weight : {&luma.weight, &chroma.weight}) *weight += std::lround(change * (kFullWeight - *weight));
  ForEachRowBand(width, height, [&](int first_row, int end_row) {
    MergeRows(luma, maps, first_row, end_row);
    MergeRows(chroma, maps, first_row / 2, end_row / 2);
  });
  return merged;
}

}  // namespace imaging_driver
