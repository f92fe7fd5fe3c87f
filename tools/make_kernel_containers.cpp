// Writes the binaries of all compute kernels and the tables of KnvKernelLibrary as one source:
//
//   make_kernel_containers DESCRIPTION OUTPUT CODE...
//
// DESCRIPTION is src/compute/kernels/kernels.txt, which explains its own form. Each CODE is a file
// NAME.bin with the machine code of a kernel; kernels without one get zeros.

#include <algorithm>
#include <cctype>
#include <cstdint>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <iterator>
#include <map>
#include <set>
#include <sstream>
#include <string>
#include <vector>

namespace {

using Words = std::vector<uint32_t>;
using Tokens = std::vector<std::string>;
using Paths = std::map<std::string, std::string>;  // of machine code, by kernel

// Ends the program, so callers need no return after it. The output is opened only at the end of
// main, so a failure before that leaves an older output as it was.
[[noreturn]] void Fail(const std::string& what) {
  std::cerr << "make_kernel_containers: " << what << '\n';
  std::exit(1);
}

// Only digits pass. std::stoul alone would also take leading spaces, a sign or trailing letters.
uint32_t ToNumber(const std::string& text) {
  if (text.empty() || text.find_first_not_of("0123456789") != text.npos) {
    Fail("'" + text + "' is no number");
  }
  return uint32_t(std::stoul(text));
}

// Looks at the first character only, to tell values from the next option. A token such as "12x"
// passes here and is then refused by ToNumber.
bool IsNumber(const std::string& text) { return std::isdigit(text[0]) != 0; }

struct Argument {
  char kind = 0;
  uint32_t size = 1;  // of a vector, or of a buffer's elements
};

struct Kernel {
  std::string name;
  // Kept as written and expanded only by GetArguments, so a kernel may refer to a group or kernel
  // that is described further down.
  Tokens arguments;
  Words size, samplers;
  uint32_t localBytes = 0;
};

struct Place {
  uint32_t asked = 0, held = 0;  // programs; they differ only where the kernel can't be found
};

struct Library {
  std::string name;
  Tokens gpus;
  std::map<uint32_t, Place> places;  // by kernel
};

struct Range {
  uint32_t first, last;
};

// "5-8" gives 5 and 8, and a plain "5" gives 5 twice, so callers can loop over both forms alike.
Range ToRange(const std::string& text) {
  const size_t dash = text.find('-');
  const uint32_t first = ToNumber(text.substr(0, dash));
  return {first, dash == text.npos ? first : ToNumber(text.substr(dash + 1))};
}

// Reads the description line by line. The order of lines matters for libraries: "like" and
// "programs" add to the library that was named last, so they must follow its "library" line.
class Description {
 public:
  explicit Description(const std::string& path) {
    std::ifstream file(path);
    if (!file) Fail("can't read " + path);
    for (std::string line; std::getline(file, line);) {
      // Cuts off comments; without a '#' the whole line is kept. Lines that are then empty are
      // skipped.
      std::istringstream stream(line.substr(0, line.find('#')));
      const Tokens tokens(std::istream_iterator<std::string>(stream), {});
      if (!tokens.empty()) ReadLine(tokens);
    }
  }

  std::map<uint32_t, Kernel> kernels;
  std::vector<Library> libraries;

  // Expands the short forms into single arguments. Each token is remembered in last, so that a
  // following xN can repeat it: "f x3" adds one argument and then two more, three in all. After a
  // group of two arguments, x2 makes four, as the whole group is repeated. Groups and "=" are
  // expanded by recursion, so they may contain each other's forms but must not form a circle.
  std::vector<Argument> GetArguments(const Tokens& tokens) const {
    std::vector<Argument> all, last;
    for (const std::string& token : tokens) {
      uint32_t times = 1;
      if (token[0] == 'x') {
        times = ToNumber(token.substr(1)) - 1;
      } else if (token[0] == '=') {
        last = GetArguments(kernels.at(ToNumber(token.substr(1))).arguments);
      } else if (std::isupper(token[0])) {
        last = GetArguments(groups_.at(token));
      } else {
        // A letter without a number has size 1, except a buffer, whose elements have 4 bytes.
        last = {{token[0], token.size() > 1 ? ToNumber(token.substr(1)) : token[0] == 'b' ? 4 : 1}};
      }
      for (; times != 0; --times) all.insert(all.end(), last.begin(), last.end());
    }
    return all;
  }

 private:
  void ReadLine(const Tokens& tokens) {
    const std::string& what = tokens[0];
    if (what == "group") {
      groups_[tokens.at(1)] = Tokens(tokens.begin() + 2, tokens.end());
    } else if (what == "kernel") {
      ReadKernel(tokens);
    } else if (what == "library") {
      libraries.push_back({tokens.at(1), Tokens(tokens.begin() + 2, tokens.end()), {}});
    } else if (what == "like") {
      TakeOver(tokens);
    } else if (what == "programs") {
      for (size_t i = 1; i < tokens.size(); ++i) ReadPlaces(tokens[i]);
    } else {
      Fail("unknown line: " + what);
    }
  }

