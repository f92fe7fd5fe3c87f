#include "encode/xep/legacy/legacy_hevc_config_writer.h"

#include <algorithm>

#include "encode/xep/legacy/legacy_hevc_task.h"

namespace roz {

LegacyHevcConfigWriter::LegacyHevcConfigWriter(const HevcHeaderParameters& parameters)
    : control_(parameters.pictureB) {
  std::ranges::copy(parameters.layerRates, rates_);
  std::ranges::copy(parameters.layerQps, qps_);
}

Result LegacyHevcConfigWriter::Process(VideoDevice*, LegacyHevcTask& task) {
  if (!isConfigured_ || task.lostId != 0) {
    task.Append(kPacketRateMode, {control_.method, control_.limit});
    for (u32 layer = 0; layer < kLayerCount; ++layer) WriteRate(task, layer);
    task.Append(kPacketSelectLayer, {0});
    task.Append(kPacketQpOptions, {control_.qpAdaptMode, control_.percent, control_.qp});
    isConfigured_ = true;
  }

  for (u32 layer = 0; layer < kLayerCount; ++layer) {
    if (!(task.blocks & kBlockLayerRate << layer)) continue;
    rates_[layer] = task.layerRates[layer];
    WriteRate(task, layer);
  }
  for (u32 layer = 0; layer < kLayerCount; ++layer) {
    if (!(task.blocks & kBlockLayerQp << layer)) continue;
    qps_[layer] = task.layerQps[layer];
    if (layer != task.temporalId) WriteQps(task, layer);
  }
  WriteQps(task, task.temporalId);
  return kResultOk;
}

void LegacyHevcConfigWriter::WriteRate(LegacyHevcTask& task, u32 layer) const {
  const LayerRateBlock& rate = rates_[layer];
  task.Append(kPacketSelectLayer, {layer});
  task.Append(
      kPacketLayerRate,
      {rate.targetBitrate, rate.peakBitrate, rate.frameRateNumerator, rate.frameRateDenominator,
       rate.bufferSize, rate.targetBitsPerPicture, rate.peakBitsPerPicture, rate.peakBitsFraction});
}

void LegacyHevcConfigWriter::WriteQps(LegacyHevcTask& task, u32 layer) const {
  const LayerQpBlock& qps = qps_[layer];
  const bool isIntra = task.codingType == 0;
  task.Append(kPacketSelectLayer, {layer});
  task.Append(kPacketLayerQps,
              {isIntra ? qps.qpIntra : qps.qpInter, isIntra ? qps.minQpIntra : qps.minQpInter,
               isIntra ? qps.maxQpIntra : qps.maxQpInter, qps.limitValue, qps.optionA,
               qps.layerFlagB, qps.layerFlagC});
}

}  // namespace roz
