//===- StageInterface_test.cpp - Inputs and outputs without a partner -----===//

#include "Foundation/Chips.h"
#include "Foundation/IRText.h"
#include "Foundation/Verifier.h"
#include "Request/CompilerContext.h"
#include "Symbols/ShaderMetaInfo.h"
#include "Symbols/SymbolTables.h"
#include "Symbols/Updater/ModuleUpdaterHelper.h"
#include "llvm/Support/SourceMgr.h"
#include "gtest/gtest.h"

using namespace llvm;

namespace zcc {

namespace {

struct StageInterface : testing::Test {
  ~StageInterface() override { freeStageSymbolTables(Table); }

  void parse(uint32_t Stage, const char *Text) {
    SMDiagnostic Problem;
    M = zgpu::parseModule(Text, *Driver.llvmContext, Problem);
    ASSERT_TRUE(M) << Problem.getMessage().str();
    U.initialize(M.get(), &Data, Stage, Stage, /*IsVulkan=*/true);
  }
  MutableArrayRef<GL_SYMBOL> add(uint32_t Kind, std::initializer_list<const char *> Names,
                                 uint8_t Type) {
    Table.capacity[Kind] = getSymbolCapacity(Kind, Names.size(), false);
    Table.records[Kind] = allocateSymbols(Table.capacity[Kind]);
    for (const char *Name : Names) {
      GL_SYMBOL &Symbol = Table.records[Kind][Table.count[Kind]++];
      Symbol.name = duplicateString(Name);
      Symbol.flags = RecordFlag::Active | RecordFlag::Used;
      Symbol.component = Symbol.location = -1;
      Symbol.dataType = Type;
      Symbol.arraySize = Symbol.declaredArraySize = Symbol.numLocations = 1;
    }
    return Table[Kind];
  }
  std::string getText() {
    std::string Text, Problems;
    raw_string_ostream OS(Text), Errors(Problems);
    EXPECT_FALSE(zgpu::verifyModule(*M, &Errors)) << Errors.str();
    M->print(OS, nullptr);
    return OS.str();
  }

  StageInterface() { Driver.llvmContext = std::make_unique<LLVMContext>(); }
  ZGPUCompiler::Context Driver;
  CompilerContext Context{&Driver};
  CompileData Data;
  std::unique_ptr<Module> M;
  StageSymbolTable Table = {};
  ModuleUpdaterHelper U;
};

} // namespace

TEST_F(StageInterface, AttributesGoWhereTheDriverWantsThem) {
  parse(Stage::Vertex, R"(
    @a = external global <4 x float>
    @b = external global <4 x float>
    @c = external global <4 x float>
    define void @main() { ret void }
  )");
  MutableArrayRef<GL_SYMBOL> Inputs =
      add(SymbolKind::Input, {"a", "b", "c"}, DriverType::GL_FLOAT_VEC4);
  Inputs[1].location = 0;
  ReservedLocation Reserved[] = {{"c", 2, 0}};
  Context.shaderLimits[unsigned(ShaderLimit::MAX_VERTEX_ATTRIBS)] = 3;
  uint32_t NumLocations = 0;
  std::string Log;
  EXPECT_EQ(
      U.assignStageIOLocations(Log, Context, {SymbolKind::Input, Reserved}, Table, NumLocations),
      0u)
      << Log;
  EXPECT_EQ(Inputs[0].location, 1);
  EXPECT_EQ(Inputs[1].location, 0);
  EXPECT_EQ(Inputs[2].location, 2);

  Inputs[1].location = 3;
  EXPECT_EQ(U.assignStageIOLocations(Log, Context, {SymbolKind::Input}, Table, NumLocations), 4u);
  EXPECT_NE(Log.find(" b"), std::string::npos) << Log;
}

TEST_F(StageInterface, OutputsForTessellationGoToMemory) {
  parse(Stage::Vertex, R"(
    @gl_Position = external global <4 x float>
    @v = external global <2 x float>
    declare void @llvm.zgpu.global.fset.reg.v4f32.p0v4f32(<4 x float>*, <4 x float>, i32, i32)
    define void @main() { ret void }
    !zgpu.tcsgs.vertex.count = !{!0}
    !0 = !{i32 3}
  )");
  GL_SYMBOL &Position =
      add(SymbolKind::BuiltInOutput, {"gl_Position"}, DriverType::GL_FLOAT_VEC4)[0];
  Position.symbolID = BuiltInIndex::Position;
  GL_SYMBOL &Output = add(SymbolKind::Output, {"v"}, DriverType::GL_FLOAT_VEC2)[0];
  Output.location = 2;
  Output.component = 1;
  Instruction *End = M->getFunction("main")->getEntryBlock().getTerminator();
  for (const char *Name : {"gl_Position", "v"}) {
    GlobalVariable *Global = M->getNamedGlobal(Name);
    unsigned Count = getVectorLength(Global->getValueType());
    U.addSymbolInfo(M.get(), Global, 9, 0, Count, 3);
    U.emitRegisterSet(Global, Count, ConstantAggregateZero::get(Global->getValueType()), End);
  }
  U.writePerVertexLayout(Table, SymbolKind::BuiltInOutput, false);
  EXPECT_EQ(U.getPerVertexSize(true), 16u);

  EXPECT_EQ(U.insertGlueCode(Table, Stage::Fragment, 64, false, false), 0u);
  EXPECT_FALSE(M->getNamedMetadata("zgpu_gluecode"));
  EXPECT_EQ(U.insertGlueCode(Table, Stage::TessControl, 64, false, false), 0u);
  std::string Text = getText();
  size_t Position0 = 0;
  for (const char *Part :
       {"call void @llvm.zgpu.endvs()", "reg_vMisc = ", "@llvm.zgpu.umul24.i32(i32 %", "i32 192)",
        "@llvm.zgpu.umad24.i32(i32 3, i32 0, ", "@llvm.zgpu.fstlw",
        "@llvm.zgpu.umad24.i32(i32 3, i32 84, ", "@llvm.zgpu.fstlw", "!zgpu.vs.stlw.hint",
        "call void @llvm.zgpu.chmask()", "call void @llvm.zgpu.chsh()", "ret void"}) {
    size_t Found = Text.find(Part, Position0);
    ASSERT_NE(Found, std::string::npos) << "missing: " << Part << "\n" << Text;
    Position0 = Found;
  }
}

} // namespace zcc
