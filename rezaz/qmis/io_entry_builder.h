// Lists of register accesses, and the builder with which drivers write them.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "absl/container/inlined_vector.h"
#include "platform/imaging_driver/qmis_uapi.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/time/time.h"
#include "rezaz/qmis/register_descriptor.h"
#include "rezaz/utils/vector_allocator.h"

namespace rezaz {

class QmisClient;

// What one read entry brought.
struct RegisterReadResult {
  int32_t block = 0;
  uint64_t offset = 0;
  absl::InlinedVector<uint8_t, 8> bytes;

  uint32_t Value() const;  // the first four bytes, little-endian; missing ones are 0
};

inline constexpr Property<bool> kIoEntryDebugMode{
    "vendor.camera.debug.qmis_io_entry_debug_mode_enable", false,
    "checks the addresses of register accesses, and names the registers in logs and errors"};

// Checks addresses and remembers the register behind each entry; costs nothing while off.
inline bool IoEntryDebugMode() {
  static const bool on = kIoEntryDebugMode.Get();
  return on;
}

// The register that an entry was made from.
struct IoEntryDebugRecord {
  std::optional<RegisterDescriptor> descriptor;  // none when it is not kept for debug
  int64_t base_offset = 0;                       // what was added to its offset
};

using IoEntries = std::vector<qmis_io_entry, VectorAllocator<qmis_io_entry>>;

// A list of register accesses.
struct IoEntryVec {
  int32_t failed_entry_index = -1;  // entries held when one was refused; -1: none was
  IoEntries entries;
  std::vector<IoEntryDebugRecord> debug_records;  // one for each entry in debug mode, else empty

  const RegisterDescriptor* GetDescriptor(size_t entry) const;  // null, and an error in the log, without a record
  int64_t GetBaseOffset(size_t entry) const;                    // 0, and an error in the log, without a record

  // A refusal in either list stays one.
  void Append(const IoEntryVec& other);
  void Prepend(const IoEntryVec& other);

  // InvalidArgument when an entry was refused: what is left is half a sequence, which must not reach the hardware.
  Status CheckComplete() const;
  Status CheckRunnable() const;  // complete and not empty
};

std::string_view IoEntryTypeToString(uint32_t type);  // empty for an unknown type
std::string RegisterDebugString(const RegisterDescriptor* descriptor, int64_t base_offset);
std::string IoEntriesDebugString(const IoEntryVec& list, std::string_view prefix = "");

// Collects register accesses in order and runs them in one driver command:
//
//   IoEntryBuilder reset(client);
//   reset.Write(0, kSwReset, 1).Poll(0, kSwReset, 0, 1, Milliseconds(5));
//   RETURN_IF_ERROR(reset.Submit().status());
//
// Calls only note what to do. An entry that cannot be formed is reported when the list is submitted. One thread.
class IoEntryBuilder {
 public:
  explicit IoEntryBuilder(QmisClient* client = nullptr) : client_(client) {}  // whose storage long lists take
  IoEntryBuilder(IoEntryBuilder&&) = default;
  IoEntryBuilder& operator=(IoEntryBuilder&&) = default;

  IoEntryBuilder& Reserve(size_t entries);
  IoEntryBuilder& SetBaseOffset(int64_t offset);  // added to the registers of all entries that follow; 0 at first

  IoEntryBuilder& Read(int32_t block, const RegisterDescriptor& reg) { return Add(QMIS_IO_READ, block, reg); }
  IoEntryBuilder& ReadBytes(int32_t block, const RegisterDescriptor& reg, uint64_t size) {
    return Add(QMIS_IO_READ_BYTES, block, reg, size);
  }
  IoEntryBuilder& Write(int32_t block, const RegisterDescriptor& reg, uint64_t value) {
    return Add(QMIS_IO_WRITE, block, reg, value);
  }
  IoEntryBuilder& Write(std::span<const RegisterValue> sequence);
  // To the registers of the group in turn, and after its last to the first again: a table, or its access registers.
  IoEntryBuilder& Write(int32_t block, const RegisterDescriptor& group, std::span<const uint32_t> values);
  // Consecutive registers, or all to the first one. The bytes are not copied: they stay valid until the submission.
  IoEntryBuilder& WriteBytes(int32_t block, const RegisterDescriptor& reg, uint64_t size, const void* bytes,
                             bool fixed_address = false) {
    return Add(QMIS_IO_WRITE_BYTES, block, reg, size, qmis_address(bytes), fixed_address);
  }
  IoEntryBuilder& Modify(int32_t block, const RegisterDescriptor& reg, uint64_t value, uint64_t mask) {
    return Add(QMIS_IO_MODIFY, block, reg, value, mask);
  }
  // Waits until (register & mask) == (value & mask). Whole milliseconds; 0 looks once.
  IoEntryBuilder& Poll(int32_t block, const RegisterDescriptor& reg, uint64_t value, uint64_t mask, Duration timeout,
                       bool short_poll = false);
  IoEntryBuilder& ReadAssert(int32_t block, const RegisterDescriptor& reg, uint64_t value, uint64_t mask) {
    return Add(QMIS_IO_READ_ASSERT, block, reg, value, mask);
  }
  IoEntryBuilder& Wait(Duration time);  // whole microseconds
  IoEntryBuilder& Append(const IoEntryVec& list);

  size_t size() const { return list_.entries.size(); }
  bool empty() const { return list_.entries.empty(); }
  std::string DebugString(std::string_view prefix = "") const;

  IoEntryVec Take();  // leaves the builder empty, with its base offset
  // One result for each read entry, in order.
  StatusOr<std::vector<RegisterReadResult>> Submit(QmisClient* client);
  StatusOr<std::vector<RegisterReadResult>> Submit() { return Submit(client_); }  // to the client it was made for

 protected:
  const IoEntryVec& list() const { return list_; }

 private:
  IoEntryBuilder& Add(qmis_io_type type, int32_t block, const RegisterDescriptor& reg, uint64_t value = 0,
                      uint64_t mask = 0, uint64_t extra = 0) {
    if (IoEntryDebugMode() && !Track(reg)) return *this;
    return Push({type, block, reg.offset + static_cast<uint64_t>(base_), value, mask, extra});
  }
  IoEntryBuilder& Push(const qmis_io_entry& entry) {
    if (list_.entries.size() == list_.entries.capacity()) MakeRoom(1);
    list_.entries.push_back(entry);
    return *this;
  }
  void MakeRoom(size_t entries);
  bool Track(const RegisterDescriptor& reg);  // false: the entry is not to be added
  IoEntryBuilder& Refuse();

  QmisClient* client_;
  IoEntryVec list_;
  int64_t base_ = 0;
};

}  // namespace rezaz
