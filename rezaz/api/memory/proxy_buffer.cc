#include "rezaz/api/memory/proxy_buffer.h"

#include <utility>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"

namespace rezaz {

ProxyBuffer::ProxyBuffer(std::shared_ptr<Buffer> source, std::shared_ptr<const void> record, bool forward_cleanups)
    : Buffer(source->GetSize(), source->properties(), {}),
      record_(std::move(record)),
      source_(std::move(source)),
      forward_cleanups_(forward_cleanups) {}

ProxyBuffer::ProxyBuffer(std::shared_ptr<Buffer> source, uint64_t size, const FenceFactory& fence_factory)
    : Buffer(size, source->properties(), fence_factory),
      source_(std::move(source)),
      has_own_fence_(fence_factory != nullptr) {}

ProxyBuffer::~ProxyBuffer() { RunCleanups(); }

Fence* ProxyBuffer::GetFence() const { return has_own_fence_ ? Buffer::GetFence() : source_->GetFence(); }

void ProxyBuffer::SetDoneFence(std::unique_ptr<Fence> fence) {
  has_own_fence_ ? Buffer::SetDoneFence(std::move(fence)) : source_->SetDoneFence(std::move(fence));
}

void ProxyBuffer::Reset() { has_own_fence_ ? Buffer::Reset() : source_->Reset(); }

StatusOr<std::unique_ptr<BufferMapping>> ProxyBuffer::Map(int64_t offset, uint64_t size, BufferAccessMode mode) {
  StatusOr<std::unique_ptr<BufferMapping>> mapping = source_->Map(offset, size, mode);
  if (mapping.ok()) (*mapping)->KeepAlive(shared_from_this());
  return mapping;
}

void ProxyBuffer::Unmap(int64_t offset, uint64_t size, BufferAccessMode mode) { source_->Unmap(offset, size, mode); }

Status ProxyBuffer::InvalidateCache(BufferAccessMode mode) const { return source_->InvalidateCache(mode); }

Status ProxyBuffer::FlushCache(BufferAccessMode mode) const { return source_->FlushCache(mode); }

int ProxyBuffer::GetFd() const { return source_->GetFd(); }

uint64_t ProxyBuffer::GetOffset() const { return source_->GetOffset(); }

uint64_t ProxyBuffer::GetEnrolledAddress(std::string_view device) const { return source_->GetEnrolledAddress(device); }

const native_handle* ProxyBuffer::GetNativeHandle() const { return source_->GetNativeHandle(); }

bool ProxyBuffer::IsFrameworkBuffer() const { return source_->IsFrameworkBuffer(); }

int ProxyBuffer::GetFrameworkFd() const { return source_->GetFrameworkFd(); }

void ProxyBuffer::AddCleanup(std::function<void(Buffer&)> cleanup, bool of_memory) {
  if (of_memory && forward_cleanups_) {
    source_->AddCleanup(std::move(cleanup), of_memory);
  } else {
    Buffer::AddCleanup(std::move(cleanup), of_memory);
  }
}

std::string ProxyBuffer::DebugStr() const { return source_->DebugStr(); }

StatusOr<std::shared_ptr<Buffer>> SpanBuffer::Make(std::shared_ptr<Buffer> parent, uint64_t offset, uint64_t size,
                                                   const FenceFactory& fence_factory) {
  if (parent == nullptr) return InvalidArgumentError("A span needs a parent buffer");
  if (size > parent->GetSize() || offset > parent->GetSize() - size) {
    return OutOfRangeError(
        StrCat("Offset: ", offset, " and size: ", size, " is out of range for the buffer size: ", parent->GetSize()));
  }
  return std::make_shared<SpanBuffer>(Sigil(), std::move(parent), offset, size, fence_factory);
}

SpanBuffer::SpanBuffer(Sigil, std::shared_ptr<Buffer> parent, uint64_t offset, uint64_t size,
                       const FenceFactory& fence_factory)
    : ProxyBuffer(std::move(parent), size, fence_factory), offset_(offset) {}

SpanBuffer::~SpanBuffer() { RunCleanups(); }

StatusOr<std::unique_ptr<BufferMapping>> SpanBuffer::Map(int64_t offset, uint64_t size, BufferAccessMode mode) {
  RETURN_IF_ERROR(CheckRange(offset, size));
  return ProxyBuffer::Map(offset_ + offset, size, mode);
}

void SpanBuffer::Unmap(int64_t offset, uint64_t size, BufferAccessMode mode) {
  ProxyBuffer::Unmap(offset_ + offset, size, mode);
}

uint64_t SpanBuffer::GetOffset() const { return source().GetOffset() + offset_; }

std::string SpanBuffer::DebugStr() const {
  return BuildRezazDebugStr(
      "SpanBuffer", {{"Offset", StrCat(offset_)}, {"Size", StrCat(GetSize())}, {"Parent", source().DebugStr()}});
}

}  // namespace rezaz
