/*
 * Prints, checks and compares shader programs, mostly by sending tagged requests to the compiler's
 * dump interface. Shaders from sources, stored binaries and object files are gathered in a
 * Program, by driver slot, and handed over as a list of pointers into it. A request goes through
 * ask, which collects the text that arrives by callback and returns it with the result code. The
 * text is then narrowed or filtered for printing. A Program has to stay in place, unchanged, while
 * a list made from it is in use.
 */
#include "Inspection.h"
#include "Assembly/Disassembler/ObjectListing.h"
#include "Foundation/Architecture.h"
#include "Metadata/Containers/StoredProgram.h"
#include "Metadata/Dump/DumpedObjects.h"
#include "Metadata/Records/StructureTrees.h"
#include "Programs.h"
#include "Results.h"
#include "ShaderObject/Records.h"
#include "Sources.h"
#include "zcc/DumpRequest.h"
#include "llvm/ADT/StringExtras.h"
#include "llvm/Support/Format.h"
#include "llvm/Support/raw_ostream.h"

using namespace llvm;
using zcc::CSizedBuf;
namespace Tag = zcc::DumpTag;

namespace zgpu {

//===----------------------------------------------------------------------===//
// Programs
//===----------------------------------------------------------------------===//

namespace {

/// The shader objects of a program, at the driver's slots.
struct Program {
  // Buffers point into these strings, Pointers into Buffers, and List at Pointers. A copied
  // Program would still refer to the old one, and an object that is replaced after getList leaves
  // its buffer stale.
  std::string Objects[zcc::StageSlot::NumSlots];
  CSizedBuf Buffers[zcc::StageSlot::NumSlots];
  const CSizedBuf *Pointers[zcc::StageSlot::NumSlots];
  zcc::ObjectList List;

  // Stages lie two slots apart: stage 3 goes to slot Vertex + 6. A fragment shader behind a mesh
  // shader has a slot of its own, so the choice needs the whole map.
  void add(const std::map<uint32_t, std::string> &Stages) {
    for (const auto &[Stage, Object] : Stages) {
      const bool IsBehindMesh = Stage == ShaderStage::Fragment && Stages.count(ShaderStage::Mesh);
      Objects[IsBehindMesh ? zcc::StageSlot::MeshFragment : zcc::StageSlot::Vertex + 2 * Stage] =
          Object;
    }
  }

  // The slot comes from the binary itself, so it is checked before it is used as an index. When
  // two sections name the same slot, the later one stays.
  void add(const zcc::Container &Binary) {
    for (const zcc::ContainerSection &Section : Binary.sections)
      if (Section.type == zcc::SO_SECTION_ISA && Section.slot < zcc::StageSlot::NumSlots)
        Objects[Section.slot] = Binary.getData(Section).str();
  }

