#include "platform/imaging_driver/node_client.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <span>
#include <string>
#include <string_view>
#include <utility>

#include "platform/android/dma_buffer.h"
#include "platform/android/log.h"
#include "platform/imaging_driver/event_table.h"
#include "platform/imaging_driver/fence.h"
#include "platform/imaging_driver/io_program.h"
#include "platform/imaging_driver/machine.h"
#include "platform/imaging_driver/periodic_runner.h"
#include "platform/imaging_driver/transaction_scheduler.h"

namespace imaging_driver {
namespace {

constexpr std::string_view kFeatures =
    "features: transaction-info-submit=327687 dpm-qos-update=459012 error-event-id\n";
constexpr uint64_t kPageSize = 4096;
constexpr uint64_t kLargestBuffer = uint64_t{1} << 31;

void CopyName(std::string_view name, char (&field)[QMIS_MAX_NAME_LENGTH]) { name.copy(field, sizeof(field)); }

size_t QosRecordSize(uint32_t command) {
  if (command == QMIS_CMD_ID_UPDATE_QOS_V2) return offsetof(qmis_qos_setting, tag);
  return command == QMIS_CMD_ID_UPDATE_QOS_V3 ? offsetof(qmis_qos_setting, reserved_b) : sizeof(qmis_qos_setting);
}

template <typename Packet>
int CallWithPacket(int (NodeClient::*handler)(Packet&), NodeClient& client, qmis_cmd_header& header) {
  return (client.*handler)(reinterpret_cast<Packet&>(header));
}

template <auto kHandler>
int Handle(NodeClient& client, qmis_cmd_header& header) {
  return CallWithPacket(kHandler, client, header);
}

}  // namespace

NodeClient::NodeClient(DeviceNode& node, Descriptor event_fd)
    : node_(node), machine_(node.machine()), fd_(std::move(event_fd)) {
  machine_.events().AddClient(fd(), node_.description().id);
}

NodeClient::~NodeClient() {
  for (const auto& [id, runner] : periodic_) runner->Cancel();
  machine_.transactions().CloseClient(node_, fd());
  ReleasePower();
  for (const auto& [address, dma_fd] : enrolled_) node_.Disenroll(address);
  for (const auto& [dma_fd, partition] : allocated_) machine_.partitions().Release(partition);
}

ssize_t NodeClient::ReadFeatures(void* buffer, size_t count) const {
  return static_cast<ssize_t>(kFeatures.copy(static_cast<char*>(buffer), count));
}

int NodeClient::Command(qmis_cmd_header* packet) {
  if (packet == nullptr) {
    errno = EFAULT;
    return -1;
  }
  const std::optional<int32_t> refusal = node_.faults().OnCommand(packet->id);
  packet->ret_code = refusal ? *refusal : Dispatch(*packet);
  return 0;
}

int NodeClient::Dispatch(qmis_cmd_header& header) {
  struct Row {
    uint32_t id;
    int (*handle)(NodeClient&, qmis_cmd_header&);
  };
  static constexpr Row kCommands[] = {
      {QMIS_CMD_ID_EVENT_DEQUEUE, Handle<&NodeClient::DequeueEvent>},
      {QMIS_CMD_ID_EVENT_CONTROL_GET, Handle<&NodeClient::GetEventControl>},
      {QMIS_CMD_ID_EVENT_CONTROL_SET, Handle<&NodeClient::SetEventControls>},
      {QMIS_CMD_ID_EVENT_INJECTION, Handle<&NodeClient::InjectEvent>},
      {QMIS_CMD_ID_REGISTER_IO, Handle<&NodeClient::RegisterIo>},
      {QMIS_CMD_ID_REGISTER_IO_SKIP_ERROR, Handle<&NodeClient::RegisterIoSkippingErrors>},
      {QMIS_CMD_ID_TRANSACTION_SUBMIT, Handle<&NodeClient::SubmitTransaction>},
      {QMIS_CMD_ID_TRANSACTION_CANCEL, Handle<&NodeClient::CancelTransaction>},
      {QMIS_CMD_ID_BUFFER_ENROLL, Handle<&NodeClient::Enroll>},
      {QMIS_CMD_ID_BUFFER_DISENROLL, Handle<&NodeClient::Disenroll>},
      {QMIS_CMD_ID_BUFFER_CPU_ACCESS, Handle<&NodeClient::PrepareCpuAccess>},
      {QMIS_CMD_ID_BUFFER_ALLOCATE, Handle<&NodeClient::Allocate>},
      {QMIS_CMD_ID_BUFFER_FREE, Handle<&NodeClient::Free>},
      {QMIS_CMD_ID_CREATE_FENCE, Handle<&NodeClient::CreateFence>},
      {QMIS_CMD_ID_GET_RELEASE_FENCE, Handle<&NodeClient::GetReleaseFence>},
      {QMIS_CMD_ID_DEVICE_INFO, Handle<&NodeClient::DescribeDevice>},
      {QMIS_CMD_ID_DEVICE_ENABLE, Handle<&NodeClient::Enable>},
      {QMIS_CMD_ID_DEVICE_DISABLE, Handle<&NodeClient::Disable>},
      {QMIS_CMD_ID_DEVICE_RESET, Handle<&NodeClient::Reset>},
      {QMIS_CMD_ID_DEVICE_SUSPEND, Handle<&NodeClient::Suspend>},
      {QMIS_CMD_ID_DEVICE_RESUME, Handle<&NodeClient::Resume>},
      {QMIS_CMD_ID_DEVICE_STATE, Handle<&NodeClient::QueryState>},
      {QMIS_CMD_ID_PERIODIC_IO_SUBMIT, Handle<&NodeClient::SubmitPeriodicIo>},
      {QMIS_CMD_ID_PERIODIC_IO_CANCEL, Handle<&NodeClient::CancelPeriodicIo>},
      {QMIS_CMD_ID_SHARED_PERIODIC_IO_SUBMIT, Handle<&NodeClient::SubmitSharedPeriodicIo>},
      {QMIS_CMD_ID_SHARED_PERIODIC_IO_CANCEL, Handle<&NodeClient::CancelPeriodicIo>},
      {QMIS_CMD_ID_UPDATE_CLOCKS, Handle<&NodeClient::UpdateClocks>},
      {QMIS_CMD_ID_UPDATE_QOS, Handle<&NodeClient::UpdateQos>},
      {QMIS_CMD_ID_UPDATE_QOS_V3, Handle<&NodeClient::UpdateQos>},
      {QMIS_CMD_ID_UPDATE_QOS_V2, Handle<&NodeClient::UpdateQos>},
      {QMIS_CMD_ID_GET_CLOCK_RATE, Handle<&NodeClient::GetClockRate>},
      {QMIS_CMD_ID_GET_OP_LEVEL, Handle<&NodeClient::GetOpLevel>},
      {QMIS_CMD_ID_TIME_QUERY, Handle<&NodeClient::QueryTime>},
      {QMIS_CMD_ID_ECHO, Handle<&NodeClient::Echo>},
      {QMIS_CMD_ID_DUMP_DEBUG_STATE, Handle<&NodeClient::DumpDebugState>},
  };
  const Row* const row = std::ranges::find(kCommands, +header.id, &Row::id);
  return row == std::end(kCommands) ? -ENOSYS : row->handle(*this, header);
}

// Diagnosis.

int NodeClient::Echo(qmis_cmd_echo& packet) {
  if (packet.length > 0 && packet.message == 0) return -EFAULT;
  LOG(INFO) << "qmis-" << node_.description().name << ": "
            << std::string_view(qmis_pointer<const char>(packet.message), packet.length);
  return 0;
}

int NodeClient::QueryTime(qmis_cmd_time& packet) {
  packet.time_ns = machine_.Now().count();
  return 0;
}

int NodeClient::DescribeDevice(qmis_cmd_device_info& packet) {
  const DeviceDescription& device = node_.description();
  qmis_cmd_device_info info{};
  info.header = packet.header;
  info.device_id = device.id;
  info.type = static_cast<int32_t>(device.type);
  CopyName(device.name, info.name);
  info.num_clocks = 1;
  CopyName(device.name, info.clocks[0].name);
  info.clocks[0].frequency = machine_.votes().DeviceClock(device.id);
  info.num_blocks = device.type == DeviceType::kBlock ? static_cast<uint32_t>(device.blocks.size()) : 0;
  for (uint32_t id = 0; id < info.num_blocks; ++id) {
    const DeviceNode::BlockOwner owner = node_.FindBlock(static_cast<int>(id));
    CopyName(owner.node->description().blocks[owner.block], info.blocks[id].name);
    info.blocks[id].id = id;
    info.blocks[id].size = RegisterBank::kSize;
  }
  info.transaction_thread_pid = -1;
  info.periodic_io_thread_pid = -1;
  packet = info;
  return 0;
}

int NodeClient::DumpDebugState(qmis_cmd_header&) {
  const platform::MutexLock lock(mutex_);
  LOG(INFO) << "qmis-" << node_.description().name << ": state " << node_.state() << ", queued events "
            << machine_.events().QueueLength(fd()) << ", waiting transactions "
            << machine_.transactions().CountWaiting(fd()) << ", periodic I/O " << periodic_.size();
  for (const auto& [event_id, control] : machine_.events().GetControls(fd())) {
    LOG(INFO) << "  event 0x" << std::hex << event_id << ": control " << control;
  }
  for (const auto& [address, dma_fd] : enrolled_) {
    LOG(INFO) << "  buffer " << dma_fd << ": " << node_.DmaSizeFrom(address) << " bytes at 0x" << std::hex << address;
  }
  return 0;
}

int NodeClient::GetOpLevel(qmis_cmd_op_level& packet) {
  std::memset(packet.record, 0, sizeof(uint64_t));
  return 0;
}

// Power.

int NodeClient::Enable(qmis_cmd_header&) {
  const platform::MutexLock lock(mutex_);
  if (!std::exchange(powered_, true)) node_.AddPowerUser();
  return 0;
}

int NodeClient::Disable(qmis_cmd_header&) {
  ReleasePower();
  return 0;
}

void NodeClient::ReleasePower() {
  const platform::MutexLock lock(mutex_);
  if (std::exchange(powered_, false)) node_.RemovePowerUser();
  for (const Descriptor& fence : std::exchange(release_fences_, {})) SignalFence(fence.get(), 0);
}

int NodeClient::Suspend(qmis_cmd_header&) { return node_.Suspend(); }

int NodeClient::Resume(qmis_cmd_header&) { return node_.Resume(); }

int NodeClient::QueryState(qmis_cmd_device_state& packet) {
  packet.state = node_.state();
  return 0;
}

// Registers.

int NodeClient::Reset(qmis_cmd_register_io& packet) {
  node_.worker().Drain();  // no transaction that was triggered before the reset runs after it
  if (const platform::MutexLock lock(node_.model().mutex()); node_.AcceptsIo()) node_.model().Reset();
  return RegisterIo(packet);
}

int NodeClient::RegisterIo(qmis_cmd_register_io& packet) {
  return RunRegisterIo(packet.entries, packet.num_entries, false);
}

int NodeClient::RegisterIoSkippingErrors(qmis_cmd_register_io_skip_error& packet) {
  return RunRegisterIo(packet.entries, packet.num_entries, packet.skip_errors != 0);
}

int NodeClient::RunRegisterIo(uint64_t entries, uint32_t count, bool skip_errors) {
  if (count > 0 && entries == 0) return -EFAULT;
  return RunEntries(node_, {qmis_pointer<qmis_io_entry>(entries), count}, skip_errors);
}

// Buffers.

int NodeClient::Enroll(qmis_cmd_buffer_enroll& packet) {
  if (packet.dma_read == 0 && packet.dma_write == 0) return -EINVAL;
  const int64_t address = node_.memory().Map(packet.dma_fd);
  if (address < 0) return static_cast<int>(address);
  packet.dma_address = static_cast<uint64_t>(address);
  const platform::MutexLock lock(mutex_);
  enrolled_[static_cast<uint64_t>(address)] = packet.dma_fd;
  return 0;
}

int NodeClient::Disenroll(qmis_cmd_buffer_disenroll& packet) {
  const uint64_t address = packet.dma_address;
  const platform::MutexLock lock(mutex_);
  const auto found = enrolled_.find(address);
  if (found == enrolled_.end() || found->second != packet.dma_fd) return -ENOENT;
  enrolled_.erase(found);
  node_.Disenroll(address);
  return 0;
}

int NodeClient::PrepareCpuAccess(qmis_cmd_buffer_cpu_access&) { return 0; }  // the memory is coherent

int NodeClient::Allocate(qmis_cmd_buffer_allocate& packet) {
  if (packet.size == 0) return -EINVAL;
  if (packet.size > kLargestBuffer) return -ENOMEM;
  const uint64_t size = (packet.size + kPageSize - 1) / kPageSize * kPageSize;
  Descriptor memory(platform::AllocateDmaBuffer(node_.description().name.c_str(), size));
  if (!memory.valid()) return -ENOMEM;
  const bool in_cache = (packet.flags & QMIS_BUFFER_CACHE_PARTITION) != 0;
  const int32_t partition = in_cache ? machine_.partitions().Take() : CachePartitions::kNone;
  if (in_cache && partition == CachePartitions::kNone) return -ENOMEM;

  const platform::MutexLock lock(mutex_);
  machine_.partitions().Release(std::exchange(allocated_[memory.get()], partition));  // of one closed without freeing
  packet.size = size;
  packet.partition_id = partition;
  packet.dma_fd = memory.release();
  return 0;
}

int NodeClient::Free(qmis_cmd_buffer_free& packet) {
  const platform::MutexLock lock(mutex_);
  const auto allocation = allocated_.extract(+packet.dma_fd);
  if (allocation.empty()) return -ENOENT;
  machine_.partitions().Release(allocation.mapped());
  return 0;
}

// Events.

int NodeClient::GetEventControl(qmis_cmd_event_control_get& packet) {
  packet.control.control = machine_.events().GetControl(fd(), packet.control.event_id);
  return 0;
}

int NodeClient::SetEventControls(qmis_cmd_event_control_set& packet) {
  if (packet.num_controls > 0 && packet.controls == 0) return -EFAULT;
  const std::span controls(qmis_pointer<const qmis_event_control>(packet.controls), packet.num_controls);
  for (const qmis_event_control& entry : controls) {
    const DeviceNode* const source = machine_.FindById(qmis_event_device(entry.event_id));
    const bool enables_interrupt = (entry.control & (QMIS_EVENT_CONTROL_IRQ | QMIS_EVENT_CONTROL_IRQ_ONCE)) != 0;
    if (source == nullptr || (enables_interrupt && source != &node_)) return -EINVAL;
  }
  machine_.transactions().SetControls(fd(), controls);
  return 0;
}

int NodeClient::DequeueEvent(qmis_cmd_event_dequeue& packet) { return machine_.events().Dequeue(fd(), packet); }

int NodeClient::InjectEvent(qmis_cmd_header&) {
  machine_.events().PostTo(fd(), qmis_event_id(0, node_.description().id, QMIS_CODE_INJECTED));
  return 0;
}

// Transactions and periodic I/O.

int NodeClient::SubmitTransaction(qmis_cmd_transaction_info& packet) {
  return machine_.transactions().Submit(node_, fd(), packet.info);
}

int NodeClient::CancelTransaction(qmis_cmd_transaction_cancel& packet) {
  return machine_.transactions().Cancel(fd(), packet.transaction_id);
}

template <typename Packet>
int64_t NodeClient::StartPeriodicIo(Packet& packet) {
  const platform::MutexLock lock(mutex_);
  const int64_t id = next_periodic_id_++;
  auto runner = std::make_shared<PeriodicRunner>(node_, id);
  if (const int error = runner->Start(packet); error != 0) return error;
  periodic_.emplace(id, std::move(runner));
  return id;
}

int NodeClient::SubmitPeriodicIo(qmis_cmd_periodic_io& packet) {
  const int64_t id = StartPeriodicIo(packet);
  if (id < 0) return static_cast<int>(id);
  packet.periodic_io_id = id;
  return 0;
}

int NodeClient::SubmitSharedPeriodicIo(qmis_cmd_shared_periodic_io& packet) {
  const int64_t id = StartPeriodicIo(packet);
  if (id < 0) return static_cast<int>(id);
  packet.info.periodic_io_id = id;
  return 0;
}

int NodeClient::CancelPeriodicIo(qmis_cmd_periodic_io_cancel& packet) {
  const platform::MutexLock lock(mutex_);
  const auto entry = periodic_.extract(+packet.periodic_io_id);
  if (entry.empty()) return -ENOENT;
  entry.mapped()->Cancel();
  return 0;
}

// Clocks.

int NodeClient::UpdateClocks(qmis_cmd_list& packet) {
  if (packet.num_records > 0 && packet.records == 0) return -EFAULT;
  for (const qmis_clock& clock : std::span(qmis_pointer<const qmis_clock>(packet.records), packet.num_records)) {
    if (clock.index != 0) return -EINVAL;
    machine_.votes().SetDeviceClock(node_.description().id, clock.frequency);
  }
  return 0;
}

int NodeClient::UpdateQos(qmis_cmd_list& packet) {
  if (packet.num_records > 0 && packet.records == 0) return -EFAULT;
  const size_t record_size = QosRecordSize(packet.header.id);
  for (uint64_t i = 0; i < packet.num_records; ++i) {
    qmis_qos_setting setting{};
    std::memcpy(&setting, qmis_pointer<const std::byte>(packet.records) + i * record_size, record_size);
    machine_.votes().Vote(setting);
  }
  return 0;
}

int NodeClient::GetClockRate(qmis_cmd_get_clock_rate& packet) {
  packet.record.frequency = machine_.votes().Rate(packet.record.clock_family);
  return 0;
}

// Fences.

int NodeClient::CreateFence(qmis_cmd_fence& packet) {
  const platform::SyncFence fence = MakeFence();
  if (fence.fence_fd < 0) return -errno;
  packet.fence_fd = fence.fence_fd;
  packet.signal_fd = fence.signal_fd;
  return 0;
}

int NodeClient::GetReleaseFence(qmis_cmd_fence& packet) {
  const platform::SyncFence made = MakeFence();
  Descriptor fence(made.fence_fd);
  Descriptor signal(made.signal_fd);
  Descriptor kept = Descriptor::Duplicate(signal.get());
  if (!kept.valid()) return -EMFILE;
  packet.fence_fd = fence.release();
  packet.signal_fd = signal.release();
  const platform::MutexLock lock(mutex_);
  release_fences_.push_back(std::move(kept));
  return 0;
}

}  // namespace imaging_driver
