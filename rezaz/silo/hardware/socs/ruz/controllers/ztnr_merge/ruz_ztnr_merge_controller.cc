/*
 * Turns a batch from a merge node into one driver call, on a context that merges or on one that
 * only sharpens. Acquire sets up links, cache partitions and both driver contexts once. For each
 * batch Process lets Prepare check the lists, choose the context, drop outputs that will not be
 * written, bring the tuning up to date and, last, announce the frame to the input link. The
 * contexts of a controller share the record of the last accepted tuning, under a lock held through
 * the driver call, and one set of cache partitions that lives as long as a context holds it.
 */
#include "rezaz/silo/hardware/socs/ruz/controllers/ztnr_merge/ruz_ztnr_merge_controller.h"

#include <algorithm>
#include <initializer_list>
#include <span>
#include <string_view>
#include <utility>

#include "rezaz/api/controllers/tuning_controller.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/profiling/node_performance_analyzer.h"
#include "rezaz/api/properties/feature_properties.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/tuning/local_tone_mapping_data_v1.h"
#include "rezaz/controllers/power_throttle/power_throttle_controller.h"
#include "rezaz/controllers/stream_interface/stream_interface_controller.h"
#include "rezaz/silo/hardware/socs/common/drivers/slc/slc_driver.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/ztnr_merge/ztnr_merge_driver.h"
#include "rezaz_iq/z3_shared/ruz/translators/ztnr_sharpener_online_translator.h"

