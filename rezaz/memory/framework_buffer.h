// A graphics buffer that the camera framework lends. It works on a duplicate of the descriptor and an import of the
// handle, so it stays usable after the framework has taken its buffer back.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>

#include "platform/android/native_handle.h"
#include "rezaz/api/memory/allocation_spec.h"
#include "rezaz/api/memory/hw_buffer.h"

namespace rezaz {

class FrameworkBuffer : public HwBuffer {
 public:
  // InvalidArgument for a negative descriptor. The handle may be null.
  static StatusOr<std::shared_ptr<FrameworkBuffer>> Make(int fd, uint64_t size, const AllocationLogMetadata& metadata,
                                                         const native_handle* handle);
  FrameworkBuffer(int fd, uint64_t size, AllocationLogMetadata metadata, const native_handle* handle,
                  BufferCompression compression = BufferCompression::kNone);
  ~FrameworkBuffer() override;

  // The duplicate; -1 when none could be made.
  int GetFd() const override { return duplicated_fd_; }
  // As given; it may be closed by now.
  int GetFrameworkFd() const override { return HwBuffer::GetFd(); }
  bool IsFrameworkBuffer() const override { return true; }
  // The import; null when no handle was given, or one that could not be imported.
  const native_handle* GetNativeHandle() const override { return imported_handle_; }

  // The framework has said that it frees its buffer.
  void MarkRemoved() { is_removed_ = true; }
  bool IsRemoved() const { return is_removed_; }

  const AllocationLogMetadata& log_metadata() const { return log_metadata_; }
  std::string DebugStr() const override;

 private:
  const int duplicated_fd_;
  const AllocationLogMetadata log_metadata_;
  const native_handle* const imported_handle_;
  std::atomic<bool> is_removed_ = false;
};

}  // namespace rezaz
