#include <algorithm>

#include "platform/imaging_driver/lens_registers.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/drivers/lens/lens_drivers.h"
#include "rezaz/drivers/lens/polled_device.h"
#include "rezaz/qmis/qmis_client.h"

namespace rezaz {
namespace {

using namespace imaging_driver::ranging_registers;

constexpr Duration kShortestPeriod = Milliseconds(33);

std::shared_ptr<RangingResults> MakeResults(int64_t time_ns, uint32_t distance) {
  auto results = std::make_shared<RangingResults>();
  results->capture_time = time_ns;
  RangingResults::MultiTarget& grid = results->multi_target;
  grid.valid = true;
  grid.targets_per_zone = 1;
  grid.zones.assign(kZones, {.ambient_rate = 0, .target_count = 1});
  grid.targets.assign(kZones, {.signal_rate = 1000, .distance = static_cast<float>(distance), .confidence = 1});
  grid.metadata_payload_size = kZones;
  return results;
}

class LensTofDriver : public TofDriver {
 public:
  explicit LensTofDriver(std::unique_ptr<QmisClient> client) : device_(std::move(client), kDistance) {
    device_.SetListener({[this](int64_t time_ns, uint32_t distance) { Publish(MakeResults(time_ns, distance)); },
                         [this](bool measures) {
                           if (!measures) Publish(std::make_shared<RangingResults>());
                         }});
  }

  std::string GetName() const override { return device_.name(); }
  TofSensorKind GetRangingCapability() const override { return TofSensorKind::kConfigurableZones; }
  bool IsPowerThrottleApplicable() const override { return true; }

  Status PowerUp() override { return device_.PowerUp(); }
  Status Init() override { return Change(&Wishes::Reset); }
  Status StartRanging() override {
    return Change([](Wishes& wishes) { wishes.started = true; });
  }
  Status StopRanging() override {
    return Change([](Wishes& wishes) { wishes.started = false; });
  }
  Status Uninit() override { return Change(&Wishes::Reset); }
  Status PowerDown() override {
    MutexLock lock(control_mutex_);
    wishes_.Reset();
    period_.reset();
    return device_.PowerDown();
  }

  Status SetRangingMode(TofRangingMode mode) override {
    return Change([&](Wishes& wishes) { wishes.paused = mode == TofRangingMode::kPaused; });
  }
  Status SetRangingRateLimit(std::optional<int32_t> per_second) override {
    const Duration period = per_second > 0 ? std::max(Seconds(1) / *per_second, kShortestPeriod) : kShortestPeriod;
    return Change([&](Wishes& wishes) { wishes.period = period; });
  }

  Status Configure(const LdafParams& params) override {
    if (!params.zone_config) return OkStatus();
    const TofZoneConfig& zones = *params.zone_config;
    RETURN_IF_ERROR(device_.Write(kPreset, zones.preset_index ? 1 + *zones.preset_index : 0));
    RETURN_IF_ERROR(WriteIfGiven(kValueA, zones.value_a));
    return WriteIfGiven(kValueB, zones.value_b);
  }
  Status SetAppUsage(const TofAppUsage& usage) override {
    RETURN_IF_ERROR(WriteIfGiven(kThirdPartyApp, usage.third_party_app_usage));
    return WriteIfGiven(kExperimentalApp, usage.ranging_distance_experimental_app_usage);
  }

  std::shared_ptr<RangingResults> GetRangingResults() override {
    MutexLock lock(results_mutex_);
    return results_;
  }

 private:
  struct Wishes {
    void Reset() { *this = {}; }

    bool started = false;
    bool paused = false;
    Duration period = kShortestPeriod;
  };

  Status Change(const std::function<void(Wishes&)>& change) {
    MutexLock lock(control_mutex_);
    change(wishes_);
    const auto period = wishes_.started && !wishes_.paused ? std::optional(wishes_.period) : std::nullopt;
    if (period == period_) return OkStatus();
    if (!period) device_.StopPolling();
    RETURN_IF_ERROR(device_.Write(kRanging, period.has_value()));
    if (period) device_.StartPolling(*period);
    period_ = period;
    return OkStatus();
  }

  Status WriteIfGiven(uint32_t offset, std::optional<int32_t> value) {
    return value ? device_.Write(offset, *value) : OkStatus();
  }

  void Publish(std::shared_ptr<RangingResults> results) {
    MutexLock lock(results_mutex_);
    results_ = std::move(results);
  }

  Mutex control_mutex_;  // taken before the device's locks and results_mutex_
  Wishes wishes_ ABSL_GUARDED_BY(control_mutex_);
  std::optional<Duration> period_ ABSL_GUARDED_BY(control_mutex_);  // none: it does not measure

  Mutex results_mutex_;
  std::shared_ptr<RangingResults> results_ ABSL_GUARDED_BY(results_mutex_) = std::make_shared<RangingResults>();

  PolledDevice device_;
};

}  // namespace

std::unique_ptr<TofDriver> MakeTofDriver(std::unique_ptr<QmisClient> client) {
  return std::make_unique<LensTofDriver>(std::move(client));
}

}  // namespace rezaz
