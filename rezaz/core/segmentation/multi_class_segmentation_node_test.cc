#include "rezaz/core/segmentation/multi_class_segmentation_node.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <deque>
#include <thread>

#include "platform/imaging_driver/fence.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/core/data_types/face_detect_data_impl.h"
#include "rezaz/core/node_utils/test_support/fed_node.h"
#include "rezaz/core/post_processing/test_support/output_test_support.h"
#include "rezaz/core/three_a/test_support/three_a_device.h"
#include "rezaz/fabric/test_support/node_contract.h"
#include "rezaz/memory/heap_allocator.h"
#include "rezaz/memory/make_image.h"
#include "rezaz/metadata/camera_metadata_utils.h"

namespace rezaz {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
namespace tags = rezaz_vendor_tags;

constexpr Size kMaskSize = {8, 4};
constexpr int32_t kPerson = 7;  // their instances
constexpr int32_t kPet = 8;

// Fills each image with its kind and finds one person and one pet. The test ends the runs of its hardware.
class FakeSegmenter : public MultiClassSegmentationController,
                      public MultiClassSegmentationContext,
                      public std::enable_shared_from_this<FakeSegmenter> {
 public:
  std::string GetName() const override { return "FakeSegmenter"; }
  StatusOr<std::shared_ptr<MultiClassSegmentationContext>> CreateContext(
      const MultiClassSegmentationRequirements&) override {
    return shared_from_this();
  }

  StatusOr<std::shared_ptr<Image>> AllocateOutput(Allocator& allocator, const Image::Sideband& sideband, int32_t kind,
                                                  const AllocationLogMetadata& metadata) override {
    ASSIGN_OR_RETURN(std::shared_ptr<Image> image,
                     AllocateImage(allocator, GetSoftwareFenceFactory(), sideband,
                                   {*ImageFormat::Make(kMaskSize, HalPixelFormat::Y8), kAllocHeap}, metadata));
    kinds[image.get()] = static_cast<uint8_t>(kind);
    return image;
  }

  Status Run(const MultiClassRunRequest& request, const SegmentationOutputs& outputs) override {
    ++runs;
    aspect_ratio = request.aspect_ratio;
    if (!next_run.ok()) return std::exchange(next_run, OkStatus());
    for (const auto& image : outputs.images) {
      if (image == nullptr) continue;
      const auto pixels = *Image::MappedImage::Make(*image, BufferAccessMode::kWrite);
      std::fill_n(pixels->GetPointer(0), kMaskSize.area(), kinds.at(image.get()));
    }
    if (outputs.detection_result != nullptr) {
      using Detection = McssdDetectionResult;
      outputs.detection_result->GetBoundingBoxes(Detection::kHumanBody) = {{RectF(10.9f, 20, 30, 40), 0.987f, 3}};
      outputs.detection_result->GetBoundingBoxes(Detection::kPetBody) = {{std::nullopt, 0.5f, 300}};
    }
    if (outputs.saliency_data != nullptr) std::ranges::fill(outputs.saliency_data->GetSaliencyHeatMapBuffer(), 0xF7);
    return OkStatus();
  }

  StatusOr<int> RunOffloadStage(const MultiClassRunRequest& request, const SegmentationOutputs&) override {
    const platform::SyncFence fence = imaging_driver::MakeFence();
    hardware.push_back(fence.signal_fd);
    return fence.fence_fd;
  }
  Status RunResultStage(const MultiClassRunRequest& request, const SegmentationOutputs& outputs) override {
    return Run(request, outputs);
  }
  void EndHardwareRun(int error) {
    imaging_driver::SignalFence(hardware.front(), error);
    close(hardware.front());
    hardware.pop_front();
  }

  Status Associate(const AssociationInput& input, SubjectAssociation& result) override {
    result.bodies.human_body_by_instance = {{kPerson, 3}};
    result.bodies.pet_body_by_instance = {{kPet, 300 % 256}};
    result.faces.instance_by_face = {{1, kPerson}};
    result.subjects.subjects = {{kPerson,
                                 {.id = 5,
                                  .subject_class = Subject::Class::kHuman,
                                  .parts = {{Subject::Part::kFace, {RectF(0.25f, 0.5f, 0.5f, 0.75f), 0.5f}}},
                                  .linked_id = kPet}}};
    return OkStatus();
  }
  void Flush() override { ++flushes; }

  std::map<const Image*, uint8_t> kinds;
  Status next_run;
  std::deque<int> hardware;
  int runs = 0;
  int flushes = 0;
  float aspect_ratio = 0;
};

struct Analyzer : CameraPerformanceAnalyzer {
  void RecordSegmentation(uint32_t, bool dropped) override { frames += dropped ? '-' : 'x'; }
  std::string frames;
};

struct Device : ThreeADevice {
  Device() {
    AddController<MultiClassSegmentationController>(segmenter);
    AddController<FdEventRelayController>(
        std::make_shared<FdEventRelayController>(std::make_shared<FdEventRelay>(MakeSyscallInterface())));
  }
  std::shared_ptr<FakeSegmenter> segmenter = std::make_shared<FakeSegmenter>();
};

std::shared_ptr<Image> MakePicture() {
  auto buffer = std::make_shared<HeapBuffer<uint8_t>>(Buffer::Sigil(), 64 * 48 * 3 / 2, BufferCompression::kNone,
                                                      GetDoneFenceFactory());
  return *MakeYuv420Image({64, 48}, {.crop_region = NormalizedCrop(0, 0, 0.5f, 1)}, std::move(buffer));
}

std::shared_ptr<rezaz_api::FaceDetectData> MakeFaces() {
  auto faces = std::make_shared<FaceDetectDataImpl>();
  faces->Complete({});
  return faces;
}

RequestPayload AskForPortraitMask(uint32_t id) {
  auto settings = MakeAutoSettings();
  UpdateMetadataOrDie(tags::kPortraitMaskRequest, uint8_t{1}, settings.get());
  return MakeRequest(id, settings);
}

class MultiClassSegmentationNodeTest : public testing::Test {
 protected:
  std::shared_ptr<MultiClassSegmentationNode> MakeNode(const MultiClassSegmentationNodeOptions& options) {
    const auto node = *MultiClassSegmentationNode::Make("segmentation", device_, allocator_, options, device_.camera);
    node->active_array_size().Set({1600, 1200});
    return node;
  }

