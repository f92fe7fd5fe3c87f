#pragma once

#include <map>
#include <span>
#include <string>
#include <vector>

#include "gpu/family/gpu.h"
#include "standin/gpu.h"
#include "standin/gpu_memory.h"

namespace roz {

// Where a message puts a picture: a frame or two fields, in the memory that a command names.
// Pitches count samples of luma and pairs of chroma.
struct DecoderOutput {
  u32 width = 0, height = 0;
  u32 lumaPitch = 0, chromaPitch = 0, isStacked = 0, lumaStart[2] = {}, chromaStart[2] = {};
  bool isWide = false;  // two bytes to a sample
};

// The GPU's decoder block: reads the messages of its sessions, fills targets with a value that
// depends on the bitstream and answers in the feedback buffers:
//
//   DecoderBlock block(device.memory, device.variant);
//   block.AttachTo(device.gpu);
class DecoderBlock {
 public:
  DecoderBlock(GpuMemory& memory, GpuVariant variant)
      : memory_(memory), registers_(GetGpu(variant).packets.decoder) {}

  void AttachTo(FakeGpu& gpu);  // as its engine for decoding, whichever the GPU's generation has
  void operator()(std::span<const u32> words);

  // What came.
  struct Session {
    u32 codecType = 0, width = 0, height = 0;
  };
  std::map<u32, Session> sessions;  // open ones, by id
  u32 createCount = 0, pictureCount = 0, destroyCount = 0;
  std::vector<u8> message;            // the last one
  std::map<u32, u64> buffers;         // of the last message: GPU addresses by command code
  std::vector<std::string> mistakes;  // of the library; such a message gets no answer

  // What goes wrong.
  u32 wrongAnswers = 0;  // so many pictures from now on get another picture's feedback

 private:
  struct Message {
    u32 type = 0, sessionId = 0, feedbackNumber = 0;
    u32 codecType = 0, width = 0, height = 0;
    u32 bitstreamBytes = 0;
    DecoderOutput target, scaled;
  };

  bool IsRegister(u32 number, u32 which) const;
  void RunMessage(bool started);
  const char* ReadMessage(Message* out);  // the mistake, or null
  const char* ReadFlatMessage(Message* out) const;
  const char* ReadSectionedMessage(Message* out) const;
  u32 FindSection(u32 type, u32 bytes) const;
  const char* RunPicture(const Message& picture);
  void Draw(u32 command, const DecoderOutput& output, u8 shade) const;
  void DrawPlane(u64 place, u32 rowBytes, u32 rows, u32 pitch, u8 shade) const;
  void CheckReferences(u32 section, u32 bytes) const;
  u32 Word(u32 offset) const;  // of the message
  u8* FindBuffer(u32 command, u32 bytes) const;

  GpuMemory& memory_;
  const DecoderRegisters registers_;
};

}  // namespace roz
