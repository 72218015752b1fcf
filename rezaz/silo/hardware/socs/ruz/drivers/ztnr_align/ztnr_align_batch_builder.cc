#include "rezaz/silo/hardware/socs/ruz/drivers/ztnr_align/ztnr_align_batch_builder.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/memory/heap_allocator.h"
#include "rezaz/memory/recycling_allocator.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/ztnr_align/ztnr_align_events.h"
#include "rezaz_iq/z3_shared/ruz/translators/translator_debug_records.h"
#include "rezaz_iq/z3_shared/ruz/translators/ztnr_motion_filter.h"

namespace rezaz {
namespace {

using namespace ztnr_align;

constexpr Property<bool> kFilterMotion{"vendor.camera.debug.enable_ztnr_align_mvlpf", true,
                                       "false: the align block's motion vectors are not filtered"};

constexpr int32_t kCachedNoiseRegisters = 14;
constexpr size_t kEntriesPerFrame = 16;
constexpr size_t kOtherEntries = 64;

std::shared_ptr<Allocator> MakeNoiseRegistersAllocator(const QmisClient& client) {
  auto allocator =
      RecyclingAllocator::Create(StrCat("TnrAlignNmapTranslatorOutputAllocator(", client.GetDeviceName(), ")"),
                                 std::make_shared<HeapAllocator>("TnrAlignNmapTranslatorOutputAllocatorHeapAllocator"),
                                 ItemQuota{kCachedNoiseRegisters});
  CHECK(allocator.ok());
  return *std::move(allocator);
}

// The record's members that the table names.
template <typename Record>
void WriteRecord(IoEntryBuilder& io, std::span<const RegisterDescriptor> table, const Record& record) {
  CHECK_LE(table.size() * sizeof(uint32_t), sizeof(Record));
  const auto* member = reinterpret_cast<const std::byte*>(&record);
  for (const RegisterDescriptor& reg : table) {
    uint32_t word = 0;
    std::memcpy(&word, member, sizeof(word));
    member += sizeof(word);
    io.Write(kBlock, reg, word);
  }
}

// Copies nothing: the table has to stay.
template <size_t kWords>
void WriteSram(IoEntryBuilder& io, const SramPort& port, const std::array<uint32_t, kWords>& table) {
  io.Write(kBlock, port.address, 0);
  io.WriteBytes(kBlock, port.data, sizeof(table), table.data(), /*fixed_address=*/true);
}

int64_t GetSizeInBytes(const ImagePyramid& pyramid) {
  int64_t size = 0;
  for (int level = pyramid.GetFirstLevel(); level <= pyramid.GetLastLevel(); ++level) {
    size += image_pyramid_utils::GetBufferSizeForFrameInterleavedLevel(pyramid.GetBaseSize(), level,
                                                                       /*row_alignment=*/32, /*bits_per_pixel=*/8,
                                                                       /*num_frames=*/1);
  }
  return size;
}

bool HasAllPyramids(const GaussianPyramidSet& set) {
  return std::ranges::none_of(set.set(), [](const auto& pyramid) { return pyramid == nullptr; });
}

Status CheckLists(const ZtnrAlignControllerInput& input, const ZtnrAlignControllerOutput& output, size_t exposures) {
  const size_t frames = input.current_pyramid_sets.size();
  const auto has_wrong_size = [exposures](const GaussianPyramidSet& set) { return set.size() != exposures; };
  if (frames == 0) return InvalidArgumentError("Batch size is not expected.");
  if (std::ranges::any_of(input.current_pyramid_sets, has_wrong_size))
    return InvalidArgumentErrorBuilder() << "Current pyramid set size should be: " << exposures;
  // Two exposures come without the pyramids of the frame before, so their alignment has to be bypassed.
  if (!input.alignment_bypassed) {
    if (input.previous_pyramid_sets.size() != frames)
      return InvalidArgumentError("Previous pyramid batch size doesn't match to the current pyramid batch size.");
    if (input.alias_maps.size() != frames)
      return InvalidArgumentError("Alias map batch size doesn't match to the current pyramid batch size.");
    if (std::ranges::any_of(input.previous_pyramid_sets, has_wrong_size))
      return InvalidArgumentErrorBuilder() << "Previous pyramid set size should be: " << exposures;
    if (output.alignment_maps.size() != frames)
      return InvalidArgumentError("Alignment map batch size doesn't match to the current pyramid batch size.");
  }
  if (!input.noise_map_bypassed && output.noise_maps.size() != frames)
    return InvalidArgumentError("Noise map batch size doesn't match to the current pyramid batch size.");
  return OkStatus();
}

template <typename Map>
void SignalDone(const std::vector<std::shared_ptr<Map>>& maps) {
  for (const auto& map : maps) {
    if (map != nullptr) map->Signal(OkStatus());
  }
}

// Frames without a current pyramid are left out.
StatusOr<ZtnrAlignBatch> SelectFrames(const ZtnrAlignControllerInput& input, const ZtnrAlignControllerOutput& output,
                                      size_t exposures) {
  ZtnrAlignBatch batch{.frame_number = input.frame_number};
  batch.current_pyramids.resize(exposures);
  for (size_t k = 0; k < input.current_pyramid_sets.size(); ++k) {
    const GaussianPyramidSet& current = input.current_pyramid_sets[k];
    if (!HasAllPyramids(current)) continue;
    if (!input.alignment_bypassed) {
      const GaussianPyramidSet& previous = input.previous_pyramid_sets[k];
      if (!HasAllPyramids(previous) || input.alias_maps[k] == nullptr || output.alignment_maps[k] == nullptr)
        return InvalidArgumentError("Failed on MSA requirements. Pyramid and alignment inputs do not match!");
      batch.previous_pyramids.push_back(previous.GetFirstExposure());
      batch.alias_maps.push_back(input.alias_maps[k]);
      batch.alignment_maps.push_back(output.alignment_maps[k]);
    }
    if (!input.noise_map_bypassed) {
      if (output.noise_maps[k] == nullptr)
        return InvalidArgumentError("Failed on NM requirements. Pyramid and noise map output do not match!");
      batch.noise_maps.push_back(output.noise_maps[k]);
    }
    for (size_t e = 0; e < exposures; ++e) batch.current_pyramids[e].push_back(current.set().begin()[e]);
  }
  const size_t frames = batch.current_pyramids.front().size();
  if (frames == 0) return InvalidArgumentError("cannot find any valid buffer in the process request");
  if (frames > kMaxBatchSize)
    return InvalidArgumentErrorBuilder() << "TNR align takes " << kMaxBatchSize << " frames at most, not " << frames;
  batch.image_size = batch.current_pyramids.front().front()->GetBaseSize();
  return batch;
}

Status CheckExposureMerge(const ZtnrAlignControllerInput& input, const ZtnrAlignTuningInputs& first_tuning,
                          Size image_size) {
  if (input.hdr_weight_map != nullptr) {
    const auto& buffer = input.hdr_weight_map->GetBuffer();
    const uint64_t expected = HdrWeightMap::GetBufferSizeFromImageSize(image_size, /*x_factor=*/2, /*y_factor=*/2,
                                                                       /*extra_columns=*/0, /*extra_rows=*/0);
    if (buffer == nullptr || buffer->GetSize() != expected)
      return InvalidArgumentError("Weight map size isn't expected");
  } else if (first_tuning.tuning_bundle == nullptr) {
    return InvalidArgumentError("Failed on zavav requirements: neither a weight map nor tuning data");
  }
  return OkStatus();
}

// A map for each exposure of each frame.
StatusOr<ExposureSetBase<BufferList>> AllocateExposureNoiseMaps(const BufferList& noise_maps, Allocator& allocator) {
  ExposureSetBase<BufferList> exposures(rezaz_api::ExposureMode::kDualExposure);
  for (BufferList* const maps : {&exposures.GetFirstExposure(), &exposures.GetLastExposure()}) {
    for (const auto& noise_map : noise_maps) {
      ASSIGN_OR_RETURN(maps->emplace_back(),
                       AllocateBuffer(allocator, noise_map->GetSize(), kAllocDefault, GetSoftwareFenceFactory(),
                                      {"AllocateZavavNmBuffers::ValidOutNoiseMaps"}),
                       "Failed to allocate zavav nm buffers");
    }
  }
  return exposures;
}

}  // namespace

// One of the batch that is being built.
struct ZtnrAlignBatchBuilder::Exposure {
  size_t index;
  const ZtnrAlignControllerInput& input;
  const ZtnrAlignTuningInputs& tuning;
  std::shared_ptr<const TuningBlock> ztnr_tuning;  // null: the values stay
  CamDataDump* dump;
  Allocator& allocator;

