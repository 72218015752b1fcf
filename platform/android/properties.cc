#include "platform/android/properties.h"

#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <functional>
#include <limits>
#include <map>
#include <sstream>
#include <string_view>
#include <vector>

#include "platform/android/log.h"
#include "platform/android/utils.h"
#include "platform/thread/mutex.h"

namespace {

using Assignments = std::map<std::string, std::string>;

// Adds "key=value"; false when the text has another form.
bool AddAssignment(std::string_view text, Assignments& assignments) {
  const size_t equals = text.find('=');
  if (equals == 0 || equals == std::string_view::npos) return false;
  assignments[std::string(text.substr(0, equals))] = text.substr(equals + 1);
  return true;
}

void ReadAssignments(const std::string& path, Assignments& assignments) {
  std::string content;
  if (!android::base::ReadFileToString(path, &content, /*follow_symlinks=*/true)) {
    PLOG(FATAL) << "Cannot read the property file " << path;
  }
  std::istringstream lines(content);
  int number = 0;
  for (std::string line; std::getline(lines, line);) {
    ++number;
    if (line.ends_with('\r')) line.pop_back();
    line.erase(0, line.find_first_not_of(" \t"));
    if (line.empty() || line.starts_with('#')) continue;
    if (!AddAssignment(line, assignments)) LOG(FATAL) << path << ":" << number << ": expected key=value: " << line;
  }
}

class PropertyStore {
 public:
  static PropertyStore& Instance() {
    [[clang::no_destroy]] static PropertyStore store;
    return store;
  }

  std::string Get(std::string_view key) const {
    platform::ReaderLock lock(values_mutex_);
    if (const auto given = was_read_.find(key); given != was_read_.end()) given->second = true;
    const auto it = values_.find(key);
    return it == values_.end() ? std::string() : it->second;
  }

  void Force(const std::string& key, const std::string& value) {
    platform::MutexLock lock(values_mutex_);
    ++version_;
    if (value.empty()) {
      values_.erase(key);
    } else {
      values_[key] = value;
    }
  }

  bool Set(const std::string& key, const std::string& value) {
    if (key.empty()) return false;
    platform::MutexLock lock(write_mutex_);
    if (key.starts_with("ro.") ? !Get(key).empty() : value.size() >= PROPERTY_VALUE_MAX) return false;
    if (key.starts_with("persist.") && !Persist(key, value)) return false;
    Force(key, value);
    return true;
  }

  uint32_t version() const { return version_; }

  void Watch(const Assignments& given) {
    platform::MutexLock lock(values_mutex_);
    was_read_.clear();
    for (const auto& [key, value] : given) was_read_[key] = false;
  }

  std::vector<std::string> FindUnread() const {
    platform::ReaderLock lock(values_mutex_);
    std::vector<std::string> unread;
    for (const auto& [key, was_read] : was_read_) {
      if (!was_read) unread.push_back(key);
    }
    return unread;
  }

  void UsePersistFile(std::string path, Assignments content) {
    platform::MutexLock lock(write_mutex_);
    persist_path_ = std::move(path);
    persisted_ = std::move(content);
  }

 private:
  bool Persist(const std::string& key, const std::string& value) ABSL_EXCLUSIVE_LOCKS_REQUIRED(write_mutex_) {
    if (persist_path_.empty()) return true;
    // These would read back as other properties.
    if (key.find_first_of("=\n") != std::string::npos || value.find_first_of("\r\n") != std::string::npos) {
      return false;
    }
    Assignments updated = persisted_;
    updated[key] = value;
    std::string content;
    for (const auto& [name, text] : updated) content += name + "=" + text + "\n";

    const std::string temporary = persist_path_ + ".new";
    if (!android::base::WriteStringToFile(content, temporary) ||
        std::rename(temporary.c_str(), persist_path_.c_str()) != 0) {
      PLOG(ERROR) << "Cannot write the persist file " << persist_path_;
      unlink(temporary.c_str());
      return false;
    }
    persisted_ = std::move(updated);
    return true;
  }

  platform::Mutex write_mutex_;  // orders writes; taken before values_mutex_
  std::string persist_path_ ABSL_GUARDED_BY(write_mutex_);
  Assignments persisted_ ABSL_GUARDED_BY(write_mutex_);

