/*
 * Corrects raw frames and stores a pyramid of them, batch by batch. Register writes through the
 * shadow range are staged and reach the registers when StartFrame opens a batch, which then works
 * from its own copy of the registers and shading tables. StartFrame returns the corrected frame
 * lazily and adds the storing and the end event to the passage; both compare the core's stop count
 * with the one they were started under, and neither stores nor raises anything after a reset or
 * disable.
 */
#include "platform/imaging_driver/models/ipp.h"

namespace imaging_driver {
namespace {

constexpr uint32_t kGlobalEnable = 0x0;
constexpr uint32_t kSwReset = 0xC;
constexpr uint32_t kShadingSetSelect = 0xC58;  // 1: set A
constexpr uint32_t kShadingPortStarts = 0xC5C;
constexpr uint32_t kShadingPorts = 0xC64;  // two of set A, then two of set B
constexpr uint32_t kBatchMode = 0x3D00;
constexpr uint32_t kFramesPerBatch = 0x3D14;  // less one
constexpr uint32_t kCopyToShadow = 0x3F24;
constexpr uint32_t kShadow = 0x8000;

constexpr uint32_t kBypassedAfterReset[] = {0xB00, 0xC00, 0x1900};  // black level, shading, white balance

constexpr std::pair<uint32_t, uint32_t> kReadOnly[] = {
    {0x24, 0x11},        // idle
    {0xF0, 0x01020000},  // version
    {0x246C, 0},         // global motion
    {0x3F2C, 0},         // no copy to the shadow registers runs
};

constexpr uint32_t FrameStartCode(int core) { return 0x20 * core; }
constexpr uint32_t FrameEndCode(int core) { return 0x20 * core + 1; }
constexpr uint32_t kBatchEvents = 0xC0;  // added to those

}  // namespace

bool IppModel::IsEnabled(int core) const { return host().bank(core).Get(kGlobalEnable) == 1; }

void IppModel::StartBatch(int core) {
  Core& state = cores_[core];
  RegisterBank& registers = host().bank(core);
  for (const auto& [offset, value] : state.staged) registers.Set(offset, value);
  state.staged.clear();
  state.batch = std::make_shared<Batch>(registers, state.shading_sets[registers.Get(kShadingSetSelect) == 1 ? 0 : 1]);
  state.frames_left = registers.Get(kBatchMode) != 0 ? registers.Field(kFramesPerBatch, 0, 4) + 1 : 1;
}

LazyFrame IppModel::StartFrame(int core, const LazyFrame& input, FramePassage& passage) {
  platform::MutexLock lock(mutex_);
  Core& state = cores_[core];
  const bool is_first = state.frames_left == 0;
  if (is_first) StartBatch(core);
  const uint32_t frames_left = --state.frames_left;
  // The steps below run later, when a new batch may have begun, so they hold this batch by shared
  // pointer and the stop count by value.
  const std::shared_ptr<const Batch> batch = state.batch;
  const uint64_t stops = state.stops;
  lock.unlock();

  const bool in_batches = batch->registers.Get(kBatchMode) != 0;
  // With 3 in the field a batch has four frames: the counts left of 3, 2, 1 and 0 give the indices
  // 0, 1, 2 and 3.
  const int frame_in_batch = in_batches ? batch->registers.Field(kFramesPerBatch, 0, 4) - frames_left : 0;
  if (is_first) host().RaiseEvent(FrameStartCode(core));
  if (is_first && in_batches) host().RaiseEvent(kBatchEvents + FrameStartCode(core));

  const LazyFrame corrected([=] { return CorrectRawFrame(*input.Get(), batch->registers, batch->shading); });
  std::function<void()> store_pyramid;
  if (WritesPyramid(batch->registers)) {
    store_pyramid = [=, this] {
      const RawFrame& frame = *corrected.Get();
      if (!WasStopped(core, stops)) StorePyramid(host(), frame, batch->registers, frame_in_batch);
    };
  }
  // In batch mode the last frame raises just the batch end, for core 1 0xC0 + 0x21 = 0xE1, while
  // the first raised both start codes.
  passage.Add(host(), std::move(store_pyramid), [=, this] {
    if (frames_left == 0 && !WasStopped(core, stops))
      host().RaiseEvent((in_batches ? kBatchEvents : 0) + FrameEndCode(core));
  });
  return corrected;
}

// Takes the mutex itself, so the caller must not hold it. A count shows a stop even if the core
// was enabled again since.
bool IppModel::WasStopped(int core, uint64_t stops) {
  const platform::MutexLock lock(mutex_);
  return cores_[core].stops != stops;
}

void IppModel::Reset() {
  for (int core = 0; core < kNumCores; ++core) {
    // The stop count must go on growing: were it cleared too, steps of earlier frames could match
    // it again.
    cores_[core] = {.stops = cores_[core].stops + 1};
    host().bank(core).Clear();
    for (const uint32_t bypass : kBypassedAfterReset) host().bank(core).Set(bypass, 1);
  }
}

uint32_t IppModel::ReadRegister(int block, uint32_t offset) {
  for (const auto& [address, value] : kReadOnly) {
    if (offset == address) return value;
  }
  const auto& staged = cores_[block].staged;
  const auto found = offset >= kShadow ? staged.find(offset - kShadow) : staged.end();
  return found != staged.end() ? found->second : DeviceModel::ReadRegister(block, offset % kShadow);
}

// The tables have no shadow: a batch takes the set that the one before it did not.
bool IppModel::WriteShadingPort(Core& core, uint32_t offset, uint32_t value) {
  if (offset < kShadingPortStarts || offset >= kShadingPorts + 16) return false;
  if (offset < kShadingPorts) {
    core.port_positions[(offset - kShadingPortStarts) / 4] = value;
    return true;
  }
  // Offset 0xC70 is port 3, the second table of set B. Both sets share the two positions, which
  // advance with each write and wrap at the table's end.
  const uint32_t port = (offset - kShadingPorts) / 4;
  auto& table = core.shading_sets[port / 2][port % 2];
  table[core.port_positions[port % 2]++ % table.size()] = value;
  return true;
}

void IppModel::WriteRegister(int block, uint32_t offset, uint32_t value) {
  Core& core = cores_[block];
  if (offset == kSwReset) return value != 0 ? Reset() : void();  // over at once
  if (WriteShadingPort(core, offset % kShadow, value)) return;
  if (offset >= kShadow) {
    core.staged[offset - kShadow] = value;
    return;
  }
  // Dropping what is staged makes the shadow range read as the live registers again.
  if (offset == kCopyToShadow && value != 0) core.staged.clear();
  if (offset == kGlobalEnable && value == 0) {
    core.frames_left = 0;
    ++core.stops;
  }
  DeviceModel::WriteRegister(block, offset, value);
}

}  // namespace imaging_driver
