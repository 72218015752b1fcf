/*
 * Keeps returned allocations in a cache, in slots by spec, and hands them out again before asking
 * the parent. Allocate turns the spec into a key, takes a cached allocation or draws one, and
 * wraps it in proxies that hold a ReturnRecord. When the record dies, Return either caches the
 * allocation, evicting others to stay within the quota, or drops it. The cache, the statistics and
 * the generation share one mutex; what leaves the cache for good is signaled and freed after it is
 * released, since fence listeners may call back into the allocator.
 */
#include "rezaz/memory/recycling_allocator.h"

#include <algorithm>
#include <limits>
#include <utility>

#include "rezaz/api/memory/proxy_buffer.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/format.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/memory/allocation_record.h"

namespace rezaz {
namespace {

using Event = AllocationTracker::Event;

constexpr std::string_view kClassName = "RecyclingAllocator";

// Turns a duration into a number of frames at max_fps: 2 s at 10 fps gives 20. An infinite
// duration gives 0, and the result is capped to fit an int32_t.
int64_t ToFrames(Duration time_to_live, float max_fps) {
  if (time_to_live == InfiniteDuration()) return 0;
  return std::clamp<int64_t>(time_to_live / (Seconds(1) / max_fps), 0, std::numeric_limits<int32_t>::max());
}

// An allocation that was made for a rounded size, seen as an image of the format.
StatusOr<Allocation> ViewAsImage(const Allocation& allocation, const ImageFormat& format) {
  // With enough buffers the allocation is shared as it is. Otherwise it must be a single buffer,
  // which is cut into spans that follow one another: sizes of 64 and 32 bytes lie at offsets 0 and
  // 64.
  if (std::ssize(allocation.buffers()) >= format.GetNumBuffers()) return Allocation(allocation.buffers(), format);
  CHECK_EQ(allocation.buffers().size(), 1U);
  std::vector<std::shared_ptr<Buffer>> spans;
  uint64_t offset = 0;
  for (const uint64_t size : format.GetBufferSizes()) {
    ASSIGN_OR_RETURN(auto span, SpanBuffer::Make(allocation.buffers().front(), offset, size),
                     "Error making SpanBuffer: " << spans.size());
    spans.push_back(std::move(span));
    offset += size;
  }
  return Allocation(std::move(spans), format);
}

}  // namespace

// Collects what leaves the cache. Declared before the lock, it signals and frees them after the lock is released.
class RecyclingAllocator::DroppedAllocations {
 public:
  ~DroppedAllocations() {
    for (const auto& [allocation, reason] : dropped_) AbortBuffers(allocation, reason);
  }
  // Keeps only a view of the reason, so the text must outlive this object; the callers pass
  // literals.
  void Add(Allocation allocation, std::string_view reason) { dropped_.emplace_back(std::move(allocation), reason); }