  std::atomic<uint32_t> version_ = 1;
  mutable platform::SharedMutex values_mutex_;
  mutable std::map<std::string, std::atomic<bool>, std::less<>> was_read_ ABSL_GUARDED_BY(values_mutex_);
  std::map<std::string, std::string, std::less<>> values_ ABSL_GUARDED_BY(values_mutex_) = {
      {"ro.build.type", "userdebug"},
      {"ro.hardware", "vistelpro"},
      {"ro.product.product.manufacturer", "Vorivu"},
      {"ro.product.product.model", "Vistel Pro"},
  };
};

std::string GetText(const char* key) { return key == nullptr ? std::string() : PropertyStore::Instance().Get(key); }

template <typename Int>
Int GetInteger(const char* key, Int default_value) {
  const std::string text = GetText(key);
  char* end = nullptr;
  errno = 0;
  const long long value = std::strtoll(text.c_str(), &end, /*base=*/0);
  if (end == text.c_str() || errno == ERANGE || !std::in_range<Int>(value)) return default_value;
  return static_cast<Int>(value);
}

bool ConsumePrefix(std::string_view& text, std::string_view prefix) {
  if (!text.starts_with(prefix)) return false;
  text.remove_prefix(prefix.size());
  return true;
}

}  // namespace

int property_get(const char* key, char* value, const char* default_value) {
  std::string text = GetText(key);
  if (text.empty() && default_value != nullptr) text = default_value;
  const size_t length = text.copy(value, PROPERTY_VALUE_MAX - 1);
  value[length] = '\0';
  return static_cast<int>(length);
}

bool property_get_bool(const char* key, bool default_value) {
  static constexpr std::string_view kTrueTexts[] = {"1", "y", "yes", "on", "true"};
  static constexpr std::string_view kFalseTexts[] = {"0", "n", "no", "off", "false"};
  const std::string text = GetText(key);
  if (std::ranges::count(kTrueTexts, text) != 0) return true;
  if (std::ranges::count(kFalseTexts, text) != 0) return false;
  return default_value;
}

int32_t property_get_int32(const char* key, int32_t default_value) { return GetInteger(key, default_value); }

int64_t property_get_int64(const char* key, int64_t default_value) { return GetInteger(key, default_value); }

int property_set(const char* key, const char* value) {
  return key != nullptr && PropertyStore::Instance().Set(key, value != nullptr ? value : "") ? 0 : -1;
}

namespace android::base {

std::string GetProperty(const std::string& key, const std::string& default_value) {
  std::string value = PropertyStore::Instance().Get(key);
  return value.empty() ? default_value : value;
}

bool SetProperty(const std::string& key, const std::string& value) { return PropertyStore::Instance().Set(key, value); }

}  // namespace android::base

namespace server_configurable_flags {

std::string GetServerConfigurableFlag(const std::string& category, const std::string& name,
                                      const std::string& default_value) {
  return android::base::GetProperty("persist.device_config." + category + "." + name, default_value);
}

}  // namespace server_configurable_flags

namespace platform {

void InitProperties(int& argc, char** argv) {
  Assignments from_files;
  Assignments persisted;
  Assignments from_command_line;
  std::string persist_path;
  int kept = std::min(argc, 1);
  for (int i = 1; i < argc; ++i) {
    std::string_view argument = argv[i];
    if (ConsumePrefix(argument, "--property-file=")) {
      ReadAssignments(std::string(argument), from_files);
    } else if (ConsumePrefix(argument, "--persist-file=")) {
      if (argument.empty()) LOG(FATAL) << "Expected --persist-file=FILE";
      persist_path = argument;
    } else if (ConsumePrefix(argument, "--property=")) {
      if (!AddAssignment(argument, from_command_line)) LOG(FATAL) << "Expected --property=key=value: " << argv[i];
    } else {
      argv[kept++] = argv[i];
    }
  }
  if (kept < argc) argv[kept] = nullptr;
  argc = kept;

  // The first run of a device has no persist file yet.
  if (access(persist_path.c_str(), F_OK) == 0) ReadAssignments(persist_path, persisted);
  for (const Assignments* source : {&from_files, &persisted, &from_command_line}) {
    for (const auto& [key, value] : *source) PropertyStore::Instance().Force(key, value);
  }
  PropertyStore::Instance().UsePersistFile(std::move(persist_path), std::move(persisted));
  PropertyStore::Instance().Watch(from_command_line);
}

std::vector<std::string> FindUnreadProperties() { return PropertyStore::Instance().FindUnread(); }

uint32_t PropertyVersion() { return PropertyStore::Instance().version(); }

void ForceProperty(const std::string& key, std::optional<std::string> value) {
  PropertyStore::Instance().Force(key, value.value_or(""));
}

ScopedProperty::ScopedProperty(std::string key, std::optional<std::string> value)
    : key_(std::move(key)), old_value_(PropertyStore::Instance().Get(key_)) {
  ForceProperty(key_, std::move(value));
}

ScopedProperty::~ScopedProperty() { ForceProperty(key_, std::move(old_value_)); }

}  // namespace platform
