// A flash that does what the test has put into its script.
#pragma once

#include <string>

#include "rezaz/controllers/flash/flash_controller.h"

namespace rezaz {

struct FlashScript {
  Status power_up = OkStatus();
  Status power_down = OkStatus();
  ApplyDetail next_detail = {};
  std::string power_calls = "";  // '+' for each power-up, '-' for each power-down
};

class ScriptedFlashDriver : public FlashDriver {
 public:
  explicit ScriptedFlashDriver(FlashScript* script) : script_(*script) {}

  std::string GetName() const override { return "ScriptedFlash"; }
  Status PowerUp() override {
    script_.power_calls += '+';
    return script_.power_up;
  }
  Status PowerDown() override {
    script_.power_calls += '-';
    return script_.power_down;
  }
  StatusOr<ApplyDetail> Apply(const FlashSetting&) override { return script_.next_detail; }
  StatusOr<uint32_t> GetState() override { return 0u; }
  const rezaz_api::FlashDeviceSpec& GetDeviceSpec() const override { return spec_; }

 private:
  FlashScript& script_;
  const rezaz_api::FlashDeviceSpec spec_;
};

}  // namespace rezaz
