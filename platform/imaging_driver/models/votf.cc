#include "platform/imaging_driver/models/votf.h"

#include <algorithm>
#include <array>

#include "platform/imaging_driver/machine.h"

namespace imaging_driver {
namespace {

constexpr std::array kIpOfBlock = {0, 1, 3, 4, 7, 8, 10, 12, 13};
constexpr int kNumChannels = 16;

constexpr uint32_t kSwReset = 0x18;

constexpr uint32_t WriteChannel(int k) { return k < 9 ? 0x100 + 0x1C * k : 0x200 + 0x1C * (k - 9); }
constexpr uint32_t kDest = 0x8;

constexpr uint32_t ReadChannel(int k) { return 0x300 + 0x100 * (k / 5) + 0x2C * (k % 5); }
constexpr uint32_t kReadFlush = 0x20;

}  // namespace

VotfModel::Destination VotfModel::DestinationOf(int producer_ip, int dma) const {
  const auto block = static_cast<int>(std::ranges::find(kIpOfBlock, producer_ip) - kIpOfBlock.begin());
  const RegisterBank& bank = host().bank(block);
  return {.consumer_ip = static_cast<int>(bank.Field(WriteChannel(dma) + kDest, 4, 4)),
          .dma = static_cast<int>(bank.Field(WriteChannel(dma) + kDest, 0, 4))};
}

void VotfModel::Send(int producer_ip, YuvFramePtr frame) const {
  const Destination destination = DestinationOf(producer_ip, /*dma=*/0);
  host().machine().PutLink(destination.consumer_ip, destination.dma, std::move(frame));
}

void VotfModel::WriteRegister(int block, uint32_t offset, uint32_t value) {
  if (offset == kSwReset) return;  // over at once
  DeviceModel::WriteRegister(block, offset, value);
  for (int channel = 0; channel < kNumChannels; ++channel) {
    if (offset == ReadChannel(channel) + kReadFlush && value != 0)
      host().machine().FlushLink(kIpOfBlock[block], channel);
  }
}

}  // namespace imaging_driver
