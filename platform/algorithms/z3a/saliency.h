// What draws the eye: here, the oval of the scene "portrait".
#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <string>

#include "platform/algorithms/z3a/z3a_coordinator.h"
#include "platform/thread/mutex.h"

namespace rezaz::z3a {

// Marks the oval on both maps and gives its box as regions. Data without regions and id says that nothing stands out.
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
  platform::Mutex mutex_;
  std::map<uint32_t, Size> active_arrays_ ABSL_GUARDED_BY(mutex_);  // of the cameras that have a session
  std::atomic<int64_t> next_id_ = 1;
};

}  // namespace rezaz::z3a
