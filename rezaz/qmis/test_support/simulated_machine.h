// Gives a test a fresh simulated machine and clients on its devices.
//
//   class ScalerTest : public testing::Test, public SimulatedMachine {
//    protected:
//     std::unique_ptr<QmisClientWithEventThread> client_ = OpenClientWithEventThread("mcsc");
//   };
//   machine().FailCommand("mcsc", QMIS_CMD_ID_DEVICE_ENABLE, -EIO);
//   EXPECT_EQ(Register("mcsc", 0, 0x2000), 1u);
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "platform/imaging_driver/machine.h"
#include "rezaz/qmis/device/real_device.h"
#include "rezaz/qmis/fd_event_relay.h"
#include "rezaz/qmis/qmis_client.h"
#include "rezaz/qmis/qmis_client_with_event_thread.h"

namespace rezaz {

// For what must happen: long enough for a busy machine, and never waited out by a test that passes.
inline constexpr Duration kTestTimeout = Seconds(20);

// One at a time in a process; it outlives its clients. Devices are named without "/dev/qmis-", and one that does not
// open is fatal. It also sets the chip revision to the simulated one.
class SimulatedMachine {
 public:
  explicit SimulatedMachine(imaging_driver::MachineOptions options = {});
  ~SimulatedMachine();
  SimulatedMachine(const SimulatedMachine&) = delete;
  SimulatedMachine& operator=(const SimulatedMachine&) = delete;

  imaging_driver::Machine& machine() const { return imaging_driver::Machine::Get(); }
  const RealDeviceFactory& device_factory() const { return device_factory_; }  // with the relay
  const std::shared_ptr<FdEventRelay>& relay() const { return relay_; }

  std::unique_ptr<Device> OpenDevice(std::string_view device) const;
  std::unique_ptr<QmisClient> OpenClient(std::string_view device) const;
  std::unique_ptr<QmisClient> OpenEnabledClient(std::string_view device) const;
  // The watchdog's switch is read now, under the same device name.
  std::unique_ptr<QmisClientWithEventThread> OpenClientWithEventThread(std::string_view device) const;

  // For tests that want a device to keep what is written and do nothing. Before it is used.
  void UseRegisterFile(std::string_view device) const;

  // The hardware's side, past the driver and the model.
  uint32_t Register(std::string_view device, int block, uint32_t offset) const;
  void SetRegister(std::string_view device, int block, uint32_t offset, uint32_t value) const;
  bool IsPowered(std::string_view device) const;
  size_t EnrolledBuffers(std::string_view device) const;
  // The event is queued, and the transactions in its context have run, when this returns.
  void RaiseInterrupt(std::string_view device, uint32_t code) const;

 private:
  const std::shared_ptr<FdEventRelay> relay_;
  const RealDeviceFactory device_factory_;
};

// Of the whole process, to find leaks.
int CountOpenDescriptors();

}  // namespace rezaz
