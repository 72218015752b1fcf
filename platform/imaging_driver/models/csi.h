// The CSI receiver's links: they raise the frame events of the sensors behind them and hand their frames on.
//
// A link passes frames while its bit in the system register block is set. Its events exist while a client of this
// device has their interrupts enabled.
#pragma once

#include <array>
#include <cstdint>
#include <functional>

#include "platform/imaging_driver/device_model.h"
#include "platform/imaging_driver/machine.h"

namespace imaging_driver {

class CsiModel : public DeviceModel {
 public:
  static constexpr uint32_t kDeviceId = 1;
  static constexpr int kNumLinks = 8;
  static constexpr int kSystemBlock = 11;
  static constexpr uint32_t kLinkEnable = 0x500;  // in the system block, one bit for each link

  static constexpr uint32_t FrameStartCode(int link) { return 0x200 + 0x20 * link; }
  static constexpr uint32_t FrameEndCode(int link) { return 0x101 + 0x20 * link; }

  using FrameSink = std::function<void(RawFramePtr frame)>;

  using DeviceModel::DeviceModel;

  // The sink gets the link's frames on this device's engine thread, each before its end event. Without one, nobody
  // looks at the pixels and they are not computed. From any thread.
  void SetFrameSink(int link, FrameSink sink);

  // For sensors, from jobs on the timeline. False when the link lets nothing pass; the frame then has no end either.
  bool StartFrame(int link, uint32_t number);
  // `capture` runs on this device's engine thread.
  void EndFrame(int link, std::function<RawFramePtr()> capture);

  uint32_t ReadRegister(int block, uint32_t offset) override;
  void WriteRegister(int block, uint32_t offset, uint32_t value) override;

 private:
  bool IsEnabled(int link) const;

  std::array<FrameSink, kNumLinks> sinks_;  // guarded by the host's lock
};

}  // namespace imaging_driver
