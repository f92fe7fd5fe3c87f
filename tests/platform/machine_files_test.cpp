/*
 * Checks the platform code for files, settings, shared memory, mutexes and power supplies against
 * real files. Tests of what lies on disk get a fresh folder from the fixture, build a small tree
 * in it with Write, and lose it when they end. Tests of settings mostly hand text straight to the
 * parser and compare the values and the numbers of malformed lines that come back. Two tests reach
 * beyond their folder: one changes the locale of the whole process and has to put it back, another
 * forks.
 */
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <clocale>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <random>

#include "platform/guarded_files.h"
#include "platform/power_supplies.h"
#include "platform/settings_text.h"
#include "platform/shared_names.h"

namespace roz::os {
namespace {

// A folder of the test's own.
class MachineFiles : public testing::Test {
 protected:
  // mkdtemp writes the name it chose over the X's, so the path must be a writable array and not a
  // literal. The folder gets mode 0700, which is why files directly in it can pass as guarded.
  MachineFiles() {
    char path[] = "/tmp/machine-files-XXXXXX";
    folder = mkdtemp(path);
  }
  ~MachineFiles() override { std::filesystem::remove_all(folder); }

  // The name may hold subfolders, which are made first. The mode is set after writing because the
  // umask would take bits from one given at creation: 0666 would usually become 0644, and the file
  // "open" would no longer be open.
  void Write(const std::string& name, const std::string& text, mode_t mode = 0600) {
    // These folders get what the umask leaves. Under a umask of 0, "below" would be as open as
    // "shared", and the cases that expect to read from it would fail.
    std::filesystem::create_directories(std::filesystem::path(folder + "/" + name).parent_path());
    std::ofstream(folder + "/" + name) << text;
    chmod((folder + "/" + name).c_str(), mode);
  }

