#include "encode/interface/create_encode_factory.h"

#include "capability/encodepath/cap_register_factory.h"
#include "capability/encodepath/kex_record_factory.h"
#include "core/make.h"
#include "encode/interface/encode_command_factory.h"
#include "encode/interface/external_encoder_factory.h"
#include "encode/kex/interface/kex_h264_factory.h"
#include "encode/xep/interface/legacy_hevc_factory.h"
#include "encode/xep/interface/xep_analysis_factory.h"
#include "encode/xep/interface/xep_h264_factory.h"
#include "encode/xep/interface/xep_hevc_factory.h"
#include "encode/xep/interface/xep_library_factory.h"

namespace roz {

namespace {

using Factory = std::unique_ptr<EncodeInterfaceFactory>;

template <typename T>
Factory MakeFactory() {
  return Make<T>();
}

struct FactoryRow {
  u32 typeCode;
  bool onlyDirect3D11;
  Factory (*create)();
};

constexpr FactoryRow kFactories[] = {
    {1, false, MakeFactory<XepLibraryFactory>},
    {101, false, MakeFactory<KexH264Factory>},
    {102, false, MakeFactory<XepHevcFactory>},
    {103, false, MakeFactory<XepH264Factory>},
    {104, false, MakeFactory<EncodeCommandFactory>},
    {105, true, CreateKexRecordFactory},
    {106, false, MakeFactory<LegacyHevcFactory>},
    {107, true, CreateCapRegisterFactory},
    {108, false, MakeFactory<XepAnalysisFactory>},
    {201, false, MakeFactory<ExternalEncoderFactory>},
};

}  // namespace

std::unique_ptr<EncodeInterfaceFactory> CreateEncodeInterfaceFactory(u32 typeCode,
                                                                     bool isDirect3D11) {
  for (const FactoryRow& row : kFactories) {
    if (row.typeCode != typeCode) continue;
    return row.onlyDirect3D11 && !isDirect3D11 ? nullptr : row.create();
  }
  return nullptr;
}

}  // namespace roz
