/*
 * Turns a batch of frames into the register program that makes the merge block denoise and sharpen
 * them. Build drops the absent frames, updates the tuning, settles a FrameConfig, validates it
 * against the context, and then has each Config method append its registers to one list of
 * entries. The builder keeps the translated tuning from frame to frame, while the context keeps
 * the image size, the processing depth and the denoise modules made for them. Validation must come
 * before the Config methods, since they take the front of lists that it has checked. The entries
 * that start the frame go last.
 */
#include "rezaz/silo/hardware/socs/ruz/drivers/ztnr_merge/ztnr_merge_frame_builder.h"

#include <algorithm>
#include <string_view>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/math/size_utils.h"
#include "rezaz/api/properties/feature_properties.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/qmis/qmis_client.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/common/command_queue_writer.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/common/driver_utils.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/ztnr_merge/ztnr_merge_registers.h"
#include "rezaz_iq/z3_shared/ruz/translators/translator_debug_records.h"

namespace rezaz {
namespace {

using ztnr_merge::kBlock;
using Dma = ZtnrMergeImageDma;
using Channel = ZtnrMergeImageDma::Channel;
using Images = std::vector<std::shared_ptr<Image>>;

constexpr Property<bool> kEnableRai{"vendor.camera.debug.enable_ztnr_merge_rai", true,
                                    "false: images from the image pipe always reach memory too"};

constexpr RegisterDescriptor kMapEnable{"ztnr_merge", "rdma_mmnp_en", 0x1800};
constexpr RegisterDescriptor kMapDataFormat{"ztnr_merge", "rdma_mmnp_data_format", 0x1810};
constexpr RegisterDescriptor kMapMaxMo{"ztnr_merge", "rdma_mmnp_max_mo", 0x1840};
constexpr RegisterDescriptor kMapMaxBl{"ztnr_merge", "rdma_mmnp_max_bl", 0x1848};
// ConfigMaps writes entry k of both address arrays for frame k of the batch.
constexpr RegisterDescriptor kAlignmentMapAddress{"ztnr_merge", "rdma_align_map_base_addr_fro", 0x1850, 16};
constexpr RegisterDescriptor kNoiseMapAddress{"ztnr_merge", "rdma_noise_map_base_addr_fro", 0x1890, 16};

// Of the DMAs for the block's working memory.
constexpr RegisterDescriptor kChromaEnables[] = {{"ztnr_merge", "rdma_tof_en", 0x2600},
                                                 {"ztnr_merge", "wdma_tof_en", 0x2E00}};
constexpr RegisterDescriptor kLevel0Enables[] = {{"ztnr_merge", "rdma_l0_en", 0x2200},
                                                 {"ztnr_merge", "wdma_l0_en", 0x2A00}};
constexpr RegisterDescriptor kOtherLevelEnables[] = {{"ztnr_merge", "rdma_l14_en", 0x2400},
                                                     {"ztnr_merge", "wdma_l14_en", 0x2C00}};

constexpr RegisterDescriptor kMergeMode{"ztnr_merge", "ztnr_merge_mode", 0x3200};
constexpr RegisterDescriptor kFrameWidth{"ztnr_merge", "ztnr_merge_frame_width", 0x3204};
constexpr RegisterDescriptor kFrameHeight{"ztnr_merge", "ztnr_merge_frame_height", 0x3208};
constexpr RegisterDescriptor kMergeBypass{"ztnr_merge", "ztnr_merge_bypass", 0x3214};

// Of kMergeBypass.
constexpr RegisterField kBypassAll{0, 1}, kBypassLuma{4, 1}, kBypassChroma{8, 1};
constexpr uint32_t kBypassLevel0 = 1 << 16;
// These four bits, 0x91100000 together, share one pair of DMAs, so ConfigDenoising turns that pair
// off only if all four are set.
constexpr uint32_t kBypassOtherLevels = 1 << 20 | 1 << 24 | 1 << 28 | 1u << 31;

// Of "ztnr_merge_data_bit": whether the samples have 10 bits.
constexpr RegisterField kDeepInput{0, 1}, kDeepOutput{4, 1}, kDeepProcessing{8, 1};

constexpr RegisterField kUsesLargeTiles{0, 1};  // of "ztnr_merge_tile_height"

// These two shares only scale the bandwidth estimates at the end of ConfigDenoising; no register
// depends on them.
constexpr float kShareReadPastCache = 0.1;
constexpr float kShareWrittenCompressed = 0.7;

bool IsDeep(const Image& image) { return BitsPerPixel(image.GetHalPixelFormat()) > 8; }

// The pointer is borrowed from the list and is valid only as long as the list keeps the image.
// Null stands for an empty list, which callers take as "no such output".
const Image* FirstOf(const Images& images) { return images.empty() ? nullptr : images.front().get(); }

// Copies the entries whose frame has a current image, in order, so that index k means the same
// frame in each gathered list. With current images {A, null, C}, the entries {P, Q, R} become {P,
// R}. A null in place of Q would be accepted, a null in place of R is an error.
template <typename Entry>
Status TakePresent(std::string_view name, const std::vector<std::shared_ptr<Entry>>& entries, const Images& current,
                   std::vector<std::shared_ptr<Entry>>& present) {
  // An optional list may be missing as a whole. Whether the frame can do without it is decided
  // later, in Validate and ConfigImageDmas.
  if (entries.empty()) return OkStatus();
  if (entries.size() != current.size()) {
    return InvalidArgumentErrorBuilder() << "Invalid batch: " << name << " size " << entries.size()
                                         << " does not equal to current image size " << current.size();
  }
  for (size_t k = 0; k < entries.size(); ++k) {
    if (current[k] == nullptr) continue;
    if (entries[k] == nullptr)
      return InvalidArgumentErrorBuilder() << "invalid " << name << " drop requests in a batch";
    present.push_back(entries[k]);
  }
  return OkStatus();
}

// On success the batch has at least one current image, which is why later steps can call front()
// on that list without a check. The size limit applies to what is left after absent frames are
// dropped.
StatusOr<ZtnrMergeBatch> GatherBatch(const ZtnrMergeInputs& inputs, const ZtnrMergeOutputs& outputs) {
  const Images& current = inputs.current_images;
  ZtnrMergeBatch batch;
  RETURN_IF_ERROR(TakePresent("previous image", inputs.previous_images, current, batch.previous));
  RETURN_IF_ERROR(TakePresent("alignment map", inputs.alignment_maps, current, batch.alignment_maps));
  RETURN_IF_ERROR(TakePresent("noise map", inputs.noise_maps, current, batch.noise_maps));
  RETURN_IF_ERROR(TakePresent("sharpener dma output", outputs.sharpener_dma_outputs, current, batch.sharpened));
  RETURN_IF_ERROR(TakePresent("denoise output", outputs.denoise_outputs, current, batch.denoised));
  RETURN_IF_ERROR(
      TakePresent("sharpener otf output", outputs.sharpener_otf_outputs, current, batch.sharpened_on_the_fly));
  for (const auto& image : current) {
    if (image != nullptr) batch.current.push_back(image);
  }
  if (batch.current.empty()) return InvalidArgumentError("No valid current images in this batch");
  if (batch.size() > kMaxFroBatchSize) {
    return InvalidArgumentErrorBuilder() << "Cannot process batch of size greater than " << kMaxFroBatchSize
                                         << " in TNR merge.";
  }
  return batch;
}

// Two bytes for each block of 16 x 16 pixels, in padded rows.
uint64_t NoiseMapSize(Size image_size) {
  // For 1920 x 1080, a row has 120 blocks or 240 bytes, padded to 256, and there are 68 rows,
  // since 67.5 is rounded up. That makes 17408 bytes.
  return AlignUp(2 * DivideRoundUp(image_size.width, 16), 32) * DivideRoundUp(image_size.height, 16);
}

// Lossless images need a format aligned to 64 bytes, lossy ones an even block size. Uncompressed
// images never qualify, and neither do lossy ones whose block size cannot be found out.
bool CanStayInCache(const Image& image) {
  if (IsHbwcLosslessCompression(image.GetBufferCompression())) return image.format().Is64ByteAligned();
  if (!IsHbwcLossyCompression(image.GetBufferCompression())) return false;
  const StatusOr<uint32_t> block_size = GetHbwcLossyInfo(image.GetHalPixelFormat());
  return block_size.ok() && *block_size % 2 == 0;
}

// An image that is read while it is written must be able to tell its producer when to begin.
bool HasTwoStageFence(const Image& image) {
  return std::ranges::all_of(image.buffers(),
                             [](const auto& buffer) { return buffer->GetReadyToStartFence() != nullptr; });
}

// Estimates the traffic for one frame, with the first image standing for the batch. A lossless
// image of 1000000 bytes counts as about 700000. The product is a float, so large sizes are
// rounded.
int64_t WrittenBytes(const Images& images) {
  if (images.empty()) return 0;
  const bool shrinks = IsHbwcLosslessCompression(images.front()->GetBufferCompression());
  return (shrinks ? kShareWrittenCompressed : 1) * images.front()->GetSizeInBytes();
}

}  // namespace

// Both properties are read once, so a later change does not reach an existing builder. The
// sharpener's initializer uses `bypass_tuning_`, so that member must be declared before
// `sharpener_`.
ZtnrMergeFrameBuilder::ZtnrMergeFrameBuilder(ChipRevision chip_revision, QmisClient* client,
                                             const ZtnrMergeFrameControl* frame_control)
    : chip_revision_(chip_revision),
      client_(client),
      frame_control_(frame_control),
      bypass_tuning_(kBypassTnrMergeTuning.Get()),
      enable_rai_(kEnableRai.Get()),
      sharpener_(bypass_tuning_) {
  // The defaults must exist, because frames without usable tuning fall back on whatever these
  // parameters hold, and before the first translation that is the defaults.
  CHECK_EQ(GetDefaultZtnrMerge(&merge_tuning_params_, &merge_fixed_tuning_params_), OkStatus())
      << "Failed to get default parameters for TNR merge process";
}

// Writes the registers whose values are fixed at construction. ConfigMerge does not write these
// three, so a frame's program relies on their having been set through these entries.
void ZtnrMergeFrameBuilder::AppendRestoreEntries(IoEntryBuilder& io) const {
  const ZtnrMergeFilterRegisters& fixed = merge_fixed_tuning_params_;
  io.Write(kBlock, {"ztnr_merge", "ztnr_merge_pyramid_param", 0x3220}, fixed.ztnr_merge_pyramid_param);
  io.Write(kBlock, {"ztnr_merge", "ztnr_merge_contr_boost_0", 0x3224}, fixed.ztnr_merge_contr_boost_0);
  io.Write(kBlock, {"ztnr_merge", "ztnr_merge_contr_boost_inv_0", 0x322C}, fixed.ztnr_merge_contr_boost_inv_0);
  sharpener_.WriteFixedRegisters(io);
  frame_control_->AppendRestoreEntries(io);
}

StatusOr<ZtnrMergeProcessCmd> ZtnrMergeFrameBuilder::Build(ZtnrMergeProcessingContext& context,
                                                           const ZtnrMergeInputs& inputs,
                                                           const ZtnrMergeOutputs& outputs, const CacheUse& cache) {
  // Bad tuning does not stop a frame: the two tuning steps only log, and the parameters in hand
  // are used. Errors in the batch, in validation or in a Config method end the build, and the
  // local entry list is dropped with them.
  const ZtnrMergeRequirement& requirement = context.requirement;
  ASSIGN_OR_RETURN(ZtnrMergeBatch batch, GatherBatch(inputs, outputs));
  // With both denoisers bypassed by requirement, the merge tuning is not even read, and
  // `merge_tuning_dirty_` stays as it was.
  if (!requirement.bypass_luma_denoise || !requirement.bypass_chroma_denoise) {
    const Status translated = TranslateMergeTuning(inputs, outputs.dump);
    if (!translated.ok()) LOG_EVERY_N_SEC(WARNING, 5) << translated << " Using existing tuning parameters.";
  }
  const Status sharpening =
      sharpener_.ApplyTuning(requirement.bypass_sharpener, inputs.tuning, inputs.gtm_gain_lut, outputs.dump);
  if (!sharpening.ok()) LOG_EVERY_N_SEC(WARNING, 5) << sharpening << " Using existing tuning parameters.";

  // Must follow the translation above, since it reads the bypass bits and depth from the tuning.
  // FitDataBit in turn needs the merge_off and process_bit found here.
  FrameConfig config = MakeFrameConfig(requirement, batch, cache);
  config.data_bit = FitDataBit(config, batch);
  RETURN_IF_ERROR(Validate(context, config, batch)) << " Cannot process frame due to invalid inputs and/or output to "
                                                       "TNR merge.";

  IoEntryBuilder io(client_);
  io.Reserve(512);
  frame_control_->AppendFramePrepareEntries(io);
  ASSIGN_OR_RETURN(const uint32_t ack_cookie, ConfigImageDmas(config, requirement.votf_enabled, batch, io));
  RETURN_IF_ERROR(ConfigMaps(config, batch, io));
  RETURN_IF_ERROR(sharpener_.ConfigOutputMode(FirstOf(batch.sharpened), FirstOf(batch.sharpened_on_the_fly), io))
      << "Failed to config TNR sharpener.";
  ConfigMerge(config, batch, io);
  RETURN_IF_ERROR(ConfigDenoising(context, config, batch, io));
  // Uses the batch's size, so it has to come before the batch is moved into the command below.
  frame_control_->AppendFrameStartEntries(io, batch.size());

  return ZtnrMergeProcessCmd{
      .context = &context,
      .frame_number = inputs.frame_number,
      .images = std::move(batch),
      .merge_off = config.merge_off,
      .input_stays_in_cache = requirement.votf_enabled && config.cache_hint == Dma::kDmaCacheHintRai,
      .program = io.Take(),
      .ack_cookie = ack_cookie};
}

Status ZtnrMergeFrameBuilder::TranslateMergeTuning(const ZtnrMergeInputs& inputs, CamDataDump* dump) {
  // The caller's promise that nothing changed counts only while the parameters are not dirty.
  // Otherwise the block is translated again, even if it is the same.
  if (inputs.reuse_tuning && !merge_tuning_dirty_) return OkStatus();
  const auto block = inputs.tuning == nullptr ? nullptr : inputs.tuning->GetBlock("ZtnrTuning");
  // Missing tuning is no error: the parameters of an earlier frame, or the defaults, stay in
  // force.
  if (block == nullptr) {
    if (!bypass_tuning_) LOG_EVERY_N_SEC(WARNING, 5) << "TNR frame without tuning data.";
    return OkStatus();
  }
  // Recorded before the translation, so the dump also holds the inputs of a translation that
  // fails.
  if (dump != nullptr) {
    dump->tuning_records.push_back(MakeTuningRecord<ZtnrMergeOpaqueMetadata>(inputs.tuning, inputs.merge_input));
  }
  RETURN_IF_ERROR(TranslateZtnrB0(*block, inputs.merge_input, &merge_tuning_params_))
      << "Failed to translate TNR merge tuning parameters.";
  // Reached only after a successful translation, so a failure never clears the flag.
  merge_tuning_dirty_ = false;
  return OkStatus();
}

ZtnrMergeFrameBuilder::FrameConfig ZtnrMergeFrameBuilder::MakeFrameConfig(const ZtnrMergeRequirement& requirement,
                                                                          const ZtnrMergeBatch& batch,
                                                                          const CacheUse& cache) const {
  // A denoiser is off if either the requirement or the tuning says so. A tuned value of 0x110 has
  // bits 4 and 8 set, which bypasses both and so turns merging off, whatever the requirement is.
  const uint32_t tuned_bypass = merge_tuning_params_.ztnr_merge_bypass;
  FrameConfig config{.bypass_luma = requirement.bypass_luma_denoise || kBypassLuma.Get(tuned_bypass) != 0,
                     .bypass_chroma = requirement.bypass_chroma_denoise || kBypassChroma.Get(tuned_bypass) != 0,
                     .cache = cache};
  config.merge_off = config.bypass_luma && config.bypass_chroma;
  // While merging, the tuning sets the processing depth. Without it, the depth follows the first
  // current image.
  const bool deep =
      config.merge_off ? IsDeep(*batch.current.front()) : kDeepProcessing.Get(merge_tuning_params_.ztnr_merge_data_bit);
  config.process_bit = deep ? 10 : 8;
  if (cache.current_image) {
    // The Rai hint needs all of this: merging on, the property enabled, votf, and a suitable image
    // format. If one fails, the hint is Rcai. If the cache is not to be used for the current
    // image, the config's default hint stays.
    const bool stays = !config.merge_off && enable_rai_ && requirement.votf_enabled;
    config.cache_hint =
        stays && CanStayInCache(*batch.current.front()) ? Dma::kDmaCacheHintRai : Dma::kDmaCacheHintRcai;
  }
  return config;
}

// The tuning itself stays as it is: the next batch may have images of another depth, and the same tuning.
uint32_t ZtnrMergeFrameBuilder::FitDataBit(const FrameConfig& config, const ZtnrMergeBatch& batch) {
  // The output in memory is preferred over the one for the next block, which counts only if there
  // is none in memory.
  const Image* const sharpened =
      batch.sharpened.empty() ? FirstOf(batch.sharpened_on_the_fly) : batch.sharpened.front().get();
  // On Pro chips the output bit describes the denoised image, or the sharpened one if merging is
  // off. On others it describes the sharpened image, and only if the sharpener is bypassed.
  const Image* output = config.merge_off ? sharpened : FirstOf(batch.denoised);
  if (!IsPro(chip_revision_)) output = sharpener_.IsBypassed() ? sharpened : nullptr;
  uint32_t data_bit = merge_tuning_params_.ztnr_merge_data_bit;
  kDeepInput.Set(data_bit, IsDeep(*batch.current.front()));
  // No output to go by counts as 10 bits. For a tuned 0x111 on a Pro chip that merges, with input
  // and denoised images of 8 bits and processing at 10, the result is 0x100.
  kDeepOutput.Set(data_bit, output == nullptr || IsDeep(*output));
  kDeepProcessing.Set(data_bit, config.process_bit == 10);
  const uint32_t tuned = merge_tuning_params_.ztnr_merge_data_bit;
  // The exchange stands first so that the last value is stored on each call, whatever the second
  // test says. The log then appears only when the value changes and differs from the tuning, not
  // on each frame.
  if (std::exchange(last_data_bit_, data_bit) != data_bit && data_bit != tuned) {
    LOG(INFO) << "Tuning value for merge data bit is modified from " << fmt::format("{:#x} to {:#x}", tuned, data_bit);
  }
  return data_bit;
}

// Checks the batch against itself and against what the context has seen. The context is written
// only at the very end, so a rejected frame does not change it. The first accepted frame sets the
// size and depth for those that follow.
Status ZtnrMergeFrameBuilder::Validate(ZtnrMergeProcessingContext& context, const FrameConfig& config,
                                       const ZtnrMergeBatch& batch) const {
  const Size size = batch.current.front()->GetSize();
  if (!config.merge_off) {
    if (batch.denoised.empty()) return InvalidArgumentError("Cannot denoise without denoise outputs.");
    if (batch.previous.empty()) {
      return InvalidArgumentError("Cannot denoise without the denoise outputs of the previous image/batch.");
    }
    if (batch.alignment_maps.empty() || batch.noise_maps.empty()) {
      return InvalidArgumentError("Cannot denoise without alignment maps and noise maps.");
    }
    // Goes together with ConfigImageDmas, which sets the lines per token for small tiles.
    if (kUsesLargeTiles.Get(merge_tuning_params_.ztnr_merge_tile_height) != 0) {
      return InvalidArgumentError(
          "TNR merge driver does not support big tile use cases because evotf process lines uses small tile settings.");
    }
  }
  // A context without a size takes that of the current frame, so its first frame always passes
  // this test.
  if (const Size known = context.frame_size.value_or(size); known != size) {
    return InvalidArgumentErrorBuilder()
           << "TNR merge driver cannot process the frame of different sizes from one processing context. Already "
              "processed frame size is ("
           << known.width << " x " << known.height << "), current frame size is (" << size.width << " x " << size.height
           << "). Please use different processing context for different image sizes.";
  }
  // The depth must not change either, because ConfigDenoising makes its modules once per context,
  // for one size and one depth.
  if (context.frame_size && context.process_bit != config.process_bit) {
    return InvalidArgumentErrorBuilder() << "TNR merge driver cannot process frames of different processing bit from "
                                            "one processing context. Process bit of already processed frame is "
                                         << context.process_bit << ", process bit of the current frame is "
                                         << config.process_bit << ".";
  }
  for (const auto& map : batch.noise_maps) {
    if (map->GetSize() == NoiseMapSize(size)) continue;
    return InvalidArgumentErrorBuilder() << "Cannot process TNR merge denoising with noise map of size "
                                         << map->GetSize() << ", expected size is " << NoiseMapSize(size);
  }
  // With votf, each current image may still be being written when the block starts to read it, so
  // each one needs the fence that says when to begin.
  if (context.requirement.votf_enabled &&
      !std::ranges::all_of(batch.current, [](const auto& image) { return HasTwoStageFence(*image); })) {
    return InvalidArgumentError("TNR votf frame does not have two-stage fence");
  }
  const std::pair<std::string_view, const Image*> others[] = {
      {"previous image", FirstOf(batch.previous)},
      {"output denoise image", FirstOf(batch.denoised)},
      {"output sharpener dma image", FirstOf(batch.sharpened)},
      {"output sharpener otf image", FirstOf(batch.sharpened_on_the_fly)}};
  for (const auto& [name, image] : others) {
    if (image == nullptr || image->GetSize() == size) continue;
    return InvalidArgumentErrorBuilder() << "Cannot process TNR merge with " << name << " of size " << image->GetSize()
                                         << ", current image of width " << size.width << ", height " << size.height;
  }
  context.frame_size = size;
  context.process_bit = config.process_bit;
  return OkStatus();
}

// The result tells the batch's end from that of others.
StatusOr<uint32_t> ZtnrMergeFrameBuilder::ConfigImageDmas(const FrameConfig& config, bool votf,
                                                          const ZtnrMergeBatch& batch, IoEntryBuilder& io) const {
  const PerfTrace trace(5, "ZtnrMergeDriver-Config Dma");
  constexpr uint32_t kLinesOfSmallTile = 0x30;
  const Dma::Options current{.votf = votf, .cache_hint = config.cache_hint};
  Dma::Options first_current = current;
  // Only the first channel of the current image gets the token size, and only while merging; the
  // second keeps the plain options.
  if (votf && !config.merge_off) first_current.lines_per_token = kLinesOfSmallTile;

  // The references to `{}` are bound in a braced aggregate, which keeps those temporaries alive as
  // long as the array. Initializing it with parentheses would leave them dangling.
  const struct {
    Channel channel;
    bool only_for_merging;
    const Images& images;
    const Dma::Options& options;
  } dmas[] = {{Channel::kCurrent0, false, batch.current, first_current},
              {Channel::kCurrent1, true, batch.current, current},
              {Channel::kPrevious0, true, batch.previous, {}},
              {Channel::kPrevious1, true, batch.previous, {}},
              {Channel::kDenoised, true, batch.denoised, {}}};
  for (const auto& [channel, only_for_merging, images, options] : dmas) {
    // Without merging, just kCurrent0 reads an image. The other four are turned off explicitly
    // instead of being left out of the program.
    if (only_for_merging && config.merge_off) {
      Dma(channel).Disable(io);
      continue;
    }
    RETURN_IF_ERROR(Dma(channel).Configure(images, options, chip_revision_, *client_, io).status())
        << "Failed to config a TNR dma.";
  }
  // A sharpened image in memory is required even if there is one for the next block, since its
  // address becomes the command's ack cookie.
  if (batch.sharpened.empty()) return InvalidArgumentError("invalid command, num pending ack = 0");
  ASSIGN_OR_RETURN(const uint32_t sharpened_address,
                   Dma(Channel::kSharpened).Configure(batch.sharpened, {}, chip_revision_, *client_, io),
                   "Failed to config the enabled wdma of the TNR sharpener.");
  return sharpened_address;
}

Status ZtnrMergeFrameBuilder::ConfigMaps(const FrameConfig& config, const ZtnrMergeBatch& batch,
                                         IoEntryBuilder& io) const {
  // Written in both cases, so that a frame without merging turns the map DMA off. The addresses
  // then need no update.
  io.Write(kBlock, kMapEnable, !config.merge_off);
  if (config.merge_off) return OkStatus();
  // Validate has made sure that neither list is empty while merging, and TakePresent that each has
  // one entry per frame, so index k is valid in both.
  for (uint32_t k = 0; k < batch.size(); ++k) {
    ASSIGN_OR_RETURN(const uint64_t alignment, client_->BufferEnrollReadOnly(batch.alignment_maps[k]->GetBuffer()),
                     "Failed to enroll an alignment map.");
    ASSIGN_OR_RETURN(const uint64_t noise, client_->BufferEnrollReadOnly(batch.noise_maps[k]),
                     "Failed to enroll a noise map.");
    io.Write(kBlock, kAlignmentMapAddress[k], alignment).Write(kBlock, kNoiseMapAddress[k], noise);
  }
  io.Write(kBlock, kMapDataFormat, 0).Write(kBlock, kMapMaxMo, ztnr_merge::kMaxOutstanding);
  io.Write(kBlock, kMapMaxBl, ztnr_merge::kReadBurst);
  return OkStatus();
}

void ZtnrMergeFrameBuilder::ConfigMerge(const FrameConfig& config, const ZtnrMergeBatch& batch,
                                        IoEntryBuilder& io) const {
  constexpr RegisterField kToNextBlock{1, 1}, kLumaOff{3, 1}, kReadOnce{4, 1};
  constexpr uint32_t kAlwaysSet = 1 << 2;
  const ZtnrMergeRegisters& tuned = merge_tuning_params_;

  // Only the bits for the pyramid levels come straight from the tuning. Those for luma and chroma
  // are taken from the config, which also includes the requirement.
  const uint32_t bypassed_levels = tuned.ztnr_merge_bypass & (kBypassLevel0 | kBypassOtherLevels);
  io.Write(kBlock, ztnr_merge::kMergeOff, config.merge_off);
  // If only chroma is bypassed and the tuning sets bit 16, the value is 0x10100. With merging off
  // it is just 1, and the level bits are not passed on.
  io.Write(kBlock, kMergeBypass,
           config.merge_off ? kBypassAll(1)
                            : kBypassLuma(config.bypass_luma) | kBypassChroma(config.bypass_chroma) | bypassed_levels);
  // With an output for the next block, luma bypassed and the Rai hint, the value is 2 + 4 + 8 + 16
  // = 0x1E. With none of them it is 4.
  io.Write(kBlock, kMergeMode,
           kToNextBlock(!batch.sharpened_on_the_fly.empty()) | kAlwaysSet | kLumaOff(config.bypass_luma) |
               kReadOnce(config.cache_hint == Dma::kDmaCacheHintRai));

  // The data bit is the one that FitDataBit adapted to the images; the other values are the
  // tuning's own.
  const std::pair<RegisterDescriptor, uint32_t> values[] = {
      {{"ztnr_merge", "ztnr_merge_data_bit", 0x3218}, config.data_bit},
      {{"ztnr_merge", "ztnr_merge_pyramid_level", 0x321C}, tuned.ztnr_merge_pyramid_level},
      {{"ztnr_merge", "ztnr_merge_min_curr_wt_0", 0x3230}, tuned.ztnr_merge_min_curr_wt_0},
      {{"ztnr_merge", "ztnr_merge_min_curr_wt_1", 0x3234}, tuned.ztnr_merge_min_curr_wt_1},
      {{"ztnr_merge", "ztnr_merge_min_curr_wt_2", 0x3238}, tuned.ztnr_merge_min_curr_wt_2},
      {{"ztnr_merge", "ztnr_merge_noise_factor_0", 0x323C}, tuned.ztnr_merge_noise_factor_0},
      {{"ztnr_merge", "ztnr_merge_noise_factor_1", 0x3240}, tuned.ztnr_merge_noise_factor_1},
      {{"ztnr_merge", "ztnr_merge_wiener_0", 0x3244}, tuned.ztnr_merge_wiener_0},
      {{"ztnr_merge", "ztnr_merge_wiener_1", 0x3248}, tuned.ztnr_merge_wiener_1},
      {{"ztnr_merge", "ztnr_merge_align_error", 0x324C}, tuned.ztnr_merge_align_error},
      {{"ztnr_merge", "ztnr_merge_padding", 0x3254}, tuned.ztnr_merge_padding},
      {{"ztnr_merge", "ztnr_merge_tile_height", 0x3250}, tuned.ztnr_merge_tile_height},
  };
  for (const auto& [reg, value] : values) io.Write(kBlock, reg, value);
  const Size size = batch.current.front()->GetSize();
  // The fields have 13 and 12 bits, which can express at most 8191 x 4095.
  io.Write(kBlock, kFrameWidth, RegisterField{0, 13}(size.width));
  io.Write(kBlock, kFrameHeight, RegisterField{0, 12}(size.height));
}

Status ZtnrMergeFrameBuilder::ConfigDenoising(ZtnrMergeProcessingContext& context, const FrameConfig& config,
                                              const ZtnrMergeBatch& batch, IoEntryBuilder& io) const {
  const PerfTrace trace(5, "ZtnrMergeDriver-Config Luma and Chroma Denoise Module");
  const Size size = batch.current.front()->GetSize();
  const auto disable = [&io](const auto& enables) {
    for (const RegisterDescriptor& enable : enables) io.Write(kBlock, enable, 0);
  };
  const float share_of_pyramids = config.cache.pyramids ? kShareReadPastCache : 1;
  int64_t working_memory = 0;

  if (!config.bypass_luma) {
    // The module is made by the first frame that needs it and is reused by later frames of the
    // context. Its layout, including the level count from the low four bits, dates from that
    // frame.
    if (context.luma_module == nullptr) {
      const int32_t levels = merge_tuning_params_.ztnr_merge_pyramid_level & 0xF;
      ASSIGN_OR_RETURN(const LumaPyramidLayout layout,
                       LumaPyramidLayout::Make(size, config.process_bit, levels, chip_revision_));
      context.luma_module = std::make_unique<LumaDenoiseModule>(layout, chip_revision_);
      LOG(INFO) << "Created luma module with input size " << size;
    }
    RETURN_IF_ERROR(context.luma_module->ConfigRegisters(*client_, batch.size(), io));
    working_memory += context.luma_module->GetPyramidSize();
  }
  if (!config.bypass_chroma) {
    // Independent of the luma module: a context may have one of them, both or neither, as its
    // frames require.
    if (context.chroma_module == nullptr) {
      context.chroma_module = std::make_unique<ChromaDenoiseModule>(size, config.process_bit, chip_revision_);
      LOG(INFO) << "Created chroma module with input size " << size;
    }
    RETURN_IF_ERROR(context.chroma_module->ConfigRegisters(*client_, batch.size(), io));
    working_memory += context.chroma_module->GetChromaBufferSize();
  }
  const uint32_t tuned_bypass = merge_tuning_params_.ztnr_merge_bypass;
  // Comes after the modules' own entries, so that nothing they write can override these zeros.
  if (config.bypass_chroma) disable(kChromaEnables);
  if (config.bypass_luma || (tuned_bypass & kBypassLevel0) != 0) disable(kLevel0Enables);
  // All four bits must be set: a tuned value of 0x01100000 leaves the DMAs on, because two of the
  // levels still need them.
  if (config.bypass_luma || (tuned_bypass & kBypassOtherLevels) == kBypassOtherLevels) disable(kOtherLevelEnables);

  const float share_of_input = context.requirement.votf_enabled ? kShareReadPastCache : 1;
  // Working memory counts once as read and once as written. With cached pyramids, 5000000 bytes
  // count as about 500000 each way. It is 0 when both denoisers are bypassed.
  const auto through_memory = static_cast<int64_t>(share_of_pyramids * working_memory);
  context.read_bytes_per_frame = share_of_input * batch.current.front()->GetSizeInBytes() + through_memory;
  context.write_bytes_per_frame = WrittenBytes(batch.sharpened) + through_memory;
  // Must return here, because the lists used below may be empty when merging is off; Validate asks
  // for them only when it is on.
  if (config.merge_off) return OkStatus();
  context.read_bytes_per_frame += batch.previous.front()->GetSizeInBytes() + batch.noise_maps.front()->GetSize() +
                                  batch.alignment_maps.front()->GetBuffer()->GetSize();
  context.write_bytes_per_frame += WrittenBytes(batch.denoised);
  return OkStatus();
}

}  // namespace rezaz
