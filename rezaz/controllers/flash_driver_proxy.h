// Shares the flash driver among its users, and remembers its latest changes so that a node can ask what the torch did
// during a frame's exposure.
#pragma once

#include <memory>
#include <string>
#include <utility>

#include "rezaz/api/memory/ring_buffer.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/controllers/flash/flash_controller.h"
#include "rezaz/controllers/ref_counted_power_base.h"

namespace rezaz {

// The history begins with the first user's PowerUp and ends with the last one's PowerDown.
class FlashDriverProxy : public FlashController, private RefCountedPowerBase {
 public:
  explicit FlashDriverProxy(std::unique_ptr<FlashDriver> driver) : driver_(std::move(driver)) {}

  std::string GetName() const override { return driver_->GetName(); }
  Status PowerUp() override;
  Status PowerDown() override;
  Status Apply(const FlashSetting& setting) override;
  StatusOr<uint32_t> GetState() override { return driver_->GetState(); }
  const rezaz_api::FlashDeviceSpec& GetDeviceSpec() const override { return driver_->GetDeviceSpec(); }
  StatusOr<TorchAppliedResult> GetTorchAppliedResult(int64_t begin, int64_t end) const override;

 private:
  Status DoPowerUp() override { return driver_->PowerUp(); }
  Status DoPowerDown() override { return driver_->PowerDown(); }

  const std::unique_ptr<FlashDriver> driver_;
  mutable Mutex history_mutex_;  // taken before the power mutex
  FixedRingBuffer<ApplyDetail, 10> history_ ABSL_GUARDED_BY(history_mutex_);
};

}  // namespace rezaz
