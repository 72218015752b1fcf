/*
 * Asks each 3A controller for its characteristics and copies the answers into a camera's record.
 * BuildCharacteristics3A gathers up to three groups, and UpdateCharacteristics3A hands each group
 * that is present to its own update function, which writes the control members through an Overlay.
 * The overlay collects old and new values as text and logs them when it goes out of scope, so each
 * group gives one message. Vendor values are assigned directly and do not appear in that message.
 */
#include "rezaz/metadata/characteristics_3a.h"

#include <fmt/format.h>

#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "rezaz/api/log/log.h"

namespace rezaz {
namespace {

using Control = CameraCharacteristics::Control;

// Smaller integers, such as uint8_t modes and bool, promote to this overload, so they print as
// numbers and not as characters.
std::string Text(int32_t value) { return std::to_string(value); }
std::string Text(Rational value) { return fmt::format("[{}/{}]", value.numerator, value.denominator); }

template <typename T>
std::string Text(const Range<T>& range) {
  return fmt::format("[{}, {}]", range.min, range.max);
}

template <typename T>
std::string Text(const std::vector<T>& list) {
  std::string text;
  // The separator depends on the text so far: {1, 3} grows from "1" to "1,3", and an empty list
  // gives an empty text.
  for (const T& item : list) text += (text.empty() ? "" : ",") + Text(item);
  return text;
}

template <typename T>
std::string Text(const std::optional<T>& value) {
  return value ? Text(*value) : "nullopt";
}

template <typename T>
std::optional<Range<T>> ToRange(const std::optional<std::pair<T, T>>& ends) {
  return ends ? std::optional(Range<T>{ends->first, ends->second}) : std::nullopt;
}

// Changes members of the record, and logs all changes in one message when it ends.
class Overlay {
 public:
  ~Overlay() { LOG(VERBOSE) << changes_; }

  // T is deduced from both the member and the value, so the two must have exactly the same type.
  template <typename T>
  void Set(std::string_view name, T& member, const T& value) {
    // Noted before the assignment, which overwrites the old value that the text needs.
    Note(name, member, value);
    member = value;
  }

  template <typename T>
  void SetUnlessEmpty(std::string_view name, std::vector<T>& member, const std::vector<T>& value) {
    // The note is made even when the list is empty and the member stays: 1,3 with an empty answer
    // is logged as "1,3-->".
    Note(name, member, value);
    if (!value.empty()) member = value;
  }

  // Member is deduced apart from T, so it may be a plain T or an optional one. An absent value is
  // logged as "nullopt" and leaves the member alone.
  template <typename Member, typename T>
  void SetIfPresent(std::string_view name, Member& member, const std::optional<T>& value) {
    Note(name, member, value);
    if (value) member = *value;
  }

 private:
  void Note(std::string_view name, const auto& before, const auto& after) {
    changes_ += fmt::format("{}Setting {} {}-->{}", changes_.empty() ? "" : "\n", name, Text(before), Text(after));
  }

  std::string changes_;
};

void UpdateExposure(const AeCharacteristics& ae, Control& control) {
  Overlay overlay;
  overlay.SetUnlessEmpty("ae_available_antibanding_modes", control.ae_available_antibanding_modes,
                         ae.antibanding_modes);
  overlay.SetUnlessEmpty("ae_available_ae_modes", control.ae_available_ae_modes, ae.modes);
  overlay.SetUnlessEmpty("ae_available_target_fps_ranges", control.ae_available_target_fps_ranges,
                         ae.target_fps_ranges);
  overlay.SetIfPresent("ae_compensation_range", control.ae_compensation_range, ToRange(ae.compensation_range));
  overlay.SetIfPresent("ae_compensation_step", control.ae_compensation_step, ae.compensation_step);
  overlay.SetIfPresent("ae_lock_available", control.ae_lock_available, ae.lock_available);
  overlay.SetIfPresent("max_regions_ae", control.max_regions_ae, ae.max_regions);
  overlay.SetIfPresent("low_light_boost_info_luminance_range", control.low_light_boost_info_luminance_range,
                       ToRange(ae.low_light_boost_range));
}

void UpdateFocus(const AfCharacteristics& af, Control& control) {
  Overlay overlay;
  overlay.Set("af_available_af_modes", control.af_available_af_modes, af.modes);
  overlay.Set("max_regions_af", control.max_regions_af, af.max_regions);
}

void UpdateWhiteBalance(const AwbCharacteristics& awb, Control& control) {
  Overlay overlay;
  overlay.Set("awb_available_awb_modes", control.awb_available_awb_modes, awb.modes);
  // The comparison yields a bool, the type of the member, as Set demands.
  overlay.Set("awb_lock_available", control.awb_lock_available, awb.lock_available != 0);
  overlay.Set("max_regions_awb", control.max_regions_awb, awb.max_regions);
}

}  // namespace

Characteristics3A BuildCharacteristics3A(const ModuleSpec& module, AutoExposureController* ae, AutoFocusController* af,
                                         AutoWhiteBalanceController* awb) {
  Characteristics3A groups;
  if (ae != nullptr) groups.ae = ae->GetDefaultStatsConfig(module);
  if (af != nullptr) groups.af = af->GetDefaultStatsConfig(module);
  if (awb != nullptr) groups.awb = awb->GetDefaultStatsConfig(module);
  return groups;
}

void UpdateCharacteristics3A(const Characteristics3A& characteristics_3a, CameraCharacteristics* characteristics) {
  // The record must not be null, since it is dereferenced here before anything else.
  LOG(VERBOSE) << "Updating 3A camera characteristics for camera " << characteristics->module_spec;
  const auto& [ae, af, awb] = characteristics_3a;
  if (ae) UpdateExposure(*ae, characteristics->control);
  if (af) UpdateFocus(*af, characteristics->control);
  if (awb) {
    UpdateWhiteBalance(*awb, characteristics->control);
    characteristics->vendor.nibbe_values = awb->vendor_values;
  }
  // Unlike the control members, these two are overwritten even when exposure is present but has no
  // vendor value.
  characteristics->vendor.ae_value = ae ? ae->vendor_value : std::nullopt;
  characteristics->vendor.ae_values = ae ? ae->vendor_values : std::vector<float>();
}

}  // namespace rezaz
