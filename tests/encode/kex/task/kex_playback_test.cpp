#include "encode/kex/task/kex_playback.h"

#include <filesystem>
#include <fstream>

#include "encode/kex/session/kex_playback_session.h"
#include "standin/machine.h"
#include "tests/encode/kex/task/kex_task_fixture.h"

namespace roz {
namespace {

namespace fs = std::filesystem;

// Plays from files in a folder of its own.
struct KexPlaybackTest : KexDeviceTest {
  KexPlaybackTest() {
    fs::remove_all(folder);
    fs::create_directories(folder);
    fs::current_path(folder);
    options->minOutputsFull = 2;
    options->numFeedbackFull = 8;
    EXPECT_EQ(player.Open(&device), kResultOk);
    EXPECT_EQ(queue.Initialize(&device, {}), kResultOk);
  }
  ~KexPlaybackTest() override {
    if (feedback != nullptr) feedback[1] = u32(device.submissions.size()) % 8;
    EXPECT_EQ(queue.Release(&device), kResultOk);
    player.Close(&device);
    fs::current_path(before);
    fs::remove_all(folder);
  }

  static void WriteFile(const char* name, const std::vector<u32>& words, u32 extraBytes = 0) {
    std::ofstream file(name, std::ios::binary);
    file.write(reinterpret_cast<const char*>(words.data()), words.size() * 4);
    file << std::string(extraBytes, 'x');
  }

  Result Play() {
    KexPackageSet* task = nullptr;
    if (queue.AcquireTask(&device, &task) != kResultOk) return kResultFailed;
    task->operation = kKexPlayback;
    task->SetPackage(kKexSlotEncode, KexEncodePackage{.allowedMaxBitstreamSize = 777});
    input = queue.BindInputSurface(&device);
    if (input == nullptr) return kResultFailed;
    task->SetInput(input);
    // A task stays committed until its files are right.
    return queue.Submit(&device);
  }