  /// To be called when all objects are there.
  const zcc::ObjectList *getList() {
    // Empty slots get an entry of size 0 too, because an object's position in the list is its
    // slot.
    for (unsigned Slot = 0; Slot != zcc::StageSlot::NumSlots; ++Slot) {
      Buffers[Slot] = {Objects[Slot].data(), Objects[Slot].size()};
      Pointers[Slot] = &Buffers[Slot];
    }
    List = {Pointers, zcc::StageSlot::NumSlots};
    return &List;
  }
};

} // namespace

/// An object says what kind of shader it is, but not whether it is one of a mesh pipeline.
static uint32_t getSlot(StringRef Object) {
  static constexpr uint32_t Slots[] = {zcc::StageSlot::Vertex,      zcc::StageSlot::Fragment,
                                       zcc::StageSlot::Compute,     zcc::StageSlot::Geometry,
                                       zcc::StageSlot::TessControl, zcc::StageSlot::TessEval};
  const ShaderObjectReader Reader(Object);
  const auto hasRecord = [&](SectionType Type) {
    const auto Section = Reader.getSection(Type);
    return Section && !Section->bytes.empty();
  };
  // These records are looked for before the header is asked, since shaderType can't tell such a
  // shader from one of the ordinary pipeline. A section that is there but empty doesn't count.
  if (hasRecord(SECT_MESH_STAGE))
    return zcc::StageSlot::Mesh;
  if (hasRecord(SECT_AMPLIFICATION_STAGE))
    return zcc::StageSlot::Task;
  const std::optional<ShaderObjectHeader> Header = Reader.getHeader();
  return Header && Header->shaderType < std::size(Slots) ? Slots[Header->shaderType]
                                                         : uint32_t(zcc::StageSlot::Default);
}

/// The listing knows what is wrong with an object.
static bool isReadable(const std::string &File, StringRef Object) {
  Expected<std::string> Listing = listShaderObject(Object);
  if (!Listing)
    printError(File, 0, toString(Listing.takeError()));
  return bool(Listing);
}

/// Reads a program, or makes it. Returns false when that isn't possible; the reason has been
/// printed.
static bool makeObjects(const Job &Job, const CommandLine &Command, Program &Result) {
  const std::string &File = Job.Inputs.front();
  if (isShaderFile(File)) {
    Result.add(makeStageObjects(Job, Command));
    return any_of(Result.Objects, [](const std::string &Object) { return !Object.empty(); });
  }
  std::optional<std::string> Bytes = makeObject(File, Command);
  if (!Bytes)
    return false;
  if (const auto Stored = zcc::readProgram(*Bytes)) {
    Result.add(*Stored);
  } else {
    // getSlot still sees the bytes: std::move is just a cast, and the string is emptied by the
    // assignment, after both sides have been evaluated.
    Result.Objects[getSlot(*Bytes)] = std::move(*Bytes);
  }
  for (const std::string &Object : Result.Objects)
    if (!Object.empty() && !isReadable(File, Object))
      return false;
  return true;
}

bool printBinary(const std::string &File, const zcc::Container &Binary) {
  Program Stages;
  Stages.add(Binary);
  for (unsigned Slot = 0; Slot != zcc::StageSlot::NumSlots; ++Slot) {
    if (Stages.Objects[Slot].empty())
      continue;
    outs() << "// " << zcc::StageSlot::getName(Slot) << '\n';
    if (!printProgram(File, Stages.Objects[Slot]))
      return false;
  }
  return true;
}

//===----------------------------------------------------------------------===//
// The compiler's text
//===----------------------------------------------------------------------===//

/// Asks as a driver's tool does. Returns what the compiler has to say, and its result.
static std::pair<std::string, uint32_t> ask(std::vector<zcc::OptionTag> Request) {
  // Text collects the answer piece by piece. Its address travels as the handle that Append gets
  // back, so it must stay in place until processDumpRequest has returned.
  std::string Text;
  const auto Append = [](uint64_t Handle, const char *More) {
    *reinterpret_cast<std::string *>(Handle) += More;
  };
  zcc::PrintCallback *const Print = Append;
  Request.push_back({Tag::textCallback, 0, reinterpret_cast<uintptr_t>(Print)});
  Request.push_back({Tag::handle, 0, reinterpret_cast<uintptr_t>(&Text)});
  Request.push_back({Tag::comparableOutput, 0, 1});
  // Built after the last push_back, because adding a tag may move the vector's storage and leave
  // data() dangling.
  const zcc::TagList List = {Request.data(), uint32_t(Request.size()), 0};
  zcc::ZccInterface Compiler = {sizeof Compiler, 0, zcc::InterfaceVersion, 0, {}, {}, {}, {}};
  LoadZCC(&Compiler);
  const uint32_t Result = Compiler.processDumpRequest(&List);
  return {std::move(Text), Result};
}

/// The compiler leaves room for the longest name there is. Few terminals are so wide.
static void printNarrow(StringRef Text) {
  // An indent of 83 or more marks a line that continues a value. It moves 39 columns to the left,
  // so 85 becomes 46. A label is padded to its indent plus 44, and its value follows after a
  // space.
  constexpr unsigned ValueColumn = 83, Width = 44;
  while (!Text.empty()) {
    StringRef Line;
    std::tie(Line, Text) = Text.split('\n');
    const size_t Indent = Line.find_first_not_of(' ');
    const size_t End = Line.find(":   ", Indent);
    if (Line.endswith(": NULL")) // the program has no such stage
      continue;
    if (Indent != StringRef::npos && Indent >= ValueColumn)
      outs().indent(Indent - ValueColumn + Width) << Line.ltrim() << '\n';
    else if (Indent != StringRef::npos && End != StringRef::npos)
      outs() << left_justify(Line.take_front(End + 1), Indent + Width) << ' '
             << Line.drop_front(End + 1).ltrim() << '\n';
    else
      outs() << Line << '\n';
  }
}

static bool printText(const std::string &File, std::vector<zcc::OptionTag> Request) {
  Request.push_back({Tag::dumpMetadata, 0, 1});
  const auto [Text, Result] = ask(std::move(Request));
  printNarrow(StringRef(Text).trim('\n'));
  if (zcc::Result::failed(Result))
    printError(File, 0, "not all of its records can be read");
  return !zcc::Result::failed(Result);
}

// Answer must not be null. It begins with an ALLOCATION record that holds the size, which is why
// no length has to be passed.
bool printAnswer(const std::string &File, const zcc::MetadataDescriptor *Tree, const void *Answer) {
  const auto &Allocation = *static_cast<const zcc::metadata::ALLOCATION *>(Answer);
  const CSizedBuf Bytes = {Answer, Allocation.metadataSize};
  return printText(File, {{Tag::metadata, 0, reinterpret_cast<uintptr_t>(&Bytes)},
                          {Tag::metadataDescriptor, 0, reinterpret_cast<uintptr_t>(Tree)}});
}

/// Only the answer to a link has all: the objects don't know of which program they are a part.
static bool printProgramRecords(const Job &Job, const CommandLine &Command) {
  ShaderDriver Driver(getChipId(Command), Command.OptLevel, makeOptionText(Command));
  const zcc::MetadataDescriptor *const Tree = zcc::getRecordTree(zcc::StandardRecord::Program);
  void *Answer = nullptr;
  const BuiltProgram Built = buildProgram(Driver, Job.Inputs, Command.EntryPoint,
                                          /*WantsBinary=*/false, {{Tree, &Answer}});
  return Built.IsDone && Answer && printAnswer(Job.Inputs.front(), Tree, Answer);
}

bool printRecords(const Job &Job, const CommandLine &Command) {
  if (isShaderFile(Job.Inputs.front()))
    return printProgramRecords(Job, Command);
  Program Objects;
  return makeObjects(Job, Command, Objects) &&
         printText(Job.Inputs.front(),
                   {{Tag::pipeline, 0, reinterpret_cast<uintptr_t>(Objects.getList())}});
}

//===----------------------------------------------------------------------===//
// Comparing
//===----------------------------------------------------------------------===//

/// What the difference means for the GPU.
static void compareSummaries(StringRef First, StringRef Second) {
  // Lines are matched by label, not by position. A label that just one of the two has is passed
  // over and doesn't count as a difference.
  const std::vector<SummaryLine> A = summarize(First), B = summarize(Second);
  bool IsSame = true;
  for (const SummaryLine &Line : A) {
    const auto Other =
        find_if(B, [&](const SummaryLine &Other) { return Other.Label == Line.Label; });
    if (Other == B.end() || Other->Text == Line.Text)
      continue;
    IsSame = false;
    outs() << "  " << left_justify(Line.Label, 14) << Line.Text << " -> " << Other->Text << '\n';
  }
  if (IsSame)
    outs() << "  as many instructions, registers, waves and constants\n";
}

/// Leaves out what says nothing about the shader: how long the answers are, and the bits of
/// instructions whose texts follow.
static void printDetails(StringRef Text) {
  bool IsAny = false;
  while (!Text.empty()) {
    StringRef Line;
    std::tie(Line, Text) = Text.split('\n');
    // Place is the whole line when the marker isn't found, so a shorter Place means it was. Text
    // is already the rest, hence startswith looks at the next line: "x[3].uint64Bits" is dropped
    // if "x[3].Asm" follows.
    const StringRef Place = Line.take_front(Line.find(".uint64Bits"));
    if (Line.startswith("metadataAllocation.") ||
        (Place.size() < Line.size() && Text.startswith((Place + ".Asm").str())))
      continue;
    outs() << (IsAny ? "" : "\n") << Line << '\n';
    IsAny = true;
  }
  if (!IsAny)
    outs() << "\nno difference\n";
}

/// The kind of instructions that a program has.
static uint32_t getArchitecture(const Program &Program) {
  // The first object with a readable header speaks for the whole program. Two programs without one
  // both give NumArchitectures and count as alike, so comparing goes on.
  for (const std::string &Object : Program.Objects)
    if (const std::optional<ShaderObjectHeader> Header = ShaderObjectReader(Object).getHeader())
      return Header->architecture;
  return NumArchitectures;
}

/// Kernels and plain assembly are no part of a program, and have no records.
static const CSizedBuf *findLoneObject(const Program &Program) {
  // Reads Buffers, so getList must have been called before. The first object that isn't empty
  // decides: with no header, or with a mode other than Plain and Graphics, it is a lone one.
  for (const CSizedBuf &Buffer : Program.Buffers) {
    if (!Buffer.size)
      continue;
    const std::optional<ShaderObjectHeader> Header =
        ShaderObjectReader({static_cast<const char *>(Buffer.data), Buffer.size}).getHeader();
    const bool IsOfProgram = Header && (Header->mode == zcc::ApplicationType::Plain ||
                                        Header->mode == zcc::ApplicationType::Graphics);
    return IsOfProgram ? nullptr : &Buffer;
  }
  return nullptr;
}

/// Which constants and instructions differ, or that the objects are of different kinds.
static std::string compareObjects(const CSizedBuf *First, const CSizedBuf *Second) {
  // Keeps the text from whichever marker comes first. With neither, both finds give npos, so
  // size() is the smallest and substr returns an empty string, which printDetails reports as no
  // difference. With npos, substr would throw.
  const std::string Text = ask({{Tag::objectFile, 0, reinterpret_cast<uintptr_t>(First)},
                                {Tag::diffObjectFile, 0, reinterpret_cast<uintptr_t>(Second)}})
                               .first;
  // The compiler says in front that there are no records, in several ways.
  return Text.substr(std::min({Text.find("Header."), Text.find("SECT_"), Text.size()}));
}

// False means that a program couldn't be made or compared, not that the two differ.
bool comparePrograms(const Job &First, const Job &Second, const CommandLine &Command) {
  Program A, B;
  if (!makeObjects(First, Command, A) || !makeObjects(Second, Command, B))
    return false;
  for (unsigned Slot = 0; Slot != zcc::StageSlot::NumSlots; ++Slot) {
    const bool HasFirst = !A.Objects[Slot].empty(), HasSecond = !B.Objects[Slot].empty();
    if (HasFirst && HasSecond) {
      outs() << zcc::StageSlot::getName(Slot) << '\n';
      compareSummaries(A.Objects[Slot], B.Objects[Slot]);
    } else if (HasFirst || HasSecond) {
      outs() << "only in " << (HasFirst ? First : Second).Inputs.front() << ": "
             << zcc::StageSlot::getName(Slot) << '\n';
    }
  }
  if (getArchitecture(A) != getArchitecture(B)) {
    outs() << "\nTheir chips have different instructions, so there are no details to compare.\n";
    return true;
  }
  // getList fills the buffers that findLoneObject reads, so it has to run before it.
  const zcc::ObjectList *const ListA = A.getList(), *const ListB = B.getList();
  const CSizedBuf *const LoneA = findLoneObject(A), *const LoneB = findLoneObject(B);
  if (LoneA && LoneB) {
    printDetails(compareObjects(LoneA, LoneB));
    return true;
  }
  if (LoneA || LoneB) {
    outs() << "\nOne of them is a kernel or plain assembly, so there are no details to compare.\n";
    return true;
  }
  const auto [Text, Result] = ask({{Tag::pipeline, 0, reinterpret_cast<uintptr_t>(ListA)},
                                   {Tag::diffPipeline, 0, reinterpret_cast<uintptr_t>(ListB)}});
  // Tests for failure, not for nonzero: checkRecords takes a nonzero result of the same request
  // for a difference.
  if (!zcc::Result::failed(Result)) {
    printDetails(Text);
    return true;
  }
  outs() << '\n' << Text;
  printError(First.Inputs.front(), 0,
             "not everything can be compared with " + Second.Inputs.front());
  return false;
}

// Any nonzero result counts here, because a program compared with itself must give 0. The text is
// searched too, so an overrun is reported even if the result is 0. List points into Made, which
// outlives both requests.
std::string checkRecords(const std::map<uint32_t, std::string> &Objects) {
  Program Made;
  Made.add(Objects);
  const uint64_t List = reinterpret_cast<uintptr_t>(Made.getList());
  const auto [Records, NoRecords] = ask({{Tag::pipeline, 0, List}, {Tag::dumpMetadata, 0, 1}});
  if (NoRecords || StringRef(Records).contains("overrun"))
    return "its records can't be printed: " + Records;
  const auto [Differences, Differs] = ask({{Tag::pipeline, 0, List}, {Tag::diffPipeline, 0, List}});
  return Differs ? "it differs from itself: " + Differences : "";
}

} // namespace zgpu
