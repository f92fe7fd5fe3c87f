/*
 * Gives each GPU variant its packet generation, one fixed word and the decoder's register numbers.
 * The builders fix the first two per generation, so variants of one generation differ just in the
 * decoder part. GetPacketForm is then a lookup in a compile-time table.
 */
#include "gpu/commands/packet_form.h"

#include <iterator>

namespace roz {

namespace {

constexpr DecoderRegisters kDecoder110;
// Fields not named here keep the defaults, which are what kDecoder110 consists of.
constexpr DecoderRegisters kDecoder130c{.startValue = 5, .nop = 0x3BFF};
constexpr DecoderRegisters kDecoder135c{.nop = 0x3BFF};
constexpr DecoderRegisters kDecoder141a{0x81C4, 0x81C5, 0x81C3, 0x81C6, 1, 0x81FF};
constexpr DecoderRegisters kDecoder141b{0x3C4, 0x3C5, 0x3C3, 0x3C6, 1, 0x3FF, true};
constexpr DecoderRegisters kDecoder142b{0x504, 0x505, 0x503, 0x506, 1, 0x53F};
constexpr DecoderRegisters kDecoder143b{0x10, 0x11, 0x0F, 0x26D, 1, 0x29};

constexpr PacketForm Form110() { return {PacketGeneration::k110, 0x2EE87FC3, kDecoder110}; }
constexpr PacketForm Form120() { return {PacketGeneration::k120, 0x3EEDFFC3, kDecoder110}; }
constexpr PacketForm Form130(const DecoderRegisters& decoder) {
  return {PacketGeneration::k130, 0x3EECFFC3, decoder};
}
constexpr PacketForm Form141(const DecoderRegisters& decoder) {
  return {PacketGeneration::k141, 0x7EC48038, decoder};
}
constexpr PacketForm Form143(const DecoderRegisters& decoder) {
  return {PacketGeneration::k143, 0x7EC48038, decoder};
}

// By GpuVariant.
constexpr PacketForm kForms[] = {
    Form110(),              // 110a
    Form110(),              // 110b
    Form110(),              // 110c
    Form120(),              // 120a
    Form120(),              // 120b
    Form120(),              // 125a
    Form120(),              // 125b
    Form130(kDecoder110),   // 130a
    Form130(kDecoder110),   // 130b
    Form130(kDecoder130c),  // 130c
    Form130(kDecoder110),   // 135a
    Form130(kDecoder110),   // 135b
    Form130(kDecoder135c),  // 135c
    Form141(kDecoder141a),  // 141a
    Form141(kDecoder141b),  // 141b
    Form141(kDecoder141a),  // 142a
    Form141(kDecoder142b),  // 142b
    Form143(kDecoder142b),  // 143a
    Form143(kDecoder143b),  // 143b
    Form143(kDecoder143b),  // 143c
    Form143(kDecoder143b),  // 146
};
// Catches a missing or extra row, but not two swapped ones: each row must stand at its
// enumerator's position.
static_assert(std::size(kForms) == u32(GpuVariant::k146) + 1);

}  // namespace

// The variant must be an enumerator up to k146, as the index is not checked. The table is static,
// so callers may keep the reference.
const PacketForm& GetPacketForm(GpuVariant variant) { return kForms[u32(variant)]; }

}  // namespace roz