  static FedNode Connect(const std::shared_ptr<MultiClassSegmentationNode>& node) {
    std::vector<std::pair<InputProxy, OutputProxy>> edges;
    const auto loop = [&](const InputProxy& input, const OutputProxy& output) {
      if (input.enabled()) edges.emplace_back(input, output);
    };
    loop(node->association_io_input(), node->association_io_output());
    loop(node->per_frame_io_input(), node->per_frame_io_output());
    loop(node->prev_segmentation_metadata(), node->segmentation_metadata());
    return FedNode(node, edges);
  }

  void Feed(FedNode& fed, MultiClassSegmentationNode& node) {
    fed.Put(node.request(), AskForPortraitMask(next_frame_++)).Put(node.rgb_image(), MakePicture());
    if (node.shutter_notification().enabled())
      fed.Put(node.shutter_notification(), MakeShutter(Seconds(5) / Nanoseconds(1)));
    if (node.face_detection_for_association().enabled()) fed.Put(node.face_detection_for_association(), MakeFaces());
    fed.Advance(1, PowerMode::kNormal);
  }

  // Empty after a drop.
  static std::shared_ptr<const CameraMetadata> LastMetadata(const FedNode& fed, const OutputProxy& output) {
    const auto* const source = fed.Last<SharedMetadataSource>(output);
    return source != nullptr ? source->GetMetadata() : std::make_shared<CameraMetadataImplementation>();
  }

