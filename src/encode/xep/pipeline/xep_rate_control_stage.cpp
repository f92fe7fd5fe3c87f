/*
 * Sends rate control settings to the firmware ahead of the base stage's own work. The stage keeps
 * its own copies of the rates and quantisers, which start from the header parameters and are
 * overwritten by whatever blocks a request carries. Layer parameters go out in pairs of calls,
 * first selecting the layer and then writing to it, and the first failure stops the rest.
 */
#include "encode/xep/pipeline/xep_rate_control_stage.h"

#include <algorithm>

#include "core/device/encoder_options.h"
#include "encode/xep/firmware/xep_firmware_interface.h"
#include "encode/xep/pipeline/picture_request.h"

namespace roz {

XepRateControlStage::XepRateControlStage(const XepEncodeOptions& options,
                                         const RateControlBlock& control,
                                         const LayerRateBlock (&rates)[kLayerCount],
                                         const LayerQpBlock (&qps)[kLayerCount])
    : control_(control) {
  // This must happen before WriteInitial, which sends control_ as a whole.
  if (!options.pictureStatistics) control_.statisticsMode = 0;
  std::ranges::copy(rates, rates_);
  std::ranges::copy(qps, qps_);
}

Result XepRateControlStage::Process(VideoDevice* device, PictureRequest* request) {
  Result result = isConfigured_ ? kResultOk : WriteInitial(*request->packages);
  if (result == kResultOk) result = WriteChanges(*request);
  if (result == kResultOk) result = EncodeStage::Process(device, request);
  // Set only once the base stage has succeeded too, so a failed first request makes the next one
  // send the initial settings again, including any rates stored meanwhile.
  if (result == kResultOk) isConfigured_ = true;
  return result;
}

Result XepRateControlStage::WriteInitial(XepFirmwareInterface& packages) const {
  Result result = packages.WriteModeParams(control_.method, control_.limit);
  if (result == kResultOk) result = packages.WriteOptionParams(control_);
  for (u32 layer = 0; layer < kLayerCount && result == kResultOk; ++layer) {
    result = packages.SelectLayer(layer);
    if (result == kResultOk) result = packages.WriteLayerParams(rates_[layer]);
  }
  return result;
}

Result XepRateControlStage::WriteChanges(const PictureRequest& request) {
  XepFirmwareInterface& packages = *request.packages;
  Result result = kResultOk;
  if (request.blocks & kBlockAuxiliary) result = packages.WritePictureFlag(request.auxiliaryMode);

  for (u32 layer = 0; layer < kLayerCount && result == kResultOk; ++layer) {
    // Each layer has its own bit: layer 2 is tested with kBlockLayerRate shifted left by 2.
    if (!(request.blocks & kBlockLayerRate << layer)) continue;
    rates_[layer] = request.layerRates[layer];
    result = packages.SelectLayer(layer);
    if (result == kResultOk) result = packages.WriteLayerParams(rates_[layer]);
  }
  for (u32 layer = 0; layer < kLayerCount && result == kResultOk; ++layer) {
    if (!(request.blocks & kBlockLayerQp << layer)) continue;
    qps_[layer] = request.layerQps[layer];
    // The picture's own layer is left for the return below, which writes it last and even when
    // unchanged. With temporalId 1 and new quantisers for layers 0 and 1, layer 0 is written, then
    // layer 1.
    if (layer != request.temporalId) result = WriteQps(request, layer);
  }
  return result == kResultOk ? WriteQps(request, request.temporalId) : result;
}

Result XepRateControlStage::WriteQps(const PictureRequest& request, u32 layer) {
  const Result result = request.packages->SelectLayer(layer);
  if (result != kResultOk) return result;
  return request.packages->WriteLayerPictureParams(qps_[layer], request.codingType == 0);
}

}  // namespace roz
