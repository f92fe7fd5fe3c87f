#include "core/settings/tweak_memory.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstring>

#include "core/settings/driver_settings.h"
#include "standin/machine.h"

namespace roz {
namespace {

struct Record {
  char name[60];
  f32 value;
};

// The tool that publishes values.
class TweakMemoryTest : public testing::Test {
 protected:
  TweakMemoryTest() {
    settings_.values[kSetting_TPActive] = 1;
    bool existed = false;
    records_ = static_cast<Record*>(
        os::MapSharedMemory("TweakingParameterDataName", 1024 * sizeof(Record), &existed));
  }
  ~TweakMemoryTest() override { os::UnmapSharedMemory(records_, 1024 * sizeof(Record)); }

  void Publish(u32 index, const char* name, f32 value) {
    std::memset(records_[index].name, 0, sizeof(Record::name));
    std::memcpy(records_[index].name, name, std::min(std::strlen(name), sizeof(Record::name)));
    records_[index].value = value;
  }

  DriverSettings settings_;
  TweakMemory tweaks_;
  Record* records_ = nullptr;
};

TEST_F(TweakMemoryTest, AnswersWhatIsPublishedNow) {
  Publish(0, "Strength", -2.75f);
  ASSERT_EQ(tweaks_.Open(settings_), kResultOk);
  EXPECT_EQ(tweaks_.GetFloat(ROZ_TWEAK("Strength"), 1), -2.75f);
  EXPECT_EQ(tweaks_.GetInt(ROZ_TWEAK("Strength"), 1), -2);
  EXPECT_EQ(tweaks_.GetUInt(ROZ_TWEAK("Strength"), 1), 0u);
  EXPECT_FALSE(tweaks_.GetBool(ROZ_TWEAK("Strength"), true));

  records_[0].value = 1e20f;
  EXPECT_EQ(tweaks_.GetInt(ROZ_TWEAK("Strength"), 1), 0x7FFFFFFF);
  EXPECT_EQ(tweaks_.GetUInt(ROZ_TWEAK("Strength"), 1), 0xFFFFFFFFu);
  EXPECT_TRUE(tweaks_.GetBool(ROZ_TWEAK("Strength"), false));
  records_[0].value = std::nanf("");
  EXPECT_EQ(tweaks_.GetInt(ROZ_TWEAK("Strength"), 1), 0);

  // A default comes back as it is, also where no float can hold it.
  EXPECT_EQ(tweaks_.GetUInt(ROZ_TWEAK("strength"), 16'777'217), 16'777'217u);
  EXPECT_EQ(tweaks_.GetInt("Strength", 16'777'217), 16'777'217);
  EXPECT_EQ(tweaks_.GetFloat(nullptr, 5), 5);
}

TEST_F(TweakMemoryTest, SearchesNoFurtherThanTheList) {
  Publish(1, "BehindTheEnd", 3);
  ASSERT_EQ(tweaks_.Open(settings_), kResultOk);
  EXPECT_EQ(tweaks_.GetFloat(ROZ_TWEAK("BehindTheEnd"), 1), 1);

  const std::string longName(60, 'n');
  for (u32 i = 0; i < 1024; ++i) Publish(i, "Other", 2);
  Publish(1023, longName.c_str(), 4);
  EXPECT_EQ(tweaks_.GetFloat((ROZ_NAME_MARKER + longName + "tail").c_str(), 1), 4);
  EXPECT_EQ(tweaks_.GetFloat(ROZ_TWEAK("Absent"), 1), 1);
}

TEST_F(TweakMemoryTest, StaysClosedUnlessItIsWantedAndThere) {
  Publish(0, "Strength", 2);
  settings_.values[kSetting_TPActive] = 0;
  EXPECT_EQ(tweaks_.Open(settings_), kResultOk);
  EXPECT_EQ(tweaks_.GetFloat(ROZ_TWEAK("Strength"), 1), 1);

  settings_.values[kSetting_TPActive] = 1;
  GetMachine().hasSharedMemory = false;
  EXPECT_EQ(tweaks_.Open(settings_), kResultOk);
  EXPECT_EQ(tweaks_.GetFloat(ROZ_TWEAK("Strength"), 1), 1);
  GetMachine().hasSharedMemory = true;

  EXPECT_EQ(tweaks_.Open(settings_), kResultOk);
  EXPECT_EQ(tweaks_.GetFloat(ROZ_TWEAK("Strength"), 1), 2);
  tweaks_.Close();
  EXPECT_EQ(tweaks_.GetFloat(ROZ_TWEAK("Strength"), 1), 1);
}

TEST(StripNameMarker, NeedsANameAndRoomForAllOfIt) {
  char out[16] = "old";
  EXPECT_EQ(StripNameMarker(out, ROZ_TWEAK(""), sizeof(out)), 0u);
  EXPECT_EQ(StripNameMarker(out, ROZ_TWEAK("Name"), sizeof(out)), 0u);
  EXPECT_STREQ(out, "old");
  EXPECT_EQ(StripNameMarker(out, ROZ_TWEAK("Nam"), sizeof(out)), 3u);
  EXPECT_STREQ(out, "Nam");
}

}  // namespace
}  // namespace roz
