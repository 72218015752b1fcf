// Writes calibration records as files for people to read. Each function replaces the file at a path of the device.
#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "rezaz/api/calibration_data/calibration_data.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/util/containers.h"

namespace rezaz {

// `title` is the name of the module. InvalidArgument when the file cannot be written.
Status DumpAutoFocusCalibration(const AutoFocusCalibration& record, std::string_view title, std::string_view path);
Status DumpPdafCalibration(const PdafCalibration& record, std::string_view title, std::string_view path);
Status DumpWhiteBalanceCalibration(const std::vector<WhiteBalanceCalibration>& entries, std::string_view title,
                                   std::string_view path);
Status DumpLensShadingCalibration(const LensShadingCalibration& record, std::string_view title, std::string_view path);
Status DumpLensDistortionCalibration(const LensDistortionCalibration& record, std::string_view title,
                                     std::string_view path);
Status DumpQscCalibration(const QscCalibration& record, std::string_view title, std::string_view path);
Status DumpDarkShadingCalibration(const DarkShadingCalibration& record, std::string_view title, std::string_view path);
Status DumpDpcCalibration(const StaticDpcCalibration& record, std::string_view title, std::string_view path);
Status DumpOisSensitivity(const OisCodePerDegreeCalibration& record, std::string_view title, std::string_view path);
Status DumpAmberlynCalibration(const AmberlynCalibration& record, std::string_view title, std::string_view path);

// These two write the bytes as they are.
Status DumpGeoCalibration(const GeoCalibration& record, std::string_view title, std::string_view path);
Status DumpRawEepromData(const Span<const uint8_t>& bytes, std::string_view title, std::string_view path);

}  // namespace rezaz
