// For nodes that send a picture on and change it afterwards:
//
//   ASSIGN_OR_RETURN(const auto image, ReopenImage(*input));
//   run.Send(output_, image);
//   if (const Status status = context_->Start(image); !status.ok()) image->SignalFences(status);
#pragma once

#include <memory>

#include "rezaz/api/memory/image.h"

namespace rezaz {

// The same memory, with fences that are still to be signalled. Those of the original stay as they are.
StatusOr<std::shared_ptr<Image>> ReopenImage(const Image& image);

}  // namespace rezaz
