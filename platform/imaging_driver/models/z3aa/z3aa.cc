/*
 * Models the engine's registers and the course of its frames. Writes to the banks fill one of two
 * shadow sets of a context and arm it; a write to a sync block requests a set, which StartFrame
 * takes up at the next frame. StartFrame returns the measuring as `process` and the closing
 * interrupts as `finish`, to be run later, after its lock is released. The Bayer paths come first
 * in paths_ and the PDAF paths follow, both using the sets of their context. Work begun before a
 * Reset notices the changed generation and does nothing.
 */
#include "platform/imaging_driver/models/z3aa/z3aa.h"

#include <utility>

#include "platform/imaging_driver/models/z3aa/z3aa_fields.h"

namespace imaging_driver {
namespace {

using namespace z3aa;

constexpr uint32_t kProductWord = 0x00013AA0;
constexpr uint32_t kGlobalEnable = 0xC;
constexpr uint32_t kUserControl0 = 0x400;  // in the system block
constexpr int kFirstConnectionBit = 10;    // one for each path
constexpr int kInterruptsPerContext = 32;
constexpr int kPdafStartOfFrame = 13;

constexpr bool IsPdaf(int path) { return path >= Z3aaModel::kNumContexts; }
constexpr int ContextOf(int path) { return path % Z3aaModel::kNumContexts; }

bool ReadsFromMemory(int path, const ShadowSet& set) {
  return IsPdaf(path) ? !set[kPdafStatsConfig](pdaf_stats::kPdafOtfInputEn) : !set[kFrameConfig](frame::kPdpInputEn);
}

}  // namespace

FrameWork Z3aaModel::StartBayerFrame(int context) { return StartFrame(context, /*from_memory=*/false); }

// A context without a PDAF path gets empty work.
FrameWork Z3aaModel::StartPdFrame(int context) {
  return context < kNumPdafContexts ? StartFrame(kNumContexts + context, /*from_memory=*/false) : FrameWork();
}

FrameWork Z3aaModel::StartFrame(int index, bool from_memory) {
  FrameWork work;
  {
    const platform::MutexLock lock(mutex_);
    Path& path = paths_[index];
    const auto& sets = sets_[ContextOf(index)];
    if (!host().IsPowered() || (!from_memory && !IsConnected(index))) return {};
    // A set that reads from memory is started by its request, so sensor frames must neither use it
    // up nor count.
    if (!from_memory && path.armed[path.requested_set] && ReadsFromMemory(index, sets[path.requested_set])) return {};
    ++path.frame_counter;
    // Later frames of a batch just count down, without a start interrupt or a change of set.
    if (path.frames_left > 0 && !from_memory) return EndOfBatch(index);

    if (std::exchange(path.set_in_use, path.requested_set) != path.requested_set)
      path.counter_before_switch = path.frame_counter - 1;
    // Arming lasts for one start. If the set isn't armed, the frame still counts and raises its
    // start interrupt, but yields no work.
    path.valid = std::exchange(path.armed[path.set_in_use], false);
    if (path.valid) {
      // A copy, because the registers may be rewritten for the next frame before `process` runs.
      const auto set = std::make_shared<const ShadowSet>(sets[path.set_in_use]);
      const int batch_size = path.batch_size[path.set_in_use];
      // In a batch of 4 the first frame brings `process` and the fourth `finish`; from memory, one
      // run stands for the whole batch.
      path.frames_left = from_memory ? 1 : batch_size;
      path.interrupts = IsPdaf(index) ? ListPdafInterrupts(*set) : ListBayerInterrupts(*set);
      // Must come before `process` is set, since it replaces the whole work.
      work = EndOfBatch(index);
      work.process = [=, this, generation = generation_](const RawFramePtr& frame) {
        if (!IsCurrent(generation)) return;
        if (IsPdaf(index)) return MeasurePhase(host(), *set, batch_size, frame ? frame->pd_disparity.value_or(0) : 0);
        MeasureBayerFrame(host(), *set, batch_size, frame.get(), tile_memory_);
      };
    }
  }
  host().RaiseEvent(kInterruptsPerContext * ContextOf(index) + (IsPdaf(index) ? kPdafStartOfFrame : 0));
  return work;
}

// Counts a frame of the batch; only the last has anything to do.
FrameWork Z3aaModel::EndOfBatch(int index) {
  // Needs mutex_ held by the caller. The generation is checked before each interrupt, so a reset
  // halfway stops the rest.
  Path& path = paths_[index];
  if (--path.frames_left > 0) return {};
  return {nullptr, [=, this, interrupts = path.interrupts, generation = generation_] {
            for (const int interrupt : interrupts) {
              if (IsCurrent(generation)) host().RaiseEvent(kInterruptsPerContext * ContextOf(index) + interrupt);
            }
          }};
}

bool Z3aaModel::IsConnected(int path) {
  return host().bank(kEngineBlock).Field(kGlobalEnable, 0, 1) != 0 &&
         host().bank(kSystemBlock).Field(kUserControl0, kFirstConnectionBit + path, 1) != 0;
}

bool Z3aaModel::IsCurrent(uint64_t generation) {
  const platform::MutexLock lock(mutex_);
  return generation == generation_;
}

void Z3aaModel::Reset() {
  ++generation_;
  paths_ = {};
  for (auto& sets : sets_) sets = {};
}

uint32_t Z3aaModel::ReadRegister(int block, uint32_t offset) {
  if (block != kEngineBlock || offset > kFrameValid || (offset > 0 && offset < BayerSyncOffset(0)))
    return DeviceModel::ReadRegister(block, offset);
  if (offset == 0) return kProductWord;
  if (offset == kFrameValid) {
    uint32_t bits = 0;
    for (int i = 0; i < kNumPaths; ++i) bits |= paths_[i].valid << i;
    return bits;
  }
  const Path& path = paths_[(offset - BayerSyncOffset(0)) / kSyncBlockSize];
  const uint32_t words[] = {path.frame_counter, path.counter_before_switch,
                            path.set_in_use * kSetInUseBit | path.requested_set * kSetRequestBit};
  return words[(offset - BayerSyncOffset(0)) % kSyncBlockSize / sizeof(uint32_t)];
}

void Z3aaModel::WriteRegister(int block, uint32_t offset, uint32_t value) {
  // Stores the value first, for registers that ReadRegister doesn't compute.
  DeviceModel::WriteRegister(block, offset, value);
  if (block != kEngineBlock) return;
  if (offset >= BankOffset(0, 0)) return WriteBank(offset, value);
  for (int index = 0; index < kNumPaths; ++index) {
    if (offset != BayerSyncOffset(index) + 2 * sizeof(uint32_t)) continue;
    Path& path = paths_[index];
    path.requested_set = (value & kSetRequestBit) != 0;
    // No sensor frame will start such a set, so the request does. It must already be armed by
    // then, as arming alone starts nothing.
    if (path.armed[path.requested_set] && ReadsFromMemory(index, sets_[ContextOf(index)][path.requested_set]))
      host().Run([this, index] { RunFromMemory(index); });
  }
}

void Z3aaModel::WriteBank(uint32_t offset, uint32_t value) {
  const uint32_t set = (offset - BankOffset(0, 0)) / (BankOffset(1, 0) - BankOffset(0, 0));
  const uint32_t context = (offset - BankOffset(set, 0)) / (BankOffset(0, 1) - BankOffset(0, 0));
  const uint32_t group = offset - BankOffset(set, context);
  // Drops offsets in the gaps between banks and beyond the last.
  if (set > 1 || context >= kNumContexts || group >= kBankSize) return;
  // Stored before the batch fields are read, which thus see the new value. They hold the size less
  // one: 3 means 4 frames.
  sets_[context][set].words[group / sizeof(uint32_t)] = value;

  const GroupView batch = sets_[context][set][kBatchModeCommon];
  if (group == kHwEnable) paths_[context].armed[set] = value & 1;
  if (group == kBatchModeCommon && batch(batch_mode_common::kBatchModeBayerEnable))
    paths_[context].batch_size[set] = batch(batch_mode_common::kBatchModeBayer) + 1;
  if (context >= kNumPdafContexts) return;
  Path& pdaf = paths_[kNumContexts + context];
  if (group == kPdafHwEnable) pdaf.armed[set] = value & 1;
  if (group == kBatchModeCommon && batch(batch_mode_common::kBatchModePdafEnable))
    pdaf.batch_size[set] = batch(batch_mode_common::kBatchModePdaf) + 1;
}

void Z3aaModel::RunFromMemory(int path) {
  const FrameWork work = StartFrame(path, /*from_memory=*/true);
  // Without a frame, Bayer samples are read from memory and the disparity is 0.
  if (work.process) work.process(nullptr);
  if (work.finish) work.finish();
}

}  // namespace imaging_driver
