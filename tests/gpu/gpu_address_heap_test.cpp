#include "gpu/gpu_address_heap.h"
#include "gpu/family/gpu.h"

#include <gtest/gtest.h>

#include "standin/fake_device.h"

namespace roz {
namespace {

class AddressHeap : public testing::Test {
 protected:
  void TearDown() override {
    heap.ReleaseAll(&device);
    EXPECT_EQ(device.liveResources, 0u);
  }

  FakeVideoDevice device{GpuVariant::k143b};
  GpuAddressHeap heap{GetGpu(GpuVariant::k143b)};
};

TEST_F(AddressHeap, CarvesAlignedPiecesAndGrows) {
  ASSERT_EQ(heap.AddBlock(&device), kResultOk);
  VideoResource* const first = heap.Allocate(&device, 1);
  ASSERT_NE(first, nullptr);
  EXPECT_EQ(heap.GetAllocationOffset(), 0u);
  heap.Commit();
  EXPECT_EQ(heap.Allocate(&device, GpuAddressHeap::kBlockBytes - 256), first);
  EXPECT_EQ(heap.GetAllocationOffset(), 256u);
  heap.Commit();

  VideoResource* const second = heap.Allocate(&device, 1);
  EXPECT_NE(second, first);
  EXPECT_EQ(heap.GetAllocationOffset(), 0u);
  EXPECT_EQ(device.liveResources, 2u);
}

TEST_F(AddressHeap, AFailedGrowthKeepsWhatIsThere) {
  EXPECT_EQ(heap.Allocate(&device, 1), nullptr);  // no block yet
  ASSERT_EQ(heap.AddBlock(&device), kResultOk);
  EXPECT_EQ(heap.Allocate(&device, GpuAddressHeap::kBlockBytes + 1), nullptr);
  VideoResource* const first = heap.Allocate(&device, GpuAddressHeap::kBlockBytes / 2 + 256);
  heap.Commit();
  device.failCreation = 1;
  EXPECT_EQ(heap.Allocate(&device, GpuAddressHeap::kBlockBytes / 2), nullptr);
  EXPECT_EQ(heap.Allocate(&device, 256), first);
}

}  // namespace
}  // namespace roz
