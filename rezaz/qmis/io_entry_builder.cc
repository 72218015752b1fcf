#include "rezaz/qmis/io_entry_builder.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <utility>

#include "fmt/format.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/qmis/qmis_client.h"

namespace rezaz {
namespace {

// A frame has many lists that are no longer. The heap serves them far faster than the client's cache does.
constexpr size_t kShortList = 64;

const IoEntryDebugRecord* FindDebugRecord(const IoEntryVec& list, size_t entry) {
  if (IoEntryDebugMode() && entry < list.debug_records.size()) return &list.debug_records[entry];
  LOG(ERROR) << "Entries info is not being tracked, enable it with sysprop " << kIoEntryDebugMode.name;
  return nullptr;
}

void Insert(IoEntryVec& list, size_t position, const IoEntryVec& other) {
  if (list.failed_entry_index < 0 && other.failed_entry_index >= 0) {
    list.failed_entry_index = static_cast<int32_t>(position) + other.failed_entry_index;
  }
  if (IoEntryDebugMode()) {
    std::vector<IoEntryDebugRecord> added = other.debug_records;
    added.resize(other.entries.size());  // a list that was filled by hand has none
    list.debug_records.resize(list.entries.size());
    list.debug_records.insert(list.debug_records.begin() + position, added.begin(), added.end());
  }
  list.entries.insert(list.entries.begin() + position, other.entries.begin(), other.entries.end());
}

std::string EntryDebugString(const IoEntryVec& list, size_t index, std::string_view prefix) {
  const auto [type, block, offset, value, mask, extra] = list.entries[index];
  const auto name = [&] { return RegisterDebugString(list.GetDescriptor(index), list.GetBaseOffset(index)); };
  switch (type) {
    case QMIS_IO_READ: return fmt::format("{}  Read  (block_id: {}, {})", prefix, block, name());
    case QMIS_IO_READ_BYTES:
      return fmt::format("{}  ReadBytes(block_id: {}, offset: {:#x}, size: {})", prefix, block, offset, value);
    case QMIS_IO_WRITE: return fmt::format("{}  Write (block_id: {}, {} | value: {:#x})", prefix, block, name(), value);
    case QMIS_IO_WRITE_BYTES: {
      std::string line =
          fmt::format("{}  WriteBytes(block_id: {}, offset: {:#x}, size: {} values: ", prefix, block, offset, value);
      for (const uint8_t byte : std::span(qmis_pointer<const uint8_t>(mask), value))
        line += fmt::format("{:02x} ", byte);
      return line + ")";
    }
    case QMIS_IO_MODIFY:
      return fmt::format("{}  Modify(block_id: {}, {} | value: {:#x}, bitmask: {:#x})", prefix, block, name(), value,
                         mask);
    case QMIS_IO_POLL:
      return fmt::format("{}  Poll (block_id: {}, {} | value: {:#x} | mask: {:#x})", prefix, block, name(), value,
                         mask);
    case QMIS_IO_READ_ASSERT:
      return fmt::format("{}  ReadAssert (block_id: {}, {} | value: {:#x} | mask: {:#x})", prefix, block, name(), value,
                         mask);
    default: return StrCat(prefix, "  Unknown entry");
  }
}

}  // namespace

uint32_t RegisterReadResult::Value() const {
  uint32_t value = 0;
  for (size_t i = 0; i < std::min(bytes.size(), sizeof(value)); ++i) value |= uint32_t{bytes[i]} << 8 * i;
  return value;
}

const RegisterDescriptor* IoEntryVec::GetDescriptor(size_t entry) const {
  const IoEntryDebugRecord* const record = FindDebugRecord(*this, entry);
  return record != nullptr && record->descriptor ? &*record->descriptor : nullptr;
}

int64_t IoEntryVec::GetBaseOffset(size_t entry) const {
  const IoEntryDebugRecord* const record = FindDebugRecord(*this, entry);
  return record != nullptr ? record->base_offset : 0;
}

void IoEntryVec::Append(const IoEntryVec& other) { Insert(*this, entries.size(), other); }

void IoEntryVec::Prepend(const IoEntryVec& other) { Insert(*this, 0, other); }

Status IoEntryVec::CheckComplete() const {
  if (failed_entry_index < 0) return OkStatus();
  return InvalidArgumentError(StrCat("IoEntries build fails at index: ", failed_entry_index));
}

Status IoEntryVec::CheckRunnable() const {
  return entries.empty() ? InvalidArgumentError("Empty I/O entry vector for register read/write") : CheckComplete();
}

std::string_view IoEntryTypeToString(uint32_t type) {
  static constexpr std::string_view kNames[] = {
      "Read",         "ReadBytes",         "Write",  "WriteBytes",    "Modify",      "Poll",
      "ReadAssert",   "PollShort",         "Wait",   "WriteToBuffer", "ReadBySpeed", "ReadBytesBySpeed",
      "WriteBySpeed", "WriteBytesBySpeed", "Ignore",
  };
  return type < std::size(kNames) ? kNames[type] : "";
}

std::string RegisterDebugString(const RegisterDescriptor* descriptor, int64_t base_offset) {
  if (descriptor == nullptr || !IoEntryDebugMode()) return "UNKNOWN";
  return fmt::format("{}::{}[{:#x}{}]", descriptor->block, descriptor->name, descriptor->offset,
                     base_offset == 0 ? "" : fmt::format("({:+#x})", base_offset));
}

std::string IoEntriesDebugString(const IoEntryVec& list, std::string_view prefix) {
  std::string text;
  for (size_t i = 0; i < list.entries.size(); ++i) StrAppend(&text, EntryDebugString(list, i, prefix), '\n');
  return text;
}

IoEntryBuilder& IoEntryBuilder::Reserve(size_t entries) {
  if (client_ != nullptr && entries > kShortList && list_.entries.capacity() <= kShortList) {
    IoEntries longer = client_->NewIoEntryList().entries;
    longer.reserve(entries);
    longer.assign(list_.entries.begin(), list_.entries.end());
    list_.entries = std::move(longer);
  }
  list_.entries.reserve(entries);
  return *this;
}

void IoEntryBuilder::MakeRoom(size_t entries) {
  const IoEntries& held = list_.entries;
  const size_t size = held.size() + entries;
  if (size > held.capacity()) Reserve(std::max({size, 2 * held.capacity(), kShortList}));
}

IoEntryBuilder& IoEntryBuilder::SetBaseOffset(int64_t offset) {
  base_ = offset;
  return *this;
}

IoEntryBuilder& IoEntryBuilder::Write(std::span<const RegisterValue> sequence) {
  for (const RegisterValue& row : sequence) Write(row.block, row.reg, row.value);
  return *this;
}

IoEntryBuilder& IoEntryBuilder::Write(int32_t block, const RegisterDescriptor& group,
                                      std::span<const uint32_t> values) {
  if (IoEntryDebugMode()) {
    for (size_t i = 0; i < values.size(); ++i) Write(block, group[i % group.count], values[i]);
    return *this;
  }
  IoEntries& entries = list_.entries;
  MakeRoom(values.size());
  entries.resize(entries.size() + values.size());
  const uint64_t first_offset = group.offset + static_cast<uint64_t>(base_);
  const uint64_t end_offset = first_offset + 4 * uint64_t{group.count};
  uint64_t offset = first_offset;
  qmis_io_entry* entry = entries.data() + entries.size() - values.size();
  for (const uint32_t value : values) {
    *entry++ = {QMIS_IO_WRITE, block, offset, value};
    offset += 4;
    if (offset == end_offset) offset = first_offset;
  }
  return *this;
}

IoEntryBuilder& IoEntryBuilder::Poll(int32_t block, const RegisterDescriptor& reg, uint64_t value, uint64_t mask,
                                     Duration timeout, bool short_poll) {
  if (timeout != ZeroDuration() && timeout < Milliseconds(1)) {
    LOG(ERROR) << "Ineffective timeout value. Minimum effective value supported by QMIS is one millisecond.";
    return Refuse();
  }
  return Add(short_poll ? QMIS_IO_POLL_SHORT : QMIS_IO_POLL, block, reg, value, mask, ToInt64Milliseconds(timeout));
}

IoEntryBuilder& IoEntryBuilder::Wait(Duration time) {
  if (time < ZeroDuration()) {
    LOG(WARNING) << "Invalid wait value =" << time;
    return Refuse();
  }
  if (IoEntryDebugMode()) {
    if (list_.failed_entry_index >= 0) return *this;
    list_.debug_records.emplace_back();
  }
  qmis_io_entry entry{.type = QMIS_IO_WAIT};
  const uint64_t microseconds = ToInt64Microseconds(time);
  std::memcpy(reinterpret_cast<std::byte*>(&entry) + QMIS_IO_WAIT_TIME_OFFSET, &microseconds, sizeof(microseconds));
  return Push(entry);
}

IoEntryBuilder& IoEntryBuilder::Append(const IoEntryVec& list) {
  list_.Append(list);
  return *this;
}

std::string IoEntryBuilder::DebugString(std::string_view prefix) const { return IoEntriesDebugString(list_, prefix); }

IoEntryVec IoEntryBuilder::Take() { return std::exchange(list_, {}); }

StatusOr<std::vector<RegisterReadResult>> IoEntryBuilder::Submit(QmisClient* client) {
  if (client == nullptr) return InvalidArgumentError("QMIS client is nullptr");
  return client->RegisterIoSubmit(Take());
}

// An offset has 32 bits and the base 63, so only a negative base can lead out of the address range.
bool IoEntryBuilder::Track(const RegisterDescriptor& reg) {
  if (list_.failed_entry_index >= 0) return false;
  if (base_ < -int64_t{reg.offset}) {
    Refuse();
    return false;
  }
  list_.debug_records.push_back({reg.keep_for_debug ? std::optional(reg) : std::nullopt, base_});
  return true;
}

IoEntryBuilder& IoEntryBuilder::Refuse() {
  if (list_.failed_entry_index < 0) list_.failed_entry_index = static_cast<int32_t>(size());
  list_.entries.clear();
  list_.debug_records.clear();
  return *this;
}

}  // namespace rezaz