  void ReadKernel(const Tokens& tokens) {
    Kernel kernel;
    kernel.name = tokens.at(2);
    size_t i = 3;
    const auto isOption = [](const std::string& token) {
      return token == "size" || token == "local" || token == "samplers";
    };
    // Everything from the fourth token up to the first option word is an argument, so these three
    // words can't be used as arguments.
    for (; i < tokens.size() && !isOption(tokens[i]); ++i) kernel.arguments.push_back(tokens[i]);
    while (i < tokens.size()) {
      const std::string& option = tokens[i++];
      Words values;
      for (; i < tokens.size() && IsNumber(tokens[i]); ++i) values.push_back(ToNumber(tokens[i]));
      if (option == "size" && values.size() == 3) {
        kernel.size = values;
      } else if (option == "local" && values.size() == 1) {
        kernel.localBytes = values[0];
      } else if (option == "samplers") {
        kernel.samplers = values;
      } else {
        // Also reached when a known option has the wrong number of values, such as a size with two
        // numbers.
        Fail(kernel.name + ": bad option " + option);
      }
    }
    kernels[ToNumber(tokens[1])] = kernel;
  }

  // Copies the places as they are now, so later changes to the other library are not followed. A
  // "programs" line after this one can still replace single places.
  void TakeOver(const Tokens& tokens) {
    for (const Library& other : libraries) {
      if (other.name != tokens.at(1)) continue;
      for (size_t i = 2; i < tokens.size(); ++i) {
        const Range ids = ToRange(tokens[i]);
        for (uint32_t id = ids.first; id <= ids.last; ++id) {
          libraries.back().places[id] = other.places.at(id);
        }
      }
      return;
    }
    Fail("no library " + tokens[1]);
  }

  // Reads "3-5:10-12/7" as kernels 3, 4 and 5 asking for programs 10, 11 and 12, while all three
  // are held in program 7. With "3-5:10" all three ask for program 10 and are held there.
  void ReadPlaces(const std::string& text) {
    const size_t colon = text.find(':'), slash = text.find('/');
    const Range ids = ToRange(text.substr(0, colon));
    const Range programs = ToRange(text.substr(colon + 1, slash - colon - 1));
    const bool isRow = programs.last != programs.first;
    // A row pairs kernels and programs one to one, so both ranges must have the same length.
    if (isRow && programs.last - programs.first != ids.last - ids.first) Fail("uneven: " + text);
    for (uint32_t id = ids.first; id <= ids.last; ++id) {
      const uint32_t program = programs.first + (isRow ? id - ids.first : 0);
      libraries.back().places[id] = {
          program, slash == text.npos ? program : ToNumber(text.substr(slash + 1))};
    }
  }

  std::map<std::string, Tokens> groups_;
};

// A tree of chunks: tag, size of the payload, payload, zeros up to a multiple of 4.
class ContainerWriter {
 public:
  // The size is known only after the body has run, so a zero is written first and replaced later.
  // It is found by its index, because the string may move as it grows. The size leaves out the
  // chunk's own padding but includes that of chunks inside it: a payload of 5 bytes says 5 and is
  // followed by three zeros.
  template <class Body>
  void Chunk(const char* tag, Body body) {
    bytes.append(tag, 4);
    const size_t sizeAt = bytes.size();
    AddWord(0);
    body();
    const size_t size = bytes.size() - sizeAt - 4;
    for (size_t i = 0; i < 4; ++i) bytes[sizeAt + i] = char(size >> 8 * i);
    bytes.resize((bytes.size() + 3) / 4 * 4);
  }

  void Text(const char* tag, const std::string& text) {
    // The text's closing zero belongs to the payload, so "a0" has a size of 3.
    Chunk(tag, [&] { bytes.append(text.c_str(), text.size() + 1); });
  }

  void Values(const char* tag, const Words& values) {
    Chunk(tag, [&] {
      for (const uint32_t value : values) AddWord(value);
    });
  }

  // Readers take what is missing for 0.
  void Value(const char* tag, uint32_t value) {
    if (value != 0) Values(tag, {value});
  }

  std::string bytes;

 private:
  void AddWord(uint32_t value) {
    for (uint32_t i = 0; i < 4; ++i) bytes.push_back(char(value >> 8 * i));
  }
};

// Writes one kernel only: the offset and the counters run on through its arguments and are never
// reset, so each kernel needs a writer of its own.
class KernelWriter {
 public:
  KernelWriter(ContainerWriter& out, const Description& description, const Paths& code)
      : out_(out), description_(description), code_(code) {}

