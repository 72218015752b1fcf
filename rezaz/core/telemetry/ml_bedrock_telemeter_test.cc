/*
 * Feeds hand-made detections to a telemeter, pulls the atom and checks its bins and counters, with
 * many values set right at the limits or just beyond them. The last test drives EntityTracker
 * directly with short stories about one lost entity. Detections are lent to RecordFrame by
 * pointer, so a test can change one fake between frames and lend it again.
 */
#include "rezaz/core/telemetry/ml_bedrock_telemeter.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <limits>
#include <numeric>

#include "rezaz/api/algo/data_types/test_support/fake_face_detect_data.h"

namespace rezaz {
namespace {

using testing::ElementsAre;
using testing::FieldsAre;

// With an area of a million, a face of 1000 by 100 covers exactly a tenth, and a box from BoxAt is
// a tenth as wide and high as the array.
constexpr Size kArray = {1000, 1000};

RectF BoxAt(float x) { return {x, 0, x + 100, 100}; }

TEST(MLBedrockTelemeterTest, SortsFacesByNumberSizeAndPose) {
  FakeFaceDetectData faces;
  // Twelve faces overflow the histogram and land in its last bin, 10. With a height of 99 each
  // covers 0.099 of the array, just below medium.
  faces.face_data().assign(12, FakeFaceDetectData::Face(0, {0, 0, 1000, 99}));
  faces.cat_data() = {FakeFaceDetectData::Face(0, {0, 0, 1000, 100})};
  faces.dog_data() = {FakeFaceDetectData::Face(0, {0, 0, 1000, 200})};
  // In order: back of the head twice, right at exactly 140, left up, down, front at exactly 15,
  // and right down.
  const std::pair<float, float> kPanAndTilt[] = {{-141, 50}, {141, 0}, {140, 0}, {-16, 16},
                                                 {15, -16},  {15, 15}, {16, -16}};
  for (const auto& [pan, tilt] : kPanAndTilt) faces.head_data().push_back({.tilt = tilt, .pan = pan});

  MLBedrockTelemeter telemeter(kArray);
  telemeter.RecordFrame({0, &faces});
  const MLBedrockSessionAtom atom = telemeter.PullAtom();
  EXPECT_EQ(atom.human_face_counts[10], 1);
  EXPECT_EQ(atom.non_human_face_counts[2], 1);
  EXPECT_THAT(atom.human_face_sizes, ElementsAre(12, 0, 0));
  EXPECT_THAT(atom.non_human_face_sizes, ElementsAre(0, 1, 1));
  EXPECT_THAT(atom.head_poses, ElementsAre(0, 1, 0, 1, 1, 0, 0, 1, 2, 1));
}

TEST(MLBedrockTelemeterTest, MeasuresHowHeadsMoveAndCrowd) {
  MLBedrockTelemeter telemeter(kArray);
  FakeFaceDetectData faces;  // whose time stands still, so frames count as a thirtieth of a second apart
  int64_t frame = 0;
  // The three steps overlap by 1, 9000 / 11000 and 0, for bins 9, 8 and 0, at speeds of 0, 3 and
  // 30 sides a second.
  for (const float x : {0, 0, 10, 110}) {
    faces.head_data() = {FakeFaceDetectData::Face(1, BoxAt(x))};
    telemeter.RecordFrame({frame++, &faces});
  }
  // All three are new, as the lost head at 110 is too far away. Of their pairs just the first two
  // boxes overlap, by 5000 of 15000.
  faces.head_data() = {FakeFaceDetectData::Face(2, BoxAt(500)), FakeFaceDetectData::Face(3, BoxAt(550)),
                       FakeFaceDetectData::Face(4, BoxAt(800))};
  telemeter.RecordFrame({frame, &faces});

  const MLBedrockSessionAtom atom = telemeter.PullAtom();
  EXPECT_THAT(atom.head_iou, ElementsAre(1, 0, 0, 0, 0, 0, 0, 0, 1, 1));
  EXPECT_THAT(atom.head_speeds, ElementsAre(1, 1, 1));
  EXPECT_NEAR(atom.mean_head_crowding, 1.0 / 3, 1e-4);
  EXPECT_EQ(atom.new_heads, 4);
}

TEST(MLBedrockTelemeterTest, CountsIdentifiedSubjectsByTheirParts) {
  using enum Subject::Part;
  constexpr auto kHuman = Subject::Class::kHuman;
  // Four humans have an identifier, but the tracker gets just the two with a face. The first has
  // 45 of its face's 100 columns on the body, so 0.45 goes to bin 4.
  const SubjectList list = {{{0, {1, kHuman, {{kFace, BoxAt(0)}, {kBody, RectF(55, 0, 500, 500)}}}},
                             {1, {2, kHuman, {{kFace, BoxAt(50)}}}},
                             {2, {3, kHuman, {{kBody, BoxAt(0)}}}},
                             {3, {4, kHuman}},
                             {4, {5, Subject::Class::kNonHuman, {{kFace, BoxAt(0)}}}},
                             {5, {Subject::kNoId, kHuman, {{kFace, BoxAt(0)}}}}}};
  MLBedrockTelemeter telemeter(kArray);
  telemeter.RecordFrame({.subjects = &list});
  const MLBedrockSessionAtom atom = telemeter.PullAtom();
  EXPECT_EQ(atom.human_subject_counts[4], 1);
  EXPECT_EQ(atom.non_human_subject_counts[1], 1);
  EXPECT_EQ(atom.face_only_subjects, 1);
  EXPECT_EQ(atom.body_only_subjects, 1);
  EXPECT_EQ(atom.face_body_iom[4], 1);
  EXPECT_EQ(atom.new_subjects, 2);
  EXPECT_NEAR(atom.mean_subject_crowding, 1.0 / 3, 1e-4);
}

TEST(MLBedrockTelemeterTest, WhatIsNotANumberGoesIntoNoBin) {
  const float nan = std::numeric_limits<float>::quiet_NaN();
  const RectF nowhere(nan, 0, 100, 100);
  FakeFaceDetectData faces;
  faces.face_data() = {FakeFaceDetectData::Face(1, nowhere)};
  faces.head_data() = {FakeFaceDetectData::Face(1, nowhere), FakeFaceDetectData::Face(2, BoxAt(0))};
  faces.head_data()[1].tilt = nan;
  const SubjectList list = {
      {{0, {1, Subject::Class::kHuman, {{Subject::Part::kFace, nowhere}, {Subject::Part::kBody, nowhere}}}}}};
  MLBedrockTelemeter telemeter(kArray);
  // An overlap needs a box from the frame before, hence two frames.
  for (int64_t frame = 0; frame < 2; ++frame) telemeter.RecordFrame({frame, &faces, &list});
  const MLBedrockSessionAtom atom = telemeter.PullAtom();
  EXPECT_THAT(atom.human_face_sizes, testing::Each(0));
  EXPECT_THAT(atom.face_body_iom, testing::Each(0));
  const auto sum = [](const auto& histogram) { return std::accumulate(histogram.begin(), histogram.end(), 0); };
  EXPECT_EQ(sum(atom.head_poses), 2);  // of the first head
  EXPECT_EQ(sum(atom.head_iou), 1);    // of the second
}

TEST(EntityTrackerTest, TellsWhatBecameOfALostEntity) {
  // With sides of 100 and a factor of 1.5 the limit is 150, so a shift of 20 matches and 151 does
  // not. A loss in frame 1 lasts through frame 61. In the last case the match in frame 2 still
  // covers entity 5 in frame 32, so its loss is not stored and 9 counts as new.
  const struct {
    const char* story;
    std::vector<std::pair<int64_t, EntityBoxes>> frames;  // after frame 0, which has entity 5 at 0
    EntityTracker::Counts counts;
  } kCases[] = {
      {"comes back in time", {{1, {}}, {61, {{5, BoxAt(20)}}}}, {.reappeared = 1, .appeared = 1}},
      {"comes back too late", {{1, {}}, {62, {{5, BoxAt(20)}}}}, {.appeared = 2}},
      {"comes back elsewhere", {{1, {}}, {2, {{5, BoxAt(151)}}}}, {.appeared = 2}},
      {"changes its identifier", {{1, {{9, BoxAt(0)}}}}, {.occluded = 1, .switched = 1, .appeared = 1}},
      {"flickers after a match",
       {{1, {}}, {2, {{5, BoxAt(0)}}}, {32, {{9, BoxAt(0)}}}},
       {.reappeared = 1, .appeared = 2}},
  };
  for (const auto& [story, frames, counts] : kCases) {
    EntityTracker tracker("Face", 1.5F, /*logging=*/true);
    tracker.TrackEntities(0, {{5, BoxAt(0)}});
    for (const auto& [number, boxes] : frames) tracker.TrackEntities(number, boxes);
    EXPECT_THAT(tracker.counts(), FieldsAre(counts.occluded, counts.reappeared, counts.switched, counts.appeared))
        << story;
  }
}

}  // namespace
}  // namespace rezaz
