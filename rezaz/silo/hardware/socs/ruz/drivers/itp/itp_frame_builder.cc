#include "rezaz/silo/hardware/socs/ruz/drivers/itp/itp_frame_builder.h"

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/memory/heap_allocator.h"
#include "rezaz/memory/recycling_allocator.h"
#include "rezaz/qmis/qmis_client.h"
#include "rezaz/qmis/transaction_builder.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/itp/blocks/clut_block.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/itp/blocks/color_blocks.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/itp/blocks/detail_blocks.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/itp/blocks/dns_io_blocks.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/itp/core/itp_diagnosis.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/itp/events/itp_events.h"

namespace rezaz {
namespace {

constexpr size_t kShadowEntries = 3500;
constexpr size_t kOneShotEntries = 512;
constexpr int32_t kCachedColorTables = 30;
constexpr uint8_t kClutVersions = 255;

std::shared_ptr<Allocator> MakeClutAllocator(const QmisClient& client) {
  auto allocator = RecyclingAllocator::Create(StrCat("ClutDnsOutputAllocator(", client.GetDeviceName(), ")"),
                                              std::make_shared<HeapAllocator>("ClutDnsOutputAllocatorHeapAllocator"),
                                              ItemQuota{kCachedColorTables});
  CHECK(allocator.ok()) << allocator.status();
  return *std::move(allocator);
}

// The queue says at which occurrence of the trigger it runs.
TransactionBuilder MakeTriggered(QmisClient* client, EventId trigger, EventId success, EventId error) {
  TransactionBuilder builder(client);
  builder.SetTriggerEventId(trigger).SetRunInEventContext(false).SetEmitSuccessEventId(success).SetEmitErrorEventId(
      error);
  return builder;
}

}  // namespace

ItpFrameBuilder::ItpFrameBuilder(ChipRevision chip_revision, QmisClient* client, const ItpCore* core,
                                 bool debug_logging)
    : chip_revision_(chip_revision),
      client_(client),
      core_(core),
      itsc_(chip_revision),
      debug_logging_(debug_logging),
      clut_allocator_(MakeClutAllocator(*client)) {}

Status ItpFrameBuilder::Build(const ItpFrame& frame, FrameConfiguration& config) {
  const PerfTrace trace(5, "ItpDriver-GetFrameConfiguration");
  const Image& input = *config.in_images.front();
  const ItpTuningInput& tuning = frame.tuning;
  BankContents wanted{config.context,
                      input.GetSize(),
                      input.GetSideband().color_filter_arrangement,
                      tuning.white_balance_gains,
                      tuning.digital_gain,
                      std::nullopt,
                      frame.settings};
  if (tuning.color_matrix) wanted.color_matrix = {tuning.color_matrix->matrix, tuning.color_matrix->offsets};
  const bool update_iq_blocks = tuning.force_iq_update || in_banks_ != wanted;
  if (debug_logging_) {
    LOG(INFO) << "Camera " << config.context->camera_index()
              << " BuildShadowTransaction: update_iq_blocks: " << update_iq_blocks;
  }

  RETURN_IF_ERROR(BuildShadowTransaction(frame, update_iq_blocks, config)) << "Building shadow transaction failed.";
  RETURN_IF_ERROR(BuildCopyShadowTransaction(config)) << "Building copy shadow transaction failed.";
  RETURN_IF_ERROR(BuildOneShotTransaction(frame, config)) << "Building one shot transaction failed.";
  in_banks_ = std::move(wanted);
  if (update_iq_blocks) clut_version_ = (clut_version_ + 1) % kClutVersions;
  return OkStatus();
}

Status ItpFrameBuilder::BuildShadowTransaction(const ItpFrame& frame, bool update_iq_blocks,
                                               FrameConfiguration& config) {
  const PerfTrace trace(5, "ItpDriver-BuildShadowTransaction");
  const Image& input = *config.in_images.front();
  const ItpRequirements& requirements = config.context->requirements;
  const ItpBlockInputs inputs{
      frame.tuning,
      frame.settings,
      input,
      requirements.active_array_size.area() > 0 ? requirements.active_array_size : input.GetSize(),
      requirements.sensor_crop_offset,
      frame.dump};
  TransactionBuilder io = MakeTriggered(client_, itp::GetPacingEvents(chip_revision_).frame_start,
                                        itp::kShadowConfigSuccessEvent, itp::kShadowConfigErrorEvent);
  RETURN_IF_ERROR(ConfigureDnsReadDma(chip_revision_, config.in_images, *client_, io.Reserve(kShadowEntries)));
  ConfigureDnsOutputFifo(chip_revision_, input.GetSize(), io);
  RETURN_IF_ERROR(ConfigureLtm(inputs, ltm_uses_set_b_, io));
  if (update_iq_blocks) {
    RETURN_IF_ERROR(ConfigureIqBlocks(inputs, io));
    RETURN_IF_ERROR(ConfigureClut(inputs, io, config));
  }
  ASSIGN_OR_RETURN(config.shadow, io.Build());
  return OkStatus();
}

Status ItpFrameBuilder::ConfigureIqBlocks(const ItpBlockInputs& inputs, IoEntryBuilder& io) {
  {
    const PerfTrace trace(5, "ItpDriver-ConfigureDnsBlocks");
    for (const auto configure : {ConfigureHqdns, ConfigureRgbToYuv}) RETURN_IF_ERROR(configure(inputs, io));
  }
  const PerfTrace trace(5, "ItpDriver-ConfigureItpBlocks");
  for (const auto configure : {ConfigureDmsc, ConfigureLtmGamma, ConfigureStk, ConfigureCcm, ConfigureEdgedet,
                               ConfigureNfltr, ConfigureSharp, ConfigureNsmix}) {
    RETURN_IF_ERROR(configure(inputs, io));
  }
  RETURN_IF_ERROR(ConfigureGammaRgb(inputs, io, applied_tonemap_));
  for (const auto configure : {ConfigurePrc, ConfigureSnadd, ConfigureSkind}) RETURN_IF_ERROR(configure(inputs, io));
  return OkStatus();
}

Status ItpFrameBuilder::ConfigureClut(const ItpBlockInputs& inputs, IoEntryBuilder& io, FrameConfiguration& config) {
  ASSIGN_OR_RETURN(const auto settings, TranslatorOutputBuffer<ClutRegisters>::Make(*clut_allocator_));
  RETURN_IF_ERROR(TranslateClutSettings(inputs, *settings));
  config.color_tables.push_back(settings);
  WriteClutSettings(*settings, clut_version_, ClutSet::kA, io);
  if (IsPro(chip_revision_)) return OkStatus();

  IoEntryBuilder direct(client_);
  WriteClutSettings(*settings, clut_version_, std::nullopt, direct);
  config.direct_clut_load = {clut_version_, direct.Take()};
  return OkStatus();
}

Status ItpFrameBuilder::BuildCopyShadowTransaction(FrameConfiguration& config) const {
  TransactionBuilder io = MakeTriggered(client_, itp::GetPacingEvents(chip_revision_).frame_end,
                                        itp::kCopyShadowSuccessEvent, itp::kCopyShadowErrorEvent);
  core_->AppendCopyShadowEntries(io);
  ASSIGN_OR_RETURN(config.copy_shadow, io.Build());
  return OkStatus();
}

Status ItpFrameBuilder::BuildOneShotTransaction(const ItpFrame& frame, FrameConfiguration& config) const {
  const bool secure = static_cast<bool>(config.context->secure_itp_session);
  TransactionBuilder io(client_);
  io.SetEmitSuccessEventId(itp::kOneShotSuccessEvent)
      .SetEmitErrorEventId(itp::kOneShotErrorEvent)
      .Reserve(kOneShotEntries);
  RETURN_IF_ERROR(itsc_.Configure(
      {config.in_images.front()->GetSize(), config.crop, config.votf_output_enabled, secure, config.out_images},
      *client_, io, frame.dump));
  if (!config.register_dumps.empty()) EnableCrc(chip_revision_, io);
  core_->ConfigureOtf(frame.settings.noise_reduction_mode == ProcessingMode::kOff, io);
  core_->ConfigureBatch(config.in_images.size(), secure, io);
  ASSIGN_OR_RETURN(config.one_shot, io.Build());
  return OkStatus();
}

}  // namespace rezaz
