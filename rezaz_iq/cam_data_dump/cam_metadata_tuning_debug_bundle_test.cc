/*
 * Checks that TuningDebugBundleFiller puts block messages requested by name, and typed entries
 * appended by dump type, into the right fields of one TuningDebugMetadata record. The tests write
 * into a filler and then have FillRecord serialize and parse the result, so they look at what a
 * reader of the dump would get. Two helpers work by reflection: Mark makes a payload non-empty,
 * and Contains looks for it throughout the parsed record, which spares a written-out path per
 * type. A filler gathers data across calls, and an entry's exposure decides which Fill takes it.
 */
#include "rezaz/api/controllers/cam_data_dump/cam_metadata_tuning_debug_bundle.h"

#include <gmock/gmock.h>
#include <google/protobuf/util/message_differencer.h>

#include "rezaz/api/test_support/log_capture.h"
#include "rezaz_iq/z3_shared/protos/debug/tuning_debug_metadata.pb.h"

namespace rezaz {
namespace {

namespace z = zeruzeve;
using google::protobuf::FieldDescriptor;
using google::protobuf::Message;
using testing::HasSubstr;

// The names that GetOrCreateTuningMetadata has to accept. The first test compares their number,
// 40, with the number of fields they set, so a name listed twice, or two names that lead to one
// field, would fail it.
constexpr std::string_view kBlockNames[] = {"BlcTuning",
                                            "ByrDnsTuning",
                                            "ComputeGlobalMotionTuning",
                                            "ClutTuning",
                                            "DecompSignalNoiseReductionTuning",
                                            "DgTuningName",
                                            "DisparityTuning",
                                            "DmscTuning",
                                            "DpcTuning",
                                            "EdgedetTuning",
                                            "GammaTuning",
                                            "Gatmv2Tuning",
                                            "GreenImbalanceTuning",
                                            "ZtnrSharpenerTuning",
                                            "ZtnrTuning",
                                            "HfDecompTuning",
                                            "HfRecompTuning",
                                            "HlrTuning",
                                            "HqdnsTuning",
                                            "LinearizationTuning",
                                            "LscStatsTuning",
                                            "LscTuning",
                                            "LtmGamma",
                                            "LtmTuning",
                                            "NfltrTuning",
                                            "NsmixTuning",
                                            "PrcTuning",
                                            "RgbDg",
                                            "RgbpGtmTuning",
                                            "RgbYuvConversionTuning",
                                            "SensorGammaTuning",
                                            "SharpTuning",
                                            "ZavavTuning",
                                            "SkindTuning",
                                            "SnaddTuning",
                                            "StkTuning",
                                            "SwPostSharpenTuning",
                                            "YuvNrTuning",
                                            "YuvpInvCcm",
                                            "YuvSharpEnhancerTuning"};

// Serializes the filler for one exposure and parses the bytes back. A parse failure is reported
// through EXPECT because gtest's ASSERT macros need a function that returns void.
z::TuningDebugMetadata FillRecord(TuningDebugBundleFiller& filler, int32_t exposure_type = 0) {
  z::TuningDebugMetadata record;
  EXPECT_TRUE(record.ParseFromString(filler.Fill(exposure_type)));
  return record;
}

// Wraps an empty payload with the dump type and exposure that the filler goes by. Nothing here
// ties Proto to the dump type; the caller has to pair them, as 0x129 with
// RgbDgOnlineTranslatorInputs.
template <typename Proto>
std::shared_ptr<TuningMetadataHolder<Proto>> MakeEntry(uint32_t dump_type, int32_t exposure = 0) {
  return std::make_shared<TuningMetadataHolder<Proto>>(dump_type, exposure);
}

// ListFields reports only what is set. A submessage counts once it is present, even with nothing
// in it.
int CountFields(const Message& message) {
  std::vector<const FieldDescriptor*> present;
  message.GetReflection()->ListFields(message, &present);
  return static_cast<int>(present.size());
}

// Sets the first number or message of a message, and of that one.
void Mark(Message& message) {
  // A payload with nothing set could not be told from an empty message of its type. So this goes
  // through the fields in declaration order, stops at the first one it can set, and descends
  // through messages until it reaches a scalar.
  const auto* const reflection = message.GetReflection();
  for (int i = 0; i < message.GetDescriptor()->field_count(); ++i) {
    const FieldDescriptor* const field = message.GetDescriptor()->field(i);
    // Repeated scalars are passed over. A repeated message field gets one new element, and the
    // marking goes on inside it.
    if (field->is_repeated()) {
      if (field->cpp_type() != FieldDescriptor::CPPTYPE_MESSAGE) continue;
      return Mark(*reflection->AddMessage(&message, field));
    }
    // For a type without a case, such as string, double or uint32, the break leaves only the
    // switch and the loop tries the next field. With a string followed by a bool, the bool is set.
    // If no field fits, the message stays as it was.
    switch (field->cpp_type()) {
      case FieldDescriptor::CPPTYPE_MESSAGE: return Mark(*reflection->MutableMessage(&message, field));
      // The values differ from zero on purpose of presence: a field without presence that holds
      // zero is neither serialized nor listed by ListFields.
      case FieldDescriptor::CPPTYPE_INT32: return reflection->SetInt32(&message, field, 7);
      case FieldDescriptor::CPPTYPE_INT64: return reflection->SetInt64(&message, field, 7);
      case FieldDescriptor::CPPTYPE_FLOAT: return reflection->SetFloat(&message, field, 7);
      case FieldDescriptor::CPPTYPE_BOOL: return reflection->SetBool(&message, field, true);
      case FieldDescriptor::CPPTYPE_ENUM: return reflection->SetEnumValue(&message, field, 1);
      default: break;
    }
  }
}

// Depth-first search for a submessage equal to the needle. Where the types agree, the comparison
// settles that branch and the search goes no deeper there.
bool Contains(const Message& haystack, const Message& needle) {
  if (haystack.GetDescriptor() == needle.GetDescriptor()) {
    return google::protobuf::util::MessageDifferencer::Equals(haystack, needle);
  }
  std::vector<const FieldDescriptor*> present;
  const auto* const reflection = haystack.GetReflection();
  // Only fields that are set come back, so the recursion ends with the messages actually present
  // and does not wander into default instances.
  reflection->ListFields(haystack, &present);
  for (const FieldDescriptor* const field : present) {
    if (field->cpp_type() != FieldDescriptor::CPPTYPE_MESSAGE) continue;
    // A singular field passes through the same loop once. FieldSize may be called only for a
    // repeated field, hence the test before it.
    const int count = field->is_repeated() ? reflection->FieldSize(haystack, field) : 1;
    for (int i = 0; i < count; ++i) {
      if (Contains(field->is_repeated() ? reflection->GetRepeatedMessage(haystack, field, i)
                                        : reflection->GetMessage(haystack, field),
                   needle)) {
        return true;
      }
    }
  }
  return false;
}

template <typename Proto>
void ExpectEntryArrives(uint32_t dump_type) {
  const auto entry = MakeEntry<Proto>(dump_type);
  Mark(entry->payload);
  // A new filler for each type, so that nothing left by another entry can satisfy the search.
  // Entry and record both use the default exposure 0; if they differed, the entry would be left
  // out.
  TuningDebugBundleFiller filler;
  filler.AppendMetadata({entry}, "test");
  const z::TuningDebugMetadata record = FillRecord(filler);
  // Some types are spread over the record, or only a part of them goes there.
  const bool is_part = dump_type == 0x102 || dump_type == 0x114 || dump_type == 0x116 || dump_type >= 0x144;
  // For the partial types it is enough that the record is not empty, which means something because
  // the filler held nothing but this entry. The others must be found whole, equal to the payload.
  EXPECT_TRUE(is_part ? record.ByteSizeLong() > 0 : Contains(record, entry->payload)) << std::hex << dump_type;
}

// In the order of their dump types.
template <typename... Protos>
void ExpectEntriesArrive(uint32_t first_dump_type) {
  // The comma fold runs from left to right, so the types get consecutive numbers. Starting at
  // 0x100, the 42nd type in the test below, RgbDgOnlineTranslatorInputs, is checked as 0x129 and
  // the last of the 72 as 0x147. Adding or removing a type in the middle shifts those after it.
  uint32_t dump_type = first_dump_type;
  (ExpectEntryArrives<Protos>(dump_type++), ...);
}

TEST(TuningDebugBundleFillerTest, EveryBlockAndEveryEntryHasItsPlace) {
  TuningDebugBundleFiller filler;
  // ASSERT ends the test at the first name without a place, since the count below could not come
  // out right after that.
  for (const std::string_view name : kBlockNames) ASSERT_NE(filler.GetOrCreateTuningMetadata(name), nullptr) << name;
  const z::TuningDebugMetadata record = FillRecord(filler);
  // The blocks are divided between these two messages. Nothing was written into them, so their
  // presence alone makes them count, and the sum is 40 only if each name has a field to itself.
  EXPECT_EQ(CountFields(record.translator_inputs()) + CountFields(record.controller_inputs()), std::size(kBlockNames));

  // The position in this list decides the dump type, so repeated types have to stay:
  // TnrOnlineTranslatorInputs stands at 0x102, 0x114, 0x115, 0x116 and 0x125.
  ExpectEntriesArrive<
      z::LtmControllerInputs, z::FeGtmOnlineTranslatorInputs, z::TnrOnlineTranslatorInputs,
      z::MsaOnlineTranslatorInputs, z::MsaOnlineTranslatorInputs, z::ZseEjrTrsrOnlineTranslatorInputs,
      z::ZseOutputFormatterOnlineTranslatorInputs, z::ZtnrSegmentationInputs, z::MlAlignerInputs,
      z::MotionRefinementInputs, z::MotionRefinementInputs, z::brackenfold::CcmTuning,
      z::CompandingLutOnlineTranslatorInputs, z::DemosaicOnlineTranslatorInputs, z::DitherOnlineTranslatorInputs,
      z::BeBayerOnlineTranslatorInputs, z::NoiseProfileOnlineTranslatorInputs, z::Roi, z::RnrOnlineTranslatorInputs,
      z::RnrNoiseAddOnlineTranslatorInputs, z::TnrOnlineTranslatorInputs, z::TnrOnlineTranslatorInputs,
      z::TnrOnlineTranslatorInputs, z::ColorLutOnlineTranslatorInputs,
      z::ColorSpaceOnlineTranslatorInputs::BeYuvLfClutCscInputs, z::DitherOnlineTranslatorInputs,
      z::GuidedUpsampleOnlineTranslatorInputs, z::brackenfold::CcmTuning, z::DitherOnlineTranslatorInputs,
      z::LceOnlineTranslatorInputs, z::LfnrOnlineTranslatorInputs, z::LtmOnlineTranslatorInputs,
      z::ColorSpaceOnlineTranslatorInputs::CscCommonInputs,
      z::ColorSpaceOnlineTranslatorInputs::BeYuvLfRgbGammaOnlineTranslatorInputs, z::SharpenerOnlineTranslatorInputs,
      z::CompandingLutOnlineTranslatorInputs, z::InvGammaScaleOnlineTranslatorInputs, z::TnrOnlineTranslatorInputs,
      z::QuadHdrOnlineTranslatorInputs, z::SemanticGuOnlineTranslatorInputs, z::BlcDgOnlineTranslatorInputs,
      z::RgbDgOnlineTranslatorInputs, z::GreenDemosaicOnlineTranslatorInputs, z::HdrStatsOnlineTranslatorInputs,
      z::HlrOnlineTranslatorInputs, z::LinearizationOnlineTranslatorInputs, z::RemosaicOnlineTranslatorInputs,
      z::CompandingLutOnlineTranslatorInputs, z::CompandingLutOnlineTranslatorInputs, z::DpcGibOnlineTranslatorInputs,
      z::DitherOnlineTranslatorInputs, z::LscStatsOnlineTranslatorInputs, z::LscOnlineTranslatorInputs,
      z::GaussianLayerOnlineTranslatorInputs, z::AlignmentFormatterOnlineTranslatorInputs,
      z::DemosaicOnlineTranslatorInputs, z::ScalerMode, z::ScalerMode, z::ZseScalerSetting, z::ZweWarpSetting,
      z::ImageResolution, z::ScalerMode, z::LscOisCompensationData, z::LscTuning, z::LtmToneAdjustmentControllerInputs,
      z::LtmPostProcessingControllerInputs, z::TnrGpyrGmvSettings, z::JpegCompressorData, z::ScalerNodeMetadata,
      z::MeshWarpNodeMetadata, z::TnrAlignNodeMetadata, z::TnrAlignNodeMetadata>(0x100);
}

TEST(TuningDebugBundleFillerTest, OnlyBlocksAreMadeByName) {
  TuningDebugBundleFiller filler;
  EXPECT_EQ(filler.Fill(0), "");
  EXPECT_EQ(filler.GetOrCreateTuningMetadata("LtmDeltaYTuning"), nullptr);
  // Refused here, although the next test gets this message through GetOrCreateMetadataProto: it is
  // a part of the record that contains blocks, not a block.
  EXPECT_EQ(filler.GetOrCreateTuningMetadata("ControllerInputs"), nullptr);
  TuningMetadata* const ltm = filler.GetOrCreateTuningMetadata("LtmTuning");
  // The same holder comes back the second time, so several writers of one block add to one
  // message.
  EXPECT_EQ(filler.GetOrCreateTuningMetadata("LtmTuning"), ltm);
}

TEST(TuningDebugBundleFillerTest, LaterPartsAddToTheRecordOrReplaceInIt) {
  TuningDebugBundleFiller filler;
  // Whatever the order of the names, the field within "ControllerInputs" survives it.
  filler.GetOrCreateMetadataProto<z::SwPostSharpenInputs>("SwPostSharpenTuning")->set_input_tet(3);
  filler.GetOrCreateMetadataProto<z::RezazControllerInputs>("ControllerInputs")->mutable_davad()->set_image_width(5);
  // The entry with dump type 0x129 sets the same field below. It has to win, so the record shows 2
  // and not 1.
  filler.GetOrCreateMetadataProto<z::RgbDgOnlineTranslatorInputs>("RgbDg")->set_gain(1);
  // The entry with dump type 1 adds a second point. This field is repeated, so the later one joins
  // the earlier one where the gain above is replaced.
  filler.GetOrCreateMetadataProto<z::TuningPoint>("TuningPoint");

  const auto gain = MakeEntry<z::RgbDgOnlineTranslatorInputs>(0x129);
  gain->payload.set_gain(2);
  // Two parts of one message under two dump types. 0x115 is appended before 0x114, and placing
  // merge must not clear the gpyr that is already there.
  const auto tnr = MakeEntry<z::TnrOnlineTranslatorInputs>(0x115);
  tnr->payload.mutable_gpyr()->set_input_tet(4);
  const auto merge = MakeEntry<z::TnrOnlineTranslatorInputs>(0x114);
  merge->payload.mutable_merge()->set_exp_ratio(6);
  // Exposure 2 keeps this entry out of a fill for exposure 0. That is why has_ltm() is false in
  // both rounds and true in the fill at the end.
  const auto long_exposure = MakeEntry<z::LtmControllerInputs>(0x100, /*exposure=*/2);
  const auto core = MakeEntry<z::BackendCoreNodeMetadata>(0x149);
  // This node's data is spread over the record: the resolution is expected under offline_inputs
  // and the lfnr part under translator_inputs.
  core->payload.mutable_back_end_input_resolution()->set_width(640);
  core->payload.mutable_lfnr()->set_total_gain(8);
  const auto nibbe = MakeEntry<z::NibbeParams>(0x14A);
  nibbe->payload.set_type(9);
  // A plain struct as payload, not a proto message. Only the serial number is set, and the product
  // is expected to read "unknown".
  const auto info = MakeEntry<CamDataDumpDeviceInfo>(0);
  info->payload.serial_number = "A1";
  filler.AppendMetadata({gain, tnr, merge, long_exposure, core, nibbe, info, MakeEntry<z::TuningPoint>(1)}, "test");

  for (int round = 0; round < 2; ++round) {  // filling takes nothing away
    const z::TuningDebugMetadata record = FillRecord(filler);
    EXPECT_EQ(record.controller_inputs().sw_post_sharpen().input_tet(), 3);
    EXPECT_EQ(record.controller_inputs().davad().image_width(), 5);
    EXPECT_FALSE(record.controller_inputs().has_ltm());
    EXPECT_EQ(record.translator_inputs().rgb_dg().gain(), 2);
    EXPECT_EQ(record.translator_inputs().tnr().gpyr().input_tet(), 4);
    EXPECT_EQ(record.translator_inputs().tnr().merge().exp_ratio(), 6);
    EXPECT_EQ(record.translator_inputs().lfnr().total_gain(), 8);
    EXPECT_EQ(record.offline_inputs().back_end_input_resolution().width(), 640);
    EXPECT_EQ(record.offline_inputs().nibbe_params().type(), 9);
    EXPECT_EQ(record.device_info().device_serial_number(), "A1");
    EXPECT_EQ(record.device_info().build_info().product(), "unknown");
    // Still 2 in the second round, so a fill does not add its points to the filler itself.
    EXPECT_EQ(record.tuning_point_size(), 2);
  }
  EXPECT_TRUE(FillRecord(filler, /*exposure_type=*/2).controller_inputs().has_ltm());
}

TEST(TuningDebugBundleFillerTest, AnUnknownEntryCostsOnlyItself) {
  TuningDebugBundleFiller filler;
  // 0x148 is one past the last type of the long list above. It stands before the valid entry, so
  // the one point counted below shows that filling went on after the failure.
  filler.AppendMetadata({MakeEntry<z::TuningPoint>(0x148), MakeEntry<z::TuningPoint>(1)}, "test");
  // The capture starts after AppendMetadata, so the message has to come from Fill. An unsupported
  // dump type is reported there and not when the entry is added.
  LogCapture log;
  EXPECT_EQ(FillRecord(filler).tuning_point_size(), 1);
  EXPECT_THAT(log.text(), HasSubstr("Failed to fill bundle tuning debug metadata: FillBundleTuningDebugMetadata: "
                                    "Unsupported metadata dump type 0x148"));
}

}  // namespace
}  // namespace rezaz
