// The one object through which a driver talks to its kernel device.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <ostream>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "absl/container/flat_hash_map.h"
#include "platform/imaging_driver/qmis_uapi.h"
#include "rezaz/api/memory/allocator.h"
#include "rezaz/api/memory/hw_buffer.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/time/time.h"
#include "rezaz/qmis/device/device.h"
#include "rezaz/qmis/device/syscall_interface.h"
#include "rezaz/qmis/dma_buf_report.h"
#include "rezaz/qmis/io_entry_builder.h"
#include "rezaz/qmis/periodic_io.h"
#include "rezaz/qmis/qmis_client_past.h"
#include "rezaz/qmis/qmis_event.h"
#include "rezaz/qmis/qmis_fence.h"
#include "rezaz/qmis/register_descriptor.h"
#include "rezaz/qmis/transaction.h"

namespace rezaz {

class BufferTable;
class CommandChannel;
class RealDeviceFactory;
class TransactionBuilder;

inline constexpr uint32_t kEventIrqEnable = 1;      // the device raises the interrupt
inline constexpr uint32_t kEventQueueEnable = 2;    // this client receives the event
inline constexpr uint32_t kEventIrqEnableOnce = 4;  // ... for one occurrence

using ClockSetting = qmis_clock;
using QosSetting = qmis_qos_setting;
using OpLevelRecord = std::array<uint8_t, 40>;  // the driver's answer is in the first eight bytes

enum class QmisDeviceType : int32_t { kTop = 0, kI2c = 1, kBlock = 2 };  // others exist, below 8

struct QmisDeviceInfo {
  int32_t id = 0;
  QmisDeviceType type = QmisDeviceType::kTop;
  std::string name;
  std::vector<ClockSetting> clocks;                                       // by clock index
  absl::flat_hash_map<std::string, qmis_register_block> register_blocks;  // by name; of kBlock devices
};

// One kernel imaging device, as its driver sees it: power, registers, transactions, events, and the buffers that the
// device reads and writes. It is also the allocator of such buffers. Thread-safe; register accesses of several threads
// are ordered by their callers. The text of every error names the operation and the client.
// Only tests call EventControlGet, EventInjection, PeriodicIoSubmit, PeriodicIoCancel, SharedMemoryPeriodicIoSubmit or
// SetIoHistoryDump.
class QmisClient : public Allocator {
 public:
  static StatusOr<std::unique_ptr<QmisClient>> Create(std::unique_ptr<Device> device, std::string name = "",
                                                      uint32_t io_entry_cache_count = 256,
                                                      SyscallFactory syscalls = MakeSyscallInterface);
  static StatusOr<std::unique_ptr<QmisClient>> Create(const RealDeviceFactory& factory, const std::string& path,
                                                      int access_mode, std::string name = "",
                                                      uint32_t io_entry_cache_count = 256,
                                                      SyscallFactory syscalls = MakeSyscallInterface);
  static StatusOr<QmisDeviceInfo> GetDeviceInfo(Device& device);
  // Fatal while a buffer that it allocated lives. Enrolments end with it, whether their buffers live or not.
  ~QmisClient() override;

  void DumpState(std::ostream& os) override;
  StatusOr<Allocation> Allocate(const AllocationSpec& spec, const AllocationLogMetadata& metadata,
                                SourceLocation location) override;
  virtual QmisDeviceType GetDeviceType() const;
  std::string GetInstanceName() const override;
  std::string DebugStr() const override;

  // One register at once. Several belong in an IoEntryBuilder: one command instead of one each.
  virtual StatusOr<uint64_t> RegisterRead(int32_t block, uint64_t offset);
  virtual StatusOr<uint64_t> RegisterRead(int32_t block, const RegisterDescriptor& reg);
  virtual Status RegisterWrite(int32_t block, uint64_t offset, uint64_t value);
  virtual Status RegisterWrite(int32_t block, const RegisterDescriptor& reg, uint64_t value);
  virtual Status RegisterModify(int32_t block, uint64_t offset, uint64_t value, uint64_t mask);
  virtual Status RegisterModify(int32_t block, const RegisterDescriptor& reg, uint64_t value, uint64_t mask);
  virtual StatusOr<std::vector<RegisterReadResult>> RegisterIoSubmit(IoEntryVec entries);
  virtual StatusOr<std::vector<RegisterReadResult>> RegisterIoSubmitAndSkipError(IoEntryVec entries, bool skip_errors);

  // Buffers: the address under which the device reaches the buffer's first byte, valid while the buffer lives.
  virtual StatusOr<uint64_t> BufferEnroll(const std::shared_ptr<Buffer>& buffer, bool dma_read, bool dma_write);
  virtual StatusOr<uint64_t> BufferEnrollReadOnly(const std::shared_ptr<Buffer>& buffer);
  virtual void DumpEnrolledBuffers() const;
  virtual void BufferCpuAccess(const HwBuffer& buffer, bool begin, uint32_t offset, uint32_t length,
                               BufferAccessMode mode);
  virtual StatusOr<std::shared_ptr<CachePartition>> AllocateBuffer(uint64_t size);  // in the system-level cache
  virtual StatusOr<std::shared_ptr<CachePartition>> AllocateBuffer(uint64_t size, int32_t partition_option,
                                                                   int32_t descriptor_option);  // for the driver

