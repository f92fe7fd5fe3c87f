#include "encode/xep/header/hevc_header_writer.h"

#include <algorithm>
#include <string>

#include "core/resource/resource_create_desc.h"
#include "encode/xep/pipeline/encode_submit_queue.h"
#include "encode/xep/session/xep_hevc_encode_task.h"
#include "encode/xep/stats/encode_stats_logger.h"
#include "gpu/surfaces/surface_base.h"
#include "tests/encode/xep/pipeline/xep_stages.h"

namespace roz {
namespace {

using Codes = std::vector<u32>;

// The stage between a session and the end of the chain.
struct HevcHeaderWriterTest : XepStagesTest {
  HevcHeaderWriterTest() {
    HevcSequenceBlock& sequence = parameters.sequence;
    sequence.level = 120;
    sequence.codedWidth = 320, sequence.codedHeight = 160;
    sequence.lumaPitch = sequence.chromaPitch = 512;
    sequence.ctbSize = 64, sequence.minCodingBlockSize = 8;
    sequence.temporalLayerCount = 1;
    sequence.irapsPerIdr = 1;
    parameters.pictureA = {.layersInUse = 1, .insertAud = true};
  }
  ~HevcHeaderWriterTest() override {
    if (writer != nullptr) writer->Release(&device);
  }

  // Anew, with the encoder of a generation: 0 to 3.
  void Start(u32 number) {
    if (writer != nullptr) writer->Release(&device);
    pool.reset();
    generation->ReleaseBuffers(&device);

    parameters.sequence.saoDisabled = number < 2;  // as the session has it
    options->qmcFlag = number == 1;
    options->qmc2Flag = number == 2;
    options->qmc3Flag = number == 3;
    generation = ChooseGeneration(*options, XepSessionType::Hevc);
    generation->outputSlotSize = 4096;
    ASSERT_EQ(generation->AllocateBuffers(&device), kResultOk);
    pool = std::make_unique<XepHevcTaskCache>(*generation);
    writer = std::make_unique<HevcHeaderWriter>(*generation);
    ASSERT_EQ(writer->WriteParameterSets(&device, parameters), kResultOk);
    writer->SetNext(&last);
  }

  XepHevcEncodeTask* NewTask(HevcPictureControlBlock control = {}) {
    auto* const task = static_cast<XepHevcEncodeTask*>(pool->Get(&device, RequestKind::Picture));
    control.inputPicture = inputs.Get(picture);
    task->blocks = kBlockPictureControl;
    task->control = control;
    task->hdrMetadata = std::exchange(metadata, {});
    return task;
  }

  // The firmware's codes of the headers before the next picture.
  Codes Run(const HevcPictureControlBlock& control = {}, Result expected = kResultOk) {
    XepHevcEncodeTask* const task = NewTask(control);
    EXPECT_EQ(writer->Process(&device, task), expected);
    packages = GetPackages(*task);
    nalKind = HevcNalKind(task->nalKind);
    qpMapMode = task->control.qpMapMode;
    task->Recycle(&device);

    Codes codes;
    for (const auto& package : packages) {
      if (package.id == 0x0A) codes.push_back(package.payload[0]);
    }
    return codes;
  }

  // Of the last picture; empty: it came without.
  Codes FindHeader(u32 code) const {
    const auto found = std::ranges::find_if(packages, [code](const auto& package) {
      return package.id == 0x0A && package.payload[0] == code;
    });
    return found != packages.end() ? found->payload : Codes();
  }

