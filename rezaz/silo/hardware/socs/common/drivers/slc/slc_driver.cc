#include "rezaz/silo/hardware/socs/common/drivers/slc/slc_driver.h"

#include <utility>
#include <vector>

#include "fmt/format.h"
#include "rezaz/api/math/size_utils.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/trace/trace.h"

namespace rezaz {
namespace {

constexpr int64_t kWaySize = 256 * 1024;
constexpr int64_t kLargeWaySize = 512 * 1024;
constexpr std::string_view kCounters[] = {"accesses", "hits", "evictions", "ddr_rdwrs", "ddr_wrs", "ddr_rds"};

}  // namespace

SlcContext::SlcContext(SlcDriver& driver, std::string name) : driver_(driver), name_(std::move(name)) {}

SlcContext::~SlcContext() { driver_.ReleaseContext(*this); }

StatusOr<std::shared_ptr<CachePartition>> SlcContext::AllocateBuffer(uint64_t size, std::string_view name,
                                                                     bool large_ways) {
  const MutexLock lock(mutex_);
  if (const auto kept = buffers_.find(name); kept != buffers_.end()) return kept->second;
  StatusOr<std::shared_ptr<CachePartition>> buffer = driver_.io_->AllocateBuffer(size);
  if (!buffer.ok()) {
    LOG(ERROR) << buffer.status();
    return UnknownError("Failed to allocate SLC buffer");
  }
  LOG(INFO) << "SLC setup: pid = " << (*buffer)->GetPartitionId() << " : " << name << " : "
            << DivideRoundUp(size, large_ways ? kLargeWaySize : kWaySize) << " ways (buf fd " << (*buffer)->GetFd()
            << ")";
  if (!name_.empty() && !name.empty()) buffers_.emplace(name, *buffer);
  return buffer;
}

SlcDriver::SlcDriver(std::unique_ptr<QmisClient> client) : io_(std::move(client)) {
  CHECK(io_ != nullptr) << "qmis_slc is nullptr";
}

SlcDriver::~SlcDriver() = default;

StatusOr<std::shared_ptr<SlcContext>> SlcDriver::AcquireContext(std::string_view name) {
  const MutexLock lock(mutex_);
  if (const auto named = contexts_.find(name); named != contexts_.end()) {
    if (std::shared_ptr<SlcContext> alive = named->second.shared.lock()) return alive;
  }
  if (context_count_ == 0) {
    const PerfTrace trace(0, "SlcDriver-PowerUp");
    RETURN_IF_ERROR(io_->DeviceEnable());
  }
  ++context_count_;
  auto context = std::make_shared<SlcContext>(*this, std::string(name));
  if (!name.empty())
    contexts_[std::string(name)] = {context, context.get()};  // also in place of one that is going away
  return context;
}

void SlcDriver::ReleaseContext(const SlcContext& context) {
  const MutexLock lock(mutex_);
  std::erase_if(contexts_, [&](const auto& entry) { return entry.second.context == &context; });
  if (--context_count_ > 0) return;
  const PerfTrace trace(0, "SlcDriver-PowerDown");
  io_->DeviceDisable();
}

std::ostream& SlcDriver::DumpState(std::ostream& out) const {
  out << "====== Beginning of DumpState() for SlcDriver ======\n";
  if (mutex_.try_lock()) {
    const MutexLock lock(mutex_, std::adopt_lock);
    std::vector<std::string> counters;
    for (const auto& [name, named] : contexts_) {
      SlcContext& context = *named.context;
      if (!context.mutex_.try_lock()) continue;
      const MutexLock context_lock(context.mutex_, std::adopt_lock);
      if (named.shared.expired()) continue;
      for (const auto& [path, buffer] : context.buffers_) {
        out << "SLC_INFO: path=" << path << ", partition_id=" << buffer->GetPartitionId() << ", fd=" << buffer->GetFd()
            << "\n";
        for (const std::string_view counter : kCounters)
          counters.push_back(fmt::format("slc/{}:pid=0x{:x}/", counter, buffer->GetPartitionId()));
      }
    }
    out << "SLC_INFO: SLC_simpleperf_counters=" << StrJoin(counters, ",") << "\n";
  }
  return out << "====== End of DumpState() for SlcDriver ======\n";
}

}  // namespace rezaz
