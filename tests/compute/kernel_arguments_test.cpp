/*
 * Sets arguments on kernels built from small containers and reads back what arrived: bytes in
 * kernel->constants, entries in the image, buffer and sampler lists, and the group counts of
 * launches. A test calls Make first, then sets arguments by their position in the body it gave,
 * and may launch with Enqueue. The fixture owns the device, the kernel and the resources, and its
 * destructor checks that no device resource is left.
 */
#include "compute/kernel_arguments.h"

#include <gtest/gtest.h>

#include <cstring>

#include "compute/memory_object.h"
#include "compute/surface_views.h"
#include "core/resource/resource_create_desc.h"
#include "tests/compute/compute_device.h"

namespace roz {
namespace {

// For numbers the size counts elements, not bytes: kArgFloat with a size of 4 takes a value of 16
// bytes.
std::string Scalar(KnvArgType type, u32 size, u32 offset) {
  return Argument(Value("ATYP", type) + Value("ASIZ", size) + Value("CBNU", 1) +
                  Value("CBOF", offset));
}

std::string Pointer(KnvMemoryType memory, u32 elementBytes, u32 offset, u32 slot = 0) {
  return Argument(Value("ATYP", kArgFloat) + Value("POIN", 1) + Value("MEMT", memory) +
                  Value("DALG", elementBytes) + Value("CBOF", offset) + Value("BUFN", slot));
}

class KernelArguments : public testing::Test {
 protected:
  // The kernel goes first because it holds references to the objects set on it. Only after the
  // resources and the device's own objects are gone can the count be 0.
  ~KernelArguments() override {
    KnvReleaseObject(kernel);
    for (VideoResource* resource : resources) device.DestroyResource(resource);
    device.ReleaseAll();
    EXPECT_EQ(device.liveResources, 0u);
  }

  // Can be called again within a test, as the previous kernel is released first. A failed
  // ASSERT_NE leaves only this method, not the test.
  void Make(const std::string& body) {
    KnvReleaseObject(kernel);
    kernel = device.MakeKernel(Container(Kernel(body + AnyCode())));
    ASSERT_NE(kernel, nullptr);
  }

  template <class T>
  T Read(u32 offset) const {
    T value;
    std::memcpy(&value, kernel->constants + offset, sizeof(T));
    return value;
  }

  VideoResource* MakeResource(u32 width, u32 height, ResourceFormat format) {
    VideoResource* resource = nullptr;
    EXPECT_EQ(device.CreateResource(&resource, width, height, format, {.heapType = kHeapOnlyLocal}),
              kResultOk);
    resources.push_back(resource);
    return resource;
  }

  // An empty local becomes a null pointer, which leaves the work group size to the library.
  i32 Enqueue(u32 dimensions, std::vector<u32> global, std::vector<u32> local = {}) {
    KnvCommandQueue* const queue = device.kernelLibrary->GetCommandQueue(&device);
    return KnvEnqueueNDRangeKernel(kernel, queue, dimensions, nullptr, global.data(),
                                   local.empty() ? nullptr : local.data());
  }

