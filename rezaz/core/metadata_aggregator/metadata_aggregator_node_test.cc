/*
 * Drives a metadata aggregator by hand and checks what leaves its early and final outputs. Start()
 * wires one source of requests and one of producer metadata to the node and creates the sinks, so
 * it comes before anything else. A test then queues frames with Request() and Produce(), or drops
 * them at the port, and lets RunUntilIdle() work them off before it reads the sinks by frame.
 */
#include <cstdint>
#include <memory>
#include <utility>

#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/core/metadata_aggregator/metadata_aggregator_node.h"
#include "rezaz/fabric/test_support/manual_graph.h"
#include "rezaz/metadata/camera_metadata_utils.h"

namespace rezaz {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// Of tags with 32-bit integers.
std::shared_ptr<const CameraMetadata> Tags(std::initializer_list<std::pair<uint32_t, int32_t>> values) {
  const auto metadata = std::make_shared<CameraMetadataImplementation>();
  for (const auto& [tag, value] : values) UpdateMetadataOrDie(tag, value, metadata.get());
  return metadata;
}

class MetadataAggregatorNodeTest : public testing::Test {
 protected:
  void Start(uint32_t window_size) {
    const auto node = graph_.Add<MetadataAggregatorNode>(
        "aggregator", MetadataAggregatorNode::Spec{
                          .num_early_metadata_inputs = 1, .num_final_metadata_inputs = 1, .window_size = window_size});
    PortProxy::ConnectOrDie(node->request(), requests_->output());
    // Both inputs hang on the same producer, so one Produce() feeds the early and the final result
    // of its frame.
    PortProxy::ConnectOrDie({node->GetEarlyMetadataInputPort(0), node->GetFinalMetadataInputPort(0)},
                            producer_->output());
    early_ = graph_.AddSink(node->early_metadata());
    final_ = graph_.AddSink(node->final_metadata());
    // The node must refuse to start without mandatory metadata, so this attempt has to come before
    // Set() below.
    EXPECT_THAT(node->Start(true),
                StatusIs(StatusCode::kFailedPrecondition, testing::HasSubstr("mandatory metadata unset")));
    node->mandatory_metadata().Set(Tags({{ANDROID_SENSOR_SENSITIVITY, 100}}));
    graph_.StartAll();
  }

  // Request numbers run 50 ahead of the graph's frames: frame 1 is request 51, and a mix-up of the
  // two shows. `settings` may be null.
  void Request(int64_t frame, std::shared_ptr<const CameraMetadata> settings) {
    requests_->port.SendPayload(frame,
                                RequestPayload(std::make_shared<GraphRequestParam>(GraphRequestParam{
                                    .frame_number = static_cast<uint32_t>(50 + frame), .request_settings = settings})));
  }
  void Produce(int64_t frame, std::shared_ptr<const CameraMetadata> tags) {
    producer_->port.SendPayload(frame, SharedMetadataSource({}, tags));
  }

  // For frames that carry metadata: the payload is dereferenced without a look at its status, so a
  // drop is checked with IsFrameDrop() instead.
  static CameraMetadata::Entry<int32_t> Value(const std::shared_ptr<SinkNode>& sink, int frame, uint32_t tag) {
    return (*sink->frames.at(frame)->AsMetadata())->GetEntryData<int32_t>(tag);
  }

