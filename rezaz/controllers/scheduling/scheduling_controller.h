// Carries the device's scheduling configuration to the graph runners and graph builders. It never changes.
#pragma once

#include <string>
#include <utility>

#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/log/log.h"
#include "rezaz/fabric/graph/scheduling_configuration.h"

namespace rezaz {

class SchedulingController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kScheduling;

  explicit SchedulingController(SchedulingConfiguration configuration) : configuration_(std::move(configuration)) {}
  std::string GetName() const override { return "SchedulingController"; }

  const SchedulingConfiguration& configuration() const { return configuration_; }
  SchedulingFlags GetSchedulingFlags() const { return configuration_.scheduling_flags; }
  AffinityMap GetAffinityTable() const { return configuration_.affinity_map; }

  void LogTunerNotice() const {
    if (configuration_.scheduling_tuner_enabled) LOG(WARNING) << "GraphRunner Scheduling Tuner has been enabled.";
  }

 private:
  const SchedulingConfiguration configuration_;
};

}  // namespace rezaz