namespace rezaz {
namespace {

constexpr std::string_view kTunedBlocks[] = {"ZtnrTuning", "ZtnrSharpenerTuning"};

using Images = std::vector<std::shared_ptr<Image>>;

// The driver then does not write them.
void Drop(std::span<std::shared_ptr<Image>> images, const Status& reason) {
  // The fences are reached through the image, so they are signaled before the pointer is cleared;
  // whoever waits then gets the reason as an error. Null entries are skipped, which lets a list be
  // dropped twice without signaling an image again.
  for (auto& image : images) {
    if (image == nullptr) continue;
    image->SignalFences(reason);
    image = nullptr;
  }
}

template <typename List>
bool IsMissing(const List& list, size_t k) {
  // A list that is too short counts like a null entry. The length is tested first, which keeps the
  // index in range.
  return k >= list.size() || list[k] == nullptr;
}

// For a batch whose lists are complete.
bool LacksMerging(const ZtnrMergeControllerInput& input, const ZtnrMergeControllerOutput& output, size_t k) {
  // There is no range check here: FindReasonToSharpenOnly compares the sizes before it calls this,
  // and Prepare calls it only for a batch that passed. The current image is left out of the test,
  // so a frame that did not come does not by itself stop the others from merging.
  return input.alignment_maps[k] == nullptr || input.noise_maps[k] == nullptr || output.denoised_outputs[k] == nullptr;
}

// Nothing for a batch that can be merged.
std::optional<std::string> FindReasonToSharpenOnly(const ZtnrMergeControllerInput& input,
                                                   const ZtnrMergeControllerOutput& output) {
  const size_t frames = input.current_images.size();
  if (IsMissing(input.feedback_images, 0)) return "Invalid feedback image, force sharpen only process!";
  const std::pair<std::string_view, size_t> kBatchSizes[] = {{"alignment map", input.alignment_maps.size()},
                                                             {"noise map", input.noise_maps.size()},
                                                             {"denoise output", output.denoised_outputs.size()}};
  // This has to come before the loop below, which indexes the three lists up to the number of
  // frames.
  for (const auto& [name, size] : kBatchSizes) {
    if (size != frames)
      return fmt::format("Invalid {} batch size {} != {}. Force sharpen only process!", name, size, frames);
  }
  size_t cannot_merge = 0;
  size_t not_wanted = 0;
  for (size_t k = 0; k < frames; ++k) {
    cannot_merge += LacksMerging(input, output, k);
    not_wanted += IsMissing(output.sharpened_outputs_dma, k);
  }
  // Take four frames. If frames 1 to 3 have neither an alignment map nor a sharpened output, both
  // counts are 3 and the first frame is still merged. If only frame 2 lacks its noise map, the
  // counts are 1 and 0, and the whole batch is sharpened instead, since merging would lose a frame
  // that is wanted.
  const bool only_first_is_wanted = !LacksMerging(input, output, 0) && input.current_images[0] != nullptr &&
                                    cannot_merge == frames - 1 && not_wanted == frames - 1;
  if (cannot_merge == 0 || only_first_is_wanted) return std::nullopt;
  return "denoise frame drops are requested, force sharpen only process to avoid frame drops!";
}

// The depth becomes part of the merge inputs, so a change of format that crosses this threshold
// also ends the reuse of the translated tuning.
int32_t BitDepth(const Image& image) { return BitsPerPixel(image.GetHalPixelFormat()) > 8 ? 10 : 8; }

// Process reuses the translated tuning when this holds. A field on which the translation depends
// must be compared here, or the driver would go on with values made for another frame.
bool operator==(const ZtnrMergeFrameInputs& a, const ZtnrMergeFrameInputs& b) {
  return a.itp_out_bit_depth == b.itp_out_bit_depth && a.ztnr_merge_out_bit_depth == b.ztnr_merge_out_bit_depth &&
         a.gp_input_resolution == b.gp_input_resolution &&
         a.brightness_converging_frame_count == b.brightness_converging_frame_count &&
         a.global_motion_vector == b.global_motion_vector;
}

}  // namespace

// Shared by the contexts that live at one time and freed with the last of them. Members are
// destroyed in reverse order, so the partitions go before the context that allocated them.
struct RuzZtnrMergeController::CachePartitions {
  std::shared_ptr<SlcContext> context;  // keeps the cache powered
  std::shared_ptr<CachePartition> ivotf;
  std::shared_ptr<CachePartition> previous_image;  // null when the cache is to be spared
};

// Keeps plain references to the controller and its driver, so the controller has to outlive its
// contexts: even the destructor takes the controller's lock and calls the driver. The two driver
// contexts are owned through bare pointers and released there.
class RuzZtnrMergeContext : public ZtnrMergeContext {
 public:
  // The bypass property is read once, so a later change of it reaches only contexts made
  // afterwards.
  explicit RuzZtnrMergeContext(RuzZtnrMergeController& controller)
      : controller_(controller), driver_(*controller.driver_), bypass_tuning_(kBypassTnrMergeTuning.Get()) {}

  ~RuzZtnrMergeContext() override {
    {
      const MutexLock lock(controller_.tuning_mutex_);
      // The record names its owner by a bare pointer and keeps the bundle alive, so it must not
      // outlast the context. The lock ends with this block.
      if (controller_.accepted_ && controller_.accepted_->owner == this) controller_.accepted_.reset();
    }
    // Both contexts are flushed before either is released. They may still be null here, when
    // Acquire failed on the way.
    FlushAll(std::nullopt).IgnoreError();
    for (ZtnrMergeProcessingContext* const context : {sharpen_only_context_, main_context_}) {
      if (context != nullptr) driver_.ReleaseProcessingContext(context).IgnoreError();
    }
  }

