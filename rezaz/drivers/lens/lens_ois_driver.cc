#include "platform/imaging_driver/lens_registers.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/drivers/lens/lens_drivers.h"
#include "rezaz/drivers/lens/polled_device.h"
#include "rezaz/qmis/qmis_client.h"

namespace rezaz {
namespace {

using namespace imaging_driver::ois_registers;

OisSample MakeSample(int64_t time_ns, uint32_t position) {
  OisSample sample;
  sample.kernel_timestamp_ns = sample.arrival_timestamp_ns = time_ns;
  sample.dac = {static_cast<int16_t>(position), static_cast<int16_t>(position >> 16)};
  sample.offset = PointF{1.0F * sample.dac.x / kCodesPerPixel, 1.0F * sample.dac.y / kCodesPerPixel};
  return sample;
}

class LensOisDriver : public OisDriver {
 public:
  LensOisDriver(std::unique_ptr<QmisClient> client, const OisTraits& traits)
      : traits_(traits), device_(std::move(client), kPosition) {}

  std::string GetName() const override { return device_.name(); }
  OisTraits GetTraits() const override { return traits_; }
  void RegisterSamplingCallbacks(SamplingCallbacks<OisSample> callbacks) override {
    device_.SetListener<OisSample>(std::move(callbacks), MakeSample);
  }

  Status PowerUp(const OisPowerUpRequest& request, std::optional<SystemImuRole> role) override {
    may_sample_ = request.enable_periodic_sampling;
    RETURN_IF_ERROR(device_.PowerUp());
    RETURN_IF_ERROR(device_.Write(kImuRole, role ? static_cast<uint32_t>(*role) : 0));
    return SetMode({request.initial_mode}).status();
  }
  Status PowerDown() override {
    mode_.reset();
    return device_.PowerDown();
  }

  StatusOr<OisModeConfig> SetMode(const OisModeConfig& config) override {
    if (std::exchange(mode_, std::nullopt) != config) {
      const auto& limit = config.movie_angle_limit;
      RETURN_IF_ERROR(device_.Write(kAngleLimit, limit ? 1 + static_cast<uint32_t>(*limit) : 0));
      RETURN_IF_ERROR(device_.Write(kMode, static_cast<uint32_t>(config.mode)));
    }
    return *(mode_ = config);
  }
  Status Update(const OisUpdateRequest& request) override {
    if (request.actuator_raw_position) RETURN_IF_ERROR(device_.Write(kLensCode, *request.actuator_raw_position));
    return device_.Write(kSwitches, uint32_t{request.jitter} | uint32_t{request.fast_centering} << 1);
  }
  void SetDeviceOrientation(uint32_t orientation) override {
    if (const Status status = device_.Write(kOrientation, orientation); !status.ok()) {
      LOG_EVERY_N_SEC(WARNING, 5) << status;
    }
  }

  Status StartPeriodicSampling() override {
    if (may_sample_) device_.StartPolling();
    return OkStatus();
  }
  Status StopPeriodicSampling() override {
    device_.StopPolling();
    return OkStatus();
  }

 private:
  const OisTraits traits_;
  bool may_sample_ = false;
  std::optional<OisModeConfig> mode_;  // none: not known
  PolledDevice device_;
};

}  // namespace

std::unique_ptr<OisDriver> MakeOisDriver(std::unique_ptr<QmisClient> client, const OisTraits& traits) {
  return std::make_unique<LensOisDriver>(std::move(client), traits);
}

}  // namespace rezaz
