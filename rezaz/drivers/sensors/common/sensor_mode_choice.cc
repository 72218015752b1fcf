#include "rezaz/drivers/sensors/common/sensor_mode_choice.h"

#include <algorithm>
#include <cfloat>
#include <cmath>

#include "rezaz/api/log/log.h"
#include "rezaz/api/math/size_utils.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/util/chip_revision.h"
#include "rezaz/api/util/enum.h"

namespace rezaz {
namespace {

using rezaz_api::SensorMode;

constexpr Property<int32_t> kForcedModeCamera{"vendor.camera.force.sensor.mode.camera_id", -1,
                                              "the HAL id of the camera that force.sensor.mode means; -1: all"};

constexpr float kHighSpeedFps = 120;
constexpr float kHighestFallbackFps = 30.5;
constexpr float kAspectSlack = 0.15f;  // ratios this close count as equally good
constexpr float kHeadroomSlack = 1;    // and so do frame rates
constexpr float kLeastShareOfFullView = 0.75f;
constexpr rezaz_api::Range<float> kVariableVideoRate = {15, 60};
constexpr int32_t kFirstChipWithoutHdrFallback = 13;

float AspectRatio(Size size) { return static_cast<float>(size.width) / static_cast<float>(size.height); }

int32_t ImageCount(const SensorMode& mode) {
  if ((mode.post_process & (rezaz_api::kPostProcessZavav | rezaz_api::kPostProcessMultiframeHdr)) == 0) return 1;
  CHECK(mode.output.second_image || !mode.output.third_image) << "Unexpected image combination in sensor output";
  return 1 + mode.output.second_image.has_value() + mode.output.third_image.has_value();
}

class ModeChoice {
 public:
  ModeChoice(const SensorSetup& setup, const SensorModeRequirement& requirement, bool pick_transition_mode)
      : setup_(setup), wanted_(requirement), pick_transition_mode_(pick_transition_mode) {}

  std::optional<size_t> Choose() const {
    LOG(INFO) << name_ << " GetModeIndex requirement " << wanted_ << " required aspect ratio " << aspect_ratio_
              << " pick_transition_mode " << pick_transition_mode_ << " require exact size "
              << wanted_.require_exact_size;
    if (const std::optional<size_t> forced = GetForcedIndex()) {
      if (FitsRawStream(modes_[*forced])) return forced;
      LOG(WARNING) << name_ << " does not take the forced mode, whose picture is not the RAW stream's " << wanted_.size;
    }
    const std::optional<size_t> index = ChooseUnforced();
    if (!index || FitsRawStream(modes_[*index])) return index;
    LOG(ERROR) << name_ << " has no sensor mode for a RAW stream of " << wanted_.size;
    return std::nullopt;
  }

 private:
  struct Candidate {
    std::optional<size_t> index;
    float aspect_difference = FLT_MAX;
    float headroom = 0;  // frames per second
  };

  std::optional<size_t> ChooseUnforced() const {
    if (!pick_transition_mode_ && wanted_.is_specific_aspect_ratio_video) return GetIndexForSpecificAspectRatio();
    if (wanted_.is_high_resolution_mode && (!wanted_.is_multi_cam_usecase || wanted_.is_sibling_camera_participating)) {
      return GetModeIndexForHighResMode();
    }
    if (wanted_.is_face_auth && std::ranges::none_of(modes_, &SensorMode::is_face_auth)) {
      LOG(ERROR) << name_ << " Can't find sensor mode for faceauth session";  // any application may ask for one
      return std::nullopt;
    }
    return WalkCandidates();
  }

  // The sensor's picture is written into the stream's buffers as it is.
  bool FitsRawStream(const SensorMode& mode) const {
    return !wanted_.require_exact_size || mode.output.image.size == wanted_.size;
  }

  template <typename Predicate>
  std::optional<size_t> FindMode(Predicate predicate) const {
    const auto found = std::ranges::find_if(modes_, predicate);
    return found == modes_.end() ? std::nullopt : std::optional<size_t>(found - modes_.begin());
  }

  bool IsLarge(Size size) const { return IsLargerInBothDimensions(size, setup_.properties.pixel_array_size); }

  bool Covers(Size size, float share_of_request = 1) const {
    const float reach = 1 + setup_.module.mode_size_tolerance;
    return share_of_request * size_.width <= reach * size.width &&
           share_of_request * size_.height <= reach * size.height;
  }

