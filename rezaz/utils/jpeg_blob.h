// Puts a JPEG into a buffer of the framework's, as it is expected there.
#pragma once

#include <cstddef>

#include "absl/functional/function_ref.h"
#include "rezaz/api/memory/image.h"
#include "rezaz/api/status/status.h"

namespace rezaz {

// `compress` writes from the first byte of the room on, and gives the length. The trailer goes to the end of the image,
// whose place the compressor never sees.
Status FillJpegBlob(const Image& blob, absl::FunctionRef<StatusOr<size_t>(Buffer& room)> compress);

}  // namespace rezaz
