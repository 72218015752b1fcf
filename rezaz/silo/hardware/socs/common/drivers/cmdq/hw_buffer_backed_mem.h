// Typed memory for tables and programs that hardware fetches by itself.
#pragma once

#include <cstdint>
#include <memory>
#include <utility>

#include "rezaz/api/memory/allocator.h"
#include "rezaz/api/memory/hw_buffer.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/qmis/qmis_client.h"

namespace rezaz {

// Uncached, except on chip revision 5.
AllocationFlags DeviceMemoryFlags();

struct DeviceMemory {
  std::shared_ptr<Buffer> buffer;
  std::unique_ptr<BufferMapping> handle;  // of the whole buffer, to read and write
  uint64_t dma_address = 0;
};

// Allocates, maps, and enrols for reading by the client's device. The client may be the allocator too.
StatusOr<DeviceMemory> MakeDeviceMemory(QmisClient& client, Allocator& allocator, uint64_t size);

// An array that the CPU fills and a device reads: allocated, mapped and enrolled for as long as it lives. Flush the CPU
// cache after writing, before the device reads.
template <typename T>
class HwBufferBackedMem : public HwBuffer {
 public:
  static StatusOr<std::shared_ptr<HwBufferBackedMem>> Make(QmisClient* client, Allocator* allocator,
                                                           uint32_t num_entries) {
    ASSIGN_OR_RETURN(DeviceMemory memory, MakeDeviceMemory(*client, *allocator, sizeof(T) * num_entries));
    return std::make_shared<HwBufferBackedMem>(std::move(memory), num_entries);
  }
  HwBufferBackedMem(DeviceMemory memory, uint32_t num_entries)
      : HwBuffer(memory.buffer->GetFd(), memory.buffer->GetSize(), memory.buffer->properties(), GetDoneFenceFactory()),
        buffer_(std::move(memory.buffer)),
        handle_(std::move(memory.handle)),
        dma_address_(memory.dma_address),
        num_entries_(num_entries),
        t_(reinterpret_cast<T*>(handle_->GetData())) {}
  ~HwBufferBackedMem() override { RunCleanups(); }

  // An index out of range is fatal.
  uint64_t GetDmaAddr(uint32_t i = 0) const { return dma_address_ + sizeof(T) * Checked(i); }
  T* GetCpuAddr(uint32_t i = 0) const { return t_ + Checked(i); }
  uint32_t num_entries() const { return num_entries_; }

  using Buffer::Map;
  StatusOr<std::unique_ptr<BufferMapping>> Map(int64_t offset, uint64_t size, BufferAccessMode mode) override {
    return buffer_->Map(offset, size, mode);
  }
  uint64_t GetOffset() const override { return buffer_->GetOffset(); }

 private:
  uint32_t Checked(uint32_t i) const {
    CHECK(i < num_entries_) << "The index is out of bound of the available entries.";
    return i;
  }

  std::shared_ptr<Buffer> buffer_;
  std::unique_ptr<BufferMapping> handle_;
  uint64_t dma_address_;
  uint32_t num_entries_;
  T* t_;
};

}  // namespace rezaz
