/*
 * Keeps the books on the buffers of one device: those enrolled for its DMA, and those that its
 * driver allocated. Requests go to the driver as packets through the command channel, and the
 * answer comes back in the same packet. Each kind has its own map or set, keyed by file
 * descriptor, under its own mutex. Undoing is left to the buffers: a cleanup attached to each one
 * disenrolls or frees it through a weak pointer to the table, so a buffer may outlive the table
 * without keeping it alive.
 */
#include "rezaz/qmis/buffer_table.h"

#include <linux/dma-buf.h>

#include <map>
#include <utility>

#include "fmt/format.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/qmis/dma_buf_report.h"
#include "rezaz/qmis/qmis_buffer.h"

namespace rezaz {
namespace {

constexpr Property<bool> kWarnOfManyBuffers{
    "vendor.camera.debug.enable_qmis_client_warning_logs", true,
    "the log warns of a device with many buffers (qmis_client_buffer_warning_count)"};
constexpr Property<int32_t> kManyBuffers{"vendor.camera.debug.qmis_client_buffer_warning_count", 320,
                                         "from how many buffers of one device on the log warns of them"};

constexpr int kTraceLevel = 5;

std::string_view AccessName(bool read, bool write) {
  if (read) return write ? "read-write" : "read-only";
  return write ? "write-only" : "none";
}

// The settings are read once and then hold for all devices. The comparison respects signs, so a
// negative count warns at every enrolment instead of turning into a huge limit.
bool IsWorthAWarning(size_t enrolled_buffers) {
  static const bool enable_warning_logs = kWarnOfManyBuffers.Get();
  static const int32_t count = kManyBuffers.Get();
  return enable_warning_logs && std::cmp_greater_equal(enrolled_buffers, count);
}

}  // namespace

// The table has to be owned by a shared_ptr. Otherwise the weak pointers in the cleanups are
// empty, and nothing is disenrolled or freed.
BufferTable::BufferTable(std::shared_ptr<CommandChannel> channel, std::string device_name,
                         std::unique_ptr<SyscallInterface> syscalls)
    : channel_(std::move(channel)), device_name_(std::move(device_name)), syscalls_(std::move(syscalls)) {}

// Returns the device address of the buffer's first byte. The table records the address of the
// whole descriptor, and the buffer's offset is added on the way out: base 0x10000 and offset 0x200
// give 0x10200. Several buffers can thus share one descriptor and one enrolment.
StatusOr<uint64_t> BufferTable::BufferEnrollImpl(const std::shared_ptr<Buffer>& buffer, bool dma_read, bool dma_write) {
  // An address of 0 stands for not enrolled. A known address is returned before the access flags
  // or the descriptor are looked at.
  const uint64_t known = buffer != nullptr ? buffer->GetEnrolledAddress(device_name_) : 0;
  if (known != 0) return known + buffer->GetOffset();
  if (!dma_read && !dma_write) return InvalidArgumentError("dma_read and dma_write cannot be false at the same time");
  const int fd = buffer != nullptr ? buffer->GetFd() : -1;
  if (fd < 0) return InvalidArgumentErrorBuilder() << "invalid fd: " << fd << " in: " << buffer;

  Enrolment enrolment{.size = buffer->GetSize(), .dma_read = dma_read, .dma_write = dma_write};
  {
    // Held across the driver call, so that two threads can't both find the descriptor missing and
    // enroll it twice.
    const MutexLock lock(enrolled_mutex_);
    if (const auto found = enrolled_fds_.find(fd); found != enrolled_fds_.end()) {
      const Enrolment& has = found->second;
      // An enrolment serves any request that needs no more than it grants. One made as read-write
      // also satisfies read-only; one made as read-only can't be widened and gives an error for
      // read-write.
      if ((has.dma_read || !dma_read) && (has.dma_write || !dma_write)) return has.dma_address + buffer->GetOffset();
      return AlreadyExistsError(fmt::format("Buffer with fd {} already enrolled as {}, cannot re-enroll as {}", fd,
                                            AccessName(has.dma_read, has.dma_write), AccessName(dma_read, dma_write)));
    }
    RETURN_IF_ERROR(EnrollWithKernel(fd, enrolment));
    enrolled_fds_.emplace(fd, enrolment);
    if (IsWorthAWarning(enrolled_fds_.size()))
      LOG(WARNING) << channel_->name() << " enrolled " << enrolled_fds_.size() << " buffers.";
  }
  // Reached only after a new enrolment, as the returns above leave earlier. So each enrolment has
  // one cleanup, which matters because disenrolling a descriptor twice is fatal.
  buffer->AddCleanup(
      [weak_table = weak_from_this(), fd](Buffer&) {
        if (const auto table = weak_table.lock()) table->BufferDisenroll(fd);
      },
      /*of_memory=*/true);
  return enrolment.dma_address + buffer->GetOffset();
}

// Fills in the device address of the enrolment. The caller holds enrolled_mutex_, which the report
// on failure needs, and adds the entry to the map only on success.
Status BufferTable::EnrollWithKernel(int fd, Enrolment& enrolment) {
  const PerfTrace trace(kTraceLevel, [&] { return channel_->name() + ": BufferEnrollImpl"; });
  qmis_cmd_buffer_enroll packet{{QMIS_CMD_ID_BUFFER_ENROLL}, fd, enrolment.dma_read, enrolment.dma_write};
  // Covers a failed exchange only. The driver's own verdict is in the return code, which is
  // examined further down so that the trace can record it first.
  RETURN_IF_ERROR(channel_->Exchange(packet.header)) << channel_->FailureText("BufferEnroll");
  enrolment.dma_address = packet.dma_address;
  const int32_t result = packet.header.ret_code;
  const PerfTrace outcome(kTraceLevel, [&] {
    return StrCat("QmisClient::BufferEnrollImpl", "(dev=", device_name_, " fd=", fd,
                  " rw=", enrolment.dma_read ? "r" : "", enrolment.dma_write ? "w" : "", " size=", enrolment.size,
                  " dma=", enrolment.dma_address, " ret=", result, ")");
  });
  syscalls_->Ioctl(fd, DMA_BUF_SET_NAME, const_cast<char*>(device_name_.c_str()));  // only for memory reports
  if (result == 0) return OkStatus();

  const Status status = StatusFromErrno(result, channel_->FailureText("BufferEnroll"));
  if (status.code() == StatusCode::kResourceExhausted) {
    LOG(ERROR) << status;
    LogEnrolledBuffers();
    // The exchange clears the flag while reading it, so repeated failures don't repeat this
    // report.
    if (print_dma_bufs_once_.exchange(false)) PrintCameraDmaBufs();
  }
  return status;
}

void BufferTable::BufferDisenroll(int fd) {
  const PerfTrace trace(kTraceLevel, [&] { return channel_->name() + ": BufferDisenroll"; });
  const MutexLock lock(enrolled_mutex_);
  const auto fd_iter = enrolled_fds_.find(fd);
  // A missing entry means that the bookkeeping is broken, so the process ends here.
  CHECK(fd_iter != enrolled_fds_.end()) << "Attempting to disenroll a buffer that was never enrolled";
  // Copied first, because erasing invalidates the iterator. The entry goes even if the driver then
  // refuses: the descriptor's number can be used again for another buffer, which must not find the
  // old address.
  const uint64_t address = fd_iter->second.dma_address;
  enrolled_fds_.erase(fd_iter);

  qmis_cmd_buffer_disenroll packet{{QMIS_CMD_ID_BUFFER_DISENROLL}, fd, address};
  const Status status = channel_->Exchange(packet.header);
  const int32_t result = packet.header.ret_code;
  const PerfTrace outcome(kTraceLevel, [&] {
    return StrCat("QmisClient::BufferDisenroll", "(dev=", device_name_, " fd=", fd, " dma=", address, " ret=", result,
                  ")");
  });
  if (status.ok() && result == 0) return;
  LOG(ERROR) << "Error when disenrolling buffer: fd = " << fd << ", DMA address: " << fmt::format("{:#x}", address)
             << ", " << channel_->name() << ", status: " << status << ", return code: " << result;
}

StatusOr<std::shared_ptr<Buffer>> BufferTable::MakeBuffer(uint64_t size, AllocationFlags flags,
                                                          const FenceFactory& fence_factory) {
  // Cached is the default; the flag turns it off.
  const bool cached = (flags & kAllocUncached) == 0;
  const bool secure = (flags & kAllocSecure) != 0;
  qmis_cmd_buffer_allocate packet{
      {QMIS_CMD_ID_BUFFER_ALLOCATE}, size, (cached ? QMIS_BUFFER_CACHED : 0) | (secure ? QMIS_BUFFER_SECURE : 0)};
  RETURN_IF_ERROR(AllocateWithKernel(packet));

  std::shared_ptr<Buffer> buffer;
  if (secure) {
    // The plus signs pass copies of the values, not references to the packet's fields, to the
    // forwarding parameters of make_shared.
    buffer = std::make_shared<SecureBuffer>(+packet.dma_fd, size, fence_factory);
  } else {
    const BufferProperties properties{.transport = BufferTransport::kDmaBuf,
                                      .cpu_access = true,
                                      .cached = cached ? BufferCached::kCached : BufferCached::kUncached};
    // Takes both the requested size and the one that the driver granted, which may be larger.
    buffer = std::make_shared<QmisBuffer>(+packet.dma_fd, size, +packet.size, properties, fence_factory);
  }
  FreeWith(*buffer);
  return buffer;
}

StatusOr<std::shared_ptr<CachePartition>> BufferTable::MakePartition(uint64_t size, int32_t partition_option,
                                                                     int32_t descriptor_option,
                                                                     const FenceFactory& fence_factory) {
  qmis_cmd_buffer_allocate packet{
      {QMIS_CMD_ID_BUFFER_ALLOCATE}, size, QMIS_BUFFER_CACHE_PARTITION, descriptor_option, partition_option};
  RETURN_IF_ERROR(AllocateWithKernel(packet));
  // A partition is given the granted size only; AllocateWithKernel has made sure that it is no
  // smaller than the requested one.
  auto partition = std::make_shared<CachePartition>(+packet.dma_fd, +packet.size, +packet.partition_id, fence_factory);
  FreeWith(*partition);
  return partition;
}

// Sends the packet and leaves the driver's answer in it. On success the descriptor is in
// allocated_fds_, and the caller has to attach the cleanup that frees it.
Status BufferTable::AllocateWithKernel(qmis_cmd_buffer_allocate& packet) {
  // Saved because the driver writes the granted size into the same field.
  const uint64_t requested_size = packet.size;
  const auto failure = [&] { return InternalErrorBuilder() << channel_->FailureText("Allocate"); };
  {
    const MutexLock lock(allocated_mutex_);
    RETURN_IF_ERROR(channel_->Exchange(packet.header)) << channel_->FailureText("Allocate");
    if (packet.header.ret_code != 0) return failure() << " return code : " << +packet.header.ret_code;
    if (packet.dma_fd < 0) return failure() << ": dma_fd=" << +packet.dma_fd;
    allocated_fds_.insert(+packet.dma_fd);
  }
  if (packet.size >= requested_size) return OkStatus();
  // Asking for 5000 bytes and getting 8192 is fine; getting 4096 ends here, and the buffer goes
  // back. This has to wait until the lock above is released, since FreeBuffer takes the same
  // mutex. The caller learns of the size, not of trouble with freeing.
  FreeBuffer(packet.dma_fd).IgnoreError();
  return failure() << ": size=" << +packet.size << ", requested_size=" << requested_size;
}

void BufferTable::FreeWith(Buffer& buffer) {
  buffer.AddCleanup(
      [weak_table = weak_from_this(), fd = buffer.GetFd()](Buffer&) {
        const auto table = weak_table.lock();
        if (table == nullptr) return;
        if (const Status status = table->FreeBuffer(fd); !status.ok())
          LOG(ERROR) << "Error while trying to free: " << fd << ", " << status << ", in " << table->channel_->name();
      },
      /*of_memory=*/true);
}

// The descriptor is closed also when the driver refuses: nobody could close it later.
Status BufferTable::FreeBuffer(int fd) {
  if (fd < 0) return InvalidArgumentError(StrCat("invalid FD: ", fd));
  const MutexLock lock(allocated_mutex_);
  // Erasing comes first and also serves as the check: a second call for the same descriptor, or
  // one for a foreign descriptor, stops here and closes nothing.
  if (allocated_fds_.erase(fd) == 0)
    return FailedPreconditionError(
        StrCat("Attemption to free QMIS buffer: fd = ", fd, ", but not found in allocated fd set"));
  qmis_cmd_buffer_free packet{{QMIS_CMD_ID_BUFFER_FREE}, fd};
  const Status sent = channel_->Exchange(packet.header);
  const int closed = syscalls_->Close(fd);

  const auto text = [&] { return StrCat("Error when freeing QMIS buffer: fd = ", fd, ", ", channel_->name()); };
  // Errors are reported only after closing, the first cause first: the exchange, the driver's
  // code, then the close.
  RETURN_IF_ERROR(sent) << text();
  if (packet.header.ret_code != 0) return InternalError(StrCat(text(), " return code: ", +packet.header.ret_code));
  if (closed != 0) return InternalError(StrCat("Error trying to close fd: ", fd, ", close returned: ", closed));
  return OkStatus();
}

void BufferTable::DumpEnrolledBuffers() const {
  const MutexLock lock(enrolled_mutex_);
  LogEnrolledBuffers();
}

// Takes no lock itself, because EnrollWithKernel calls it with enrolled_mutex_ already held;
// DumpEnrolledBuffers locks for callers from outside.
void BufferTable::LogEnrolledBuffers() const {
  // Ordered by size, so the report runs from small to large. Three buffers of 4096 and one of 8192
  // make two lines and a total of 20480.
  std::map<uint64_t, int> count_by_size;
  uint64_t total = 0;
  for (const auto& [fd, enrolment] : enrolled_fds_) {
    ++count_by_size[enrolment.size];
    total += enrolment.size;
  }
  const ReportFrame frame;
  LOG(INFO) << "Enrolled buffers for " << channel_->name() << ":";
  for (const auto& [size, count] : count_by_size) LOG(INFO) << "- Size: " << size << " Count: " << count;
  LOG(INFO) << "Total number of buffers : " << enrolled_fds_.size();
  LOG(INFO) << "Total enrolled memory   : " << total << " B";
}

// An enrolled buffer belongs to someone else, who may keep it; the kernel unmaps it when the device is closed.
void BufferTable::CheckReleased() const {
  // The lock lives only as long as the if statement, so the two mutexes are never held together
  // here.
  if (const MutexLock lock(enrolled_mutex_); !enrolled_fds_.empty()) {
    LOG(WARNING) << channel_->name() << " buffers still enrolled at destruction of QMIS client";
  }
  const MutexLock lock(allocated_mutex_);
  // Unlike an enrolled buffer, an allocated one that is left over ends the process.
  CHECK(allocated_fds_.empty()) << channel_->name()
                                << " allocated buffer list not empty at destruction of QMIS client, "
                                << "buffers should clear themselves on destruction";
}

}  // namespace rezaz
