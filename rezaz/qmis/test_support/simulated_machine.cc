/*
 * Installs a simulated machine for the whole process and removes it again at the end. Clients
 * reach it the way a driver does, through the device factory and a "/dev/qmis-" path, and share
 * one relay. The register, power and interrupt helpers go around them, straight to the machine's
 * node of the short name.
 */
#include "rezaz/qmis/test_support/simulated_machine.h"

#include <fcntl.h>

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <iterator>
#include <thread>
#include <utility>

#include "platform/android/binder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/util/chip_revision.h"

namespace rezaz {

using imaging_driver::Machine;

SimulatedMachine::SimulatedMachine(imaging_driver::MachineOptions options)
    : relay_(std::make_shared<FdEventRelay>(MakeSyscallInterface())), device_factory_(nullptr, relay_) {
  // Lets this process serve incoming binder calls.
  ABinderProcess_startThreadPool();
  kChipRevision = ChipRevision::kRuzProA0;
  // A test that derives from this class can open clients in its member initializers, because bases
  // are built before members. For the same reason those clients are gone before the destructor
  // removes the machine.
  Machine::Replace(std::make_unique<Machine>(std::move(options)));
}

SimulatedMachine::~SimulatedMachine() { Machine::Replace(nullptr); }

std::unique_ptr<Device> SimulatedMachine::OpenDevice(std::string_view device) const {
  return *device_factory_.Open(StrCat("/dev/qmis-", device), O_RDWR);
}

std::unique_ptr<QmisClient> SimulatedMachine::OpenClient(std::string_view device) const {
  return *QmisClient::Create(OpenDevice(device));
}

std::unique_ptr<QmisClient> SimulatedMachine::OpenEnabledClient(std::string_view device) const {
  std::unique_ptr<QmisClient> client = OpenClient(device);
  CHECK_EQ(client->DeviceEnable(), OkStatus());
  return client;
}

std::unique_ptr<QmisClientWithEventThread> SimulatedMachine::OpenClientWithEventThread(std::string_view device) const {
  return *QmisClientWithEventThread::Create(OpenDevice(device), "test", std::string(device));
}

void SimulatedMachine::UseRegisterFile(std::string_view device) const {
  imaging_driver::DeviceNode& node = machine().node(device);
  // The plain base model takes the place of the device's own.
  node.SetModel(std::make_unique<imaging_driver::DeviceModel>(node));
}

uint32_t SimulatedMachine::Register(std::string_view device, int block, uint32_t offset) const {
  return machine().node(device).bank(block).Get(offset);
}

void SimulatedMachine::SetRegister(std::string_view device, int block, uint32_t offset, uint32_t value) const {
  machine().node(device).bank(block).Set(offset, value);
}

bool SimulatedMachine::IsPowered(std::string_view device) const { return machine().node(device).IsPowered(); }

size_t SimulatedMachine::EnrolledBuffers(std::string_view device) const {
  return machine().node(device).memory().size();
}

void SimulatedMachine::RaiseInterrupt(std::string_view device, uint32_t code) const {
  machine().node(device).RaiseEvent(code);
}

// Counts the descriptor that reads the directory too, so compare two counts and do not rely on
// one. Takes the least of four samples.
int CountOpenDescriptors() {
  const auto count = [] { return std::ranges::distance(std::filesystem::directory_iterator("/proc/self/fd")); };
  auto least = count();
  for (int i = 0; i < 3; ++i) {  // other threads open some for a moment
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
    least = std::min(least, count());
  }
  return static_cast<int>(least);
}

}  // namespace rezaz
