#include "rezaz/silo/hardware/socs/common/drivers/slc/slc_ssmt.h"

#include "fmt/format.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/trace/trace.h"

namespace rezaz {
namespace {

constexpr Property<bool> kSsmtLog{"vendor.camera.debug.enable_slc_ssmt_debug_logging", false,
                                  "logs which blocks' streams go through the system-level cache"};

// From the stream's base offset.
constexpr RegisterDescriptor kNsRdPid{"ssmt", "NsRdPid", 0x000};
constexpr RegisterDescriptor kNsWrPid{"ssmt", "NsWrPid", 0x200};
constexpr RegisterDescriptor kNsCache{"ssmt", "NsCache", 0x400};
constexpr RegisterDescriptor kRdAllocateOverride{"ssmt", "RdAllocateOverride", 0x600};
constexpr RegisterDescriptor kWrAllocateOverride{"ssmt", "WrAllocateOverride", 0x800};

// Bits of NsCache.
constexpr uint32_t kCacheable = 1 << 1;
constexpr uint32_t kReadAllocate = 1 << 2;
constexpr uint32_t kWriteAllocate = 1 << 3;
constexpr uint32_t kKeptUnlessSet = 0xD;

Status CheckStream(const SsmtStreamConfig& stream) {
  if (stream.direction == SsmtStreamConfig::kInvalid) return InvalidArgumentError("invalid stream direction");
  if (stream.stream_id == -1) return InvalidArgumentError("invalid stream id");
  if (stream.stream_base_offset == -1) return InvalidArgumentError("invalid stream base offset");
  if (stream.register_block_id == -1) return InvalidArgumentError("invalid reg block id");
  if (stream.direction != SsmtStreamConfig::kRead && stream.direction != SsmtStreamConfig::kWrite)
    return InvalidArgumentError("Error! invalid stream direction!");
  return OkStatus();
}

void AppendStream(IoEntryBuilder& io, const SsmtStreamConfig& stream, bool enable, int32_t partition_id) {
  const bool read = stream.direction == SsmtStreamConfig::kRead;
  const int32_t block = stream.register_block_id;
  io.SetBaseOffset(stream.stream_base_offset);
  uint32_t attributes = kCacheable;
  if (enable && stream.allocate_override) {
    io.Write(block, read ? kRdAllocateOverride : kWrAllocateOverride, 1);
    attributes |= read ? kReadAllocate : kWriteAllocate;
  }
  io.Modify(block, kNsCache, attributes, ~kKeptUnlessSet | attributes);
  io.Write(block, read ? kNsRdPid : kNsWrPid, enable ? partition_id : 0);
}

void LogStream(QmisClient& client, const SsmtStreamConfig& stream) {
  LOG(INFO) << "===== ssmt stream name: '" << stream.name << "' (stream id " << stream.stream_id << ") =====";
  LOG(INFO) << "reg block id = " << stream.register_block_id
            << ", stream base offset = " << fmt::format("{:#x}", stream.stream_base_offset)
            << ", direction = " << (stream.direction == SsmtStreamConfig::kRead ? "Read" : "Write")
            << ", allocate override = " << stream.allocate_override;
  for (const RegisterDescriptor& reg : {kNsCache, kRdAllocateOverride, kWrAllocateOverride, kNsRdPid, kNsWrPid}) {
    const uint64_t offset = stream.stream_base_offset + reg.offset;
    const StatusOr<uint64_t> value = client.RegisterRead(stream.register_block_id, offset);
    LOG(INFO) << fmt::format("{:20}{:20}, reg offset =  {:#x}, value = {}", "register name = ", reg.name, offset,
                             value.ok() ? fmt::format("{:#x}", *value) : value.status().ToString());
  }
}

}  // namespace

SlcSsmt::SlcSsmt(std::span<const SsmtStreamConfig> streams)
    : streams_(streams.begin(), streams.end()), debug_logging_(kSsmtLog.Get()) {}

Status SlcSsmt::Config(QmisClient* client, bool enable, int32_t partition_id) {
  const PerfTrace trace(0, "SlcSsmt::Config");
  if (partition_id < 0) return InvalidArgumentError(StrCat("Error! invalid pid ", partition_id));
  if (streams_.empty()) return InvalidArgumentError("Error! can not find any slc ssmt stream!");
  if (client == nullptr) return InvalidArgumentError("Error! qmis client is nullptr!");
  if (debug_logging_)
    LOG(INFO) << "device name: " << client->GetDeviceName() << ", config SSMT with pid = " << partition_id
              << ", slc enable = " << enable;

  IoEntryBuilder io(client);
  Status valid;
  for (const SsmtStreamConfig& stream : streams_) {
    valid = CheckStream(stream);
    if (!valid.ok()) break;
    AppendStream(io, stream, enable, partition_id);
  }
  if (!io.empty()) RETURN_IF_ERROR(io.Submit().status());
  if (valid.ok() && enable && debug_logging_) {
    for (const SsmtStreamConfig& stream : streams_) LogStream(*client, stream);
  }
  return valid;
}

}  // namespace rezaz
