#include "rezaz/core/metadata_aggregator/metadata_aggregator_node.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "absl/container/inlined_vector.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/properties/system_properties.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/fabric/node/node_run.h"
#include "rezaz/metadata/aggregate_metadata.h"
#include "rezaz/metadata/camera_metadata_utils.h"
#include "rezaz/metadata/metadata_access_list.h"
#include "rezaz/utils/exif/exif_from_metadata.h"

namespace rezaz {
namespace {

constexpr std::string_view kEarlyGroup = "early_metadata";
constexpr std::string_view kFinalGroup = "final_metadata";
constexpr size_t kOwnTags = 4;       // that the node usually adds
constexpr size_t kUsualInputs = 32;  // no limit; more take memory from the heap

WindowParams Window(uint32_t frames, int32_t delay = 0) {
  const auto size = static_cast<int32_t>(frames);
  return {.size = size, .skip = size, .offset = size * delay, .acceptable_slack = size * std::max(delay, 0)};
}

std::deque<InputPort> MakePorts(std::string_view name, uint32_t window_size, const std::vector<int32_t>& delays) {
  std::deque<InputPort> ports;
  for (const int32_t delay : delays)
    ports.emplace_back(fmt::format("{}{}", name, ports.size()), FrameTypePattern(), Window(window_size, delay));
  return ports;
}

void AppendPorts(std::deque<InputPort>& ports, std::vector<InputPort*>& group) {
  for (InputPort& port : ports) group.push_back(&port);
}

// Says which request's settings the frame was taken with.
void ReportSettingsOverride(uint32_t request_id, const CameraMetadata& settings, const CameraMetadata& result,
                            CameraMetadata* tags) {
  const auto overriding = settings.GetEntryData<int32_t>(ANDROID_CONTROL_SETTINGS_OVERRIDING_FRAME_NUMBER);
  UpdateMetadataOrDie(ANDROID_CONTROL_SETTINGS_OVERRIDING_FRAME_NUMBER,
                      overriding.empty() ? static_cast<int32_t>(request_id) : overriding[0], tags);
  if (overriding.empty()) {
    return UpdateMetadataOrDie(ANDROID_CONTROL_SETTINGS_OVERRIDE, int32_t{ANDROID_CONTROL_SETTINGS_OVERRIDE_OFF}, tags);
  }

  const auto kind = settings.GetEntryData<int32_t>(ANDROID_CONTROL_SETTINGS_OVERRIDE);
  if (kind.empty() || kind[0] == ANDROID_CONTROL_SETTINGS_OVERRIDE_OFF) {
    LOG(ERROR) << "Framework request " << request_id << " is overridden by req " << overriding[0]
               << " but override type is unknown or OFF";
    return;
  }
  CopyMetadataTag(ANDROID_CONTROL_SETTINGS_OVERRIDE, settings, tags);
  if (kind[0] != ANDROID_CONTROL_SETTINGS_OVERRIDE_ZOOM) {
    LOG(WARNING) << "Invalid settings override: " << kind[0];
    return;
  }
  for (const uint32_t tag : kOverridableTags) {
    if (!result.Exists(tag)) CopyMetadataTag(tag, settings, tags);
  }
}

std::shared_ptr<const CameraMetadata> MakeRequestTags(const RequestPayload& request, const CameraMetadata& result,
                                                      bool is_final) {
  static const CameraMetadataImplementation kNoSettings;
  const CameraMetadata& settings = request.request_metadata() != nullptr ? *request.request_metadata() : kNoSettings;
  const auto tags = std::make_shared<CameraMetadataImplementation>(kOwnTags);
  if (const auto wanted = settings.GetEntryData<uint8_t>(rezaz_vendor_tags::kMakerNoteRequest);
      !wanted.empty() && wanted[0] != 0) {
    const std::string note = BuildExifMakerNote(settings, result);
    UpdateMetadataOrDie(rezaz_vendor_tags::kMakerNote, std::vector<uint8_t>(note.begin(), note.end()), tags.get());
  }
  ReportSettingsOverride(request.request_id(), settings, result, tags.get());
  if (is_final) UpdateMetadataOrDie(rezaz_vendor_tags::kIsFinalResult, uint8_t{1}, tags.get());
  return tags;
}

}  // namespace

StatusOr<std::shared_ptr<MetadataAggregatorNode>> MetadataAggregatorNode::Make(std::string_view name,
                                                                               const Spec& spec) {
  const PerfTrace trace(0, "MetadataAggregatorNode::Make");
  if (spec.num_early_metadata_inputs < 0 || spec.num_final_metadata_inputs < 0 || spec.window_size == 0) {
    return InvalidArgumentErrorBuilder() << name << ": a number of inputs is negative, or the window is empty";
  }
  return std::make_shared<MetadataAggregatorNode>(name, spec);
}

MetadataAggregatorNode::MetadataAggregatorNode(std::string_view name, const Spec& spec)
    : Node(name),
      camera_id_(spec.metadata_source),
      is_user_build_(SystemProperties::GetInstance().Get("ro.build.type", "userdebug") == "user"),
      request_("request", Window(spec.window_size)),
      early_metadata_input_ports_(
          MakePorts(kEarlyGroup, spec.window_size, std::vector<int32_t>(spec.num_early_metadata_inputs))),
      final_metadata_input_ports_(
          MakePorts(kFinalGroup, spec.window_size, std::vector<int32_t>(spec.num_final_metadata_inputs))),
      best_effort_metadata_input_ports_(
          MakePorts("best_effort_metadata", spec.window_size, spec.best_effort_input_delays)),
      early_metadata_("early_metadata",
                      early_metadata_input_ports_.empty() ? request_ : early_metadata_input_ports_[0]),
      final_metadata_("final_metadata", request_) {
  std::vector<InputPort*> early_inputs;
  AppendPorts(early_metadata_input_ports_, early_inputs);
  if (!early_inputs.empty()) AddNamedInputGroup(kEarlyGroup, early_inputs, {&early_metadata_});

  std::vector<InputPort*> final_inputs = {&request_};
  AppendPorts(final_metadata_input_ports_, final_inputs);
  AppendPorts(best_effort_metadata_input_ports_, final_inputs);
  AddNamedInputGroup(kFinalGroup, final_inputs, {&final_metadata_});
}

InputProxy MetadataAggregatorNode::GetEarlyMetadataInputPort(size_t index) {
  CHECK_LT(index, early_metadata_input_ports_.size());
  return {this, &early_metadata_input_ports_[index]};
}

InputProxy MetadataAggregatorNode::GetFinalMetadataInputPort(size_t index) {
  CHECK_LT(index, final_metadata_input_ports_.size());
  return {this, &final_metadata_input_ports_[index]};
}

InputProxy MetadataAggregatorNode::GetBestEffortMetadataInputPort(size_t index) {
  CHECK_LT(index, best_effort_metadata_input_ports_.size());
  return {this, &best_effort_metadata_input_ports_[index]};
}

Status MetadataAggregatorNode::StartImpl() {
  return mandatory_metadata_.HasValue() ? OkStatus() : FailedPreconditionError("mandatory metadata unset");
}

Status MetadataAggregatorNode::ProcessInput(const InputFrameMap& inputs) {
  const auto group = GetPortGroups().find(inputs.input_group_name);
  if (group == GetPortGroups().end())
    return InvalidArgumentErrorBuilder() << "unexpected input group name: " << inputs.input_group_name;
  absl::InlinedVector<const RelFrameBundle*, kUsualInputs> windows;
  for (const InputPort* port : group->second.input_ports) {
    ASSIGN_OR_RETURN(windows.emplace_back(), GetRelFrameBundle(*port, inputs),
                     "Failed to get input from " << port->name());
  }

  const bool is_final = inputs.input_group_name == kFinalGroup;
  TypedOutputPort<SharedMetadataSource>& output = is_final ? final_metadata_ : early_metadata_;
  NodeRun run(*this, inputs, *group->second.input_ports.front());
  for (int32_t position = 0; position < run.batch_size(); ++position) {
    ASSIGN_OR_RETURN(std::shared_ptr<const CameraMetadata> result, Aggregate(windows, position, is_final));
    if (result != nullptr) run.Send(output, SharedMetadataSource(camera_id_, std::move(result)), position);
  }
  return run.Finish();
}

StatusOr<std::shared_ptr<const CameraMetadata>> MetadataAggregatorNode::Aggregate(
    Span<const RelFrameBundle* const> windows, size_t position, bool is_final) const {
  const RequestPayload* request = nullptr;
  const std::shared_ptr<const CameraMetadata> mandatory = is_final ? mandatory_metadata_.Get() : nullptr;
  size_t capacity = kOwnTags + (mandatory != nullptr ? mandatory->GetEntryCount() : 0);
  absl::InlinedVector<std::shared_ptr<const CameraMetadata>, kUsualInputs> sources;
  for (const RelFrameBundle* window : windows) {
    const Frame& frame = *(*window)[position].frame();
    if (frame.GetPayloadTypeId() == TypeIdOf<RequestPayload>()) {
      if (!frame.IsUsable()) return nullptr;
      ASSIGN_OR_RETURN(request, frame.GetPayload<RequestPayload>());
    } else if (frame.IsUsable()) {
      ASSIGN_OR_RETURN(std::shared_ptr<const CameraMetadata> source, frame.AsMetadata());
      if (source != nullptr) capacity += sources.emplace_back(std::move(source))->GetEntryCount();
    }
  }

  const auto result = std::make_shared<AggregateMetadata>(std::make_unique<CameraMetadataImplementation>(capacity),
                                                          rezaz_vendor_tags::GetTagMap());
  for (auto& source : sources) result->Add(std::move(source), is_user_build_, MergePolicy::kUnique);
  if (mandatory != nullptr) result->Add(mandatory, /*skip_flagged_vendor_tags=*/false, MergePolicy::kKeepExisting);
  if (request != nullptr)
    result->Add(MakeRequestTags(*request, *result, is_final), /*skip_flagged_vendor_tags=*/false, MergePolicy::kUnique);
  if (!is_final) {
    for (const uint32_t tag : {ANDROID_CONTROL_AE_REGIONS, ANDROID_CONTROL_AF_REGIONS, ANDROID_CONTROL_AWB_REGIONS})
      result->Erase(tag);
  }
  result->Finalize();
  return result;
}

}  // namespace rezaz
