/*
 * Takes the controller from named records to the parsed debug message, through its base interface.
 * Put hands over one record and returns the status, and what it writes gathers in bundle_ until
 * Fill serializes and parses it. Translator records copy from tuning_ during Put, so AddTuning has
 * to come first. For node records a failed fill is only logged and Put still returns OK, so those
 * checks rest on the message's content.
 */
#include "rezaz_iq/cam_data_dump/ruz_cam_data_dump_controller.h"

#include <gmock/gmock.h>

#include "rezaz/api/test_support/status_matchers.h"
#include "rezaz_iq/cam_data_dump/cam_data_dump_utils.h"
#include "rezaz_iq/z3_shared/isp_lsc_tuning_block.h"

namespace rezaz {
namespace {

namespace soc = zeruzeve::brackenfold;
using testing::ElementsAre;
using testing::HasSubstr;

class RuzCamDataDumpControllerTest : public testing::Test {
 protected:
  // With a span of one record, an error belongs to that record. The controller ignores the last
  // argument; the exposure it looks at is the record's own.
  Status Put(const NamedTuningRecord& record) {
    return controller_->DeprecatedGenerateSerializedTuningData({&record, 1}, &bundle_, 0);
  }
  // Record cannot be deduced from its nested Inputs and is named at the call. The braces there
  // then initialize Inputs by field name.
  template <typename Record>
  Status Put(typename Record::Inputs inputs = {}) {
    return Put(MakeTuningRecord<Record>(tuning_, std::move(inputs)));
  }
  template <typename Tuning>
  void AddTuning() {
    Tuning tuning;
    // A set field tells a copied tuning from a message that was merely created.
    tuning.set_enable(true);
    tuning_->AddBlock(MakeTuningBlock(std::move(tuning)));
  }

  zeruzeve::TuningDebugMetadata Fill() {
    zeruzeve::TuningDebugMetadata record;
    EXPECT_TRUE(record.ParseFromString(bundle_.Fill(0)));
    return record;
  }

