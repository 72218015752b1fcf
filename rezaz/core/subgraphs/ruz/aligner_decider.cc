#include "rezaz/core/subgraphs/ruz/aligner_decider.h"

#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/feature_properties.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/core/subgraphs/camera_traits.h"

namespace rezaz {
namespace {

constexpr Property<bool> kForceMlAligner{"vendor.camera.debug.force_enable_ml_aligner", false,
                                         "the learned aligner, or none; unset: by camera and session"};
constexpr Property<bool> kNoIlk{"vendor.camera.debug.force_ilk_off", false, "never the ILK aligner"};
constexpr Property<bool> kIlk{"vendor.camera.debug.enable_ilk", false, "the ILK aligner wherever there are pictures"};
constexpr Property<bool> kIlkInTelePhotos{"vendor.camera.debug.enable_ilk_tele_photo_mode", true,
                                          "the ILK aligner for photos of a tele camera"};

constexpr int32_t kFirstRevisionForAllApps = 8;
constexpr int32_t kLastRevisionWithoutTeleVideo = 4;

bool IsVideo(const ParsedStreamInfo& streams) {
  return streams.raw.raw_streams.empty() && streams.yuv.video_stream_output_spec.has_value();
}

// Small pictures are aligned well enough without.
bool IsLargeEnoughForIlk(const ParsedStreamInfo& streams) {
  const auto& previews = streams.yuv.preview_stream_output_specs;
  if (IsVideo(streams)) return FitsInto(k720p, streams.yuv.video_stream_output_spec->size);
  return !previews.empty() && FitsInto(k720p, previews.back().size);
}

bool SavesEffort(const AlignerQuestion& question) {
  return question.video_call_power_saving ||
         (!question.first_party_app && question.chip_revision < kFirstRevisionForAllApps);
}

bool WantsMlAligner(const AlignerQuestion& question, const ParsedStreamInfo& streams) {
  if (question.video_bokeh_session || !question.tnr_enabled || !question.ml_aligner_supported) return false;
  const bool suits = !SavesEffort(question) && IsVideo(streams) && question.max_fps == 30;
  return kForceMlAligner.Find().value_or(suits) && !kProduceFakeMlResults.Get();
}

bool WantsIlk(const AlignerQuestion& question, const ParsedStreamInfo& streams) {
  if (!question.tnr_enabled || !question.ilk_available || kNoIlk.Get() || question.video_bokeh_session ||
      !streams.HasYuvOrJpegOutput()) {
    return false;
  }
  if (kIlk.Get()) return true;
  if (SavesEffort(question) || !IsLargeEnoughForIlk(streams)) return false;
  const bool suits_video = IsVideo(streams) && question.max_fps == 30;
  if (IsRear(question.camera, LensType::kTele)) {
    if (IsVideo(streams)) return suits_video && question.chip_revision > kLastRevisionWithoutTeleVideo;
    return !(question.max_resolution_photo_use_case && IsVirtual(question.camera)) && kIlkInTelePhotos.Get();
  }
  return suits_video && (IsFront(question.camera) || IsRear(question.camera, LensType::kWide));
}

}  // namespace

std::string_view AlignerKindToString(AlignerKind kind) {
  constexpr std::string_view kNames[] = {"None", "HwTnrAlign", "ILK60", "MlAligner"};
  return kNames[static_cast<uint32_t>(kind)];
}

AlignerKind DecideAligner(const AlignerQuestion& question, const ParsedStreamInfo& streams) {
  if (streams.yuv.vuzivaz64_video_stream_output_spec) {
    LOG(INFO) << "Disable all aligner for Vuzivaz64 usecase.";
    return AlignerKind::kNone;
  }
  if (WantsMlAligner(question, streams)) return AlignerKind::kMlAligner;
  if (WantsIlk(question, streams)) return AlignerKind::kIlk;
  return question.tnr_enabled ? AlignerKind::kHwTnrAlign : AlignerKind::kNone;
}

}  // namespace rezaz
