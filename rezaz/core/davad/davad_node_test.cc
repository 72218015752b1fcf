/*
 * Runs DavadNode on made-up frames with a DavadControllerImpl behind it, and checks its shading
 * tables, its dump records and its outputs when the controller fails. Each test calls MakeNode
 * first, because Points needs the tuning controller made there. Three tests then drive the node by
 * hand: PutFrame hands a FedNode the three inputs, Advance moves it on, and Last or Pattern reads
 * what came out. The other leaves this to ExpectAnswersEveryFrame.
 */
#include "rezaz/core/davad/davad_node.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "rezaz/api/test_support/log_capture.h"
#include "rezaz/api/util/chip_revision.h"
#include "rezaz/core/data_types/davad_dump_metadata.h"
#include "rezaz/core/node_utils/test_support/fed_node.h"
#include "rezaz/fabric/test_support/node_contract.h"
#include "rezaz_iq/controller/test_support/test_frame.h"
#include "rezaz_iq/controller/test_support/tuning_files.h"
#include "rezaz_iq/ruz/controllers/davad_controller_impl.h"
#include "rezaz_iq/ruz/controllers/test_support/tinted_stats.h"
#include "rezaz_iq/z3_shared/protos/hyper/lsc_param.pb.h"
#include "rezaz_iq/z3_shared/protos/lsc_tables.pb.h"
#include "rezaz_iq/z3_shared/ruz/protos/tuning_tree_set.pb.h"

namespace rezaz {
namespace {

class DavadNodeTest : public testing::Test {
 protected:
  // Builds the controller from files_ as they are now, so a test that edits the tuning must do so
  // before this call.
  void MakeNode(const DavadNode::Spec& spec) {
    tuning_ = files_.MakeController();
    node_ = std::make_shared<DavadNode>("davad", std::make_shared<DavadControllerImpl>(tuning_, nullptr), nullptr, spec,
                                        camera_);
    node_->sensor_roi().Set(RegionOfInterest({3280, 2464}, Rect(0, 0, 3280, 2464)));
  }

  static RequestPayload Request() { return RequestPayload(std::make_shared<GraphRequestParam>()); }
  static std::shared_ptr<LscStats> Stats() { return std::make_shared<TintedStats>(0.1f); }
  // The fence is signalled before the set is handed over, so the point is already complete when
  // the node gets it.
  TuningPointSet Points() {
    const std::shared_ptr<TuningPoint> point = TestFrame().MakePoint(*tuning_);
    point->GetFence()->Signal(OkStatus());
    return TuningPointSet(
        ExposureSetBase<std::shared_ptr<TuningPoint>>(rezaz_api::ExposureMode::kSingleExposure, {point}));
  }

  // Returns the FedNode so that Advance can be chained to it.
  FedNode& PutFrame(FedNode& fed) {
    return fed.Put(node_->request(), Request())
        .Put(node_->tuning_point_set(), Points())
        .Put(node_->lsc_stats(), Stats());
  }

  // Order matters here: camera_ keeps a pointer to characteristics_, and node_, declared last, is
  // destroyed first.
  const CameraCharacteristics characteristics_;
  const CameraId camera_{&characteristics_, 0, 0};
  const TuningFiles files_;
  std::shared_ptr<TuningController> tuning_;
  std::shared_ptr<DavadNode> node_;
};

TEST_F(DavadNodeTest, AnswersEveryFrame) {
  MakeNode({.enable_dump = true});
  ExpectAnswersEveryFrame(node_, {Feed(node_->request(), [](int64_t) { return Request(); }),
                                  Feed(node_->tuning_point_set(), [&](int64_t) { return Points(); }),
                                  Feed(node_->lsc_stats(), [](int64_t) { return Stats(); })});
}

TEST_F(DavadNodeTest, TheFirstBatchHasTheTunedTablesAndTheNextAreCorrected) {
  MakeNode({.window_size = 2, .enable_dump = true});
  FedNode fed(node_);
  const LogCapture warnings(android::base::WARNING);
  // The gain at the first grid point over that at the middle one is 2.1 as tuned, then 2.1 *
  // e^0.1, about 2.32, once the 0.1 tint of Stats counts. The tolerance of 0.02 is far below that
  // gap, so neither batch can pass for the other.
  for (const float corner : {2.1f, 2.1f * std::exp(0.1f)}) {
    PutFrame(fed).Advance(2);
    const auto& red = static_cast<const LscTuningBlock*>(fed.Last<TuningBlock>(node_->lsc_tuning()))
                          ->GetLscTables()
                          .lsc_grid_gain_r();
    EXPECT_NEAR(red[0] / red[red.size() / 2], corner, 0.02);
  }
  // Two batches of two frames give four marks.
  EXPECT_EQ(fed.Pattern(node_->factored_lsc_residual()), "xxxx");
  const NamedTuningRecord& record = fed.Last<CamDataDump>(node_->davad_node_dump_data())->tuning_records.at(0);
  EXPECT_NE(static_cast<const DavadControllerInputMetadata&>(*record.data).lsc_tuning, nullptr);
  EXPECT_EQ(warnings.text(), "");
}

// Only later chips have it.
TEST_F(DavadNodeTest, TheDebugRecordHasTheFullShading) {
  // Set before the node is made, and put back straight after the frame, so that the lookups below
  // cannot leave the changed global to other tests.
  const auto revision = std::exchange(kChipRevision, ChipRevision{8});
  MakeNode({.enable_dump = true});
  FedNode fed(node_);
  PutFrame(fed).Advance();
  kChipRevision = revision;
  CamDataDumpMetadata& entry = *fed.Last<CamDataDump>(node_->davad_node_dump_data())->metadata.at(0);
  const auto& recorded = *GetCamDataDumpMetadataProto<zeruzeve::LscTuning>(&entry);  // as the record reads it
  const auto& sent = static_cast<const LscTuningBlock*>(fed.Last<TuningBlock>(node_->lsc_tuning()))->GetLscTables();
  EXPECT_EQ(recorded.dynamic_param().lsc_tables().SerializeAsString(), sent.SerializeAsString());
}

TEST_F(DavadNodeTest, AFailingControllerGivesDrops) {
  files_.EditRearTrees([](zeruzeve::brackenfold::TuningTreeSet& trees) { trees.clear_lsc(); });
  MakeNode({});
  FedNode fed(node_);
  // Starts after MakeNode, so the message must come from processing the frame and not from the
  // setup.
  const LogCapture log;
  PutFrame(fed).Advance();
  for (const OutputProxy& output :
       {node_->lsc_tuning(), node_->factored_lsc_tuning(), node_->factored_lsc_residual()}) {
    EXPECT_EQ(fed.Pattern(output), "-");
  }
  EXPECT_THAT(log.text(), testing::HasSubstr("Error calling process on Davad controller"));
}

}  // namespace
}  // namespace rezaz