  void Write(const Kernel& kernel) {
    out_.Chunk("KERN", [&] {
      out_.Text("KNAM", kernel.name);
      // A kernel described without arguments gets nothing but its name, and so no code either.
      if (kernel.arguments.empty()) return;
      if (!kernel.size.empty()) out_.Values("WGRO", kernel.size);
      out_.Value("LDSS", kernel.localBytes);
      uint32_t number = 0;
      for (const Argument& argument : description_.GetArguments(kernel.arguments)) {
        WriteArgument(argument, "a" + std::to_string(number++));
      }
      for (uint32_t i = 0; i < kernel.samplers.size(); ++i) {
        out_.Chunk("SAAI", [&] {
          out_.Text("SANA", "s" + std::to_string(i));
          out_.Value("SAID", i);
          out_.Value("SALO", 1);
          out_.Value("SAVA", kernel.samplers[i]);
        });
      }
      // Comes after the arguments, because it needs to know which kinds of descriptors they have
      // used.
      WriteCode(kernel);
    });
    if (offset_ > 1024) Fail(kernel.name + ": the arguments don't fit");
  }

 private:
  void WriteArgument(const Argument& argument, const std::string& name) {
    enum Type { kInt = 4, kUchar = 6, kUint = 8, kFloat = 10, kImage = 19 };
    enum Memory { kBuffer = 5, kLocal = 7, kConstant = 9 };
    const auto writeValue = [&](Type type, uint32_t slotBytes) {
      out_.Value("ATYP", type);
      out_.Value("ASIZ", argument.size);
      out_.Value("CBNU", 1);
      // The offset is written before it is moved on, so each argument gets the start of its own
      // slot.
      out_.Value("CBOF", offset_);
      offset_ += slotBytes;
    };
    const auto writePointer = [&](Memory memory, uint32_t buffer) {
      writeValue(kUint, 16);
      out_.Value("POIN", 1);
      out_.Value("MEMT", memory);
      out_.Value("BUFN", buffer);
      out_.Value("DALG", argument.size);
    };
    // Up to four elements fit into a slot of 16 bytes; a vector of eight takes 32.
    const uint32_t valueBytes = argument.size > 4 ? 32 : 16;

    out_.Chunk("KARG", [&] {
      out_.Text("ANAM", name);
      switch (argument.kind) {
        case 'r':
        case 'w':
          writeValue(kImage, 32);
          out_.Value("AACC", argument.kind == 'r' ? 2 : 3);
          // Textures and writables are numbered apart, but written images and buffers share one
          // count: "r w b r" gives texture 0, writable 0, writable 1 and texture 1.
          out_.Value("ASID", argument.kind == 'r' ? textures_++ : writables_++);
          break;
        case 'b':
          writePointer(kBuffer, writables_++);
          break;
        case 'c':
          writePointer(kConstant, constants_++);
          break;
        case 'l':
          writePointer(kLocal, 0);
          break;
        case 'i':
          writeValue(kInt, valueBytes);
          break;
        case 'u':
          writeValue(kUint, valueBytes);
          break;
        case 'f':
          writeValue(kFloat, valueBytes);
          break;
        case 'k':
          writeValue(kUchar, valueBytes);
          break;
        default:
          Fail(std::string("unknown argument ") + argument.kind);
      }
    });
  }

  // Each list of descriptors that the kernel uses comes in a pair of user registers.
  void WriteCode(const Kernel& kernel) {
    enum List { kTextures = 17, kSamplers = 19, kConstants = 20, kWritables = 23 };
    Words elements;
    uint32_t nextRegister = 0;
    // A list that isn't used takes no registers, so the following ones move up. With all four in
    // use they start at registers 0, 2, 4 and 6, in the order of the calls below.
    const auto addList = [&](List list, bool isUsed) {
      if (!isUsed) return;
      elements.insert(elements.end(), {uint32_t(list), 0, 0, 0, nextRegister, 2});
      nextRegister += 2;
    };
    // Always present, since the runtime has constants of its own even if the kernel has none.
    addList(kConstants, true);
    addList(kTextures, textures_ != 0);
    addList(kWritables, writables_ != 0);
    addList(kSamplers, !kernel.samplers.empty());

    out_.Chunk("CSDA", [&] {
      out_.Values("REGS", {0, nextRegister << 1, 0, 0, 0});
      out_.Value("UECO", 6);
      out_.Values("UETA", elements);
      out_.Chunk("ISAB", [&] { out_.bytes += GetCode(kernel.name); });
    });
  }

  std::string GetCode(const std::string& name) const {
    const auto found = code_.find(name);
    if (found == code_.end()) return std::string(256, 0);
    std::ifstream file(found->second, std::ios::binary);
    if (!file) Fail("can't read " + found->second);
    return std::string(std::istreambuf_iterator<char>(file), {});
  }