  // Called once, by CreateContext. If a step fails, what was acquired so far stays in the members,
  // and the destructor gives it back when CreateContext lets the context go.
  Status Acquire(const ZtnrMergeRequirement& requirement) {
    if (!requirement.camera_id) return InvalidArgumentError("TNR merge needs to know the camera");
    // The throttle is asked once, so a later decision does not change the cache use of a context
    // that exists.
    const bool slc_enabled =
        !controller_.power_throttle_controller_
             ->GetThrottleDecision({*requirement.camera_id, ThrottleFeature::kSlc, PowerMode::kUndefined,
                                    /*frame_number=*/-1})
             .IsBypassSlc();
    votf_enabled_ = requirement.votf_enabled;

    ZtnrMergeRequirement main = requirement;
    // Both driver contexts start in standby whatever mode was required, because the second
    // requirement is made from this one. UpdatePowerMode has to raise them before frames are
    // processed at speed.
    main.dpm_mode = PowerMode::kStandby;
    main.pipeline_info = {};
    main.input_connections.clear();
    main.output_connections.clear();
    StreamInterfaceController& links = *controller_.stream_interface_controller_;
    if (!requirement.input_connections.empty()) {
      IpConnection connection = requirement.input_connections.front();
      connection.slc_enabled = slc_enabled;
      connection.stream_size = requirement.input_size;
      ASSIGN_OR_RETURN(input_link_, AcquireLinkOrMemory(links, driver_.GetName(), connection),
                       "Failed to acquire stream context for TNR merge input.");
      // Reading on the fly takes both the node's wish and a connection with hardware sync. Without
      // the latter the frames are read from memory, and AnnounceFrame leaves the link alone.
      main.votf_enabled = votf_enabled_ = requirement.votf_enabled && connection.hw_dma_sync_enabled;
      if (slc_enabled && connection.hw_dma_sync_enabled) {
        ASSIGN_OR_RETURN(main.cur_rdma_slc_buffer, input_link_->GetSlcBuffer(),
                         "Failed to get cache partition for TNR merge.");
      }
    }
    if (!requirement.output_connections.empty()) {
      // Within this class the output link only answers GetOutputCompression; the driver's
      // requirement does not depend on it.
      IpConnection connection = requirement.output_connections.front();
      connection.slc_enabled = slc_enabled;
      ASSIGN_OR_RETURN(output_link_, links.AcquireProcessingContext({driver_.GetName(), connection}),
                       "Failed to acquire stream context for TNR merge output.");
    }
    ASSIGN_OR_RETURN(partitions_, controller_.GetPartitions(requirement.input_size, slc_enabled));
    main.ivotf_slc_buffer = partitions_->ivotf;
    main.prev_rdma_slc_buffer = partitions_->previous_image;
    ASSIGN_OR_RETURN(main_context_, driver_.AcquireProcessingContext(main), "Failed to acquire TNR merge context");

    // The main context exists by now, so its requirement can be given away. This one keeps the
    // iVOTF partition but not the buffers for the current and previous images, and it turns the
    // sharpener on even if the node wanted merging without it.
    ZtnrMergeRequirement sharpen_only = std::move(main);
    sharpen_only.pipeline_info = {};
    sharpen_only.bypass_sharpener = false;
    sharpen_only.bypass_luma_denoise = sharpen_only.bypass_chroma_denoise = true;
    sharpen_only.sharpen_only = true;
    sharpen_only.cur_rdma_slc_buffer = sharpen_only.prev_rdma_slc_buffer = nullptr;
    ASSIGN_OR_RETURN(sharpen_only_context_, driver_.AcquireProcessingContext(sharpen_only),
                     "Failed to acquire error handling context");
    return OkStatus();
  }

