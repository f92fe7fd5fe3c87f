#include "standin/draw_scene.h"
#include "gpu/family/gpu.h"

#include <cstring>

#include "gpu/byte_buffer.h"
#include "gpu/commands/command_writer.h"
#include "gpu/commands/recycled_buffer_list.h"
#include "shader/engine/shader_engine.h"
#include "shader/engine/shader_engine_family.h"

namespace roz {

namespace {

std::string ToText(u32 value) { return std::to_string(value); }
std::string ToText(SurfaceFormat format) { return std::to_string(u32(format)); }

class TaggedContext : public FakeDeviceContext {
 public:
  TaggedContext(FakeVideoDevice& device, EngineKind kind, std::vector<u32>& tags)
      : FakeDeviceContext(device, kind), tags_(tags) {}
  void TagJobStart(std::span<const u32> words) override {
    tags_.clear();
    for (u32 bit = 0; bit < 32 * words.size(); ++bit) {
      if ((words[bit / 32] >> bit % 32 & 1) != 0) tags_.push_back(bit);
    }
  }

 private:
  std::vector<u32>& tags_;
};

}  // namespace

RecordingSurface::RecordingSurface(std::string& log, char name, u32 width, u32 height,
                                   SurfaceFormat format)
    : log_(log), name_(name) {
  this->width = width;
  this->height = allocatedHeight = height;
  this->format = format;
  pitch = width;
  bytesPerElement = BytesPerElementOfFormat(format);
}

void RecordingSurface::Note(const std::string& text) {
  if (!log_.empty()) log_ += ' ';
  log_ += text;
}

Result RecordingSurface::BindTexture(VideoDevice*, u32 slot, const TextureView& view) {
  std::string text = ToText(slot) + name_ + '.' +
                     ToText(view.format != SurfaceFormat::None ? view.format : format);
  constexpr u8 kIdentity[] = {0, 1, 2, 3};
  if (std::memcmp(view.channels, kIdentity, sizeof(kIdentity)) != 0) {
    text += ':';
    for (const u8 channel : view.channels) text += ToText(channel);
  }
  if (view.filter != 0) text += "/f" + ToText(view.filter);
  if (view.numericClass != 0) text += view.numericClass == 1 ? "/int" : "/scaled";
  if (view.sign != 0) text += "/signed";
  if (view.addressMode != 2) text += "/a" + ToText(view.addressMode);
  if (view.width != 0 || view.height != 0)
    text += '/' + ToText(view.width) + 'x' + ToText(view.height);
  Note(text);
  return kResultOk;
}

void RecordingSurface::BindColorTarget(VideoDevice*, u32 target, SurfaceFormat viewFormat,
                                       u32 numberFormat, u32 swap) {
  Note('>' + ToText(target) + name_ + '.' + ToText(viewFormat) + '.' +
       (numberFormat == kNumberNone ? "auto" : ToText(numberFormat)) + (swap != 0 ? "s" : ""));
}

void RecordingSurface::BindTypedBuffer(VideoDevice*, u32 slot, u32 elementBytes, u32 count, u32,
                                       bool) {
  Note('b' + ToText(slot) + name_ + '.' + ToText(elementBytes) + 'x' + ToText(count));
}

void RecordingSurface::BindRawBuffer(VideoDevice*, u32 bytes, u32, u32 slot) {
  Note('c' + ToText(slot) + name_ + '.' + ToText(bytes));
}

void RecordingSurface::SyncSurface(VideoDevice*) { Note(std::string("~") + name_); }

DrawScene::Device::Device(GpuVariant variant) : FakeVideoDevice(variant) {
  AddWriter(kEngineMain);  // with a context of this class
}

std::unique_ptr<DeviceContext> DrawScene::Device::CreateContext(EngineKind kind) {
  return std::make_unique<TaggedContext>(*this, kind, jobTags);
}

DrawScene::DrawScene(GpuVariant variant) : device(variant) {
  device.shaderEngine = CreateShaderEngine(GetGpu(variant));
}

DrawScene::~DrawScene() {
  device.GetWriter(kEngineMain)->FinishFrame(&device);
  device.shaderEngine->ReleaseResources(&device);
}

std::vector<f32> DrawScene::ReadConstants(u32 offset, u32 count) {
  const SurfaceBase* const buffer =
      GetBufferSurface(device.GetWriter(kEngineMain)->buffers->current);
  std::vector<f32> values(count);
  std::memcpy(values.data(), buffer->cpuAddress + offset, count * sizeof(f32));
  return values;
}

// They follow those of the pixel program and take 256 bytes.
std::vector<f32> DrawScene::GetVertexConstants(u32 index, u32 count) {
  return ReadConstants(device.GetWriter(kEngineMain)->buffers->usedBytes - 256 + 16 * index, count);
}

}  // namespace roz
