// Runs the examples by what a driver learns about them, and by nothing else. Their variables have
// no linker, so the table of their names is made here.

#include "../../tools/executor/ShaderTest.h"
#include "../Clone.h"
#include "Metadata/MetadataContext.h"
#include "Request/Context.h"
#include "ShaderObject/Records.h"
#include "Symbols/SymbolTables.h"
#include "llvm/Support/MemoryBuffer.h"
#include <gtest/gtest.h>

using namespace llvm;
using namespace zcc;
using namespace zgpu;
using namespace zgpu::execution;

namespace {

// Fills the symbol table of one stage as a linker would. The table belongs to the caller and has
// to outlive this object, whose destructor frees the records in it.
class SymbolMaker {
public:
  explicit SymbolMaker(StageSymbolTable &Table) : Table(Table) {}
  ~SymbolMaker() { freeStageSymbolTables(Table); }

  // Allocates the records of a kind when its first symbol comes. They don't grow after that, so a
  // kind has room for 32 symbols, and the reference returned stays good while more are added.
  GL_SYMBOL &add(uint32_t Kind, const std::string &Name) {
    constexpr uint32_t Room = 32;
    if (!Table.records[Kind]) {
      Table.records[Kind] = allocateSymbols(Room);
      Table.capacity[Kind] = Room;
    }
    GL_SYMBOL &Symbol = Table.records[Kind][Table.count[Kind]++];
    Symbol.name = duplicateString(Name);
    // Zero would be a valid slot, so -1 says that there is none. Callers then set the one slot
    // that they mean.
    Symbol.component = -1;
    Symbol.samplerSlot = Symbol.textureSlot = Symbol.UAVSlot = -1;
    return Symbol;
  }

