// The client's creation, power, buffers, clocks and diagnosis. Registers, events, transactions and periodic I/O have
// files of their own.
#include "rezaz/qmis/qmis_client.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <utility>

#include "platform/android/task_profiles.h"
#include "rezaz/api/profiling/camera_perfetto_data_source.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/memory/heap_allocator.h"
#include "rezaz/memory/recycling_allocator.h"
#include "rezaz/qmis/buffer_table.h"
#include "rezaz/qmis/command_channel.h"
#include "rezaz/qmis/device/real_device.h"
#include "rezaz/qmis/transaction_builder.h"

namespace rezaz {
namespace {

// Off by default, and GetOpLevel then fails before it sends a command.
constexpr Property<bool> kOpLevelDebugging{"vendor.camera.debug.qmis_op_level_debugging_enable", false,
                                           "no effect: nothing asks for the driver's operating levels"};

constexpr int kTraceLevel = 5;
// Types 0 to 7 are accepted; GetDeviceInfo refuses 8 and above.
constexpr uint32_t kNumDeviceTypes = 8;
// ReadFeatures makes one read of at most this many bytes, so any features beyond it go unnoticed.
constexpr size_t kMaxFeatureText = 4095;
// DeviceEnable waits at most this often: five aborts in a row can still be cleared, a sixth makes
// it give up.
constexpr int kMaxStaleAborts = 6;

// strnlen stops at the end of the field, so a name that fills it without a terminating zero is
// still read correctly.
std::string FromNameField(const char (&field)[QMIS_MAX_NAME_LENGTH]) { return {field, strnlen(field, sizeof(field))}; }

void RaiseKernelThread(int32_t pid, std::string_view work, const std::string& device_name) {
  constexpr uid_t kKernelThreadUid = 2;
  // A negative pid means there is no thread to raise and returns quietly. A failure to set the
  // profile is only logged, so device creation goes on without it.
  if (pid < 0 || SetProcessProfiles(kKernelThreadUid, pid, {"CameraServiceCapacity"})) return;
  LOG(WARNING) << "Unable to set kthread " << work << " task profile for pid: " << pid << " for device " << device_name;
}

// Lines without the prefix are skipped, and each token is split at its first '='. For example,
// "features: a=1 b" gives a the value "1" and b an empty one. If a name occurs twice, the later
// value wins. Keys and values are copies, so the text may go away afterwards.
absl::flat_hash_map<std::string, std::string> ParseFeatures(std::string_view text) {
  constexpr std::string_view kPrefix = "features: ";
  absl::flat_hash_map<std::string, std::string> features;
  for (const std::string_view line : StrSplit(text, '\n')) {
    if (!line.starts_with(kPrefix)) continue;
    for (const std::string_view token : StrSplit(line.substr(kPrefix.size()), ' ')) {
      const size_t equals = token.find('=');
      features[std::string(token.substr(0, equals))] = equals == std::string_view::npos ? "" : token.substr(equals + 1);
    }
  }
  return features;
}

}  // namespace

// Creation.

StatusOr<std::unique_ptr<QmisClient>> QmisClient::Create(std::unique_ptr<Device> device, std::string name,
                                                         uint32_t io_entry_cache_count, SyscallFactory syscalls) {
  if (device == nullptr) return InvalidArgumentError("Device is null");
  Status status;
  // A constructor cannot return an error, so it reports through `status`. On failure the partly
  // built client is destroyed on the way out, and its destructor has to cope with whatever
  // Initialize had not yet set.
  std::unique_ptr<QmisClient> client(
      new QmisClient(std::move(device), std::move(name), io_entry_cache_count, std::move(syscalls), &status));
  RETURN_IF_ERROR(status) << "QmisClient creation failed";
  return client;
}

StatusOr<std::unique_ptr<QmisClient>> QmisClient::Create(const RealDeviceFactory& factory, const std::string& path,
                                                         int access_mode, std::string name,
                                                         uint32_t io_entry_cache_count, SyscallFactory syscalls) {
  ASSIGN_OR_RETURN(std::unique_ptr<Device> device, factory.Open(path, access_mode));
  return Create(std::move(device), std::move(name), io_entry_cache_count, std::move(syscalls));
}

// An empty `syscalls` selects MakeSyscallInterface. The object is usable only if `*status` is OK
// afterwards.
QmisClient::QmisClient(std::unique_ptr<Device> device, std::string name, uint32_t io_entry_cache_count,
                       SyscallFactory syscalls, Status* status, bool skip_device_info)
    : Allocator({}, GetSoftwareFenceFactory()),
      syscall_factory_(syscalls ? std::move(syscalls) : MakeSyscallInterface) {
  *status = Initialize(std::move(device), name, io_entry_cache_count, skip_device_info);
}

QmisClient::~QmisClient() {
  // The table is null if Initialize failed before it got that far, for example when the device
  // gave no information.
  if (buffers_ != nullptr) buffers_->CheckReleased();
}

// The order matters: the device information supplies the name for the channel, the buffer table
// works through the channel, and ReadFeatures needs the device that the channel has taken over.
// With skip_device_info, fixed values stand in for the driver's answer and no command is sent for
// them.
Status QmisClient::Initialize(std::unique_ptr<Device> device, std::string_view name, uint32_t io_entry_cache_count,
                              bool skip_device_info) {
  if (device == nullptr) return InvalidArgumentError("Device is null");
  StatusOr<QmisDeviceInfo> info =
      skip_device_info ? QmisDeviceInfo{1, QmisDeviceType::kI2c, "mock"} : GetDeviceInfo(*device);
  if (!info.ok()) {
    return InvalidArgumentErrorBuilder().Log(android::base::ERROR)
           << "Failed to get QMIS Device info" << (name.empty() ? "" : " of ") << name << ": " << info.status();
  }
  info_ = *std::move(info);
  // A device "mcsc" opened under the name "cam" is called "QmisClient(mcsc|cam)" in messages;
  // without a name it is "QmisClient(mcsc)".
  channel_ = std::make_shared<CommandChannel>(std::move(device),
                                              StrCat("QmisClient(", info_.name, name.empty() ? "" : "|", name, ")"));
  buffers_ = std::make_shared<BufferTable>(channel_, info_.name, syscall_factory_());
  RETURN_IF_ERROR(MakeIoEntryAllocator(io_entry_cache_count));
  if (info_.name.empty()) return InvalidArgumentError("Device name is invalid");
  return ReadFeatures();
}

// Works on the bare device because it runs before channel_ exists. Success of the exchange only
// means that the packet went through; the driver's own verdict is in ret_code, and the values it
// filled in are checked before they are used.
StatusOr<QmisDeviceInfo> QmisClient::GetDeviceInfo(Device& device) {
  // If the driver leaves the type untouched, -1 becomes a huge unsigned number in the check below
  // and is refused.
  qmis_cmd_device_info packet{.header = {QMIS_CMD_ID_DEVICE_INFO}, .type = -1};
  RETURN_IF_ERROR(ExchangeCommand(device, packet.header));
  QmisDeviceInfo info{static_cast<int32_t>(packet.device_id), static_cast<QmisDeviceType>(packet.type),
                      FromNameField(packet.name)};
  const auto failure = [&] { return InternalErrorBuilder() << "GetDeviceInfo failed for " << info.name; };
  if (packet.header.ret_code != 0) return failure() << " return code: " << +packet.header.ret_code;
  if (static_cast<uint32_t>(packet.type) >= kNumDeviceTypes)
    return InvalidArgumentError(StrCat("Invalid device type: ", +packet.type));
  // Both counts come from the driver and set the length of the spans below, so they have to be
  // checked before the arrays are walked.
  if (packet.num_clocks > QMIS_MAX_CLOCKS || packet.num_blocks > QMIS_MAX_REGISTER_BLOCKS) {
    return failure() << ": " << +packet.num_clocks << " clocks and " << +packet.num_blocks << " register blocks";
  }
  RaiseKernelThread(packet.transaction_thread_pid, "transaction", info.name);
  RaiseKernelThread(packet.periodic_io_thread_pid, "periodic io", info.name);

  // Clocks are filed under their own index, not in the order received, so that a caller's index
  // finds the right one. With three clocks the indexes 0 to 2 pass; the unsigned cast turns a
  // negative index into a large one, which fails as well.
  info.clocks.resize(packet.num_clocks);
  for (const qmis_clock& clock : std::span(packet.clocks, packet.num_clocks)) {
    if (static_cast<uint32_t>(clock.index) >= packet.num_clocks) return failure() << ": clock index " << +clock.index;
    info.clocks[clock.index] = clock;
  }
  // Only block devices report register blocks; for other types the map stays empty.
  if (info.type != QmisDeviceType::kBlock) return info;
  for (const qmis_register_block& block : std::span(packet.blocks, packet.num_blocks))
    info.register_blocks.emplace(FromNameField(block.name), block);
  return info;
}

Status QmisClient::MakeIoEntryAllocator(uint32_t cache_count) {
  // Both vector allocators below draw on this one recycler, so I/O entries and per-device entries
  // share its quota of cache_count items.
  ASSIGN_OR_RETURN(
      const std::shared_ptr<Allocator> recycler,
      RecyclingAllocator::Create(StrCat("IoEntryRezazAllocator(", info_.name, ")"),
                                 std::make_shared<HeapAllocator>("IoEntryRezazAllocatorHeapAllocator"),
                                 ItemQuota{static_cast<int32_t>(cache_count)}, /*clear_proxy_option=*/true));
  io_entry_allocator_ = VectorAllocator<qmis_io_entry>(recycler);
  device_io_entry_allocator_ = VectorAllocator<qmis_device_io_entries>(recycler);
  return OkStatus();
}

// Learns from the driver's feature text which forms of the commands it speaks.
Status QmisClient::ReadFeatures() {
  std::string text(kMaxFeatureText, '\0');
  const StatusOr<int64_t> size = device().Read(text.data(), text.size());
  if (!size.ok()) {
    LOG(ERROR) << "Failed to read features for " << info_.name;
    return size.status();
  }
  // Keeps the text up to the first zero byte, but looks no further than the bytes actually read. A
  // read of 10 bytes with a zero at position 7 leaves 7 characters. The clamp keeps an odd size
  // from reaching outside the buffer.
  text.resize(strnlen(text.data(), std::clamp<int64_t>(*size, 0, text.size())));
  features_ = ParseFeatures(text);
  has_error_event_ids_ = features_.contains("error-event-id");

  const StatusOr<int32_t> qos_version = GetQosVersion();
  // A bad version is no reason to fail: has_current_qos_ stays false, and UpdateQosRequirements
  // starts with an older form.
  if (!qos_version.ok()) LOG(WARNING) << qos_version.status();
  has_current_qos_ = qos_version.ok() && *qos_version == QMIS_CMD_ID_UPDATE_QOS;

  const StatusOr<int32_t> version = GetTransactionInfoVersion();
  // An unknown version counts as an old one here.
  legacy_fences_ = !version.ok() || *version < QMIS_CMD_ID_TRANSACTION_SUBMIT_V5;
  // A mock device may lack the submit feature, so it leaves with submit_transaction_ unset. The
  // flags above are set before this return and therefore hold for mocks too.
  if (device().GetDevicePlatformType() == Device::DevicePlatformType::kMock) return OkStatus();
  const StatusOr<TransactionSubmitFunction> submit =
      version.ok() ? GetTransactionSubmitFunction(*version) : version.status();
  // For a real device a missing, malformed or unsupported version ends creation, since there would
  // be no way to submit a transaction.
  if (!submit.ok()) {
    LOG(ERROR) << "Failed to get a transaction submit function for the QmisClient. status=" << submit.status()
               << " read_string='" << text << "'";
    return submit.status();
  }
  submit_transaction_ = *submit;
  return OkStatus();
}

// The feature's value is the command id itself, written as a decimal number. Only the lower bound
// is checked here; whether a submit function exists for a newer id is up to
// GetTransactionSubmitFunction.
StatusOr<int32_t> QmisClient::GetTransactionInfoVersion() const {
  const auto feature = features_.find("transaction-info-submit");
  if (feature == features_.end()) return UnavailableError("Feature transaction-info-submit not available.");
  int32_t version = 0;
  if (!SimpleAtoi(feature->second, &version))
    return InternalError("Invalid integer format for transaction-info-submit feature.");
  if (version < int32_t{QMIS_CMD_ID_TRANSACTION_SUBMIT_V0})
    return OutOfRangeError(StrCat("Transaction info version=", version, " outside of supported range."));
  return version;
}

StatusOr<int32_t> QmisClient::GetQosVersion() const {
  const auto feature = features_.find("dpm-qos-update");
  // A driver that does not mention the feature is taken to speak the current form. A value that is
  // present but malformed or out of range is an error, which ReadFeatures turns into the older
  // forms.
  int32_t version = QMIS_CMD_ID_UPDATE_QOS;
  if (feature != features_.end() && !SimpleAtoi(feature->second, &version))
    return InternalError("Invalid integer format for dpm-qos-update feature.");
  if (version < int32_t{QMIS_CMD_ID_UPDATE_QOS_V2} || version > int32_t{QMIS_CMD_ID_UPDATE_QOS}) {
    return OutOfRangeError(StrCat("DPM Qos version=", version, " outside of supported range."));
  }
  return version;
}

Device& QmisClient::device() const { return channel_->device(); }

QmisDeviceType QmisClient::GetDeviceType() const { return info_.type; }

std::string QmisClient::GetInstanceName() const { return channel_->name(); }

std::string QmisClient::DebugStr() const {
  return BuildRezazDebugStr("QmisClient", {{"instance_name", channel_->name()}});
}

void QmisClient::DumpState(std::ostream& os) { os << "QmisClient\n"; }

IoEntryVec QmisClient::NewIoEntryList() const { return {.entries = IoEntries(io_entry_allocator_)}; }

// Both vectors get the recycling allocators, so the storage of finished transactions can serve
// later ones.
Transaction QmisClient::NewTransaction() const {
  return {.entries = NewIoEntryList(),
          .device_io_entries = decltype(Transaction::device_io_entries)(device_io_entry_allocator_)};
}

TransactionBuilder QmisClient::CreateTransactionBuilder() { return TransactionBuilder(this); }

// Power.

Status QmisClient::DeviceEnable() {
  const PerfTrace trace(kTraceLevel, [&] { return channel_->name() + ": DeviceEnable"; });
  RETURN_IF_ERROR(channel_->Send("DeviceEnable", QMIS_CMD_ID_DEVICE_ENABLE));
  // An abort that nobody waited for would end the first wait of the new run.
  for (int i = 0; i < kMaxStaleAborts; ++i) {
    // The wait has zero length, so it never blocks. An abort means there may be another behind it,
    // so it tries again; any other outcome, a timeout included, ends the search.
    if (device().Wait(Device::kReadable, ZeroDuration()).code() == StatusCode::kAborted) continue;
    buffers_->ArmDmaBufReport();
    return OkStatus();
  }
  // The device is already on at this point, so it is switched off before the failure is returned.
  // The qualified name calls this class's own version even where a subclass overrides it.
  QmisClient::DeviceDisable();
  return InternalError("Device unable to clear abort signals");
}

void QmisClient::DeviceDisable() {
  qmis_cmd_header packet{QMIS_CMD_ID_DEVICE_DISABLE};
  // There are two ways to fail, the exchange itself and the driver's return code. The method
  // returns nothing, so both can only be logged.
  const Status status = channel_->Exchange(packet);
  if (status.ok() && packet.ret_code == 0) return;
  LOG(ERROR) << channel_->FailureText("DeviceDisable") << " status " << status << ", return code: " << packet.ret_code;
}

Status QmisClient::DeviceSuspend() {
  const PerfTrace trace(kTraceLevel, [&] { return channel_->name() + ": DeviceSuspend"; });
  return channel_->Send("DeviceSuspend", QMIS_CMD_ID_DEVICE_SUSPEND);
}

Status QmisClient::DeviceResume() {
  const PerfTrace trace(kTraceLevel, [&] { return channel_->name() + ": DeviceResume"; });
  return channel_->Send("DeviceResume", QMIS_CMD_ID_DEVICE_RESUME);
}

int32_t QmisClient::GetDeviceState() {
  qmis_cmd_device_state packet{{QMIS_CMD_ID_DEVICE_STATE}};
  // The state is looked at only after a successful command. A failed command and a value beyond
  // the last known state both come out as -1.
  const bool known = channel_->Send("GetDeviceState", packet.header).ok() && packet.state <= QMIS_DEVICE_SUSPENDED;
  return known ? static_cast<int32_t>(packet.state) : -1;
}

StatusOr<int64_t> QmisClient::GetCurrentTime() {
  qmis_cmd_time packet{{QMIS_CMD_ID_TIME_QUERY}};
  RETURN_IF_ERROR(channel_->Send("GetCurrentTime", packet.header));
  return +packet.time_ns;
}

// Buffers.

StatusOr<uint64_t> QmisClient::BufferEnroll(const std::shared_ptr<Buffer>& buffer, bool dma_read, bool dma_write) {
  StatusOr<uint64_t> address = buffers_->BufferEnrollImpl(buffer, dma_read, dma_write);
  // A failure starts a trace capture, and the error still goes to the caller unchanged.
  if (!address.ok()) CameraPerfettoDataSource::ActivateTraceTrigger("android.hardware.camera.buffer-enroll-failure");
  return address;
}

StatusOr<uint64_t> QmisClient::BufferEnrollReadOnly(const std::shared_ptr<Buffer>& buffer) {
  // Goes straight to the table instead of through BufferEnroll, so that a failure fires only the
  // read-only trigger.
  StatusOr<uint64_t> address = buffers_->BufferEnrollImpl(buffer, /*dma_read=*/true, /*dma_write=*/false);
  if (!address.ok())
    CameraPerfettoDataSource::ActivateTraceTrigger("android.hardware.camera.buffer-enroll-readonly-failure");
  return address;
}

void QmisClient::DumpEnrolledBuffers() const { buffers_->DumpEnrolledBuffers(); }

void QmisClient::BufferCpuAccess(const HwBuffer& buffer, bool begin, uint32_t offset, uint32_t length,
                                 BufferAccessMode mode) {
  // A mode that is neither kRead nor kWrite counts as both. Beginning matters only if the CPU will
  // read, ending only if it has written: a kWrite access sends just the end command, a kRead
  // access just the begin command.
  const bool read = mode != BufferAccessMode::kWrite;
  const bool write = mode != BufferAccessMode::kRead;
  if (begin ? !read : !write) return;  // nothing to invalidate, or nothing to flush
  qmis_cmd_buffer_cpu_access packet{
      {QMIS_CMD_ID_BUFFER_CPU_ACCESS}, buffer.GetFd(), begin, read, write, 0, offset, length};
  const Status status = channel_->Exchange(packet.header);
  if (status.ok() && packet.header.ret_code == 0) return;
  LOG(ERROR) << channel_->name() << " error when preparing for CPU " << (begin ? "[BEGIN]" : "[END]")
             << " access to buffer: fd = " << buffer.GetFd() << ", status: " << status
             << ", return code: " << packet.header.ret_code;
}

// With an image format, each of its buffer sizes gets a buffer of its own; without one, there is a
// single buffer of the requested size. If one of them fails, the early return drops the vector and
// its references to the buffers made so far.
StatusOr<Allocation> QmisClient::Allocate(const AllocationSpec& spec, const AllocationLogMetadata&, SourceLocation) {
  constexpr AllocationFlags kSupportedFlags = kAllocUncached | kAllocSecure;
  ASSIGN_OR_RETURN(const AllocationFlags flags, spec.GetFlags(), "QmisClient expects allocation flags");
  // Has to come before the size is dereferenced in the loop below.
  RETURN_IF_ERROR(spec.CheckSizeAvailable()) << "QmisClient requires a specified size";
  // One bit outside the two supported flags is enough to refuse the request; nothing has been
  // allocated yet.
  if ((flags & ~kSupportedFlags) != 0)
    return FailedPreconditionError(
        fmt::format("QmisClient only supports flags: 0x{:x}, received: 0x{:x}", kSupportedFlags, flags));

  const ImageFormat* const format = spec.image_format();
  std::vector<std::shared_ptr<Buffer>> buffers;
  for (const uint64_t size : format != nullptr ? format->GetBufferSizes() : std::vector{*spec.GetSize()}) {
    ASSIGN_OR_RETURN(buffers.emplace_back(), buffers_->MakeBuffer(size, flags, FenceFactoryFor(spec)),
                     "Error allocating buffer for: " << spec << " in: " << channel_->name());
  }
  return Allocation(std::move(buffers), format != nullptr ? std::optional(*format) : std::nullopt);
}

StatusOr<std::shared_ptr<CachePartition>> QmisClient::AllocateBuffer(uint64_t size) {
  return AllocateBuffer(size, 0, 0);
}

StatusOr<std::shared_ptr<CachePartition>> QmisClient::AllocateBuffer(uint64_t size, int32_t partition_option,
                                                                     int32_t descriptor_option) {
  return buffers_->MakePartition(size, partition_option, descriptor_option, done_fence_factory());
}

// Clocks.

Status QmisClient::UpdateClocks(const std::vector<ClockSetting>& settings) {
  // Every index is checked before anything is sent, so one bad setting leaves all clocks as they
  // were.
  for (const ClockSetting& setting : settings) {
    if (static_cast<uint32_t>(setting.index) >= info_.clocks.size())
      return InvalidArgumentError(StrCat("Invalid clock index ", +setting.index));
  }
  // The packet holds only the address of the settings, so the vector must stay alive until Send
  // returns.
  qmis_cmd_list packet{{QMIS_CMD_ID_UPDATE_CLOCKS}, qmis_address(settings.data()), settings.size()};
  return channel_->Send("UpdateClocks", packet.header);
}

Status QmisClient::UpdateQosRequirements(const std::vector<QosSetting>& settings) {
  // Newest first. An older record is the beginning of the current one.
  static constexpr std::pair<qmis_cmd_id, size_t> kVersions[] = {
      {QMIS_CMD_ID_UPDATE_QOS, sizeof(QosSetting)},
      {QMIS_CMD_ID_UPDATE_QOS_V3, offsetof(QosSetting, reserved_b)},
      {QMIS_CMD_ID_UPDATE_QOS_V2, offsetof(QosSetting, tag)},
  };
  Status status;
  // Starts at V3 if the driver is not known to speak the current form. Only -ENOSYS leads on to
  // the next older form; success or any other return code ends the loop. If even the last form is
  // unknown, its status is what the caller gets.
  for (const auto& [id, record_size] : std::span(kVersions).subspan(has_current_qos_ ? 0 : 1)) {
    std::vector<std::byte> records(settings.size() * record_size);
    // Older records are shorter, so the settings cannot be sent as they lie in memory. They are
    // packed without gaps: with a record size of 24, the third one would begin at byte 48.
    for (size_t i = 0; i < settings.size(); ++i) std::memcpy(&records[i * record_size], &settings[i], record_size);
    qmis_cmd_list packet{{id}, qmis_address(records.data()), settings.size()};
    status = channel_->Send("UpdateQosRequirements", packet.header);
    if (packet.header.ret_code != -ENOSYS) break;
  }
  return status;
}

Status QmisClient::GetClockRate(QosSetting& record) {
  // Only the clock family is taken from the caller's record, and only the frequency is written
  // back. On failure the record stays untouched.
  qmis_cmd_get_clock_rate packet{{QMIS_CMD_ID_GET_CLOCK_RATE},
                                 {.clock_family = record.clock_family, .tag = {'I', 'N', 'V', 'A'}}};
  RETURN_IF_ERROR(channel_->Send("GetClockRate", packet.header));
  record.frequency = packet.record.frequency;
  return OkStatus();
}

// Diagnosis.

Status QmisClient::GetOpLevel(OpLevelRecord& record) {
  if (!kOpLevelDebugging.Get()) return InternalError("Op Level Debugging is disabled");
  qmis_cmd_op_level packet{{QMIS_CMD_ID_GET_OP_LEVEL}};
  // The whole record goes to the driver, but only its first eight elements are copied back, and
  // only on success.
  std::ranges::copy(record, packet.record);
  RETURN_IF_ERROR(channel_->Send("GetOpLevel", packet.header));
  std::copy_n(packet.record, sizeof(uint64_t), record.begin());
  return OkStatus();
}

Status QmisClient::Echo(const std::string& message, bool flag) {
  // The message is passed by address and length, without its terminating zero, so it must outlive
  // the call to Send.
  qmis_cmd_echo packet{{QMIS_CMD_ID_ECHO}, message.size(), qmis_address(message.data()), flag};
  return channel_->Send("Qmis echo", packet.header);
}

void QmisClient::SetIoHistoryDump(bool on) { io_history_dump_ = on; }

Status QmisClient::DumpDebugState() { return channel_->Send("DumpDebugState", QMIS_CMD_ID_DUMP_DEBUG_STATE); }

}  // namespace rezaz
