#include "rezaz/core/facestab/facestab_node.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "rezaz/controllers/motion_sensor/motion_sensor_controller.h"
#include "rezaz/core/node_utils/test_support/fed_node.h"
#include "rezaz/core/three_a/test_support/three_a_device.h"
#include "rezaz/fabric/test_support/node_contract.h"

namespace rezaz {
namespace {

constexpr Size kArray = {4000, 3000};
constexpr int32_t kVideoStream = 1;
constexpr int64_t kFrameNs = 33'000'000;

// Moves nothing, and remembers the kinds of frames that it saw.
class IdleFacestab : public FacestabController {
 public:
  std::string GetName() const override { return "IdleFacestab"; }
  StatusOr<std::unique_ptr<FacestabContext>> CreateContext(const FacestabRequirements&) override {
    return std::make_unique<Context>(*this);
  }
  void SetFov(uint32_t, float, float, float) override {}
  float GetCroppingRatio(uint32_t) const override { return 0; }
  bool IsLookaheadEnabled() const override { return true; }
  Size GetMeshSize() const override { return {2, 2}; }

  std::vector<FacestabFrameKind> frames;

 private:
  class Context : public FacestabContext {
   public:
    explicit Context(IdleFacestab& owner) : owner_(owner) {}
    void Process(const FacestabControllerInput& input, const FacestabControllerOutput& output) override {
      owner_.frames.push_back(input.stream_kind);
      if (output.warp_mesh != nullptr) output.warp_mesh->Signal(OkStatus());
      if (output.eis_result != nullptr) output.eis_result->result_fence.Signal(OkStatus());
    }
    std::optional<SampleQueryWindow> GenerateSampleTemporalInterval(const FrameTiming& timing,
                                                                    std::optional<Duration>) override {
      return SampleQueryWindow{*timing.start_of_exposure, *timing.start_of_exposure + 1};
    }

   private:
    IdleFacestab& owner_;
  };
};

class FacestabNodeTest : public testing::Test {
 protected:
  std::shared_ptr<FacestabNode> MakeNode() {
    const FacestabNodeSpec spec = {.camera_id = device_.camera,
                                   .active_array_size = kArray,
                                   .sensor_mode_crop = {0, 0, kArray.width, kArray.height},
                                   .video_stream_ids = {kVideoStream}};
    auto node =
        std::make_shared<FacestabNode>("facestab", spec, controller_, *device_.GetController<MotionSensorController>());
    node->frame_size().Set({64, 48});
    return node;
  }

  ThreeADevice device_;
  const std::shared_ptr<IdleFacestab> controller_ = std::make_shared<IdleFacestab>();
};

TEST_F(FacestabNodeTest, AnswersEveryFrame) {
  const auto node = MakeNode();
  const auto make_request = [](int64_t frame) { return MakeRequest(frame, MakeAutoSettings(), {0, kVideoStream}); };
  const auto make_shutter = [](int64_t frame) { return MakeShutter((frame + 1) * kFrameNs); };
  const auto make_properties = [](int64_t) { return MakeSensorProperties(); };
  ExpectAnswersEveryFrame(node, {Feed(node->sample_query_request(), make_request),
                                 Feed(node->preview_request(), make_request), Feed(node->video_request(), make_request),
                                 Feed(node->sensor_properties_for_sample_query(), make_properties),
                                 Feed(node->sensor_properties_for_preview(), make_properties),
                                 Feed(node->shutter_notification_for_sample_query(), make_shutter),
                                 Feed(node->shutter_notification_for_preview(), make_shutter)});
}

TEST_F(FacestabNodeTest, SteadiesTheVideoOnlyWhereOneIsTaken) {
  const auto node = MakeNode();
  FedNode fed(node, {{node->last_gyro_sample_timestamp_input(), node->last_gyro_sample_timestamp_output()},
                     {node->gyro_query_result_input(), node->gyro_query_result_output()},
                     {node->gyro_query_result_lookahead_input(), node->gyro_query_result_lookahead_output()},
                     {node->request_timestamp(), node->request_timestamp_output()}});
  for (uint32_t id = 0; id < 2; ++id) {
    const RequestPayload request = MakeRequest(id, MakeAutoSettings(), {id == 0 ? kVideoStream : 0});
    const auto shutter = MakeShutter((id + 1) * kFrameNs);
    fed.Put(node->sample_query_request(), request)
        .Put(node->preview_request(), request)
        .Put(node->video_request(), request)
        .Put(node->sensor_properties_for_sample_query(), MakeSensorProperties())
        .Put(node->sensor_properties_for_preview(), MakeSensorProperties())
        .Put(node->shutter_notification_for_sample_query(), shutter)
        .Put(node->shutter_notification_for_preview(), shutter)
        .Advance();
  }
  EXPECT_EQ(fed.Pattern(node->preview_warp_mesh()), "xx");
  EXPECT_EQ(fed.Pattern(node->video_warp_mesh()), "x-");
  using enum FacestabFrameKind;
  EXPECT_THAT(controller_->frames, testing::UnorderedElementsAre(kPreview, kVideo, kPreview, kVideo));
}

}  // namespace
}  // namespace rezaz
