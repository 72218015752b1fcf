/*
 * Builds an HwBuffer that can outlive the framework's own buffer: the constructor duplicates the
 * descriptor and imports the handle, and the destructor gives both back. A failed duplicate or
 * import does not stop construction but leaves -1 or null for the getters to return.
 */
#include "rezaz/memory/framework_buffer.h"

#include <fcntl.h>
#include <unistd.h>

#include <utility>

#include "platform/android/graphics.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/strings/strings.h"

namespace rezaz {
namespace {

// Null stands both for no handle and for a failed import; the log tells them apart. A handle
// returned here has to go back through freeBuffer.
const native_handle* Import(const native_handle* handle) {
  if (handle == nullptr) return nullptr;
  buffer_handle_t imported = nullptr;
  const android::status_t result = android::GraphicBufferMapper::get().importBufferNoValidate(handle, &imported);
  if (result == android::OK) return imported;
  LOG(ERROR) << "Failed to import the handle of a framework buffer: " << result;
  return nullptr;
}

}  // namespace

StatusOr<std::shared_ptr<FrameworkBuffer>> FrameworkBuffer::Make(int fd, uint64_t size,
                                                                 const AllocationLogMetadata& metadata,
                                                                 const native_handle* handle) {
  if (fd < 0) return InvalidArgumentError("Invalid file descriptor");
  return std::make_shared<FrameworkBuffer>(fd, size, metadata, handle);
}

// The base keeps the framework's number, which GetFrameworkFd returns, while GetFd gives the
// duplicate.
FrameworkBuffer::FrameworkBuffer(int fd, uint64_t size, AllocationLogMetadata metadata, const native_handle* handle,
                                 BufferCompression compression)
    : HwBuffer(fd, size,
               {.transport = BufferTransport::kDmaBuf,
                .cpu_access = true,
                .cached = BufferCached::kUncached,
                .compression = compression},
               GetSoftwareFenceFactory()),
      duplicated_fd_(fcntl(fd, F_DUPFD_CLOEXEC, 0)),
      log_metadata_(std::move(metadata)),
      imported_handle_(Import(handle)) {}

FrameworkBuffer::~FrameworkBuffer() {
  // Cleanups run while the duplicate and the import are still open and this class's getters still
  // answer. In the base's destructor both would be gone.
  RunCleanups();
  if (duplicated_fd_ >= 0) close(duplicated_fd_);
  if (imported_handle_ != nullptr) android::GraphicBufferMapper::get().freeBuffer(imported_handle_);
}

std::string FrameworkBuffer::DebugStr() const {
  return BuildRezazDebugStr("FrameworkBuffer",
                            {{"Size", StrCat(GetSize())}, {"FD", StrCat(GetFd())}, {"Attributes", AttributeStr()}});
}

}  // namespace rezaz
