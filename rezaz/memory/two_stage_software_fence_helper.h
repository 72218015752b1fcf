// The handshake of an image that is passed on while it is made: one side waits until the other has declared itself
// ready to start. Every operation is FailedPrecondition when it comes to a buffer whose fence has no such stage.
#pragma once

#include <memory>

#include "rezaz/api/memory/image.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/time/time.h"
#include "rezaz/api/util/containers.h"

namespace rezaz {

class TwoStageSoftwareFenceHelper {
 public:
  // One deadline for all buffers. When it passes, or the other side signals an error, all images given are forfeit:
  // their fences are signalled with an error.
  static Status WaitForReadyToStart(Image& image, Duration timeout);
  static Status WaitForReadyToStart(Span<const std::shared_ptr<Image>> images, Duration timeout);

  static Status SignalReadyToStart(Image& image, const Status& status);
  static Status SignalReadyToStart(Span<const std::shared_ptr<Image>> images, const Status& status);
};

}  // namespace rezaz
