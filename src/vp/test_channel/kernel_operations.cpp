#include <algorithm>
#include <array>
#include <vector>

#include "compute/kernel_library.h"
#include "core/device/video_device.h"
#include "shader/engine/shader_engine.h"
#include "vp/enhance/passes/picture_kernels.h"
#include "vp/test_channel/operation_row.h"

// Operations that are one kernel each, with the caller's surfaces and words in its order, and a
// list of the programs that the GPU has.
namespace roz {
namespace {

constexpr u8 kNone = 0xFF;

struct KernelOperation {
  u16 id;
  PictureKernel kernel;
  u8 surfaces, words = 0;
  u8 switches = 0;   // bits: these words are yes or no
  u8 firstWord = 0;  // the ones before are left out
  u8 unusedSurface = kNone;
};

constexpr KernelOperation kOperations[] = {
    // Motion
    {152, kPyramidScale, 2},
    {153, kFullSearch16x16, 4},
    {154, kFullSearch16x16AdvWithHistory, 9, 1, 0b1},
    {155, kMedianFilter3x3, 4},
    {156, kVectorsScale16to8, 6},
    {157, kVectorsScale16to8Adv, 6},
    {329, kFullSearch16x16AdvWithHistoryVer2, 7, 4, 0, 1},
    {330, kMedianFilter3x3Ver2, 4},
    {331, kVectorsScale16to8AdvVer2, 6, 1},
    {332, kSearchGlobalMotionModelSimple, 5, 3},
    {333, kGlobalModelCoeffsLastLevel, 2, 1},
    {334, kBuild2DHistogram, 3, 3},

    // Frames between frames
    {161, kFRCZW_ShiftVectors, 4, 2},
    {162, kFRCZW_CalcStaticMask, 4},
    {164, kFRCZW_MergeOcclusionMasks, 7, 3},
    {166, kFRCZW_MCInterpolateLinear, 10, 6, 0b1110, 1, 6},
    {167, kFRCZW_Fallback, 12, 7},
    {335, kFRCVer2_BlurSeparate, 2},
    {336, kFRCVer2_CalculateStaticGain, 6, 2},
    {337, kFRCVer2_ShiftVectrs, 7, 2, 0b10},
    {338, kFRCVer2_Fallback, 15, 6, 0b100000, 0, 9},
    {339, kFRCVer2_MCInterpolate, 10, 6, 0b101110},
    {340, kSCDDivergence, 5, 3},
    {341, kSCDHistogram, 2, 1},

    // Detail and noise
    {178, kDE_CalculateLoGandRange, 4},
    {179, kDE_CalculateLoGandRange11x11, 5},
    {180, kDE_Enhancement, 5, 4},
    {181, kDE_CalculateLoGandRange11x11SD, 5},
    {183, kDetect, 4, 2},
    {184, kMapBlur, 6, 4},
    {185, kBLPF, 3, 3}};

Result RunOperation(const OperationCall& call) {
  const KernelOperation& operation =
      *std::ranges::find(kOperations, call.operation, &KernelOperation::id);
  std::vector<VideoResource*> surfaces(call.surfaces.begin(), call.surfaces.end());
  if (operation.unusedSurface != kNone) surfaces.erase(surfaces.begin() + operation.unusedSurface);
  std::vector<KernelValue> values;
  for (u32 i = operation.firstWord; i < operation.words; ++i) {
    const u32 word = call.GetWord(i);
    values.push_back((operation.switches >> i & 1) != 0 ? u32(word != 0) : word);
  }
  values.push_back(0u);  // no marks for developers
  return RunPictureKernel(call.device, operation.kernel, surfaces, values);
}

// --- What there is

struct ProgramState {
  u8 isAvailable, isCompute, isGraphics, isKernel;
  u32 operation;
  u32 kernel;  // the caller's question
};
static_assert(sizeof(ProgramState) == 12);

Result ListPrograms(const OperationCall& c) {
  if (c.device->kernelLibrary == nullptr || c.device->shaderEngine == nullptr) return kResultFailed;
  const std::span<const KernelEntry> kernels = c.device->kernelLibrary->GetKernelList();
  auto* const states = reinterpret_cast<ProgramState*>(c.parameters);
  for (u32 i = 0; i < kShaderOperationCount; ++i) {
    const OperationSlot slot = c.device->shaderEngine->GetOperationSlot(i);
    ProgramState& state = states[i];
    state.isAvailable = slot.isAvailable;
    state.isCompute = slot.isCompute;
    state.isGraphics = slot.isGraphics;
    state.operation = slot.operation;
    if (state.kernel == 0) continue;
    const bool isThere =
        std::ranges::find(kernels, state.kernel, &KernelEntry::id) != kernels.end();
    state.isAvailable = state.isKernel = isThere;
  }
  return kResultOk;
}

constexpr u16 kStateBytes = kShaderOperationCount * sizeof(ProgramState);

// --- Those that take them in another form

constexpr OperationRow kOthers[] = {
    {160, 2, 0,
     [](const OperationCall& call) {
       return RunPictureKernel(call.device, kFRCZW_BlurSeparate,
                               {call.surfaces[1], call.surfaces[0]});
     }},
    {186, 7, 8,
     [](const OperationCall& call) {
       const KernelValue values[] = {call.GetWord(0), f32(i32(call.GetWord(1)))};
       return RunPictureKernel(call.device, kUpscaleAndMNR, call.surfaces, values);
     }},
    {187, 4, 1,
     [](const OperationCall& call) {
       const KernelValue isOdd = u32(call.GetByte(0));
       return RunPictureKernel(call.device, kCalcDiffAndWave, call.surfaces, {&isOdd, 1});
     }},
    {202, 0, kStateBytes, ListPrograms}};

constexpr auto kRows = [] {
  std::array<OperationRow, std::size(kOperations) + std::size(kOthers)> rows;
  auto next = std::ranges::copy(kOthers, rows.begin()).out;
  for (const KernelOperation& operation : kOperations) {
    *next++ = {operation.id, operation.surfaces, u16(4 * operation.words), RunOperation};
  }
  return rows;
}();

}  // namespace

std::span<const OperationRow> GetKernelOperations() { return kRows; }

}  // namespace roz
