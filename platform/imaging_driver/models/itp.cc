#include "platform/imaging_driver/models/itp.h"

#include <algorithm>
#include <utility>

#include "platform/imaging_driver/models/scaler_chain.h"
#include "platform/imaging_driver/models/votf.h"
#include "platform/imaging_driver/row_bands.h"

namespace imaging_driver {
namespace {

constexpr uint32_t kShadowBank = 0x8000;
constexpr uint32_t kCorexCopyFromIp = 0x624;  // of both blocks with a shadow bank

enum ItpRegister : uint32_t {
  kPixelOrder = 0x207C,
  kToneGridUseSetB = 0x2444,
  kToneGridStart = 0x2448,
  kToneGridPortA = 0x244C,
  kToneGridPortB = 0x2450,
};

enum DnsRegister : uint32_t {
  kInputCompression = 0x1804,
  kInputFormat = 0x1810,
  kInputWidth = 0x1820,
  kInputHeight = 0x1824,
  kInputStride = 0x1828,
  kInputAddress = 0x1850,
};

constexpr uint32_t kWriteToLink = 0x203C;  // of the scaler
constexpr int kLinkIp = 7;
constexpr size_t kToneGridWords = 1920;

enum Event : uint32_t {
  kFrameStart = 0x00,
  kFrameEnd = 0x01,
  kItpCorexEnd = 0x05,
  kDnsCorexEnd = 0x45,
  kScalerFrameEnd = 0xA1,
};

struct InputFormat {
  uint32_t code;
  Mosaic::Packing packing;
  int bits;
};
constexpr InputFormat kInputFormats[] = {
    {0x1E, Mosaic::Packing::k16Bit, 16}, {0x07, Mosaic::Packing::kRaw10, 10}, {0x0B, Mosaic::Packing::kRaw12, 12}};

// GRBG, RGGB, BGGR, GBRG.
constexpr std::pair<int, int> kRedPositionByOrder[] = {{1, 0}, {0, 0}, {1, 1}, {0, 1}};

}  // namespace

ItpModel::ItpModel(DeviceHost& host) : DeviceModel(host), queues_{MakeQueue(kItp), MakeQueue(kDns), MakeQueue(kItsc)} {}

CommandQueue ItpModel::MakeQueue(Block block) {
  return CommandQueue(host(), block, /*bus_address=*/0, [this, block](Frame frame) {
    if (const std::optional<Frame> common = TakeFrameStartedByAll(block, frame)) Run(*common);
  });
}

void ItpModel::PowerOff() {
  Reset();
  tone_grids_ = {};
}

void ItpModel::Reset() {
  for (CommandQueue& queue : queues_) queue.Reset();
  started_ = {};
}

uint32_t ItpModel::ReadRegister(int block, uint32_t offset) {
  uint32_t value = 0;
  return block < kQueuedBlocks && queues_[block].Read(offset, &value) ? value
                                                                      : DeviceModel::ReadRegister(block, offset);
}

void ItpModel::WriteRegister(int block, uint32_t offset, uint32_t value) {
  if (block < kQueuedBlocks && queues_[block].Write(offset, value)) return;
  if (block == kItp && WriteToneGrid(offset, value)) return;
  DeviceModel::WriteRegister(block, offset, value);
  if (block <= kDns && offset == kCorexCopyFromIp && (value & 1) != 0) {
    host().Run([this, block] { host().RaiseEvent(block == kItp ? kItpCorexEnd : kDnsCorexEnd); });
  }
}

bool ItpModel::WriteToneGrid(uint32_t offset, uint32_t value) {
  if (offset == kToneGridStart) next_tone_word_ = value;
  if (offset != kToneGridPortA && offset != kToneGridPortB) return false;
  std::vector<uint32_t>& words = tone_grids_[offset == kToneGridPortB];
  words.resize(kToneGridWords);
  if (next_tone_word_ < kToneGridWords) words[next_tone_word_++] = value;
  return true;
}

std::optional<CommandQueue::Frame> ItpModel::TakeFrameStartedByAll(Block block, const Frame& frame) {
  const platform::MutexLock lock(mutex_);
  if (queues_[block].WasReset(frame)) return std::nullopt;
  started_[block].push_back(frame);
  if (std::ranges::any_of(started_, [](const auto& frames) { return frames.empty(); })) return std::nullopt;
  const Frame common = started_[kDns].front();
  for (std::deque<Frame>& frames : started_) frames.pop_front();
  if (common.first) TakeRegisters();
  return common;
}

// The shadow banks keep their values, as the driver does not write again what has not changed.
void ItpModel::TakeRegisters() {
  for (const Block block : {kItp, kDns}) host().bank(block).CopyWritten(kShadowBank, 0, kShadowBank);
  for (const Block block : {kItp, kDns, kItsc}) registers_[block] = host().bank(block);
  tone_grid_ = tone_grids_[registers_[kItp].Field(kToneGridUseSetB, 0, 1)];
}

void ItpModel::Run(const Frame& frame) {
  const CommandQueue& queue = queues_[kDns];
  if (frame.first) {
    batch_is_whole_ = queue.RaiseEvent(frame, kFrameStart);
    colors_.Read(registers_[kItp], registers_[kDns], tone_grid_);
  }
  batch_is_whole_ = batch_is_whole_ && Develop(frame);
  if (frame.last && batch_is_whole_ && queue.RaiseEvent(frame, kFrameEnd)) queue.RaiseEvent(frame, kScalerFrameEnd);
}

// Only the scaler's crop is developed, and at half its size where the scaler leaves less than that. An exact half must
// not be noisier than its neighbours.
bool ItpModel::Develop(const Frame& frame) {
  RawFramePtr holder;
  const std::optional<Mosaic> mosaic = ReachInput(frame.index, holder);
  std::optional<ScalerChain> chain = ScalerChain::Read(registers_[kItsc], 0);
  if (!mosaic || !chain) return false;

  ScalerStage& stage = chain->crop_and_scale;
  const PixelArea crop = stage.crop;
  const DevelopWindow window{crop.x & ~1, crop.y & ~1, 2 * stage.width < crop.width && 2 * stage.height < crop.height};
  const int step = window.one_pixel_per_tile ? 2 : 1;
  stage.crop = {.width = std::min(crop.width, mosaic->width - window.x) / step & ~1,
                .height = std::min(crop.height, mosaic->height - window.y) / step & ~1};
  if (stage.crop.width <= 0 || stage.crop.height <= 0) return false;

  const std::shared_ptr<YuvFrame> developed = MakeYuvFrame(stage.crop.width, stage.crop.height);
  ForEachRowBand(developed->width, developed->height, [&](int first_row, int end_row) {
    DevelopRows(*mosaic, window, colors_.steps(), first_row, end_row,
                {developed->y.data(), developed->uv.data(), developed->width});
  });
  YuvFramePtr output = chain->Run(developed);

  const platform::MutexLock lock(mutex_);
  if (queues_[kDns].WasReset(frame) || output == nullptr) return false;
  // What goes over a link also reaches memory.
  if (!WriteYuv(host(), ReadSurface(registers_[kItsc], ScalerChain::DmaBase(0), frame.index), output)) return false;
  if (registers_[kItsc].Get(kWriteToLink) != 0) {
    host().machine().model<VotfModel>("votf").Send(kLinkIp, std::move(output));
  }
  return true;
}

// A compressed image is kept by the machine, with 14 bits like a plain one; `holder` keeps it alive.
std::optional<Mosaic> ItpModel::ReachInput(int index, RawFramePtr& holder) {
  const RegisterBank& dns = registers_[kDns];
  const auto [red_x, red_y] = kRedPositionByOrder[registers_[kItp].Field(kPixelOrder, 0, 2)];
  Mosaic mosaic{.stride = dns.Field(kInputStride, 0, 17),
                .width = static_cast<int>(dns.Field(kInputWidth, 0, 14)),
                .height = static_cast<int>(dns.Field(kInputHeight, 0, 14)),
                .red_x = red_x,
                .red_y = red_y};
  if (mosaic.width == 0 || mosaic.width % 4 != 0 || mosaic.height < 2) return std::nullopt;
  const uint64_t address = dns.Get(kInputAddress + 4 * index);

  if (dns.Field(kInputCompression, 0, 2) != 0) {
    const StoredFrame stored = host().machine().Compressed(host().Key(address));
    if (const auto* raw = std::get_if<RawFramePtr>(&stored)) holder = *raw;
    if (holder == nullptr || holder->width != mosaic.width || holder->height != mosaic.height) return std::nullopt;
    mosaic.data = reinterpret_cast<const std::byte*>(holder->pixels.data());
    mosaic.stride = mosaic.width * sizeof(uint16_t);
    return mosaic;
  }

  const auto format = std::ranges::find(kInputFormats, dns.Field(kInputFormat, 0, 5), &InputFormat::code);
  if (format == std::end(kInputFormats)) return std::nullopt;
  const auto bytes = host().Dma(address, (mosaic.height - 1) * mosaic.stride + mosaic.width * format->bits / 8);
  if (bytes.empty()) return std::nullopt;
  mosaic.data = bytes.data();
  mosaic.packing = format->packing;
  return mosaic;
}

}  // namespace imaging_driver
