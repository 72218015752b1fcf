#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/z3aa_dma_buffer.h"

#include <utility>

#include "rezaz/api/log/log.h"

namespace rezaz {

Z3aaDmaBuffer::Z3aaDmaBuffer(std::shared_ptr<Buffer> in_buffer, uint64_t device_address, int32_t buffer_size,
                             int32_t offset_in_bytes)
    : buffer_(in_buffer), device_address_(device_address), size_(buffer_size), offset_(offset_in_bytes) {
  CHECK(in_buffer != nullptr);
  CHECK(offset_in_bytes >= 0 && buffer_size >= 0);
  CHECK_LE(static_cast<uint64_t>(offset_in_bytes) + buffer_size, in_buffer->GetSize());
}

Z3aaDmaBuffer::Z3aaDmaBuffer(const Z3aaDmaBuffer& other, int32_t offset_in_bytes, int32_t buffer_size)
    : Z3aaDmaBuffer(other.buffer_, other.device_address_, buffer_size, other.offset_ + offset_in_bytes) {
  CHECK_LE(offset_in_bytes + buffer_size, other.size_);
}

Z3aaDmaBuffer::~Z3aaDmaBuffer() {
  if (buffer_ != nullptr && !buffer_->IsSignaled()) Signal(CancelledError("The buffer's frame was given up"));
}

std::span<const uint8_t> Z3aaDmaBuffer::GetData() const {
  // Mapping invalidates by itself.
  if (data_ != nullptr) {
    if (const Status status = buffer_->InvalidateCache(BufferAccessMode::kRead); !status.ok()) {
      LOG_EVERY_N_SEC(WARNING, 5) << "z3aa stats buffer cache invalidation error " << status;
    }
  }
  return GetMappedData();
}

std::span<const uint8_t> Z3aaDmaBuffer::Map() const {
  if (buffer_ == nullptr) return {};

  MutexLock lock(mutex_);
  if (cpu_view_ == nullptr) {
    auto view = buffer_->Map(offset_, size_, BufferAccessMode::kRead);
    if (!view.ok()) {
      LOG(ERROR) << "z3aa stats buffer map error " << view.status();
      return {};
    }
    cpu_view_ = *std::move(view);
    data_ = cpu_view_->GetData();
  }
  return {cpu_view_->GetData(), static_cast<size_t>(size_)};
}

void Z3aaDmaBuffer::Signal(const Status& status) {
  if (buffer_ != nullptr && buffer_->IsSignalable()) buffer_->Signal(status);
}

const Z3aaInternalBuffers::Slot& Z3aaInternalBuffers::EmptySlot() {
  static const Slot kEmpty = std::make_shared<Z3aaDmaBuffer>();
  return kEmpty;
}

}  // namespace rezaz
