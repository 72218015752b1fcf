/*
 * Runs the real controller on a made-up sysfs tree under DevicePath, and changes what it sees by
 * rewriting or removing nodes. A context samples when it is made, so most checks just ask for a
 * new one; one test keeps its context to watch the thread.
 */
#include "rezaz/controllers/display/real_display_brightness_controller.h"

#include <filesystem>
#include <fstream>
#include <thread>

#include "platform/algorithms/z3a/algo_records.h"
#include "platform/android/sysfs.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/api/util/file.h"

namespace rezaz {
namespace {

class DisplayBrightnessTest : public testing::Test {
 protected:
  DisplayBrightnessTest() {
    // Each test starts from fresh nodes, whatever the one before wrote or removed.
    std::filesystem::remove_all(DevicePath("/sys"));
    EXPECT_TRUE(platform::CreateSysfsNodes(DevicePath("/")));
  }

  static void SetPrimaryState(const char* state) {
    // The temporary stream closes at the end of the statement, so the state is in the file before
    // the next sample.
    std::ofstream(DevicePath("/sys/class/drm/card0-DSI-1/panel/power_state")) << state << "\n";
  }
};

TEST_F(DisplayBrightnessTest, OnlyADisplayThatIsOnHasABrightness) {
  RealDisplayBrightnessController controller(/*has_secondary_display=*/false);
  for (const auto& [state, on] : {std::pair{"On", true}, {"HBM", true}, {"LP", false}, {"MP", false}, {"Off", false}}) {
    SetPrimaryState(state);
    // The context is released within this statement, so each round makes a new one that samples
    // the state just written.
    ASSERT_OK_AND_ASSIGN(const DisplayData data, (*controller.GetContext())->GetDisplayData());
    EXPECT_EQ(data.primary->display_on, on) << state;
    EXPECT_EQ(data.primary->brightness, on ? std::optional(1000) : std::nullopt) << state;
    EXPECT_FALSE(data.has_secondary_display || data.secondary);
  }
}

TEST_F(DisplayBrightnessTest, UsersShareOneContextWhichGoesOnSampling) {
  SetPrimaryState("unreadable");
  RealDisplayBrightnessController controller(/*has_secondary_display=*/true, Milliseconds(1));
  const auto context = *controller.GetContext();
  EXPECT_EQ(*controller.GetContext(), context);
  // The primary opens but its state cannot be read, so the first sample is dropped, the
  // secondary's part included.
  EXPECT_THAT(context->GetDisplayData(), StatusIs(StatusCode::kInternal));
  SetPrimaryState("On");
  // Only the sampling thread can end this early; the deadline keeps a stuck one from hanging the
  // test.
  for (const Time deadline = Now() + Seconds(60); !context->GetDisplayData().ok() && Now() < deadline;) {
    std::this_thread::yield();
  }
  ASSERT_OK_AND_ASSIGN(const DisplayData data, context->GetDisplayData());
  EXPECT_TRUE(data.primary->display_on);
  EXPECT_FALSE(data.secondary->display_on);
}

TEST_F(DisplayBrightnessTest, ADisplayThatIsMissingIsLeftOut) {
  RealDisplayBrightnessController controller(/*has_secondary_display=*/true);
  std::filesystem::remove_all(DevicePath("/sys/class/drm/card0-DSI-1"));
  ASSERT_OK_AND_ASSIGN(const DisplayData data, (*controller.GetContext())->GetDisplayData());
  EXPECT_TRUE(!data.primary && data.secondary);
  // The former context is already gone, so this call tries to open both displays again and finds
  // neither.
  std::filesystem::remove_all(DevicePath("/sys"));
  EXPECT_THAT((*controller.GetContext())->GetDisplayData(), StatusIs(StatusCode::kInternal));
}

}  // namespace
}  // namespace rezaz