  Status Process(const ZtnrMergeControllerInput& input, ZtnrMergeControllerOutput& output,
                 const NodePerformanceAnalyzer* performance) override {
    ZtnrMergeInputs inputs{.frame_number = input.frame_number, .current_images = input.current_images};
    bool merges = false;
    // Prepare may have dropped some outputs before it failed. Those are null by now, so only the
    // rest get this error, and nobody is left waiting for a batch that never reaches the driver.
    if (const Status prepared = Prepare(input, output, inputs, merges); !prepared.ok()) {
      for (Images* const images :
           {&output.denoised_outputs, &output.sharpened_outputs_dma, &output.sharpened_outputs_otf}) {
        Drop(*images, prepared);
      }
      return prepared;
    }

    // Filled only after Prepare, which clears the entries that the driver must not write.
    ZtnrMergeOutputs outputs{.sharpener_dma_outputs = output.sharpened_outputs_dma,
                             .sharpener_otf_outputs = output.sharpened_outputs_otf,
                             .dump = output.dump_data.get()};
    if (merges) outputs.denoise_outputs = output.denoised_outputs;
    ZtnrMergeProcessingContext* const context = merges ? main_context_ : sharpen_only_context_;
    // Captures by reference, so the call sees reuse_tuning, which is set below, and require_flush
    // comes back in outputs.
    const auto process = [&] { return driver_.Process(context, inputs, outputs, performance); };

    // Held while the driver waits for a linked producer. That keeps no other link waiting, since the stream-interface
    // controller allows one to this block.
    const MutexLock lock(controller_.tuning_mutex_);
    // Bundles are compared by address. The record holds a reference to its bundle, so no new
    // bundle can turn up at the same address. Contexts interpolate their own bundles, so one
    // context never reuses what another had translated, even from the same tuning point.
    inputs.reuse_tuning = controller_.accepted_ && controller_.accepted_->bundle == inputs.tuning &&
                          controller_.accepted_->inputs == inputs.merge_input;
    const Status status = performance != nullptr
                              ? performance->TimeCall("tnr_merge-driver-process", input.frame_number, process)
                              : process();
    if (!status.ok()) {
      controller_.accepted_.reset();  // it may have come as far as the translation
    } else if (merges && inputs.tuning != nullptr) {
      // A batch that is only sharpened leaves the record as it was, so the next merge with the
      // same bundle and inputs can still reuse the translation.
      controller_.accepted_ = {this, inputs.tuning, inputs.merge_input};
    }
    // Both contexts are flushed, not just the one that failed. An error of the flush is only
    // logged, and the caller gets the driver's error that led to it. The tuning lock is still
    // held, so FlushAll must not take it.
    if (!status.ok() && outputs.require_flush) {
      if (const Status flushed = FlushAll(input.frame_number); !flushed.ok()) {
        LOG(ERROR) << "Error flushing ztnr_merge_driver context " << main_context_ << ": " << flushed
                   << ", triggered by ztnr_merge_driver error in active context " << context << ": " << status;
      }
    }
    return status;
  }

  Status Flush() override { return FlushAll(std::nullopt); }

  Status UpdatePowerMode(PowerMode mode, int64_t frame_number) override {
    // Either context may serve the next batch, so both get the mode. The caller learns only of a
    // failure in the main one.
    const Status sharpen_only = UpdatePowerMode(sharpen_only_context_, mode, frame_number);
    if (!sharpen_only.ok()) LOG(ERROR) << "Failed to update power mode for sharpener only context: " << sharpen_only;
    return UpdatePowerMode(main_context_, mode, frame_number);
  }

  bool IsInputLinked() const override { return votf_enabled_; }

  BufferCompression GetOutputCompression() const override {
    return output_link_ != nullptr ? output_link_->GetCompression() : BufferCompression::kNone;
  }