 private:
  std::vector<std::pair<Allocation, std::string_view>> dropped_;
};

// Holds the key as its spec, and the allocation as the parent gave it.
struct RecyclingAllocator::ReturnRecord : AllocationRecord {
  // Return may move the allocation out into the cache, so the members destroyed after this body
  // can already be empty.
  ~ReturnRecord() { allocator.Return(*this); }
  RecyclingAllocator& allocator;
  // The allocator's generation when the allocation was handed out; Return compares it to notice a
  // flush in between.
  uint64_t generation;
};

std::string RecyclingAllocator::Stats::DebugStr() const {
  // Hits and misses are shown against their sum: 3 hits and 1 miss print as 3/4 and 1/4.
  return fmt::format(" - Hits: {}/{}, Misses: {}/{}, Evictions: {}\n", hits, hits + misses, misses, hits + misses,
                     evictions) +
         fmt::format(" - Currently Cached: {} ({} bytes)\n - Currently Allocated: {} ({} bytes)\n",
                     currently_cached_items, currently_cached_bytes, currently_allocated_items,
                     currently_allocated_bytes);
}

StatusOr<std::shared_ptr<RecyclingAllocator>> RecyclingAllocator::Create(
    std::string_view name, std::shared_ptr<Allocator> parent, AllocationQuota caching_quota, bool clear_proxy_option,
    int32_t preallocation_count, Duration cache_time_to_live, float max_fps, int32_t size_alignment) {
  const auto refuse = [name](std::string_view reason) {
    return InvalidArgumentError(StrCat("Cannot create RecyclingAllocator ", name, reason));
  };
  if (parent == nullptr) {
    return InvalidArgumentError(StrCat("Parent context of RecyclingAllocator ", name, " cannot be null"));
  }
  if (const auto* quota = std::get_if<ByteQuota>(&caching_quota); quota != nullptr && quota->bytes == 0) {
    return refuse(" with zero bytes of caching");
  }
  if (const auto* quota = std::get_if<ItemQuota>(&caching_quota); quota != nullptr && quota->items < 1) {
    return refuse(" with zero items of caching");
  }
  if (cache_time_to_live == ZeroDuration()) return refuse(" with zero cache_time_to_live");
  // Written as a negation so that NaN is refused too.
  if (!(max_fps > 0)) return refuse(" with zero or negative max_fps");
  return std::make_shared<RecyclingAllocator>(name, std::move(parent),
                                              Options{caching_quota, clear_proxy_option, preallocation_count,
                                                      ToFrames(cache_time_to_live, max_fps), size_alignment});
}

RecyclingAllocator::RecyclingAllocator(std::string_view name, std::shared_ptr<Allocator> parent, const Options& options)
    : Allocator({parent}, GetSoftwareFenceFactory()),
      name_(name),
      parent_(std::move(parent)),
      options_(options),
      registry_(name) {}

RecyclingAllocator::~RecyclingAllocator() {
  // Every outstanding record refers to this object and would call Return on it later, so
  // destruction cannot go on.
  if (!registry_.Empty()) {
    LOG(FATAL) << "Attempting to destroy RecyclingAllocator: " << name_ << " with outstanding allocations " << registry_
               << "\n"
               << registry_.StatsStr();
  }
  DropAll("RecyclingAllocator::~RecyclingAllocator", "recycling allocator destroyed");
}

StatusOr<Allocation> RecyclingAllocator::Allocate(const AllocationSpec& spec, const AllocationLogMetadata& metadata,
                                                  SourceLocation location) {
  // Without a size no key can be rounded or its bytes counted, so the request goes straight to the
  // parent. Its buffers are neither cached nor registered here, and only this counter shows them.
  if (!spec.GetSize().has_value()) {
    {
      MutexLock lock(mutex_);
      ++deferred_framework_allocations_;
    }
    return parent_->Allocate(spec, metadata, location);
  }

  ASSIGN_OR_RETURN(AllocationSpec key, MakeKey(spec));
  std::optional<Allocation> allocation = TakeFromCache(key, metadata);
  if (allocation.has_value()) {
    // Return has reset the fences of the last use, so a cached allocation needs new ones that suit
    // this request. A freshly drawn one was made with the key, which carries the request's own
    // fence factory.
    RenewFences(*allocation, spec, done_fence_factory());
  } else {
    ASSIGN_OR_RETURN(allocation, parent_->Allocate(key, metadata, location));
    Track(Event::kAllocated, kClassName, key, allocation->buffers(), metadata);
  }

  // A format that the parent has chosen for the image stands: a graphics buffer may have other strides than were asked.
  std::optional<Allocation> image;
  // A key with a rounded size has lost the image format, so the plain buffer must be presented as
  // the image that was asked for.
  if (spec.image_format() != nullptr && (key.image_format() == nullptr || !allocation->image_format().has_value())) {
    ASSIGN_OR_RETURN(image, ViewAsImage(*allocation, *spec.image_format()));
  }

  uint64_t generation;
  {
    MutexLock lock(mutex_);
    generation = generation_;
    stats_.currently_allocated_bytes += allocation->GetSizeInBytes();
    ++stats_.currently_allocated_items;
  }
  // Registered under the key, not the caller's spec. The record stores the same key and location,
  // which Return needs to remove the entry.
  registry_.Add(key, location);
  const auto record = std::make_shared<ReturnRecord>(
      AllocationRecord{*std::move(allocation), std::move(key), metadata, location}, *this, generation);
  // The caller sees the image view if there is one, while the record keeps the parent's
  // allocation, so whole buffers and not spans go back to the cache.
  return WrapInProxies(image.has_value() ? *image : record->allocation, record, !options_.clear_proxy_option);
}

// Rounds the size up so that similar requests share a slot: with an alignment of 500, sizes from
// 501 to 1000 all become 1000. An alignment below 2 leaves the spec as it is, image format
// included. The caller must have made sure that there is a size.
StatusOr<AllocationSpec> RecyclingAllocator::MakeKey(const AllocationSpec& spec) const {
  if (options_.size_alignment < 2) return spec;
  const uint64_t alignment = options_.size_alignment;
  const uint64_t rounded = (*spec.GetSize() + alignment - 1) / alignment * alignment;
  // The addition above can wrap around: UINT64_MAX - 10 with an alignment of 500 gives 0. A result
  // below the size shows this.
  if (rounded < *spec.GetSize()) return InvalidArgumentErrorBuilder() << "Size is too large to be aligned: " << spec;
  return AllocationSpec(rounded, *spec.flags(), spec.fence_factory());
}

std::optional<Allocation> RecyclingAllocator::TakeFromCache(const AllocationSpec& key,
                                                            const AllocationLogMetadata& metadata) {
  MutexLock lock(mutex_);
  if (const auto found = available_allocations_.find(key); found != available_allocations_.end()) {
    CacheSlot& slot = found->second;
    if (!slot.entries.empty()) {
      ++stats_.hits;
      return Pop(key, slot, metadata, Event::kHandedOut);
    }
    // Slots stay in the map when their last entry is taken, so their lifetime also hears of
    // misses. A key that has no slot yet is just counted.
    slot.lifetime.OnMiss(metadata.number);
  }
  ++stats_.misses;
  return std::nullopt;
}

void RecyclingAllocator::Return(ReturnRecord& record) {
  for (const auto& buffer : record.allocation.buffers()) {
    // An unsignaled fence is only logged; the allocation still goes on to the cache.
    if (buffer->IsSignaled()) continue;
    LOG(ERROR) << "Buffer (FD: " << buffer->GetFd() << ") returning to recycler: " << name_
               << " with unsignaled fence. From allocation with spec: " << record.spec;
  }
  ResetFences(record.allocation);
  registry_.Remove(record.spec, record.location);

  const uint64_t bytes = record.allocation.GetSizeInBytes();
  DroppedAllocations dropped;
  MutexLock lock(mutex_);
  stats_.currently_allocated_bytes -= bytes;
  --stats_.currently_allocated_items;
  // Handed out before a flush, so it must not enter the new cache. The counters above are still
  // lowered, because a flush leaves what is out counted.
  if (record.generation < generation_) {
    dropped.Add(std::move(record.allocation), "buffer belongs to past recycling allocator generation");
  } else if (MakeRoom(bytes, record.metadata, dropped)) {
    Insert(record.spec, std::move(record.allocation), record.metadata, Event::kReturned, dropped);
  } else {
    dropped.Add(std::move(record.allocation), "evicted from recycling allocator cache");
  }
}

bool RecyclingAllocator::MakeRoom(uint64_t bytes, const AllocationLogMetadata& metadata, DroppedAllocations& dropped) {
  if (const auto* quota = std::get_if<ByteQuota>(&options_.caching_quota)) {
    // Larger than the whole quota, so it is refused before anything is evicted for it. This also
    // keeps the subtraction below from wrapping. With a quota of 1000 and 300 bytes coming in,
    // entries are evicted until at most 700 remain.
    if (bytes > quota->bytes) return false;
    while (stats_.currently_cached_bytes > quota->bytes - bytes) EvictOne(metadata, dropped);
    return true;
  }
  const int32_t max_items = std::get<ItemQuota>(options_.caching_quota).items;
  // At the limit, one eviction makes room for one item. AddToCache inserts without calling
  // MakeRoom, so the cache may hold more than max_items; then nothing is evicted and the returning
  // allocation is refused.
  if (stats_.currently_cached_items == max_items) EvictOne(metadata, dropped);
  return stats_.currently_cached_items < max_items;
}

void RecyclingAllocator::EvictOne(const AllocationLogMetadata& metadata, DroppedAllocations& dropped) {
  // False sorts before true, so slots with entries come before empty ones, and among them the slot
  // whose last insertion is oldest wins. If A is empty with insertion 3, B holds entries with 9
  // and C with 5, C is chosen.
  const auto it = std::ranges::min_element(available_allocations_, {}, [](const auto& entry) {
    return std::pair(entry.second.entries.empty(), entry.second.last_insertion);
  });
  CHECK(it != available_allocations_.end());
  // Callers evict only while something is cached; if every slot is empty, the counters no longer
  // match the map.
  CHECK(!it->second.entries.empty());
  dropped.Add(Pop(it->first, it->second, metadata, Event::kUncached), "evicted from recycling allocator cache");
  ++stats_.evictions;
}

void RecyclingAllocator::Insert(const AllocationSpec& key, Allocation allocation, const AllocationLogMetadata& metadata,
                                Event event, DroppedAllocations& dropped) {
  // Makes a slot with a fresh lifetime on the first insertion for a key; an existing slot keeps
  // its own.
  CacheSlot& slot = available_allocations_.try_emplace(key, CacheLifetime(options_.time_to_live_frames)).first->second;
  if (slot.lifetime.ExpiresOnReturn(metadata.number, slot.entries.empty())) {
    dropped.Add(std::move(allocation), "Exceeded time-to-live");
    // Counted as an eviction although the allocation never got into the cache.
    ++stats_.evictions;
    return;
  }
  ++stats_.currently_cached_items;
  stats_.currently_cached_bytes += allocation.GetSizeInBytes();
  // A running number rather than a time, which gives EvictOne a strict order between slots.
  slot.last_insertion = ++insertions_;
  Track(event, kClassName, key, allocation.buffers(), metadata);
  slot.entries.push_back(std::move(allocation));
}

Allocation RecyclingAllocator::Pop(const AllocationSpec& key, CacheSlot& slot, const AllocationLogMetadata& metadata,
                                   Event event) {
  // Takes the entry inserted last. The slot must not be empty and the mutex must be held. The slot
  // itself stays in the map, so callers may go on using their iterators.
  Allocation allocation = std::move(slot.entries.back());
  slot.entries.pop_back();
  --stats_.currently_cached_items;
  stats_.currently_cached_bytes -= allocation.GetSizeInBytes();
  Track(event, kClassName, key, allocation.buffers(), metadata);
  return allocation;
}

Status RecyclingAllocator::AddToCache(const AllocationSpec& spec, const AllocationLogMetadata& metadata) {
  if (!spec.GetSize().has_value()) {
    LOG(WARNING) << "skip framework spec: " << spec;
    // Returning OK lets Preallocate go on with the remaining specs.
    return OkStatus();
  }
  // The parent is asked before the mutex is taken, so a slow allocation does not hold up other
  // users of the cache.
  ASSIGN_OR_RETURN(Allocation allocation, parent_->Allocate(spec, metadata, SourceLocation::current()));
  DroppedAllocations dropped;
  MutexLock lock(mutex_);
  ++stats_.misses;
  Insert(spec, std::move(allocation), metadata, Event::kCached, dropped);
  return OkStatus();
}

Status RecyclingAllocator::Preallocate(const std::vector<AllocationSpec>& specs,
                                       const AllocationLogMetadata& metadata) {
  return Preallocate(specs, metadata, options_.preallocation_count);
}

Status RecyclingAllocator::Preallocate(const std::vector<AllocationSpec>& specs, const AllocationLogMetadata& metadata,
                                       int32_t count) {
  // Goes through the whole list once per pass: A and B with a count of 2 are drawn as A, B, A, B.
  // The first failure ends it, and what was cached until then stays.
  for (int32_t pass = 0; pass < count; ++pass) {
    for (const AllocationSpec& spec : specs) RETURN_IF_ERROR(AddToCache(spec, metadata));
  }
  return OkStatus();
}

void RecyclingAllocator::Flush() { DropAll("RecyclingAllocator::Flush", "recycling allocator flush"); }

void RecyclingAllocator::DropAll(std::string caller, std::string_view reason) {
  const AllocationLogMetadata metadata{.name = std::move(caller)};
  DroppedAllocations dropped;
  MutexLock lock(mutex_);
  for (auto& [key, slot] : available_allocations_) {
    while (!slot.entries.empty()) dropped.Add(Pop(key, slot, metadata, Event::kUncached), reason);
  }
  // Removes the slots along with their lifetimes, so every key starts afresh. Raising the
  // generation then makes Return drop what is still out instead of caching it.
  available_allocations_.clear();
  ++generation_;
}

RecyclingAllocator::Stats RecyclingAllocator::GetStats() const {
  // Copied under the lock, so the counters in the result belong to one moment.
  MutexLock lock(mutex_);
  return stats_;
}

void RecyclingAllocator::DumpState(std::ostream& os) {
  MutexLock lock(mutex_);
  os << kClassName << "\n"
     << stats_ << " - Number of deferred framework allocations: " << deferred_framework_allocations_ << "\n";
  registry_.DumpSection(os);
}

std::string RecyclingAllocator::DebugStr() const {
  // Reads only the name and the options, which nothing changes after construction, so no lock is
  // taken.
  if (const auto* quota = std::get_if<ByteQuota>(&options_.caching_quota)) {
    return BuildRezazDebugStr(kClassName, {{"instance_name", name_}, {"cache_max_bytes", StrCat(quota->bytes)}});
  }
  const int32_t max_items = std::get<ItemQuota>(options_.caching_quota).items;
  return BuildRezazDebugStr(kClassName, {{"instance_name", name_}, {"cache_max_items", StrCat(max_items)}});
}

}  // namespace rezaz