  bool CoversAfterCrop(Size size) const { return Covers(size, 1 - 2 * wanted_.crop_margin); }

  bool ContainsFrameRates(const SensorMode& mode) const {
    return mode.frame_rate_range.min <= wanted_.frame_rate_range.min &&
           mode.frame_rate_range.max >= wanted_.frame_rate_range.max;
  }

  bool HasSuitableFrameRate(const SensorMode& mode) const {
    const float wanted = wanted_.frame_rate_range.max;
    if (mode.frame_rate_range.max >= kHighSpeedFps && !(wanted >= kHighSpeedFps)) return false;
    return mode.frame_rate_range.max >= wanted || wanted_.is_high_resolution_mode;
  }

  std::vector<Size> GetTransitionOutputSizes(const SensorMode& mode) const {
    if (mode.alternative_output) return {mode.alternative_output->image.size};
    std::vector<Size> sizes;
    if (mode.transition_info.size() < 2) return sizes;
    for (const rezaz_api::SensorTransition& transition : mode.transition_info) {
      const rezaz_api::SensorOutput output = GetTransitionSourceOutput(modes_, transition);
      if (output != mode.output) sizes.push_back(output.image.size);
    }
    return sizes;
  }

  bool MatchesModeRequirement(const SensorMode& mode) const {
    const std::vector<Size>& sizes = wanted_.output_sizes;
    if (!sizes.empty() && std::ranges::find(sizes, mode.output.image.size) == sizes.end()) return false;
    if (wanted_.require_exact_size && mode.output.image.size != wanted_.size) return false;
    if (pick_transition_mode_) {
      if (mode.transition_kind != 1 && mode.transition_info.empty()) return false;
      if (std::ranges::none_of(GetTransitionOutputSizes(mode), [this](Size size) { return Covers(size); }))
        return false;
    }
    return wanted_.sub_image_count == ImageCount(mode) &&
           wanted_.is_dodud_enabled == ((mode.post_process & rezaz_api::kPostProcessDodud) != 0) &&
           wanted_.is_vavuzad_enabled == ((mode.post_process & rezaz_api::kPostProcessVavuzad) != 0);
  }

  std::optional<size_t> GetForcedIndex() const {
    const auto exists = [this](int32_t index) { return index >= 0 && index < std::ssize(modes_); };
    if (const int32_t index = wanted_.force_sensor_mode_index; exists(index)) {
      LOG(WARNING) << "requirements.force_sensor_mode_index " << name_ << " force to set mode " << index;
      return index;
    }
    const int32_t index = setup_.debug.forced_mode_index;
    if (!exists(index)) return std::nullopt;
    const int32_t camera = kForcedModeCamera.Get();
    const bool is_this_camera = wanted_.camera_id && wanted_.camera_id->GetVorivuCameraHalIdDeprecated() == camera;
    if (camera != -1 && !is_this_camera) return std::nullopt;
    LOG(WARNING) << "vendor.camera.force.sensor.mode " << name_ << " force to set mode " << index;
    return index;
  }

  size_t GetIndexForSpecificAspectRatio() const {
    const std::optional<size_t> index = FindMode([this](const SensorMode& mode) {
      return mode.is_specific_aspect_ratio && (ContainsFrameRates(mode) || HasSuitableFrameRate(mode));
    });
    if (!index) return 0;
    LOG(INFO) << name_ << " set mode for specific aspect ratio stream, mode index =  " << *index
              << ", size = " << modes_[*index].output.image.size
              << ", frame rate range = " << modes_[*index].frame_rate_range;
    return *index;
  }

  std::optional<size_t> GetModeIndexForHighResMode() const {
    const std::optional<size_t> index = FindMode([this](const SensorMode& mode) {
      if (wanted_.is_dodud_enabled != (mode.post_process == rezaz_api::kPostProcessDodud)) return false;
      if (IsLarge(mode.output.image.size) && mode.post_process == rezaz_api::kPostProcessQuadBayer &&
          IsLarge(wanted_.size)) {
        return true;
      }
      return !setup_.IsVirtualCamera() && !wanted_.is_high_resolution_standalone_mode &&
             std::ranges::any_of(GetTransitionOutputSizes(mode), [this](Size size) { return IsLarge(size); });
    });
    if (index) {
      LOG(INFO) << name_ << " in UHR selected mode index: " << *index << ", is_virtual: " << setup_.IsVirtualCamera();
    } else {
      LOG(ERROR) << name_ << " GetModeIndexForHighResMode() failed without corresponding mode";
    }
    return index;
  }

