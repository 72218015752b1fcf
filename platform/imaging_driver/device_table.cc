#include "platform/imaging_driver/device_table.h"

#include <utility>

#include "platform/imaging_driver/models/csi.h"
#include "platform/imaging_driver/models/eeprom.h"
#include "platform/imaging_driver/models/gdc.h"
#include "platform/imaging_driver/models/ipp.h"
#include "platform/imaging_driver/models/itp.h"
#include "platform/imaging_driver/models/pdp.h"
#include "platform/imaging_driver/models/scaler.h"
#include "platform/imaging_driver/models/sensor.h"
#include "platform/imaging_driver/models/test_source.h"
#include "platform/imaging_driver/models/votf.h"
#include "platform/imaging_driver/models/z3aa/z3aa.h"
#include "platform/imaging_driver/models/ztnr_align.h"
#include "platform/imaging_driver/models/ztnr_merge.h"

namespace imaging_driver {
namespace {

// To give a device behaviour, end its row with MakeModel<ItsModel>. A model that serves several rows learns which one
// it is from its host's description.
std::vector<DeviceRow> ChipRows() {
  using enum DeviceType;
  return {
      {{"top", 0, kTop}},
      {{"csi",
        1,
        kBlock,
        {"csis_link0", "csis_link1", "csis_link2", "csis_link3", "csis_link4", "csis_link5", "csis_link6", "csis_link7",
         "csis_ebuf", "csis_dma", "csis_phy", "csis_sysreg"}},
       MakeModel<CsiModel>},
      {{"pdp", 2, kBlock, {"pdp_core0", "pdp_core1", "pdp_core2", "pdp_glue", "@z3aa:1", "@ipp:0", "@ipp:1", "@ipp:2"}},
       MakeModel<PdpModel>},
      {{"ipp", 3, kBlock, {"ipp_core0", "ipp_core1", "ipp_core2"}}, MakeModel<IppModel>},
      {{"z3aa", 4, kBlock, {"z3aa", "z3aa_system", "z3aa_line_buffers"}}, MakeModel<Z3aaModel>},
      {{"itp", 5, kBlock, {"itp", "dns", "itsc", "dns_glue", "itp_ssmt"}}, MakeModel<ItpModel>},
      {{"ztnr-align", 6, kBlock, {"ztnr_align"}}, MakeModel<ZtnrAlignModel>},
      {{"ztnr-merge",
        7,
        kBlock,
        {"ztnr_merge", "tnr_ssmt0", "tnr_ssmt1", "tnr_ssmt2", "tnr_ssmt3", "tnr_ssmt4", "tnr_ssmt5", "tnr_ssmt6",
         "tnr_ssmt7", "tnr_ssmt8", "TNR_SYSREG"}},
       MakeModel<ZtnrMergeModel>},
      {{"mcsc", 8, kBlock, {"mcsc", "mcsc_ssmt"}}, MakeModel<ScalerModel>},
      {{"scsc", 9, kBlock, {"scsc", "scsc_ssmt"}}, MakeModel<ScalerModel>},
      {{"gdc0", 10, kBlock, {"gdc", "gdc_ssmt"}}, MakeModel<GdcModel>},
      {{"gdc1", 11, kBlock, {"gdc", "gdc_ssmt"}}, MakeModel<GdcModel>},
      {{"votf", 12, kBlock, {"csis", "pdp", "dns", "tnr", "itsc", "mcsc", "gdc0", "gdc1", "scsc"}},
       MakeModel<VotfModel>},
      {{"slc", 13, kCache}},
      {{"dpm", 14, kPower}},
      {{"test", 15, kI2c, {"i2c"}}, MakeModel<TestSourceModel>},
  };
}

}  // namespace

std::vector<DeviceRow> DeviceTable(const ProductHardware* product) {
  constexpr uint32_t kFirstProductId = 32;
  std::vector<DeviceRow> rows = ChipRows();
  if (product == nullptr) return rows;
  uint32_t id = kFirstProductId;
  const auto add = [&](std::string_view name, DeviceType type, std::string block, auto make_model) {
    rows.push_back({{std::string(name), id++, type, {std::move(block)}}, make_model});
  };
  for (const CameraModuleSpec& module : product->modules)
    add(module.sensor, DeviceType::kI2c, "i2c", MakeModel<SensorModel>);
  for (const CameraModuleSpec& module : product->modules)
    add(module.eeprom, DeviceType::kI2c, "i2c", MakeModel<EepromModel>);
  for (const Peripheral& part : product->peripherals) add(part.name, DeviceType::kBlock, "registers", part.make_model);
  return rows;
}

}  // namespace imaging_driver
