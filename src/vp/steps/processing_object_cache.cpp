/*
 * Keeps three picture processing objects, each made on its first request and reused while
 * UsesVariant gives the same answer. GetOrCreate compares that answer with the one stored beside
 * the object and replaces the object when they differ. The cache keeps ownership, so a pointer it
 * returned ends with such a replacement or with ReleaseAll.
 */
#include "vp/steps/processing_object_cache.h"

#include "capability/manager/cap_manager.h"
#include "core/device/video_device.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/make.h"
#include "vp/convert/picture_converter.h"
#include "vp/enhance/legacy_detail_enhance.h"
#include "vp/enhance/shader_denoise_filter.h"

namespace roz {
namespace {

// The current value of the feature is itself the argument of the second query. Without a manager
// the answer is no.
bool UsesVariant(const VideoDevice& device) {
  const CapManager* const manager = device.GetCapManager();
  if (manager == nullptr) return false;
  const u32 allowed = manager->QueryCurrentFeature(FeatureId::ThirdPartyFilters);
  return manager->QueryFeature(FeatureId::ThirdPartyFilters, allowed) != 0;
}

template <typename Entry>
void Release(VideoDevice* device, Entry& entry) {
  // Resources go first, while the object that holds them still exists.
  if (entry.object != nullptr) entry.object->ReleaseResources(device);
  entry.object.reset();
}

}  // namespace

ProcessingObjectCache::ProcessingObjectCache() = default;

ProcessingObjectCache::~ProcessingObjectCache() {
  // Without a device, ReleaseResources can't be called here, so ReleaseAll has to come before;
  // leftovers are logged.
  if (detailEnhance_.object || denoiseFilter_.object || scaler_.object) ROZ_LOG(kLogBlit);
}

template <typename T, typename Create>
T* ProcessingObjectCache::GetOrCreate(VideoDevice* device, Entry<T>& entry, Create create) {
  const bool isVariant = UsesVariant(*device);
  if (entry.object == nullptr || entry.isVariant != isVariant) {
    Release(device, entry);
    // After a failed creation the entry stays empty, so the caller gets null and the next request
    // tries again.
    entry = {create(), isVariant};
    if (entry.object == nullptr) ROZ_LOG(kLogBlit);
  }
  return entry.object.get();
}

LegacyDetailEnhance* ProcessingObjectCache::GetDetailEnhance(VideoDevice* device) {
  return GetOrCreate(device, detailEnhance_, [] { return Make<LegacyDetailEnhance>(); });
}

ShaderDenoiseFilter* ProcessingObjectCache::GetDenoiseFilter(VideoDevice* device) {
  return GetOrCreate(device, denoiseFilter_, [&] { return CreateShaderDenoiseFilter(*device); });
}

PictureConverter* ProcessingObjectCache::GetScaler(VideoDevice* device) {
  return GetOrCreate(device, scaler_, [&] { return CreatePictureConverter(*device); });
}

void ProcessingObjectCache::ReleaseAll(VideoDevice* device) {
  Release(device, detailEnhance_);
  Release(device, denoiseFilter_);
  Release(device, scaler_);
}

}  // namespace roz
