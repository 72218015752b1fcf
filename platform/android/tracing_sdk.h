// The calls of the platform's tracing SDK that the camera uses. Track events go to the running trace (see
// trace.h) on the calling thread's track; triggers and data sources are recorded. Thread-safe.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <variant>
#include <vector>

#include "platform/android/trace.h"

namespace perfetto {

enum BackendType : uint32_t { kInProcessBackend = 1, kSystemBackend = 2, kCustomBackend = 4 };

struct TracingInitArgs {
  uint32_t backends = 0;
};

class Tracing {
 public:
  // Further calls do nothing.
  static void Initialize(const TracingInitArgs& args);
  static bool IsInitialized();

  // A running trace shows each trigger as an instant event.
  static void ActivateTriggers(const std::vector<std::string>& triggers, uint32_t ttl_ms);
};

class DataSourceDescriptor {
 public:
  void set_name(std::string name) { name_ = std::move(name); }
  const std::string& name() const { return name_; }

 private:
  std::string name_;
};

bool RegisterDataSource(const DataSourceDescriptor& descriptor);

template <typename DerivedDataSource>
class DataSource {
 public:
  static bool Register(const DataSourceDescriptor& descriptor) { return RegisterDataSource(descriptor); }
};

// The only category is "camera"; it is enabled while a trace runs, once tracing is initialised.
inline bool IsCategoryEnabled(std::string_view category) {
  return atrace_is_tag_enabled(ATRACE_TAG_ALWAYS) && Tracing::IsInitialized() && category == "camera";
}

namespace internal {

struct Annotation {
  using Value = std::variant<bool, uint64_t, int64_t, double, std::string_view>;
  std::string_view name;
  Value value;
};

template <typename T>
Annotation::Value ToAnnotationValue(const T& value) {
  if constexpr (std::is_same_v<T, bool>) {
    return value;
  } else if constexpr (std::is_floating_point_v<T>) {
    return static_cast<double>(value);
  } else if constexpr (std::is_unsigned_v<T>) {
    return static_cast<uint64_t>(value);
  } else if constexpr (std::is_integral_v<T> || std::is_enum_v<T>) {
    return static_cast<int64_t>(value);
  } else {
    return std::string_view(value);
  }
}

inline void AddAnnotations(std::vector<Annotation>&) {}

template <typename T, typename... Rest>
void AddAnnotations(std::vector<Annotation>& annotations, std::string_view name, const T& value, const Rest&... rest) {
  annotations.push_back({name, ToAnnotationValue(value)});
  AddAnnotations(annotations, rest...);
}

void BeginAnnotatedEvent(std::string_view category, std::string_view name, const std::vector<Annotation>& annotations);

}  // namespace internal

// Annotations are pairs of a name and a number or text: "camera_id", 3, "frame", 17.
template <typename... NamesAndValues>
void BeginTrackEvent(std::string_view category, std::string_view name, const NamesAndValues&... annotations) {
  if (!IsCategoryEnabled(category)) return;
  std::vector<internal::Annotation> list;
  internal::AddAnnotations(list, annotations...);
  internal::BeginAnnotatedEvent(category, name, list);
}

void EndTrackEvent(std::string_view category);

}  // namespace perfetto

#define TRACE_EVENT_CATEGORY_ENABLED(category) ::perfetto::IsCategoryEnabled(category)
#define TRACE_EVENT_BEGIN(category, name, ...) ::perfetto::BeginTrackEvent(category, name __VA_OPT__(, ) __VA_ARGS__)
#define TRACE_EVENT_END(category) ::perfetto::EndTrackEvent(category)

namespace platform {

struct TraceTrigger {
  std::string name;
  uint32_t ttl_ms;
};

// The triggers activated since the last call, at most the latest 1024.
std::vector<TraceTrigger> TakeTraceTriggers();

// Each name once, in the order of registration.
std::vector<std::string> RegisteredDataSources();

}  // namespace platform
