#include "rezaz/core/aizoom_roi_config/aizoom_roi_config_node.h"

#include <gtest/gtest.h>

#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/core/data_types/multicam_state.h"
#include "rezaz/core/node_utils/test_support/fed_node.h"
#include "rezaz/core/three_a/test_support/three_a_device.h"
#include "rezaz/fabric/test_support/node_contract.h"

namespace rezaz {
namespace {

using Request = rezaz_api::RoiTrackingRequest;
using TrackingData = FencedPayload<RoiTrackingOutputs>;

// Always wants a start, and keeps what it was told.
class EagerZoom : public AiZoomController {
 public:
  std::string GetName() const override { return "EagerZoom"; }
  StatusOr<std::unique_ptr<AiZoomContext>> CreateContext(const AiZoomContextConfig&) override {
    return std::make_unique<Context>(*this);
  }

  std::shared_ptr<const TrackingData> tracked;
  Status outcome;

 private:
  class Context : public AiZoomContext {
   public:
    explicit Context(EagerZoom& zoom) : zoom_(zoom) {}
    Status ProcessFrame(const AiZoomInput& input, std::shared_ptr<RoiTrackingConfig>& output) override {
      zoom_.tracked = input.roi_tracking_outputs;
      RETURN_IF_ERROR(zoom_.outcome);
      output = std::make_shared<RoiTrackingConfig>(RoiTrackingConfig{.tracking_request = Request::kStart});
      return OkStatus();
    }

   private:
    EagerZoom& zoom_;
  };
};

RequestPayload MakeZoomRequest(uint32_t id, float zoom_ratio) {
  MulticamState state;
  state.zoom_ratio = zoom_ratio;
  auto settings = std::make_shared<CameraMetadataImplementation>();
  settings->InsertOrUpdateRaw(rezaz_vendor_tags::kMulticamState, RawValues::Of(state.bytes()));
  return MakeRequest(id, std::move(settings));
}

std::shared_ptr<TrackingData> MakeTracked(bool found) {
  auto data = std::make_shared<TrackingData>();
  data->payload = std::make_shared<RoiTrackingOutputs>();
  if (found) data->payload->push_back(std::make_shared<RoiTrackingOutput>());
  data->fence.Signal(OkStatus());
  return data;
}

class AiZoomRoiConfigNodeTest : public testing::Test {
 protected:
  AiZoomRoiConfigNodeTest() {
    device_.AddController<AiZoomController>(zoom_);
    node_ = *AiZoomRoiConfigNode::Make("config", device_, {}, device_.camera);
    node_->active_array_size().Set(ThreeADevice::kImageSize);
  }

  ThreeADevice device_;
  const std::shared_ptr<EagerZoom> zoom_ = std::make_shared<EagerZoom>();
  std::shared_ptr<AiZoomRoiConfigNode> node_;
};

TEST_F(AiZoomRoiConfigNodeTest, AnswersEveryFrame) {
  ExpectAnswersEveryFrame(node_, {Feed(node_->request(), [](int64_t id) { return MakeZoomRequest(id, 15); })});
}

TEST_F(AiZoomRoiConfigNodeTest, OnlyAHighZoomIsFollowed) {
  FedNode fed(node_);
  for (const float zoom : {14.99f, 15.f}) fed.Put(node_->request(), MakeZoomRequest(0, zoom)).Advance();
  zoom_->outcome = InternalError("broken");
  fed.Put(node_->request(), MakeZoomRequest(0, 16)).Advance();
  EXPECT_EQ(fed.Pattern(node_->roi_tracking_config()), "-x-");
}

TEST_F(AiZoomRoiConfigNodeTest, WhatWasTouchedGoesFirst) {
  FedNode fed(node_);
  const auto chosen = MakeTracked(/*found=*/true);
  for (const bool touches : {true, false}) {
    const auto touched = MakeTracked(touches);
    fed.Put(node_->aizoom_roi_tracking_data(), chosen).Advance();
    fed.Put(node_->request(), MakeZoomRequest(0, 16)).Put(node_->zir_roi_tracking_data(), touched).Advance();
    EXPECT_EQ(zoom_->tracked, touches ? touched : chosen);
  }
}

}  // namespace
}  // namespace rezaz
