// A scaler that notes what it is given and finishes at once, or on a thread.
#pragma once

#include <memory>
#include <vector>

#include "rezaz/api/thread/thread_pool.h"
#include "rezaz/core/scaler/scaler_node.h"

namespace rezaz {

class FakeScaler : public ScalerController {
 public:
  struct Call {
    ScalerProcessRequest request;
    ScalerBatchImages images;
  };

  std::string GetName() const override { return "fake scaler"; }
  std::vector<ScalerSpec> GetScalerSpecs() const override { return {}; }
  StatusOr<std::shared_ptr<ScalerContext>> AcquireContext(const ScalerRequirement&) override {
    return std::make_shared<Context>(*this);
  }

  std::vector<Call> calls;
  size_t failing_call = 0;  // counted from 1
  Status power_result;
  PowerMode power_mode = PowerMode::kStandby;
  std::unique_ptr<ThreadPool> thread;                              // null: it is done when the call returns
  std::vector<std::shared_ptr<CamDataDumpMetadata>> dump_records;  // of each call

 private:
  struct Context : ScalerContext {
    explicit Context(FakeScaler& owner) : scaler(owner) {}

    Status Process(bool, int64_t, const ScalerProcessRequest& request, ScalerProcessOutputs& outputs) override {
      scaler.calls.push_back({request, outputs.images});
      if (scaler.calls.size() == scaler.failing_call) return InternalError("injected");
      if (outputs.dump != nullptr) {
        for (const auto& record : scaler.dump_records) outputs.dump->metadata.push_back(record);
      }
      const auto finish = [given = outputs.images] {
        for (const ScalerImages& images : given) SignalScalerImages(images, OkStatus());
      };
      scaler.thread != nullptr ? static_cast<void>(scaler.thread->Schedule(finish)) : finish();
      return OkStatus();
    }
    Status Flush() override { return OkStatus(); }
    Status UpdatePowerMode(PowerMode mode) override {
      if (scaler.power_result.ok()) scaler.power_mode = mode;
      return scaler.power_result;
    }
    int32_t GetMaxOutputsForScalerContext() const override { return 3; }

    FakeScaler& scaler;
  };
};

}  // namespace rezaz
