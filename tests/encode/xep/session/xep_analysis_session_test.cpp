#include "encode/xep/session/xep_analysis_session.h"

#include <gtest/gtest.h>

#include <vector>

#include "encode/xep/property/analysis_properties.h"

namespace roz {
namespace {

using Third = AnalysisProperty;
using Ids = std::vector<u32>;

struct XepAnalysisSessionTest : testing::Test {
  XepAnalysisSessionTest() { EXPECT_EQ(session.Initialize(), kResultOk); }

  void Set(XepPropertyId id, u32 word) {
    const XepTypedValue value{.type = session.FindProperty(0, id)->row.type, .word = word};
    EXPECT_EQ(session.SetPropertyValue(id, &value), kEncodeOk) << id;
  }

  // The ids of the next picture's packages.
  Ids Run() {
    packages.Reset();
    EXPECT_EQ(session.ProcessPicture(nullptr, packages), kResultOk);
    Ids ids;
    for (auto words = packages.GetWords(); !words.empty(); words = words.subspan(words[0] / 4)) {
      ids.push_back(words[1]);
    }
    return ids;
  }

  XepAnalysisSession session;
  XepUnifiedFirmwareInterface packages{GetFirmwareVersion(XepCodec::H264, FirmwareInterface::V14)};
};

const Ids kAll = {3, 0x200001, 0x200004, 0x200002, 0x1000009, 8};

TEST_F(XepAnalysisSessionTest, PicturesCarryWhatChanged) {
  session.CloseConfiguration();
  EXPECT_EQ(Run(), kAll);
  EXPECT_EQ(Run(), Ids());
  Set(Third::Qp, 30);
  EXPECT_EQ(Run(), Ids{8});
  EXPECT_EQ(packages.GetWords()[2], 30u);

  session.Release();
  Set(Third::H264ConfigPair2A, 7);  // replaces the preset
  session.CloseConfiguration();
  EXPECT_EQ(Run(), (Ids{3, 0x200001, 0x200004, 0x200002, 0x10000002, 0x10200001, 8}));
  session.Release();
  session.SelectPreset();
  EXPECT_EQ(Run(), kAll);
}

TEST_F(XepAnalysisSessionTest, SizesOfAPicture) {
  Set(Third::PictureWidth, 1000);
  Set(Third::PictureHeight, 500);
  XepAnalysisParameterRecord record;
  session.ApplyProperties(&record);
  EXPECT_EQ(record.codedWidth, 1024u);
  EXPECT_EQ(record.codedHeight, 512u);
  EXPECT_EQ(record.pitch, 1024u);

  Run();
  const std::vector<u32> sizes(packages.GetWords().begin() + 3, packages.GetWords().begin() + 7);
  EXPECT_EQ(sizes, (std::vector<u32>{1024, 512, 24, 12}));
}

}  // namespace
}  // namespace roz
