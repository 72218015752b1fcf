// The ring of on-the-fly links. It has one register block for each port; the frames themselves pass through the
// machine.
#pragma once

#include <cstdint>

#include "platform/imaging_driver/device_model.h"
#include "platform/imaging_driver/machine.h"

namespace imaging_driver {

class VotfModel : public DeviceModel {
 public:
  struct Destination {
    int consumer_ip = 0;
    int dma = 0;
  };

  using DeviceModel::DeviceModel;

  // Where the frames of a producer's write DMA go. From any thread.
  Destination DestinationOf(int producer_ip, int dma) const;

  // Hands the frame to where that of the producer's first write DMA goes. From any thread.
  void Send(int producer_ip, YuvFramePtr frame) const;

  void WriteRegister(int block, uint32_t offset, uint32_t value) override ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
};

}  // namespace imaging_driver