 private:
  // Drops the outputs that will not be written, and tells the link. After an error it is up to the caller to drop all.
  Status Prepare(const ZtnrMergeControllerInput& input, ZtnrMergeControllerOutput& output, ZtnrMergeInputs& inputs,
                 bool& merges) {
    const size_t frames = input.current_images.size();
    // An empty batch must be refused before FindReasonToSharpenOnly, which looks at frame 0 and
    // computes frames - 1.
    if (frames == 0) return InvalidArgumentError("TNR merge cannot process without current image.");
    if (output.sharpened_outputs_dma.empty() && output.sharpened_outputs_otf.empty())
      return InvalidArgumentError("TNR merge cannot process without any output image.");
    // The bit depths and the link's frame are taken from the first image that came, which need not
    // be at index 0.
    const auto first = std::ranges::find_if(input.current_images, [](const auto& image) { return image != nullptr; });
    if (first == input.current_images.end())
      return InvalidArgumentError("TNR merge cannot process with all current image drops");
    if (input.feedback_images.size() > 1)
      return InvalidArgumentError("TNR merge controller only supports feedback depth = 1 for now.");
    if (!output.sharpened_outputs_otf.empty() && output.sharpened_outputs_otf.size() != frames) {
      return InvalidArgumentErrorBuilder() << "TNR merge got " << output.sharpened_outputs_otf.size()
                                           << " on-the-fly outputs for a batch of " << frames;
    }

    const std::optional<std::string> reason = FindReasonToSharpenOnly(input, output);
    merges = !reason;
    if (reason) {
      Drop(output.denoised_outputs,
           CancelledError("ZTNR denoise output frame is dropped since this is a sharpener-only frame."));
      LOG_EVERY_N_SEC(INFO, 1) << "Force sharpen only process, due to: " << *reason;
      output.sharpen_only_or_no_votf = true;
    } else {
      inputs.alignment_maps = input.alignment_maps;
      inputs.noise_maps = input.noise_maps;
      std::shared_ptr<Image> previous = input.feedback_images.front();
      // A frame merges with the denoised output of the last frame before it that is present. For
      // four complete frames these are the feedback, then outputs 0, 1 and 2. If only the last
      // frame came, previous never moves on, and frame 3 merges with the feedback itself.
      for (size_t k = 0; k < frames; ++k) {
        if (LacksMerging(input, output, k)) inputs.current_images[k] = nullptr;  // only the first one is wanted
        inputs.previous_images.push_back(previous);
        if (inputs.current_images[k] != nullptr) previous = output.denoised_outputs[k];
      }
    }
    // Applies to sharpen-only batches too: an image that did not come can fill none of its
    // outputs. The lists may be shorter than the batch, hence the test of k.
    for (size_t k = 0; k < frames; ++k) {
      if (inputs.current_images[k] != nullptr) continue;
      for (Images* const images :
           {&output.denoised_outputs, &output.sharpened_outputs_dma, &output.sharpened_outputs_otf}) {
        if (k < images->size()) Drop({&(*images)[k], 1}, CancelledError("ZTNR merge leaves this frame out."));
      }
    }
    // The link is set up last, so a failure of the tuning does not leave it prepared for a frame
    // that the driver never gets.
    RETURN_IF_ERROR(AddTuning(input, output, first - input.current_images.begin(), inputs));
    return AnnounceFrame(**first, input.frame_number, output);
  }

  Status AddTuning(const ZtnrMergeControllerInput& input, const ZtnrMergeControllerOutput& output, size_t first,
                   ZtnrMergeInputs& inputs) {
    if (bypass_tuning_) return OkStatus();
    // The tone curve is passed on even when there is no tuning point. Without a point the bundle
    // stays null, which rules out reuse and leaves the accepted record alone.
    if (input.tone_mapping != nullptr) {
      inputs.gtm_gain_lut.resize(kZtnrSharpenerGtmGainCount);
      RETURN_IF_ERROR(input.tone_mapping->GetGlobalToneMap(kZtnrSharpenerGtmGainCount, inputs.gtm_gain_lut.data()));
    }
    if (input.tuning_point == nullptr) return OkStatus();
    RETURN_IF_ERROR(Interpolate(input.tuning_point));
    inputs.tuning = tuning_bundle_;

    const Image& current = *input.current_images[first];
    ZtnrMergeFrameInputs& merge = inputs.merge_input;
    merge.itp_out_bit_depth = BitDepth(current);
    // In a sharpen-only batch the denoised outputs have been dropped by now, so the current image
    // gives this depth as well.
    merge.ztnr_merge_out_bit_depth =
        BitDepth(IsMissing(output.denoised_outputs, first) ? current : *output.denoised_outputs[first]);
    if (input.stats != nullptr) {
      merge.gp_input_resolution = input.stats->gp_input_resolution;
      merge.global_motion_vector = input.stats->GetRefinedGlobalMotionVector();
    }
    // While brightness is steady the field keeps its default, so a count that differs between
    // frames does not force a translation.
    if (input.is_brightness_changing) merge.brightness_converging_frame_count = input.brightness_converging_frame_count;
    return OkStatus();
  }

