// The image-processing service. Any process that the system lets call it may open sessions; each holds a context of the
// hardware scaler until it is closed, or its client is gone. There are few, as the cameras need the scalers too.
#pragma once

#include <memory>
#include <vector>

#include "platform/android/services/image_processing.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/services/image_processing_coordinator/image_processing_coordinator.h"

namespace rezaz {

class ImageProcessingHal : public aidl::com::vorivu::android::imageprocessing::hal::BnImageProcessingHal {
 public:
  explicit ImageProcessingHal(std::shared_ptr<ImageProcessingCoordinator> coordinator);

  // There are none to report.
  ndk::ScopedAStatus getCapabilities(
      aidl::com::vorivu::android::imageprocessing::hal::ImageProcessingCapabilities* capabilities) override;
  ndk::ScopedAStatus createSession(
      const aidl::com::vorivu::android::imageprocessing::common::sessionconfig::SessionConfig& config,
      std::shared_ptr<aidl::com::vorivu::android::imageprocessing::hal::IImageProcessingHalSession>* session) override;

 private:
  const std::shared_ptr<ImageProcessingCoordinator> coordinator_;

  Mutex mutex_;  // held while a session is made
  std::vector<std::weak_ptr<ImageProcessingCoordinatorSession>> sessions_ ABSL_GUARDED_BY(mutex_);
};

class ImageProcessingHalSession : public aidl::com::vorivu::android::imageprocessing::hal::BnImageProcessingHalSession {
 public:
  using ProcessRequest = aidl::com::vorivu::android::imageprocessing::hal::ProcessRequest;
  using ProcessResponse = aidl::com::vorivu::android::imageprocessing::hal::ProcessResponse;

  explicit ImageProcessingHalSession(std::shared_ptr<ImageProcessingCoordinatorSession> session);

  ndk::ScopedAStatus process(const ProcessRequest& request, ProcessResponse* response) override;
  // An output is complete when the fence of its response is done, or at once when that is empty.
  ndk::ScopedAStatus processAsync(const ProcessRequest& request, ProcessResponse* response) override;
  ndk::ScopedAStatus close() override;

 private:
  Status ProcessImages(const ProcessRequest& request, ProcessResponse& response, bool async);

  Mutex mutex_;                                                                         // one call at a time
  std::shared_ptr<ImageProcessingCoordinatorSession> session_ ABSL_GUARDED_BY(mutex_);  // null once closed
};

}  // namespace rezaz