  ComputeDevice device;
  KnvKernel* kernel = nullptr;
  std::vector<VideoResource*> resources;
};

TEST_F(KernelArguments, LayOutValues) {
  Make(Scalar(kArgFloat, 4, 16) + Scalar(kArgChar, 16, 64) + Scalar(kArgUint, 3, 32) +
       Scalar(kArgStruct, 24, 1000) + Scalar(kArgShort, 8, 128) + Scalar(kArgInt, 1, 0xFFFFFFFE));
  const f32 four[] = {1, 2, 3, 4};
  EXPECT_EQ(KnvSetKernelArg(kernel, 0, 12, four), kKnvInvalidArgSize);
  EXPECT_EQ(KnvSetKernelArg(kernel, 6, 4, four), kKnvInvalidArgIndex);
  EXPECT_EQ(KnvSetKernelArg(kernel, 0, 16, nullptr), kKnvInvalidArgValue);
  EXPECT_EQ(KnvSetKernelArg(kernel, 0, 16, four), kKnvSuccess);
  // The fourth float lies at 16 + 3 * 4 = 28, and the argument ends at 16 + 16 = 32.
  EXPECT_EQ(Read<f32>(28), 4);
  EXPECT_EQ(kernel->constantBytes, 32u);

  const char letters[] = "abcdefghijklmnopqrstuvwx";
  // Chars are spread out, four to each 16 bytes: the last four, mnop, start at 64 + 3 * 16 = 112.
  // Shorts below follow the same rule, so the fifth is at 144 and not at 136.
  EXPECT_EQ(KnvSetKernelArg(kernel, 1, 16, letters), kKnvSuccess);
  EXPECT_EQ(std::string(reinterpret_cast<char*>(kernel->constants) + 112, 5),
            std::string("mnop\0", 5));
  const i16 shorts[] = {1, 2, 3, 4, 5, 6, 7, 8};
  EXPECT_EQ(KnvSetKernelArg(kernel, 4, 16, shorts), kKnvSuccess);
  EXPECT_EQ(Read<i16>(134), 4);
  EXPECT_EQ(Read<u64>(136), 0u);
  EXPECT_EQ(Read<i16>(144), 5);

  EXPECT_EQ(KnvSetKernelArg(kernel, 2, 12, four), kKnvSuccess);
  // A struct isn't spread out and its size is in bytes, so it ends at 1000 + 24 = 1024.
  EXPECT_EQ(KnvSetKernelArg(kernel, 3, 24, letters), kKnvSuccess);
  EXPECT_EQ(kernel->constantBytes, 1024u);
  // This offset is so near 2^32 that adding 4 bytes gives 2 in 32 bits. The call fails but still
  // raises constantBytes, and the launch is refused.
  EXPECT_EQ(KnvSetKernelArg(kernel, 5, 4, four), kKnvOutOfResources);
  EXPECT_GT(kernel->constantBytes, 1024u);  // launches take what there is
  EXPECT_EQ(Enqueue(1, {64}), kKnvInvalidKernelArgs);
}

TEST_F(KernelArguments, StackLocalMemory) {
  Make(Value("LDSS", 1024) + Pointer(kMemoryLocal, 4, 0) + Scalar(kArgInt, 1, 16) +
       Pointer(kMemoryLocal, 4, 32));
  EXPECT_EQ(KnvSetKernelArg(kernel, 0, 256, nullptr), kKnvSuccess);
  EXPECT_EQ(KnvSetKernelArg(kernel, 2, 512, nullptr), kKnvSuccess);
  // Local arguments are stacked behind the kernel's own 1024 bytes: the second starts at 1024 +
  // 256 = 1280 and ends at 1280 + 512 = 1792.
  EXPECT_EQ(Read<u32>(0), 1024u);
  EXPECT_EQ(Read<u32>(32), 1280u);
  EXPECT_EQ(kernel->localBytes, 1792u);
  // A new size for the first argument moves the later one to 1024 + 128 = 1152. A refused size
  // leaves the total at 1664.
  EXPECT_EQ(KnvSetKernelArg(kernel, 0, 128, nullptr), kKnvSuccess);
  EXPECT_EQ(Read<u32>(32), 1152u);
  EXPECT_EQ(KnvSetKernelArg(kernel, 0, 0xFFFFFFF0, nullptr), kKnvOutOfResources);
  EXPECT_EQ(kernel->localBytes, 1664u);
}

TEST_F(KernelArguments, DescribeImages) {
  const auto image = [](u32 access, u32 slot) {
    return Argument(Value("ATYP", kArgImage2D) + Value("AACC", access) + Value("CBNU", 1) +
                    Value("ASID", slot) + Value("CBOF", 32 * slot));
  };
  Make(image(2, 1) + image(3, 2) + image(0, 3));
  VideoResource* const picture = MakeResource(1920, 1080, ResourceFormat::NV12);
  KnvMemObject* object =
      KnvCreateImageFromSurfacePlane(device.GetContext(), picture, 1, {kKnvOrderRG, kKnvUnorm8});
  ASSERT_NE(object, nullptr);
  for (u32 i = 0; i < 2; ++i) {  // the second time in the same places
    EXPECT_EQ(KnvSetKernelArg(kernel, 0, 4, &object), kKnvSuccess);
    EXPECT_EQ(KnvSetKernelArg(kernel, 1, 4, &object), kKnvSuccess);
  }
  EXPECT_EQ(kernel->imageCount, 2u);
  EXPECT_EQ(kernel->images[1].access, kImageWrite);
  EXPECT_EQ(kernel->images[1].slot, 2u);
  EXPECT_EQ(kernel->images[0].channels[1], 1);
  EXPECT_EQ(kernel->images[0].channels[2], 4);

  // The first argument has slot 1, so its description starts at 32 * 1. Plane 1 of NV12 has half
  // the width and height: 960 by 540.
  EXPECT_EQ(Read<u32>(32), 960u);
  EXPECT_EQ(Read<u32>(36), 540u);
  EXPECT_EQ(Read<u32>(40), 1u);
  EXPECT_EQ(Read<u32>(44), kKnvUnorm8);
  EXPECT_EQ(Read<f32>(48), 1 / 960.0f);
  EXPECT_EQ(Read<f32>(56), 1.0f);
  EXPECT_EQ(Read<u32>(60), kKnvOrderRG);

  EXPECT_EQ(KnvSetKernelArg(kernel, 2, 4, &object), kKnvInvalidArgValue) << "no access";
  EXPECT_EQ(KnvSetKernelArg(kernel, 0, 4, nullptr), kKnvInvalidArgValue);
  KnvMemObject* none = nullptr;
  EXPECT_EQ(KnvSetKernelArg(kernel, 0, 4, &none), kKnvInvalidArgValue);
  KnvReleaseObject(object);
}

TEST_F(KernelArguments, BindBuffersAndPatterns) {
  Make(Pointer(kMemoryShared, 1000, 0, 7) + Pointer(kMemoryBuffer, 16, 16, 8) +
       Pointer(kMemoryShared, 4, 32, 7));
  VideoResource* const memory = MakeResource(256, 10, ResourceFormat::X8);
  KnvMemObject* buffer = KnvCreateSurfaceImageForPlane(device.GetContext(), memory, 0);
  EXPECT_EQ(KnvSetKernelArg(kernel, 0, 4, &buffer), kKnvSuccess);
  // The 256 * 10 = 2560 bytes hold two elements of 1000 and part of a third, which counts too.
  EXPECT_EQ(kernel->buffers[0].elementCount, 3u);
  EXPECT_EQ(kernel->buffers[0].slot, 7u);
  EXPECT_EQ(Read<u64>(0), buffer->GetPlaneSurface(0)->GetGpuAddress());
  KnvMemObject* none = nullptr;
  EXPECT_EQ(KnvSetKernelArg(kernel, 0, 4, &none), kKnvInvalidMemObject);
  KnvReleaseObject(buffer);

  const u8 pattern[kKnvPatternBytes] = {1, 2, 3};
  // The pattern goes to the second argument, and setting it again replaces the entry, so two
  // buffers remain. Its 8 elements of 16 bytes cover 128 bytes.
  EXPECT_EQ(KnvSetKernelArgPattern(kernel, pattern), kKnvSuccess);
  EXPECT_EQ(KnvSetKernelArgPattern(kernel, pattern), kKnvSuccess);
  EXPECT_EQ(kernel->bufferCount, 2u);
  EXPECT_EQ(kernel->buffers[1].elementCount, 8u);
  EXPECT_EQ(kernel->buffers[1].pattern[2], 3);

  // An element of 129 bytes is too large for the pattern, and a kernel with one argument has no
  // place for it.
  Make(Pointer(kMemoryBuffer, 4, 0) + Pointer(kMemoryBuffer, 129, 16));
  EXPECT_EQ(KnvSetKernelArgPattern(kernel, pattern), kKnvInvalidArgValue);
  Make(Pointer(kMemoryBuffer, 4, 0));
  EXPECT_EQ(KnvSetKernelArgPattern(kernel, pattern), kKnvInvalidArgIndex);
}

TEST_F(KernelArguments, MapSamplers) {
  // The sampler entry has the same name as the argument, which is what lets a uint argument take a
  // sampler object.
  Make(Argument(Value("ATYP", kArgUint) + Value("ASID", 3), "s") +
       Sampler(Value("SAID", 3) + Value("SALO", 0), "s"));
  auto* sampler = new KnvSampler(device.GetContext(), 0, kKnvAddressRepeat, kKnvFilterLinear);
  EXPECT_EQ(KnvSetKernelArg(kernel, 0, 4, &sampler), kKnvSuccess);
  EXPECT_EQ(kernel->samplers[0].slot, 3u);
  EXPECT_EQ(kernel->samplers[0].addressMode, 0u);
  EXPECT_EQ(kernel->samplers[0].filter, 1u);
  EXPECT_EQ(Read<u32>(0), 0x24u);
  KnvReleaseObject(sampler);
  sampler = nullptr;
  EXPECT_EQ(KnvSetKernelArg(kernel, 0, 4, &sampler), kKnvInvalidArgValue);

  // The upper hex digit selects the filter: 1 gives 0 and 2 gives 1. The lower digits 6 and 7
  // share address mode 6.
  const u32 values[][3] = {{0x16, 6, 0}, {0x27, 6, 1}, {0x12, 0, 0}, {0x18, 1, 0}, {0x14, 2, 0}};
  for (const auto& [value, addressMode, filter] : values) {
    const KnvSamplerBinding binding = KnvDecodeSampler(5, value);
    EXPECT_EQ(binding.addressMode, addressMode) << value;
    EXPECT_EQ(binding.filter, filter) << value;
  }
}

// Applications let go of an object as soon as they have set it.
TEST_F(KernelArguments, HoldTheirObjects) {
  Make(Pointer(kMemoryBuffer, 4, 0));
  u32 resources = 0;
  for (u32 i = 0; i < 3; ++i) {
    KnvMemObject* const buffer = KnvCreateBuffer(device.GetContext(), 0, 64, nullptr);
    EXPECT_EQ(KnvSetKernelArg(kernel, 0, 4, &buffer), kKnvSuccess);
    // The launch below works only because the kernel took a reference of its own when the argument
    // was set.
    KnvReleaseObject(buffer);
    EXPECT_EQ(Enqueue(1, {64}), kKnvSuccess);
    // Counting after the first launch includes what that launch leaves alive, so later rounds may
    // only swap one buffer for another.
    if (i == 0) resources = device.liveResources;
    EXPECT_EQ(device.liveResources, resources) << "the one that was set before is gone";
  }
}

TEST_F(KernelArguments, ChooseTheWorkGroups) {
  struct Case {
    u32 dimensions;
    std::vector<u32> global, local;
    i32 result;
    std::vector<u32> groups;
  };
  // The groups are global / local. Without a local size, 1920 x 1080 gives 30 x 270, so the
  // library chose 64 x 4, while 100 x 100 gets 4 x 4. A given size of 16 * 16 = 256 items passes
  // and 32 * 16 = 512 doesn't. The product 65536 * 65536 is 2^32, which is 0 in 32 bits and must
  // still be refused.
  const Case cases[] = {{2, {1920, 1080}, {}, 0, {30, 270, 1}},
                        {2, {100, 100}, {}, 0, {25, 25, 1}},
                        {1, {48}, {}, 0, {3, 1, 1}},
                        {3, {64, 64, 64}, {}, 0, {1, 16, 64}},
                        {2, {32, 32}, {8, 16}, 0, {4, 2, 1}},
                        {0, {1}, {}, kKnvInvalidWorkDimension, {}},
                        {4, {1, 1, 1, 1}, {}, kKnvInvalidWorkDimension, {}},
                        {2, {8, 0}, {}, kKnvInvalidGlobalSize, {}},
                        {2, {8, 8}, {8, 0}, kKnvInvalidWorkGroupSize, {}},
                        {2, {8, 9}, {8, 8}, kKnvInvalidWorkGroupSize, {}},
                        {2, {256, 256}, {16, 16}, 0, {16, 16, 1}},
                        {2, {256, 256}, {32, 16}, kKnvInvalidWorkGroupSize, {}},
                        {2, {65536, 65536}, {65536, 65536}, kKnvInvalidWorkGroupSize, {}}};
  Make("");
  for (const Case& test : cases) {
    SCOPED_TRACE(&test - cases);
    device.submissions.clear();
    EXPECT_EQ(Enqueue(test.dimensions, test.global, test.local), test.result);
    ASSERT_EQ(device.submissions.size(), test.result == 0);
    if (test.result == 0) {
      EXPECT_EQ(FindDispatch(device.submissions[0]), test.groups);
    }
  }
  const u32 global[] = {64};
  EXPECT_EQ(KnvEnqueueNDRangeKernel(kernel, nullptr, 1, nullptr, global, nullptr),
            kKnvInvalidQueue);

  Make(Chunk("WGRO", Word(8) + Word(8) + Word(1)));
  // A required size has to be matched exactly: 16 x 4 also has 64 items but is refused, and so is
  // a launch that names no size.
  EXPECT_EQ(Enqueue(2, {64, 64}, {8, 8}), kKnvSuccess);
  EXPECT_EQ(Enqueue(2, {64, 64}, {16, 4}), kKnvInvalidWorkGroupSize);
  EXPECT_EQ(Enqueue(2, {64, 64}), kKnvInvalidWorkGroupSize);
}

}  // namespace
}  // namespace roz
