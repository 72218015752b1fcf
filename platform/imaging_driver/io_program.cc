/*
 * Executes lists of register operations on the blocks that a device node can reach. RunEntries
 * works directly on the caller's entries, while IoProgram keeps a copy made by Load, runs it later
 * and collects what was read in IoResults, from which EventPayload builds one message. Both ways
 * go through EntryRunner, which finds the owner of a block, holds its lock from entry to entry and
 * gives it up to sleep. Errors are negative errno values.
 */
#include "platform/imaging_driver/io_program.h"

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstring>
#include <mutex>
#include <thread>

#include "platform/imaging_driver/device_node.h"
#include "platform/imaging_driver/held_time.h"
#include "platform/imaging_driver/models/sensor.h"
#include "platform/thread/mutex.h"

namespace imaging_driver {
namespace {

constexpr std::chrono::microseconds kPollInterval(50);
constexpr std::chrono::milliseconds kShortestHeldWait(2);
constexpr uint64_t kLongestDelay = 1'000'000'000;  // in either unit; more would overflow the clock

// The by-speed forms differ on a real bus only.
uint32_t PlainType(uint32_t type) {
  // Relies on the by-speed types having the order of the plain ones, which must start at 0 with
  // QMIS_IO_READ.
  if (type >= QMIS_IO_READ_BY_SPEED && type <= QMIS_IO_WRITE_BYTES_BY_SPEED) return type - QMIS_IO_READ_BY_SPEED;
  return type == QMIS_IO_POLL_SHORT ? QMIS_IO_POLL : type;
}

uint64_t WaitMicroseconds(const qmis_io_entry& entry) {
  uint64_t microseconds = 0;
  // The time lies across the entry's ordinary fields, so it is copied out bytewise, whatever its
  // alignment.
  std::memcpy(&microseconds, reinterpret_cast<const std::byte*>(&entry) + QMIS_IO_WAIT_TIME_OFFSET, sizeof(uint64_t));
  return microseconds;
}

// Runs entries one after the other and keeps the lock of the block's owner between them.
class EntryRunner {
 public:
  // The register size is both the width of a write and the step of a byte transfer: 1 on I2C,
  // otherwise 4.
  explicit EntryRunner(DeviceNode& node)
      : node_(node), register_size_(node.description().type == DeviceType::kI2c ? 1 : sizeof(uint32_t)) {}

  int Run(qmis_io_entry& entry) {
    const uint32_t type = PlainType(entry.type);
    // The types handled before Select touch no register, so their block and offset may hold
    // anything.
    if (type == QMIS_IO_IGNORE) return 0;
    if (type == QMIS_IO_WAIT) return Wait(entry);
    if (type == QMIS_IO_WRITE_TO_BUFFER) return -ENOSYS;
    if (const int error = Select(entry); error != 0) return error;

    const auto offset = static_cast<uint32_t>(entry.offset);
    switch (type) {
      // The result goes into the entry itself, which for RunEntries is the caller's.
      case QMIS_IO_READ: entry.value = Read(offset); return 0;
      case QMIS_IO_WRITE: Write(offset, entry.value); return 0;
      // Bits outside the mask keep their state: 0xF0 with mask 0x0F and value 0x35 becomes 0xF5.
      // The lock is held across both accesses.
      case QMIS_IO_MODIFY: Write(offset, (Read(offset) & ~entry.mask) | (entry.value & entry.mask)); return 0;
      case QMIS_IO_READ_BYTES:
      case QMIS_IO_WRITE_BYTES: return TransferBytes(entry, type == QMIS_IO_WRITE_BYTES);
      case QMIS_IO_POLL: return Poll(entry);
      case QMIS_IO_READ_ASSERT: return Matches(entry) ? 0 : -EIO;
      default: return -EINVAL;
    }
  }

 private:
  // Must succeed before any access to a register, and again after each Sleep. Changing to another
  // block of the same node keeps the lock.
  int Select(const qmis_io_entry& entry) {
    if (entry.offset >= RegisterBank::kSize) return -EINVAL;
    if (lock_ && entry.block == block_) return 0;
    const DeviceNode::BlockOwner owner = node_.FindBlock(entry.block);
    if (owner.node == nullptr) return -EINVAL;
    if (!lock_ || owner.node != owner_.node) {
      // The old lock goes first, since holding two could deadlock with a runner that takes them in
      // the opposite order.
      lock_.reset();
      lock_.emplace(owner.node->mutex());
    }
    block_ = entry.block;
    owner_ = owner;
    // Asked with the lock held, because the node may have stopped accepting while it was free.
    if (node_.AcceptsIo()) return 0;
    // If the lock stayed, the next entry for this block would return early above and skip the
    // test; RunEntries may go on after an error.
    lock_.reset();
    return -ENODEV;
  }

