#include "rezaz/utils/jpeg_blob.h"

#include <cstring>

#include "rezaz/api/memory/proxy_buffer.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/utils/jpeg_trailer.h"

namespace rezaz {

Status FillJpegBlob(const Image& blob, absl::FunctionRef<StatusOr<size_t>(Buffer& room)> compress) {
  if (blob.GetSizeInBytes() <= sizeof(JpegTrailer)) return InvalidArgumentError("The JPEG buffer has no room");
  const uint64_t capacity = blob.GetSizeInBytes() - sizeof(JpegTrailer);
  const std::shared_ptr<Buffer>& buffer = blob.buffers().front();
  ASSIGN_OR_RETURN(const auto room, SpanBuffer::Make(buffer, 0, capacity));
  ASSIGN_OR_RETURN(const size_t length, compress(*room));
  const JpegTrailer trailer = {.jpeg_size = static_cast<uint32_t>(length)};
  ASSIGN_OR_RETURN(const auto mapping, buffer->Map(capacity, sizeof(trailer), BufferAccessMode::kWrite));
  std::memcpy(mapping->GetData(), &trailer, sizeof(trailer));
  return OkStatus();
}

}  // namespace rezaz
