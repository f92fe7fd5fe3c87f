#pragma once

#include "encode/xep/pipeline/encode_stage.h"
#include "encode/xep/session/rate_parameters.h"

namespace roz {

class PictureRequest;
class XepFirmwareInterface;

// Tells the firmware how many bits it may spend: everything once, then what changes, and with every
// request the quantisers of the picture's layer.
class XepRateControlStage : public EncodeStage {
 public:
  // From the header parameters of either codec.
  template <typename HeaderParameters>
  XepRateControlStage(const XepEncodeOptions& options, const HeaderParameters& parameters)
      : XepRateControlStage(options, parameters.pictureB, parameters.layerRates,
                            parameters.layerQps) {}

  Result Process(VideoDevice* device, PictureRequest* request) override;

 private:
  static constexpr u32 kLayerCount = 4;

  XepRateControlStage(const XepEncodeOptions& options, const RateControlBlock& control,
                      const LayerRateBlock (&rates)[kLayerCount],
                      const LayerQpBlock (&qps)[kLayerCount]);

  Result WriteInitial(XepFirmwareInterface& packages) const;
  Result WriteChanges(const PictureRequest& request);
  Result WriteQps(const PictureRequest& request, u32 layer);

  bool isConfigured_ = false;  // the firmware has everything
  RateControlBlock control_;
  LayerRateBlock rates_[kLayerCount];
  LayerQpBlock qps_[kLayerCount];
};

}  // namespace roz
