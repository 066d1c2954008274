//===- ShaderTest.cpp - Reading the test of a shader ----------------------===//

#include "ShaderTest.h"
#include "../zcc/SpirvInstructions.h"
#include "llvm/ADT/StringExtras.h"
#include "llvm/Support/Endian.h"
#include "llvm/Support/Regex.h"
#include <cstdlib>
#include <set>

using namespace llvm;

namespace zgpu::execution {

static bool readFloat(StringRef Word, float &Value) {
  std::string Text = Word.str();
  char *End;
  Value = std::strtof(Text.c_str(), &End);
  return !Text.empty() && !*End;
}

/// A type and values that aren't left open, as results can be.
static bool readGivenValues(ArrayRef<StringRef> Words, TestValues &Values) {
  return !is_contained(Words, "?") && readTypedValues(Words, Values);
}

/// The shaders of a record, and what the application has written behind them.
static bool readRayRecord(ArrayRef<StringRef> Words, ShaderTest::RayRecord &Record) {
  // The names end at the first word that is a type: of a.rchit b.rahit f32 1 2, two are shaders
  // and the rest is data. A - is kept as a name too.
  for (StringRef Shader : Words) {
    if (Shader == "f32" || Shader == "i32")
      break;
    Record.Shaders.push_back(Shader.str());
  }
  const ArrayRef<StringRef> Data = Words.drop_front(Record.Shaders.size());
  return Data.empty() || readGivenValues(Data, Record.Data);
}

/// A size, such as `cube4x4`, `4x4*2` with two samples or `4x4+0.5` with more at each level, and
/// the texels.
static bool readImage(ArrayRef<StringRef> Words, TestImage &Image) {
  StringRef Size = Words[0], Number;
  Image.Form.IsCube = Size.consume_front("cube");
  // The suffixes are cut off from the end, so samples have to stand before the addition, as in
  // 4x4*2+0.5.
  std::tie(Size, Number) = Size.split('+');
  if (!Number.empty() && !readFloat(Number, Image.Form.LevelAdds))
    return false;
  std::tie(Size, Number) = Size.split('*');
  if (!Number.empty() && (Number.getAsInteger(10, Image.Form.Samples) || !Image.Form.Samples))
    return false;
  auto [Width, Height] = Size.split('x');
  if (Width.getAsInteger(10, Image.Width) || Height.getAsInteger(10, Image.Height) ||
      is_contained(Words, "?") ||
      !readTestValues(Words.drop_front(), /*IsFloat=*/true, Image.Values))
    return false;
  // Four values make a texel, so 4x4 takes 64 in a layer, and the texels have to fill whole
  // layers. A size of zero is refused before it could divide.
  const uint64_t InLayer = uint64_t(Image.Width) * Image.Height * 4;
  return InLayer && !Image.Values.empty() && Image.Values.size() % InLayer == 0;
}

/// Returns false for a line that should be one of the test, but can't be read.
static bool readLine(StringRef Line, ShaderTest &Test) {
  SmallVector<StringRef, 16> Words;
  SplitString(Line, Words, " \t\r");
  if (Words.size() < 2)
    return true;
  StringRef Kind = Words[0];
  ArrayRef<StringRef> Rest = makeArrayRef(Words).drop_front();

  if (Kind == "groups") {
    for (size_t I = 0; I != std::min<size_t>(3, Rest.size()); ++I)
      if (Rest[I].getAsInteger(10, Test.Groups[I]))
        return false;
    return true;
  }
  if (Kind == "launch" && isDigit(Rest[0][0])) {
    for (size_t I = 0; I != std::min<size_t>(3, Rest.size()); ++I)
      if (Rest[I].getAsInteger(10, Test.Launch[I]))
        return false;
    return true;
  }
  // Sentences can begin with these words as well, so the line only counts when its second word is
  // - or has a .r in it, as a.rgen does. Each such line adds a record, and their order is that of
  // the table.
  if (std::vector<ShaderTest::RayRecord> *Table =
          StringSwitch<std::vector<ShaderTest::RayRecord> *>(Kind)
              .Case("start", &Test.StartRecords)
              .Case("hit", &Test.HitRecords)
              .Case("miss", &Test.MissRecords)
              .Case("callable", &Test.CallableRecords)
              .Default(nullptr);
      Table && (Rest[0] == "-" || Rest[0].contains(".r")))
    return readRayRecord(Rest, Table->emplace_back());
  if (Kind == "capture" || Kind == "capture-apart") {
    Test.CapturesApart = Kind == "capture-apart";
    for (StringRef Name : Rest)
      Test.Captures.push_back(Name.str());
    return true;
  }
  if (Kind == "emits" || Kind == "invocation") {
    std::vector<uint32_t> &Rows = Kind == "emits" ? Test.Emitted : Test.Invocations;
    for (StringRef Number : Rest)
      if (Number.getAsInteger(10, Rows.emplace_back()))
        return false;
    return true;
  }
  if (Kind == "view")
    return !Rest[0].getAsInteger(10, Test.View);
  if (Kind == "near")
    return readFloat(Rest[0], Test.Near.emplace());
  if (Kind == "clamp") {
    auto &Range = Test.Range.emplace();
    return Rest.size() == 2 && readFloat(Rest[0], Range.first) && readFloat(Rest[1], Range.second);
  }
  // The first name stands for all: one-memory A B C maps B and C to A. A name alone is an error.
  if (Kind == "one-memory") {
    for (StringRef Name : Rest.drop_front())
      Test.SameBuffers[Name.str()] = Rest[0].str();
    return Rest.size() > 1;
  }
  if (Kind == "sampler" && Rest.size() == 2)
    return readFloat(Rest[1], Test.Samplers[Rest[0].str()]);
  if (Kind == "memory" && Rest.size() == 2) {
    uint64_t Address;
    // Base 0 takes the base from the prefix, as in 0x10 for 16. A word that isn't a number makes
    // the line a sentence, not an error.
    if (Rest[0].getAsInteger(0, Address))
      return true;
    Test.Files[Address] = Rest[1].str();
    return true;
  }
  if (Kind == "scene" && Rest.size() == 2 && isDigit(Rest[0][0]))
    return !Rest[1].getAsInteger(0, Test.Scenes[Rest[0].str()]);
  // Too few words for a name, a size and a texel mean a sentence; from three on, the line has to
  // be readable.
  if (Kind == "texture" || Kind == "image")
    return Rest.size() < 3 ||
           readImage(Rest.drop_front(),
                     (Kind == "texture" ? Test.Textures : Test.Images)[Rest[0].str()]);
  uint32_t Id;
  if (Kind == "constant" && !Rest[0].getAsInteger(10, Id)) {
    TestValues Values;
    if (!readGivenValues(Rest.drop_front(), Values))
      return false;
    for (const TestValue &Value : Values)
      Test.Constants[Id].push_back(Value.Bits);
    return true;
  }
  std::map<std::string, TestValues> *Values =
      StringSwitch<std::map<std::string, TestValues> *>(Kind)
          .Case("input", &Test.Inputs)
          .Case("uniform", &Test.Uniforms)
          .Case("buffer", &Test.Buffers)
          .Case("result", &Test.Results)
          .Default(nullptr);
  if (!Values || !isNameWithValues(Rest))
    return true; // a sentence
  // Asked before the values are read, as that adds the entry. The map sorts by name, so the first
  // result in the text would be lost otherwise.
  if (Kind == "result" && Test.Results.empty())
    Test.FirstResult = Rest[0].str();
  return (Kind == "result" ? readTypedValues : readGivenValues)(Rest.drop_front(),
                                                                (*Values)[Rest[0].str()]);
}

// A text that begins with # or // is a shader, whose test is the comment at its head: lines with #
// and empty ones are skipped, and the first other line without // ends it. Any other text is read
// as a test as a whole. Reading goes on after an unreadable line, but Error keeps only the first.
ShaderTest readShaderTest(StringRef Text) {
  ShaderTest Test;
  bool IsShader = Text.ltrim().startswith("#") || Text.ltrim().startswith("//");
  while (!Text.empty()) {
    StringRef Line;
    std::tie(Line, Text) = Text.split('\n');
    Line = Line.trim();
    if (IsShader) {
      if (Line.startswith("#") || Line.empty())
        continue;
      if (!Line.consume_front("//")) // the comment is over
        break;
      Line = Line.ltrim();
    }
    if (!readLine(Line, Test) && Test.Error.empty())
      Test.Error = describeUnreadLine(Line);
  }
  return Test;
}

// Joins the tests of several stages, so the order of the calls matters. Of entries with one name,
// merge keeps those already here, and the first Error and FirstResult stay too; Launch, Near and
// Range are taken from Other when it has them. Rows and records are appended.
void ShaderTest::add(ShaderTest Other) {
  for (unsigned I = 0; I != 3; ++I) // 1 when the stage doesn't say it
    Groups[I] = std::max(Groups[I], Other.Groups[I]);
  Inputs.merge(Other.Inputs);
  Uniforms.merge(Other.Uniforms);
  Buffers.merge(Other.Buffers);
  SameBuffers.merge(Other.SameBuffers);
  Textures.merge(Other.Textures);
  Images.merge(Other.Images);
  Samplers.merge(Other.Samplers);
  Files.merge(Other.Files);
  Scenes.merge(Other.Scenes);
  for (auto Table : {&ShaderTest::StartRecords, &ShaderTest::HitRecords, &ShaderTest::MissRecords,
                     &ShaderTest::CallableRecords})
    append_range(this->*Table, Other.*Table);
  if (Other.Launch[0])
    std::copy(Other.Launch, Other.Launch + 3, Launch);
  Results.merge(Other.Results);
  FirstResult = FirstResult.empty() ? Other.FirstResult : FirstResult;
  Constants.merge(Other.Constants);
  append_range(Captures, Other.Captures);
  CapturesApart |= Other.CapturesApart;
  append_range(Emitted, Other.Emitted);
  append_range(Invocations, Other.Invocations);
  View = std::max(View, Other.View);
  Near = Other.Near ? Other.Near : Near;
  Range = Other.Range ? Other.Range : Range;
  Error = Error.empty() ? Other.Error : Error;
}

/// The blocks of some shaders by the names of their instances, as far as nothing else is called so.
static std::map<std::string, std::string> findBlocks(ArrayRef<StringRef> Shaders) {
  // Parts[2] is the name of the block and Parts[3] that of the instance: buffer Data { float x[];
  // } data maps data to Data.
  static constexpr char Block[] = "(uniform|buffer)[[:space:]]+([A-Za-z0-9_]+)[[:space:]]*"
                                  "[{][^}]*[}][[:space:]]*([A-Za-z0-9_]+)";
  std::map<std::string, std::string> Blocks;
  for (StringRef Text : Shaders)
    for (SmallVector<StringRef, 4> Parts; Regex(Block).match(Text, &Parts);
         Text = Text.substr(Parts[0].end() - Text.begin()))
      Blocks[Parts[3].str()] = Parts[2].str();
  // An instance name that is also declared as an input, output or uniform, for instance by in vec4
  // data;, is ambiguous and dropped, so names in the test that use it stay as they are.
  for (auto At = Blocks.begin(); At != Blocks.end();) {
    const Regex Other("(in|out|uniform)[[:space:]][^;{}()]*[^A-Za-z0-9_]" + At->first +
                      "[[:space:]]*[];=,[]");
    At = any_of(Shaders, [&](StringRef Text) { return Other.match(Text); }) ? Blocks.erase(At)
                                                                            : std::next(At);
  }
  return Blocks;
}

void useBlockNames(ShaderTest &Test, ArrayRef<StringRef> Shaders) {
  const std::map<std::string, std::string> Blocks = findBlocks(Shaders);
  auto GetName = [&](const std::string &Name) {
    // Only the part before the first . or [ is looked up: data.x[2] becomes Data.x[2], and a name
    // without a known block stays.
    const size_t End = std::min(Name.find_first_of(".["), Name.size());
    const auto Block = Blocks.find(Name.substr(0, End));
    return Block == Blocks.end() ? Name : Block->second + Name.substr(End);
  };
  // A map's keys can't change in place, so each map is rebuilt. When two names become the same,
  // emplace keeps the one that came first.
  for (auto Values : {&ShaderTest::Uniforms, &ShaderTest::Buffers, &ShaderTest::Results}) {
    std::map<std::string, TestValues> Renamed;
    for (auto &[Name, Given] : Test.*Values)
      Renamed.emplace(GetName(Name), std::move(Given));
    Test.*Values = std::move(Renamed);
  }
  std::map<std::string, std::string> Same;
  // Both sides are names, and FirstResult has to follow too, or it would no longer match a key of
  // Results.
  for (const auto &[Name, First] : Test.SameBuffers)
    Same[GetName(Name)] = GetName(First);
  Test.SameBuffers = std::move(Same);
  Test.FirstResult = GetName(Test.FirstResult);
}

std::vector<std::string> findStrangeNames(const ShaderTest &Test, ArrayRef<StringRef> Shaders) {
  std::set<std::string> Known = {"captured", "counters", "emission", "profile"}, Strange;
  for (StringRef Text : Shaders) {
    SmallVector<StringRef, 0> Lines;
    Text.split(Lines, '\n');
    for (StringRef Line : Lines) {
      // Comments are cut off, because the test itself can stand in them and would make each of its
      // names known.
      Line = Line.take_front(Line.find("//"));
      while (!Line.empty()) {
        Line = Line.drop_until([](char C) { return isAlnum(C) || C == '_'; });
        const StringRef Word = Line.take_while([](char C) { return isAlnum(C) || C == '_'; });
        Known.insert(Word.str());
        Line = Line.drop_front(Word.size());
      }
    }
  }
  auto Check = [&](const auto &Values) {
    for (const auto &[Name, Value] : Values) {
      SmallVector<StringRef, 4> Parts;
      // What follows a $ isn't checked. Data.x[2] is split into Data, x and 2, and each part but
      // numbers and the prefixes below has to occur as a word in some shader.
      SplitString(StringRef(Name).split('$').first, Parts, ".[]");
      for (StringRef Part : Parts)
        if (!isDigit(Part.front()) && !Part.startswith("gl_") && !Part.startswith("captured") &&
            !Part.startswith("inoutSampler") && !Known.count(Part.str()))
          Strange.insert(Name);
    }
  };
  Check(Test.Inputs);
  Check(Test.Uniforms);
  Check(Test.Buffers);
  Check(Test.SameBuffers);
  Check(Test.Textures);
  Check(Test.Images);
  Check(Test.Samplers);
  Check(Test.Results);
  return {Strange.begin(), Strange.end()};
}

void ProgramView::add(const ProgramView &Other) {
  Stages.insert(Other.Stages.begin(), Other.Stages.end());
  BinningStages.insert(Other.BinningStages.begin(), Other.BinningStages.end());
  Captures = Other.Captures ? Other.Captures : Captures;
  MeshVertices = Other.MeshVertices ? Other.MeshVertices : MeshVertices;
  ChipId = Other.ChipId;
}

/// Those of a GLSL text, by the names of their blocks.
static BufferNumbers numberBuffersOfText(StringRef Text) {
  Regex Block("(^|[^A-Za-z0-9_])buffer[ \t\n]+([A-Za-z0-9_]+)[ \t\n]*\\{[^}]*\\}"
              "[ \t\n]*[A-Za-z0-9_]*[ \t\n]*(\\[([0-9]+)\\])?");
  BufferNumbers Slots;
  uint32_t Next = 0;
  for (SmallVector<StringRef> Found; Block.match(Text, &Found);
       Text = Text.drop_front(Found[0].end() - Text.begin())) {
    // Without a length, getAsInteger fails and leaves the 1. After a block A with an array of 3 at
    // number 0, the next block gets number 3.
    unsigned Count = 1;
    Found[4].getAsInteger(10, Count);
    Slots[Found[2].str()] = {Next};
    Next += Count;
  }
  return Slots;
}

// Numbers the storage buffers of a SPIR-V module in the order of their variables, under keys of
// set and binding, such as 0.2; GLSL text gets the names of blocks as keys instead. One pass is
// enough, because a module puts decorations before types and types before the variables that use
// them. Several variables at one binding each add a number.
BufferNumbers numberStorageBuffers(StringRef Module) {
  enum : uint32_t {
    TypeArray = 28,
    TypeRuntimeArray = 29,
    TypePointer = 32,
    VariableOp = 59,
    Decorate = 71,
    BufferBlock = 3,
    Binding = 33,
    DescriptorSet = 34,
    UniformClass = 2,
    StorageBufferClass = 12
  };
  std::map<uint32_t, uint32_t> Bindings, Sets, Pointees, Elements;
  std::set<uint32_t> BufferBlocks;
  BufferNumbers Slots;
  uint32_t Next = 0;
  if (Module.startswith("#version"))
    return numberBuffersOfText(Module);
  for (ArrayRef<uint32_t> I : SpirvInstructions(Module)) {
    if (I.size() < 3)
      continue;
    const uint32_t Op = getSpirvOpcode(I), A = I[1], B = I[2], C = I.size() > 3 ? I[3] : 0;
    if (Op == Decorate && B == BufferBlock)
      BufferBlocks.insert(A);
    else if (Op == Decorate && (B == Binding || B == DescriptorSet))
      (B == Binding ? Bindings : Sets)[A] = C;
    else if (Op == TypeArray || Op == TypeRuntimeArray)
      Elements[A] = B;
    else if (Op == TypePointer)
      Pointees[A] = C;
    else if (Op == VariableOp && (C == StorageBufferClass || C == UniformClass)) {
      // An array of buffers is looked through, since the BufferBlock decoration is on the element
      // type. Such a block in the uniform class is a storage buffer too; other uniforms get no
      // number.
      uint32_t Block = Pointees[A];
      if (Elements.count(Block))
        Block = Elements[Block];
      if (C == StorageBufferClass || BufferBlocks.count(Block))
        Slots[std::to_string(Sets[B]) + "." + std::to_string(Bindings[B])].push_back(Next++);
    }
  }
  return Slots;
}

// Each entry fills one pointer in the answer, at the same index as the entry in the tree, which is
// what read relies on. Children isn't copied, so it has to outlive the question.
void ProgramQuestion::ask(uint32_t Selector, const zcc::MetadataDescriptor *Children, size_t Size) {
  zcc::MetadataDescriptor &Entry = Tree.emplace_back();
  Entry.m_Type = zcc::DescriptorObjects;
  Entry.m_ElementSize = Size;
  Entry.m_Children = Children;
  Entry.m_Offset = (Tree.size() - 1) * sizeof(void *);
  Entry.m_Selector = Selector;
}

ProgramQuestion::ProgramQuestion(ArrayRef<uint32_t> Stages, bool HasCaptures)
    : Stages(Stages.vec()) {
  constexpr uint32_t ToBinning = 16; // from a stage's selector to that of its variant
  // All stages come first and then all variants: with two stages, the entries 0 and 1 are stages,
  // 2 and 3 their variants and 4 the captures, if asked for. read finds them by the same count.
  for (uint32_t Selector : {0u, ToBinning})
    for (uint32_t Stage : Stages)
      ask(getStageSelector(Stage) + Selector, getStageTree(Stage), sizeof(StageRecords));
  if (HasCaptures) {
    constexpr uint32_t CapturingStage = 21;
    // The index also says that captures were asked for: read takes 0, the place of the first
    // stage, as a no.
    CapturesAt = Tree.size();
    ask(CapturingStage, getCaptureTree(), sizeof(zcc::metadata::PAVONA_SO_DATA));
  }
  if (constexpr uint32_t MeshStage = 7; is_contained(Stages, MeshStage)) {
    MeshVerticesAt = Tree.size();
    ask(getStageSelector(MeshVertexStage), getStageTree(MeshVertexStage), sizeof(StageRecords));
  }
  Tree.emplace_back();
}

std::pair<std::string, uint32_t> splitElement(StringRef Name) {
  // a[3] gives a and 3, and a[0][2] gives a[0] and 2. A name that doesn't end in an index, such as
  // a[3].b, comes back whole with 0.
  auto [Array, Rest] = Name.rsplit('[');
  uint32_t Index = 0;
  if (Rest.consumeInteger(10, Index) || Rest != "]")
    return {Name.str(), 0};
  return {Array.str(), Index};
}

ProgramView ProgramQuestion::read(const void *Answer, uint32_t ChipId) const {
  ProgramView Program;
  Program.ChipId = ChipId;
  // The view keeps the pointers of the answer and doesn't copy the records, so these have to
  // outlive it. A null pointer leaves the stage or variant out.
  auto *Records = static_cast<const StageRecords *const *>(Answer);
  for (size_t I = 0; I != Stages.size(); ++I) {
    if (Records[I])
      Program.Stages[Stages[I]] = Records[I];
    if (const StageRecords *Variant = Records[Stages.size() + I])
      Program.BinningStages[Stages[I]] = Variant;
  }
  if (CapturesAt)
    Program.Captures =
        *reinterpret_cast<const zcc::metadata::PAVONA_SO_DATA *const *>(Records + CapturesAt);
  if (MeshVerticesAt)
    Program.MeshVertices = Records[MeshVerticesAt];
  return Program;
}

} // namespace zgpu::execution
