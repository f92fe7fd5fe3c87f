/*
 * Plays the part of an application that talks to the H.264 factory through arrays of 32-bit words.
 * A test hands over the addresses of its arrays as numbers; Execute leaves a status in the third
 * word of the command block, and answers go to the fixture's output array or to blocks it points
 * to. Tests with a session first set a level with command 1 or 49, because the level decides which
 * codes, flags and block lengths apply, then create a stream whose handle the fixture keeps for
 * later commands. The last test checks the lookup in extension chains by itself.
 */
#include "encode/kex/interface/kex_h264_factory.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <vector>

#include "core/adapter/platform_info.h"
#include "core/device/device_shell.h"
#include "encode/kex/interface/kex_extension_chain.h"
#include "platform/os.h"
#include "tests/encode/kex/session/kex_session_fixture.h"

namespace roz {
namespace {

using Words = std::vector<u32>;

// The cast compiles only where a pointer fits in 32 bits. The number doesn't keep its array alive,
// so the array must outlast the commands that use it.
u32 At(const void* block) { return reinterpret_cast<u32>(block); }

struct KexH264FactoryTest : KexFirmwareTest {
  // This body runs before the base class is torn down, so the device still exists while the
  // factory lets go of it.
  ~KexH264FactoryTest() override { factory.Release(&device); }

  // The values begin with the third word of the command's input.
  EncodeStatus Run(u32 command, const Words& values = {}, std::vector<VideoResource*> pictures = {},
                   u32 flags = 0) {
    Words words = {0, flags};
    words.insert(words.end(), values.begin(), values.end());
    // Short inputs are filled up with zeros to 16 words, so a command finds zero in what the test
    // left out. More than 14 values would be cut off here.
    words.resize(16);
    // The words are the command, the session, the status, and the addresses of input and output.
    // The status is read back from the third word after the call.
    u32 block[5] = {command, session, 1, At(words.data()), At(output)};
    // Execute returns 1 for refused commands too, so its return value says nothing about the
    // outcome.
    EXPECT_EQ(factory.Execute(&device, block, u32(pictures.size()), pictures.data()), 1u);
    return EncodeStatus(block[2]);
  }
  // The major number goes in the upper half of the word and the minor number stays 0: level 18 is
  // sent as 0x120000.
  void SetLevel(u32 major) { EXPECT_EQ(Run(1, {major << 16}), kEncodeOk); }

  // Here the fifth word isn't an output address but receives the handle. It starts as 7 so that a
  // failed creation has to clear it: the Creation test expects a session of 0 after each failure.
  EncodeStatus Create(u32 command, const u32* words) {
    u32 block[5] = {command, 0, 1, At(words), 7};
    EXPECT_EQ(factory.Execute(&device, block, 0, nullptr), 1u);
    session = block[4];
    return EncodeStatus(block[2]);
  }
  // The second word tells whether a notification block is given, and its address follows in the
  // sixth. The parameters are passed by address, so their length isn't told; it depends on the
  // level and the engine code.
  EncodeStatus CreateStream(u32 engineCode, const Words& parameters, const u32* notification = {}) {
    const u32 words[] = {0, notification != nullptr, engineCode,    At(parameters.data()),
                         0, At(notification),        0 /* of 16 */, 0};
    return Create(5, words);
  }
  // The handle itself stands where other commands have the address of their input. The session
  // member isn't cleared, which lets a test send a dead handle again.
  EncodeStatus Destroy(u32 command = 6) {
    u32 block[5] = {command, 0, 1, session, At(output)};
    factory.Execute(&device, block, 0, nullptr);
    return EncodeStatus(block[2]);
  }

  // Only the first 11 of the 23 words are set. Words 2 and 3 are the size and word 9 can ask for
  // hidden layers; tests change single words by these indexes.
  static Words GetFullParameters() {
    Words words(23);
    std::ranges::copy(Words{0, 0, 640, 480, 30, 1, 1, 66, 30, 0, 5}, words.begin());
    return words;
  }
  // Layered streams have a block of their own: word 10 is a layer code here, and the 5 that ends
  // the full block at word 10 comes at word 13.
  static Words GetSvcParameters() {
    Words words(19);
    std::ranges::copy(Words{0, 0, 640, 480, 30, 1, 1, 66, 30, 0, 1, 8, 9, 5}, words.begin());
    return words;
  }