  // Declared first because the sources below are added to it while the members are initialised;
  // `domain_` has to precede them too.
  ManualGraph graph_;
  const std::shared_ptr<TimeDomain> domain_ = std::make_shared<CameraTimeDomain>(0);
  const std::shared_ptr<SourceNode<RequestPayload>> requests_ =
      graph_.Add<SourceNode<RequestPayload>>("requests", domain_);
  const std::shared_ptr<SourceNode<SharedMetadataSource>> producer_ =
      graph_.Add<SourceNode<SharedMetadataSource>>("producer", domain_);
  std::shared_ptr<SinkNode> early_, final_;
};

TEST_F(MetadataAggregatorNodeTest, MergesEachFrameOfABatchAndDropsOnlyWithItsRequest) {
  // One window holds three cases: a complete frame, one whose producer drops, and one whose
  // request is dropped.
  Start(3);
  Request(0, Tags({}));
  Produce(0, Tags({{ANDROID_SENSOR_SENSITIVITY, 800}, {ANDROID_CONTROL_AE_REGIONS, 1}}));
  Request(1, nullptr);
  producer_->port.SendDrop(1);
  requests_->port.SendDrop(2);
  Produce(2, Tags({}));
  graph_.RunUntilIdle();

  EXPECT_THAT(Value(final_, 0, ANDROID_SENSOR_SENSITIVITY), ElementsAre(800));
  EXPECT_THAT(Value(final_, 0, ANDROID_CONTROL_AE_REGIONS), ElementsAre(1));
  // No producer spoke for frame 1, so the mandatory 100 fills in.
  EXPECT_THAT(Value(final_, 1, ANDROID_SENSOR_SENSITIVITY), ElementsAre(100));
  // Null settings name no overriding frame, which leaves the request's own number, 50 + 1.
  EXPECT_THAT(Value(final_, 1, ANDROID_CONTROL_SETTINGS_OVERRIDING_FRAME_NUMBER), ElementsAre(51));
  EXPECT_TRUE((*final_->frames[1]->AsMetadata())->Exists(rezaz_vendor_tags::kIsFinalResult));
  // The producer did deliver for frame 2, but a dropped request takes the result with it.
  EXPECT_TRUE(final_->frames.at(2)->IsFrameDrop());

  EXPECT_THAT(Value(early_, 0, ANDROID_SENSOR_SENSITIVITY), ElementsAre(800));
  // The regions came in the same producer frame as the sensitivity, yet only the final result
  // carries them.
  EXPECT_THAT(Value(early_, 0, ANDROID_CONTROL_AE_REGIONS), IsEmpty());
  EXPECT_TRUE((*early_->frames.at(1)->AsMetadata())->IsEmpty());
}

TEST_F(MetadataAggregatorNodeTest, AZoomOverrideAddsOnlyTheZoomTagsThatNoProducerSupplied) {
  Start(1);
  // The kind doubles as the frame: off is read back as frame 0 and zoom as frame 1.
  for (const int32_t kind : {ANDROID_CONTROL_SETTINGS_OVERRIDE_OFF, ANDROID_CONTROL_SETTINGS_OVERRIDE_ZOOM}) {
    Request(kind, Tags({{ANDROID_CONTROL_SETTINGS_OVERRIDING_FRAME_NUMBER, 60},
                        {ANDROID_CONTROL_SETTINGS_OVERRIDE, kind},
                        {ANDROID_SCALER_CROP_REGION, 1},
                        {ANDROID_CONTROL_AF_REGIONS, 2}}));
    Produce(kind, Tags({{ANDROID_SCALER_CROP_REGION, 3}}));
  }
  graph_.RunUntilIdle();

  // Without an override the request's 60 still gets through, in place of its own number 50, but
  // neither the kind nor the regions do.
  EXPECT_THAT(Value(final_, 0, ANDROID_CONTROL_SETTINGS_OVERRIDING_FRAME_NUMBER), ElementsAre(60));
  EXPECT_THAT(Value(final_, 0, ANDROID_CONTROL_SETTINGS_OVERRIDE), IsEmpty());
  EXPECT_THAT(Value(final_, 0, ANDROID_CONTROL_AF_REGIONS), IsEmpty());
  EXPECT_THAT(Value(final_, 1, ANDROID_CONTROL_SETTINGS_OVERRIDE), ElementsAre(1));
  // Both sides have a crop region and the producer's 3 wins over the request's 1; the AF regions,
  // which it left out, come from the request.
  EXPECT_THAT(Value(final_, 1, ANDROID_SCALER_CROP_REGION), ElementsAre(3));
  EXPECT_THAT(Value(final_, 1, ANDROID_CONTROL_AF_REGIONS), ElementsAre(2));
}

}  // namespace
}  // namespace rezaz