  HevcHeaderParameters parameters;
  HevcHdrMetadataBlock metadata;  // of the next picture
  std::unique_ptr<HevcHeaderWriter> writer;
  std::vector<XepEncoderBlock::Package> packages;
  HevcNalKind nalKind = {};
  u32 qpMapMode = 0;
};

TEST_F(HevcHeaderWriterTest, WritesParameterSetsWhenTheyAreDue) {
  const Codes all = {0, 1, 2, 3}, none = {0};
  struct Case {
    u32 repeatMode, refreshMode;
    Codes third;  // headers of the third picture, which begins a period
  };
  for (const Case& c :
       {Case{0, 0, none}, Case{1, 0, all}, Case{2, 0, all}, Case{1, 1, all}, Case{2, 1, none}}) {
    parameters.sequence.headerRepeatMode = c.repeatMode;
    parameters.sequence.intraRefreshMode = c.refreshMode;
    parameters.sequence.intraRefreshPeriod = 2;
    parameters.sequence.idrPeriod = 2;
    Start(2);
    EXPECT_EQ(Run(), all);
    EXPECT_EQ(Run(), none);
    EXPECT_EQ(Run(), c.third) << c.repeatMode << c.refreshMode;
    EXPECT_EQ(Run({.forceHeaders = true}), all);
  }

  // In the firmware's order, the access unit delimiter in whole words.
  Codes ids;
  for (const auto& package : packages) ids.push_back(package.id);
  EXPECT_EQ(ids, (Codes{0x0A, 0x0A, 0x0A, 0x0A, 0x0B, 0x11, 0x10}));
  EXPECT_EQ(packages[0].payload, (Codes{0, 7, 1, 0x46013000}));
}

TEST_F(HevcHeaderWriterTest, MapsBeginWithThePpsThatAnnouncesThem) {
  const Codes all = {0, 1, 2, 3}, none = {0};
  const HevcPictureControlBlock map = {.qpMap = picture, .qpMapMode = 1};
  struct Case {
    u32 layers, method;
    std::vector<Codes> headers;  // of the pictures with maps
    std::vector<u32> modes;      // that they have
  };
  for (const Case& c : {Case{1, 0, {all, none}, {1, 1}}, Case{1, 3, {none, none}, {1, 1}},
                        Case{3, 0, {none, none, none, all, none}, {0, 0, 0, 1, 1}}}) {
    parameters.sequence.temporalLayerCount = parameters.pictureA.layersInUse = c.layers;
    parameters.pictureB.method = c.method;
    Start(2);
    Run();
    const auto pps = FindHeader(3);
    last.result = kResultFailed;
    Run(map, kResultFailed);
    last.result = kResultOk;
    for (size_t i = 0; i < c.headers.size(); ++i) {
      EXPECT_EQ(Run(map), c.headers[i]) << c.layers << ": " << i;
      EXPECT_EQ(qpMapMode, c.modes[i]) << c.layers << ": " << i;
      if (c.headers[i] == all) {
        EXPECT_NE(FindHeader(3), pps);
      }
    }
  }
}

TEST_F(HevcHeaderWriterTest, ARefusedPictureLeavesNoTrace) {
  Start(2);
  last.result = kResultFailed;
  metadata = {.lightLevelMode = 1};
  EXPECT_EQ(Run({}, kResultFailed), (Codes{0, 1, 2, 3, 7}));
  last.result = kResultOk;
  EXPECT_EQ(Run(), (Codes{0, 1, 2, 3, 7}));
  EXPECT_EQ(nalKind, HevcNalKind::Idr);
  EXPECT_EQ(Run(), Codes{0});
  EXPECT_EQ(nalKind, HevcNalKind::ReferencedTrailing);

  XepHevcEncodeTask* const empty = NewTask();
  inputs.Put(&device, std::exchange(empty->control.inputPicture, nullptr));
  EXPECT_EQ(writer->Process(&device, empty), kResultInvalid);
  empty->Recycle(&device);
}

TEST_F(HevcHeaderWriterTest, SendsMetadataWithThePictureThatTheyAreFor) {
  Start(3);
  Run();
  metadata = {.masteringDisplayMode = 2, .lightLevelMode = 1};
  EXPECT_EQ(Run(), (Codes{0, 7}));
  EXPECT_EQ(Run(), Codes{0});
  EXPECT_EQ(Run({.typeRequest = 1}), (Codes{0, 6}));
  EXPECT_EQ(Run({.typeRequest = 1}), Codes{0});

  // Older firmware has no packages for them.
  for (const u32 number : {0, 1}) {
    Start(number);
    metadata = {.masteringDisplayMode = 1, .lightLevelMode = 1};
    Run();
  }
}

TEST_F(HevcHeaderWriterTest, DividesTheContextBuffer) {
  struct Case {
    bool highBitDepth;
    u32 secondPictureMode, statisticsMode;
    u32 first, secondPicture, size;
  };
  constexpr u32 kLuma = 512 * 160, kChroma = kLuma / 2, kAll = kLuma + kChroma;
  for (const Case& c :
       {Case{false, 0, 0, 0, 0, 2 * kAll}, Case{false, 1, 0, 0, kAll, 4 * kAll + 3 * kLuma},
        Case{false, 0, 1, 512, 512 + kAll, 512 + 4 * kAll + 3 * kLuma},
        Case{true, 0, 0, 0, 0, 2 * (2 * kLuma + 4 * kChroma)}}) {
    parameters.sequence.tableParams.highBitDepth = c.highBitDepth;
    parameters.sequence.secondPictureMode = c.secondPictureMode;
    parameters.sequence.statisticsMode = c.statisticsMode;
    options->pictureStatistics = true;
    Start(2);

    XepHevcEncodeTask* const task = NewTask();
    ASSERT_EQ(writer->Process(&device, task), kResultOk);
    const auto references = task->packages->GetReferences();
    ASSERT_EQ(references.size(), 1u);
    const u32 height = references[0].resource->height;
    EXPECT_EQ(height, c.size / 256);
    const auto all = GetPackages(*task);
    const auto context = std::ranges::find(all, 0x11u, &XepEncoderBlock::Package::id);
    ASSERT_NE(context, all.end());
    EXPECT_EQ(context->payload[6], c.first);
    EXPECT_EQ(context->payload[76], c.secondPicture);
    task->Recycle(&device);
  }

  parameters.sequence.longTermRefCount = 16;
  EXPECT_EQ(HevcHeaderWriter(*generation).WriteParameterSets(&device, parameters), kResultInvalid);
}

// The whole way of the oldest generation, whose headers don't pass the firmware.
TEST_F(HevcHeaderWriterTest, HeadersComeOutBeforeTheData) {
  Start(0);
  device.AddWriter(kEngineHevcEncode0);
  device.gpu.SetHandler(kEngineHevcEncode0, std::ref(encoder));
  EncodeCommandSubmitter submitter(0);
  ASSERT_EQ(submitter.Begin(&device), kResultOk);
  EncodeSubmitQueue queue(*generation, submitter, nullptr);
  ASSERT_EQ(queue.Initialize(), kResultOk);
  writer->SetNext(nullptr);
  writer->SetNext(&queue);

  ASSERT_EQ(writer->Process(&device, pool->Get(&device, RequestKind::StartStream)), kResultOk);
  ASSERT_EQ(writer->Process(&device, NewTask()), kResultOk);
  ASSERT_EQ(writer->Process(&device, NewTask()), kResultOk);

  struct Piece {
    u32 taskId, size;
    bool isFirst, isLast;
    u32 segment, pictureKind, nalKind;
  };
  XepFeedbackRecord record;
  for (const Piece& piece : {Piece{2, 0, true, false, XepFeedbackRecord::kHeader, 0, 0},
                             Piece{2, 4, false, true, XepFeedbackRecord::kData, 0, 0},
                             Piece{3, 7, true, false, XepFeedbackRecord::kHeader, 0, 0},
                             Piece{3, 4, false, true, XepFeedbackRecord::kData, 1, 5}}) {
    record = {};
    ASSERT_EQ(queue.PollFeedback(&device, record), kResultOk);
    EXPECT_EQ(record.taskId, piece.taskId);
    EXPECT_EQ(record.isFirst, piece.isFirst);
    EXPECT_EQ(record.isLast, piece.isLast);
    EXPECT_EQ(record.segment, piece.segment);
    EXPECT_EQ(record.pictureKind, piece.pictureKind);
    EXPECT_EQ(record.nalKind, piece.nalKind);
    if (piece.size != 0) {
      EXPECT_EQ(record.size, piece.size);
      continue;
    }
    const std::string bytes(record.data, record.data + record.size);
    size_t end = 0;
    for (const char nalType : {'\x46', '\x40', '\x42', '\x44'}) {
      const size_t start = bytes.find(std::string("\0\0\0\1", 4) + nalType, end);
      EXPECT_TRUE(start != std::string::npos && (end != 0 || start == 0));
      end = start + 1;
    }
  }
  EXPECT_EQ(queue.PollFeedback(&device, record), kResultBusy);

  ASSERT_EQ(writer->Process(&device, pool->Get(&device, RequestKind::EndStream)), kResultOk);
  EXPECT_EQ(queue.PollFeedback(&device, record), kResultBusy);
  queue.Release(&device);
  submitter.End();
}

TEST_F(HevcHeaderWriterTest, ProtectedPicturesBeginAnewInProtectedMemory) {
  parameters.sequence.temporalLayerCount = parameters.pictureA.layersInUse = 3;
  Start(2);
  const auto isIdr = [&] {
    Run();
    return nalKind == HevcNalKind::Idr;
  };
  EXPECT_TRUE(isIdr());
  EXPECT_FALSE(isIdr());
  const u32 count = device.liveResources;
  picture->protectedContent = true;
  EXPECT_TRUE(isIdr());
  EXPECT_FALSE(isIdr());
  EXPECT_EQ(device.liveResources, count + 1) << "waiting requests name the one before";
}

}  // namespace
}  // namespace roz