  // Power. Disabling reports its own failure.
  virtual Status DeviceEnable();
  virtual void DeviceDisable();
  virtual Status DeviceSuspend();
  virtual Status DeviceResume();
  virtual StatusOr<std::vector<RegisterReadResult>> DeviceReset(IoEntryVec entries = {});  // then runs the entries
  virtual int32_t GetDeviceState();  // 0 off, 1 on, 2 suspended, -1 unknown

  // Events. `flags` are kEvent...; 0 turns them off. Interrupts can only be enabled on the own device.
  virtual StatusOr<uint32_t> EventControlGet(uint32_t device_id, const EventId& event);
  virtual Status EventControlSet(uint32_t device_id, const EventId& event, uint32_t flags);
  virtual Status UpdateEventControls(uint32_t device_id, std::span<const EventId> events, uint32_t flags);
  virtual StatusOr<QmisEvent> WaitForEvent(Duration timeout);
  virtual StatusOr<QmisEvent> WaitForEvent();  // 250 ms
  virtual StatusOr<QmisEvent> EventDequeue();  // NotFound when none is queued
  virtual Status Abort();                      // ends one WaitForEvent
  virtual Status EventInjection();

  // Transactions. The submissions validate first.
  virtual Status ValidateTransaction(const Transaction& transaction) const;
  virtual TransactionSubmitResult TransactionSubmitWithFences(Transaction& transaction);
  virtual StatusOr<int64_t> TransactionSubmit(Transaction& transaction);  // its id; fences it made are dropped
  virtual Status TransactionCancel(int64_t transaction_id);               // NotFound when it has run

  virtual std::unique_ptr<QmisFence> CreateFence();  // null when the kernel refuses
  virtual StatusOr<std::unique_ptr<QmisFence>> GetReleaseFence();

  virtual StatusOr<int64_t> PeriodicIoSubmit(const PeriodicIo& request);
  virtual Status PeriodicIoCancel(int64_t periodic_io_id);
  virtual StatusOr<SharedMemoryPeriodicIoResult> SharedMemoryPeriodicIoSubmit(const SharedMemoryPeriodicIo& request);

  virtual StatusOr<int64_t> GetCurrentTime();  // ns, the clock of event timestamps

  // The power management device.
  virtual Status UpdateClocks(const std::vector<ClockSetting>& settings);
  virtual Status UpdateQosRequirements(const std::vector<QosSetting>& settings);
  Status GetClockRate(QosSetting& record);  // fills the frequency of the record's clock family, Hz

  // Diagnosis.
  virtual Status GetOpLevel(OpLevelRecord& record);
  virtual Status Echo(const std::string& message, bool flag);
  virtual void SetIoHistoryDump(bool on);
  virtual Status DumpDebugState();

  uint32_t GetDeviceId() const { return info_.id; }  // the kernel's
  const std::string& GetDeviceName() const { return info_.name; }
  Device& device() const;
  StatusOr<int32_t> GetTransactionInfoVersion() const;  // 0x50007; Unavailable when the driver does not say
  StatusOr<int32_t> GetQosVersion() const;
  bool UsesLegacyFences() const { return legacy_fences_; }

  // Empty, with this client's storage.
  IoEntryVec NewIoEntryList() const;
  Transaction NewTransaction() const;
  TransactionBuilder CreateTransactionBuilder();

  static StatusOr<TransactionResponse> ParseTransactionResponse(const QmisEvent& event);

 protected:
  // Reports its result through `status`. Skipping the device's information makes a mock's client.
  QmisClient(std::unique_ptr<Device> device, std::string name, uint32_t io_entry_cache_count, SyscallFactory syscalls,
             Status* status, bool skip_device_info = false);

  virtual void HandleErrorEvent(const QmisEvent& event);  // calls one of the three below
  virtual void HandleIommuPageFault(const QmisEvent& event);
  virtual void HandleSystemSuspend(const QmisEvent& event);
  virtual void HandleEventQueueOverflow(const QmisEvent& event);

 private:
  Status Initialize(std::unique_ptr<Device> device, std::string_view name, uint32_t io_entry_cache_count,
                    bool skip_device_info);
  Status MakeIoEntryAllocator(uint32_t cache_count);
  Status ReadFeatures();
  StatusOr<uint64_t> RunSingleEntry(std::string_view operation, qmis_io_entry entry);
  Status SendTransaction(qmis_cmd_transaction_info& packet);
  StatusOr<std::unique_ptr<QmisFence>> CreateKernelFence();

  // Nothing changes after construction but the flag.
  const SyscallFactory syscall_factory_;
  QmisDeviceInfo info_;
  absl::flat_hash_map<std::string, std::string> features_;
  std::shared_ptr<CommandChannel> channel_;  // the cleanups of buffers hold it weakly
  std::shared_ptr<BufferTable> buffers_;     // the cleanups of buffers hold it weakly
  VectorAllocator<qmis_io_entry> io_entry_allocator_;
  VectorAllocator<qmis_device_io_entries> device_io_entry_allocator_;
  TransactionSubmitFunction submit_transaction_ = SubmitTransactionCurrent;
  bool legacy_fences_ = true;
  bool has_current_qos_ = false;
  bool has_error_event_ids_ = false;
  std::atomic<bool> io_history_dump_ = false;
};

}  // namespace rezaz
