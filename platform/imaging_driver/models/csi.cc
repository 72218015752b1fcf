#include "platform/imaging_driver/models/csi.h"

namespace imaging_driver {
namespace {

// In each link's block.
constexpr uint32_t kVersion = 0x0;
constexpr uint32_t kCommonControl = 0x4;
constexpr uint32_t kFrameCount = 0x500;
constexpr uint32_t kVersionValue = 0x05040000;
constexpr uint32_t kLinkResetBit = 1 << 1;

constexpr int kDmaBlock = 9;
constexpr uint32_t kCommonDmaControl = 0x8;
constexpr uint32_t kDmaResetBit = 1 << 0;

}  // namespace

void CsiModel::SetFrameSink(int link, FrameSink sink) {
  const auto lock = host().Lock();
  sinks_.at(link).swap(sink);
}

bool CsiModel::IsEnabled(int link) const { return host().bank(kSystemBlock).Field(kLinkEnable, link, 1) != 0; }

bool CsiModel::StartFrame(int link, uint32_t number) {
  if (!IsEnabled(link)) return false;
  host().bank(link).Set(kFrameCount, number);
  host().RaiseEvent(FrameStartCode(link));
  return true;
}

void CsiModel::EndFrame(int link, std::function<RawFramePtr()> capture) {
  host().Run([this, link, capture = std::move(capture)] {
    auto lock = host().Lock();
    const FrameSink sink = sinks_[link];
    lock.unlock();
    if (!IsEnabled(link)) return;
    if (sink) sink(capture());
    host().RaiseEvent(FrameEndCode(link));
  });
}

uint32_t CsiModel::ReadRegister(int block, uint32_t offset) {
  return block < kNumLinks && offset == kVersion ? kVersionValue : DeviceModel::ReadRegister(block, offset);
}

void CsiModel::WriteRegister(int block, uint32_t offset, uint32_t value) {
  // Resets are over at once.
  if (block < kNumLinks && offset == kCommonControl) value &= ~kLinkResetBit;
  if (block == kDmaBlock && offset == kCommonDmaControl) value &= ~kDmaResetBit;
  DeviceModel::WriteRegister(block, offset, value);
}

}  // namespace imaging_driver
