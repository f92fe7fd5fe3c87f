/*
 * Checks how the driver state is gathered into a StateRecord, turned into one line of text, and
 * sent. One test fills a record by hand and compares the whole text. The fixture tests instead
 * change a CoreReport, a stream registry and a snapshot, then either build a record directly or
 * send a report through a channel whose connection stores the bytes. The last test covers a
 * separate output, a CSV file of clocks, and for that it redirects the machine-wide temporary
 * folder.
 */
#include <gtest/gtest.h>
#include <stdlib.h>

#include <cstdio>
#include <cstring>
#include <string>

#include "capability/afs/decision_model.h"
#include "capability/manager/stream_info.h"
#include "capability/manager/stream_registry.h"
#include "capability/platform/platform_info_provider.h"
#include "capability/report/cap_report_channel.h"
#include "capability/report/state_record.h"
#include "core/adapter/device_worker.h"
#include "core/settings/driver_settings.h"
#include "core/settings/tweak_memory.h"
#include "standin/fake_device.h"
#include "standin/machine.h"

namespace roz {
namespace {

// Keeps a reference to the caller's vector, so that vector must outlive the channel that owns this
// connection.
class RecordingConnection : public DebugMonitorConnection {
 public:
  explicit RecordingConnection(std::vector<std::string>& messages) : messages_(messages) {}

  Result SendScrambled(const void* data, u32 bytes) override {
    // Copying by length rather than up to the first zero keeps the terminator, which
    // AreSentOncePerState looks for.
    messages_.emplace_back(static_cast<const char*>(data), bytes);
    return kResultOk;
  }

