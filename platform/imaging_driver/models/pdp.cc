#include "platform/imaging_driver/models/pdp.h"

#include <algorithm>

#include "platform/imaging_driver/models/csi.h"
#include "platform/imaging_driver/models/ipp.h"
#include "platform/imaging_driver/models/statistics_input.h"
#include "platform/imaging_driver/row_loops/raw_rows.h"

namespace imaging_driver {
namespace {

constexpr uint32_t kGlobalEnable = 0x0;
constexpr uint32_t kOneShotEnable = 0x4;
constexpr uint32_t kSwReset = 0xC;
constexpr uint32_t kSwCoreReset = 0x10;
constexpr uint32_t kInputSelect = 0x68;
constexpr uint32_t kScalerSelect = 0xE8;
constexpr uint32_t kGeneratorWidth = 0x414;
constexpr uint32_t kGeneratorHeight = 0x418;
constexpr uint32_t kGeneratorValue = 0x41C;
constexpr uint32_t kFrameCounterReset = 0x604;
constexpr uint32_t kPreprocessorOutput = 0x900;
constexpr uint32_t kStatsDmaEnable = 0x2000;
constexpr uint32_t kStatsDmaAddress = 0x2050;
constexpr uint32_t kReadFormat = 0x2210;
constexpr uint32_t kReadWidth = 0x2220;
constexpr uint32_t kReadHeight = 0x2224;
constexpr uint32_t kReadStride = 0x2228;
constexpr uint32_t kReadAddress = 0x2250;
constexpr uint32_t kCropPosition = 0x260C;  // these two have x in the high half
constexpr uint32_t kCropSize = 0x2610;
constexpr uint32_t kStatisticsBayerOutput = 0x2800;
constexpr uint32_t kStatisticsPdOutput = 0x2900;

constexpr std::pair<uint32_t, uint32_t> kReadOnly[] = {
    {0x24, 0x11},        // idle
    {0xD0, 0},           // not stalled
    {0xF0, 0x04010000},  // version
};

enum Input : uint32_t { kCamera, kGenerator, kMemory };
enum Scaler : uint32_t { kNoScaler, kCrop, kHalve };

constexpr uint32_t FrameStartCode(int core) { return 0x20 * core; }
constexpr uint32_t FrameEndCode(int core) { return 0x20 * core + 1; }

struct Unpacking {
  uint32_t format;
  int group_bytes;  // of four pixels
  void (*unpack_row)(const uint8_t* packed, std::span<uint16_t> pixels);
};
constexpr Unpacking kUnpackings[] = {{4, 5, UnpackRaw10Row}, {8, 6, UnpackRaw12Row}, {6, 8, UnpackRaw16Row}};

IppModel* FindIpp(Machine& machine) { return dynamic_cast<IppModel*>(&machine.node("ipp").model()); }

// Every `step`-th tile of 2 x 2 pixels from (left, top) on.
RawFramePtr Sample(const RawFrame& in, int left, int top, int width, int height, int step) {
  auto out = std::make_shared<RawFrame>(RawFrame{.width = width,
                                                 .height = height,
                                                 .order = in.order ^ (left & 1) ^ (top & 1) << 1,
                                                 .number = in.number,
                                                 .start = in.start,
                                                 .end = in.end,
                                                 .pixels = Pixels(static_cast<size_t>(width) * height),
                                                 .pd_disparity = in.pd_disparity});
  uint16_t* pixel = out->pixels.data();
  const auto source = [&](int first, int i, int size) { return std::min(first + (i & ~1) * step + (i & 1), size - 1); };
  for (int y = 0; y < height; ++y) {
    const uint16_t* row = &in.pixels[static_cast<size_t>(source(top, y, in.height)) * in.width];
    for (int x = 0; x < width; ++x) *pixel++ = row[source(left, x, in.width)];
  }
  return out;
}

LazyFrame Scale(const RegisterBank& registers, const LazyFrame& input) {
  const auto high = [&](uint32_t offset) -> int { return registers.Field(offset, 16, 14); };
  const auto low = [&](uint32_t offset) -> int { return registers.Field(offset, 0, 14); };
  switch (registers.Get(kScalerSelect)) {
    case kCrop:
      return LazyFrame([input, x = high(kCropPosition), y = low(kCropPosition), width = high(kCropSize),
                        height = low(kCropSize)] { return Sample(*input.Get(), x, y, width, height, 1); });
    case kHalve:
      return LazyFrame(
          [input] { return Sample(*input.Get(), 0, 0, input.Get()->width / 2, input.Get()->height / 2, 2); });
    default: return input;
  }
}

}  // namespace

bool PdpModel::TakesCameraFrames(int core) const {
  const RegisterBank& registers = host().bank(core);
  return registers.Get(kGlobalEnable) == 1 && registers.Get(kInputSelect) != kGenerator;
}

bool PdpModel::FeedsPreprocessor(int core) const {
  const IppModel* ipp = FindIpp(host().machine());
  return host().bank(core).Field(kPreprocessorOutput, 0, 1) != 0 && ipp != nullptr && ipp->IsEnabled(core);
}

PdpModel::Outputs PdpModel::StartFrame(int core, const LazyFrame& frame, FramePassage& passage) {
  platform::MutexLock lock(mutex_);
  const RegisterBank registers = host().bank(core);
  const uint64_t resets = resets_;
  lock.unlock();

  const bool is_replaced = registers.Get(kGlobalEnable) == 1 && registers.Get(kInputSelect) == kMemory;
  const LazyFrame input = is_replaced ? ReadInPlaceOf(frame, registers, passage) : frame;
  Outputs outputs{.bayer = Scale(registers, input)};
  std::function<void()> write_statistics;
  if (registers.Get(kStatsDmaEnable) != 0) {
    write_statistics = [=, this, address = registers.Get(kStatsDmaAddress)] {
      const auto number = static_cast<std::byte>(input.Get()->number);
      if (!WasReset(resets))
        std::ranges::fill(host().Dma(address, std::max<size_t>(host().DmaSizeFrom(address), 1)), number);
    };
  }
  host().RaiseEvent(FrameStartCode(core));
  passage.Add(host(), std::move(write_statistics), [=, this] {
    if (!WasReset(resets)) host().RaiseEvent(FrameEndCode(core));
  });
  if (FeedsPreprocessor(core)) outputs.processed = FindIpp(host().machine())->StartFrame(core, outputs.bayer, passage);
  FeedStatistics(core, registers, outputs.bayer, passage);
  return outputs;
}

void PdpModel::FeedStatistics(int core, const RegisterBank& registers, const LazyFrame& frame, FramePassage& passage) {
  DeviceNode& engine = host().machine().node("z3aa");
  auto* const input = dynamic_cast<StatisticsInput*>(&engine.model());
  if (input == nullptr || !engine.IsPowered()) return;
  const auto add = [&](FrameWork work) {
    std::function<void()> process;
    if (work.process) process = [frame, look = std::move(work.process)] { look(frame.Get()); };
    passage.Add(engine, std::move(process), std::move(work.finish));
  };
  if (registers.Field(kStatisticsBayerOutput, 0, 1) != 0) add(input->StartBayerFrame(core));
  if (registers.Field(kStatisticsPdOutput, 0, 1) != 0) add(input->StartPdFrame(core));
}

bool PdpModel::WasReset(uint64_t resets) {
  const platform::MutexLock lock(mutex_);
  return resets != resets_;
}

void PdpModel::StartNextOneShot(int core) {
  Core& state = cores_[core];
  if (state.busy || state.one_shots.empty()) return;
  state.busy = true;
  host().Run([this, core] { RunOneShot(core); });
}

void PdpModel::RunOneShot(int core) {
  platform::MutexLock lock(mutex_);
  Core& state = cores_[core];
  state.busy = !state.one_shots.empty();
  if (!state.busy) return;
  const RegisterBank registers = state.one_shots.front();
  state.one_shots.pop_front();
  const uint32_t number = ++state.frames;
  lock.unlock();

  const auto passage = std::make_shared<FramePassage>([this, core] {
    const platform::MutexLock relock(mutex_);
    cores_[core].busy = false;
    StartNextOneShot(core);
  });
  if (const RawFramePtr frame = MakeInput(registers, number)) {
    const LazyFrame input([frame] { return frame; });
    if (auto* csi = dynamic_cast<CsiModel*>(&host().machine().node("csi").model())) {
      csi->StartPdpFrame(core, number, input, *passage);
    } else {
      StartFrame(core, input, *passage);
    }
  }
  passage->Begin();
  passage->EndReadout();
}

// Null when there is nothing to read: no frame starts then.
RawFramePtr PdpModel::MakeInput(const RegisterBank& registers, uint32_t number) {
  const Nanoseconds now = host().machine().Now();
  RawFrame frame{.number = number, .start = now, .end = now};
  if (registers.Get(kInputSelect) == kMemory) return ReadMemory(registers, std::move(frame));
  frame.width = registers.Field(kGeneratorWidth, 0, 14);
  frame.height = registers.Field(kGeneratorHeight, 0, 14);
  if (frame.width == 0 || frame.height == 0) return nullptr;
  frame.pixels = Pixels(static_cast<size_t>(frame.width) * frame.height, registers.Field(kGeneratorValue, 0, 10));
  return std::make_shared<RawFrame>(std::move(frame));
}

// Gives `frame` the picture that the read DMA finds. Null when it finds none.
RawFramePtr PdpModel::ReadMemory(const RegisterBank& registers, RawFrame frame) {
  const auto unpacking = std::ranges::find(kUnpackings, registers.Get(kReadFormat), &Unpacking::format);
  const int width = registers.Field(kReadWidth, 0, 14);
  const int height = registers.Field(kReadHeight, 0, 14);
  if (unpacking == std::end(kUnpackings) || width == 0 || height == 0) return nullptr;
  const size_t stride = registers.Get(kReadStride);
  const std::span<const std::byte> memory =
      host().Dma(registers.Get(kReadAddress), stride * (height - 1) + (width + 3) / 4 * unpacking->group_bytes);
  if (memory.empty()) return nullptr;
  frame.width = width;
  frame.height = height;
  frame.pixels = Pixels(static_cast<size_t>(width) * height);
  for (int y = 0; y < height; ++y) {
    unpacking->unpack_row(reinterpret_cast<const uint8_t*>(&memory[y * stride]),
                          {&frame.pixels[static_cast<size_t>(y) * width], static_cast<size_t>(width)});
  }
  return std::make_shared<RawFrame>(std::move(frame));
}

// The camera still says when the frame was, how its colours lie and what phase detection sees.
LazyFrame PdpModel::ReadInPlaceOf(const LazyFrame& camera_frame, const RegisterBank& registers, FramePassage& passage) {
  const auto found = std::make_shared<RawFramePtr>();
  const auto read = [=, this] {
    const RawFrame& camera = *camera_frame.Get();
    *found = ReadMemory(registers, {.order = camera.order,
                                    .number = camera.number,
                                    .start = camera.start,
                                    .end = camera.end,
                                    .pd_disparity = camera.pd_disparity,
                                    .has_pd_records = camera.has_pd_records});
  };
  passage.Add(host(), read, nullptr);
  return LazyFrame([=] { return *found != nullptr ? *found : camera_frame.Get(); });
}

void PdpModel::Reset() {
  ++resets_;
  for (int core = 0; core < kNumCores; ++core) {
    host().bank(core).Clear();
    cores_[core].one_shots.clear();
    cores_[core].frames = 0;
  }
}

uint32_t PdpModel::ReadRegister(int block, uint32_t offset) {
  for (const auto& [address, value] : kReadOnly) {
    if (block < kNumCores && offset == address) return value;
  }
  return DeviceModel::ReadRegister(block, offset);
}

void PdpModel::WriteRegister(int block, uint32_t offset, uint32_t value) {
  if (block >= kNumCores) return DeviceModel::WriteRegister(block, offset, value);
  if (offset == kSwReset || offset == kSwCoreReset) return value != 0 ? Reset() : void();  // over at once

  RegisterBank& registers = host().bank(block);
  const bool is_one_shot = offset == kOneShotEnable && value == 1 && registers.Get(kOneShotEnable) == 0;
  registers.Set(offset, value);
  if (offset == kFrameCounterReset && value != 0) cores_[block].frames = 0;
  if (!is_one_shot || registers.Get(kInputSelect) == kCamera) return;
  cores_[block].one_shots.push_back(registers);
  StartNextOneShot(block);
}

}  // namespace imaging_driver
