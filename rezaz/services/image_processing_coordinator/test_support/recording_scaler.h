// A scaler that keeps what it is asked for and, unless a test says otherwise, completes each output at once without
// writing it.
#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "rezaz/controllers/scaler/scaler_controller.h"

namespace rezaz {

// Hands out contexts that pass each job to the scaler, which stores it as a Batch and lets the
// replaceable process function decide the result. A context counts itself in and out, so
// max_contexts limits how many live at a time. It refers back to its scaler, which must outlive
// it.
class RecordingScaler : public ScalerController {
 public:
  struct Batch {
    bool async;
    int64_t number;
    std::vector<std::shared_ptr<Image>> inputs;
    Rect roi;
    std::shared_ptr<Image> output;
    bool compresses;
  };

  std::string GetName() const override { return "RecordingScaler"; }
  // Allows reductions to 1/64 and no further: 2048 pixels may become 32.
  std::vector<ScalerSpec> GetScalerSpecs() const override { return {{.supported_scale_ratio = {1.0F / 64, 8}}}; }

  StatusOr<std::shared_ptr<ScalerContext>> AcquireContext(const ScalerRequirement& requirement) override {
    // A refused requirement is not recorded, so a test can take the list as the contexts that were
    // granted.
    if (contexts == max_contexts) return ResourceExhaustedError("no context is left");
    requirements.push_back(requirement);
    return std::make_shared<Context>(*this);
  }

  // Signals the output, without which a synchronous session would wait until its limit.
  std::function<Status(const Batch&)> process = [](const Batch& batch) {
    batch.output->SignalFences(OkStatus());
    return OkStatus();
  };
  std::vector<Batch> batches;
  std::vector<ScalerRequirement> requirements;
  int max_contexts = 14;
  std::atomic<int> contexts = 0;

 private:
  struct Context : ScalerContext {
    explicit Context(RecordingScaler& scaler) : scaler(scaler) { ++scaler.contexts; }
    ~Context() override { --scaler.contexts; }

    Status Process(bool async, int64_t frame_number, const ScalerProcessRequest& request,
                   ScalerProcessOutputs& outputs) override {
      const Batch batch = {
          async, frame_number, request.input_images, request.requested_roi, outputs.images[0][0], request.compress};
      // Stored before process runs, so that failed jobs show up too.
      scaler.batches.push_back(batch);
      return scaler.process(batch);
    }
    Status Flush() override { return OkStatus(); }
    Status UpdatePowerMode(PowerMode) override { return OkStatus(); }
    int32_t GetMaxOutputsForScalerContext() const override { return 1; }

    RecordingScaler& scaler;
  };
};

}  // namespace rezaz
