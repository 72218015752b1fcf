#include "rezaz_iq/z3agui/debug_intercept_controller_impl.h"

#include <memory>

#include "rezaz/api/status/status_builder.h"
#include "rezaz_iq/z3_shared/protos/local_tone_mapping_data_v1.pb.h"
#include "rezaz_iq/z3_shared/translator_utils/ltm_data_v1_proto_converter.h"
#include "rezaz_iq/z3agui/intercept_proto.h"

namespace rezaz {

Status DebugInterceptControllerImpl::InterceptLocalToneMappingData(LocalToneMappingDataV1* data,
                                                                   uint32_t frame_number) {
  if (manager_ == nullptr || !CanIntercept(*manager_)) return OkStatus();

  zeruzeve::LocalToneMappingDataV1 message;
  LtmDataV1ToProto(*data, &message);
  if (!InterceptProto(*manager_, InterceptKeyOf(message), message, frame_number)) return OkStatus();

  ASSIGN_OR_RETURN(const std::unique_ptr<LocalToneMappingDataV1> replacement, LtmDataV1FromProto(message));
  *data = *replacement;
  return OkStatus();
}

}  // namespace rezaz