  const fs::path before = fs::current_path(),
                 folder = fs::path(GetMachine().temporaryFolder) / "kex_play";
  KexPackagePlayback player{kEngineKex, 3};
  KexPlaybackTaskQueue queue{
      &player,
      KexWorkSurfaceParams{.width = 64, .height = 32, .referenceCount = 1, .compact = true}};
  KexGpuBuffer* input = nullptr;
  u32* feedback = nullptr;
};

TEST_F(KexPlaybackTest, WordsGetTheBuffersOfToday) {
  WriteFile("kexIBPackage_000001.bin", std::vector<u32>(20, 0xAAAAAAAA));
  WriteFile("kexIBInputPic_000001.bin", std::vector<u32>(64 * 48 / 4, 0x01020304));
  WriteFile("kexIBPatchInfo_000001.bin",
            {1, 79, 2,  4,  0,  3,  8,  4,  16, 12, 5,  20, 17, 2,  28, 24, 18,
             0, 36, 32, 19, 40, 21, 44, 24, 49, 22, 55, 9,  56, 16, 57, 23, 79});
  ASSERT_EQ(Play(), kResultOk);
  EXPECT_TRUE(player.HadInputPicture());
  ASSERT_EQ(device.submissions.size(), 1u);

  const std::vector<u32>& words = device.submissions[0].words;
  ASSERT_EQ(words.size(), 20u);
  const auto getAddress = [&](u32 high) { return u64(words[high]) << 32 | words[high + 1]; };
  feedback = reinterpret_cast<u32*>(device.memory.At(getAddress(3)));
  ASSERT_NE(feedback, nullptr);
  EXPECT_NE(device.memory.At(getAddress(0)), nullptr);
  EXPECT_EQ(words[2], 2u * 8 * 640);
  EXPECT_EQ(words[5], 8u);
  EXPECT_EQ(getAddress(6), GetAddress(input->picture));
  EXPECT_EQ(getAddress(8), GetAddress(input->picture, 1));
  EXPECT_EQ(words[10], input->lumaPitch);
  EXPECT_EQ(words[11], 32u);
  EXPECT_EQ(words[12], 777u << 8 | 0xAA);  // not on a word
  EXPECT_EQ(words[13], 0x00AAAA00u);
  EXPECT_EQ(words[14], 0xAAAA0201u);
  EXPECT_EQ(words[19], 0x00AAAAAAu);
  EXPECT_EQ(device.submissions[0].patches.size(), 4u);
  EXPECT_EQ(device.GetPixels(input->picture)[0], 4);
  EXPECT_EQ(device.GetPixels(input->picture, 1)[15 * input->chromaPitch + 63], 1);
}

TEST_F(KexPlaybackTest, BrokenFilesPlayNothing) {
  struct Case {
    const char* name;
    u32 words, extraBytes;
    std::vector<u32> patches;
    bool isGood;
  };
  for (const Case& c :
       {Case{"too large", 1024, 1, {}, false}, Case{"nothing changes", 1024, 0, {1, 4095}, true},
        Case{"behind the end", 4, 0, {1, 16}, false}, Case{"over the end", 4, 0, {3, 13}, false},
        Case{"far behind the end", 4, 0, {3, 0xFFFFFFFE}, false},
        Case{"address over the end", 4, 0, {2, 0, 16}, false},
        Case{"unknown kind", 4, 0, {12, 0}, false},
        Case{"unknown selector", 4, 0, {17, 3, 0, 4}, false},
        Case{"cut off", 4, 0, {2, 0}, false}}) {
    SCOPED_TRACE(c.name);
    WriteFile("kexIBPackage_000001.bin", std::vector<u32>(c.words, 8), c.extraBytes);
    WriteFile("kexIBPatchInfo_000001.bin", c.patches);
    KexPackagePlayback other(kEngineKex, 3);
    ASSERT_EQ(other.Open(&device), kResultOk);
    other.BeginCommandBuffer(&device);
    other.BeginTask(kKexPlayback, 0, 0, 0, 0);
    other.SetPackage(kKexSlotBitstreamRing, {.buffer = CreateBuffer(), .value = 5});
    KexGpuBuffer* const picture = queue.BindInputSurface(&device);
    other.SetPackage(kKexSlotInput, {.input = picture});
    EXPECT_EQ(other.WriteTask(&device), c.isGood ? kResultOk : kResultFailed);
    EXPECT_FALSE(other.HadInputPicture());
    picture->ReturnToPool(&device);
    other.Close(&device);
  }
}

TEST_F(KexPlaybackTest, InputBuffersComeBackWithTheirTasks) {
  options->tossPoints = 0x50;
  for (u32 i = 1; i <= 300; ++i) {
    char name[64];
    std::snprintf(name, sizeof(name), "kexIBPackage_%06u.bin", i);
    WriteFile(name, {8, 1});
    std::snprintf(name, sizeof(name), "kexIBPatchInfo_%06u.bin", i);
    WriteFile(name, {});
    ASSERT_EQ(Play(), kResultOk) << i;
  }
}

TEST_F(KexPlaybackTest, ASessionPlaysUpToTheNextPicture) {
  options->modeMask = kKexFull;
  options->tossPoints = 0x50;
  std::unique_ptr<KexH264SessionRoot> session;
  EXPECT_EQ(KexH264PlaybackSession::Create(&device, &session), kResultFailed);
  WriteFile("kexSessionInitParams.bin", {64, 32}, 3);  // a byte is missing
  EXPECT_EQ(KexH264PlaybackSession::Create(&device, &session), kResultFailed);
  WriteFile("kexSessionInitParams.bin", {64, 0xFFFFFFFF, 0});
  EXPECT_EQ(KexH264PlaybackSession::Create(&device, &session), kResultFailed);
  WriteFile("kexSessionInitParams.bin", {64, 32, 2, 99});
  EXPECT_EQ(KexH264PlaybackSession::Create(&device, &session), kResultFailed);  // no task
  EXPECT_EQ(session, nullptr);

  WriteFile("kexIBPackage_000001.bin", {8, 1});
  for (u32 i = 2; i <= 5; ++i) {
    fs::copy_file("kexIBPackage_000001.bin", "kexIBPackage_00000" + std::to_string(i) + ".bin");
  }
  for (u32 i = 1; i <= 5; ++i) {
    WriteFile(("kexIBPatchInfo_00000" + std::to_string(i) + ".bin").c_str(), {});
  }
  WriteFile("kexIBInputPic_000003.bin", {1});
  ASSERT_EQ(KexH264PlaybackSession::Create(&device, &session), kResultOk);
  EXPECT_FALSE(session->GetStream().fieldMode);
  EXPECT_EQ(session->GetMacroblockCount(), 8u);

  KexSessionConfig config;
  session->GetConfig(&config);
  EXPECT_NE(config.groups, 0u);
  EXPECT_EQ(session->SetConfig(&device, &config), kResultOk);
  u32 taskId = 0;
  EXPECT_EQ(session->EncodePicture(&device, {}, &taskId), kResultOk);
  EXPECT_EQ(taskId, 3u);
  EXPECT_EQ(session->EncodePicture(&device, {}, &taskId), kResultFailed);  // the end
  EXPECT_EQ(session->ReInitialize(&device, {}), kResultFailed);
  DestroyKexSession(&device, std::move(session));
}

}  // namespace
}  // namespace roz
