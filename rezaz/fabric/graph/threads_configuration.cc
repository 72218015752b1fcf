/*
 * Decides which worker pools a graph needs and how many threads each one gets.
 * MakeThreadsConfiguration lets the translator choose a pool for each input group and counts the
 * groups per pool, checking on the way that nodes which must stay on one worker are not split.
 * Thread counts follow in a second pass, because they depend on the finished group counts. A
 * configuration that breaks a rule ends the process through CHECK.
 */
#include "rezaz/fabric/graph/threads_configuration.h"

#include <algorithm>

#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/util/enum.h"
#include "rezaz/fabric/graph/processing_graph.h"
#include "rezaz/fabric/node/node.h"

namespace rezaz {
namespace {

constexpr Property<bool> kLogNodeGroups{"vendor.camera.debug.graph_dump_node_group_configs", false,
                                        "logs which threads run each node"};

// A priority that the configuration forgot gets one worker, so that its groups still run.
int32_t GetPriorityLimit(const SchedulingThreadsConfig& config, Priority priority) {
  // With the default table of four limits, index 1 gives 8, while index 4 lies past the end and
  // gives 1.
  const size_t index = EnumToValue(priority);
  return index < config.max_threads_by_priority.size() ? config.max_threads_by_priority[index] : 1;
}

// An entry for the exact pool replaces the limit of its priority, whether it is higher or lower.
// By default kHigh with kAuto in the performance group gets 12, although kHigh alone allows 8.
int32_t GetThreadLimit(const SchedulingThreadsConfig& config, const ThreadConfig& pool) {
  const auto it = config.thread_config_limits.find(pool);
  return it != config.thread_config_limits.end() ? it->second : GetPriorityLimit(config, pool.priority);
}

ThreadConfig SelectPool(const GraphRunnerScheduleTranslator& translator, const Node& node, std::string_view group_name,
                        const PortGroup& group) {
  // The name is built from the class and not the instance, so an override applies to every node of
  // that class.
  return translator.TranslateThreadConfig(group.scheduling_hint, StrCat(node.GetClassName(), ":", group_name));
}

// Such a node's groups wait behind one another on one worker, so they have to be in the same pool.
void CheckSerializedGroupsShareAPool(const GraphRunnerScheduleTranslator& translator, const Node& node) {
  // The test for no groups also protects the dereference of begin() below.
  if (node.instance_parallelizable() || node.GetPortGroups().empty()) return;
  const auto& [first_name, first_group] = *node.GetPortGroups().begin();
  const ThreadConfig first_thread_group = SelectPool(translator, node, first_name, first_group);
  for (const auto& [name, group] : node.GetPortGroups()) {
    // The requests themselves must match, even if translation would bring different ones into the
    // same pool.
    CHECK(first_group.scheduling_hint.thread_config == group.scheduling_hint.thread_config)
        << ": instance_parallelizable is false but PortGroup " << name
        << " has a different SchedulingParams than PortGroup " << first_name << " for " << node;
    // Equal requests can still end in different pools, since an override may name just one of the
    // groups.
    const ThreadConfig thread_group = SelectPool(translator, node, name, group);
    CHECK(thread_group == first_thread_group)
        << ": Different ThreadConfig for " << first_name << " (" << first_thread_group << ") and " << name << " ("
        << thread_group << ") for " << node;
  }
}

}  // namespace

absl::flat_hash_map<ThreadConfig, ThreadPoolSize> MakeThreadsConfiguration(
    const ProcessingGraph& graph, const SchedulingThreadsConfig& config,
    const GraphRunnerScheduleTranslator& translator) {
  absl::flat_hash_map<ThreadConfig, ThreadPoolSize> pools;
  // A graph without nodes still gets two pools, sized by the priority limit alone: 7 and 8 threads
  // by default. The cap by group count is skipped, as it would leave them with 0.
  if (graph.GetNodes().empty()) {
    for (const Priority priority : {Priority::kNormal, Priority::kHigh}) {
      pools[ThreadConfig{.priority = priority}].thread_count = GetPriorityLimit(config, priority);
    }
    return pools;
  }

  const bool log_groups = kLogNodeGroups.Get();
  for (const std::shared_ptr<Node>& node : graph.GetNodes()) {
    for (const auto& [name, group] : node->GetPortGroups()) {
      // This group of a source node adds nothing to a pool, so no thread is provided for it.
      if (node->IsSourceNode() && name == "empty_group") continue;
      const ThreadConfig pool = SelectPool(translator, *node, name, group);
      // The checks look at the translated pool and not at the request, so an unknown field is
      // accepted if a flag or an override has filled it in.
      CHECK(pool.priority != Priority::kUnknown) << "Invalid Priority (Unknown)!";
      CHECK(pool.cpu_affinity != CpuAffinity::kUnknown) << "Invalid CpuAffinity (Unknown)!";
      CHECK(pool.process_group != ProcessGroup::kUnknown) << "Invalid ProcessGroup (Unknown)!";
      ++pools[pool].node_group_count;
      if (log_groups) {
        LOG(INFO) << "MakeThreadsConfiguration " << node->GetInstanceName() << ":" << name
                  << " requested: " << group.scheduling_hint << " Scheduler selected: " << pool;
      }
    }
    CheckSerializedGroupsShareAPool(translator, *node);
  }

  LOG(INFO) << "GraphRunner: Using GraphRunnerDeferringWorkQueue";
  for (auto& [pool, size] : pools) {
    // More threads than groups would be of no use: 3 groups under a limit of 7 give 3 threads, and
    // 20 groups give 7. Each pool here has at least one group, because it was created by counting
    // one.
    size.thread_count = std::min(GetThreadLimit(config, pool), size.node_group_count);
    LOG(INFO) << DescribeThreadConfig(pool,
                                      "Thread pool config , Input Priority: ", ", affinity: ", ", process group: ")
              << ", # of threads: " << size.thread_count;
  }
  return pools;
}

}  // namespace rezaz
