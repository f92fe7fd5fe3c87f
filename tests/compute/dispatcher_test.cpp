#include "compute/dispatcher.h"

#include <gtest/gtest.h>

#include <cstring>

#include "compute/command_queue.h"
#include "compute/event.h"
#include "compute/knv_types.h"
#include "tests/compute/compute_device.h"

namespace roz {
namespace {

template <class T>
u32 W(T* pointer) {
  return u32(pointer);
}

class Dispatcher : public testing::Test {
 protected:
  Dispatcher() {
    device.GetContext();
    KnvDevice* root = KnvCreateDevice(&device);
    KnvDevice* const devices[1] = {root};
    context = Call(0x40000, {0, 1, W(devices), 0, 0, 0});
    Call(0x30002, {W(root)});
  }

  ~Dispatcher() override {
    EXPECT_EQ(Call(0x40003, {context}), 0);
    device.ReleaseAll();
    EXPECT_EQ(device.liveResources, 0);
  }

  // Word 0 of the block afterwards.
  u32 Call(u32 code, std::vector<u32> arguments) {
    arguments.insert(arguments.begin(), 0xBAD);
    EXPECT_EQ(KnvDispatch(&device, code, arguments.data(), arguments.size() * 4), 1)
        << std::hex << code;
    return arguments[0];
  }

