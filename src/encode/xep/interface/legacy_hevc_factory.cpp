#include "encode/xep/interface/legacy_hevc_factory.h"

#include "core/make.h"
#include "encode/xep/interface/legacy_hevc_session_handle.h"
#include "encode/xep/property/legacy_hevc_properties.h"

namespace roz {

namespace {

using enum PropertyCommand;
constexpr PropertyCommand kCommands[] = {QueryVersion,
                                         CreateSession,
                                         SetSessionState,
                                         GetProperty,
                                         SetProperty,
                                         GetPropertyRange,
                                         GetPropertyValueList,
                                         IsPropertySupported,
                                         SetPreset,
                                         Unsupported,
                                         GetVps,
                                         GetSps,
                                         GetPps,
                                         SubmitPicture,
                                         QueryOutput,
                                         DestroySession};

// In the order of LegacyHevcSessionHandle::QueryOutput.
constexpr OutputProperty kOutputs[] = {{96, ValueType::Unsigned},  {97, ValueType::Unsigned2},
                                       {98, ValueType::Unsigned},  {99, ValueType::Bool},
                                       {100, ValueType::Bool},     {101, ValueType::Unsigned},
                                       {102, ValueType::Signed},   {103, ValueType::Unsigned},
                                       {104, ValueType::Unsigned}, {109, ValueType::Unsigned}};

constexpr u8 kInstances[] = {0, 0, 1, 0};

const PropertyInterface kInterface = {.version = {.minor = 7, .major = 4},
                                      .commands = kCommands,
                                      .idCount = ~0u,
                                      .outputs = kOutputs,
                                      .instances = kInstances,
                                      .create = []() -> std::unique_ptr<PropertySessionHandle> {
                                        return Make<LegacyHevcSessionHandle>();
                                      }};

struct PresetRow {
  XepPropertyId id;
  ValueType type;
  u32 fast, fastSmall;  // of pictures up to 480 rows
  u32 good;
};

using enum LegacyHevcProperty::Id;
constexpr ValueType kBool = ValueType::Bool, kWord = ValueType::Unsigned;

// clang-format off
constexpr PresetRow kPresets[] = {
    {EncodeConfigMode,   kWord, 2, 2, 2},
    {EncodeConfigFlag,   kBool, 0, 0, 0},
    {CodingToolFlagC,    kBool, 1, 1, 1},
    {CodingToolFlagD,    kBool, 1, 1, 1},
    {EncodeConfigFlagE,  kBool, 1, 1, 1},
    {EncodeConfigFlagF,  kBool, 1, 1, 1},
    {EncodeConfigFlagG,  kBool, 1, 1, 1},
    {ConfigPair1A,       kWord, 4, 8, 4},
    {ConfigPair1B,       kWord, 4, 8, 4},
    {ConfigPair2A,       kWord, 12, 8, 8},
    {ConfigPair2B,       kWord, 12, 8, 8},
    {ConfigPair4A,       kWord, 32, 16, 32},
    {ConfigPair4B,       kWord, 32, 16, 32},
    {ConfigPair3A,       kWord, 16, 8, 12},
    {ConfigPair3B,       kWord, 16, 8, 12},
    {EncodeConfigSelect, kWord, 2, 2, 2},
    {ConfigRangeValueB,  kWord, 240, 240, 255},
    {ConfigRangeValueC,  kWord, 240, 240, 240},
    {ConfigRangeValueD,  kWord, 240, 240, 240},
    {ConfigRangeValueE,  kWord, 0, 0, 255},
    {EncodeConfigFlagH,  kBool, 0, 0, 0},
    {EncodeConfigFlagI,  kBool, 0, 0, 0},
    {EncodeConfigFlagJ,  kBool, 0, 0, 1},
    {EncodeConfigFlagK,  kBool, 0, 0, 0},
    {EncodeConfigFlagL,  kBool, 0, 0, 0},
    {EncodeConfigFlagM,  kBool, 0, 1, 0}};
// clang-format on

EncodeStatus Set(XepSession& session, XepPropertyId id, ValueType type, u32 word) {
  const XepTypedValue value = {.type = type, .word = word};
  return session.SetPropertyValue(id, &value);
}

}  // namespace

LegacyHevcFactory::LegacyHevcFactory() : PropertyEncodeFactory(kInterface) {}

EncodeStatus ApplyLegacyHevcPreset(XepSession& session, u32 preset) {
  constexpr u32 kFastest = 0, kFast = 5, kGood = 10, kSmallHeight = 480;
  if (preset != kFastest && preset != kFast && preset != kGood) return kEncodeBadArgument;
  const bool isSmall = preset != kGood && session.ReadProperty(0, PictureHeight) <= kSmallHeight;

  for (const PresetRow& row : kPresets) {
    const u32 word = preset == kGood ? row.good : isSmall ? row.fastSmall : row.fast;
    const EncodeStatus status = Set(session, row.id, row.type, word);
    if (status != kEncodeOk) return status;
  }
  if (!isSmall) return kEncodeOk;
  const EncodeStatus status = Set(session, EncodeConfigFlagN, kBool, 1);
  return status == kEncodeOk ? Set(session, EncodeConfigFlagO, kBool, 1) : status;
}

}  // namespace roz