 private:
  std::vector<std::string>& messages_;
};

// Gives the text of a mode block whose fields are all zero. The field order is part of the
// expected format, so a field added to the report has to be added here at the same place.
std::string GetEmptyModes(const std::string& name) {
  return name +
         "{streamDecodeSupport0{numSupportedCodecs:0;}streamDecodeSupport1{numSupportedCodecs:0;}"
         "deinterlacing:0;denoise:0;pulldown:0;scaling:0;detailEnhancement:0;colorVibrance:0;"
         "dynamicContrast:0;fleshtoneEnhancement:0;blueStretch:0;staticGamma:0;yuvOverlay:0;"
         "dwmSupport:0;demoModeFullscreen:0;demoModeSplitscreen:0;mosquitoNR:0;deBlocking:0;"
         "thirdPartyFilters:0;maxPcomResSize:0;maxFPS:0;imageStabilization:0;superResolution:0;"
         "colorStretch:0;holisticAdaptivity:0;falseContour:0;comprArtifRemov:0;trueWhite:0;"
         "yuy2ToNv12:0;lcdOverdrive:0;frameRateConv:0;colorRange:0;shakeDetection:0;"
         "underlayState:0;}";
}

TEST(StateReport, IsOneLineOfText) {
  StateRecord record;
  record.frameNumber = 100;
  record.numHardwareDecodeStreams = 5;
  record.streams[0] = {.width = 1920, .height = 1088, .codec = 0, .interlaced = 1};
  // Slots 1 and 2 stay zero to show that unused slots are still printed, with codec 0 named H.264,
  // while 13 has no name and comes out as Unknown.
  record.streams[3] = {.width = 64, .height = 48, .codec = 13};
  u8* const bytes = reinterpret_cast<u8*>(&record);
  // Gives every byte in this range the low byte of its own offset, so a field read from the wrong
  // place or with the wrong width changes the text. The bytes of asicID are 40 41 42 43 in hex,
  // which read little-endian as 0x43424140, or 1128415552. Moving a field in the record therefore
  // changes the expected numbers.
  for (size_t i = offsetof(StateRecord, asicID); i < offsetof(StateRecord, driverInstance); ++i) {
    bytes[i] = u8(i);
  }
  // Larger than the signed 32-bit maximum of 2147483647, so the value must be printed as unsigned.
  record.driverInstance = 4'000'000'000;
  record.os = 6;
  record.servicePack = 1;
  record.isInterlaced = 1;
  record.subsystemVendorID = 4163;
  record.processId = 77;
  record.processPath = "C:\\host.exe";
  // The semicolon is also the field separator; the expected text carries it through unescaped, as
  // it does the backslash in the path.
  record.driverVersion = "1;2";
  record.cTDP = 15;
  record.isEnforceSmoothPlayback = 1;
  record.pipelineId = 9;
  // With no terminating zero, the formatter has to stop at the size of the array instead of
  // running on into the next field.
  std::memset(record.bios.version, 'v', sizeof(record.bios.version));  // without an end
  record.numClockwellEvents = 3;
  record.cmVersion = 2;
  record.dxVersion = 1;

  StateRecordModeBlock& current = record.blocks[kBlockCurrent];
  // The five group entries are SDi, SDp, HDi, HDp and UHDp. Here only HDi is missing, which gives
  // "HDp + SDi/p".
  current.codecs[0] = {.flags = 1, .groups = {{1, 1, 0, 1, 0}, {}}};
  current.codecs[1] = {.flags = 2, .groups = {{1, 1, 1, 1, 0}, {1, 1, 1, 1, 0}}};
  // Entry 6 belongs to the second stream, where numbering starts again at codecs0. Its two groups
  // differ on purpose: only the second, UHDp, appears in the text.
  current.codecs[6] = {.flags = 3, .groups = {{1, 1, 1, 1, 0}, {0, 0, 0, 0, 1}}};
  current.underlayState = 2;

  std::string currentText = GetEmptyModes("current");
  // Swaps the first match only. If the old text is absent, find returns npos and replace throws,
  // so a stale pattern cannot go unnoticed.
  const auto replace = [&](const std::string& old, const std::string& text) {
    currentText.replace(currentText.find(old), old.size(), text);
  };
  replace("streamDecodeSupport0{numSupportedCodecs:0;}",
          "streamDecodeSupport0{codecs0{name:H.264;support:HDp + SDi/p;}"
          "codecs1{name:Unknown;support:HDi/p + SDi/p;}numSupportedCodecs:2;}");
  replace("streamDecodeSupport1{numSupportedCodecs:0;}",
          "streamDecodeSupport1{codecs0{name:Unknown;support:UHDp;}numSupportedCodecs:1;}");
  replace("underlayState:0", "underlayState:2");

  const std::string expected =
      "caps{version:14;systemInfo{"
      "asicID:1128415552;deviceID:1195787588;asicRevision:1263159624;memSize:19788;memWidth:20302;"
      "sClk:20816;mClk:21330;vClk:21844;dClk:22358;sustainableSClk:22872;sustainableCUs:23386;"
      "lastRequestedSClock:58338;lastRequestedMClock:58852;memoryType:92;cpuCoresNum:93;"
      "umaChannelNumber:94;maxHTLinkWidth:95;umaClock:24928;sidePortClock:25442;htLinkFreq:25956;"
      "sidePortSize:26470;powerPolicy:104;perfMode:105;currentPowerState:106;paStatus:107;"
      "lowPowerStateCapable:108;pcomSupport:109;usingPcom:110;dwmState:111;slsEnabled:112;"
      "inExlusiveMode:113;overlaysInUse:114;activeKdxContexts:115;isStereoEnabled:116;"
      "desktopSize:2071624056;sixtyHzNormalizedPixelCount:2138996092;maxPcomResSize:2206368128;"
      "substreamSize:34180;maxFPS:134;rbNum:135;simdNum:136;isOrxCPU:137;capClass:138;"
      "internetVideoMode:139;key:2408484236;"
      "desktopWidth0:2475856272;desktopHeight0:2880088488;"
      "desktopWidth1:2543228308;desktopHeight1:2947460524;"
      "desktopWidth2:2610600344;desktopHeight2:3014832560;"
      "desktopWidth3:2677972380;desktopHeight3:3082204596;"
      "desktopWidth4:2745344416;desktopHeight4:3149576632;"
      "desktopWidth5:2812716452;desktopHeight5:3216948668;"
      "isCloneMode:192;streamWidth:3351692740;streamHeight:3419064776;isProtected:204;"
      "sClkKDX:53198;sClkMax:53712;mClkKDX:54226;mClkMax:54740;vClkKDX:55254;dClkKDX:55768;"
      "sClkMVC:56282;mClkMVC:56796;vClkMVC:57310;dClkMVC:57824;driverInstance:4000000000;"
      "os:6;servicePack:1;isInterlaced:1;subsystemVendorID:4163;processId:77;"
      "processPath:\"C:\\host.exe\";driverVersion:1;2;deviceDescription:;cTDP:15;"
      "eventDescription:Zoom;biosVersion:vvvvvvvvvvvvvvvvvvvvvvvv;biosDate:;biosPartNumber:;"
      "numClockwellEvents:3;cmVersion:2;dxVersion:1;isEnforceSmoothPlayback:1;pipelineId:9;}"
      "decodeInfo{frameNumber:100;numHardwareDecodeStreams:5;"
      "hardwareDecodeStreamInfo0{width:1920;height:1088;codec:0;interlaced:1;name:H.264;}"
      "hardwareDecodeStreamInfo1{width:0;height:0;codec:0;interlaced:0;name:H.264;}"
      "hardwareDecodeStreamInfo2{width:0;height:0;codec:0;interlaced:0;name:H.264;}"
      "hardwareDecodeStreamInfo3{width:64;height:48;codec:13;interlaced:0;name:Unknown;}}" +
      GetEmptyModes("pcomSupported") + GetEmptyModes("nonPcomSupported") +
      GetEmptyModes("pcomAvailable") + GetEmptyModes("nonPcomAvailable") + currentText +
      GetEmptyModes("allSupported") + GetEmptyModes("allAvailable") + GetEmptyModes("zelSettings") +
      GetEmptyModes("currentRecord") + "}";
  EXPECT_EQ(CapStateReport(record, ROZ_TWEAK("Zoom")), expected);
}

// Supplies a fake device and a CoreReport that points at the fixture's own registry and snapshot,
// so a test can change those after construction and the next Send or Build sees it.
class StateReports : public testing::Test {
 protected:
  StateReports() {
    DeviceShell& shell = *device.shell;
    shell.worker = std::make_unique<DeviceWorker>(*shell.settings);
    shell.featureState = std::make_unique<FeatureState>();
    device.platformInfoProvider = std::make_unique<PlatformInfoProvider>(shell);
    device.platformInfoProvider->Attach(&device);

    core.core = this;
    core.streams = &streams;
    core.snapshot = &snapshot;
    // The tests dereference this optional block without a check, so it must hold a value before
    // they run.
    core.modes[kBlockCurrent].emplace();
  }
  // Runs before the members are destroyed, so the provider is detached while the device still
  // exists.
  ~StateReports() override { device.platformInfoProvider->Detach(); }

