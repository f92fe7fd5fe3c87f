#include <gtest/gtest.h>

#include "capability/manager/cap_manager.h"
#include "tests/capability/recording_manager.h"

namespace roz {
namespace {

class DecidingCore : public RecordingCore {
 public:
  using CapCore::ChangeDecisions;
  using RecordingCore::RecordingCore;
};

class FeatureQueries : public testing::Test, public CapManager {
 protected:
  FeatureQueries() : CapManager(false) {
    auto core = std::make_unique<DecidingCore>(log_);
    core->ChangeDecisions([](auto& decisions) {
      decisions.current.denoise = {7, true};
      decisions.allAvailable.denoise = {5, true};
      decisions.current.decode1stStream = {1 << 28, true};
    });
    core_ = std::move(core);
  }
  ~FeatureQueries() override { RegisterExternalFeatureCallback(nullptr, 0, 0); }

  static inline u32 lastBits = 0, calls = 0;

  [[gnu::stdcall]] static u32 Echo(u32, u32, u32 bits, u32, u32) {
    ++calls;
    return lastBits = bits;
  }

  CallLog log_;
};

TEST_F(FeatureQueries, AnswerTheCoresBitsUnlessSomebodyLimitsThem) {
  EXPECT_EQ(QueryCurrentFeature(FeatureId::Denoise), 7);
  EXPECT_EQ(QueryFeature(FeatureId::ThirdPartyFilters, 9), 9);
  RegisterExternalFeatureCallback(Echo, 1, 0);
  EXPECT_EQ(QueryCurrentFeature(FeatureId::Denoise), 3);
  EXPECT_EQ(QueryFeature(FeatureId::ThirdPartyFilters, 9), 0);
  EXPECT_EQ(QueryCurrentFeature(FeatureId::Decode1stStream), 0);
  EXPECT_EQ(lastBits, 1u << 29);
}

TEST_F(FeatureQueries, ReadWhatTheLastBltPublished) {
  calls = 0;
  RegisterExternalFeatureCallback(Echo, 2, 0);
  EXPECT_EQ(QueryCurrentFeature(FeatureId::Denoise), 0);
  EXPECT_EQ(QueryAvailableFeature(FeatureId::Denoise), 1);
  EXPECT_EQ(calls, 0);
  PublishCurrentFeatures(1, 2);
  EXPECT_EQ(calls, 1);
  EXPECT_EQ(QueryCurrentFeature(FeatureId::Denoise), 3);
}

TEST(ModeSet, MergesOnlyWhatSomebodyHasSet) {
  ModeSet set, other;
  set.denoise = {3, true};
  set.scaling = {1, true};
  set.passState = 5;
  other.scaling = {0, true};
  set.MergeValid(other);
  EXPECT_EQ(set.denoise.modes, 3);
  EXPECT_EQ(set.scaling.modes, 0);
  EXPECT_EQ(set.passState, 0);
}

}  // namespace
}  // namespace roz
