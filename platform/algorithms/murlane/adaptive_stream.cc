// Wants the second camera's picture beside the first one's while there is a face that could be sharpened with it.
#include "platform/algorithms/murlane/node_kind.h"

namespace rezaz::murlane {
namespace {

enum Tag : CameraMetadataTagId {
  kFaceIds = 67,
  kTurnOnSecondCamera = 132,
  kUploadBoth = 133,
  kSecondAnalogGain = 145,
  kFacesToSharpen = 158,
  kAlwaysOn = 162,
};

bool Accepts(std::string_view port, const MurFrame*) {
  return port == "frame_primary_in" || port == "external_subject_mask" || port == "ztnr_motion_vector_map";
}

struct AdaptiveStream : NodeAlgorithm {
  void Process(const FrameInputs& inputs, TaggedValues& answers) override {
    const TaggedValues& data = inputs.data;
    const auto faces = static_cast<uint32_t>(data.Get<int32_t>(kFaceIds).size());
    const bool is_forced = data.GetFirst<uint32_t>(kAlwaysOn).value_or(0) != 0;
    answers.Set<uint32_t>(kFacesToSharpen, faces);
    answers.Set<uint8_t>(kTurnOnSecondCamera, faces > 0 || is_forced);
    answers.Set<uint8_t>(kUploadBoth, !data.Get<float>(kSecondAnalogGain).empty());
  }
};

}  // namespace

const NodeKind kAdaptiveStream = {.accepts = Accepts, .make = MakeAlgorithm<AdaptiveStream>};

}  // namespace rezaz::murlane