  const std::shared_ptr<OutputAllocator> allocator_ = std::make_shared<OutputAllocator>();
  Device device_;
  uint32_t next_frame_ = 0;
};

TEST_F(MultiClassSegmentationNodeTest, AnswersEveryFrame) {
  for (const int32_t batch_size : {1, 4}) {
    for (const bool everything : {false, true}) {
      SCOPED_TRACE(testing::Message() << "batches of " << batch_size << (everything ? " with everything" : ""));
      const auto node = MakeNode({.multi_class_outputs = everything,
                                  .instance_outputs = everything,
                                  .stage_detection_output = true,
                                  .saliency_output = true,
                                  .association_metadata_output = true,
                                  .rgb_two_frames = everything,
                                  .window_skip = batch_size});
      std::vector<InputFeed> feeds = {rezaz::Feed(node->request(), [](int64_t frame) { return MakeRequest(frame); }),
                                      rezaz::Feed(node->rgb_image(), [](int64_t) { return MakePicture(); })};
      if (everything) {
        feeds.push_back(rezaz::Feed(node->face_detection_for_association(), [](int64_t) { return MakeFaces(); }));
      }
      ExpectAnswersEveryFrame(node, feeds);
    }
  }
}

// The first byte of a mask; its kind.
int KindIn(const FedNode& fed, const OutputProxy& output) {
  const auto* const mask = fed.Last<SegmentationMaskView>(output);
  return mask != nullptr ? **mask->GetBuffer() : -1;
}

TEST_F(MultiClassSegmentationNodeTest, TellsPeopleAndPetsApart) {
  const auto node = MakeNode({.multi_class_outputs = true,
                              .instance_outputs = true,
                              .stage_detection_output = true,
                              .saliency_output = true,
                              .association_metadata_output = true});
  FedNode fed = Connect(node);
  Feed(fed, *node);
  EXPECT_FLOAT_EQ(device_.segmenter->aspect_ratio, 4.0f / 3);
  EXPECT_EQ(KindIn(fed, node->class_mask()), 5);
  EXPECT_EQ(KindIn(fed, node->skin_probability_mask()), 9);
  EXPECT_EQ(KindIn(fed, node->instance_id_mask()), 11);
  EXPECT_EQ(KindIn(fed, node->face_catmap()), 12);
  EXPECT_EQ(fed.Last<SegmentationMaskView>(node->class_mask())->GetValidRegion(), NormalizedCrop());
  EXPECT_FLOAT_EQ(fed.Last<StageDetectionProbability>(node->stage_detection_probability())->probability, 13 / 255.0f);

  auto* const saliency = const_cast<SaliencyData*>(fed.Last<SaliencyData>(node->saliency_data()));
  ASSERT_NE(saliency, nullptr);
  EXPECT_EQ(saliency->GetSimplifiedSaliencyHeatMapBuffer()[0], 0xFF);
  EXPECT_EQ(saliency->valid_region, NormalizedCrop(0, 0, 0.5f, 1));
  EXPECT_TRUE(saliency->timestamp.has_value());

  const auto detected = LastMetadata(fed, node->segmentation_metadata());
  EXPECT_FALSE(detected->GetEntryData<uint8_t>(tags::kPortraitSegmentationMask).empty());
  EXPECT_EQ(detected->GetFirst<int32_t>(tags::kSubjectCount), 2);
  EXPECT_THAT(detected->GetEntryData<int32_t>(tags::kSubjectPartRectangles), ElementsAre(10, 20, 30, 40, 0, 0, 0, 0));
  EXPECT_THAT(detected->GetEntryData<int32_t>(tags::kSubjectPartScores), ElementsAre(98, 50));
  EXPECT_THAT(detected->GetEntryData<int32_t>(tags::kSubjectIds), ElementsAre(3, 300));
  EXPECT_THAT(detected->GetEntryData<uint8_t>(tags::kSubjectClasses), ElementsAre(1, 2));

  const auto linked = LastMetadata(fed, node->association_metadata());
  EXPECT_THAT(linked->GetEntryData<int32_t>(tags::kLinkedSubjectIds), ElementsAre(kPerson, -1));
  EXPECT_THAT(linked->GetEntryData<uint8_t>(tags::kLinkedSubjectClasses), ElementsAre(1, 0));
  EXPECT_EQ(fed.Last<FaceInstanceIdMap>(node->face_instance_id_map())->instance_by_face.at(1), kPerson);
}

TEST_F(MultiClassSegmentationNodeTest, ListsSubjectsInPixelsOfTheArray) {
  const auto node = MakeNode({.multi_class_outputs = true,
                              .instance_outputs = true,
                              .association_metadata_output = true,
                              .subject_list_output = true});
  FedNode fed = Connect(node);
  Feed(fed, *node);
  ASSERT_NE(fed.Last<SubjectList>(node->subject_list()), nullptr);
  const auto subjects = LastMetadata(fed, node->association_metadata());
  EXPECT_EQ(subjects->GetFirst<int32_t>(tags::kSubjectCount), 1);
  EXPECT_THAT(subjects->GetEntryData<int32_t>(tags::kSubjectPartRectangles), ElementsAre(400, 600, 800, 900));
  EXPECT_THAT(subjects->GetEntryData<int32_t>(tags::kSubjectPartScores), ElementsAre(50));
  EXPECT_THAT(subjects->GetEntryData<int32_t>(tags::kLinkedSubjectIds), ElementsAre(kPet));
  EXPECT_THAT(LastMetadata(fed, node->segmentation_metadata())->GetEntryData<int32_t>(tags::kSubjectCount), IsEmpty());
}

TEST_F(MultiClassSegmentationNodeTest, AFailedRunFailsItsFrameOnly) {
  const auto node = MakeNode({.wide_input = true});
  FedNode fed = Connect(node);
  device_.segmenter->next_run = InternalError("busy");
  Feed(fed, *node);
  Feed(fed, *node);
  const auto& masks = fed.Sent(node->class_mask());
  EXPECT_EQ(Fence::GetStatus(*masks[0]).code(), StatusCode::kInternal);
  EXPECT_EQ(Fence::GetStatus(*masks[1]), OkStatus());
  EXPECT_EQ(fed.Pattern(node->segmentation_metadata()), "-x");
  EXPECT_EQ(KindIn(fed, node->class_mask()), 0);
  EXPECT_EQ(fed.Last<SegmentationMaskView>(node->class_mask())->GetValidRegion(), NormalizedCrop(0, 0, 1, 0.75f));
}

TEST_F(MultiClassSegmentationNodeTest, AFullAllocatorCostsOneFrame) {
  const auto node = MakeNode({.multi_class_outputs = true, .instance_outputs = true, .saliency_output = true});
  FedNode fed = Connect(node);
  Feed(fed, *node);
  for (int call = 1, calls = allocator_->calls; call <= calls; ++call) {
    allocator_->failing_call = allocator_->calls + call;
    Feed(fed, *node);
    Feed(fed, *node);
  }
  for (const OutputProxy& output : {node->segmentation_mask(), node->class_mask(), node->saliency_data()}) {
    const std::string frames = fed.Pattern(output);
    EXPECT_EQ(frames.substr(0, 5), "x-x-x");
    EXPECT_EQ(std::ranges::count(frames, '-'), (std::ssize(frames) - 1) / 2);
  }
}

TEST_F(MultiClassSegmentationNodeTest, AThrottledFrameHasTheOutputsOfTheLast) {
  const auto node = MakeNode({.reuse_cached_outputs = true});
  FedNode fed = Connect(node);
  ThrottleDecision& decision = device_.throttle[ThrottleFeature::kMulticlassSegmentation];
  decision = ThrottleDecision::FrameRateLimit(30);  // no less than it runs at anyway
  Feed(fed, *node);
  Feed(fed, *node);
  EXPECT_EQ(device_.segmenter->runs, 2);
  decision = ThrottleDecision::FrameRateLimit(0.001f);
  Feed(fed, *node);
  const Image* const last = fed.Last<Image>(node->segmentation_mask());
  Feed(fed, *node);
  EXPECT_EQ(device_.segmenter->runs, 3);
  EXPECT_EQ(fed.Last<Image>(node->segmentation_mask()), last);
  decision = ThrottleDecision::Bypass();
  Feed(fed, *node);
  EXPECT_EQ(fed.Pattern(node->segmentation_mask()), "xxxx-");
  EXPECT_EQ(fed.Pattern(node->segmentation_metadata()), "xxx--");
}

// The hardware answers on a thread of its own.
void RunUntilSent(FedNode& fed, const OutputProxy& output, size_t frames) {
  const int64_t deadline = GetCurrentBootTimeNanos() + Seconds(20) / Nanoseconds(1);
  while (fed.Sent(output).size() < frames && GetCurrentBootTimeNanos() < deadline) {
    if (fed.graph.RunUntilIdle() == 0) std::this_thread::yield();
  }
  ASSERT_EQ(fed.Sent(output).size(), frames);
}

TEST_F(MultiClassSegmentationNodeTest, TheHardwareFailsItsFrameOnlyAndAFlushKeepsItIdle) {
  const auto node = MakeNode({.multi_class_outputs = true,
                              .instance_outputs = true,
                              .stage_detection_output = true,
                              .saliency_output = true,
                              .association_metadata_output = true,
                              .async_offload = true});
  Analyzer analyzer;
  node->SetPerformanceAnalyzer(&analyzer);
  FedNode fed = Connect(node);
  const auto outcome_of = [&](int frame) {
    std::vector<StatusCode> codes;
    for (const OutputProxy& output : {node->segmentation_mask(), node->person_probability_mask(), node->saliency_data(),
                                      node->mcssd_detection_result(), node->association_io_output()}) {
      codes.push_back(Fence::GetStatus(*fed.Sent(output)[frame]).code());
    }
    return codes;
  };
  size_t done = 0;
  for (const int error : {0, -EIO, 0}) {
    Feed(fed, *node);
    ASSERT_EQ(device_.segmenter->hardware.size(), 1u);
    EXPECT_THAT(outcome_of(done), testing::Each(StatusCode::kUnavailable)) << "sent before they are filled";
    device_.segmenter->EndHardwareRun(error);
    RunUntilSent(fed, node->segmentation_metadata(), ++done);
    const auto outcomes = outcome_of(done - 1);
    EXPECT_EQ(std::ranges::count(outcomes, StatusCode::kOk), error == 0 ? 5 : 0);
  }
  EXPECT_EQ(fed.Pattern(node->segmentation_metadata()), "x-x");

  const std::shared_ptr<TimeDomain> domain = node->request().port()->GetTimeDomain();
  node->Flush({{domain, FlushMark{domain, int64_t{next_frame_}, next_frame_}}});
  EXPECT_EQ(device_.segmenter->flushes, 1);
  Feed(fed, *node);
  EXPECT_THAT(device_.segmenter->hardware, IsEmpty());
  Feed(fed, *node);
  EXPECT_EQ(device_.segmenter->hardware.size(), 1u);
  EXPECT_EQ(fed.Pattern(node->segmentation_mask()), "xxx-x");
  EXPECT_EQ(analyzer.frames, "xx-") << "of the frames whose hardware run has ended well, and of the flushed one";
}

}  // namespace
}  // namespace rezaz
