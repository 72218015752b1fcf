#include "rezaz/core/proxy_camera/remapping_request_processor.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz/memory/free_image_buffer.h"
#include "rezaz/metadata/camera_metadata_utils.h"

namespace rezaz {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Key;

const CameraId kLogical(nullptr, 0, 0), kPhysical(nullptr, 2, 2), kRemote(nullptr, 7, 7, 7);
constexpr int32_t kLogicalStream = 1, kPhysicalStream = 2;

// Streams of a logical camera and of one behind it; keeps the last result.
class Session : public ForwardingSessionContext {
 public:
  explicit Session(bool remaps) : ForwardingSessionContext(nullptr) {
    CHECK_EQ(configuration.AddStream(kLogical, {.stream_id = kLogicalStream}), OkStatus());
    CHECK_EQ(configuration.AddStream(kPhysical, {.stream_id = kPhysicalStream, .is_framework_physical_stream = true}),
             OkStatus());
    if (remaps) configuration.proxy_camera = kRemote;
  }

  GraphConfiguration* GetGraphConfiguration() const override { return &configuration; }
  const CameraId& GetCameraId() const override { return kLogical; }
  uint32_t GetPartialResultCount(const CameraId&) const override { return 2; }
  Status OnMetadataFrameDone(std::shared_ptr<const CameraMetadata>& metadata, uint32_t, const CameraId& camera,
                             uint32_t, const PhysicalMetadata& physical) override {
    EXPECT_EQ(camera, kLogical);
    is_lost = metadata == nullptr;
    physical_results = physical;
    return OkStatus();
  }

  mutable GraphConfiguration configuration;
  bool is_lost = false;
  PhysicalMetadata physical_results;
};

class Graph : public FrameworkEntryPoint {
 public:
  Status InjectRequest(std::vector<GraphRequestParam> params) override {
    for (const GraphRequestParam& request : params) EXPECT_EQ(request.physical_camera_id, kLogical);
    return answer;
  }
  Status InjectFreeImageBuffer(uint32_t, FreeImageBuffer) override { return answer; }
  Status WaitFlushedRequestsDone(const CameraId&) override { return answer; }
  Status WaitFlushedReprocessingRequestsDone(const CameraId&) override { return answer; }
  void DumpInflightRequests(std::ostream&) override {}
  uint64_t GetInflightRequestCount() override { return 0; }
  std::optional<int64_t> GetMaxInflightManualExposureTime() override { return {}; }
  std::optional<uint32_t> GetOldestInflightRequestId() override { return {}; }
  bool HasResponsesBeingSent() override { return false; }

  Status answer;
};

std::vector<GraphRequestParam> Request(uint32_t frame_number, absl::flat_hash_set<int32_t> streams) {
  return {{.frame_number = frame_number, .physical_camera_id = kPhysical, .requested_output_streams = streams}};
}

class RemappingRequestProcessorTest : public testing::Test {
 protected:
  Status Answer(uint32_t frame_number, uint32_t part, std::shared_ptr<const CameraMetadata> result) {
    return processor_->OnMetadataFrameDone(result, frame_number, kRemote, part, {});
  }
  static std::shared_ptr<const CameraMetadata> Result(uint32_t tag = ANDROID_CONTROL_AE_LOCK) {
    const auto result = std::make_shared<CameraMetadataImplementation>();
    UpdateMetadataOrDie(tag, uint8_t{1}, result.get());
    return result;
  }

  Session session_{/*remaps=*/true};
  Graph graph_;
  const std::unique_ptr<RemappingRequestProcessor> processor_ = *RemappingRequestProcessor::Create(&session_);
};

TEST_F(RemappingRequestProcessorTest, EachPhysicalStreamGetsItsResult) {
  EXPECT_THAT(processor_->InjectRequest(Request(1, {kLogicalStream})), StatusIs(StatusCode::kFailedPrecondition));
  processor_->SetEntryPoint(&graph_);
  for (const int32_t stream : {kLogicalStream, kPhysicalStream}) {
    EXPECT_EQ(*processor_->GetGraphConfiguration()->GetStreamCameraId(stream), kLogical);
  }

  ASSERT_OK(processor_->InjectRequest(Request(1, {kLogicalStream})));
  ASSERT_OK(processor_->InjectRequest(Request(2, {kLogicalStream, kPhysicalStream})));
  ASSERT_OK(processor_->InjectRequest(Request(3, {kPhysicalStream})));
  ASSERT_OK(Answer(1, 2, Result()));
  EXPECT_THAT(session_.physical_results, IsEmpty());
  ASSERT_OK(Answer(2, 1, Result(ANDROID_CONTROL_AWB_LOCK)));
  EXPECT_THAT(session_.physical_results, IsEmpty());
  ASSERT_OK(Answer(2, 2, Result()));
  ASSERT_THAT(session_.physical_results, ElementsAre(Key(kPhysical)));
  EXPECT_EQ(session_.physical_results.at(kPhysical)->GetEntryCount(), 2);  // both parts
  ASSERT_OK(Answer(3, 2, std::make_shared<CameraMetadataImplementation>()));
  EXPECT_TRUE(session_.is_lost);
  EXPECT_THAT(session_.physical_results, IsEmpty());
  EXPECT_THAT(Answer(2, 2, Result()), StatusIs(StatusCode::kInvalidArgument, HasSubstr("FrameworkRequestId 2")));
}

TEST_F(RemappingRequestProcessorTest, ARefusedRequestCanBeMadeAgain) {
  processor_->SetEntryPoint(&graph_);
  graph_.answer = UnavailableError("busy");
  EXPECT_THAT(processor_->InjectRequest(Request(1, {kPhysicalStream})), StatusIs(StatusCode::kUnavailable));
  graph_.answer = OkStatus();
  EXPECT_OK(processor_->InjectRequest(Request(1, {kPhysicalStream})));
}

}  // namespace
}  // namespace rezaz