  // The callback copies core at the time of the call, so edits made between two sends count as a
  // new state.
  void Send(bool force = false) {
    SendStateReport(&channel, &device, nullptr, force, kLogCapReport,
                    [this](CoreReport& out) { out = core; });
  }

  // Skips the channel and its check for repeated states, giving the record for the present inputs.
  StateRecord Build() {
    StateRecord record;
    BuildStateRecord(device, core, &record);
    return record;
  }

  FakeVideoDevice device;
  StreamRegistry streams;
  StreamSnapshot snapshot;
  CoreReport core;
  std::vector<std::string> messages;
  // Declared after messages, so it is built later and destroyed earlier than the vector its
  // connection refers to.
  CapReportChannel channel{std::make_unique<RecordingConnection>(messages)};
};

TEST_F(StateReports, AreSentOncePerState) {
  Send();
  // Nothing has changed since the first send, so this one adds no message.
  Send();
  ASSERT_EQ(messages.size(), 1u);
  EXPECT_EQ(messages[0].substr(0, 25), "caps{version:14;systemInf");
  EXPECT_EQ(messages[0].back(), 0);

  core.underlayState = 1;
  Send();
  EXPECT_EQ(messages.size(), 2u);

  // With this setting on, even a changed state is held back unless the send is forced.
  device.SetSetting(kSetting_GenerateVireoMessages, 1);
  core.underlayState = 2;
  Send();
  EXPECT_EQ(messages.size(), 2u);
  Send(true);
  EXPECT_EQ(messages.size(), 3u);
}

TEST_F(StateReports, FailWithoutAConnection) {
  CapReportChannel silent(nullptr);
  EXPECT_EQ(silent.SendStateRecord(Build(), nullptr), kResultFailed);
}

TEST_F(StateReports, TellOfDeviceStreamsAndModes) {
  // Five streams exceed the four that the text prints. The count still says 5, and the newest
  // comes first: id 4 with width 104 lands in slot 0.
  for (u32 id = 0; id < 5; ++id) {
    streams.AddStream({.streamId = id, .kind = 0x20000, .width = 100 + id, .height = 50});
  }
  snapshot.mainSourcePixels = 2'073'600;
  // The substream size is a percentage of the main source: 518400 / 2073600 gives 25.
  snapshot.otherSourcePixels = 518'400;
  snapshot.interlaced = 1;
  core.sustainableEngineMHz = 300;
  ModeSet& current = *core.modes[kBlockCurrent];
  current.deinterlacing.modes = 8;
  // The value is split into two flags: 2 sets split screen and leaves full screen at 0.
  current.demoMode.modes = 2;
  current.maxPcomWidth = 1920;
  current.maxPcomHeight = 1080;
  current.superResolution.modes = 1;
  current.decode1stStream.modes = 0x240;
  current.decodeType1 = true;

  const StateRecord record = Build();
  EXPECT_EQ(record.numHardwareDecodeStreams, 5u);
  EXPECT_EQ(record.streams[0].width, 104u);
  EXPECT_EQ(record.streams[3].codec, 13u);
  EXPECT_EQ(record.streams[3].interlaced, 1u);
  EXPECT_EQ(record.substreamSize, 25u);
  EXPECT_EQ(record.sustainableSClk, 300u);
  EXPECT_EQ(record.mClk, 1250u);
  EXPECT_EQ(record.desktopSize, 1920u * 1080);
  EXPECT_EQ(record.asicID, device.shell->platform->adapter.familyId);
  const StateRecordModeBlock& block = record.blocks[kBlockCurrent];
  EXPECT_EQ(block.deinterlacing, 8u);
  EXPECT_EQ(block.demoModeFullscreen, 0u);
  EXPECT_EQ(block.demoModeSplitscreen, 1u);
  EXPECT_EQ(block.maxPcomResSize, 1920u * 1080);
  // Super resolution and the decode modes were set above, yet they stay 0 in the record because
  // core.policy is empty. The next test sets a policy and sees them.
  EXPECT_EQ(block.superResolution, 0u);
  EXPECT_EQ(block.codecs[0].flags, 0u);
}

TEST_F(StateReports, TellMoreOfTheRecordBasedCore) {
  streams.AddStream({.kind = 0x20000});
  ModeSet& current = *core.modes[kBlockCurrent];
  current.superResolution.modes = 1;
  current.decode1stStream.modes = 0x240;
  current.decode2ndStream.modes = 0x8000000;
  current.decodeType1 = true;
  current.pipelineId = 12;
  // The presence of a policy changes the mapping: stream kind 0x20000 becomes codec 9 instead of
  // 13, and a clock of 60000 is divided by 100 to give 600.
  core.policy = PolicyReport{.desktopWidth = {1920}, .maxClocks = {60'000}};

  StateRecord record = Build();
  EXPECT_EQ(record.streams[0].codec, 9u);
  // Without a description, the pipeline id 12 is reported as key and pipelineId stays 0.
  EXPECT_EQ(record.key, 12u);
  EXPECT_EQ(record.pipelineId, 0u);
  EXPECT_EQ(record.cmVersion, 1u);
  EXPECT_EQ(record.sClkMVC, 600u);
  EXPECT_EQ(record.desktopWidth[0], 1920u);
  EXPECT_EQ(record.lowPowerStateCapable, 1u);
  const StateRecordModeBlock& block = record.blocks[kBlockCurrent];
  EXPECT_EQ(block.superResolution, 1u);
  EXPECT_EQ(block.codecs[0].flags, 2u);
  EXPECT_EQ(block.codecs[0].groups[0][kHighInterlaced], 1u);
  EXPECT_EQ(block.codecs[0].groups[0][kHighProgressive], 1u);
  EXPECT_EQ(block.codecs[0].groups[0][kStandardInterlaced], 0u);
  EXPECT_EQ(block.codecs[7].groups[1][kUltraHighProgressive], 1u);

  // With a description and equal pixel counts, 12 also reaches pipelineId, and
  // lowPowerStateCapable drops from 1 to 0.
  core.policy->hasDescription = true;
  snapshot.mainSourcePixels = snapshot.otherSourcePixels = 100;
  record = Build();
  EXPECT_EQ(record.pipelineId, 12u);
  EXPECT_EQ(record.lowPowerStateCapable, 0u);
}

TEST_F(StateReports, CollectReasonsWhileTheyFit) {
  char text[kReasonCapacity] = ROZ_TWEAK("Blt");
  AppendChangeReason(&channel, text, ROZ_TWEAK(" size"));
  EXPECT_STREQ(text, ROZ_TWEAK("Blt size"));
  // A null channel leaves the text as it was.
  AppendChangeReason(nullptr, text, ROZ_TWEAK(" unread"));
  EXPECT_STREQ(text, ROZ_TWEAK("Blt size"));

  std::memset(text, 'x', 1260);
  text[1260] = 0;
  // A reason is added whole or not at all. The limit is 1266 characters: 1260 + 7 is refused,
  // while 1260 + 6 just fits.
  AppendChangeReason(&channel, text, ROZ_TWEAK("1234567"));
  EXPECT_EQ(std::strlen(text), 1260u);
  AppendChangeReason(&channel, text, ROZ_TWEAK("123456"));
  EXPECT_EQ(std::strlen(text), 1266u);
}

TEST(SysCsv, GrowsByABlock) {
  // mkdtemp replaces the X characters in place, so this must be a writable array; afterwards it
  // holds the real folder name.
  char folder[] = "/tmp/roz-csv-XXXXXX";
  const std::string path = std::string(mkdtemp(folder)) + "/sys.csv";
  std::string& temporaryFolder = GetMachine().temporaryFolder;
  const std::string before = std::exchange(temporaryFolder, std::string(folder) + "/");
  DecisionInputs inputs = {.memClockHz = 1'066'000'000, .gpuClockHz = 300'000'000};
  EXPECT_EQ(WriteSysCsv(141, 1, 2, inputs), kResultOk);
  EXPECT_EQ(WriteSysCsv(141, 1, 2, inputs), kResultOk);
  // Restored before the first ASSERT, which would leave the test early and let later tests inherit
  // this folder.
  temporaryFolder = before;

  std::string text(4096, 0);
  std::FILE* const file = std::fopen(path.c_str(), "rb");
  ASSERT_NE(file, nullptr);
  text.resize(std::fread(text.data(), 1, text.size(), file));
  std::fclose(file);
  std::remove(path.c_str());
  // The folder can be removed only once it is empty, so the file goes first.
  std::remove(folder);
  // Row numbers are hexadecimal, so 000A follows 0009. The clocks are given in Hz and written in
  // MHz: 1066000000 becomes 1066 in row 0007. The second call appends an identical block rather
  // than replacing the first.
  const std::string block =
      "******************************************\r\n0000, 0001,\r\n0002,141,\r\n0003,1,\r\n"
      "0004,2,\r\n0005,0,\r\n0006,0,\r\n0007,1066,\r\n0008,0,\r\n0009,0,\r\n000A,300,\r\n"
      "000B,0,\r\n000C,0,\r\n000D,0,\r\n000E,0,\r\n \r\n";
  EXPECT_EQ(text, block + block);
}

}  // namespace
}  // namespace roz
