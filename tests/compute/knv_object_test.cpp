#include "compute/knv_object.h"

#include <gtest/gtest.h>

#include <cstring>
#include <string>

#include "compute/compute_device.h"
#include "compute/knv_types.h"
#include "core/adapter/platform_info.h"
#include "shader/engine/shader_engine.h"
#include "shader/engine/shader_engine_family.h"
#include "standin/fake_device.h"

namespace roz {
namespace {

class Named : public KnvObject {
 public:
  Named(KnvObject* parent, char name, std::string* deaths)
      : KnvObject(parent), name_(name), deaths_(deaths) {}
  ~Named() override { *deaths_ += name_; }

 private:
  const char name_;
  std::string* const deaths_;
};

TEST(KnvObject, HoldsACountOnEachAncestor) {
  std::string deaths;
  auto* const device = new Named(nullptr, 'D', &deaths);
  auto* const context = new Named(device, 'C', &deaths);
  auto* const image = new Named(context, 'I', &deaths);
  EXPECT_EQ(device->referenceCount, 3);
  EXPECT_EQ(context->referenceCount, 2);

  KnvRetainObject(image);
  EXPECT_EQ(device->referenceCount, 4);
  KnvReleaseObject(image);
  KnvReleaseObject(device);
  KnvReleaseObject(context);
  EXPECT_EQ(deaths, "") << "the image keeps them alive";
  KnvReleaseObject(image);
  EXPECT_EQ(deaths, "ICD");
}

TEST(KnvObject, AReleaseWithoutACountChangesNothing) {
  std::string deaths;
  Named parent(nullptr, 'P', &deaths);
  Named child(&parent, 'C', &deaths);
  child.referenceCount = 0;
  KnvReleaseObject(&child);
  KnvReleaseObject(nullptr);
  EXPECT_EQ(parent.referenceCount, 2);
  EXPECT_EQ(deaths, "");
}

TEST(KnvDevice, TellsWhatItIs) {
  FakeVideoDevice host;
  host.shell->platform->adapter.memorySize = u64(6) << 30;
  KnvDevice* const device = KnvCreateDevice(&host);
  ASSERT_NE(device, nullptr);
  const auto get = [&](u32 parameter) {
    const KnvInfoValue* const info = device->FindInfo(parameter);
    return info != nullptr ? std::string(static_cast<const char*>(info->GetData()), info->bytes)
                           : "none";
  };
  const auto bytes = [](auto value) {
    return std::string(reinterpret_cast<const char*>(&value), sizeof(value));
  };
  EXPECT_EQ(get(0x1000), bytes(u64(4)));
  EXPECT_EQ(get(0x1002), bytes(u32(32)));
  EXPECT_EQ(get(0x1004), bytes(u32(256)));
  EXPECT_EQ(get(0x1010), bytes(u64(6) << 28));
  EXPECT_EQ(get(0x101F), bytes(u64(6) << 30));
  EXPECT_EQ(get(0x103D), std::string("OpenCL C 1.2", 13));
  EXPECT_EQ(get(0x102B), "none");
  KnvReleaseObject(device);
  EXPECT_EQ(KnvCreateDevice(nullptr), nullptr);
}

TEST(KnvDevice, KnowsItsGpu) {
  FakeVideoDevice host;
  for (const u32 generation : {0, 1, 5, 6, 7}) {
    ShaderEngineFamily family = {};
    family.generationCode = generation;
    host.shaderEngine = std::make_unique<ShaderEngine>(family);
    KnvDevice* const device = KnvCreateDevice(&host);
    EXPECT_EQ(device->FindInfo(0x21001)->words[0], 0x21002 + (generation < 6 ? generation : 0));
    KnvReleaseObject(device);
    host.shaderEngine.reset();
  }
}

TEST(KnvPlatform, HasAVersionOf26Bytes) {
  const KnvInfoValue* const version = KnvFindPlatformInfo(0x901);
  EXPECT_STREQ(version->text, "OpenCL 1.2 ORX-KNV(1.6.0)");

  char text[26];
  u32 size = 0;
  EXPECT_EQ((KnvQuery{0x901, 25, text, &size}.Answer(version->text, version->bytes)),
            kKnvInvalidValue);
  EXPECT_EQ(size, 0);
  EXPECT_EQ((KnvQuery{0x901, 26, text, &size}.Answer(version->text, version->bytes)), kKnvSuccess);
  EXPECT_EQ(size, 26);
  EXPECT_STREQ(text, version->text);
}

}  // namespace
}  // namespace roz