  ContainerWriter& out_;
  const Description& description_;
  const Paths& code_;
  uint32_t offset_ = 0;                                    // of the next value
  uint32_t textures_ = 0, writables_ = 0, constants_ = 2;  // the runtime has constants 0 and 1
};

void WriteLibrary(std::ostream& out, const Library& library, const Description& description,
                  const Paths& code, std::map<std::string, std::string>& binaries) {
  // Turns the places round, from programs by kernel to kernels by program. It goes by the program
  // that holds a kernel, not the one that is asked for. The sets are sorted, so equal programs
  // come out as equal bytes.
  std::map<uint32_t, std::set<uint32_t>> programs;
  for (const auto& [id, place] : library.places) programs[place.held].insert(id);

  // Kept apart from out, because the arrays that the table names have to be defined before it.
  std::ostringstream table;
  // Goes through every number up to the highest, with empty entries for gaps, so that a program's
  // number is its index. The library must have at least one place.
  for (uint32_t program = 0; program <= programs.rbegin()->first; ++program) {
    table << "    {";
    if (programs.contains(program)) {
      ContainerWriter writer;
      writer.Chunk("FILE", [&] {
        writer.Chunk("PROG", [&] {
          for (const uint32_t id : programs[program]) {
            KernelWriter(writer, description, code).Write(description.kernels.at(id));
          }
        });
      });
      // Many libraries share programs.
      const auto [known, isNew] =
          binaries.try_emplace(writer.bytes, "kBinary" + std::to_string(binaries.size()));
      // The map belongs to main and is keyed by content, so bytes that an earlier library has
      // written are only named again here.
      if (isNew) {
        out << "constexpr u8 " << known->second << "[] = {";
        // The first cast keeps bytes from 128 on from turning negative, the second makes the
        // stream print a number and not a character.
        for (const char byte : writer.bytes) out << unsigned(uint8_t(byte)) << ',';
        out << "};\n";
      }
      table << known->second;
    }
    table << "},\n";
  }
  out << "\nconstexpr std::span<const u8> kPrograms" << library.name << "[] = {\n"
      << table.str() << "};\n\nconstexpr KernelEntry kKernels" << library.name << "[] = {\n";
  // Indexed by kernel number in the same way, with empty entries for kernels the library lacks.
  // Here the program asked for is written, so it can differ from where the code was put above.
  for (uint32_t id = 0; id <= description.kernels.rbegin()->first; ++id) {
    const auto place = library.places.find(id);
    if (place == library.places.end()) {
      out << "    {},\n";
    } else {
      out << "    {" << id << ", " << place->second.asked << ", \""
          << description.kernels.at(id).name << "\"},\n";
    }
  }
  out << "};\n\nconstexpr KernelLibraryTables kTables" << library.name << " = {kKernels"
      << library.name << ", kPrograms" << library.name << "};\n\n";
}

}  // namespace

int main(int argc, char** argv) {
  if (argc < 3) Fail("usage: make_kernel_containers DESCRIPTION OUTPUT CODE...");
  const Description description(argv[1]);
  Paths code;
  for (int i = 3; i < argc; ++i) {
    const std::string name = std::filesystem::path(argv[i]).stem();
    const bool isKnown = std::ranges::any_of(
        description.kernels, [&](const auto& entry) { return entry.second.name == name; });
    // Catches misnamed files, whose kernels would otherwise silently get zeros.
    if (!isKnown) Fail(std::string(argv[i]) + " is the code of no kernel");
    code[name] = argv[i];
  }

  std::ostringstream out;
  out << "// Made by make_kernel_containers.\n\n#include \"compute/kernel_library.h\"\n"
         "#include \"gpu/family/gpu_variant.h\"\n\nnamespace roz {\n\nnamespace {\n\n";
  std::map<std::string, std::string> binaries;
  for (const Library& library : description.libraries) {
    WriteLibrary(out, library, description, code, binaries);
  }
  out << "}  // namespace\n\nconst KernelLibraryTables& GetKernelLibraryTables(GpuVariant variant) "
         "{\n  switch (variant) {\n";
  for (const Library& library : description.libraries) {
    for (const std::string& gpu : library.gpus) out << "    case GpuVariant::k" << gpu << ":\n";
    out << "      return kTables" << library.name << ";\n";
  }
  // Variants that no library lists fall back to the first library of the description.
  out << "  }\n  return kTables" << description.libraries.front().name
      << ";\n}\n\n}  // namespace roz\n";

  std::ofstream file(argv[2]);
  file << out.str();
  // Flushing here brings out write errors while they can still be reported, and also a file that
  // could not be opened.
  if (!file.flush()) Fail(std::string("can't write ") + argv[2]);
}
