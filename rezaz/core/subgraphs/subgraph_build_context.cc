/*
 * Gathers node outputs into the lists for metadata and dumps, makes the allocators that nodes take
 * their buffers from, and joins node ports to the camera's signals. Disabled outputs are dropped
 * on entry, so readers of the lists need not test for them. Recycler options start from the
 * session's highest frame rate and the model's data, and MakeRecycler then turns them into an
 * allocator.
 */
#include "rezaz/core/subgraphs/subgraph_build_context.h"

#include "rezaz/controllers/device_context.h"
#include "rezaz/controllers/model_specific_data/model_specific_data_controller.h"
#include "rezaz/memory/recycling_allocator.h"

namespace rezaz {

void MetadataSources::AddEarly(const OutputProxy& output) {
  // The list is chosen at the time of the call, so partial_results_enabled has to be set before
  // the first early output is added; entries are not moved later.
  if (output.enabled()) (partial_results_enabled ? early : final).push_back(output);
}

void MetadataSources::AddFinal(const OutputProxy& output) {
  if (output.enabled()) final.push_back(output);
}

void DumpSources::Add(DumpInput input, const OutputProxy& output) {
  if (output.enabled()) outputs.emplace_back(input, output);
}

StatusOr<std::shared_ptr<Allocator>> SubgraphBuildContext::MakeRecycler(std::string_view suffix, int32_t items,
                                                                        const RecyclerOptions& options) const {
  ASSIGN_OR_RETURN(std::shared_ptr<Allocator> recycler,
                   RecyclingAllocator::Create(Name(suffix), options.parent ? options.parent : graph_allocator,
                                              ItemQuota{items}, options.clear_proxy_option, options.preallocation_count,
                                              options.cache_time_to_live, options.max_fps));
  return recycler;
}

RecyclerOptions SubgraphBuildContext::GetRecyclerOptions(ControllerId block) const {
  RecyclerOptions options = {.max_fps = fps_range.max};
  // A missing controller or a block without an entry is no error: the preallocation count then
  // stays 0.
  if (const auto model_data = device_context.GetController<ModelSpecificDataController>(); model_data.ok()) {
    const auto& counts = (*model_data)->GetPreallocationCounts();
    if (const auto count = counts.find(static_cast<uint32_t>(block)); count != counts.end()) {
      options.preallocation_count = count->second;
    }
  }
  return options;
}

Size SubgraphBuildContext::binned_sensor_size() const {
  const Size size = sensor_mode().output.image.size;
  // Quad Bayer halves both sides, so 4000x3000 becomes 2000x1500; integer division drops the
  // remainder of an odd side.
  const int32_t divisor = (sensor_mode().post_process & rezaz_api::kPostProcessQuadBayer) != 0 ? 2 : 1;
  return {size.width / divisor, size.height / divisor};
}

void Consume(std::initializer_list<Consumer> rows) {
  for (const Consumer& row : rows) row.signal.AddInput(row.input);
}

void Produce(std::initializer_list<Producer> rows) {
  for (const Producer& row : rows) row.signal.SetOutput(row.output);
}

}  // namespace rezaz
