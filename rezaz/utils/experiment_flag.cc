/*
 * Looks up a flag's text among the platform's server-configured flags and parses it as an integer
 * or a boolean. Both getters go through ReadFlag, which falls back to the default when the flag is
 * unset or the parser refuses its text.
 */
#include "rezaz/utils/experiment_flag.h"

#include "platform/android/properties.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/strings/strings.h"

namespace rezaz {
namespace {

template <typename T>
T ReadFlag(std::string_view name, T default_value, bool (*parse)(std::string_view, T*)) {
  const std::optional<std::string> text = ExperimentFlag::GetRawValue(name);
  if (!text) return default_value;
  if (T value{}; parse(*text, &value)) return value;
  LOG(DEBUG) << "The value of Experiment Flag '" << name << "' is not valid!";
  return default_value;
}

}  // namespace

int32_t ExperimentFlag::GetIntValue() const { return ReadFlag(name_, default_, SimpleAtoi<int32_t>); }

bool ExperimentFlag::GetBoolValue() const { return ReadFlag(name_, default_ != 0, SimpleAtob); }

std::optional<std::string> ExperimentFlag::GetRawValue(std::string_view name) {
  // Passed as the lookup's own default, so that getting it back means unset, and text that merely
  // fails to parse stays distinguishable.
  constexpr char kUnset[] = "___ExperimentFlagEmptyValue___";
  std::string text = server_configurable_flags::GetServerConfigurableFlag("camera_native", std::string(name), kUnset);
  if (text != kUnset) return text;
  LOG(DEBUG) << "Experiment Flag '" << name << "' is not set on this device.";
  return std::nullopt;
}

}  // namespace rezaz
