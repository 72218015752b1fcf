/*
 * Produces, for each batch of frames, the alignment and noise maps that the TNR merge uses.
 * ProcessInput settles the power mode, and AlignBatch then applies tuning, gathers inputs,
 * allocates maps, hands them to the context and sends them on while their fences may still be
 * pending. A failure costs the batch its maps and is counted and logged, but does not fail the
 * node. The latest pyramid is carried from batch to batch as a fallback reference. StartImpl must
 * create the context before any batch; the mutex and the flush flag let Flush arrive while a batch
 * is in work.
 */
#include "rezaz/core/tnr/tnr_align_node.h"

#include <algorithm>
#include <utility>

#include "fmt/format.h"
#include "rezaz/api/image/image_pyramid.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/qmis/stretched_timeout.h"

namespace rezaz {
namespace {

constexpr int64_t kOldestReference = 5;  // requests
constexpr Duration kBatchTimeout = Milliseconds(110);

// Completes the fences with an error, so that whoever waits for a map is released rather than left
// waiting for work that will not come. Slots of frames that were left out are null and passed
// over.
template <typename Maps>
void SignalMaps(const Maps& maps, const Status& status) {
  for (const auto& map : maps) {
    if (map != nullptr) map->Signal(status);
  }
}

}  // namespace

StatusOr<std::shared_ptr<TnrAlignNode>> TnrAlignNode::Make(std::string_view name, const Settings& settings,
                                                           const DeviceContext& device_context,
                                                           std::shared_ptr<Allocator> allocator,
                                                           const CameraId& camera) {
  const PerfTrace trace(0, "TnrAlignNode::Make");
  // Both controllers are fetched before construction, since a constructor has no status to return
  // and could not report that one is unavailable.
  ASSIGN_OR_RETURN(auto controller, device_context.GetController<ZtnrAlignController>(),
                   "Failed to get controller, unable to make TnrAlignNode");
  ASSIGN_OR_RETURN(auto throttle, device_context.GetController<PowerThrottleController>(),
                   "Failed to get power throttle controller, unable to make TnrAlignNode");
  return std::make_shared<TnrAlignNode>(name, settings, std::move(controller), std::move(throttle),
                                        std::move(allocator), camera);
}

TnrAlignNode::TnrAlignNode(std::string_view name, const Settings& settings,
                           std::shared_ptr<ZtnrAlignController> controller,
                           std::shared_ptr<PowerThrottleController> power_throttle_controller,
                           std::shared_ptr<Allocator> allocator, const CameraId& camera)
    : Node(name, /*instance_parallelizable=*/false, std::move(allocator), {.async_start = true}),
      settings_(settings),
      controller_(std::move(controller)),
      camera_id_(camera),
      dump_prefix_(exposes_twice() ? "TnrAlignZavav" : "TnrAlign"),
      // One more frame, that before the batch, to compare the first with.
      gaussian_pyramid_set_(
          "gaussian_pyramid_set",
          exposes_twice() ? all_frames_
                          : WindowParams{.size = settings.batch_size + 1, .skip = settings.batch_size, .offset = -1}),
      power_mode_(camera, std::move(power_throttle_controller)),
      brightness_(ae_data_, std::string(name)) {
  CHECK(GetAllocator() != nullptr);
  CHECK(settings.exposure_mode != rezaz_api::ExposureMode::kTripleExposure) << "support only dual exposure mode";
  // Which ports take part is settled here for the node's lifetime. Tuning may later leave out a
  // map for a batch, but AlignBatch cannot deliver one whose port was not enabled, so conditions
  // used there and here must stay in step.
  const bool aligns = !settings.bypass_msa;
  const bool maps_noise = !settings.bypass_nm;
  const bool tunes_noise = settings.use_tuning && maps_noise;
  AddInputGroup(
      EnabledInputs({{&request_},
                     {&alias_map_},
                     {&stats_},
                     {&gaussian_pyramid_set_},
                     {&sensor_properties_, tunes_noise},
                     {&tuning_point_set_, settings.use_tuning},
                     {&tone_mapping_, tunes_noise && settings.tone_mapping_available},
                     {&awb_data_, tunes_noise},
                     {&lsc_tuning_, tunes_noise},
                     {&white_balance_config_, tunes_noise},
                     {&hdr_weight_map_, exposes_twice() && settings.use_hdr_weight_map && maps_noise},
                     {&ae_data_, settings.use_tuning && aligns},
                     {&dpm_mode_},
                     {&align_map_loopback_, aligns},
                     {&noise_map_loopback_, maps_noise},
                     {&person_probability_mask_, settings.enable_segmentation}}),
      EnabledOutputs({{&align_map_, aligns}, {&noise_map_, maps_noise}, {&dump_data_, settings.dump_options.any()}}),
      {.thread_config = {.priority = settings.realtime_priority ? Priority::kRealtime : Priority::kNormal,
                         .process_group = ProcessGroup::kCameraServicePower},
       .push_mode = settings.wake_thread_push_mode ? PushToQueueMode::kWakeThread : PushToQueueMode::kNormal});
}

Status TnrAlignNode::StartImpl() {
  // The size bounds the context's input and later fixes the size of the maps, so there is no
  // sensible default to start with.
  if (!tnr_input_image_size_.HasValue()) return FailedPreconditionError("input_image_size is unset");
  ASSIGN_OR_RETURN(auto context,
                   controller_->CreateContext({.camera_id = camera_id_,
                                               .max_input_size = tnr_input_image_size_.Get(),
                                               .fps = settings_.fps,
                                               .segmentation_enabled = settings_.enable_segmentation,
                                               .performance_analyzer = performance_analyzer()}),
                   "Failed to acquire processing context");
  alignment_drops_ = 0;
  // The context is created before the lock is taken, which keeps Flush from waiting for that. The
  // local variable is declared earlier than the lock, so a context swapped out is also released
  // after unlocking.
  const MutexLock lock(context_mutex_);
  context_.swap(context);
  return OkStatus();
}

Status TnrAlignNode::StopImpl() {
  // Lets go of the session's images, so that a later start cannot align its first frame with one
  // of them.
  current_pyramid_ = previous_pyramid_ = {};
  brightness_.Reset();
  power_mode_.Reset();
  std::shared_ptr<ZtnrAlignContext> context;  // released after the mutex
  const MutexLock lock(context_mutex_);
  context_.swap(context);
  return OkStatus();
}

void TnrAlignNode::Flush(const FlushMarks&) {
  // Only a flag, because the pyramids belong to the thread that processes and may be in use right
  // now. The next ProcessInput takes the flag back and drops them, so frames after a flush are not
  // compared with frames before it.
  flushed_ = true;
  const MutexLock lock(context_mutex_);
  // There is no context before the start or after the stop, and then nothing to flush.
  if (context_ == nullptr) return;
  if (const Status status = context_->Flush(); !status.ok()) {
    LOG(ERROR) << *this << ": error during Flush: " << status;
  }
}

// Without maps the merge node still has the frames, and passes them on as they are.
Status TnrAlignNode::ProcessInput(const InputFrameMap& inputs) {
  NodeRun run(*this, inputs, dpm_mode_);
  if (flushed_.exchange(false)) current_pyramid_ = previous_pyramid_ = {};
  PowerMode mode = power_mode_.Update(*run.GetFrame(dpm_mode_));
  if (mode != PowerMode::kStandby && power_mode_.IsBypassed(ThrottleFeature::kTnrStats, run.frame_number())) {
    LOG_EVERY_N_SEC(INFO, 5) << "TnrAlignNode is set to standby due to power throttle policy.";
    mode = PowerMode::kStandby;
  }
  // In standby no maps will come, so the run is finished ahead of the power mode update rather
  // than held up by it. The call at the end of this method then comes a second time.
  if (mode == PowerMode::kStandby) RETURN_IF_ERROR(run.Finish());  // the update waits for the batches in work

  Status status = context_->UpdatePowerMode(mode, run.frame_number());
  // Whoever dropped one of the inputs has said why.
  const bool has_work = mode != PowerMode::kStandby && run.Get(request_) != nullptr && run.Get(stats_) != nullptr;
  // A batch without its request or statistics is passed over with an OK status, so it does not
  // count as drops here.
  if (status.ok() && has_work) status = AlignBatch(run);
  if (!status.ok()) {
    // Counts frames, not batches: a failed batch of 4 adds 4. StartImpl sets it back to zero.
    alignment_drops_ += run.batch_size();
    const std::string text = fmt::format(
        "TnrAlignNode producing alignment and noise frame drops for batch with first frame number: {} due to error: "
        "{}; "
        "Produced {} alignment and noise frame drops since started. The corresponding image frame(s) will still be "
        "processed without denoising in TNR merge.",
        run.frame_number(), status.ToString(), alignment_drops_);
    if (IsNoFault(status)) {
      LOG_EVERY_N_SEC(INFO, 1) << text;
    } else {
      LOG_EVERY_N_SEC(WARNING, 1) << text;
    }
  }
  // The alignment status is not returned, since the images can go on without maps; only a failure
  // to finish the run reaches the caller.
  return run.Finish();
}

Status TnrAlignNode::AlignBatch(NodeRun& run) {
  ZtnrAlignControllerInput input{.frame_number = run.frame_number(),
                                 .stats = run.GetShared(stats_),
                                 .color_filter_arrangement = settings_.color_filter_arrangement};
  FillAlignInputsFromStats(*input.stats, &input);
  // Tuning comes first because it decides which maps are wanted, and with that which inputs are
  // required and what is allocated below.
  ASSIGN_OR_RETURN(const ZtnrAlignAllocationConfig allocation, ApplyTuning(run, *input.stats));
  // Either side can switch alignment off, so a graph built without it overrides tuning that asks
  // for it. The noise map is treated more strictly: tuning that asks for one the graph lacks is an
  // error.
  input.alignment_bypassed = settings_.bypass_msa || allocation.bypass_msa;
  input.noise_map_bypassed = allocation.bypass_nm;
  if (settings_.bypass_nm && !allocation.bypass_nm)
    return InternalError("Graph was not constructed to include TNR align noise model process.");
  if (allocation.bypass_msa && allocation.bypass_nm) {
    LOG_EVERY_N_SEC(WARNING, 1) << "Both TNR msa and nm processes are bypassed by tuning.";
    return OkStatus();
  }
  if (!allocation.bypass_nm && settings_.use_tuning) RETURN_IF_ERROR(CollectNoiseModelInputs(run, input));
  // Null maps are pushed too, so that an index means the same frame in each list.
  // CollectPyramidSets reads this list and therefore has to come later.
  for (int32_t index = 0; index < run.batch_size(); ++index)
    input.alias_maps.push_back(run.GetShared(alias_map_, index));
  if (settings_.enable_segmentation) {
    input.segmentation_mask = run.GetShared(person_probability_mask_);
    if (input.segmentation_mask == nullptr) {
      LOG_EVERY_N_SEC(INFO, 5) << "Segmentation is enabled but the mask is dropped at frame number = "
                               << run.frame_number();
    }
  }
  // Ahead of the pyramids, whose absence ends the method early: the brightness history thus keeps
  // up even in batches that yield no maps.
  ReadBrightness(run, input);
  if (!CollectPyramidSets(run, input)) return OkStatus();
  // Logged once per node. A true result above means at least one frame had a pyramid, so
  // current_pyramid_ is set by now.
  if (!std::exchange(logged_pyramid_size_, true)) {
    LOG(INFO) << GetInstanceName() << " pyramid source size of " << GetClassName() << " "
              << current_pyramid_.pyramid_set->GetPrimaryExposure()->GetBaseSize();
  }

  ZtnrAlignControllerOutput output;
  if (settings_.dump_options.any()) output.dump_data = std::make_shared<CamDataDump>();
  Status status = AllocateMaps(run, input, allocation.noise_map_level, output);
  if (status.ok()) {
    status = Annotate(context_->Process(input, output, *GetAllocator()), "Error calling process on controller");
  }
  // AllocateMaps may fail halfway, with maps for the first frames already made; these are
  // signalled as well as those that Process has refused.
  if (!status.ok()) {
    SignalMaps(output.alignment_maps, status);
    SignalMaps(output.noise_maps, status);
    return status;
  }
  // Only now, after the context has taken the batch. A batch that failed leaves the older pyramid
  // as the fallback reference.
  previous_pyramid_ = current_pyramid_;
  if (output.dump_data != nullptr) SendDumps(run, input, output);
  // Sent before the block is done, so that receivers can queue their own work behind the fences
  // while EndHang waits.
  for (int32_t index = 0; index < run.batch_size(); ++index) {
    if (!input.alignment_bypassed) run.Send(align_map_, output.alignment_maps[index], index);
    if (!input.noise_map_bypassed) run.Send(noise_map_, output.noise_maps[index], index);
  }
  EndHang(output);
  return OkStatus();
}

// The next batch waits for these maps in any case. Those of a block that hangs would never be done, and the next batch
// comes too late to see to it: after a session's last request there is none, and the graph would stand still.
void TnrAlignNode::EndHang(const ZtnrAlignControllerOutput& output) const {
  std::vector<const FencedObject*> maps;  // the last to be done first, so that the thread sleeps but once
  for (const auto& map : output.noise_maps) maps.push_back(map.get());
  for (const auto& map : output.alignment_maps) maps.push_back(map.get());
  // Anything but a timeout ends the wait here, even maps that finished with an error. Only a hang
  // needs the flush.
  if (!IsDeadlineExceeded(Fence::WaitWithTimeout(maps, Stretched(kBatchTimeout)))) return;
  LOG(ERROR) << *this << ": the align block has not finished its batch in " << kBatchTimeout;
  if (const Status status = context_->Flush(); !status.ok()) LOG(ERROR) << *this << ": error during Flush: " << status;
}

StatusOr<ZtnrAlignAllocationConfig> TnrAlignNode::ApplyTuning(const NodeRun& run, const TnrAlignStats& stats) {
  if (!settings_.use_tuning) return ZtnrAlignAllocationConfig{settings_.bypass_msa, settings_.bypass_nm};
  auto tuning_points = run.GetShared(tuning_point_set_);
  if (tuning_points == nullptr) return ZtnrAlignAllocationConfig();  // the context keeps the last tuning
  // The new points must reach the context before it is asked for the allocation, which depends on
  // them as well as on this batch's scaler size and crop.
  RETURN_IF_ERROR(context_->UpdateTuning(std::move(tuning_points))) << "Failed to set tuning value for TNR align.";
  ASSIGN_OR_RETURN(const ZtnrAlignAllocationConfig allocation,
                   context_->GetAllocationConfig(stats.pre_scaler_output_size, stats.pre_scaler_crop),
                   "Failed to get TNR align allocation configurations.");
  return allocation;
}

Status TnrAlignNode::CollectNoiseModelInputs(const NodeRun& run, ZtnrAlignControllerInput& input) const {
  // A tuning block of another type becomes null in the cast and is then reported as a missing
  // table.
  const auto lsc_tuning = std::dynamic_pointer_cast<const LscTuningBlock>(run.GetShared(lsc_tuning_));
  input.tone_mapping = run.Get(tone_mapping_);
  input.awb_data = run.GetShared(awb_data_);
  input.white_balance_config = run.GetShared(white_balance_config_);
  input.sensor_properties = run.GetShared(sensor_properties_);
  // The pointer to the tables shares ownership of the whole block, which keeps them alive for as
  // long as the input holds them.
  if (lsc_tuning != nullptr) input.lsc_tables = {lsc_tuning, &lsc_tuning->GetLscTables()};
  if (exposes_twice()) input.hdr_weight_map = run.GetShared(hdr_weight_map_);

  // Names just the first input that is missing. The HDR weight map is not among the checks, so a
  // batch goes on without it. An error returned from here ends the batch before Process, which
  // costs it the alignment maps along with the noise maps.
  const char* missing = nullptr;
  if (settings_.tone_mapping_available && input.tone_mapping == nullptr) {
    missing = "GTM when tone mapping is supposed to be available.";
  } else if (input.awb_data == nullptr) {
    missing = "awb data.";
  } else if (input.white_balance_config == nullptr) {
    missing = "white balance config.";
  } else if (input.sensor_properties == nullptr) {
    missing = "noise model from sensor properties.";
  } else if (input.lsc_tables == nullptr) {
    missing = "lsc table.";
  }
  if (missing == nullptr) return OkStatus();
  return AbortedErrorBuilder() << "Cannot produce correct noise map without " << missing;
}

void TnrAlignNode::ReadBrightness(const NodeRun& run, ZtnrAlignControllerInput& input) {
  // The same condition under which the constructor enables the AE port; otherwise there is no data
  // to read.
  if (!settings_.use_tuning || settings_.bypass_msa) return;
  if (!brightness_.UpdateBrightnessStatus(run)) {
    LOG_EVERY_N_SEC(INFO, 1) << "Failed to update brightness status, proceed with the previous data.";
  }
  input.brightness_converging_frame_count = brightness_.brightness_converging_frame_count();
  input.is_brightness_changing = brightness_.is_brightness_changing();
}

// A frame without a pyramid, or without another to compare it with, is left out. False when none is left.
bool TnrAlignNode::CollectPyramidSets(const NodeRun& run, ZtnrAlignControllerInput& input) {
  const int64_t request_number = run.Get(request_)->request_id();
  const bool compares = !input.alignment_bypassed && !exposes_twice();
  // For request 20 a pyramid of request 15 may still serve, while one of request 14 is dropped as
  // too old.
  if (request_number - previous_pyramid_.request_number > kOldestReference) previous_pyramid_ = {};
  // Position of the batch's first frame in the window. With batches of 4 and a single exposure,
  // entry 0 is the frame before and entries 1 to 4 are the batch; with two exposures the batch is
  // entries 0 to 3.
  const int32_t own_frames = exposes_twice() ? 0 : 1;
  const GaussianPyramidSet none(settings_.exposure_mode);

  // The window's extra frame is the preferred reference. The pyramid carried over from an earlier
  // batch steps in only when that one was dropped.
  PyramidSetPtr reference = compares ? run.GetShared(gaussian_pyramid_set_) : nullptr;
  if (compares && reference == nullptr && previous_pyramid_.pyramid_set != nullptr) {
    reference = previous_pyramid_.pyramid_set;
    LOG(INFO) << "Using previous gaussian pyramid from frame " << previous_pyramid_.frame_number
              << " (multicam_frame_number=" << previous_pyramid_.request_number
              << ") as the reference gaussian pyramid for frame " << run.frame_number()
              << "(multicam_frame_number=" << request_number << ")";
  }
  bool found = false;
  for (int32_t index = 0; index < run.batch_size(); ++index) {
    const PyramidSetPtr current = run.GetShared(gaussian_pyramid_set_, own_frames + index);
    bool usable = current != nullptr;
    if (usable && compares) {
      usable = reference != nullptr && input.alias_maps[index] != nullptr;
      if (usable && reference->GetPrimaryExposure()->GetBaseSize() != current->GetPrimaryExposure()->GetBaseSize()) {
        LOG(ERROR) << "TNR align hw cannot do alignment when the current pyramid size is different from the previous "
                      "pyramid size.";
        previous_pyramid_ = {};
        usable = false;
      }
    }
    // A frame that is left out still gets an empty set, which keeps the lists as long as the batch
    // and tells AllocateMaps to make no maps for it.
    input.current_pyramid_sets.push_back(usable ? *current : none);
    if (compares) input.previous_pyramid_sets.push_back(usable ? *reference : none);
    found = found || usable;
    // A gap does not break the chain: if the third of four frames has no pyramid, the fourth is
    // compared with the second.
    if (current == nullptr) continue;
    // Happens even when this frame could not be aligned itself. After a change of size or a
    // missing reference, the next frame can therefore be aligned with this one.
    reference = current;
    current_pyramid_ = {request_number, run.frame_number(index), current};
  }
  if (compares && reference == nullptr) {
    LOG_EVERY_N_SEC(INFO, 1) << "No valid previous gaussian pyramid to use for frame " << run.frame_number()
                             << "(multicam_frame_number=" << request_number << ")";
  }
  return found;
}

Status TnrAlignNode::AllocateMaps(const NodeRun& run, const ZtnrAlignControllerInput& input, int32_t noise_map_level,
                                  ZtnrAlignControllerOutput& output) const {
  constexpr int kRowAlignment = 32;
  constexpr int kBitsPerEntry = 16;
  const Size size = tnr_input_image_size_.Get();
  // Fills both lists with nulls, which stay for frames without a pyramid and for maps that are
  // bypassed.
  output.alignment_maps.resize(input.current_pyramid_sets.size());
  output.noise_maps.resize(input.current_pyramid_sets.size());
  for (size_t index = 0; index < input.current_pyramid_sets.size(); ++index) {
    const auto& pyramid = input.current_pyramid_sets[index].GetPrimaryExposure();
    if (pyramid == nullptr) continue;
    // The maps are laid out for the configured size, so a pyramid of another size would not match
    // them.
    if (pyramid->GetBaseSize() != size) {
      return InternalErrorBuilder() << "The pyramid is of an image of " << pyramid->GetBaseSize() << ", not " << size;
    }
    const AllocationLogMetadata requester{"TnrAlignNode::ProcessInputImpl", run.frame_number(index)};
    if (!input.alignment_bypassed) {
      ASSIGN_OR_RETURN(output.alignment_maps[index], AllocateAlignmentMap(*GetAllocator(), size, requester));
    }
    if (!input.noise_map_bypassed) {
      const int32_t bytes = image_pyramid_utils::GetBufferSizeForFrameInterleavedLevel(
          size, noise_map_level, kRowAlignment, kBitsPerEntry, /*num_frames=*/1);
      ASSIGN_OR_RETURN(output.noise_maps[index],
                       AllocateBuffer(*GetAllocator(), bytes, kAllocDefault, GetSoftwareFenceFactory(), requester),
                       "Error allocating image for noise map");
    }
  }
  return OkStatus();
}

void TnrAlignNode::SendDumps(NodeRun& run, const ZtnrAlignControllerInput& input,
                             const ZtnrAlignControllerOutput& output) {
  for (int32_t index = 0; index < run.batch_size(); ++index) {
    // Each frame gets its own copy of what the context has dumped, so that entries added for one
    // frame do not turn up in another's dump.
    const auto dump = std::make_shared<CamDataDump>(*output.dump_data);
    if (settings_.dump_options.buffer) AddMapDumps(run.frame_number(index), index, input, output, *dump);
    if (!dump->IsEmpty()) run.Send(dump_data_, dump, index);
  }
}

void TnrAlignNode::AddMapDumps(int64_t frame_number, size_t index, const ZtnrAlignControllerInput& input,
                               const ZtnrAlignControllerOutput& output, CamDataDump& dump) const {
  // For frame 7 with a single exposure, the noise map becomes TnrAlign_noise_map_frame_7.dat.
  const auto name = [&](const auto&... parts) { return StrCat(dump_prefix_, parts..., ".dat"); };
  // Null buffers, as of a bypassed map, are skipped. The dump shares the buffer and does not copy
  // its contents.
  const auto add = [&](std::string file, const std::shared_ptr<Buffer>& buffer) {
    if (buffer != nullptr) dump.buffer_dumps.push_back({std::move(file), buffer});
  };
  add(name("AliasMapInput_frame_", frame_number), input.alias_maps[index]);
  for (const auto& [exposure, type, pyramid] : input.current_pyramid_sets[index].set().GetNamedExposures()) {
    if (*pyramid == nullptr) continue;
    // With two exposures a frame has several pyramids, whose file names would be the same without
    // this part.
    const std::string which = exposes_twice() ? StrCat(exposure, "_") : "";
    dump.pyramid_dumps.push_back({name("_gp_input_", which, "frame_", frame_number), *pyramid});
  }
  add(name("_noise_map_frame_", frame_number), output.noise_maps[index]);
  if (const auto& map = output.alignment_maps[index]) {
    dump.buffer_holder_dumps.push_back({name("_alignment_map_frame_", frame_number), map->GetBuffer()});
  }
  if (!output.exposure_noise_maps.empty()) {
    for (const auto& [exposure, type, maps] : output.exposure_noise_maps.GetNamedExposures()) {
      // The list of an exposure may be shorter than the batch, so the index is checked first.
      if (index < maps->size()) add(name("_noise_map_frame_", frame_number, "_", exposure, "_exp"), (*maps)[index]);
    }
  }
  // The masks belong to the batch as a whole and are dumped once, with its first frame.
  if (index > 0) return;
  add(name("_segmentation_mask_", frame_number), output.segmentation_mask);
  add(name("_prev_segmentation_mask_", frame_number), output.prev_segmentation_mask);
}

}  // namespace rezaz
