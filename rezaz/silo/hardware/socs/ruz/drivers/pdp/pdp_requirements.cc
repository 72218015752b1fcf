/*
 * Writes a routing configuration as one line of name and value pairs for messages;
 * ChoosePdpChannel appends it when a requested core cannot serve a context. A field added to
 * FrontEndRoutingConfig shows up there only if it is added here too.
 */
#include "rezaz/silo/hardware/socs/ruz/drivers/pdp/pdp_requirements.h"

namespace rezaz {

std::ostream& operator<<(std::ostream& out, const FrontEndRoutingConfig& routing) {
  // Scoped enums do not convert to integers by themselves, so each is cast; the log thus shows the
  // values that the registers take.
  const auto number = [](auto value) { return static_cast<uint32_t>(value); };
  return out << "votf_enable:" << routing.votf_enable << ", bayer_size:" << routing.bayer_size
             << ", pd_size:" << routing.pd_size << ", enable_bayer_output_to_ipp:" << routing.enable_bayer_output_to_ipp
             << ", enable_bayer_output_to_z3aa:" << routing.enable_bayer_output_to_z3aa
             << ", enable_pd_output_to_z3aa:" << routing.enable_pd_output_to_z3aa
             << ", enable_pdstats_output_to_wdma:" << routing.enable_pdstats_output_to_wdma
             << ", input_type:" << number(routing.input_type)
             << ", bayer_scaler_type:" << number(routing.bayer_scaler_type)
             << ", lic_configuration:lic_input_context_mode:"
             << number(routing.lic_configuration.lic_input_context_mode)
             << ", lic_input_bit_mode:" << number(routing.lic_configuration.lic_input_bit_mode)
             << ", yext_hdr_mode:" << routing.yext_hdr_mode << ", pdp_channel:" << routing.pdp_channel
             << ", secure_operation_mode:" << routing.secure_operation_mode;
}

}  // namespace rezaz
