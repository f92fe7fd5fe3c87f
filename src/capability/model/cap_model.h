#pragma once

#include <span>

#include "platform/types.h"

// What a class of GPUs can do and what it costs there: a tree of plain records, built in or read
// from a description file. Only shaders and surfaces are shared between branches.
namespace roz {

struct CapModelPlane {
  f32 count = 0;
  i32 sizeSpecMethod = 0, typeValue = 0;  // type 1: read, 2 and 3: written
  f32 pitch = 0, width = 0, height = 0, bytesPerPixel = 0;
};

struct CapModelRectangle {
  i32 srcSpecMethod = 0, destSpecMethod = 0;
  f32 srcWidth = 0, srcHeight = 0, dstWidth = 0, dstHeight = 0;
};

struct CapModelKernel {
  f32 xDim = 0, yDim = 0, zDim = 0;
  f32 workGroupSizeX = 0, workGroupSizeY = 0, workGroupSizeZ = 0;
};

struct CapModelShaderMetrics {
  f32 nAluOps = 0, nTexOps = 0, nExportOps = 0, numVGprs = 0, numFCs = 0;
};

struct CapModelEfficiency {
  u32 classId = 0;
  f32 alu = 0, memory = 0;  // 0 counts as 1
};

// Runs over a rectangle or, without one, as a compute kernel.
struct CapModelShader {
  i32 shaderId = 0;
  std::span<const CapModelShaderMetrics> metrics;  // one
  std::span<const CapModelPlane> planes;
  std::span<const CapModelRectangle> rectangle;  // one or none
  std::span<const CapModelKernel> kernel;        // one or none
  std::span<const CapModelEfficiency> efficiency;
};

struct CapModelFeatureValue {
  u32 mask = 0, priority = 0;
  std::span<const CapModelShader* const> shaders;
  std::span<const f32* const> surfaces;  // sizes in bytes
};

struct CapModelCMFeature {
  u32 cmId = 0, priority = 0;
  std::span<const CapModelFeatureValue> values;
};

struct CapModelDecode {
  u32 word0 = 0;
  f32 size = 0;  // bytes
};

struct CapModelPipeline {
  i32 pipelineId = 0;
  std::span<const CapModelCMFeature> features;
  std::span<const CapModelDecode> decodes;
};

// Modes of each feature, and limits
struct CapModelHardware {
  u32 decode = 0, decodeSecond = 0, decodeType = 0, decodeTile = 0, deinterlace = 0, pulldown = 0;
  u32 denoise = 0, detailEnhance = 0, dynamicContrast = 0, colorVibrance = 0, fleshtoneEnhance = 0;
  u32 blueStretch = 0, staticGamma = 0, mosquitoNR = 0, deblock = 0, imageStabilization = 0;
  u32 scaling = 0, yuy2ToNv12 = 0, trueWhite = 0, thirdPartyFilters = 0, demoMode = 0;
  u32 maxResHeight = 0, maxResWidth = 0, maxResBpp = 0, maxFps = 0, interGfx = 0, subTitle = 0;
  u32 mcom = 0, colorRange = 0, superRes = 0, holisticAdaptivity = 0, colorStretch = 0;
  u32 comprArtifRemov = 0, falseContour = 0, frameRateConv = 0;
};

// Modes that one level of quality may use
struct CapModelClassItem {
  u32 level = 0;  // 1 to 11, coarser from the start to the end
  u32 colorRange = 0, blueStretch = 0, scaling = 0, imageStabilization = 0, colorStretch = 0;
  u32 fleshtoneEnhance = 0, detailEnhance = 0, trueWhite = 0, mosquitoNR = 0;
  u32 holisticAdaptivity = 0, comprArtifRemov = 0, demoMode = 0, denoise = 0, pulldown = 0;
  u32 frameRateConv = 0, staticGamma = 0, colorVibrance = 0, deinterlace = 0, dynamicContrast = 0;
  u32 superRes = 0, yuy2ToNv12 = 0, falseContour = 0, deblock = 0;
};

struct CapModelRoot {
  u32 classId = 0;
  std::span<const CapModelClassItem> classItems;
  std::span<const CapModelHardware> hardware;  // the first one counts for the class
  std::span<const CapModelPipeline> pipelines;
};

}  // namespace roz