  Status Interpolate(const std::shared_ptr<const TuningPoint>& point) {
    TuningController& tuner = *controller_.tuning_controller_;
    if (last_tuning_point_ != nullptr) {
      // The comparison is with the point that made the bundle, not with the last one seen, so
      // small changes add up until an update is due.
      ASSIGN_OR_RETURN(const bool needs_update, tuner.NeedsTuningUpdate(*point, *last_tuning_point_));
      if (!needs_update) return OkStatus();
    }
    ASSIGN_OR_RETURN(std::shared_ptr<const TuningBundle> bundle,
                     tuner.CreateTuningBundleAndInterpolate(point, kTunedBlocks),
                     "Failed to CreateTuningBundleAndInterpolate in ZtnrMergeController.");
    if (bundle == nullptr) return InternalError("Interpolate succeeded but returned a nullptr in ZtnrMergeController.");
    // Point and bundle are replaced together and only after success. A failed interpolation leaves
    // the old pair matched, and the next call tries again.
    last_tuning_point_ = point;
    tuning_bundle_ = std::move(bundle);
    return OkStatus();
  }

  Status AnnounceFrame(const Image& current, int64_t frame_number, ZtnrMergeControllerOutput& output) const {
    if (!votf_enabled_) {
      output.sharpen_only_or_no_votf = true;
      return OkStatus();
    }
    // This is also reached when on-the-fly reading was required without an input connection, since
    // Acquire then has no link to take.
    if (input_link_ == nullptr || !input_link_->IsHwDmaSyncEnabled())
      return InternalError("Can not find valid stream interface context for votf processing");
    return input_link_->SetUpConnection({LinkRole::kConsumer, current.GetHalImageFormat(), current.GetSize(),
                                         /*component_dma_ids=*/{0, 1}, frame_number});
  }

  Status UpdatePowerMode(ZtnrMergeProcessingContext* context, PowerMode mode, int64_t frame_number) {
    bool require_flush = false;
    const Status status = driver_.UpdatePowerMode(context, mode, frame_number, &require_flush);
    if (require_flush) {
      // Only the context that asked is flushed, together with the link. A failed flush is logged,
      // and the status of the mode change is returned.
      if (const Status flushed = FlushContexts({context}, std::nullopt); !flushed.ok()) {
        LOG(ERROR) << "Failed to flush " << (context == main_context_ ? "" : "sharpener_only context ")
                   << "after UpdatePowerMode requests for a flush: " << flushed;
      }
    }
    return status;
  }

  Status FlushAll(std::optional<int64_t> frame_number) {
    return FlushContexts({main_context_, sharpen_only_context_}, frame_number);
  }

  // The link before the block that reads from it.
  Status FlushContexts(std::initializer_list<ZtnrMergeProcessingContext*> contexts,
                       std::optional<int64_t> frame_number) {
    // If the link cannot be flushed, the driver contexts are not flushed either. Their own errors
    // are only logged, so a failure in one does not keep the other from its turn.
    RETURN_IF_ERROR(FlushLink()) << "Failed to flush stream_interface_controller from ztnr merge!";
    for (ZtnrMergeProcessingContext* const context : contexts) {
      if (context == nullptr) continue;
      if (const Status status = driver_.Flush(context, frame_number); !status.ok()) {
        LOG(ERROR) << "Failed to flush ZTNR merge " << (context == main_context_ ? "main" : "sharpen only")
                   << " context: " << status;
      }
    }
    return OkStatus();
  }

  Status FlushLink() const {
    return votf_enabled_ && input_link_ != nullptr && input_link_->IsHwDmaSyncEnabled() ? input_link_->Flush()
                                                                                        : OkStatus();
  }