  uint32_t Read(uint32_t offset) {
    DeviceModel& model = owner_.node->model();
    model.mutex().AssertHeld();  // by lock_
    return model.ReadRegister(owner_.block, offset);
  }

  void Write(uint32_t offset, uint64_t value) {
    // On I2C only the low 8 bits are written: 0x1234 becomes 0x34.
    const uint32_t bits = register_size_ == 1 ? static_cast<uint8_t>(value) : static_cast<uint32_t>(value);
    DeviceModel& model = owner_.node->model();
    model.mutex().AssertHeld();  // by lock_
    model.WriteRegister(owner_.block, offset, bits);
  }

  bool Matches(const qmis_io_entry& entry) {
    // The XOR leaves the differing bits, of which the mask picks those that matter. A mask of 0
    // always matches.
    return ((Read(static_cast<uint32_t>(entry.offset)) ^ entry.value) & entry.mask) == 0;
  }

  // In these entries `value` is the size in bytes and `mask` the address of the caller's buffer.
  int TransferBytes(const qmis_io_entry& entry, bool write) {
    const uint64_t size = entry.value;
    const bool fixed_address = write && (entry.extra & 0xFF) == 1;
    // Select has made sure that the offset is below kSize, so the subtraction cannot wrap, whereas
    // offset plus size could.
    if (size > RegisterBank::kSize - entry.offset) return -EINVAL;
    if (size > 0 && entry.mask == 0) return -EFAULT;
    auto* const bytes = qmis_pointer<std::byte>(entry.mask);
    for (uint64_t done = 0; done < size; done += register_size_) {
      const auto offset = static_cast<uint32_t>(entry.offset + (fixed_address ? 0 : done));
      // The last piece may be shorter: 6 bytes in registers of 4 go as 4 and 2, and a write fills
      // the rest with zeros.
      const size_t count = std::min(register_size_, size - done);
      uint32_t value = write ? 0 : Read(offset);
      if (write) {
        std::memcpy(&value, bytes + done, count);
        Write(offset, value);
      } else {
        std::memcpy(bytes + done, &value, count);
      }
    }
    return 0;
  }

  // Looks at least once, even with a timeout of 0, which is in milliseconds.
  int Poll(const qmis_io_entry& entry) {
    const Nanoseconds deadline = BootTime() + std::chrono::milliseconds(std::min(+entry.extra, kLongestDelay));
    while (!Matches(entry)) {
      if (BootTime() >= deadline) return -ETIMEDOUT;
      Sleep(kPollInterval);
      // Sleep gave up the lock, so the block must be selected anew before the next look.
      if (const int error = Select(entry); error != 0) return error;
    }
    return 0;
  }

  int Wait(const qmis_io_entry& entry) {
    const Nanoseconds time = std::chrono::microseconds(std::min(WaitMicroseconds(entry), kLongestDelay));
    const Nanoseconds start = BootTime();
    Sleep(time);
    // A sensor that waits to start in step with another is held as long as that one.
    const auto* const sensor = dynamic_cast<const SensorModel*>(&node_.model());
    while (sensor != nullptr && !sensor->streaming()) {
      // The goal moves by the time held meanwhile. For a wait of 10 ms with a hold of 5 ms, 5 ms
      // are left after the first sleep; the loop ends once less than 2 ms remain.
      const Nanoseconds left = start + time + Nanoseconds(TimeHeldSince(start.count())) - BootTime();
      if (left < kShortestHeldWait) break;
      Sleep(left);
    }
    return 0;
  }

  void Sleep(Nanoseconds time) {
    // Others can use the registers during the sleep, and owner_ no longer counts until the next
    // Select.
    lock_.reset();
    std::this_thread::sleep_for(time);
  }