  const std::shared_ptr<CamDataDumpController> controller_ = MakeRuzCamDataDumpController();
  const std::shared_ptr<TuningBundle> tuning_ = std::make_shared<TuningBundle>();
  TuningDebugBundleFiller bundle_;
};

TEST_F(RuzCamDataDumpControllerTest, RecordsTheInputsOfTranslations) {
  // CopyTuning fails on a missing block, so the blocks that the records below need go in first.
  // LscOpaqueMetadata is the exception and gets none.
  AddTuning<soc::BlcTuning>();
  AddTuning<soc::ZtnrTuning>();
  AddTuning<soc::GammaTuning>();
  AddTuning<soc::RgbYuvConversionTuning>();
  EXPECT_OK(Put<BlcOpaqueMetadata>({.bayer_pattern = zeruzeve::GRBG, .sensor_bit_depth = 10, .digital_gain = 1.5f}));
  // Only 0 and 1 have a format of their own, so 2 has to come out as INVALID_YUV_DATA_FORMAT.
  EXPECT_OK(Put<CscOpaqueMetadata>({.rgb2yuv_output_bit_depth = 8, .yuv_format = 2}));
  EXPECT_OK(Put<LscOpaqueMetadata>({.sensor_width = 4032}));  // with no tuning anywhere
  // All four go into one message.
  EXPECT_OK(Put<ZtnrGpyrOpaqueMetadata>({.pre_scaler_crop = Rect(4, 6, 104, 86)}));
  EXPECT_OK(Put<ZtnrNmapOpaqueMetadata>({.wb = WhiteBalanceGainArray{2, 1, 1, 3}, .noise_model = {0.5, 0.25}}));
  EXPECT_OK(Put<ZtnrAlignOpaqueMetadata>({.global_motion_vector = Point{3, -2}}));
  EXPECT_OK(Put<ZtnrMergeOpaqueMetadata>({.brightness_converging_frame_count = 5}));

  // Kept by value: the accessor returns a reference into the record that Fill returned, and that
  // temporary is gone after this statement.
  const zeruzeve::OnlineTranslatorInputs inputs = Fill().translator_inputs();
  EXPECT_TRUE(inputs.blc().tuning().enable());
  EXPECT_EQ(inputs.blc().bayer_pattern(), zeruzeve::GRBG);
  EXPECT_EQ(inputs.blc().sensor_bit_depth(), 10);
  EXPECT_EQ(inputs.blc().digital_gain(), 1.5f);
  EXPECT_EQ(inputs.csc().rgb2yuv_output_bit_depth(), 8);
  EXPECT_EQ(inputs.csc().yuv_format(), zeruzeve::CscOnlineTranslatorInputs::INVALID_YUV_DATA_FORMAT);
  EXPECT_EQ(inputs.lsc().sensor_width(), 4032);
  EXPECT_FALSE(inputs.lsc().has_tuning());
  EXPECT_EQ(inputs.ztnr().gpyr().pre_scaler_crop().left(), 4);
  // Rect takes edges and the message holds a size: 104 - 4 = 100.
  EXPECT_EQ(inputs.ztnr().gpyr().pre_scaler_crop().width(), 100);
  EXPECT_TRUE(inputs.ztnr().nmap().gamma().enable());
  EXPECT_THAT(inputs.ztnr().nmap().wb().dynamic_param().wb_gains(), ElementsAre(2, 1, 1, 3));
  EXPECT_THAT(inputs.ztnr().nmap().noise_model(), ElementsAre(0.5, 0.25));
  // The align record was put without a frame count, which is written as -1. The merge record had
  // 5, so its is_brightness_changing is true.
  EXPECT_EQ(inputs.ztnr().align().brightness_converging_frame_count(), -1);
  EXPECT_EQ(inputs.ztnr().align().global_motion_vector().y(), -2);
  EXPECT_TRUE(inputs.ztnr().merge().is_brightness_changing());
}

TEST_F(RuzCamDataDumpControllerTest, RefusesWhatItCannotRecord) {
  // No tuning was added in this test, so the copy of the block fails.
  EXPECT_THAT(Put<DmscOpaqueMetadata>(), StatusIs(StatusCode::kInvalidArgument, HasSubstr("DmscTuning is a nullptr.")));
  EXPECT_THAT(Put({std::string(DmscOpaqueMetadata::kName), nullptr}),
              StatusIs(StatusCode::kInvalidArgument, HasSubstr("can't parse DmscOpaqueMetadata.")));
  // The bundle knows this block, but no translator row has its name. The row is looked up before
  // the data is checked, so the null pointer does not matter.
  EXPECT_THAT(Put({"YuvNrTuning", nullptr}), StatusIs(StatusCode::kUnimplemented, HasSubstr("YuvNrTuning")));
  EXPECT_OK(Put({"AutoWhiteBalanceDebugBlob", nullptr}));
}

TEST_F(RuzCamDataDumpControllerTest, RecordsWhatTheNodesFoundOut) {
  SensorConfigMetadata sensor;
  sensor.size = {4032, 3024};
  sensor.analog_gain = 2.5;
  sensor.color_filter_arrangement = ColorFilterArrangement::kGrbg;
  SensorOutputMetadata output;
  const auto put = [&](std::string_view name, auto record, uint32_t exposure_type = 0) {
    // The shared pointer is made for the record's concrete type, which the controller's
    // dynamic_cast needs to find again.
    EXPECT_OK(Put({std::string(name), std::make_shared<decltype(record)>(std::move(record)), exposure_type})) << name;
  };
  put("SensorConfig", sensor);
  put("SensorOutput", output);
  output.exposure_type = 2;
  put("SensorOutput", output, 2);  // another exposure's, which this record leaves out

  ScalerSettingMetadata scaler;
  // Crops, output sizes and formats belong together by index, here two of each.
  scaler.crops = {Rect(0, 0, 640, 480), Rect(2, 2, 322, 242)};
  scaler.output_sizes = {{640, 480}, {160, 120}};
  scaler.formats = {7, 8};
  put("FinalScalerSetting", scaler);
  // Without this name the setting is expected in scaler_settings, with it in zse_settings.
  scaler.name = "tovu-zse";
  put("FinalScalerSetting", scaler);
  put("RawToYuvScalerSetting", scaler);
  // Leaves two crops and two sizes with a single format.
  scaler.formats.pop_back();
  put("RawToYuvScalerSetting", scaler);  // logged and left out

  MurNodeDataMetadata node_data;
  const double values[] = {0.5, 1.5};
  const auto* const bytes = reinterpret_cast<const std::byte*>(values);
  // An item holds raw bytes, 16 for the two doubles. The last one has a count of 0 and is expected
  // to be left out, so three items give two outputs.
  node_data.items = {{6, MetadataType::Double, 2, {bytes, bytes + sizeof(values)}},
                     {58, MetadataType::Byte, 1, {std::byte{200}}},
                     {59, MetadataType::Byte, 0, {}}};
  put("ElectronicImageStabilization", node_data);

  const zeruzeve::TuningDebugMetadata record = Fill();
  EXPECT_EQ(record.sensor_config().sensor_width(), 4032);
  EXPECT_EQ(record.sensor_config().bayer_pattern(), zeruzeve::GRBG);
  EXPECT_EQ(record.sensor_config().sensor_analog_gain_high_precision(), 2.5);
  // Comes from the first record, whose field kept its default; the one with 2 did not replace it.
  EXPECT_EQ(record.sensor_output().exposure_type(), 1);
  EXPECT_EQ(record.offline_inputs().scaler_settings(0).scaler_modes(1).crop().width(), 320);
  EXPECT_TRUE(record.offline_inputs().scaler_settings(0).has_djag_mode());
  EXPECT_TRUE(record.offline_inputs().zse_settings(0).has_trsr_mode());
  // The first size of the complete setting, 640 by 480. The incomplete one put after it changed
  // nothing here.
  EXPECT_EQ(record.offline_inputs().pre_scaler_mode().output_resolution().height(), 480);
  ASSERT_EQ(record.eis_mur_node_data().eis_mur_node_outputs_size(), 2);
  // The doubles arrive as floats; 0.5 and 1.5 are exact in both.
  EXPECT_THAT(record.eis_mur_node_data().eis_mur_node_outputs(0).float_array().values(), ElementsAre(0.5f, 1.5f));
  EXPECT_EQ(record.eis_mur_node_data().eis_mur_node_outputs(1).uint32_value(), 200);
}

}  // namespace
}  // namespace rezaz
