// The memory that the statistics engine writes one kind of result into. Block configurators take its hardware address,
// statistics objects its bytes.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <span>

#include "rezaz/api/memory/buffer.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/z3aa_types.h"

namespace rezaz {

// A window on a buffer that is enrolled with the device. Thread-safe.
class Z3aaDmaBuffer {
 public:
  // Without memory.
  Z3aaDmaBuffer() = default;
  // Both are fatal unless the window lies inside what it is cut from.
  Z3aaDmaBuffer(std::shared_ptr<Buffer> in_buffer, uint64_t device_address, int32_t buffer_size,
                int32_t offset_in_bytes);
  Z3aaDmaBuffer(const Z3aaDmaBuffer& other, int32_t offset_in_bytes, int32_t buffer_size);
  // Nobody is left waiting for a buffer whose frame was not programmed in the end.
  ~Z3aaDmaBuffer();

  const std::shared_ptr<Buffer>& buffer() const { return buffer_; }
  int32_t Size() const { return size_; }
  int32_t offset() const { return offset_; }

  // For a base register.
  uint32_t GetHardwareAddress() const { return static_cast<uint32_t>(device_address_ + offset_); }

  // What the hardware has written so far; costs a cache invalidation. Empty when the memory cannot be mapped.
  std::span<const uint8_t> GetData() const;
  // The same without the invalidation, for reading cell by cell what GetData() has already made visible.
  std::span<const uint8_t> GetMappedData() const {
    const uint8_t* const data = data_;
    return data != nullptr ? std::span(data, static_cast<size_t>(size_)) : Map();
  }

  // Does nothing unless the buffer has a fence that can be signalled.
  void Signal(const Status& status);

 private:
  std::span<const uint8_t> Map() const;

  const std::shared_ptr<Buffer> buffer_;
  const uint64_t device_address_ = 0;  // of the buffer
  const int32_t size_ = 0;
  const int32_t offset_ = 0;

  mutable Mutex mutex_;
  mutable std::unique_ptr<BufferMapping> cpu_view_ ABSL_GUARDED_BY(mutex_);
  mutable std::atomic<const uint8_t*> data_ = nullptr;  // of cpu_view_
};

// The windows of one request. No slot is null: those of results that were not asked for have no memory.
struct Z3aaInternalBuffers {
  using Slot = std::shared_ptr<Z3aaDmaBuffer>;
  static const Slot& EmptySlot();

  Slot lsc_stats = EmptySlot();
  Slot uae_stats = EmptySlot();
  Slot pre_lsc_ae_stats = EmptySlot();
  Slot ae_stats = EmptySlot();
  Slot awb_stats = EmptySlot();
  Slot af_stats = EmptySlot();
  std::array<Slot, kZ3aaNumHistograms> rgby_histogram = {EmptySlot(), EmptySlot(), EmptySlot()};
  Slot flicker_stats = EmptySlot();
  Slot motion_metering = EmptySlot();
  std::array<Slot, kZ3aaNumYuvOutputs> scaled_yuv = {EmptySlot(), EmptySlot(), EmptySlot()};
  Slot scaled_rgb = EmptySlot();
  Slot bgs_stats = EmptySlot();
  Slot pdaf_stats = EmptySlot();
  Slot right_sparse_pd_stats = EmptySlot();
  Slot left_sparse_pd_stats = EmptySlot();
  Slot batch_buffer = EmptySlot();  // which most other windows are cut from in batch mode
};

}  // namespace rezaz
