// What draws the eye: here, the nearest face.
#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>

#include "platform/algorithms/face/ensemble_detector.h"
#include "platform/algorithms/z3a/z3a_coordinator.h"
#include "platform/thread/mutex.h"

namespace rezaz::z3a {

// Marks the face on both maps and gives its box as regions. Data without regions and id says that nothing stands out.
class Saliency final : public SaliencyInterface {
 public:
  std::string GetName() const override { return "Z3A Saliency"; }
  SaliencyParams GetSaliencyParams(const ModuleSpec&, int32_t) override { return {}; }
  Status ConfigureForSession(const SaliencySessionConfig& config) override;
  std::shared_ptr<SaliencyData> GetAsyncOutputFrame(const SaliencyControllerInput&, Allocator&, Size) override {
    return nullptr;
  }
  Status ProcessAsyncOutputFrame(const SaliencyControllerInput& input, SaliencyData& data) override;
  void NotifyCaptureSessionOpen(ModuleSpec) override {}
  void NotifyCaptureSessionClose(ModuleSpec) override {}
  void Flush(uint32_t) override {}
  void EndSession(uint32_t camera_id) override;

 private:
  struct Session {
    const Size active_array;
    platform::Mutex mutex;
    const std::unique_ptr<zova::face::driver::EnsembleDetector> detector ABSL_PT_GUARDED_BY(mutex) =
        zova::face::driver::EnsembleDetector::CreateEnsembleDetector();
    int images ABSL_GUARDED_BY(mutex) = 0;
    std::optional<NormalizedCrop> face ABSL_GUARDED_BY(mutex);  // the nearest, of the array
  };

  platform::Mutex mutex_;
  std::map<uint32_t, std::shared_ptr<Session>> sessions_ ABSL_GUARDED_BY(mutex_);  // by camera
  std::atomic<int64_t> next_id_ = 1;
};

}  // namespace rezaz::z3a