  ComputeDevice device;
  u32 context = 0;
};

TEST_F(Dispatcher, KnowsItsCodes) {
  u32 block[32] = {0xBAD, 0xBAD};
  for (const u32 code : {0x20000u, 0x2u, 0x80010u, 0x13880007u, 0xFFFFFFFFu}) {
    EXPECT_EQ(KnvDispatch(&device, code, block, 0), 0) << std::hex << code;
  }
  EXPECT_EQ(KnvDispatch(nullptr, 0, block, 0), 0);
  EXPECT_EQ(KnvDispatch(&device, 0, nullptr, 0), 0);
  EXPECT_EQ(KnvDispatch(&device, 0x60000, block, 24), 0) << "too small for the last argument";
  EXPECT_EQ(KnvDispatch(&device, 1, block, 0), 1);
  EXPECT_EQ(block[0], 0xBAD);
  EXPECT_EQ(KnvDispatch(&device, 0, block, 0), 1);
  EXPECT_EQ(block[0], 0x60001);
  EXPECT_EQ(block[1], 0);
}

TEST_F(Dispatcher, ReportsErrors) {
  u32 a = 0, b = 0;
  const struct {
    const char* name;
    u32 code;
    std::vector<u32> arguments;
    i32 error;
  } cases[] = {
      {"no room for platforms", 0x10000, {0, W(&a), W(&b)}, kKnvInvalidValue},
      {"platforms", 0x10000, {1, W(&a), W(&b)}, kKnvSuccess},
      {"another platform", 0x10001, {2, 0x901, 0, 0, W(&a)}, kKnvInvalidPlatform},
      {"no device", 0x30001, {0}, kKnvInvalidDevice},
      {"no context", 0x40003, {0}, kKnvInvalidContext},
      {"sub-devices", 0x30000, {}, kKnvInvalidOperation},
      {"no program", 0x80005, {0}, kKnvInvalidProgram},
      {"no kernel", 0x90004, {0, 0, 0, 0}, kKnvInvalidKernel},
      {"no event", 0xA0003, {0}, kKnvInvalidEvent},
      {"no events", 0xA0000, {1, 0}, kKnvInvalidValue},
      {"no queue", 0xC0001, {0}, kKnvInvalidQueue},
      {"no buffer", 0xD0000, {0, 0, 0, 0, 0, 0, 0, 0, 0}, kKnvInvalidMemObject},
      {"no trace", 0x1388000B, {0, 0, 0}, kKnvInvalidValue},
      {"unknown group", 0x110000, {}, kKnvSuccess},
  };
  for (const auto& test : cases)
    EXPECT_EQ(i32(Call(test.code, test.arguments)), test.error) << test.name;
  EXPECT_EQ(a, 1);
  EXPECT_EQ(b, 1);
}

TEST_F(Dispatcher, CreatesSamplers) {
  i32 error = 1;
  EXPECT_EQ(Call(0x70000, {context, 0, 0x1133, 0x1140, W(&error)}), 0);
  EXPECT_EQ(error, kKnvInvalidValue);
  const u32 sampler = Call(0x70000, {context, 0, 0x1131, 0x1141, W(&error)});
  EXPECT_EQ(error, kKnvSuccess);
  u32 filter = 0;
  EXPECT_EQ(Call(0x70003, {sampler, 0x1154, 4, W(&filter), 0}), 0);
  EXPECT_EQ(filter, 0x1141);
  EXPECT_EQ(i32(Call(0x70003, {sampler, 0x1154, 0, 0, 0})), kKnvInvalidValue);
  EXPECT_EQ(Call(0x70002, {sampler}), 0);
}

// 64-bit arguments start at multiples of 8 bytes.
TEST_F(Dispatcher, MovesDataThroughABuffer) {
  i32 error = 1;
  const u8 written[4] = {1, 2, 3, 4};
  u8 read[4] = {};
  const u32 queue = Call(0x50000, {context, 0, 0xBAD, 0, 0, W(&error)});
  EXPECT_EQ(error, kKnvSuccess);
  const u32 buffer = Call(0x60000, {context, kKnvReadWrite, 0, 64, 0, W(&error)});
  EXPECT_EQ(error, kKnvSuccess);
  KnvEvent* event = nullptr;
  EXPECT_EQ(Call(0xD0002, {queue, buffer, 0, 8, 4, W(written), 0, 0, W(&event)}), 0);
  EXPECT_EQ(Call(0xA0000, {1, W(&event)}), 0);
  u32 status = 9;
  EXPECT_EQ(Call(0xA0001, {W(event), 0x11D3, 4, W(&status), 0}), 0);
  EXPECT_EQ(status, kKnvComplete);
  EXPECT_EQ(i32(Call(0xB0000, {W(event), 0x1282, 4, W(&status), 0})), kKnvInvalidValue);
  EXPECT_EQ(Call(0xA0004, {W(event)}), 0);
  EXPECT_EQ(Call(0xD0000, {queue, buffer, 1, 8, 4, W(read), 0, 0, 0}), 0);
  EXPECT_EQ(std::memcmp(read, written, 4), 0);

  const u32 mapped = Call(0xD000D, {queue, buffer, 1, 1, 0, 8, 4, 0, 0, 0, W(&error)});
  EXPECT_EQ(error, kKnvSuccess);
  ASSERT_NE(mapped, 0);
  EXPECT_EQ(*reinterpret_cast<const u8*>(mapped), 1);
  EXPECT_EQ(Call(0xD000F, {queue, buffer, mapped, 0, 0, 0}), 0);
  EXPECT_EQ(Call(0x60004, {buffer}), 0);
  EXPECT_EQ(Call(0x50002, {queue}), 0);
}

TEST_F(Dispatcher, KeepsSourceText) {
  const char* const strings[] = {"ab", "c"};
  i32 error = 1;
  u32 program = Call(0x80000, {context, 2, W(strings), 0, W(&error)});
  ASSERT_EQ(error, kKnvSuccess);
  char text[8] = "xxxxxxx";
  u32 size = 0;
  EXPECT_EQ(Call(0x80009, {program, 0x1164, 8, W(text), W(&size)}), 0);
  EXPECT_EQ(size, 6);
  EXPECT_STREQ(text, "abc");
  EXPECT_NE(Call(0x80005, {program}), 0) << "there is no compiler";
  EXPECT_EQ(Call(0x80004, {program}), 0);

  const u32 lengths[] = {1, 100};
  program = Call(0x80000, {context, 2, W(strings), W(lengths), W(&error)});
  EXPECT_EQ(Call(0x80009, {program, 0x1164, 0, 0, W(&size)}), 0);
  EXPECT_EQ(size, 102);
  EXPECT_EQ(Call(0x80004, {program}), 0);
}

// What was given back, was never there, or is something else.
TEST_F(Dispatcher, KnowsItsObjects) {
  const u32 queue = Call(0x50000, {context, 0, 0, 0, 0, 0});
  const u32 buffer = Call(0x60000, {context, kKnvReadWrite, 0, 64, 0, 0});
  const u32 gone = Call(0x60000, {context, kKnvReadWrite, 0, 64, 0, 0});
  const u32 part = Call(0x13880004, {context, buffer, 0});
  EXPECT_EQ(Call(0x60004, {gone}), 0);
  EXPECT_EQ(Call(0x60004, {buffer}), 0);
  const u8* const noBinary = nullptr;
  const u32 length = 64;
  u8 read[4];
  i32 error = 0;
  const struct {
    const char* name;
    u32 code;
    std::vector<u32> arguments;
    i32 error;
  } cases[] = {{"released twice", 0x60004, {gone}, kKnvInvalidMemObject},
               {"released twice, with a part left", 0x60004, {buffer}, kKnvInvalidMemObject},
               {"released as another kind", 0x60004, {queue}, kKnvInvalidMemObject},
               {"any number", 0x50002, {0x1234}, kKnvInvalidQueue},
               {"read after its end",
                0xD0000,
                {queue, gone, 1, 0, 4, W(read), 0, 0, 0},
                kKnvInvalidMemObject},
               {"a buffer for a queue", 0xC0000, {part}, kKnvInvalidQueue},
               {"wait for a queue", 0xA0000, {1, W(&queue)}, kKnvInvalidEvent},
               {"list with a queue",
                0xD0000,
                {queue, part, 1, 0, 4, W(read), 1, W(&queue), 0},
                kKnvInvalidWaitList},
               {"still there", 0xD0000, {queue, part, 1, 0, 4, W(read), 0, 0, 0}, kKnvSuccess},
               {"program without a binary",
                0x80001,
                {context, 1, 0, W(&length), W(&noBinary), 0, W(&error)},
                0},
               {"the part", 0x60004, {part}, kKnvSuccess},
               {"the queue", 0x50002, {queue}, kKnvSuccess}};
  for (const auto& test : cases) {
    EXPECT_EQ(i32(Call(test.code, test.arguments)), test.error) << test.name;
  }
  EXPECT_EQ(error, kKnvInvalidValue);
}

// They can be released, by way of another device, and nothing else.
TEST_F(Dispatcher, ObjectsMayOutliveTheirDevice) {
  u32 ofOther[3], read = 0, texts = 0;
  {
    ComputeDevice other;
    KnvDevice* const root = KnvHandOut(KnvCreateDevice(&other));
    ofOther[0] = Call(0x40000, {0, 1, W(&root), 0, 0, 0});
    ofOther[1] = Call(0x50000, {ofOther[0], 0, 0, 0, 0, 0});
    ofOther[2] = Call(0x60000, {ofOther[0], kKnvReadWrite, 0, 64, 0, 0});
    Call(0x30002, {W(root)});
    const u32 queue = Call(0x50000, {context, 0, 0, 0, 0, 0});
    EXPECT_EQ(i32(Call(0xD0000, {queue, ofOther[2], 1, 0, 4, W(&read), 0, 0, 0})),
              kKnvInvalidMemObject)
        << "memory of another device";
    Call(0x50002, {queue});
    EXPECT_EQ(Call(0xD0000, {ofOther[1], ofOther[2], 0, 0, 4, W(&read), 0, 0, 0}), 0);
    KnvLeaveDevice(&other);
    other.ReleaseAll();
    EXPECT_EQ(other.liveResources, 0u);
  }
  EXPECT_EQ(i32(Call(0xC0001, {ofOther[1]})), kKnvInvalidQueue);
  EXPECT_EQ(i32(Call(0x60006, {ofOther[2], 0x1102, 4, W(&texts), 0})), kKnvInvalidMemObject);
  EXPECT_EQ(Call(0x60000, {ofOther[0], kKnvReadWrite, 0, 64, 0, 0}), 0u);
  EXPECT_EQ(Call(0x60004, {ofOther[2]}), 0);
  EXPECT_EQ(Call(0x50002, {ofOther[1]}), 0);
  EXPECT_EQ(Call(0x40003, {ofOther[0]}), 0);
}

struct Released {
  VideoDevice* device;
  std::vector<std::pair<u32, u32>> objects;  // codes and handles
};
[[gnu::stdcall]] void ReleaseAll(void*, u32, void* released) {
  const auto& [device, objects] = *static_cast<Released*>(released);
  for (const auto& [code, object] : objects) {
    u32 block[] = {0, object};
    KnvDispatch(device, code, block, sizeof(block));
  }
}

TEST_F(Dispatcher, CallbacksMayReleaseWhatIsInUse) {
  for (const u32 code : {0xC0000, 0xC0001, 0xA0000, 0xA0001}) {
    SCOPED_TRACE(testing::Message() << std::hex << code);
    const u32 queue = Call(0x50000, {context, 0, 0, 0, 0, 0});
    const u32 buffer = Call(0x60000, {context, kKnvReadWrite, 0, 64, 0, 0});
    u32 event = 0, read = 0, status = 9;
    Call(0xD0000, {queue, buffer, 0, 0, 4, W(&read), 0, 0, W(&event)});
    Call(0xD0000, {queue, buffer, 0, 0, 4, W(&read), 0, 0, 0});
    Released released = {&device, {{0x50002, queue}, {0x60004, buffer}, {0xA0004, event}}};
    Call(0xA0006, {event, kKnvSubmitted, u32(KnvEventFunction(ReleaseAll)), W(&released), 0});
    if (code == 0xA0001) Call(0xC0000, {queue});
    const std::vector<u32> arguments = code == 0xA0000 ? std::vector<u32>{1, W(&event)}
                                       : code == 0xA0001
                                           ? std::vector<u32>{event, 0x11D3, 4, W(&status), 0}
                                           : std::vector<u32>{queue};
    EXPECT_EQ(i32(Call(code, arguments)), code == 0xA0001 ? i32(kKnvInvalidEvent) : 0);
  }
}

TEST_F(Dispatcher, RunsAKernelFromABinary) {
  const std::string binary = Container(
      Kernel(Argument(Value("ATYP", kArgFloat) + Value("ASIZ", 4) + Value("CBNU", 1)) + AnyCode(),
             "a") +
      Kernel(AnyCode(), "bc"));
  const u8* const binaries[] = {AsBytes(binary).data()};
  const u32 lengths[] = {u32(binary.size())};
  i32 error = 1;
  const u32 program = Call(0x80001, {context, 1, 0, W(lengths), W(binaries), 0, W(&error)});
  ASSERT_EQ(error, kKnvSuccess);
  ASSERT_EQ(Call(0x80005, {program}), 0);

  char text[16] = "";
  u32 size = 0;
  EXPECT_EQ(i32(Call(0x80009, {program, 0x1168, 4, W(text), 0})), kKnvInvalidValue);
  EXPECT_EQ(Call(0x80009, {program, 0x1168, 5, W(text), W(&size)}), 0);
  EXPECT_STREQ(text, "a;bc");
  EXPECT_EQ(size, 5);
  std::vector<u8> copy(binary.size());
  u8* const target = copy.data();
  EXPECT_EQ(Call(0x80009, {program, 0x1166, 4, W(&target), 0}), 0);
  EXPECT_EQ(std::memcmp(copy.data(), binary.data(), binary.size()), 0);

  EXPECT_EQ(Call(0x90000, {program, W("b"), W(&error)}), 0);
  EXPECT_EQ(error, kKnvInvalidKernelName);
  const u32 kernel = Call(0x90000, {program, W("a"), W(&error)});
  ASSERT_EQ(error, kKnvSuccess);
  EXPECT_EQ(Call(0x90006, {kernel, 0, 0x1198, 16, W(text), W(&size)}), 0);
  EXPECT_STREQ(text, "float4");
  EXPECT_EQ(i32(Call(0x90006, {kernel, 1, 0x1198, 16, W(text), W(&size)})), kKnvInvalidArgIndex);

  const u32 queue = Call(0x50000, {context, 0, 0, u32(kQueueImmediate), 0, 0});
  const f32 value[4] = {};
  const u32 global = 64;
  EXPECT_EQ(i32(Call(0xE0000, {queue, kernel, 1, 0, W(&global), 0, 0, 0, 0})),
            kKnvInvalidKernelArgs);
  EXPECT_EQ(Call(0x90004, {kernel, 0, 16, W(value)}), 0);
  EXPECT_EQ(Call(0xE0000, {queue, kernel, 1, 0, W(&global), 0, 0, 0, 0}), 0);
  EXPECT_EQ(Call(0xC0001, {queue}), 0);
  for (const auto& [code, object] :
       {std::pair(0x90003, kernel), {0x80004, program}, {0x50002, queue}}) {
    EXPECT_EQ(Call(code, {object}), 0);
  }
}

[[gnu::stdcall]] void Count(void* handle, u32 status, void* userData) {
  EXPECT_EQ(status, 0);
  *static_cast<void**>(userData) = handle;
}

TEST_F(Dispatcher, TellsOfUserEvents) {
  i32 error = 1;
  const u32 event = Call(0xA0002, {context, W(&error)});
  ASSERT_EQ(error, kKnvSuccess);
  void* seen = nullptr;
  const u32 function = u32(KnvEventFunction(Count));
  EXPECT_EQ(i32(Call(0xA0006, {event, 4, function, W(&seen), 7})), kKnvInvalidValue);
  EXPECT_EQ(Call(0xA0006, {event, 0, function, W(&seen), 7}), 0);
  EXPECT_EQ(i32(Call(0xA0005, {event, 4})), kKnvInvalidValue);
  EXPECT_EQ(seen, nullptr);
  EXPECT_EQ(Call(0xA0005, {event, 0}), 0);
  EXPECT_EQ(u32(seen), 7);
  const u32 events[2] = {event, 0};
  EXPECT_EQ(i32(Call(0xA0000, {2, W(events)})), kKnvInvalidEvent);
  EXPECT_EQ(Call(0xA0004, {event}), 0);
}

TEST(KernelArgTypeName, IsThatOfTheSource) {
  struct Case {
    u32 type, vectorSize, isPointer, elementBytes;
    const char* name;
  };
  const Case cases[] = {{kArgFloat, 4, 0, 0, "float4"},      {kArgInt, 0, 1, 16, "int4*"},
                        {kArgInt, 4, 1, 4, "int*"},          {kArgStruct, 0, 1, 16, "struct*"},
                        {kArgStruct, 24, 0, 0, "struct24"},  {kArgDouble, 2, 0, 0, "double2"},
                        {kArgImage2D, 0, 0, 0, "image2d_t"}, {99, 0, 0, 0, ""}};
  for (const Case& test : cases) {
    KnvKernelArg arg;
    arg.type = test.type;
    arg.vectorSize = test.vectorSize;
    arg.isPointer = test.isPointer;
    arg.elementBytes = test.elementBytes;
    EXPECT_STREQ(KnvKernelArgTypeName(arg).text, test.name);
  }
}

}  // namespace
}  // namespace roz
