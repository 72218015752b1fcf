#pragma once

#include <array>
#include <cstdint>

namespace rezaz {

// What the machine-learning detections of one camera saw in a session, for telemetry. The arrays are histograms.
struct MLBedrockSessionAtom {
  uint64_t session_id = 0;  // whoever sends the record fills in these three
  uint64_t session_random_id = 0;
  int32_t camera_id = -1;

  // Frames by their number of detections; the last element takes all larger numbers.
  std::array<uint32_t, 11> human_face_counts = {};
  std::array<uint32_t, 11> non_human_face_counts = {};
  std::array<uint32_t, 21> human_subject_counts = {};
  std::array<uint32_t, 21> non_human_subject_counts = {};

  std::array<uint32_t, 3> human_face_sizes = {};  // small, medium, large
  std::array<uint32_t, 3> non_human_face_sizes = {};
  // Left, right, up, down, left up, right up, left down, right down, back of the head, front.
  std::array<uint32_t, 10> head_poses = {};
  std::array<uint32_t, 10> head_iou = {};       // with the previous frame's box, in tenths
  std::array<uint32_t, 3> head_speeds = {};     // slow, medium, fast
  std::array<uint32_t, 10> face_body_iom = {};  // intersection over minimum, in tenths

  uint32_t occluded_heads = 0;
  uint32_t occluded_subjects = 0;
  uint32_t reappeared_heads = 0;
  uint32_t reappeared_subjects = 0;
  uint32_t switched_heads = 0;
  uint32_t switched_subjects = 0;
  uint32_t new_heads = 0;
  uint32_t new_subjects = 0;

  uint32_t human_subjects = 0;      // summed over all frames
  uint32_t face_only_subjects = 0;  // summed over all frames
  uint32_t body_only_subjects = 0;  // summed over all frames
  float mean_head_crowding = 0;
  float mean_subject_crowding = 0;
};

}  // namespace rezaz