  bool CanBin(const SensorMode& mode) const {
    if (!MatchesModeRequirement(mode) || !HasSuitableFrameRate(mode)) return false;
    if (mode.binning_factor.x < 2 || mode.binning_factor.y < 2 || !CoversAfterCrop(mode.output.image.size))
      return false;
    return !pick_transition_mode_ || (mode.alternative_output && CoversAfterCrop(mode.alternative_output->image.size));
  }

  bool IsEligible(const SensorMode& mode) const {
    if (!IsEligibleAtAnyRate(mode)) return false;
    return (wanted_.is_video_mode && wanted_.frame_rate_range == kVariableVideoRate) || HasSuitableFrameRate(mode);
  }

  bool IsEligibleAtAnyRate(const SensorMode& mode) const {
    if (wanted_.request_pd_stream && !mode.output.HasPd() && !mode.pd_marker) return false;
    if (wanted_.is_face_auth != mode.is_face_auth) return false;
    const bool exceeds_array =
        IsLargerInBothDimensions(mode.output.image.size, array_) ||
        (mode.alternative_output && IsLargerInBothDimensions(mode.alternative_output->image.size, array_));
    if (exceeds_array && !IsLarge(wanted_.size) && !wanted_.is_high_resolution_mode) return false;
    return MatchesModeRequirement(mode);
  }

  bool CanBeFallback(const SensorMode& mode) const {
    const Size size = mode.output.image.size;
    return size.width == array_.width && size.height >= size_.height && mode.frame_rate_range.max < kHighestFallbackFps;
  }

  bool HasSuitableSize(const SensorMode& mode, bool use_binning) const {
    if (!use_binning) return Covers(mode.output.image.size);
    return CoversAfterCrop(mode.output.image.size) && (mode.binning_factor.y > 1 || size_.width == array_.width);
  }

  // `exact_matches` counts this mode too, if it is one.
  bool Replaces(const Candidate& candidate, const Candidate& best, bool exact, int exact_matches) const {
    if (!best.index) return true;
    if (!exact) {
      return best.headroom > candidate.headroom + kHeadroomSlack ||
             best.aspect_difference > candidate.aspect_difference + kAspectSlack;
    }
    const bool binned = modes_[*candidate.index].binning_factor.y > 1;
    if (setup_.module.prefers_unbinned_exact_mode && binned && !wanted_.request_binning_mode) return false;
    return exact_matches == 1 || candidate.headroom < best.headroom;
  }

  std::optional<size_t> WalkCandidates() const {
    const bool use_binning =
        wanted_.request_binning_mode && FindMode([this](const SensorMode& mode) { return CanBin(mode); });
    LOG(INFO) << name_ << " GetModeIndex requirement use_binning_mode " << use_binning;
    Candidate best;
    Candidate fallback;
    int exact_matches = 0;
    for (size_t i = 0; i < modes_.size(); ++i) {
      const SensorMode& mode = modes_[i];
      const Size size = mode.output.image.size;
      LOG(INFO) << name_ << " candidate mode index " << i << ", size = " << size << ", pd = " << mode.output.HasPd()
                << ", frame rate range = " << mode.frame_rate_range << ", timestamp_offset = " << mode.timestamp_offset
                << ", is faceauth mode " << mode.is_face_auth;
      if (!IsEligible(mode)) continue;
      const Candidate candidate = {i, std::abs(AspectRatio(size) - aspect_ratio_),
                                   mode.frame_rate_range.max - wanted_.frame_rate_range.max};
      if (CanBeFallback(mode) && candidate.aspect_difference <= fallback.aspect_difference) fallback = candidate;
      if (!HasSuitableFrameRate(mode) || !HasSuitableSize(mode, use_binning)) continue;
      if (!(candidate.aspect_difference <= best.aspect_difference + kAspectSlack)) continue;
      const bool exact = size == size_ && ContainsFrameRates(mode);
      exact_matches += exact;
      if (Replaces(candidate, best, exact, exact_matches)) best = candidate;
    }
    if (best.index && CutsView(modes_[*best.index])) best.index = FindFullView().value_or(*best.index);
    if (!best.index) best.index = FindFastestRawMode();
    if (!best.index) return FallBack(fallback.index);
    LOG(INFO) << name_ << " Matching sensor mode found, mode index: " << *best.index;
    return best.index;
  }

