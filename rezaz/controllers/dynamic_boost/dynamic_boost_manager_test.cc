/*
 * Checks the timing of a single boost instance and then the manager's arithmetic, logging and
 * identifiers. The stub rule returns a fixed factor or the input's parameter, so each step chooses
 * what is wanted, and the instance test passes its own times instead of reading a clock.
 */
#include "rezaz/controllers/dynamic_boost/dynamic_boost_manager.h"

#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/test_support/status_matchers.h"

namespace rezaz {
namespace {

// Wants the input's parameter, unless it has a factor of its own; fails for a negative one.
struct Rule : DynamicBoostRule {
  explicit Rule(BoostReason reason, std::optional<float> factor = std::nullopt) : reason(reason), factor(factor) {}

  StatusOr<float> Evaluate(const BoostInput& input) override {
    // A fixed factor hides the parameter, so a parameter of -1 makes only the rules without one
    // fail.
    if (factor.value_or(input.parameter) < 0) return InternalError("no opinion");
    return factor.value_or(input.parameter);
  }
  std::string ToString() const override { return std::string(BoostReasonToString(reason)); }
  std::string ToDetailedString() const override { return ToString(); }
  BoostReason GetReason() const override { return reason; }

  const BoostReason reason;
  const std::optional<float> factor;
};

TEST(DynamicBoostInstance, ABoostThatMustCoolDownLastsASecondAndThenWaitsOne) {
  // The boost of 6000 is cut at 7000, its cooldown ends at 8000 and the next boost starts in that
  // same step. That one ends early at 8100, when the rule wants 1, and the cooldown lasts until
  // 9100. At 9100 nothing is wanted, so the instance goes idle and can boost at 9101.
  const struct {
    int milliseconds;
    float wanted;
    float granted;
  } kSteps[] = {{5000, 0.5, 0.5}, {6000, 2, 2}, {6999, 2.5, 2.5}, {7000, 2, 1}, {7999, 2, 1},
                {8000, 2, 2},     {8100, 1, 1}, {9099, 2, 1},     {9100, 1, 1}, {9101, 2, 2}};
  DynamicBoostInstance limited(std::make_unique<Rule>(BoostReason::kZoom), /*mandatory_cooldown=*/true);
  DynamicBoostInstance free(std::make_unique<Rule>(BoostReason::kZoom), /*mandatory_cooldown=*/false);
  for (const auto& [milliseconds, wanted, granted] : kSteps) {
    EXPECT_EQ(*limited.Apply({.parameter = wanted}, Milliseconds(milliseconds)), granted) << milliseconds;
    // Without the cooldown the same steps pass through unchanged.
    EXPECT_EQ(*free.Apply({.parameter = wanted}, Milliseconds(milliseconds)), wanted) << milliseconds;
  }
}

TEST(DynamicBoostManager, MultipliesTheRulesThatAnswerUpToItsCap) {
  const LogCapture log;
  DynamicBoostManager manager;
  EXPECT_EQ(*manager.ApplyRules({}), 1);
  // The factor starts as 1, so a product of 1 is no change and is not logged.
  EXPECT_EQ(log.text(), "");
  const int64_t zoom = manager.AddRule(std::make_unique<Rule>(BoostReason::kZoom, 2), false);
  manager.AddRule(std::make_unique<Rule>(BoostReason::kBacklog), false);
  // 2 times 2 is 4, which the default cap lowers to 3.
  EXPECT_EQ(*manager.ApplyRules({.parameter = 2}), 3);
  EXPECT_THAT(log.text(), testing::HasSubstr("from 1 to 3. Reasons: id: 0 Zoom; id: 1 Backlog\n"));
  EXPECT_EQ(*manager.ApplyRules({.parameter = 1.25}), 2.5);
  // The backlog rule fails and is left out, so the 2 of the zoom rule remains.
  EXPECT_EQ(*manager.ApplyRules({.parameter = -1}), 2);
  ASSERT_OK(manager.DeleteRule(zoom));
  // With the zoom rule gone the product is 0.5, which has no lower bound to meet.
  EXPECT_EQ(*manager.ApplyRules({.parameter = 0.5}), 0.5);
  EXPECT_THAT(manager.DeleteRule(zoom), StatusIs(StatusCode::kInvalidArgument));
}

TEST(DynamicBoostManager, MostReasonsHaveOneRule) {
  DynamicBoostManager manager;
  EXPECT_EQ(manager.AddRule(std::make_unique<Rule>(BoostReason::kZoom), false), 0);
  std::unique_ptr<DynamicBoostRule> second = std::make_unique<Rule>(BoostReason::kZoom);
  EXPECT_EQ(manager.AddRule(std::move(second), false), DynamicBoostManager::kRefused);
  // A refused rule has to stay with the caller, although it was passed by std::move.
  EXPECT_NE(second, nullptr);
  // The refusal above used up 1. This reason may have several rules, so both are accepted.
  for (const int id : {2, 3})
    EXPECT_EQ(manager.AddRule(std::make_unique<Rule>(BoostReason::kOnDemandImageProcessingHal), false), id);
}

}  // namespace
}  // namespace rezaz
