#include "core/resource/resource_manager.h"

#include <gtest/gtest.h>

#include "core/adapter/platform_info.h"
#include "core/resource/resource_create_desc.h"
#include "core/resource/video_resource.h"
#include "gpu/family/gpu.h"
#include "standin/fake_device.h"

namespace roz {
namespace {

using Usage = std::vector<i64>;

class MemoryUsage : public testing::Test {
 protected:
  MemoryUsage() {
    device.CreateResource(&resource, 16, 16, ResourceFormat::X8, {.heapType = kHeapPreferLocal});
  }
  ~MemoryUsage() override { device.DestroyResource(resource); }

  Usage GetUsage() const {
    const auto& usage = device.resourceManager->usage;
    return {std::begin(usage), std::end(usage)};
  }

  FakeVideoDevice device;
  VideoResource* resource = nullptr;
};

//                 total decoder external internal system agp local nonLocal gart invisible other
TEST_F(MemoryUsage, CountsByPurposeAndPlace) {
  resource->SetMemoryCategory(&device, MemoryCategory::Local);
  resource->SetTrackedSize(&device, 4096);
  EXPECT_EQ(GetUsage(), (Usage{4096, 0, 0, 4096, 0, 0, 4096, 0, 0, 0, 0}));
  resource->SetTrackedSize(&device, 1024);
  EXPECT_EQ(GetUsage(), (Usage{1024, 0, 0, 1024, 0, 0, 1024, 0, 0, 0, 0}));
  resource->SetMemoryCategory(&device, MemoryCategory::System);
  EXPECT_EQ(GetUsage(), (Usage{1024, 0, 0, 1024, 1024, 0, 0, 0, 0, 0, 0}));
  resource->SetMemoryCategory(&device, MemoryCategory(7));
  EXPECT_EQ(GetUsage(), (Usage{1024, 0, 0, 1024, 0, 0, 0, 0, 0, 0, 1024}));
  resource->SetTrackedSize(&device, 0);
  EXPECT_EQ(GetUsage(), Usage(kUsageCounterCount, 0));
}

TEST_F(MemoryUsage, DecoderComesBeforeExternal) {
  resource->external = true;
  resource->decoderMemory = true;
  resource->SetMemoryCategory(&device, MemoryCategory::LocalInvisible);
  resource->SetTrackedSize(&device, 0xFFFFFFFF);
  EXPECT_EQ(GetUsage(), (Usage{0xFFFFFFFF, 0xFFFFFFFF, 0, 0, 0, 0, 0, 0, 0, 0xFFFFFFFF, 0}));
  resource->SetTrackedSize(&device, 0);
  EXPECT_EQ(GetUsage(), Usage(kUsageCounterCount, 0));
}

struct HeapCase {
  const char* name;
  ResourceCreateDesc desc;
  GpuVariant variant;
  u32 setting;
  u32 heapType;
  MemoryCategory heapClass;
};

TEST(AllocationAttributes, ChoosesHeap) {
  constexpr HeapCase kCases[] = {
      {"Given",
       {.heapType = kHeapPreferInvisible, .flags = 1},
       GpuVariant::k130a,
       2,
       6,
       MemoryCategory::LocalInvisible},
      {"Fixed",
       {.heapType = kHeapOnlySecondAgp, .flags = 0x1000},
       GpuVariant::k130a,
       2,
       7,
       MemoryCategory::Agp},
      {"Unknown", {.heapType = 99, .flags = 1}, GpuVariant::k130a, 2, 99, MemoryCategory::Other},
      {"BySetting",
       {.heapType = kHeapPreferInvisible, .flags = 0},
       GpuVariant::k130a,
       2,
       2,
       MemoryCategory::Local},
      {"ByFamily",
       {.heapType = kHeapPreferInvisible, .flags = 0},
       GpuVariant::k130a,
       kSettingUnset,
       5,
       MemoryCategory::Local},
      {"OfShared",
       {.heapType = kHeapPreferInvisible, .flags = 0},
       GpuVariant::k135a,
       kSettingUnset,
       4,
       MemoryCategory::Agp},
  };
  FakeVideoDevice device;
  for (const HeapCase& row : kCases) {
    SCOPED_TRACE(row.name);
    device.shell->gpu = &GetGpu(row.variant);
    device.SetSetting(kSetting_DefaultMemoryHeapType, row.setting);
    AllocationAttributes attributes;
    attributes.Update(&device, row.desc);
    EXPECT_EQ(attributes.heapType, row.heapType);
    EXPECT_EQ(attributes.heapClass, row.heapClass);
  }
}

}  // namespace
}  // namespace roz
