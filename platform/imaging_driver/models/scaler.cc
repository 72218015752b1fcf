#include "platform/imaging_driver/models/scaler.h"

#include <utility>

#include "platform/imaging_driver/models/scaler_chain.h"

namespace imaging_driver {
namespace {

constexpr int kScalerBlock = 0;
constexpr uint32_t kReadDma = 0x1800;
constexpr uint32_t kReadFromLink = 0x183C;
constexpr uint32_t kFrameStart = 0;
constexpr uint32_t kFrameEnd = 1;

struct Variant {
  int chains;
  int link_ip;
};
constexpr Variant kMultiChannel{5, 8};
constexpr Variant kSingleChannel{2, 13};

}  // namespace

ScalerModel::ScalerModel(DeviceHost& host)
    : DeviceModel(host),
      is_multi_channel_(host.description().name == "mcsc"),
      queue_(host, kScalerBlock, /*bus_address=*/0, [this](CommandQueue::Frame frame) { Run(frame); }) {}

void ScalerModel::PowerOff() {
  Reset();
  pool_.Clear();
}

uint32_t ScalerModel::ReadRegister(int block, uint32_t offset) {
  uint32_t value = 0;
  return block == kScalerBlock && queue_.Read(offset, &value) ? value : DeviceModel::ReadRegister(block, offset);
}

void ScalerModel::WriteRegister(int block, uint32_t offset, uint32_t value) {
  if (block != kScalerBlock || !queue_.Write(offset, value)) DeviceModel::WriteRegister(block, offset, value);
}

void ScalerModel::Run(const CommandQueue::Frame& frame) {
  if (frame.first) {
    batch_registers_ = host().bank(kScalerBlock);
    batch_is_whole_ = queue_.RaiseEvent(frame, kFrameStart);
  }
  batch_is_whole_ = batch_is_whole_ && ScaleFrame(frame);
  if (frame.last && batch_is_whole_) queue_.RaiseEvent(frame, kFrameEnd);
}

bool ScalerModel::ScaleFrame(const CommandQueue::Frame& frame) {
  const RegisterBank& bank = batch_registers_;
  const Variant& variant = is_multi_channel_ ? kMultiChannel : kSingleChannel;
  YuvFramePtr input = bank.Field(kReadFromLink, 0, 1) != 0
                          ? queue_.TakeLink(frame, variant.link_ip)
                          : ReadYuv(host(), ReadSurface(bank, kReadDma, frame.index), pool_);
  if (const auto up_scaler = ReadUpScaler(bank)) input = up_scaler->Run(std::move(input), pool_);
  if (input == nullptr) return false;

  for (int k = 0; k < variant.chains; ++k) {
    const std::optional<ScalerChain> chain = ScalerChain::Read(bank, k);
    if (!chain) continue;
    YuvFramePtr output = chain->Run(input, pool_);
    const platform::MutexLock lock(mutex_);
    if (queue_.WasReset(frame) ||
        !WriteYuv(host(), ReadSurface(bank, ScalerChain::DmaBase(k), frame.index), std::move(output))) {
      return false;
    }
  }
  return true;
}

}  // namespace imaging_driver
