/*
 * Lists the properties of the analysis session as constant rows, from which BuildPropertyTable can
 * create the session's property objects. A row gives an id, its flags and, depending on its kind,
 * an initial value with a range or a list of accepted values. Two lists also carry a rule that
 * depends on Codec: modes 4 and 5 need H.264, and granularity 4 needs HEVC. The initial codec is
 * H.264, with mode 2 and granularity 1, which both rules accept. A change to the initial codec,
 * mode or granularity therefore has to be checked against those rules as well as against the list
 * itself.
 */
#include "encode/xep/property/analysis_properties.h"

#include "encode/xep/property/property_table.h"

namespace roz {
namespace {

using enum AnalysisProperty::Id;

// clang-format off
constexpr PropertyRow kRows[] = {
    Range(PictureWidth, kStatic, 1920, 192, 4096),
    Range(PictureHeight, kStatic, 1088, 128, 2176),
    List(Granularity, kStatic, 1, {1, 2, 3, 4}).By(XepUnifiedGranularityList),
    List(CodingToolFlags, kStatic, 0, {0, 1, 2}),
    Range(OutputKinds, 0, 0, 0, 15),
    Plain(InputPictureResource, kWholePicture),
    Plain(SecondPictureResource, kWholePicture),
    Plain(OutputBufferResource),
    List(Codec, kStatic, AnalysisProperty::kH264, {AnalysisProperty::kH264, AnalysisProperty::kHevc}),
    Range(Qp, 0, 26, 0, 51),
    List(EncodeConfigMode, kStatic, 2, {0, 2, 1, 3, 4, 5}).By(XepUnifiedModeList),
    Flag(ConstrainedIntraPred, kStatic, false),
    Flag(EncodeConfigFlagM, kStatic, false),
    Flag(AmpEnable, kStatic, true),
    Flag(StrongIntraSmoothing, kStatic, false),
    Flag(EncodeConfigFlag, kStatic, false),
    Flag(EncodeConfigFlagE, kStatic, true),
    Flag(EncodeConfigFlagF, kStatic, true),
    Flag(EncodeConfigFlagG, kStatic, true),
    Range(HevcConfigPair1A, kStatic, 4, 1, 255),
    Range(HevcConfigPair1B, kStatic, 4, 1, 255),
    Range(HevcConfigPair2A, kStatic, 8, 2, 255),
    Range(HevcConfigPair2B, kStatic, 8, 2, 255),
    Range(HevcConfigPair3A, kStatic, 12, 2, 255),
    Range(HevcConfigPair3B, kStatic, 12, 2, 255),
    Range(HevcConfigPair4A, kStatic, 16, 4, 255),
    Range(HevcConfigPair4B, kStatic, 16, 4, 255),
    List(EncodeConfigSelect, kStatic, 2, {2, 1, 0}),
    Range(ConfigRangeValueB, kStatic, 0, 0, 65536),
    Range(ConfigRangeValueC, kStatic, 0, 0, 65536),
    Range(ConfigRangeValueD, kStatic, 0, 0, 65536),
    Range(ConfigRangeValueE, kStatic, 0, 0, 65536),
    Flag(EncodeConfigFlagH, kStatic, false),
    Flag(EncodeConfigFlagI, kStatic, false),
    Flag(EncodeConfigFlagJ, kStatic, false),
    Flag(EncodeConfigFlagK, kStatic, false),
    Flag(EncodeConfigFlagL, kStatic, false),
    Flag(EncodeConfigFlagN, kStatic, false),
    Flag(EncodeConfigFlagO, kStatic, false),
    Range(H264ConfigPair1A, kStatic, 4, 1, ~0u),
    Range(H264ConfigPair1B, kStatic, 4, 1, ~0u),
    Range(H264ConfigPair2A, kStatic, 16, 1, ~0u),
    Range(H264ConfigPair2B, kStatic, 16, 1, ~0u),
    Range(H264ConfigPair3A, kStatic, 4, 1, ~0u),
    Range(H264ConfigPair3B, kStatic, 4, 1, ~0u),
    Range(H264ConfigPair4A, kStatic, 16, 1, ~0u),
    Range(H264ConfigPair4B, kStatic, 16, 1, ~0u),
    Range(EncodeConfigMask, kStatic, 0, 0, 65536),
    Flag(EncodeConfigFlagA, kStatic, false),
    Range(EncodeConfigLevel, kStatic, 0, 0, 3),
    Flag(EncodeConfigFlagB, kStatic, false),
    Flag(EncodeConfigFlagC, kStatic, false),
    SignedRange(EncodeConfigOffsetA, kStatic, -512, 511),
    SignedRange(EncodeConfigOffsetB, kStatic, -512, 511),
    Flag(EncodeConfigFlagD, kStatic, false),
};
// clang-format on

}  // namespace

// The size properties are named here because their ids differ between sessions: PictureWidth is 0
// in this one, 2 for H.264 and 1 for HEVC. Code that works on any table can then find the size
// without knowing which session it serves.
const PropertyTable kAnalysisPropertyTable = {
    .rows = kRows, .width = PictureWidth, .height = PictureHeight};

}  // namespace roz
