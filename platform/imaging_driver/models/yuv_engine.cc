#include "platform/imaging_driver/models/yuv_engine.h"

#include <thread>

namespace imaging_driver {
namespace {

constexpr uint32_t kFrameStart = 0;
constexpr uint32_t kFrameEnd = 1;

}  // namespace

YuvEngineModel::YuvEngineModel(DeviceHost& host, const Traits& traits)
    : DeviceModel(host),
      shortest_batch_(traits.shortest_batch),
      queue_(host, kEngineBlock, traits.bus_address, [this](Frame frame) { Run(frame); }) {}

uint32_t YuvEngineModel::ReadRegister(int block, uint32_t offset) {
  uint32_t value = 0;
  return block == kEngineBlock && queue_.Read(offset, &value) ? value : DeviceModel::ReadRegister(block, offset);
}

void YuvEngineModel::WriteRegister(int block, uint32_t offset, uint32_t value) {
  if (block != kEngineBlock || !queue_.Write(offset, value)) DeviceModel::WriteRegister(block, offset, value);
}

YuvFramePtr YuvEngineModel::ReadImage(const Frame& frame, const YuvSurface& surface) {
  const platform::MutexLock lock(mutex_);
  return queue_.WasReset(frame) ? nullptr : ReadYuv(host(), surface);
}

void YuvEngineModel::Run(const Frame& frame) {
  const Machine& machine = host().machine();
  if (frame.first) {
    batch_registers_ = host().bank(kEngineBlock);
    batch_is_whole_ = queue_.RaiseEvent(frame, kFrameStart);
    earliest_end_ = machine.Now() + shortest_batch_;
  }
  batch_is_whole_ = batch_is_whole_ && RunFrame(frame, batch_registers_);
  if (!frame.last || !batch_is_whole_) return;
  while (machine.Now() < earliest_end_) std::this_thread::yield();  // asleep it would seem idle to the sensors
  queue_.RaiseEvent(frame, kFrameEnd);
}

}  // namespace imaging_driver
