/*
 * Feeds both conditional nodes with small requests and compares what their outputs send. A request
 * names a single output stream, and the conditions look only for its number. The first test fills
 * one batch of four and reads the outputs as patterns; the second advances one frame at a time,
 * since each result depends on the modes announced before it.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "rezaz/api/thread/fenced_optional.h"
#include "rezaz/core/conditional/conditional_dpm_node.h"
#include "rezaz/core/conditional/conditional_node.h"
#include "rezaz/core/node_utils/test_support/fed_node.h"

namespace rezaz {
namespace {

constexpr int32_t kStill = 5;
constexpr int32_t kPhysicalStill = 6;

RequestPayload RequestFor(int32_t stream) {
  return RequestPayload(std::make_shared<GraphRequestParam>(GraphRequestParam{.requested_output_streams = {stream}}));
}

bool WantsPhysicalStill(const RequestPayload& request) {
  return request.requested_output_streams().contains(kPhysicalStill);
}
// A physical still counts as a still too, so this condition opens the branch for both, and the
// narrower one can serve as ignores_blending.
bool WantsStill(const RequestPayload& request) {
  return request.requested_output_streams().contains(kStill) || WantsPhysicalStill(request);
}

TEST(ConditionalNodeTest, DecidesEachFrameOfABatchAndDoesNotWaitForPayloads) {
  const auto node = *ConditionalNode::Make("snapshot_conditional", 1, /*forward_request=*/true, WantsStill, 4);
  FedNode fed(node);
  // Its fence is never signalled, so a node that waited for payloads could not pass it on.
  const auto unfinished = std::make_shared<FencedPayload<int>>();
  // Frame 0 has an unwanted request, frame 1 no input, frame 2 no request, and frame 3 has all it
  // needs. Hence -x-x for the requests and ---x for the input.
  fed.Put(node->request(), RequestFor(0)).Put(node->input(0), unfinished).Advance();
  fed.Put(node->request(), RequestFor(kStill)).Advance();
  fed.Put(node->input(0), unfinished).Advance();
  fed.Put(node->request(), RequestFor(kStill)).Put(node->input(0), unfinished).Advance();

  EXPECT_EQ(fed.Pattern(node->request_output()), "-x-x");
  EXPECT_EQ(fed.Pattern(node->output(0)), "---x");
  // The same address shows that the payload itself was passed on and not a copy.
  EXPECT_EQ(fed.Last<FencedPayload<int>>(node->output(0)), unfinished.get());
  EXPECT_FALSE(unfinished->fence.IsSignaled());
}

TEST(ConditionalDpmNodeTest, GivesTheLastModeToTheRequestsThatNeedTheBranch) {
  using enum PowerMode;
  // The rows build on each other. kNormal arrives with an unwanted request, gives kStandby, and
  // shows up one row later. kLowPowerLight is held back by a false blend, sent once the signal is
  // dropped, and sent again in the last row, where the physical still overrules a false blend.
  const struct {
    PowerMode announced;
    std::optional<int32_t> stream;  // none: a dropped request, as the next
    std::optional<bool> blend;
    PowerMode sent;
  } kFrames[] = {{kUndefined, kStill, true, kUndefined},
                 {kNormal, 0, true, kStandby},
                 {kUndefined, kStill, true, kNormal},
                 {kLowPowerLight, kStill, false, kStandby},
                 {kUndefined, kStill, {}, kLowPowerLight},
                 {kUndefined, {}, true, kStandby},
                 {kUndefined, kPhysicalStill, false, kLowPowerLight}};
  const auto node = *ConditionalDpmNode::Make(
      "conditional_dpm", WantsStill, {.blending_condition_enabled = true, .ignores_blending = WantsPhysicalStill});
  FedNode fed(node);
  fed.multicam_state = {.lead_camera_id = 3};
  for (const auto& [announced, stream, blend, sent] : kFrames) {
    if (stream) fed.Put(node->request(), RequestFor(*stream));
    if (blend) fed.Put(node->GetBlendingConditionInputPort(), BlendingSignal{*blend});
    fed.Advance(1, announced);
    const Frame& frame = *fed.Sent(node->dpm_mode_output()).back();
    EXPECT_EQ(GetPowerModeFromFrame(frame), sent) << frame.GetAbsoluteFrameNumber();
    // The state is copied from the request's frame, so it is expected exactly where a request was
    // put.
    EXPECT_EQ(frame.GetMulticamState().ok(), stream.has_value());
  }
}

}  // namespace
}  // namespace rezaz
