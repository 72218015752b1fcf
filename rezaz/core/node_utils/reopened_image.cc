#include "rezaz/core/node_utils/reopened_image.h"

#include <utility>
#include <vector>

#include "rezaz/api/memory/proxy_buffer.h"
#include "rezaz/api/status/status_builder.h"

namespace rezaz {

StatusOr<std::shared_ptr<Image>> ReopenImage(const Image& image) {
  std::vector<std::shared_ptr<Buffer>> buffers;
  for (const auto& buffer : image.buffers()) {
    ASSIGN_OR_RETURN(buffers.emplace_back(), SpanBuffer::Make(buffer, 0, buffer->GetSize(), GetSoftwareFenceFactory()));
  }
  return Image::Make(image.format(), image.GetSideband(), std::move(buffers));
}

}  // namespace rezaz
