#include "rezaz/drivers/tof/tof_driver_proxy.h"

#include <string>

#include "rezaz/api/test_support/status_matchers.h"

namespace rezaz {
namespace {

struct TofScript {
  char refused = 0;
  std::string calls = "";  // '+' and '-' for power, 'i' and 'u' for initialisation, '(' and ')' for ranging
};

class ScriptedTofDriver : public TofDriver {
 public:
  explicit ScriptedTofDriver(TofScript& script) : script_(script) {}

  std::string GetName() const override { return "ScriptedTof"; }
  TofSensorKind GetRangingCapability() const override { return TofSensorKind::kFixedZones; }
  bool IsPowerThrottleApplicable() const override { return false; }
  Status PowerUp() override { return Call('+'); }
  Status Init() override { return Call('i'); }
  Status StartRanging() override { return Call('('); }
  Status StopRanging() override { return Call(')'); }
  Status Uninit() override { return Call('u'); }
  Status PowerDown() override { return Call('-'); }
  Status Configure(const LdafParams&) override { return OkStatus(); }
  Status SetAppUsage(const TofAppUsage&) override { return OkStatus(); }
  Status SetRangingMode(TofRangingMode) override { return OkStatus(); }
  Status SetRangingRateLimit(std::optional<int32_t>) override { return OkStatus(); }
  std::shared_ptr<RangingResults> GetRangingResults() override { return std::make_shared<RangingResults>(); }

 private:
  Status Call(char call) {
    script_.calls += call;
    return call == script_.refused ? UnavailableError("refused") : OkStatus();
  }

  TofScript& script_;
};

TEST(TofDriverProxyTest, WhatTheSensorRefusesOnceIsTriedAgain) {
  for (const auto& [refused, calls] :
       {std::pair{'+', "++i()u-"}, {'i', "+i-+i()u-"}, {'(', "+i(u-+i()u-"}, {'-', "+i()u-i()u-"}}) {
    TofScript script = {.refused = refused};
    TofDriverProxy tof(std::make_unique<ScriptedTofDriver>(script));
    for (int session = 0; session < 2; ++session) {
      if (tof.PowerUp().ok()) {
        if (tof.Initialize().ok()) {
          tof.AcquireContext({}).IgnoreError();
          tof.Uninitialize().IgnoreError();
        }
        tof.PowerDown().IgnoreError();
      }
      script.refused = 0;
    }
    EXPECT_EQ(script.calls, calls) << refused;
  }
}

}  // namespace
}  // namespace rezaz