  void addInterface(uint32_t Kind, ArrayRef<ZGPUObjSymbol> Symbols) {
    for (const ZGPUObjSymbol &S : Symbols) {
      if (S.type)
        continue;
      uint32_t Place = S.location & 0xFFFFF;
      // The name lies in an array of fixed size and may fill it without a zero at the end, so the
      // length is limited to that size.
      GL_SYMBOL &Symbol = add(Kind, std::string(S.name, strnlen(S.name, sizeof(S.name))));
      // One bit for each location: location 3 gives the mask 8. The low 20 bits of the symbol hold
      // the location, which must be below 32 here.
      Symbol.VIDMask = 1u << Place;
      static constexpr uint8_t Types[] = {DriverType::GL_FLOAT, DriverType::GL_FLOAT_VEC2,
                                          DriverType::GL_FLOAT_VEC3, DriverType::GL_FLOAT_VEC4};
      // Two components pick index 1, GL_FLOAT_VEC2. The difference is unsigned, so 0 components
      // would wrap around and end at index 3 like everything above 4.
      Symbol.dataType = Types[std::min(3u, S.numComponents - 1)];
    }
  }

private:
  StageSymbolTable &Table;
};

// Compiles an example, asks for its metadata as a driver does, and runs it from that answer. An
// empty list means that the results were right.
std::vector<std::string> runExample(StringRef Source, const std::string &Name,
                                    const std::string &Chip) {
  std::string Problem;
  CompileRequest Request;
  Request.Chip = Chip;
  std::string Bytes = compileForTest(Source, Name, Request, Problem);
  ShaderObject Object;
  if (!readShaderObject(Bytes, Object))
    return {Problem};

  uint32_t Stage = Object.header.shaderType == uint32_t(ObjectShaderType::Vertex)     ? 0
                   : Object.header.shaderType == uint32_t(ObjectShaderType::Fragment) ? 4
                                                                                      : 5;
  // Declared before its maker, so it is destroyed after it and the destructor finds it intact.
  StageSymbolTable Table = {};
  SymbolMaker Symbols(Table);
  Symbols.addInterface(SymbolKind::Input, Object.records<ZGPUObjSymbol>(SECT_INPUT_SYMBOLS));
  Symbols.addInterface(SymbolKind::Output, Object.records<ZGPUObjSymbol>(SECT_OUTPUT_SYMBOLS));

  // What the comment calls by a number becomes a variable of this name.
  TestCase Old = readTestCase(Source);
  ShaderTest Test;
  Problem = computeResults(Source, Name, Old);
  std::copy(Old.Groups, Old.Groups + 3, Test.Groups);
  Test.Inputs = Old.Inputs;
  Test.Results = Old.Results;
  // The same name goes to the test and to the symbols, and that is all that joins a value to its
  // slot. Slot 2 becomes "block2" in both.
  for (auto &[Slot, Values] : Old.Uniforms) {
    Test.Uniforms["block" + std::to_string(Slot)] = Values;
    Symbols.add(SymbolKind::UniformBlock, "block" + std::to_string(Slot)).uboSlot = Slot;
  }
  for (auto &[Slot, Values] : Old.Buffers) {
    Test.Buffers[std::to_string(Slot)] = Values;
    Symbols.add(SymbolKind::BufferBlock, std::to_string(Slot)).UAVSlot = Slot;
  }
  for (auto &[Slot, Image] : Old.Textures) {
    Test.Textures["texture" + std::to_string(Slot)] = Image;
    Symbols.add(SymbolKind::Sampler, "texture" + std::to_string(Slot)).textureSlot = Slot;
  }

  ZGPUCompiler::Context Context;
  CompileData Data(&Context);
  Context.compile = &Data;
  Data.CompilePipeline = true;
  uint32_t Slot = stageSlot(Stage);
  Data.slots[Slot].referToObject(Bytes);
  Data.slots[Slot].symbols = &Table;

  // The callbacks are plain functions without captures. They find their state through the handle,
  // which is the address of this object as a number.
  struct Driver {
    std::string Messages;
    std::vector<std::unique_ptr<char[]>> Blocks;
    static Driver &get(uint64_t Handle) { return *reinterpret_cast<Driver *>(Handle); }
  } Driver;
  Context.CallbackHandle = reinterpret_cast<uintptr_t>(&Driver);
  Context.DebugStringCallback = [](uint64_t Handle, const char *Text) {
    Driver::get(Handle).Messages += Text;
  };
  Context.AllocateShaderMemoryCallback = [](uint64_t Handle, uint64_t Size, uint32_t, const void *,
                                            uint64_t *Block) {
    auto &Blocks = Driver::get(Handle).Blocks;
    // The blocks belong to Driver and live until the function returns, hence also while the
    // program runs from them.
    Blocks.push_back(std::make_unique<char[]>(Size));
    *Block = reinterpret_cast<uintptr_t>(Blocks.back().get());
    return static_cast<void *>(Blocks.back().get());
  };
  void *Answer;
  MetadataContext Metadata;
  Metadata.attach(Context);
  Metadata.loadObjects();
  uint32_t Result = Metadata.fillMetadataRequest(getStageTree(Stage), &Answer);
  // Answer is set only by a request that works, so it isn't touched before this. A message counts
  // as a failure even when the result is 0.
  if (Result || !Driver.Messages.empty())
    return {"result " + std::to_string(Result) + ": " + Driver.Messages};
  ProgramView Program;
  Program.Stages[Stage] = static_cast<StageRecords *>(Answer);
  Program.ChipId = Object.header.chipId;
  Program.HasWideAddresses = Object.header.flags & ObjectIs64Bit;
  return runProgram(Program, Test, nullptr);
}

TEST(DriverView, IsAllThatExamplesNeed) {
  for (const char *Name : {"01-saxpy", "02-loop", "03-branch", "04-shared", "05-integer", "06-math",
                           "07-atomic", "08-vertex", "09-fragment", "10-discard"}) {
    std::string File = inClone("examples/") + Name + ".ll";
    auto Buffer = MemoryBuffer::getFile(File);
    ASSERT_TRUE(bool(Buffer)) << File;
    for (const char *Chip : {"p1100v1", "p240v1", "o100v1", "q100v1"})
      for (const std::string &Problem : runExample((*Buffer)->getBuffer(), File, Chip))
        ADD_FAILURE() << Name << " on " << Chip << ": " << Problem;
  }
}

} // namespace
