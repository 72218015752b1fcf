// What the four 3A proxies have in common: one instance of the library's algorithm for each physical camera, and the
// checks that bind a session to one of them.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include <absl/container/flat_hash_map.h>

#include "rezaz/api/controllers/controller_requirements.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/profiling/node_performance_analyzer.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/api/trace/trace.h"

namespace rezaz {

inline constexpr std::string_view kExternal3aControllerName = "3A Coordinator";

// An instance, once made, lives as long as this object. Thread-safe; the instances themselves are not.
template <typename Interface>
class AlgorithmInstances {
 public:
  using Factory = std::function<StatusOr<std::unique_ptr<Interface>>(uint32_t camera_id)>;

  // `trace_name` is a literal that names the look-up in traces.
  AlgorithmInstances(std::string_view trace_name, Factory factory)
      : trace_name_(trace_name), factory_(std::move(factory)) {}

  // The failures; those cameras are tried again at their first use.
  [[nodiscard]] std::vector<Status> CreateAll(std::span<const uint32_t> cameras) {
    std::vector<Status> failures;
    for (const uint32_t camera_id : cameras) {
      if (Status status = GetOrCreate(camera_id).status(); !status.ok()) failures.push_back(std::move(status));
    }
    return failures;
  }

  // Never null. An error is the library's.
  StatusOr<Interface*> GetOrCreate(uint32_t camera_id) {
    PerfTrace trace(0, trace_name_);
    const MutexLock lock(mutex_);
    if (const auto found = instances_.find(camera_id); found != instances_.end()) return found->second.get();

    ASSIGN_OR_RETURN(std::unique_ptr<Interface> interface, factory_(camera_id));
    CHECK(interface != nullptr) << "Interface is nullptr for cam id " << camera_id;
    return (instances_[camera_id] = std::move(interface)).get();
  }

  // The camera's instance, once it has accepted the session.
  template <typename... Config>
  StatusOr<Interface*> Configure(uint32_t camera_id, const Config&... config) {
    ASSIGN_OR_RETURN(Interface* const instance, GetOrCreate(camera_id));
    PerfTrace trace(0, "ConfigureForSession");
    RETURN_IF_ERROR(instance->ConfigureForSession(config...));
    return instance;
  }

 private:
  const std::string_view trace_name_;
  const Factory factory_;
  Mutex mutex_;  // also serialises the factory
  absl::flat_hash_map<uint32_t, std::unique_ptr<Interface>> instances_ ABSL_GUARDED_BY(mutex_);
};

// The number of the requirements' camera. InvalidArgument, in the name of the class `proxy`, when they name none or
// another than `configured_camera`.
StatusOr<uint32_t> GetSessionCamera(std::string_view proxy, const ControllerRequirements& requirements,
                                    std::optional<uint32_t> configured_camera = std::nullopt);

// Reports a step to the node's analyzer when it goes out of scope; never logs.
NodePerformanceAnalyzer::ScopedTimer TimeStep(const NodePerformanceAnalyzer& performance, int64_t frame_number,
                                              std::string label);

}  // namespace rezaz
