// The client's register accesses that run at once.
#include <algorithm>
#include <span>

#include "fmt/ranges.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/format.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/qmis/command_channel.h"
#include "rezaz/qmis/qmis_client.h"

namespace rezaz {
namespace {

// Keeps the status code, so callers can still branch on it, and puts the operation and the
// register around the text, ending for example in "at block::a [16]". An OK status passes through,
// which lets callers wrap a result without testing it first.
Status AtRegister(const Status& status, std::string_view operation, const RegisterDescriptor& reg) {
  if (status.ok()) return status;
  return Status(status.code(),
                fmt::format("{} error: {} at {}::{} [{}]", operation, status, reg.block, reg.name, reg.offset));
}

// These reads return their number in the entry's own value field; the byte reads use that field
// for a length and mask for a destination address.
bool IsSingleRead(const qmis_io_entry& entry) {
  return entry.type == QMIS_IO_READ || entry.type == QMIS_IO_READ_BY_SPEED;
}

bool IsRead(const qmis_io_entry& entry) {
  return IsSingleRead(entry) || entry.type == QMIS_IO_READ_BYTES || entry.type == QMIS_IO_READ_BYTES_BY_SPEED;
}

// Turns every read into a read of bytes that land in its result.
std::vector<RegisterReadResult> PrepareReads(IoEntries& entries) {
  std::vector<RegisterReadResult> results;
  // The count uses the same test as the loop below, so push_back never has to reallocate.
  results.reserve(std::ranges::count_if(entries, IsRead));  // the entries point into it
  for (qmis_io_entry& entry : entries) {
    if (!IsRead(entry)) continue;
    if (IsSingleRead(entry)) {
      // The choice between a plain read and one by speed survives the change of type.
      entry.type = entry.type == QMIS_IO_READ ? QMIS_IO_READ_BYTES : QMIS_IO_READ_BYTES_BY_SPEED;
      // For a byte read, value is the length, here 4.
      entry.value = sizeof(uint32_t);
    }
    // Results follow the order of the reads and leave other entries out: a write, a single read
    // and a read of 8 bytes give two results, of 4 and 8 bytes.
    results.push_back({entry.block, entry.offset});
    results.back().bytes.resize(entry.value);
    // Taken only after the resize, which may move the bytes. Returning the vector moves or elides
    // it, so the address stays good for the caller.
    entry.mask = qmis_address(results.back().bytes.data());
  }
  return results;
}

// Reads by speed end in the default text. Lists that went through PrepareReads show a single read
// at offset 16 as a byte read, "0x0010:0x04", with the length after the offset.
std::string DescribeAccess(const qmis_io_entry& entry) {
  const auto [type, block, offset, value, mask, extra] = entry;
  switch (type) {
    case QMIS_IO_READ: return fmt::format("0x{:04X}", offset);
    case QMIS_IO_READ_BYTES: return fmt::format("0x{:04X}:0x{:02X}", offset, value);
    case QMIS_IO_WRITE: return fmt::format("0x{:04X}:0x{:04X}", offset, value);
    // Here mask holds the address of the bytes to write and value their number, so that memory
    // must still be valid when the text is made. Bytes 1 and 2 print as 0x0102, followed by the
    // length 0x02.
    case QMIS_IO_WRITE_BYTES:
      return fmt::format("0x{:04X}:0x{:02X}:0x{:02X}", offset,
                         fmt::join(std::span(qmis_pointer<const uint8_t>(mask), value), ""), value);
    case QMIS_IO_MODIFY:
    case QMIS_IO_POLL: return fmt::format("0x{:04X}:0x{:04X} mask: 0x{:04X}", offset, value, mask);
    default: return "not support dump";
  }
}

std::string DescribeEntries(const IoEntries& entries) {
  std::string text;
  for (size_t i = 0; i < entries.size(); ++i)
    StrAppend(&text, "[ #", i, " ", IoEntryTypeToString(entries[i].type), " ", DescribeAccess(entries[i]), " ]");
  return text;
}

}  // namespace

// The entry is taken by value because the command writes its answer into it; the packet points at
// this local copy, which lives until the return.
StatusOr<uint64_t> QmisClient::RunSingleEntry(std::string_view operation, qmis_io_entry entry) {
  qmis_cmd_register_io packet{{QMIS_CMD_ID_REGISTER_IO}, 1, qmis_address(&entry)};
  RETURN_IF_ERROR(channel_->Send(operation, packet.header));
  return +entry.value;
}

StatusOr<uint64_t> QmisClient::RegisterRead(int32_t block, uint64_t offset) {
  return RunSingleEntry("RegisterRead", {QMIS_IO_READ, block, offset});
}

Status QmisClient::RegisterWrite(int32_t block, uint64_t offset, uint64_t value) {
  return RunSingleEntry("RegisterWrite", {QMIS_IO_WRITE, block, offset, value}).status();
}

// Only bits set in mask change: with 0xFF in the register, value 0x100 and mask 0x10F leave 0x1F0.
Status QmisClient::RegisterModify(int32_t block, uint64_t offset, uint64_t value, uint64_t mask) {
  return RunSingleEntry("RegisterModify", {QMIS_IO_MODIFY, block, offset, value, mask}).status();
}

// These three bypass the overrides of the forms above, so that a subclass that replaces all sees each access once.
StatusOr<uint64_t> QmisClient::RegisterRead(int32_t block, const RegisterDescriptor& reg) {
  StatusOr<uint64_t> value = QmisClient::RegisterRead(block, reg.offset);
  return value.ok() ? value : AtRegister(value.status(), "RegisterRead", reg);
}

Status QmisClient::RegisterWrite(int32_t block, const RegisterDescriptor& reg, uint64_t value) {
  return AtRegister(QmisClient::RegisterWrite(block, reg.offset, value), "RegisterWrite", reg);
}

Status QmisClient::RegisterModify(int32_t block, const RegisterDescriptor& reg, uint64_t value, uint64_t mask) {
  return AtRegister(QmisClient::RegisterModify(block, reg.offset, value, mask), "RegisterModify", reg);
}

// The list is a copy of the caller's, since PrepareReads rewrites its read entries. Neither the
// list nor the results may be resized between PrepareReads and Send, as the packet and the entries
// hold raw addresses into them.
StatusOr<std::vector<RegisterReadResult>> QmisClient::RegisterIoSubmit(IoEntryVec list) {
  RETURN_IF_ERROR(list.CheckRunnable());
  std::vector<RegisterReadResult> results = PrepareReads(list.entries);
  qmis_cmd_register_io packet{
      {QMIS_CMD_ID_REGISTER_IO}, static_cast<uint32_t>(list.entries.size()), qmis_address(list.entries.data())};
  // Kept instead of returned at once, so that a refused list is still written to the history dump.
  const Status status = channel_->Send("RegisterIoSubmit", packet.header);
  if (io_history_dump_)
    LOG(INFO) << info_.name << " I/O history dump, timestamp: " << GetCurrentBootTimeNanos()
              << " execute: " << DescribeEntries(list.entries);
  if (!status.ok()) return status;
  return results;
}

// Uses a command and packet of its own to carry skip_errors, and unlike RegisterIoSubmit writes no
// history dump.
StatusOr<std::vector<RegisterReadResult>> QmisClient::RegisterIoSubmitAndSkipError(IoEntryVec list, bool skip_errors) {
  RETURN_IF_ERROR(list.CheckRunnable());
  std::vector<RegisterReadResult> results = PrepareReads(list.entries);
  qmis_cmd_register_io_skip_error packet{{QMIS_CMD_ID_REGISTER_IO_SKIP_ERROR},
                                         static_cast<uint32_t>(list.entries.size()),
                                         qmis_address(list.entries.data()),
                                         skip_errors};
  RETURN_IF_ERROR(channel_->Send("RegisterIoSubmitAndSkipError", packet.header));
  return results;
}

// Checks with CheckComplete, not CheckRunnable, because a reset may come without any entries. The
// packet has the same layout as a register I/O, and only the command ID tells them apart.
StatusOr<std::vector<RegisterReadResult>> QmisClient::DeviceReset(IoEntryVec list) {
  RETURN_IF_ERROR(list.CheckComplete());
  std::vector<RegisterReadResult> results = PrepareReads(list.entries);
  qmis_cmd_register_io packet{
      {QMIS_CMD_ID_DEVICE_RESET}, static_cast<uint32_t>(list.entries.size()), qmis_address(list.entries.data())};
  RETURN_IF_ERROR(channel_->Send("Device reset", packet.header));
  return results;
}

}  // namespace rezaz