  // The items are pairs of a kind and an address: kind 1 brings the parameters, and kind 2 has no
  // address because its picture comes from the list given to Execute. Structure 1 is a frame, 2
  // and 3 are fields. On success output[2] holds the number of the output.
  EncodeStatus Encode(u32 structure = 1, u32 pictureType = 0) {
    u32 parameters[18] = {0, 0, 0, structure, pictureType};
    const u32 items[] = {1, At(parameters), 2, 0};
    return Run(13, {2, At(items)}, {input});
  }

  KexH264Factory factory;
  u32 session = 0;
  // Both input and answer: tests store block addresses in words 2 and 3 before a command, and
  // commands such as Encode write over word 2. The address must therefore be stored again before
  // the next read.
  u32 output[80] = {};
};

// --- Versions and capabilities

TEST_F(KexH264FactoryTest, Versions) {
  struct Case {
    u32 command, major, minor;
    EncodeStatus status;
    u32 answer, modeCount;  // the mode of layered streams shows from level 4 on
  };
  options->modeMask = 0xF;
  // The rows build on each other, since a refused version leaves the level of the row before: 18.1
  // is refused, but the three modes of 18.3 remain. The answer is the highest version, with
  // 0x120003 for 18.3, and comes even when 18.1 is refused; version 1.9 gets none.
  for (const Case& row :
       {Case{1, 1, 9, kEncodeBadKexVersion, 0, 2}, Case{1, 3, 0, kEncodeOk, 0x120003, 2},
        Case{1, 18, 3, kEncodeOk, 0x120003, 3}, Case{1, 18, 1, kEncodeBadKexVersion, 0x120003, 3},
        Case{49, 2, 0, kEncodeOk, 0x60000, 2}, Case{49, 6, 1, kEncodeBadKexVersion, 0x60000, 2},
        Case{49, 7, 0, kEncodeOk, 0x60000, 3}}) {
    output[2] = 0;
    EXPECT_EQ(Run(row.command, {row.major << 16 | row.minor}), row.status) << row.major;
    EXPECT_EQ(output[2], row.answer) << row.major << "." << row.minor;
    EXPECT_EQ(Run(2), kEncodeOk);
    EXPECT_EQ(output[2], row.modeCount) << row.major << "." << row.minor;
  }

  u32 codes[3] = {};
  output[3] = At(codes);
  // The input says how many codes the list can hold. Three are to be told, so room for two is
  // refused.
  EXPECT_EQ(Run(3, {2}), kEncodeListTooSmall);
  EXPECT_EQ(Run(3, {3}), kEncodeOk);
  EXPECT_EQ(Words(codes, codes + 3), (Words{1, 3, 2}));
}

TEST_F(KexH264FactoryTest, CapabilitiesGrowWithTheLevel) {
  struct Case {
    u32 major, minor, engineCode;
    EncodeStatus status;
    u32 mask;
  };
  // A mask of 99 means that the block wasn't touched, because it is filled with 99 before the
  // command. Engine code 3 is a bad argument at level 3 and known from level 4 on.
  for (const Case& row :
       {Case{2, 0, 1, kEncodeOk, 0}, Case{3, 0, 3, kEncodeBadArgument, 99},
        Case{4, 0, 1, kEncodeOk, 1}, Case{4, 0, 3, kEncodeOk, 0}, Case{18, 3, 1, kEncodeOk, 0x7F},
        Case{18, 3, 3, kEncodeOk, 3}, Case{18, 3, 2, kEncodeFailed, 99},
        Case{18, 3, 4, kEncodeBadArgument, 99}}) {
    EXPECT_EQ(Run(1, {row.major << 16 | row.minor}), kEncodeOk);
    u32 block[175];
    std::ranges::fill(block, 99);
    output[2] = At(block);
    EXPECT_EQ(Run(4, {row.engineCode}), row.status) << row.major;
    EXPECT_EQ(block[1], row.mask) << row.major << " " << row.engineCode;
    if (row.status != kEncodeOk) continue;
    EXPECT_EQ(block[2], device.kexLimits->GetBlock(1).words[0]);
    EXPECT_EQ(block[83], device.kexLimits->GetBlock(1).words[25]);  // levels
    EXPECT_EQ(block[84], 10u);
    // Applications of level 4 have a shorter block, so this later word must keep its 99; writing
    // it would run past the end of their memory.
    if (row.engineCode == 1 && row.major == 4) {
      EXPECT_EQ(block[167], 99u);
    }
  }
}

TEST_F(KexH264FactoryTest, Questions) {
  u32 query[20] = {0, 0, 1, 0, 1, 1}, answer[20] = {};
  query[11] = 1920;
  query[12] = 1080;
  output[2] = At(answer);
  EXPECT_EQ(Run(25, {2, At(query)}), kEncodeOk);
  // 1920x1080 takes 120 x 68 = 8160 macroblocks, which is too many for level 3.2 with its 5120 but
  // fits the 8192 of level 4, written as 40.
  EXPECT_EQ(answer[2], 40u);  // the lowest level for such pictures
  EXPECT_EQ(answer[4], 1920u);
  EXPECT_EQ(answer[7], 1080u);
  // A height of 8 is too small for question 2, while question 3 is still answered with the same
  // query.
  query[12] = 8;
  EXPECT_EQ(Run(25, {2, At(query)}), kEncodeFailed);
  EXPECT_EQ(Run(25, {3, At(query)}), kEncodeOk);
  EXPECT_EQ(answer[2], 1u);
  EXPECT_EQ(Run(25, {5, At(query)}), kEncodeFailed);  // nobody watches the power source
  EXPECT_EQ(Run(25, {6, At(query)}), kEncodeBadArgument);
  EXPECT_EQ(Run(25, {1}), kEncodeBadArgument);

  EXPECT_EQ(Run(59), kEncodeOk);
  EXPECT_EQ(Words(&output[2], &output[6]), (Words{3, 0, 1, 2}));

  auto& location = device.shell->platform->adapter.busLocation;
  location[0] = 5, location[1] = 6, location[2] = 7;
  u32 word = 0xABCFFFFF;
  u32 block[5] = {60, 0, 1, At(&word), 0};
  EXPECT_EQ(factory.Execute(&device, block, 0, nullptr), 1u);
  // The low 20 bits are replaced by the bus location and the upper 12 are kept: 5 << 8 | 6 << 3 |
  // 7 is 0x537, and 0xABC stays in front.
  EXPECT_EQ(word, 0xABC00537u);
}

// --- Sessions

TEST_F(KexH264FactoryTest, PictureRoad) {
  EXPECT_EQ(Run(1, {0x120003}), kEncodeOk);
  // A lambda without captures is needed to get a plain function pointer, so the counter has to be
  // static. It is set to 0 by hand because a static keeps its value when the test is repeated.
  static std::atomic<u32> notifications;
  notifications = 0;
  void (*const notify)(void*) = [](void* context) { notifications += context == nullptr; };
  const u32 notification[] = {0, 0, 0, reinterpret_cast<u32>(notify)};
  ASSERT_EQ(CreateStream(1, GetFullParameters(), notification), kEncodeOk);
  ASSERT_EQ(Encode(), kEncodeOk);
  const u32 firstId = output[2];
  ASSERT_EQ(Encode(), kEncodeOk);

  // The first output and its data, with all details; then as copies.
  u32 picture[8] = {32}, statistics[4] = {16};
  // The first word of each block is its size in bytes: 40 for ten words, 32 for eight, 16 for
  // four. The second word of a record asks for details; the second record asks for none and gives
  // no addresses.
  u32 records[2][10] = {{40, 7, 0, 0, 0, 0, 0, 0, At(picture), At(statistics)}, {40}};
  output[3] = At(records);
  u8 copy[200] = {};
  // The chain is 32 bytes long and holds one item of 24 bytes and kind 1. Its data begin at word 4
  // with the number that the caller expects, and end with the address for the copies.
  Words extension = {32, 0xD7BC85E9, 24, 1, 0xFF, 2, 0, At(copy)};
  ASSERT_EQ(Run(15, {1, At(extension.data())}), kEncodeOk);
  EXPECT_EQ(output[2], 1u);
  EXPECT_EQ(Words(records[0], records[0] + 4), (Words{40, 7, firstId, 1}));
  EXPECT_EQ(records[0][5], firmware.outputBytes);
  EXPECT_EQ(*reinterpret_cast<const u8*>(records[0][4]), 1);
  EXPECT_EQ(picture[2], 0u);           // an IDR picture
  EXPECT_EQ(extension[4] & 0xFF, 0u);  // another number was expected

  // The array is passed again as the first call left it, so its low byte is now the expected 0.
  // This time the copies are made and the number moves on to 1.
  ASSERT_EQ(Run(15, {2, At(extension.data())}), kEncodeOk);
  EXPECT_EQ(output[2], 2u);
  EXPECT_EQ(extension[4] & 0xFF, 1u);
  EXPECT_EQ(extension[6], 2u);
  const auto getWord = [&](u32 index) {
    u32 word;
    std::memcpy(&word, copy + 4 * index, sizeof(word));
    return word;
  };
  // The copies are mixed by XOR with a counter that grows by a fixed step. The plain words of the
  // first output are 0x01010101, so words 0 and 1 reveal start and step. The counter runs on into
  // the second output: word 25 must be 0x02020202 ^ (start + 25 * step).
  const u32 step = (getWord(1) ^ 0x01010101) - (getWord(0) ^ 0x01010101);
  EXPECT_NE(step, 0u);
  for (u32 i = 2; i < 50; ++i) {
    const u32 data = i < 25 ? 0x01010101 : 0x02020202;
    EXPECT_EQ(getWord(i) ^ data, (getWord(0) ^ 0x01010101) + i * step) << i;
  }

  // Once the first output has been given up by its number, command 14 has to answer with another
  // one.
  EXPECT_EQ(Run(16, {firstId}), kEncodeOk);
  EXPECT_EQ(Run(14), kEncodeOk);
  EXPECT_NE(output[2], firstId);
  EXPECT_EQ(output[6], firmware.outputBytes);
  // Notifications may come later than the outputs, so the test waits for them, but for a limited
  // number of turns: a lost one then fails the test instead of hanging it.
  for (u32 i = 0; i < 2000 && notifications < 2; ++i) os::Sleep(1);
  EXPECT_EQ(notifications, 2u);
  ASSERT_EQ(Encode(), kEncodeOk);
  EXPECT_EQ(Destroy(), kEncodeOk);  // with a notification on its way
  EXPECT_EQ(Destroy(), kEncodeBadArgument);
  EXPECT_EQ(Run(13), kEncodeBadArgument);
}

TEST_F(KexH264FactoryTest, BrokenOutputsHideNoOthers) {
  SetLevel(18);
  ASSERT_EQ(CreateStream(1, GetFullParameters()), kEncodeOk);
  ASSERT_EQ(Encode(), kEncodeOk);
  ASSERT_EQ(Encode(), kEncodeOk);
  u32 picture[4] = {16};
  u32 records[2][10] = {{40}, {40}};
  output[3] = At(records);
  ASSERT_EQ(Run(15, {2}), kEncodeOk);
  ASSERT_EQ(output[2], 2u);
  // The seventh word after the size is the address of what the firmware wrote about this output,
  // so the test can spoil it in place. The offset now points far outside the output.
  reinterpret_cast<u32*>(records[0][7])[3] = 0xFFFFFFFF;  // where its data begins

  // The second word asks for details on the way in and tells what was given on the way out, so it
  // must be set again before each call.
  for (auto& record : records) {
    record[1] = 2;
    record[8] = At(picture);
  }
  ASSERT_EQ(Run(15, {2}), kEncodeOk);
  ASSERT_EQ(output[2], 2u);
  // Both outputs are still counted. The broken one has status 2 and no picture details (1), the
  // good one has status 1 and its details (3).
  EXPECT_EQ(records[0][3], 2u);
  EXPECT_EQ(records[0][1], 1u);
  EXPECT_EQ(records[1][3], 1u);
  EXPECT_EQ(records[1][1], 3u);

  records[1][1] = 2;
  picture[0] = 12;  // too small
  EXPECT_EQ(Run(15, {2}), kEncodeBadArgument);
}

TEST_F(KexH264FactoryTest, TellsOfATaskThatTheFirmwareLeft) {
  SetLevel(18);
  ASSERT_EQ(CreateStream(1, GetFullParameters()), kEncodeOk);
  ASSERT_EQ(Encode(), kEncodeOk);
  u32 record[10] = {40};
  output[3] = At(record);
  ASSERT_EQ(Run(15, {1}), kEncodeOk);
  reinterpret_cast<u32*>(record[7])[0] = kKexUnfinished;
  // The same question is asked twice without a new picture in between: the first answer tells of
  // the unfinished task with status 3, the second has status 1.
  for (const u32 status : {3, 1}) {  // it was taken up again at once
    ASSERT_EQ(Run(15, {1}), kEncodeOk);
    ASSERT_EQ(output[2], 1u);
    EXPECT_EQ(record[3], status);
  }
}

TEST_F(KexH264FactoryTest, ItemsAndPicturesMustMatch) {
  SetLevel(18);
  ASSERT_EQ(CreateStream(1, GetFullParameters()), kEncodeOk);
  u32 frame[18] = {0, 0, 0, 1, 0}, wrongStructure[18] = {0, 0, 0, 4, 0};
  u32 wrongType[18] = {0, 0, 0, 1, 6};
  const u32 emptyMap[5] = {};
  struct Case {
    const char* name;
    Words items;
    std::vector<VideoResource*> pictures;
    EncodeStatus status = kEncodeBadArgument;
  };
  // Items that need a picture must match the pictures in number: kinds 2 and 5 with one picture
  // are too few. The old item of kind 3 has its picture, so it fails for its kind and not as a bad
  // argument.
  for (const Case& row :
       {Case{"too few", {1, At(frame), 2, 0, 5, 0}, {input}},
        Case{"too many", {1, At(frame), 2, 0}, {input, input}},
        Case{"missing", {1, At(frame), 2, 0}, {nullptr}},
        Case{"structure", {1, At(wrongStructure), 2, 0}, {input}},
        Case{"type", {1, At(wrongType), 2, 0}, {input}},
        Case{"no parameters", {1, 0, 2, 0}, {input}}, Case{"unknown", {9, 0}, {}},
        Case{"map", {6, At(emptyMap)}, {}},
        Case{"old item", {1, At(frame), 2, 0, 3, 0}, {input, input}, kEncodeFailed},
        Case{"good", {1, At(frame), 2, 0}, {input}, kEncodeOk}}) {
    const size_t before = firmware.tasks.size();
    EXPECT_EQ(Run(13, {u32(row.items.size() / 2), At(row.items.data())}, row.pictures), row.status)
        << row.name;
    // A refused call must send nothing to the firmware, and an accepted one must send something.
    EXPECT_EQ(firmware.tasks.size() != before, row.status == kEncodeOk) << row.name;
  }
}

TEST_F(KexH264FactoryTest, EarlyApplicationsTurnToFieldsOnce) {
  SetLevel(2);
  ASSERT_EQ(CreateStream(1, GetFullParameters()), kEncodeOk);
  u32 rate[24] = {};
  output[2] = At(rate);
  ASSERT_EQ(Run(9), kEncodeOk);
  rate[3] = 1'234'000;
  const u32 list[] = {2, At(rate)};
  ASSERT_EQ(Run(12, {1, At(list)}), kEncodeOk);

  // Counts the tasks that carry the package 0x1000001, which sets up the stream, and so tells how
  // often it was started.
  const auto countSessions = [&] {
    return std::ranges::count_if(firmware.tasks,
                                 [](const auto& task) { return task.Find(0x1000001) != nullptr; });
  };
  EXPECT_EQ(countSessions(), 1);
  ASSERT_EQ(Encode(2), kEncodeOk);
  // The first field makes the factory set up the stream a second time; the second field must not
  // do so again, and frames are refused from then on.
  EXPECT_EQ(countSessions(), 2);
  ASSERT_EQ(Encode(3), kEncodeOk);
  EXPECT_EQ(countSessions(), 2);
  EXPECT_EQ(Encode(1), kEncodeFailed);
  output[2] = At(rate);
  // Cleared so that the value has to come from the factory: the rate set before the switch to
  // fields must have survived it.
  rate[3] = 0;
  ASSERT_EQ(Run(9), kEncodeOk);
  EXPECT_EQ(rate[3], 1'234'000u);
  EXPECT_EQ(Destroy(), kEncodeOk);

  SetLevel(3);
  Words parameters = GetFullParameters();
  parameters[1] = 1;  // says that there are no fields
  ASSERT_EQ(CreateStream(1, parameters), kEncodeOk);
  EXPECT_EQ(Encode(2), kEncodeFailed);
  EXPECT_EQ(Encode(1), kEncodeOk);
}

TEST_F(KexH264FactoryTest, EarlyApplicationsHaveShortBlocks) {
  SetLevel(2);
  Words parameters = GetFullParameters();
  // The vectors are exactly as long as the blocks of level 2, 12 words instead of 23 and 5 instead
  // of 18, so reading any further would leave them.
  const Words creation(parameters.begin(), parameters.begin() + 12);
  ASSERT_EQ(CreateStream(1, creation), kEncodeOk);
  const Words picture = {0, 0, 1, 1, 0};
  const u32 items[] = {1, At(picture.data()), 2, 0};
  EXPECT_EQ(Run(13, {2, At(items)}, {input}), kEncodeOk);
}

TEST_F(KexH264FactoryTest, Creation) {
  struct Case {
    const char* name;
    u32 level, engineCode, word, value;
    EncodeStatus status;
    bool isLayered = false;
  };
  for (const Case& row :
       {Case{"hidden layers", 2, 1, 9, 2, kEncodeOk, true},
        Case{"no hidden layers", 4, 1, 9, 2, kEncodeBadArgument},
        Case{"small", 18, 1, 2, 8, kEncodeFailed},
        Case{"entropy", 18, 2, 0, 0, kEncodeUnknownCommand},
        Case{"unknown", 18, 4, 0, 0, kEncodeFailed}, Case{"layers", 4, 3, 0, 0, kEncodeOk, true},
        Case{"early layers", 3, 3, 0, 0, kEncodeBadArgument},
        Case{"layer code", 4, 3, 10, 4, kEncodeBadArgument}}) {
    SetLevel(row.level);
    Words parameters = row.engineCode == 3 ? GetSvcParameters() : GetFullParameters();
    // Each row spoils one word of good parameters. Rows with word 0 and value 0 change nothing and
    // test the level and the engine code alone.
    parameters[row.word] = row.value;
    EXPECT_EQ(CreateStream(row.engineCode, parameters), row.status) << row.name;
    EXPECT_EQ(session != 0, row.status == kEncodeOk) << row.name;
    if (session == 0) continue;
    EXPECT_EQ(firmware.tasks.back().Find(0x1000002) != nullptr, row.isLayered) << row.name;

    // Its stream goes on with another size.
    Words change = {0, 0, 320, 240, 30, 1, 66, 30, 0, 5, 0, 0, 0, 0, 0};
    if (row.engineCode == 3) change = {0, 0, 320, 240, 30, 1, 66, 30, 0, 1, 8, 9, 5, 0, 0, 0, 0};
    EXPECT_EQ(Run(17, {row.engineCode, At(change.data())}), kEncodeOk) << row.name;
    EXPECT_EQ(firmware.tasks.back().Find(0x1000001)->payload[4], 320u);
    // A change with the wrong engine code is refused, and the stream must still encode afterwards.
    EXPECT_EQ(Run(17, {2, At(change.data())}), kEncodeFailed);
    EXPECT_EQ(Run(17, {4, At(change.data())}), kEncodeBadArgument);
    EXPECT_EQ(Encode(), kEncodeOk) << row.name;
    EXPECT_EQ(Destroy(), kEncodeOk);
  }
}

// --- Parameters

TEST_F(KexH264FactoryTest, PictureControlAtEachLevel) {
  struct Case {
    u32 level, mask;
    u32 layers, one, count;  // at bytes 96, 104 and 112
  };
  // 99 marks words that the read left alone. Word 28 is filled from level 4 on, while words 24 and
  // 26 are filled only in the row of level 3.
  for (const Case& row : {Case{2, 0, 99, 99, 99}, Case{3, 0x7F, 0, 1, 99}, Case{4, 0xD7, 99, 99, 0},
                          Case{6, 0x3D7, 99, 99, 0}}) {
    SetLevel(row.level);
    ASSERT_EQ(CreateStream(1, GetFullParameters()), kEncodeOk);
    u32 block[33];
    std::ranges::fill(block, 99);
    output[2] = At(block);
    ASSERT_EQ(Run(8), kEncodeOk);
    EXPECT_EQ(block[1], row.mask) << row.level;
    EXPECT_EQ((Words{block[24], block[26], block[28]}), (Words{row.layers, row.one, row.count}))
        << row.level;

    block[9] = 2;   // pictures between headers
    block[17] = 6;  // refreshes macroblocks
    block[27] = 0;  // but none at a time
    block[31] = 1;
    const u32 list[] = {1, At(block)};
    // At level 2 the refresh words mean nothing to the factory, so the same contradictory block is
    // accepted there.
    const bool knowsRefresh = row.level >= 3;
    EXPECT_EQ(Run(12, {1, At(list)}), knowsRefresh ? kEncodeBadArgument : kEncodeOk) << row.level;
    block[17] = 5;
    EXPECT_EQ(Run(12, {1, At(list)}), knowsRefresh ? kEncodeBadArgument : kEncodeOk) << row.level;
    block[17] = 0;
    EXPECT_EQ(Run(12, {1, At(list)}), kEncodeOk) << row.level;
    // Cleared so that the 2 has to come back from the session.
    block[9] = 0;
    output[2] = At(block);
    ASSERT_EQ(Run(8), kEncodeOk);
    EXPECT_EQ(block[9], 2u);
    EXPECT_EQ(Destroy(), kEncodeOk);
  }
}

TEST_F(KexH264FactoryTest, LayerParametersNeedLayers) {
  SetLevel(18);
  u32 rate[24] = {}, layers[16] = {};
  const u32 layer[] = {1, 0, At(rate)}, missing[] = {0, 1, At(rate)};
  const u32 lists[][2] = {{11, At(layer)}, {11, At(missing)}, {10, At(layers)}, {13, At(rate)}};
  struct Case {
    u32 engineCode;
    EncodeStatus rate, missing, layers, unknown;
  };
  // A stream without layers can be asked for its layers with command 23, but it refuses to have
  // them set. Kind 13 is unknown to both streams.
  for (const Case& row :
       {Case{1, kEncodeBadArgument, kEncodeBadArgument, kEncodeBadArgument, kEncodeBadArgument},
        Case{3, kEncodeOk, kEncodeBadArgument, kEncodeOk, kEncodeBadArgument}}) {
    ASSERT_EQ(CreateStream(row.engineCode,
                           row.engineCode == 3 ? GetSvcParameters() : GetFullParameters()),
              kEncodeOk);
    output[2] = At(rate);
    EXPECT_EQ(Run(24, {1, 0}), row.rate);
    output[2] = At(layers);
    EXPECT_EQ(Run(23), kEncodeOk);
    rate[3] = 777'000;
    const EncodeStatus wanted[] = {row.rate, row.missing, row.layers, row.unknown};
    for (u32 i = 0; i < 4; ++i) EXPECT_EQ(Run(12, {1, At(lists[i])}), wanted[i]) << i;
    output[2] = At(rate);
    rate[3] = 0;
    EXPECT_EQ(Run(24, {1, 0}), row.rate);
    // The refused read leaves the 0, while the layered stream returns the rate that was set
    // through list kind 11.
    EXPECT_EQ(rate[3], row.rate == kEncodeOk ? 777'000u : 0u);
    EXPECT_EQ(Destroy(), kEncodeOk);
  }
}

// --- The display

TEST_F(KexH264FactoryTest, DisplayRoad) {
  EXPECT_EQ(Run(49, {0x60000}), kEncodeOk);
  u32 creation[17] = {0, 0, 0, 1, 640, 480, 66, 30, 30, 1, 0, 7};
  EXPECT_EQ(Create(50, creation), kEncodeFailed);
  creation[11] = 1;
  ASSERT_EQ(Create(50, creation), kEncodeOk);

  u32 block[25] = {0, 0x8400}, words[48] = {};
  // The chain has 20 bytes with one item of 12 bytes and kind 2, whose data is the address of the
  // further words. Command 52 fills them and command 53 reads them.
  u32 chain[] = {20, 0xD7BC85E9, 12, 2, At(words)};
  output[2] = At(block);
  ASSERT_EQ(Run(52, {At(chain)}), kEncodeOk);
  const u32 bitRate = block[6];
  EXPECT_NE(bitRate, 0u);
  EXPECT_EQ(words[14], 30u);  // pictures per second
  block[6] = bitRate / 2;
  block[19] = 1;  // fills up the stream
  ASSERT_EQ(Run(53, {At(block), At(chain)}), kEncodeOk);
  words[11] = 5;
  EXPECT_EQ(Run(53, {At(block), At(chain)}), kEncodeBadArgument);
  // Read back without a chain this time; both words are cleared first so that the values must come
  // from the session.
  block[6] = block[19] = 0;
  ASSERT_EQ(Run(52), kEncodeOk);
  EXPECT_EQ(block[6], bitRate / 2);
  EXPECT_EQ(block[19], 1u);

  ASSERT_EQ(Run(54), kEncodeOk);
  EXPECT_EQ(firmware.tasks[1].Find(0x4000002)->payload.size() > 20, true);
  // The application hands over no picture here, so the fixture's firmware is told to produce the
  // output.
  firmware.EncodeDisplay();
  u32 picture[4] = {16};
  u32 record[14] = {56, 1};
  record[10] = At(picture);
  output[3] = At(record);
  ASSERT_EQ(Run(57, {4}), kEncodeOk);
  ASSERT_EQ(output[2], 1u);
  EXPECT_EQ(Words(record, record + 5), (Words{56, 1, 1, 1, 1}));
  EXPECT_EQ(record[6], firmware.outputBytes);
  EXPECT_EQ(picture[2], 2u);  // a P picture
  EXPECT_EQ(Run(58, {1}), kEncodeOk);
  EXPECT_EQ(Run(55), kEncodeOk);
  EXPECT_EQ(Run(8), kEncodeFailed);  // it has no pictures of the application's
  EXPECT_EQ(Destroy(51), kEncodeOk);
}

// --- Blocks

TEST(KexExtensionChain, BrokenChainsHoldNothing) {
  struct Case {
    const char* name;
    Words words;
    i32 found;  // word
  };
  constexpr u32 kMagic = 0xD7BC85E9;
  // A chain is its length in bytes, the magic word, then items whose own length covers their two
  // leading words. In "second" the item at word 2 takes 12 bytes, so the next starts at word 5 and
  // its data at word 7. A length of 0 would never move on, and 16 bytes from byte 8 would end at
  // 24, past the 20 of the chain.
  for (const Case& row :
       {Case{"first", {20, kMagic, 12, 3, 5}, 4},
        Case{"second", {32, kMagic, 12, 1, 5, 12, 3, 6}, 7}, Case{"magic", {20, 1, 12, 3, 5}, -1},
        Case{"empty", {8, kMagic, 12, 3, 5}, -1}, Case{"endless", {20, kMagic, 0, 1, 5}, -1},
        Case{"too long", {20, kMagic, 16, 3, 5}, -1},
        Case{"too short", {16, kMagic, 8, 3, 5}, -1}}) {
    const u32* const found = FindExtension(kKexPerformanceSwitch, At(row.words.data()), 4);
    // The pointers are compared, so the data must be found in place and not in a copy.
    EXPECT_EQ(found, row.found < 0 ? nullptr : &row.words[u32(row.found)]) << row.name;
  }
  EXPECT_EQ(FindExtension(kKexPerformanceSwitch, 0, 4), nullptr);
}

}  // namespace
}  // namespace roz