  std::string folder;
};

// --- Files that others can't have made

TEST_F(MachineFiles, OnlyWhatNobodyElseCanWriteIsRead) {
  Write("good", "1");
  Write("open", "1", 0666);
  Write("below/good", "1");
  Write("shared/good", "1");
  // The file inside stays at 0600. Only its folder is open, but whoever can write there could put
  // another file in its place.
  chmod((folder + "/shared").c_str(), 0777);
  symlink("good", (folder + "/link").c_str());
  symlink("below", (folder + "/linked").c_str());
  // An ordinary open for reading waits until someone opens the pipe for writing, which nobody does
  // here. So this case also shows that the call returns at all.
  mkfifo((folder + "/pipe").c_str(), 0600);
  // The readable paths show that a drive prefix is dropped and backslashes separate folders.
  // "below/../good" would lead back to a file that can be read, yet it is refused for its dots.
  // "linked/good" has its link in the middle of the path and not at its end.
  const std::pair<const char*, bool> cases[] = {{"good", true},
                                                {"C:\\good", true},
                                                {"below\\good", true},
                                                {"open", false},
                                                {"shared/good", false},
                                                {"link", false},
                                                {"linked/good", false},
                                                {"pipe", false},
                                                {"below/../good", false},
                                                {"missing", false},
                                                {"", false}};
  // A refusal gives empty text, just as an empty file would, so the files hold "1" to tell the two
  // apart.
  for (const auto& [path, isRead] : cases) {
    EXPECT_EQ(ReadGuardedFile(folder, path), isRead ? "1" : "") << path;
  }
  // The root folder has to pass the same check: this very file was read in the first case, when
  // only its owner could write there.
  chmod(folder.c_str(), 0777);
  EXPECT_EQ(ReadGuardedFile(folder, "good"), "");
}

// Gives the folder and the file to different users and reads as root, once as from a user's folder
// and once as from the system's.
TEST_F(MachineFiles, OtherUsersFilesDontCount) {
  if (geteuid() != 0) GTEST_SKIP() << "only root gives files away";
  constexpr uid_t kNobody = 65534;  // in the system's folder: root, as sandboxes show it
  Write("settings", "1");
  // In the second row both belong to 65534: refused in a user's folder, read in the system's. In
  // the last row the file is root's but its folder is 12345's, who could swap the file, so neither
  // way reads it.
  const struct {
    uid_t ownsFolder, ownsFile;
    bool isUsers, isSystems;  // whether it is read then
  } cases[] = {{0, 0, true, true},
               {kNobody, kNobody, false, true},
               {kNobody, 12345, false, false},
               {12345, 12345, false, false},
               {12345, 0, false, false}};
  for (const auto& row : cases) {
    chown(folder.c_str(), row.ownsFolder, 0);
    chown((folder + "/settings").c_str(), row.ownsFile, 0);
    EXPECT_EQ(ReadGuardedFile(folder, "settings"), row.isUsers ? "1" : "") << row.ownsFolder;
    // The second member marks the folder as the system's, where owner 65534 is accepted as well.
    EXPECT_EQ(ReadGuardedFile({folder, true}, "settings"), row.isSystems ? "1" : "")
        << row.ownsFolder;
  }
}

TEST_F(MachineFiles, RefusesToReadWhatIsTooLarge) {
  Write("large", "1");
  // Lengthening a file this way leaves a hole, so 1.2 billion bytes take next to no room on the
  // disk.
  ASSERT_EQ(truncate((folder + "/large").c_str(), 1'200'000'000), 0);
  EXPECT_EQ(ReadGuardedFile(folder, "large"), "");
  // The empty text alone would look like a missing file. errno tells them apart, so no call that
  // may set it can come between.
  EXPECT_EQ(errno, EFBIG);
}

TEST_F(MachineFiles, WritingMakesFoldersOfTheUsersOwnAndFollowsNoLinks) {
  // Neither this folder nor "dumps" exists yet: opening for writing has to make both.
  const std::string home = folder + "/home";
  std::FILE* const file = OpenGuardedFile(home, "C:\\dumps\\a.txt", "w");
  ASSERT_NE(file, nullptr);
  std::fputs("text", file);
  std::fclose(file);
  struct stat state;
  ASSERT_EQ(stat((home + "/dumps").c_str(), &state), 0);
  // The mask drops the bits that tell the file type, leaving the permissions.
  EXPECT_EQ(state.st_mode & 0777, 0700u);
  EXPECT_EQ(ReadGuardedFile(home, "dumps/a.txt"), "text");

  Write("precious", "kept");
  // Link and target both belong to the user, so it is being a link that gets this refused. Mode
  // "w" would empty the target on opening, hence the second look at its text.
  symlink((folder + "/precious").c_str(), (home + "/dumps/planted").c_str());
  EXPECT_EQ(OpenGuardedFile(home, "dumps/planted", "w"), nullptr);
  EXPECT_EQ(ReadGuardedFile(folder, "precious"), "kept");
}

// --- Settings

TEST(SettingsText, TellsTheValuesOfAKey) {
  // Lines count from 1 and a continued value takes two: "Bytes" fills 7 and 8, so the three bad
  // lines are 9, 10 and 11. "TooLong" has nine hexadecimal digits, more than 32 bits hold.
  constexpr char kText[] =
      "Windows Registry Editor Version 5.00\r\n\r\n"
      "[HKEY_LOCAL_MACHINE\\SYSTEM\\Video\\0000\\DXVA]\r\n"
      "; a comment\r\n"
      "\"Number\"=dword:0000001f\r\n"
      "\"Text\"=\"a \\\"b\\\" \\\\c\"\r\n"
      "\"Bytes\"=hex:01,\\\r\n  ff\r\n"
      "\"NoEnd\"=\"x\r\n"
      "\"TooLong\"=dword:100000000\r\n"
      "nonsense\r\n"
      "[HKEY_LOCAL_MACHINE\\SYSTEM\\Video\\0001\\DXVA]\r\n"
      "\"Other\"=dword:1\r\n";
  std::vector<RegistryValue> values;
  std::vector<u32> malformed;
  // The key is named without its root and in other letter cases than in the text.
  ASSERT_TRUE(ReadSettingsKey(kText, "system\\VIDEO\\0000\\dxva", &values, &malformed));
  ASSERT_EQ(values.size(), 3u);
  // Numbers are kept as four bytes, lowest first: 0x1F becomes 1F 00 00 00.
  EXPECT_EQ(values[0].data, (std::vector<u8>{0x1F, 0, 0, 0}));
  // The comparison reads up to a zero byte, so the data must include the end of the text.
  EXPECT_STREQ(reinterpret_cast<const char*>(values[1].data.data()), "a \"b\" \\c");
  EXPECT_EQ(values[2].data, (std::vector<u8>{1, 0xFF}));
  EXPECT_EQ(malformed, (std::vector<u32>{9, 10, 11}));
  EXPECT_FALSE(ReadSettingsKey(kText, "SYSTEM\\Video\\0002", &values, &malformed));
}

TEST(SettingsText, TakesExportsAsTheyAre) {
  // Wide text is narrowed: 43,00,3a,00,00,00 gives "C:". A backslash continues neither a comment
  // nor a quoted text, and a hex value left open doesn't swallow the entry after it. Deleting "a"
  // removes both earlier "A" entries, while the two that follow are kept in order. Deleting Key
  // takes Below with it, but deleting Key\Be leaves Below alone, as the names only begin alike.
  const struct {
    const char *lines, *texts;  // of what counts in the end
    std::vector<u32> malformed = {};
  } cases[] = {
      {"\"A\"=hex(2):43,00,3a,\\\r\n  00,00,00\r\n\"B\"=\"b\"", "A=C: B=b"},
      {"\"A\"=hex(1):43,3a,00", "A=C:"},
      {"\"A\"=hex(7):43,00,00,00\n\"B\"=hex\"b\"", "", {2, 3}},
      {"; from C:\\dumps\\\n\"A\"=\"a\"", "A=a"},
      {"\"A\"=\"C:\\dumps\\\n\"B\"=\"b\"", "B=b", {2}},
      {"\"A\"=hex:43,\\\n\"B\"=\"b\"", "B=b", {2}},
      {"\"A\"=\"a\"\n\"B\"=\"b\"\n\"a\"=-", "B=b"},
      {"\"A\"=\"1\"\n\"A\"=\"2\"\n\"a\"=-\n\"A\"=\"3\"\n\"A\"=\"4\"", "A=3 A=4"},
      {"\"A\"=\"a\"\n[-HKEY_LOCAL_MACHINE\\Key\\Be]\n\"B\"=\"b\"", "A=a"},
      {"\"A\"=\"a\"\n[-HKEY_LOCAL_MACHINE\\Key]\n[HKEY_LOCAL_MACHINE\\Key\\Below]\n\"B\"=\"b\"",
       "B=b"},
  };
  for (const auto& row : cases) {
    const std::string text = std::string("[HKEY_LOCAL_MACHINE\\Key\\Below]\n") + row.lines;
    std::vector<RegistryValue> values;
    std::vector<u32> malformed;
    EXPECT_TRUE(ReadSettingsKey(text, "Key\\Below", &values, &malformed)) << row.lines;
    std::string texts;
    for (const RegistryValue& value : values) {
      const std::string data(value.data.begin(), value.data.end());
      // c_str stops at the first zero and so drops the terminator. Text left wide would show up as
      // "A=C".
      texts += (texts.empty() ? "" : " ") + value.name + "=" + data.c_str();
    }
    EXPECT_EQ(texts, row.texts) << row.lines;
    EXPECT_EQ(malformed, row.malformed) << row.lines;
  }
}

// Where Turkish is spoken, I and i are two letters. In this locale all are but A and a.
TEST_F(MachineFiles, SettingsDontDependOnTheLocale) {
  // The sources of a tiny locale: a character set of 128 codes and a case table with a single
  // pair. With the C library's tolower under it, "MINE" would not match "Mine".
  Write("letters", "<code_set_name> A\nCHARMAP\n<U0000>..<U007F> \\x00\nEND CHARMAP\n");
  Write("cases", "LC_CTYPE\ntolower (<U0041>,<U0061>)\nEND LC_CTYPE\n");
  const std::string make = "localedef -c -f ./letters -i ./cases ./locale 2>/dev/null";
  std::system(("cd " + folder + " && " + make).c_str());
  // Makes setlocale look in the test's folder, where localedef has put "locale".
  setenv("LOCPATH", folder.c_str(), 1);
  ASSERT_STREQ(std::setlocale(LC_CTYPE, "locale"), "locale");

  constexpr char kText[] =
      "[hkey_local_machine\\video]\n"
      "\"Mine\"=DWORD:1\n"
      "\"MINE\"=-\n"
      "\"Other\"=HEX:1\n";
  std::vector<RegistryValue> values;
  std::vector<u32> malformed;
  EXPECT_TRUE(ReadSettingsKey(kText, "VIDEO", &values, &malformed));
  EXPECT_TRUE(malformed.empty());
  // "MINE"=- must have removed "Mine", which takes a comparison that ignores case without asking
  // the locale.
  ASSERT_EQ(values.size(), 1u);
  EXPECT_EQ(values[0].name, "Other");
  // Locale and environment belong to the process, so later tests would inherit them.
  std::setlocale(LC_CTYPE, "C");
  unsetenv("LOCPATH");
}

// Whatever else the file holds, what stands in a line of its own counts.
TEST(SettingsText, SurvivesAnyContent) {
  const std::string good = "\n[HKEY_LOCAL_MACHINE\\KEY]\n\"Good\"=dword:00000007\n";
  const std::string pieces[] = {"[",
                                "]",
                                "\"",
                                "=",
                                "dword:",
                                "hex:",
                                ",",
                                "\\",
                                "\\\n",
                                "\n",
                                ";",
                                "a",
                                "0",
                                "\xFF",
                                std::string(1, 0),
                                "[HKEY_LOCAL_MACHINE\\KEY]"};
  // The fixed seed gives the same texts in each run, so the number of a failed one is enough to
  // find it again.
  std::mt19937 random(7);
  for (u32 run = 0; run < 3000; ++run) {
    std::string text;
    for (u32 i = random() % 40; i > 0; --i) text += pieces[random() % std::size(pieces)];
    std::vector<RegistryValue> values;
    std::vector<u32> malformed;
    // The answer is ignored, as the random text may or may not hold the key. This call only has to
    // return.
    ReadSettingsKey(text, "KEY", &values, &malformed);
    values.clear();
    // Two line breaks come between: a backslash at the end of the random text may take the first,
    // and the second still leaves the key on its own line.
    ASSERT_TRUE(ReadSettingsKey(text + "\n" + good, "KEY", &values, &malformed)) << run;
    ASSERT_FALSE(values.empty()) << run;
    ASSERT_EQ(values.back().name, "Good") << run;
  }
}

// --- What programs share

TEST_F(MachineFiles, SharedMemoryIsNewOnlyForTheFirst) {
  const std::string home = folder + "/home";  // isn't there yet
  constexpr char kName[] = "shared/memory";
  // Starts out wrong, so that the false below must come from the call.
  bool existed = true;
  auto* const first = static_cast<u32*>(MapNamedMemory(home, kName, 64, &existed));
  ASSERT_NE(first, nullptr);
  EXPECT_FALSE(existed);
  struct stat state;
  ASSERT_EQ(stat((home + "/" + kName).c_str(), &state), 0);
  // Blocks count the room really given. Storing into a hole of a mapped file raises SIGBUS when
  // the disk has none left.
  EXPECT_GT(state.st_blocks, 0) << "a full disk would end the program";
  *first = 7;
  auto* const second = static_cast<u32*>(MapNamedMemory(home, kName, 64, &existed));
  ASSERT_NE(second, nullptr);
  EXPECT_TRUE(existed);
  EXPECT_EQ(*second, 7u);
  EXPECT_EQ(MapNamedMemory(home, kName, 1 << 20, &existed), nullptr) << "larger than it is";
  // Both mappings must go before the name counts as new again. The 7 written above must not come
  // back then.
  UnmapNamedMemory(first, 64);
  UnmapNamedMemory(second, 64);
  auto* const anew = static_cast<u32*>(MapNamedMemory(home, kName, 64, &existed));
  EXPECT_FALSE(existed);
  EXPECT_EQ(*anew, 0u);
  UnmapNamedMemory(anew, 64);
}

TEST_F(MachineFiles, AMutexIsFreeOnceItsHolderHasDied) {
  const pid_t holder = fork();
  if (holder == 0) {
    // The child ends while holding the lock. _exit skips exit handlers and the output buffers
    // copied from the parent, and the child never gets back into the test framework.
    OpenMutexFile(folder, "mutex")->Lock();
    _exit(0);
  }
  ASSERT_EQ(waitpid(holder, nullptr, 0), holder);
  const std::unique_ptr<NamedMutex> mutex(OpenMutexFile(folder, "mutex"));
  ASSERT_NE(mutex, nullptr);
  // If the dead process still counted as the holder, the test would hang here.
  mutex->Lock();
  mutex->Unlock();
}

// Programs may close all that they find: a number kept here might be that of a file of theirs then.
TEST_F(MachineFiles, SharedThingsKeepNoDescriptor) {
  // dup gives the lowest free number. If the memory or the mutex kept a descriptor, it would
  // occupy this one and the second dup would get a higher one.
  const int before = dup(0);
  close(before);
  bool existed = true;
  void* const memory = MapNamedMemory(folder, "memory", 64, &existed);
  const std::unique_ptr<NamedMutex> mutex(OpenMutexFile(folder, "mutex"));
  ASSERT_TRUE(memory != nullptr && mutex != nullptr);
  const int after = dup(0);
  close(after);
  EXPECT_EQ(after, before);
  UnmapNamedMemory(memory, 64);
}

TEST_F(MachineFiles, TellsMainsAndBattery) {
  // With nothing to read, the machine counts as running on mains.
  EXPECT_EQ(ReadPowerSupplies(folder + "/missing").acLine, 1u);
  Write("BAT0/type", "Battery\n");
  Write("BAT0/capacity", "41\n");
  Write("BAT0/status", "Discharging\n");
  // The scope "Device" marks a battery that doesn't power the machine, so its 3 percent must not
  // replace the 41.
  Write("mouse/type", "Battery\n");
  Write("mouse/scope", "Device\n");
  Write("mouse/capacity", "3\n");
  EXPECT_EQ(ReadPowerSupplies(folder).acLine, 0u);
  EXPECT_EQ(ReadPowerSupplies(folder).batteryPercent, 41u);
  Write("AC/type", "Mains\n");
  Write("AC/online", "1\n");
  EXPECT_EQ(ReadPowerSupplies(folder).acLine, 1u);
  Write("AC/online", "0\n");
  EXPECT_EQ(ReadPowerSupplies(folder).acLine, 0u);
  // No supply is online, but a battery that isn't discharging means that power comes from
  // somewhere.
  Write("BAT0/status", "Full\n");
  EXPECT_EQ(ReadPowerSupplies(folder).acLine, 1u) << "an empty USB port beside another plug";
}

}  // namespace
}  // namespace roz::os
