// System properties: one table of texts for the whole process. A read sees every earlier write, and an
// empty value counts as unset. Thread-safe.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

inline constexpr int PROPERTY_VALUE_MAX = 92;

// Copies the value, or else the default ("" for null), into `value`, cut to PROPERTY_VALUE_MAX bytes with
// the terminator. Returns the length of the copy.
int property_get(const char* key, char* value, const char* default_value);

// "1", "y", "yes", "on", "true" and "0", "n", "no", "off", "false"; any other text gives the default.
bool property_get_bool(const char* key, bool default_value);

// Decimal, or with the prefix 0x or 0. No digits, or a number out of range, gives the default.
int32_t property_get_int32(const char* key, int32_t default_value);
int64_t property_get_int64(const char* key, int64_t default_value);

// 0, or -1 for an empty key, a second value of a "ro." key, a value of PROPERTY_VALUE_MAX bytes or more
// outside "ro.", or a "persist." value that the persist file cannot keep.
int property_set(const char* key, const char* value);

namespace android::base {

std::string GetProperty(const std::string& key, const std::string& default_value);
bool SetProperty(const std::string& key, const std::string& value);

}  // namespace android::base

namespace server_configurable_flags {

// Reads the property "persist.device_config.<category>.<name>".
std::string GetServerConfigurableFlag(const std::string& category, const std::string& name,
                                      const std::string& default_value);

}  // namespace server_configurable_flags

namespace platform {

// Takes these arguments out of `argv`; each kind overrides those listed after it:
//   --property=key=value
//   --persist-file=F    read now if it exists, and rewritten by every write of a "persist." key
//   --property-file=F   lines key=value; # starts a comment line
// A file that cannot be read, or a malformed line or argument, is fatal.
void InitProperties(int& argc, char** argv);

// The keys of --property that nobody has read: a misspelt one, or one that made no difference.
std::vector<std::string> FindUnreadProperties();

// Another number after every write, for those who keep what they have parsed.
uint32_t PropertyVersion();

// Sets any key, "ro." ones too, or removes it. The persist file is left alone.
void ForceProperty(const std::string& key, std::optional<std::string> value);

// Forces a value for as long as it lives.
class ScopedProperty {
 public:
  ScopedProperty(std::string key, std::optional<std::string> value);
  ~ScopedProperty();
  ScopedProperty(const ScopedProperty&) = delete;
  ScopedProperty& operator=(const ScopedProperty&) = delete;

 private:
  std::string key_;
  std::optional<std::string> old_value_;
};

}  // namespace platform