  DeviceNode& node_;
  const uint64_t register_size_;
  int32_t block_ = 0;
  DeviceNode::BlockOwner owner_;  // of block_, while lock_ is held
  std::optional<platform::MutexLock<platform::Mutex>> lock_;
};

void AppendBytes(std::vector<std::byte>& to, const void* bytes, size_t size) {
  const auto* const first = static_cast<const std::byte*>(bytes);
  to.insert(to.end(), first, first + size);
}

}  // namespace

// With skip_errors, failed entries are passed over and the result is still 0, unless the node
// refuses from the start.
int RunEntries(DeviceNode& node, std::span<qmis_io_entry> entries, bool skip_errors) {
  if (!node.AcceptsIo()) return -ENODEV;
  EntryRunner runner(node);
  for (qmis_io_entry& entry : entries) {
    if (const int error = runner.Run(entry); error != 0 && !skip_errors) return error;
  }
  return 0;
}

// The span points into bytes_ and must be filled before the next call, whose resize may move the
// storage.
std::span<std::byte> IoResults::AddRead(const qmis_io_entry& entry, size_t size) {
  reads_.push_back({entry.block, entry.offset, size});
  bytes_.resize(bytes_.size() + size);
  return std::span(bytes_).last(size);
}

// Behind the header, each read's description is directly followed by its own bytes, in the order
// in which they were added.
std::vector<std::byte> IoResults::EventPayload(int64_t id, int error) const {
  const qmis_transaction_response_header head{.transaction_id = id,
                                              .error_code = error,
                                              .completion = entries_run_,
                                              .num_results = reads_.size(),
                                              .results_size = reads_.size() * sizeof(qmis_read_result) + bytes_.size()};
  std::vector<std::byte> payload;
  payload.reserve(sizeof(head) + head.results_size);
  AppendBytes(payload, &head, sizeof(head));
  const std::byte* next = bytes_.data();
  for (const qmis_read_result& read : reads_) {
    AppendBytes(payload, &read, sizeof(read));
    AppendBytes(payload, next, read.size);
    next += read.size;
  }
  return payload;
}

// Copies the entries and the bytes they write, so the caller may reuse its memory afterwards. A
// null address is accepted only with a count of 0.
int IoProgram::Load(uint64_t entries_address, int64_t count) {
  if (count < 0) return -EINVAL;
  if (count > 0 && entries_address == 0) return -EFAULT;
  const auto* const first = qmis_pointer<const qmis_io_entry>(entries_address);
  entries_.assign(first, first + count);
  for (qmis_io_entry& entry : entries_) {
    entry.type = PlainType(entry.type);
    if (entry.type == QMIS_IO_READ) results_size_ += sizeof(qmis_read_result) + sizeof(uint32_t);
    if (entry.type != QMIS_IO_READ_BYTES && entry.type != QMIS_IO_WRITE_BYTES) continue;
    // Tested before the bytes are copied, so an absurd size cannot cause a huge allocation.
    if (entry.value > RegisterBank::kSize) return -EINVAL;
    if (entry.type == QMIS_IO_READ_BYTES) {
      results_size_ += sizeof(qmis_read_result) + entry.value;
      continue;
    }
    if (entry.value > 0 && entry.mask == 0) return -EFAULT;
    const auto* const bytes = qmis_pointer<const std::byte>(entry.mask);
    // From here on the entry points at the program's own copy, which must stay where it is.
    entry.mask = qmis_address(written_bytes_.emplace_back(bytes, bytes + entry.value).data());
  }
  return 0;
}

// Whether Run could sleep. A poll counts even if its first look would already match.
bool IoProgram::MayWait() const {
  return std::ranges::any_of(entries_, [](const qmis_io_entry& entry) {
    if (entry.type == QMIS_IO_WAIT) return WaitMicroseconds(entry) > 0;  // drivers put 0 in place of a missing register
    return entry.type == QMIS_IO_POLL || entry.type == QMIS_IO_POLL_SHORT;
  });
}

int IoProgram::Run(DeviceNode& node, IoResults& results) const {
  if (!node.AcceptsIo()) return -ENODEV;
  EntryRunner runner(node);
  std::vector<std::byte> read;
  // Each entry is a copy, since running changes its value and address; the program itself stays
  // fit for another run.
  for (qmis_io_entry entry : entries_) {
    if (entry.type == QMIS_IO_READ_BYTES) {
      read.resize(entry.value);
      entry.mask = qmis_address(read.data());
    }
    // Results are added only after an entry has succeeded, so a failure leaves those of the
    // entries before it.
    if (const int error = runner.Run(entry); error != 0) return error;
    results.CountEntry();
    if (entry.type == QMIS_IO_READ_BYTES) std::ranges::copy(read, results.AddRead(entry, read.size()).begin());
    if (entry.type == QMIS_IO_READ) {
      const auto value = static_cast<uint32_t>(entry.value);
      std::memcpy(results.AddRead(entry, sizeof(value)).data(), &value, sizeof(value));
    }
  }
  return 0;
}

}  // namespace imaging_driver
