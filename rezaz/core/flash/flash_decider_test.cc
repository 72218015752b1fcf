#include "rezaz/core/flash/flash_decider.h"

#include <gtest/gtest.h>

#include "fmt/format.h"
#include "fmt/ranges.h"

namespace rezaz {
namespace {

constexpr uint8_t kManual = ANDROID_CONTROL_AE_MODE_OFF;
constexpr uint8_t kOn = ANDROID_CONTROL_AE_MODE_ON;
constexpr uint8_t kAuto = ANDROID_CONTROL_AE_MODE_ON_AUTO_FLASH;
constexpr uint8_t kAlways = ANDROID_CONTROL_AE_MODE_ON_ALWAYS_FLASH;
constexpr uint8_t kOff = ANDROID_FLASH_MODE_OFF;
constexpr uint8_t kSingle = ANDROID_FLASH_MODE_SINGLE;
constexpr uint8_t kTorch = ANDROID_FLASH_MODE_TORCH;
constexpr uint8_t kStart = ANDROID_CONTROL_AE_PRECAPTURE_TRIGGER_START;
constexpr uint8_t kCancel = ANDROID_CONTROL_AE_PRECAPTURE_TRIGGER_CANCEL;

// What is applied for each request; "-" when nothing is.
std::string Decide(const std::vector<FlashRequest>& requests) {
  FlashDecider decider({.min_torch_current = 10,
                        .max_torch_current = 100,
                        .min_strobe_current = 100,
                        .max_strobe_current = 1000,
                        .max_flash_level = 10,
                        .max_vendor_level = 90});
  constexpr const char* kModes[] = {"off", "flash", "torch"};
  std::vector<std::string> applied;
  for (const FlashRequest& request : requests) {
    const bool applies = decider.Decide(request);
    const FlashSetting& setting = decider.setting();
    applied.push_back(
        applies ? fmt::format("{}{:.0f}", kModes[static_cast<int>(setting.mode)], fmt::join(setting.currents, ""))
                : "-");
  }
  return fmt::format("{}", fmt::join(applied, " "));
}

TEST(FlashDeciderTest, FollowsTheRequestAndThePrecaptureSequence) {
  const AeFlashResult idle = {.torch_currents = {33}};
  const AeFlashResult lit = {.preflash_currents = {50}, .preflash_state = AeFlashResult::Preflash::kOn};
  const AeFlashResult ready = {
      .main_flash_currents = {400}, .preflash_state = AeFlashResult::Preflash::kOver, .main_flash_required = true};
  // Of an exposure algorithm that tells nothing between preflash and picture, and of one that never goes back to kNone.
  const AeFlashResult silent = {.main_flash_currents = {400}, .main_flash_required = true};
  const AeFlashResult resting = {.preflash_state = AeFlashResult::Preflash::kOver};
  const FlashRequest start = {.ae_mode = kAuto, .flash_mode = kOff, .precapture_trigger = kStart, .ae_result = &lit};
  const std::pair<std::vector<FlashRequest>, std::string> cases[] = {
      {{start,
        {.ae_mode = kAuto, .ae_result = &ready},
        {.ae_mode = kAuto, .is_still_capture = true, .ae_result = &ready}},
       "torch50 off flash400"},
      {{start,
        {.ae_mode = kAuto, .is_still_capture = true, .ae_result = &ready},
        {.ae_mode = kAuto, .is_still_capture = true, .ae_result = &ready},
        {.ae_mode = kAuto, .ae_result = &idle},
        {.ae_mode = kAuto, .is_still_capture = true, .ae_result = &idle}},
       "torch50 flash400 flash400 - off"},
      {{start, {.ae_mode = kAuto, .is_still_capture = true, .ae_result = &lit}, {.ae_mode = kAuto, .ae_result = &idle}},
       "torch50 off off"},
      {{start, {.ae_mode = kAuto, .ae_result = &idle}}, "torch50 off"},
      {{start,
        {.ae_mode = kAuto, .ae_result = &idle},
        {.ae_mode = kAuto, .is_still_capture = true, .ae_result = &silent},
        {.ae_mode = kAuto, .ae_result = &idle}},
       "torch50 off flash400 -"},
      {{{.ae_mode = kOn, .flash_mode = kTorch, .strength_level = 2, .ae_result = &resting},
        {.ae_mode = kOn, .flash_mode = kSingle, .ae_result = &resting}},
       "torch20 flash"},
      {{start, {.ae_mode = kOn, .flash_mode = kSingle, .ae_result = &idle}}, "torch50 flash"},
      {{start, {.ae_mode = kOn, .flash_mode = kTorch, .strength_level = 2, .ae_result = &idle}}, "torch50 torch20"},
      {{{.ae_mode = kAuto, .flash_mode = kTorch, .is_still_capture = true, .ae_result = &idle}}, "off"},
      {{{.ae_mode = kAuto, .is_still_capture = true, .ae_result = &ready}},
       "flash400"},  // another lens got the trigger
      {{{.ae_mode = kAlways, .precapture_trigger = kCancel, .is_still_capture = true, .ae_result = &ready}},
       "flash400"},
      {{{kAuto, kOff, kStart}, {.ae_mode = kAuto, .is_still_capture = true, .is_long_exposure = true}}, "off flash"},
      {{{kAuto, kOff, kStart}, {.ae_mode = kAuto, .is_still_capture = true}}, "off off"},
      {{{.ae_mode = kOn, .flash_mode = kSingle, .precapture_trigger = kStart, .ae_result = &lit},
        {.ae_mode = kOn, .flash_mode = kSingle, .is_still_capture = true, .strength_level = 5}},
       "torch50 flash500"},
      {{{.ae_mode = kOn, .flash_mode = kSingle, .precapture_trigger = kStart, .ae_result = &lit},
        {.ae_mode = kOn, .flash_mode = kSingle, .is_still_capture = true, .ae_result = &ready}},
       "torch50 flash400"},
      {{{kOn, kSingle}, {kOn, kOff}, {kOn, kOff}}, "flash - off"},
      {{{kOn, kSingle}, {kAuto}, {kAuto}}, "flash - off"},
      {{{kOn, kSingle}, {kOn, kSingle}, {kManual, kSingle}}, "flash flash flash"},
      {{{kAuto, kOff, kStart},
        {.ae_mode = kAuto, .is_still_capture = true, .is_long_exposure = true},
        {kAuto, kOff, kStart},
        {.ae_mode = kAuto, .is_still_capture = true}},
       "off flash - off"},
      {{{kAuto, kOff, kStart},
        {kAuto, kOff, kCancel},
        {.ae_mode = kAuto, .is_still_capture = true, .is_long_exposure = true}},
       "off off off"},
      {{{kOn, kSingle, kStart}, {kOn, kTorch}, {.ae_mode = kOn, .flash_mode = kOff, .is_still_capture = true}},
       "off torch off"},
      {{{.ae_mode = kOn, .flash_mode = kTorch, .strength_level = 2},
        {.ae_mode = kOn, .flash_mode = kTorch, .strength_level = 2, .vendor_level = 60},
        {kOn, 3}},
       "torch20 torch70 off"},
      {{{.ae_mode = kOn, .flash_mode = 128, .strength_level = 2, .ae_result = &idle}, {kAuto, kTorch}}, "torch33 off"},
  };
  for (int row = 0; const auto& [requests, applied] : cases) EXPECT_EQ(Decide(requests), applied) << "row " << row++;
}

}  // namespace
}  // namespace rezaz
