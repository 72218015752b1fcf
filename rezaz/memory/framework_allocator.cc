#include "rezaz/memory/framework_allocator.h"

#include <algorithm>
#include <array>
#include <chrono>
#include <map>
#include <string_view>
#include <utility>

#include "platform/imaging_driver/posix.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/format.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/time/time.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/memory/allocation_record.h"
#include "rezaz/utils/internal_stream_manager/internal_stream_manager.h"

namespace rezaz {
namespace {

using Event = AllocationTracker::Event;
using OneBuffer = std::array<std::shared_ptr<Buffer>, 1>;

constexpr std::string_view kClassName = "FrameworkAllocator";
constexpr Duration kInUseTimeout = Milliseconds(100);
constexpr Duration kAcquireFenceTimeout = Milliseconds(500);

StatusOr<ImageFormat> MakeFormat(const FrameworkImageBuffer& image) {
  ASSIGN_OR_RETURN(const ImageFormat format, ImageFormat::Make(image.size, image.hal_image_format, image.chroma_order,
                                                               image.stride, image.plane_sizes));
  if (std::ssize(image.fds) != format.GetNumBuffers()) {
    return InvalidArgumentError(StrCat("Got ", image.fds.size(), " descriptors for ", format.DebugStr()));
  }
  if (std::ranges::min(image.fds) < 0) return InvalidArgumentError("Invalid file descriptor");
  if (std::ranges::min(format.GetBufferSizes()) == 0) {
    return InvalidArgumentError("Framework image has an empty buffer: " + format.DebugStr());
  }
  return format;
}

}  // namespace

struct FrameworkAllocator::FrameworkAllocationRecord : AllocationRecord {
  ~FrameworkAllocationRecord() { allocator.Release(*this); }
  FrameworkAllocator& allocator;
  int32_t stream_id;
  uint64_t flush_generation;  // at the allocation
};

StatusOr<std::shared_ptr<FrameworkAllocator>> FrameworkAllocator::Create(
    StreamBufferProvider* provider, std::shared_ptr<InternalStreamManager> internal_stream_manager) {
  return std::make_shared<FrameworkAllocator>(provider, std::move(internal_stream_manager));
}

FrameworkAllocator::FrameworkAllocator(StreamBufferProvider* provider,
                                       std::shared_ptr<InternalStreamManager> internal_stream_manager)
    : Allocator({}, GetDoneFenceFactory()),
      stream_buffer_provider_(provider),
      internal_stream_manager_(std::move(internal_stream_manager)),
      registry_(kClassName) {}

FrameworkAllocator::~FrameworkAllocator() {
  CHECK(registry_.Empty()) << "Attempting to destroy FrameworkAllocator with outstanding allocations";
}

Status FrameworkAllocator::RegisterImage(const FrameworkImageRequest& key, const FrameworkImageBuffer& image,
                                         const AllocationLogMetadata& metadata) {
  if (!IsRegistered(key)) {
    for (const int32_t fd : image.fds) WaitUntilFree(fd);
    ASSIGN_OR_RETURN(const bool is_new, Register(key, image, metadata));
    if (is_new) return OkStatus();
  }
  return InvalidArgumentError(
      StrCat("Frame ", key.request_id, ", Stream ", key.stream_id, ": Image already registered"));
}

Status FrameworkAllocator::RegisterImageIfAbsent(const FrameworkImageRequest& key, const FrameworkImageBuffer& image,
                                                 const AllocationLogMetadata& metadata) {
  return IsRegistered(key) ? OkStatus() : Register(key, image, metadata).status();
}

void FrameworkAllocator::UnregisterImage(const FrameworkImageRequest& key) { TakeRegistration(key); }

bool FrameworkAllocator::IsRegistered(const FrameworkImageRequest& key) const {
  MutexLock lock(registered_images_mutex_);
  return registered_images_.contains(key);
}

void FrameworkAllocator::WaitUntilFree(int32_t fd) {
  std::shared_ptr<FrameworkBuffer> stale;
  {
    MutexLock lock(fd_cache_mutex_);
    const auto is_free = [&] {
      fd_cache_mutex_.AssertHeld();
      return fd_in_use_counts_[fd] == 0;
    };
    if (is_free()) return;
    LOG(INFO) << "Attempting to register fd " << fd << " which is still in use. Waiting until it is freed.";
    if (fd_freed_cv_.WaitFor(fd_cache_mutex_, kInUseTimeout * imaging_driver::TimeoutScale(), is_free)) return;
    stale = Uncache(fd);
  }
  LOG(WARNING) << "Timed out waiting for in use fd " << fd
               << " to be freed. Deprecates the cached buffer, and allocate the new one.";
  if (stale != nullptr) stale->Signal(AbortedError("Deprecated to use the FD for new request"));
}

StatusOr<bool> FrameworkAllocator::Register(const FrameworkImageRequest& key, const FrameworkImageBuffer& image,
                                            const AllocationLogMetadata& metadata) {
  ASSIGN_OR_RETURN(const ImageFormat format, MakeFormat(image));
  DroppedBuffers dropped;
  std::vector<std::shared_ptr<Buffer>> buffers;
  MutexLock registered_lock(registered_images_mutex_);
  if (registered_images_.contains(key)) return false;
  MutexLock cache_lock(fd_cache_mutex_);
  for (size_t i = 0; i < image.fds.size(); ++i) {
    buffers.push_back(FindOrMakeBuffer(image, format, i, metadata, dropped));
    if (buffers.back() == nullptr) {
      return ResourceExhaustedErrorBuilder() << "Failed to create FrameworkBuffer for " << AllocationSpec(key);
    }
  }
  registered_images_.emplace(key, RegisteredImage{Allocation(std::move(buffers), format), image.acquire_fence});
  return true;
}

std::shared_ptr<Buffer> FrameworkAllocator::FindOrMakeBuffer(const FrameworkImageBuffer& image,
                                                             const ImageFormat& format, size_t index,
                                                             const AllocationLogMetadata& metadata,
                                                             DroppedBuffers& dropped) {
  const int32_t fd = image.fds[index];
  const uint64_t size = format.GetBufferSizes()[index];
  if (const auto found = fd_cache_.find(fd); found != fd_cache_.end()) {
    const auto& [buffer_id, buffer] = found->second;
    if (buffer_id == image.buffer_id && buffer->GetSize() >= size) {
      if (buffer->IsSignaled()) buffer->Reset();
      return buffer;
    }
    dropped.push_back(Uncache(fd));
  }
  const auto buffer = std::make_shared<FrameworkBuffer>(fd, size, metadata, image.native_handle,
                                                        HalPixelFormatToBufferCompression(format.GetHalPixelFormat()));
  if (buffer->GetFd() < 0) return nullptr;
  fd_cache_.emplace(fd, CachedBuffer{image.buffer_id, buffer});
  Track(Event::kCached, kClassName, AllocationSpec(format, kAllocDefault), OneBuffer{buffer}, metadata);
  return buffer;
}

std::shared_ptr<FrameworkBuffer> FrameworkAllocator::Uncache(int32_t fd) {
  const auto entry = fd_cache_.extract(fd);
  if (entry.empty()) return nullptr;
  const std::shared_ptr<FrameworkBuffer>& buffer = entry.mapped().buffer;
  Track(Event::kUncached, kClassName, AllocationSpec(buffer->GetSize(), kAllocDefault), OneBuffer{buffer},
        buffer->log_metadata());
  return buffer;
}

std::optional<FrameworkAllocator::RegisteredImage> FrameworkAllocator::TakeRegistration(
    const FrameworkImageRequest& key) {
  MutexLock lock(registered_images_mutex_);
  auto entry = registered_images_.extract(key);
  if (entry.empty()) return std::nullopt;
  return std::move(entry.mapped());
}

StatusOr<Allocation> FrameworkAllocator::Allocate(const AllocationSpec& spec, const AllocationLogMetadata& metadata,
                                                  SourceLocation location) {
  ASSIGN_OR_RETURN(const FrameworkImageRequest key, spec.GetFrameworkImageRequest());
  std::optional<RegisteredImage> image = TakeRegistration(key);
  if (StreamBufferProvider* provider = stream_buffer_provider_; !image.has_value() && provider != nullptr) {
    RETURN_IF_ERROR(RequestFromFramework(*provider, key));
    image = TakeRegistration(key);
  }
  if (!image.has_value()) return NotFoundError(spec.DebugStr() + ": No such image registered");

  Track(Event::kHandedOut, kClassName, spec, image->allocation.buffers(), metadata);
  registry_.Add(spec, location);
  uint64_t generation;
  {
    MutexLock lock(fd_cache_mutex_);
    generation = flush_generation_;
    for (const auto& buffer : image->allocation.buffers()) ++fd_in_use_counts_[buffer->GetFrameworkFd()];
    ++stream_request_counts_[key.stream_id];
  }
  const auto record = std::make_shared<FrameworkAllocationRecord>(
      AllocationRecord{std::move(image->allocation), spec, metadata, location}, *this, key.stream_id, generation);
  RETURN_IF_ERROR(Fence::WaitWithTimeout(image->acquire_fence.get(), kAcquireFenceTimeout));
  return WrapInProxies(record->allocation, record);
}

// The provider registers the buffer before it returns, so no lock is held here.
Status FrameworkAllocator::RequestFromFramework(StreamBufferProvider& provider, const FrameworkImageRequest& key) {
  if (key.stream_id < 0) return InvalidArgumentError("Framework allocator requires a valid framework stream ID");
  FrameworkStreamId stream_id = key.stream_id;
  if (internal_stream_manager_ != nullptr) {
    if (internal_stream_manager_->IsInternalStream(stream_id)) {
      ASSIGN_OR_RETURN(stream_id, internal_stream_manager_->GetInternalStream(stream_id));
    }
    ASSIGN_OR_RETURN(stream_id, internal_stream_manager_->GetCurrentStreamId(stream_id));
  }
  const Status status = provider.RequestSingleStreamBuffer(stream_id, key.request_id);
  if (status.ok()) return status;
  MutexLock lock(fd_cache_mutex_);
  return StatusBuilder(status) << "Failed to request stream buffer from the framework for " << AllocationSpec(key)
                               << ": " << stream_request_counts_[key.stream_id] << " buffers already allocated";
}

void FrameworkAllocator::Release(const FrameworkAllocationRecord& record) {
  Track(Event::kReturned, kClassName, record.spec, record.allocation.buffers(), record.metadata);
  registry_.Remove(record.spec, record.location);

  MutexLock lock(fd_cache_mutex_);
  for (const auto& buffer : record.allocation.buffers()) {
    const int32_t fd = buffer->GetFrameworkFd();
    --fd_in_use_counts_[fd];
    const auto cached = fd_cache_.find(fd);
    const bool is_cached = cached != fd_cache_.end() && cached->second.buffer == buffer;
    // The record still holds the buffer, so it ends outside the lock.
    if (is_cached && record.flush_generation < flush_generation_) Uncache(fd);
    if (stream_buffer_provider_ == nullptr && static_cast<const FrameworkBuffer&>(*buffer).IsRemoved()) {
      LOG(ERROR) << "Buffer fd " << fd
                 << " was removed from FrameworkAllocator cache by the framework while it was still being used "
                    "somewhere in the graph.";
    }
  }
  --stream_request_counts_[record.stream_id];
  fd_freed_cv_.SignalAll();
}

void FrameworkAllocator::RemoveBuffer(Span<const int32_t> fds) {
  for (const int32_t fd : fds) {
    std::shared_ptr<FrameworkBuffer> buffer;
    bool is_in_use;
    {
      MutexLock lock(fd_cache_mutex_);
      buffer = Uncache(fd);
      is_in_use = fd_in_use_counts_[fd] > 0;
    }
    if (buffer == nullptr) {
      LOG(ERROR) << "Fd " << fd << " not registered";
      continue;
    }
    buffer->MarkRemoved();
    if (is_in_use) buffer->Signal(AbortedError("Buffer removed from FrameworkAllocator cache"));
  }
}

bool FrameworkAllocator::IsCached(int32_t fd) const {
  MutexLock lock(fd_cache_mutex_);
  return fd_cache_.contains(fd);
}

void FrameworkAllocator::Flush() {
  PerfTrace trace(0, "FrameworkAllocator::Flush");
  DroppedBuffers dropped;
  MutexLock lock(fd_cache_mutex_);
  std::vector<int32_t> idle_fds;
  for (const auto& [fd, cached] : fd_cache_) {
    if (fd_in_use_counts_[fd] == 0) idle_fds.push_back(fd);
  }
  for (const int32_t fd : idle_fds) dropped.push_back(Uncache(fd));
  ++flush_generation_;
}

void FrameworkAllocator::DumpState(std::ostream& os) {
  std::map<std::pair<uint32_t, int32_t>, ImageFormat> formats;
  {
    MutexLock lock(registered_images_mutex_);
    for (const auto& [key, image] : registered_images_) {
      formats.emplace(std::pair(key.request_id, key.stream_id), *image.allocation.image_format());
    }
  }
  os << kClassName << "\n" << "Registered Images\n";
  for (const auto& [key, format] : formats) {
    os << fmt::format(" - Request ID: {}, Stream ID: {}, {}\n", key.first, key.second, format.DebugStr());
  }
  registry_.DumpSection(os);
}

std::string FrameworkAllocator::DebugStr() const {
  MutexLock lock(registered_images_mutex_);
  return BuildRezazDebugStr(kClassName, {{"instance_name", GetInstanceName()},
                                         {"registered_allocations", StrCat(registered_images_.size())}});
}

}  // namespace rezaz
