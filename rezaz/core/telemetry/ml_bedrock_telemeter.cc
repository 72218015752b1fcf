/*
 * Turns the face and subject detections of a session into histograms and counters. RecordFrame
 * hands faces and subjects to separate paths: faces are binned by number, pose and size, then
 * heads by overlap and speed against the previous frame, while subjects are binned by number and
 * by the parts that were found. Both paths end by adding their boxes to a Crowding and moving them
 * into an EntityTracker, which comes last because it replaces the previous boxes. PullAtom joins
 * the counts in atom_ with those that the trackers and crowdings keep.
 */
#include "rezaz/core/telemetry/ml_bedrock_telemeter.h"

#include <algorithm>
#include <cmath>
#include <string_view>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/util/saturating_cast.h"
#include "rezaz/utils/rect_utils.h"
#include "rezaz/utils/three_a/algo_parsers/roi_utils.h"

namespace rezaz {
namespace {

using rezaz_api::DetectedFace;

constexpr Property<bool> kLogging{"vendor.camera.debug.ml_bedrock_telemetry_logging_enabled", false,
                                  "logs every detection that telemetry counts"};

constexpr float kHeadDistanceFactor = 1.5F;
constexpr float kSubjectDistanceFactor = 0.9F;
constexpr float kUsualFrameSeconds = 1.0F / 30;

// Of the active array.
constexpr float kMediumFaceShare = 0.1F;
constexpr float kLargeFaceShare = 0.2F;

// Sides of the head in a second.
constexpr float kSlowSpeed = 1.5F;
constexpr float kMediumSpeed = 7.5F;
constexpr std::string_view kSpeedNames[] = {"slow", "medium", "fast"};

// In the order of the atom.
enum Pose { kLeft, kRight, kUp, kDown, kLeftUp, kRightUp, kLeftDown, kRightDown, kBackOfHead, kFront };
// CountPose uses one Pose value as the index into both this table and head_poses, so the enum, the
// names and the atom must keep the same order.
constexpr std::string_view kPoseNames[] = {"Left",    "Right",    "Up",        "Down", "LeftUp",
                                           "RightUp", "LeftDown", "RightDown", "BoH",  "Front"};

// The test on pan comes first, so beyond 140 degrees to either side tilt no longer matters.
// Otherwise each angle picks 0, 1 or 2, with exactly 15 still in the middle: pan -16 and tilt 16
// give row 2, column 0, which is kLeftUp.
Pose ClassifyPose(float pan, float tilt) {
  constexpr float kTurnedAwayDegrees = 140;
  constexpr float kTurnedDegrees = 15;
  constexpr Pose kByTiltAndPan[3][3] = {
      {kLeftDown, kDown, kRightDown}, {kLeft, kFront, kRight}, {kLeftUp, kUp, kRightUp}};
  const auto side = [](float degrees) { return degrees < -kTurnedDegrees ? 0 : degrees > kTurnedDegrees ? 2 : 1; };
  return std::abs(pan) > kTurnedAwayDegrees ? kBackOfHead : kByTiltAndPan[side(tilt)][side(pan)];
}

// Detections that are not are counted nowhere but in the number of faces.
bool IsNumber(const RectF& box) { return !std::isnan(box.left() + box.top() + box.right() + box.bottom()); }

float Area(const RectF& box) { return box.width() * box.height(); }
float SharedArea(const RectF& a, const RectF& b) { return Area(ClipRect(a, b).value_or(RectF())); }

// Two boxes of 100 by 100, one shifted sideways by 50, share 5000 of 15000, which gives a third.
// Boxes without area give 0 instead of a division by zero.
float IntersectionOverUnion(const RectF& a, const RectF& b) {
  const float shared = SharedArea(a, b);
  const float both = Area(a) + Area(b) - shared;
  return both > 0 ? shared / both : 0;
}

// Dividing by the smaller area gives 1 for a face wholly inside its body, however large the body
// is. The cap takes off what rounding may add.
float IntersectionOverMinimum(const RectF& a, const RectF& b) {
  const float smaller = std::min(Area(a), Area(b));
  return smaller > 0 ? std::min(SharedArea(a, b) / smaller, 1.0F) : 0;
}

// The last element takes all larger values. Gives the element.
template <size_t kSize>
size_t CountIn(std::array<uint32_t, kSize>& histogram, size_t value) {
  const size_t bin = std::min(value, kSize - 1);
  ++histogram[bin];
  return bin;
}

// An overlap of 0.45 goes to bin 4. A full overlap gives 10, which CountIn puts into the last of
// ten bins, together with those from 0.9 up.
size_t Tenths(float share) { return SaturatingCast<size_t>(share * 10); }

const RectF* FindPart(const Subject& subject, Subject::Part part) {
  const auto found = subject.parts.find(part);
  return found != subject.parts.end() && IsNumber(found->second.rect) ? &found->second.rect : nullptr;
}

}  // namespace

void MLBedrockTelemeter::Crowding::Add(const std::vector<RectF>& boxes) {
  for (size_t a = 0; a < boxes.size(); ++a) {
    for (size_t b = a + 1; b < boxes.size(); ++b) {
      const float overlap = IntersectionOverUnion(boxes[a], boxes[b]);
      // Pairs that do not overlap add 0 to the sum and nothing to pairs_, so they do not lower the
      // mean.
      sum_ += overlap;
      pairs_ += overlap > 0;
    }
  }
}

// The trackers take logging_ in their initialisers, so it must stay declared before them. The
// property is read once, and a later change does not reach an existing telemeter.
MLBedrockTelemeter::MLBedrockTelemeter(Size active_array_size)
    : active_array_size_(active_array_size),
      logging_(kLogging.Get()),
      heads_("Face", kHeadDistanceFactor, logging_),
      subjects_("Subject", kSubjectDistanceFactor, logging_) {}

// A null detection leaves its tracker as it was, whereas an empty one that reaches TrackEntities
// leaves no previous boxes for the next frame.
void MLBedrockTelemeter::RecordFrame(const MLBedrockFrameData& frame) {
  if (frame.faces != nullptr) RecordFaces(frame.frame_number, *frame.faces);
  if (frame.subjects != nullptr) RecordSubjects(frame.frame_number, *frame.subjects);
}

// Works on a copy and resets nothing, so a later pull includes what an earlier one gave.
MLBedrockTelemeter::SessionAtom MLBedrockTelemeter::PullAtom() const {
  SessionAtom atom = atom_;
  atom.occluded_heads = heads_.counts().occluded;
  atom.reappeared_heads = heads_.counts().reappeared;
  atom.switched_heads = heads_.counts().switched;
  atom.new_heads = heads_.counts().appeared;
  atom.occluded_subjects = subjects_.counts().occluded;
  atom.reappeared_subjects = subjects_.counts().reappeared;
  atom.switched_subjects = subjects_.counts().switched;
  atom.new_subjects = subjects_.counts().appeared;
  atom.mean_head_crowding = head_crowding_.Mean();
  atom.mean_subject_crowding = subject_crowding_.Mean();
  return atom;
}

void MLBedrockTelemeter::RecordFaces(int64_t frame_number, const rezaz_api::FaceDetectData& faces) {
  const size_t humans = CountIn(atom_.human_face_counts, faces.face_data().size());
  const size_t pets = CountIn(atom_.non_human_face_counts, faces.cat_data().size() + faces.dog_data().size());
  if (logging_) LOG(INFO) << "Face counts: human=" << humans << ", non_human=" << pets;
  // Number and pose do not depend on the array size, so they are counted before the check below.
  // Without a size, heads are neither tracked nor timed.
  for (const DetectedFace& head : faces.head_data()) CountPose(head);

  if (active_array_size_.area() == 0) {
    LOG_EVERY_N_SEC(WARNING, 1) << "Spec array size is zero, cannot record face sizes.";
    return;
  }
  CountFaceSizes(faces.face_data(), atom_.human_face_sizes);
  CountFaceSizes(faces.cat_data(), atom_.non_human_face_sizes);
  CountFaceSizes(faces.dog_data(), atom_.non_human_face_sizes);

  const auto [width, height] = ToSizeF(active_array_size_);
  EntityBoxes heads;  // in fractions of the active array
  for (const DetectedFace& head : faces.head_data()) {
    const RectF& box = head.rectangle;
    if (!IsNumber(box)) continue;
    heads[head.id] = OrderedRect(box.left() / width, box.top() / height, box.right() / width, box.bottom() / height);
  }
  // Called once for the whole frame, since it moves last_exposure_time_ forward: a second call for
  // the same frame would see no time elapsed.
  const std::optional<float> seconds = AdvanceTime(faces.GetStartOfExposure());
  std::vector<RectF> boxes;
  for (const auto& [id, box] : heads) {
    boxes.push_back(box);
    if (const auto before = heads_.previous().find(id); before != heads_.previous().end()) {
      CountMovement(id, before->second, box, seconds);
    }
  }
  head_crowding_.Add(boxes);
  heads_.TrackEntities(frame_number, std::move(heads));
}

void MLBedrockTelemeter::CountFaceSizes(const std::vector<DetectedFace>& faces, std::array<uint32_t, 3>& sizes) const {
  for (const DetectedFace& face : faces) {
    if (!IsNumber(face.rectangle)) continue;
    const float share = Area(face.rectangle) / active_array_size_.area();
    // The two tests add up to the bin: a share of 0.05 gives 0, 0.1 gives 1 and 0.2 gives 2.
    ++sizes[(share >= kMediumFaceShare) + (share >= kLargeFaceShare)];
    if (logging_) LOG(INFO) << "Face size fraction: " << share;
  }
}

void MLBedrockTelemeter::CountPose(const DetectedFace& head) {
  if (std::isnan(head.pan + head.tilt)) return;
  const Pose pose = ClassifyPose(head.pan, head.tilt);
  ++atom_.head_poses[pose];
  if (logging_) {
    LOG(INFO) << "Human face pose: " << kPoseNames[pose] << " (pan: " << head.pan << ", tilt: " << head.tilt << ")";
  }
}

void MLBedrockTelemeter::CountMovement(int32_t id, const RectF& before, const RectF& now,
                                       std::optional<float> seconds) {
  const float overlap = IntersectionOverUnion(before, now);
  const size_t bin = CountIn(atom_.head_iou, Tenths(overlap));
  if (logging_) LOG(INFO) << "Human face IoU: " << overlap << " (bin: " << bin << ")";

  if (!seconds.has_value() || MeanSide(now) <= 0) return;
  const float sides =
      std::hypot(CenterOf(now).x - CenterOf(before).x, CenterOf(now).y - CenterOf(before).y) / MeanSide(now);
  // A head 100 wide and high that moves by 10 in a thirtieth of a second covers 0.1 sides, or 3 a
  // second, which is medium.
  const float speed = sides / *seconds;
  const size_t kind = CountIn(atom_.head_speeds, (speed > kSlowSpeed) + (speed > kMediumSpeed));
  if (logging_) {
    LOG(INFO) << "Human face ID " << id << " normalized distance: " << sides << " (per second: " << speed << ")";
    LOG(INFO) << "Human face ID " << id << " velocity w.r.t. frame size: " << kSpeedNames[kind];
  }
}

std::optional<float> MLBedrockTelemeter::AdvanceTime(std::optional<int64_t> start_of_exposure) {
  if (!start_of_exposure.has_value()) return std::nullopt;
  // The first frame is compared with itself and gives 0. That, like a clock that stands still or
  // runs backwards, falls back to a thirtieth of a second, so the caller does not divide by zero.
  const int64_t elapsed = *start_of_exposure - last_exposure_time_.value_or(*start_of_exposure);
  last_exposure_time_ = start_of_exposure;
  return elapsed > 0 ? ToDoubleSeconds(Nanoseconds(elapsed)) : kUsualFrameSeconds;
}

void MLBedrockTelemeter::RecordSubjects(int64_t frame_number, const SubjectList& subjects) {
  size_t humans = 0;
  size_t others = 0;
  std::vector<RectF> boxes;
  EntityBoxes faces;
  for (const auto& [instance, subject] : subjects.subjects) {
    const bool identified = subject.id != Subject::kNoId;
    others += identified && subject.subject_class == Subject::Class::kNonHuman;
    if (!identified || subject.subject_class != Subject::Class::kHuman) {
      if (logging_) LOG(INFO) << "Skipping subject with class: " << static_cast<int>(subject.subject_class);
      continue;
    }
    ++humans;
    const RectF* const face = FindPart(subject, Subject::Part::kFace);
    CountParts(face, FindPart(subject, Subject::Part::kBody));
    // The tracker is given faces alone, so a subject known just by its body is absent for it.
    if (face != nullptr) boxes.push_back(faces[subject.id] = *face);
  }

  // Must come before the next line, which replaces the number with its bin and so loses whatever
  // exceeds the last one.
  atom_.human_subjects += humans;
  humans = CountIn(atom_.human_subject_counts, humans);
  others = CountIn(atom_.non_human_subject_counts, others);
  if (logging_) {
    LOG(INFO) << "Human subject counts: " << humans;
    LOG(INFO) << "Non-human subject counts: " << others;
  }
  subject_crowding_.Add(boxes);
  subjects_.TrackEntities(frame_number, std::move(faces));
}

void MLBedrockTelemeter::CountParts(const RectF* face, const RectF* body) {
  atom_.face_only_subjects += face != nullptr && body == nullptr;
  atom_.body_only_subjects += face == nullptr && body != nullptr;
  if (face == nullptr || body == nullptr) return;
  const float overlap = IntersectionOverMinimum(*face, *body);
  const size_t bin = CountIn(atom_.face_body_iom, Tenths(overlap));
  if (logging_) LOG(INFO) << "Human face-body IoM: " << overlap << " (bin: " << bin << ")";
}

}  // namespace rezaz
