#include "rezaz/core/aligner/ilk/ilk_node.h"

#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/math/size_utils.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/core/tnr/tnr_node_utils.h"

namespace rezaz {
namespace {

// A quarter, in whole groups of four samples.
Size GetReducedSize(Size source) {
  const auto reduce = [](int extent) { return static_cast<int>(DivideRoundUp(extent / 4, 4)) * 4; };
  return {reduce(source.width), reduce(source.height)};
}

}  // namespace

StatusOr<std::shared_ptr<IlkNode>> IlkNode::Make(std::string_view name, const DeviceContext& device_context,
                                                 const Settings& settings, const CameraId& camera,
                                                 std::shared_ptr<Allocator> allocator) {
  const PerfTrace trace(0, "IlkNode::Make");
  ASSIGN_OR_RETURN(auto controller, device_context.GetController<IlkController>(), "Failed to get IlkController");
  ASSIGN_OR_RETURN(auto throttle, device_context.GetController<PowerThrottleController>(),
                   "Failed to get power throttle controller, unable to make IlkNode");
  return std::make_shared<IlkNode>(name, std::move(controller), std::move(throttle), settings, camera,
                                   std::move(allocator));
}

IlkNode::IlkNode(std::string_view name, std::shared_ptr<IlkController> controller,
                 std::shared_ptr<PowerThrottleController> throttle, const Settings& settings, const CameraId& camera,
                 std::shared_ptr<Allocator> allocator)
    : Node(name, /*instance_parallelizable=*/false, std::move(allocator), {.async_start = true}),
      settings_(settings),
      camera_id_(camera),
      controller_(std::move(controller)),
      power_mode_(camera, std::move(throttle), "ILK") {
  CHECK(GetAllocator() != nullptr);
  input_image_size_.Compute(GetReducedSize, source_image_size_);
  AddInputGroup(EnabledInputs({{&yuv_image_}, {&dpm_mode_}, {&tuning_point_set_, settings.use_tuning}}),
                EnabledOutputs({{&align_map_}, {&dump_data_, settings.dump_options.any()}}));
}

// Without a context the pictures are merged as they lie, which is no reason to have none.
Status IlkNode::StartImpl() {
  if (!source_image_size_.HasValue()) return FailedPreconditionError("source_image_size is unset");
  if (!tnr_gp_input_size_.HasValue()) return FailedPreconditionError("tnr_gp_input_size is unset");
  auto context = controller_->CreateContext({.camera_id = camera_id_, .input_image_size = input_image_size_.Get()},
                                            GetAllocator());
  if (!context.ok()) LOG(ERROR) << "Failed to acquire ilk context: " << context.status();
  context_ = std::move(context).value_or(nullptr);
  has_context_ = context_ != nullptr;
  return OkStatus();
}

Status IlkNode::StopImpl() {
  has_context_ = false;
  context_.reset();
  power_mode_.Reset();
  return OkStatus();
}

void IlkNode::DumpState(std::ostream& out) { out << "ILK context " << (has_context_ ? "exist." : "is nullptr."); }

Status IlkNode::ProcessInput(const InputFrameMap& inputs) {
  NodeRun run(*this, inputs, yuv_image_);
  const PowerMode previous = power_mode_.Update(*run.GetFrame(dpm_mode_));
  if (context_ == nullptr) return run.Finish();
  if (restarts_.exchange(false) || previous != power_mode_.mode()) context_->RestartAlignPipeline();
  return run.Finish(power_mode_.mode() == PowerMode::kStandby ? OkStatus() : AlignBatch(run));
}

Status IlkNode::AlignBatch(NodeRun& run) {
  IlkProcessInput input = {.frame_number = run.frame_number(),
                           .tuning_point = FindTuningPoint(run),
                           .tnr_input_size = source_image_size_.Get(),
                           .tnr_gp_input_size = tnr_gp_input_size_.Get()};
  std::vector<std::shared_ptr<AlignmentMap>> maps(run.batch_size());
  bool has_work = false;
  for (int32_t index = 0; index < run.batch_size(); ++index) {
    std::shared_ptr<Image>& image = input.images.emplace_back(run.GetShared(yuv_image_, index));
    if (image == nullptr) continue;
    if (image->GetSize() != input_image_size_.Get()) {
      return InternalErrorBuilder() << "An image of " << image->GetSize() << " came instead of one of "
                                    << input_image_size_.Get();
    }
    auto map = AllocateAlignmentMap(*GetAllocator(), source_image_size_.Get(),
                                    {"IlkNode::ProcessInput", run.frame_number(index)});
    if (map.ok()) {
      maps[index] = *std::move(map);
      has_work = true;
    } else {
      LOG_EVERY_N_SEC(ERROR, 1) << "Failed to allocate alignment map buffer for frame " << run.frame_number(index)
                                << ", which is skipped: " << map.status();
      image = nullptr;
    }
  }
  if (!has_work) return OkStatus();
  const Status status = context_->Process(input, maps);
  for (const auto& map : maps) {
    if (map != nullptr) map->Signal(status);  // the context has signalled those that it finished
  }
  RETURN_IF_ERROR(status);
  for (int32_t index = 0; index < run.batch_size(); ++index) {
    run.Send(align_map_, maps[index], index);
    if (maps[index] == nullptr || !settings_.dump_options.buffer) continue;
    CamDataDump dump;
    dump.buffer_holder_dumps.push_back(
        {StrCat("ILK60_alignment_map_frame_", run.frame_number(index), ".dat"), maps[index]->GetBuffer()});
    run.Send(dump_data_, std::make_shared<CamDataDump>(std::move(dump)), index);
  }
  return OkStatus();
}

// Null for a lost one; the context then keeps the tuning that it has.
std::shared_ptr<const TuningPoint> IlkNode::FindTuningPoint(const NodeRun& run) const {
  const TuningPointSet* const points = run.Get(tuning_point_set_);
  return points != nullptr ? points->GetPrimaryExposure() : nullptr;
}

}  // namespace rezaz
