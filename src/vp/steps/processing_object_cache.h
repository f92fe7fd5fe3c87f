#pragma once

#include <memory>

#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

// One filter or scaler of each kind for its owner, made on first use and made anew when the feature
// for filters of others is switched.
class ProcessingObjectCache : public RootObject {
 public:
  ProcessingObjectCache();
  ~ProcessingObjectCache() override;

  LegacyDetailEnhance* GetDetailEnhance(VideoDevice*);  // null when it can't be made; so the next
  ShaderDenoiseFilter* GetDenoiseFilter(VideoDevice*);
  PictureConverter* GetScaler(VideoDevice*);

  void ReleaseAll(VideoDevice*);

 private:
  template <typename T>
  struct Entry {
    std::unique_ptr<T> object;
    bool isVariant = false;
  };

  template <typename T, typename Create>
  T* GetOrCreate(VideoDevice*, Entry<T>&, Create);

  Entry<LegacyDetailEnhance> detailEnhance_;
  Entry<ShaderDenoiseFilter> denoiseFilter_;
  Entry<PictureConverter> scaler_;
};

}  // namespace roz