  bool aligns() const { return index == 0 && !input.alignment_bypassed; }
};

ZtnrAlignBatchBuilder::ZtnrAlignBatchBuilder(QmisClient& client, ChipRevision chip_revision)
    : client_(client),
      is_pro_(IsPro(chip_revision)),
      bypass_tuning_(kBypassZtnrAlignTuning.Get()),
      filters_motion_(kFilterMotion.Get()),
      noise_registers_allocator_(MakeNoiseRegistersAllocator(client)) {
  if (chip_revision < ChipRevision::kRuzB0 || chip_revision > ChipRevision::kRuzProA0)
    LOG(FATAL) << "Received unsupported chip revision. Abort!";
  const auto get_defaults = is_pro_ ? GetDefaultZtnrPro : GetDefaultZtnrB0;
  CHECK_EQ(get_defaults(&align_tuning_params_, &align_fixed_tuning_params_), OkStatus());
  StatusOr<NoiseRegisters> noise_registers = NoiseRegisters::Make(*noise_registers_allocator_);
  CHECK_EQ(noise_registers.status(), OkStatus());
  CHECK_EQ(GetDefaultZtnr(&**noise_registers, &noise_fixed_tuning_params_), OkStatus());
  noise_tuning_params_ = *std::move(noise_registers);
}

void ZtnrAlignBatchBuilder::WriteFixedSettings(IoEntryBuilder& io) const {
  ZtnrMsaFixedRegisters msa = align_fixed_tuning_params_;
  if (!is_pro_) msa.msa_max_motion_radius &= RegisterField{0, 7}.mask() | RegisterField{16, 7}.mask();
  WriteRecord(io, kMsaFixed, msa);
  WriteRecord(io, kNoiseMapFixed, noise_fixed_tuning_params_);
}

StatusOr<std::optional<ZtnrAlignBatch>> ZtnrAlignBatchBuilder::Build(const ZtnrAlignControllerInput& input,
                                                                     std::span<const ZtnrAlignTuningInputs> tuning,
                                                                     const ZtnrAlignControllerOutput& output,
                                                                     Allocator& allocator) {
  const bool bypasses_all = input.alignment_bypassed && input.noise_map_bypassed;
  if (tuning.size() != 1 && tuning.size() != 2) return InvalidArgumentError("Tuning param size is not expected.");
  if (!bypasses_all) RETURN_IF_ERROR(CheckLists(input, output, tuning.size()));
  if (input.alignment_bypassed) SignalDone(output.alignment_maps);
  if (input.noise_map_bypassed) SignalDone(output.noise_maps);
  if (bypasses_all) return std::nullopt;

  ASSIGN_OR_RETURN(ZtnrAlignBatch batch, SelectFrames(input, output, tuning.size()));
  if (tuning.size() == 2 && !input.noise_map_bypassed) {
    RETURN_IF_ERROR(CheckExposureMerge(input, tuning.front(), batch.image_size));
    ASSIGN_OR_RETURN(batch.exposure_noise_maps, AllocateExposureNoiseMaps(batch.noise_maps, allocator));
  }
  const size_t exposures = input.noise_map_bypassed ? 1 : tuning.size();
  for (size_t e = 0; e < exposures; ++e) {
    const TuningBundle* const bundle = tuning[e].tuning_bundle.get();
    Exposure exposure{e,
                      input,
                      tuning[e],
                      bundle != nullptr ? bundle->GetBlock("ZtnrTuning") : nullptr,
                      output.dump_data.get(),
                      allocator};
    if (exposure.ztnr_tuning == nullptr) {
      LOG_EVERY_N_SEC(WARNING, 1) << "TNR align driver does not have tuning value for this frame. Will use previous "
                                     "tuning values.";
    }
    if (bypass_tuning_) exposure.ztnr_tuning = nullptr;
    ASSIGN_OR_RETURN(TransactionBuilder transaction, BuildExposure(exposure, batch), "Failed to build transaction");
    batch.transactions.push_back(std::move(transaction));
  }
  return batch;
}

StatusOr<TransactionBuilder> ZtnrAlignBatchBuilder::BuildExposure(const Exposure& exposure, ZtnrAlignBatch& batch) {
  const PyramidList& pyramids = batch.current_pyramids[exposure.index];
  TransactionBuilder io(&client_);
  io.SetEmitSuccessEventId(kStartSuccessEvent).SetEmitErrorEventId(kStartErrorEvent);
  if (exposure.index > 0) io.SetTriggerEventId(kFroDone);
  io.Reserve(kEntriesPerFrame * pyramids.size() + kOtherEntries);

  batch.read_bytes += GetSizeInBytes(*pyramids.front());
  if (exposure.aligns()) {
    RETURN_IF_ERROR(AddAlignment(exposure, batch, io));
  } else {
    io.Write(kBlock, kMsaAlignmentBypass, 1).Write(kBlock, kMsaInpaintingBypass, 1);
    io.Write(kBlock, kMsaImageSize, kWidthField(batch.image_size.width) | kHeightField(batch.image_size.height));
  }
  if (!exposure.input.noise_map_bypassed) {
    RETURN_IF_ERROR(AddNoiseMap(exposure, batch, io));
  } else {
    io.Write(kBlock, kMsaNmBypass, 1);
  }
  io.Write(kBlock, kGlobalEnable, 1)
      .Write(kBlock, kQactiveEnable, 1)
      .Write(kBlock, kRdmaEn, 1)
      .Write(kBlock, kWdmaEn, 1)
      .Write(kBlock, kFroFrameNumMinus1, pyramids.size() - 1)
      .Write(kBlock, kFroStart, 1);
  return io;
}

Status ZtnrAlignBatchBuilder::AddAlignment(const Exposure& exposure, ZtnrAlignBatch& batch, IoEntryBuilder& io) {
  const PerfTrace trace(5, "ZtnrAlignDriver-Config Msa");
  const auto* const motion = std::get_if<AlignmentMapEntry>(&exposure.input.msa_motion_vector_variant);
  if (motion == nullptr) return InvalidArgumentError("Ztnr align 21 only support global motion vector input");
  if (exposure.ztnr_tuning != nullptr) TranslateAlignment(exposure, *motion);

  const ImagePyramid& current = *batch.current_pyramids.front().front();
  const ImagePyramid& previous = *batch.previous_pyramids.front();
  const int first_level = std::min({current.GetLastLevel(), previous.GetLastLevel(), kLastLevel});
  const int last_level = std::max({current.GetFirstLevel(), previous.GetFirstLevel(), kFirstLevel});
  if (last_level > first_level) {
    const bool previous_lacks =
        std::max(previous.GetFirstLevel(), kFirstLevel) > std::min(previous.GetLastLevel(), kLastLevel);
    return InvalidArgumentErrorBuilder() << "Cannot process MSA, no valid levels in "
                                         << (previous_lacks ? "previous" : "current") << " pyramid";
  }
  if (exposure.ztnr_tuning == nullptr) KeepAlignmentFor(batch.image_size, first_level, last_level);
  RETURN_IF_ERROR(CheckAlignment(current, first_level, last_level));

  ZtnrMsaRegisters values = align_tuning_params_;
  values.msa_inpainting_bypass |= exposure.input.inpainting_bypassed ? 1 : 0;
  WriteRecord(io, kMsaPerFrame, values);
  io.Write(kBlock, kMsaGlobalMotionVector, kMotionXField(motion->x()) | kMotionYField(motion->y()));

  RETURN_IF_ERROR(PrepareFilter(batch, exposure.allocator));
  RETURN_IF_ERROR(AddPyramids(batch.previous_pyramids, kPreviousPyramid, last_level, first_level, io))
      << "Failed to enroll or config the GP of the previous batch in TNR align.";
  RETURN_IF_ERROR(AddPyramids(batch.current_pyramids.front(), kCurrentPyramid, last_level, first_level, io))
      << "Failed to enroll or config the GP of the current batch in TNR align.";
  for (uint32_t k = 0; k < batch.alias_maps.size(); ++k) {
    ASSIGN_OR_RETURN(const uint64_t alias_map, client_.BufferEnrollReadOnly(batch.alias_maps[k]),
                     "Failed to enroll input alias map " << k << " for TNR align.");
    io.Write(kBlock, kAliasMap[k], alias_map);
    const auto& output =
        batch.motion_filter ? batch.unfiltered_alignment_maps[k] : batch.alignment_maps[k]->GetBuffer();
    ASSIGN_OR_RETURN(const uint64_t alignment_map, client_.BufferEnroll(output, /*dma_read=*/false, /*dma_write=*/true),
                     "Failed to enroll output alignment map " << k << " for TNR align.");
    io.Write(kBlock, kAlignMap[k], alignment_map);
  }
  batch.read_bytes += GetSizeInBytes(previous) + batch.alias_maps.front()->GetSize();
  batch.write_bytes += batch.alignment_maps.front()->GetBuffer()->GetSize();
  return OkStatus();
}

void ZtnrAlignBatchBuilder::TranslateAlignment(const Exposure& exposure, AlignmentMapEntry motion) {
  const TuningBlock& block = *exposure.ztnr_tuning;
  const ZtnrAlignTuningInputs& tuning = exposure.tuning;
  if (filters_motion_ && (tuning_is_stale_ || !tuning.tuning_unchanged)) {
    if (const Status status = TranslateZtnr(block, &mvlpf_); !status.ok()) {
      LOG_EVERY_N_SEC(WARNING, 1) << "Failed to translate TNR align mvlpf tuning parameters: " << status
                                  << ". Using existing mvlpf tuning parameters.";
    }
  }
  if (!tuning_is_stale_ && tuning.geometry_and_tuning_unchanged) return;
  if (exposure.dump != nullptr) {
    ZtnrAlignFrameInputs inputs = tuning.align;
    inputs.global_motion_vector = {motion.x(), motion.y()};
    exposure.dump->tuning_records.push_back(MakeTuningRecord<ZtnrAlignOpaqueMetadata>(tuning.tuning_bundle, inputs));
  }
  const Status status = TranslateZtnrB0(block, tuning.align, &align_tuning_params_);
  tuning_is_stale_ = !status.ok();
  if (!status.ok()) {
    LOG_EVERY_N_SEC(ERROR, 1) << "Failed to translate TNR align msa tuning parameters: " << status
                              << ". Using existing msa tuning parameters";
  }
}

// The default values, and those of another frame, may be for pictures of another size.
void ZtnrAlignBatchBuilder::KeepAlignmentFor(Size image_size, uint32_t first_level, uint32_t last_level) {
  ZtnrMsaRegisters& values = align_tuning_params_;
  values.msa_image_size = kWidthField(image_size.width) | kHeightField(image_size.height);
  values.msa_first_process_level = std::min(values.msa_first_process_level, first_level);
  values.msa_last_process_level = std::max(values.msa_last_process_level, last_level);
  tuning_is_stale_ = true;
}

// The tuning may be for another frame.
Status ZtnrAlignBatchBuilder::CheckAlignment(const ImagePyramid& pyramid, int first_level, int last_level) const {
  const ZtnrMsaRegisters& values = align_tuning_params_;
  const Size size = pyramid.GetBaseSize();
  const Size tuned = {static_cast<int32_t>(kWidthField.Get(values.msa_image_size)),
                      static_cast<int32_t>(kHeightField.Get(values.msa_image_size))};
  if (tuned != size) {
    return InvalidArgumentErrorBuilder() << "TNR align image size is " << size
                                         << ", but receiving tuning parameters with image size " << tuned;
  }
  if (values.msa_alignment_bypass != 0) {
    return InvalidArgumentError(
        "TNR align MSA process is not bypassed, but receiving tuning parameters to bypass MSA.");
  }
  if (std::cmp_greater(values.msa_first_process_level, first_level) ||
      std::cmp_less(values.msa_last_process_level, last_level)) {
    return InvalidArgumentErrorBuilder() << "TNR align process levels are " << first_level << " to " << last_level
                                         << ", but receiving tuning parameters with process levels "
                                         << values.msa_first_process_level << " to " << values.msa_last_process_level;
  }
  return OkStatus();
}

Status ZtnrAlignBatchBuilder::PrepareFilter(ZtnrAlignBatch& batch, Allocator& allocator) const {
  if (!filters_motion_ || !mvlpf_.enable_mvlpf) return OkStatus();
  for (const auto& map : batch.alignment_maps) {
    ASSIGN_OR_RETURN(batch.unfiltered_alignment_maps.emplace_back(),
                     AllocateBuffer(allocator, map->GetBuffer()->GetSize(), kAllocDefault, GetDoneFenceFactory(),
                                    {"RuzZtnrAlignDriver::ConfigMvlpf"}));
  }
  batch.motion_filter = MakeMvFilterOptions(mvlpf_, align_tuning_params_);
  return OkStatus();
}

Status ZtnrAlignBatchBuilder::AddNoiseMap(const Exposure& exposure, ZtnrAlignBatch& batch, IoEntryBuilder& io) {
  const PerfTrace trace(5, "ZtnrAlignDriver-Config Nm");
  const PyramidList& pyramids = batch.current_pyramids[exposure.index];
  if (!exposure.aligns()) {
    const ImagePyramid& first = *pyramids.front();
    RETURN_IF_ERROR(AddPyramids(pyramids, kCurrentPyramid, first.GetFirstLevel(), first.GetLastLevel(), io))
        << "Failed to enroll or config the GP of the current batch in TNR align.";
  }
  const BufferList& noise_maps =
      batch.exposure_noise_maps.empty() ? batch.noise_maps : batch.exposure_noise_maps.begin()[exposure.index];
  for (uint32_t k = 0; k < noise_maps.size(); ++k) {
    ASSIGN_OR_RETURN(const uint64_t address,
                     client_.BufferEnroll(noise_maps[k], /*dma_read=*/false, /*dma_write=*/true),
                     "Failed to enroll output noise map " << k << " for TNR align.");
    io.Write(kBlock, kNoiseMap[k], address);
  }
  batch.write_bytes += noise_maps.front()->GetSize();

  if (exposure.ztnr_tuning != nullptr) {
    if (exposure.dump != nullptr) {
      exposure.dump->tuning_records.push_back(MakeTuningRecord<ZtnrNmapOpaqueMetadata>(
          exposure.tuning.tuning_bundle, exposure.tuning.noise_map, static_cast<uint32_t>(exposure.index)));
    }
    if (StatusOr<NoiseRegisters> translated = TranslateNoiseMap(exposure); translated.ok()) {
      noise_tuning_params_ = *std::move(translated);
    } else {
      LOG_EVERY_N_SEC(ERROR, 1) << "Failed to translate TNR align nm tuning parameters: " << translated.status()
                                << ". Using existing nm tuning parameters";
    }
  }
  const ZtnrNoiseMapRegisters& values = **noise_tuning_params_;
  if (values.msa_nm_bypass != 0) {
    return InvalidArgumentError("TNR align NM process is not bypassed, but receiving tuning parameters to bypass NM.");
  }
  WriteRecord(io, kNoiseMapPerFrame, values);
  WriteSram(io, kNoiseLutSram, values.msa_nm_noise_lut_sram_data);
  WriteSram(io, kLscGainSrams[0], values.msa_nm_lsc_gain_sram_data_r);
  WriteSram(io, kLscGainSrams[1], values.msa_nm_lsc_gain_sram_data_g);
  WriteSram(io, kLscGainSrams[2], values.msa_nm_lsc_gain_sram_data_b);
  batch.noise_registers.push_back(*noise_tuning_params_);
  return OkStatus();
}

StatusOr<ZtnrAlignBatchBuilder::NoiseRegisters> ZtnrAlignBatchBuilder::TranslateNoiseMap(const Exposure& exposure) {
  ASSIGN_OR_RETURN(NoiseRegisters registers, NoiseRegisters::Make(*noise_registers_allocator_));
  RETURN_IF_ERROR(TranslateZtnr(*exposure.ztnr_tuning, exposure.tuning.noise_map, &*registers));
  return registers;
}

Status ZtnrAlignBatchBuilder::AddPyramids(const PyramidList& pyramids, const PyramidAddresses& addresses,
                                          int first_level, int last_level, IoEntryBuilder& io) const {
  for (int level = std::max(first_level, kFirstLevel); level <= std::min(last_level, kLastLevel); ++level) {
    for (uint32_t k = 0; k < pyramids.size(); ++k) {
      ASSIGN_OR_RETURN(
          const auto buffer, pyramids[k]->GetBufferForLevel(level),
          "Failed to get the buffer for fro image " << k << " pyramid level " << level << " in TNR align.");
      ASSIGN_OR_RETURN(
          const uint64_t address, client_.BufferEnrollReadOnly(buffer),
          "Failed to get the dma of the buffer for fro image " << k << " pyramid level " << level << " in TNR align.");
      io.Write(kBlock, addresses[level - kFirstLevel][k], address);
    }
  }
  return OkStatus();
}

}  // namespace rezaz