  bool CutsView(const SensorMode& mode) const {
    return wanted_.require_full_fov && std::abs(AspectRatio(mode.output.image.size) - aspect_ratio_) > kAspectSlack;
  }

  // The largest that is as fast. Its pictures may have to be enlarged a little, so that streams of every shape show
  // what they should; but not a photo from half its pixels.
  std::optional<size_t> FindFullView() const {
    std::optional<size_t> largest;
    for (size_t i = 0; i < modes_.size(); ++i) {
      if (!IsEligible(modes_[i]) || !HasSuitableFrameRate(modes_[i]) || CutsView(modes_[i])) continue;
      if (!Covers(modes_[i].output.image.size, kLeastShareOfFullView)) continue;
      if (!largest || modes_[i].output.image.size.area() > modes_[*largest].output.image.size.area()) largest = i;
    }
    return largest;
  }

  // No other mode's picture fits into the buffers of a RAW stream, so one that is slower than was asked for must do.
  std::optional<size_t> FindFastestRawMode() const {
    std::optional<size_t> fastest;
    if (!wanted_.require_exact_size) return fastest;
    for (size_t i = 0; i < modes_.size(); ++i) {
      const bool faster = !fastest || modes_[i].frame_rate_range.max > modes_[*fastest].frame_rate_range.max;
      if (faster && IsEligibleAtAnyRate(modes_[i])) fastest = i;
    }
    return fastest;
  }

  std::optional<size_t> FallBack(std::optional<size_t> full_width_mode) const {
    if (full_width_mode) {
      LOG(WARNING) << name_ << " No matching sensor mode found, using best default mode index: " << *full_width_mode;
      return full_width_mode;
    }
    const bool needs_hdr = wanted_.is_dodud_enabled || wanted_.sub_image_count > 1 || wanted_.is_vavuzad_enabled;
    if (needs_hdr && kChipRevision && EnumToValue(*kChipRevision) >= kFirstChipWithoutHdrFallback) {
      LOG(ERROR) << name_ << " No matching sensor mode found for HDR requirements: " << wanted_;
      return std::nullopt;
    }
    const std::string text = StrCat(name_, " No matching sensor mode found, use default mode index: ", 0);
    if (Covers(modes_[0].output.image.size)) {
      LOG(INFO) << text;  // a sensor may be slower at full size than applications ask for
    } else {
      LOG(WARNING) << text;
    }
    return 0;
  }

  const SensorSetup& setup_;
  const SensorModeRequirement& wanted_;
  const bool pick_transition_mode_;
  const std::string& name_ = setup_.name;
  const std::span<const SensorMode> modes_ = setup_.modes;
  const Size array_ =
      IsLarge(wanted_.size)
          ? setup_.properties.max_resolution_pixel_array_size.value_or(setup_.properties.pixel_array_size)
          : setup_.properties.pixel_array_size;
  const Size size_ = FitIntoArray(wanted_.size, array_);
  const float aspect_ratio_ = AspectRatio(wanted_.require_full_fov ? array_ : wanted_.size);
};

}  // namespace

std::optional<size_t> GetModeIndex(const SensorSetup& setup, const SensorModeRequirement& requirement,
                                   bool pick_transition_mode) {
  if (setup.modes.empty()) return std::nullopt;
  return ModeChoice(setup, requirement, pick_transition_mode).Choose();
}

rezaz_api::SensorOutput GetTransitionSourceOutput(std::span<const SensorMode> modes,
                                                  const rezaz_api::SensorTransition& transition_info) {
  if (!transition_info.source_mode_index) return transition_info.output.value_or(rezaz_api::SensorOutput());
  CHECK(*transition_info.source_mode_index < modes.size()) << " index out of bound.";
  return modes[*transition_info.source_mode_index].output;
}

bool IsLargerInBothDimensions(Size a, Size b) { return a.width > b.width && a.height > b.height; }

Size FitIntoArray(Size size, Size pixel_array) {
  constexpr int64_t kCoarsestSide = 8;  // of the pictures that modes send: 16:9 of 4000 pixels are 2248 lines, not 2250
  if (size.width <= pixel_array.width && size.height <= pixel_array.height) return size;
  const int64_t across = int64_t{size.width} * pixel_array.height;
  const int64_t down = int64_t{size.height} * pixel_array.width;
  if (across > down) return Size(pixel_array.width, AlignDown(down / size.width, kCoarsestSide));
  return Size(AlignDown(across / size.height, kCoarsestSide), pixel_array.height);
}

}  // namespace rezaz
