// The images that one run of a software node fills. None of their fences stays pending, however the run ends.
//
//   OutputImages outputs(*GetAllocator(), "MyNode::ProcessInput");
//   ASSIGN_OR_RETURN(const auto image, outputs.Allocate({format, kAllocDefault}));
//   RETURN_IF_ERROR(outputs.Complete(Fill(*image)));
//   run.Send(output_, image);
#pragma once

#include <memory>
#include <string>
#include <utility>

#include "absl/container/inlined_vector.h"
#include "rezaz/api/memory/allocator.h"
#include "rezaz/api/memory/image.h"

namespace rezaz {

class OutputImages {
 public:
  OutputImages(Allocator& allocator, std::string requester) : allocator_(allocator), requester_{std::move(requester)} {}
  ~OutputImages() {
    if (!pending_.empty()) Complete(AbortedError("The image was not filled")).IgnoreError();
  }
  OutputImages(const OutputImages&) = delete;
  OutputImages& operator=(const OutputImages&) = delete;

  StatusOr<std::shared_ptr<Image>> Allocate(const AllocationSpec& spec, const Image::Sideband& sideband = {}) {
    StatusOr<std::shared_ptr<Image>> image =
        AllocateImage(allocator_, GetSoftwareFenceFactory(), sideband, spec, requester_);
    if (image.ok()) pending_.push_back(*image);
    return image;
  }

  // Signals the images with the outcome, and gives that back.
  Status Complete(Status outcome) {
    for (const auto& image : std::exchange(pending_, {})) image->SignalFences(outcome);
    return outcome;
  }

 private:
  Allocator& allocator_;
  const AllocationLogMetadata requester_;
  absl::InlinedVector<std::shared_ptr<Image>, 4> pending_;
};

}  // namespace rezaz
