// What stands behind a device node: the behaviour of one block of hardware, and what such a model may do to the world.
//
//   class Blinker : public DeviceModel {
//    public:
//     using DeviceModel::DeviceModel;
//     void WriteRegister(int block, uint32_t offset, uint32_t value) override {
//       DeviceModel::WriteRegister(block, offset, value);
//       if (offset == kStart) host().Run([this] { host().RaiseEvent(kDone); });
//     }
//   };
//
// A model joins the machine through its row in device_table.cc.
#pragma once

#include <chrono>
#include <compare>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "absl/container/flat_hash_map.h"
#include "absl/functional/function_ref.h"
#include "platform/imaging_driver/qmis_uapi.h"
#include "platform/thread/mutex.h"

namespace imaging_driver {

using Nanoseconds = std::chrono::nanoseconds;  // points in time count on CLOCK_BOOTTIME

class DeviceModel;
class Machine;

enum class DeviceType : int32_t { kTop = 0, kI2c = 1, kBlock = 2, kPower = 3, kCache = 4 };

struct DeviceDescription {
  std::string name;  // "csi": the node is /dev/qmis-csi
  uint32_t id = 0;
  DeviceType type = DeviceType::kBlock;
  std::vector<std::string> blocks = {};  // names by block id; "@ipp:0" is block 0 of the ipp device
};

// The stored values of one register block. Thread-safe; a copy is a snapshot, for a job that works on a frame while the
// driver programs the next.
class RegisterBank {
 public:
  static constexpr uint32_t kSize = 1 << 24;  // the driver refuses offsets from here on

  RegisterBank() = default;
  RegisterBank(const RegisterBank& other);
  RegisterBank& operator=(const RegisterBank& other);

  uint32_t Get(uint32_t offset) const;  // 0 when never written
  void Set(uint32_t offset, uint32_t value);
  uint32_t Field(uint32_t offset, int first_bit, int width) const;

  // What was written to the `size` bytes at `from` replaces the registers at `to`: a shadow set takes effect.
  void CopyWritten(uint32_t from, uint32_t to, uint32_t size);
  void Clear();

 private:
  using Values = absl::flat_hash_map<uint32_t, uint32_t>;
  Values CopyOfValues() const;

  mutable platform::Mutex mutex_;  // nothing is locked under it
  Values values_ ABSL_GUARDED_BY(mutex_);
};

// Names a byte of memory; the same on every device that has it enrolled.
struct MemoryKey {
  uint64_t inode = 0;
  uint64_t offset = 0;
  auto operator<=>(const MemoryKey&) const = default;
};

// The node, as its model sees it. Thread-safe.
class DeviceHost {
 public:
  virtual ~DeviceHost() = default;

  virtual Machine& machine() = 0;
  virtual const DeviceDescription& description() const = 0;
  virtual DeviceModel& model() = 0;
  virtual RegisterBank& bank(int block) = 0;  // the owner's, for a block of another device
  virtual bool IsPowered() const = 0;         // on and not suspended

  // Held while the model's virtual functions are called. A job takes it to touch the state that they share, and holds
  // it neither while it raises an event nor while it takes that of another device.
  virtual platform::Mutex& mutex() = 0;

  // From jobs only. Transactions that wait for the event in event context have run when it returns. It happens now, or
  // at a `time` just past that something else is told too.
  virtual void RaiseEvent(uint32_t code, uint32_t flags = QMIS_EVENT_HW, std::optional<Nanoseconds> time = {}) = 0;

  // The same for a job that a reset may have ended: `may_raise` tells under the node's mutex, which is held until the
  // event is counted and queued. Returns its answer.
  virtual bool RaiseEventIf(absl::FunctionRef<bool()> may_raise, uint32_t code) = 0;

  // Whether a client of this node has asked for a hardware event of the device `device_id`.
  virtual bool QueuesEvent(uint32_t device_id, uint32_t code) = 0;

  // Enrolled memory, for a job of this node's engine thread and until that job ends. Empty, and a page fault for the
  // node's clients, when the range is not mapped.
  virtual std::span<std::byte> Dma(uint64_t address, size_t size) = 0;
  virtual size_t DmaSizeFrom(uint64_t address) = 0;  // to the end of the enrolled buffer; 0 when not mapped
  virtual MemoryKey Key(uint64_t address) = 0;       // all 0 when not mapped

  virtual void Run(std::function<void()> job) = 0;  // on this node's engine thread, in order

  // On the one timeline thread of the machine: keep it short, and hand pixel work to Run.
  virtual void RunAt(Nanoseconds time, std::function<void()> job) = 0;
};

// By itself a plain register file. The virtual functions are called with the node's mutex held and return at once: a
// write that starts work hands it to Run or RunAt. No job runs any more when a model is destroyed.
class DeviceModel {
 public:
  // Other nodes exist by now, their models perhaps not.
  explicit DeviceModel(DeviceHost& host) : mutex_(host.mutex()), host_(host) {}
  virtual ~DeviceModel() = default;
  DeviceModel(const DeviceModel&) = delete;
  DeviceModel& operator=(const DeviceModel&) = delete;

  virtual void PowerOn() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_) {}  // also when it resumes
  // Also when it is suspended; the banks are cleared afterwards.
  virtual void PowerOff() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_) {}
  virtual void Reset() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_) {}

  // A register of a block has 32 bits; one of an I2C device 8, and its block is always 0.
  // By itself a register gives back what was stored in the bank.
  virtual uint32_t ReadRegister(int block, uint32_t offset) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  virtual void WriteRegister(int block, uint32_t offset, uint32_t value) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

  platform::Mutex& mutex() const ABSL_LOCK_RETURNED(mutex_) { return mutex_; }

 protected:
  DeviceHost& host() const { return host_; }

  platform::Mutex& mutex_;  // the node's

 private:
  DeviceHost& host_;
};

}  // namespace imaging_driver