  RuzZtnrMergeController& controller_;
  ZtnrMergeDriver& driver_;
  const bool bypass_tuning_;
  bool votf_enabled_ = false;
  std::unique_ptr<StreamInterfaceContext> input_link_;  // either may be null
  std::unique_ptr<StreamInterfaceContext> output_link_;
  // Held only to keep the partitions alive. It is let go after the destructor's body has released
  // the driver contexts that use them.
  std::shared_ptr<RuzZtnrMergeController::CachePartitions> partitions_;
  ZtnrMergeProcessingContext* main_context_ = nullptr;
  ZtnrMergeProcessingContext* sharpen_only_context_ = nullptr;

  std::shared_ptr<const TuningPoint> last_tuning_point_;  // from which the bundle was made
  std::shared_ptr<const TuningBundle> tuning_bundle_;
};

RuzZtnrMergeController::RuzZtnrMergeController(std::shared_ptr<ZtnrMergeDriver> driver,
                                               std::shared_ptr<SlcDriver> slc_driver,
                                               std::shared_ptr<StreamInterfaceController> stream_interface_controller,
                                               std::shared_ptr<TuningController> tuning_controller,
                                               std::shared_ptr<PowerThrottleController> power_throttle_controller)
    : driver_(std::move(driver)),
      slc_driver_(std::move(slc_driver)),
      stream_interface_controller_(std::move(stream_interface_controller)),
      tuning_controller_(std::move(tuning_controller)),
      power_throttle_controller_(std::move(power_throttle_controller)) {
  CHECK(tuning_controller_ != nullptr);
}

std::string RuzZtnrMergeController::GetName() const { return driver_->GetName() + "-controller"; }

bool RuzZtnrMergeController::IsSupportedFormat(const HalImageFormat& input, const HalImageFormat& output) const {
  return driver_->IsFormatSupported(input, output);
}

StatusOr<std::shared_ptr<ZtnrMergeContext>> RuzZtnrMergeController::CreateContext(
    const ZtnrMergeRequirement& requirement) {
  auto context = std::make_shared<RuzZtnrMergeContext>(*this);
  RETURN_IF_ERROR(context->Acquire(requirement));
  return context;
}

StatusOr<std::shared_ptr<RuzZtnrMergeController::CachePartitions>> RuzZtnrMergeController::GetPartitions(
    Size input_size, bool slc_enabled) {
  constexpr Size kLargestOrdinaryInput{3791, 2131};
  constexpr uint64_t kIvotfBytes = 0x140000;
  constexpr uint64_t kLargeIvotfBytes = 0x1C0000;
  constexpr uint64_t kPreviousImageBytes = 0x100000;
  const MutexLock lock(partition_mutex_);
  // The first context decides the sizes. While its set lives, later callers get the same one,
  // whatever size or cache setting they pass.
  if (auto partitions = partitions_.lock()) return partitions;

  // Both sides must exceed the limit: 4000x2252 gets 0x1C0000 bytes (1.75 MiB), while 4000x2000
  // stays at 0x140000 (1.25 MiB).
  const bool is_large =
      input_size.width > kLargestOrdinaryInput.width && input_size.height > kLargestOrdinaryInput.height;
  auto partitions = std::make_shared<CachePartitions>();
  ASSIGN_OR_RETURN(partitions->context, slc_driver_->AcquireContext(""));
  ASSIGN_OR_RETURN(partitions->ivotf,
                   partitions->context->AllocateBuffer(is_large ? kLargeIvotfBytes : kIvotfBytes, "ZTNR iVOTF"));
  // The iVOTF partition is taken even when the throttle bypasses the cache; only this one is given
  // up.
  if (slc_enabled) {
    ASSIGN_OR_RETURN(partitions->previous_image, partitions->context->AllocateBuffer(kPreviousImageBytes, "ZTNR Prev"));
  }
  // Stored only when all allocations succeeded, so after a failure the next context starts afresh.
  // The weak reference leaves the lifetime to the contexts.
  partitions_ = partitions;
  return partitions;
}

}  // namespace rezaz
