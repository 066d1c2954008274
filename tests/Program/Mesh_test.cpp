//===- Mesh_test.cpp - Mesh shaders and their buffers ------------------------===//

#include "../Symbols/ModuleTest.h"
#include "Foundation/MetaWords.h"
#include "Program/Mesh/MeshStage.h"
#include "Program/Mesh/MeshVaryings.h"
#include "Program/Mesh/Passes.h"
#include "Request/CompileData.h"
#include "Symbols/SymbolTables.h"
#include "llvm/IR/LegacyPassManager.h"
#include "llvm/Transforms/InstCombine/InstCombine.h"

using namespace llvm;

namespace zcc {

namespace {

struct Mesh : ModuleTest {
  // Starts zeroed, which add relies on: a null table means that the kind has no symbols yet.
  StageSymbolTable Symbols = {};
  ~Mesh() override { freeStageSymbolTables(Symbols); }
  void add(uint32_t Kind, StringRef Name, uint32_t Type, uint16_t Id = 0) {
    // A kind gets its table with its first symbol, at a capacity asked for 8. Later calls only
    // count up and don't enlarge it.
    if (!Symbols.records[Kind]) {
      Symbols.capacity[Kind] = getSymbolCapacity(Kind, 8, true);
      Symbols.records[Kind] = allocateSymbols(Symbols.capacity[Kind]);
    }
    GL_SYMBOL &Symbol = Symbols.records[Kind][Symbols.count[Kind]++];
    Symbol.name = duplicateString(Name);
    Symbol.dataType = Type;
    Symbol.symbolID = Id;
    Symbol.numLocations = 1;
    Symbol.flags = RecordFlag::Used | RecordFlag::Smooth;
  }
};

// The first two words of the metadata are the vertices and primitives of a group, 64 and 100, and
// the sizes that the first test expects are built from them.
constexpr const char *Text = R"(
  target datalayout = "e-p:32:32-p1:64:64-i32:32:32-v64:64:64-v96:128:128"
  @__tessaly_DXMetaInfo = global [48 x i32] zeroinitializer
  @a = global <4 x float> zeroinitializer
  @b = global <2 x float> zeroinitializer
  @c = global <2 x float> zeroinitializer
  @gl_Position = global <4 x float> zeroinitializer
  define void @main(i32 %v, i32 %p, i32 %group) {
    call void @llvm.zgpu.set.mesh.attr.p0v2f32.f32.i32(<2 x float>* @c, float 1.0, i32 %v, i32 0, i32 1, i32 %group, i32 1, i32 0)
    call void @llvm.zgpu.set.mesh.special.attr.i32.i32(i32 218, i32 1, i32 %p, i32 %group, i32 0)
    call void @llvm.zgpu.mesh.emit.indices(i32 %p, i32 %v, i32 1, i32 2, i32 %group, i32 0)
    %x = call i32 @llvm.zgpu.get.mesh.global.group.id(i32 0, i32 1)
    call void @llvm.zgpu.set.mesh.primitives.vertices.counts.i32.i32(i32 %x, i32 5, i32 %group)
    ret void
  }
  declare void @llvm.zgpu.set.mesh.attr.p0v2f32.f32.i32(<2 x float>*, float, i32, i32, i32, i32, i32, i32)
  declare void @llvm.zgpu.set.mesh.special.attr.i32.i32(i32, i32, i32, i32, i32)
  declare void @llvm.zgpu.mesh.emit.indices(i32, i32, i32, i32, i32, i32)
  declare i32 @llvm.zgpu.get.mesh.global.group.id(i32, i32)
  declare void @llvm.zgpu.set.mesh.primitives.vertices.counts.i32.i32(i32, i32, i32)
  !zgpu.ms.metadata = !{!0}
  !0 = !{<18 x i32> <i32 64, i32 100, i32 2, i32 0, i32 0, i32 0, i32 0, i32 0, i32 32, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0>}
  !zgpu.workgroup.num.threads = !{!1}
  !1 = !{i32 32, i32 1, i32 1}
)";

TEST_F(Mesh, OutputsArePackedAndFoundInTheBuffers) {
  auto M = make(Stage::Mesh, Text);
  // The order of adding does not decide the layout: b is first here and still comes behind a.
  add(SymbolKind::Output, "b", DriverType::GL_FLOAT_VEC2);
  add(SymbolKind::Output, "a", DriverType::GL_FLOAT_VEC4);
  add(SymbolKind::Output, "c", DriverType::GL_FLOAT_VEC2);
  add(SymbolKind::BuiltInOutput, "gl_Position", DriverType::GL_FLOAT_VEC4, 10);
  // Has to run before the checks and before the lowering pass, because the attributes and the
  // vertex stride that they use are put into the module here.
  layoutMeshOutputs({&U, &Symbols}, {});

  // One location for a, one for b and c together, one for the position.
  const uint32_t Expected[][8] = {
      {0, 0, 4, 131, 0, 15, 0, 0}, {16, 0, 4, 131, 4, 15, 4, 0}, {32, 0, 4, 131, 8, 15, 8, 152}};
  const NamedMDNode *Attributes = M->getNamedMetadata("zgpu.ms.vert.attr");
  ASSERT_EQ(Attributes->getNumOperands(), std::size(Expected));
  for (unsigned I = 0; I != std::size(Expected); ++I) {
    uint32_t Words[8] = {};
    zgpu::readMetaWords(zgpu::getConstantOperand(Attributes->getOperand(I), 0), Words);
    EXPECT_TRUE(std::equal(std::begin(Words), std::end(Words), Expected[I])) << I;
  }
  zgpu::MeshStageRecord Sizes = readMeshRecord(*M);
  EXPECT_EQ(Sizes.vertexStride, 48u);
  // 64 vertices of three locations, 48 bytes each, are 3072. With 800 for the primitives and
  // another 32 that makes 3904.
  EXPECT_EQ(Sizes.outputBytes, 64u * 48 + 100 * 8 + 32);

  legacy::PassManager PM;
  PM.add(createLowerMeshIntrinsicsPass(U));
  // Folds the arithmetic of the lowering, so that the factors appear in the text as single
  // constants.
  PM.add(createInstructionCombiningPass());
  PM.run(*M);
  std::string Body = getBody(*M);
  // A group's vertices begin at %group * 3072, and vertex %v begins %v * 48 behind that: vertex 2
  // of group 1 is at 3072 + 96 = 3168.
  expectText(Body,
             {"MSVisibilityStreamBufBase", "mul i32 %group, 3072", "mul i32 %v, 48",
              "store float 1.000000e+00, float addrspace(1)*", "atomicrmw and i32 addrspace(1)*",
              ", 65536", "store <2 x i32>", "store i32 5, i32 addrspace(1)*"});
  EXPECT_EQ(Body.find("zgpu.set.mesh"), std::string::npos);
}

// The primitives of one view take 100 * 8 = 800 bytes and those of two views 1600, and both
// numbers are in the metadata.
TEST_F(Mesh, EveryViewHasOutputsOfItsOwn) {
  auto M = make(Stage::Mesh, R"(
    target datalayout = "e-p:32:32-p1:64:64-i32:32:32-v64:64:64-v96:128:128"
    define void @main(i32 %p, i32 %group) {
      %view = call i32 @llvm.zgpu.iget.system.semantic.i32(i32 206)
      call void @llvm.zgpu.mesh.emit.indices(i32 %p, i32 %view, i32 1, i32 2, i32 %group, i32 0)
      ret void
    }
    declare i32 @llvm.zgpu.iget.system.semantic.i32(i32)
    declare void @llvm.zgpu.mesh.emit.indices(i32, i32, i32, i32, i32, i32)
    !zgpu.ms.metadata = !{!0}
    !0 = !{<18 x i32> <i32 64, i32 100, i32 2, i32 0, i32 0, i32 0, i32 0, i32 1600, i32 32, i32 0, i32 0, i32 0, i32 0, i32 800, i32 0, i32 0, i32 0, i32 0>}
    !zgpu.workgroup.num.threads = !{!1}
    !1 = !{i32 32, i32 1, i32 1}
    !llvm.module.flags = !{!2}
    !2 = !{i32 1, !"zgpu.ms.has.view.dependent.index.buf", i32 1}
  )");
  // The driver draws the views to layers 4 and 9.
  CompileData Data;
  const uint32_t Layers[] = {4, 9};
  // The size is in bytes, 8 for two layers. Data holds the address of Table, and Table that of
  // Layers, so both must live until the passes have run.
  const CSizedBuf Table = {const_cast<uint32_t *>(Layers), sizeof(Layers)};
  Data.NumViews = 2;
  Data.RTIndexValues = &Table;
  // U gets the request with its views here, before a pass is created with it.
  U.initialize(M.get(), &Data, Stage::Mesh, Stage::Mesh, true);

  legacy::PassManager PM;
  // Comes first, since the lowering needs the view number of the loop that this pass puts round
  // the code.
  PM.add(createMeshMultiViewExpansionPass(2));
  PM.add(createLowerMeshIntrinsicsPass(U));
  PM.add(createInstructionCombiningPass());
  PM.run(*M);
  // The loop counts %view1 from 0. View 0 looks up layer 4 and view 1 layer 9, and the data of
  // view 1 starts at 1 * 800.
  expectText(getBody(*M),
             {"%view1 = phi i32 [ 0,", "extractelement <2 x i32> <i32 4, i32 9>, i32 %view1", "shl",
              ", 8", "mul i32 %view1, 800", "icmp", "fence", "tessaly.barrier"});
}

/// Behind its payload lies that of the next work group.
TEST_F(Mesh, WhatIsClearedEndsWithTheWorkGroup) {
  auto M = make(Stage::Task, R"(
    target datalayout = "e-p:32:32-p1:64:64-i32:32:32-v64:64:64-v96:128:128"
    define void @main() {
      ret void
    }
    !zgpu.as.metadata = !{!0}
    !0 = !{<3 x i32> <i32 3, i32 0, i32 0>}
    !zgpu.workgroup.num.threads = !{!1}
    !1 = !{i32 4, i32 1, i32 1}
  )");
  CompileData Data;
  Data.stages[Stage::Task].EnableRobustBufferAccess = 1;
  U.initialize(M.get(), &Data, Stage::Task, Stage::Task, true);

  legacy::PassManager PM;
  PM.add(createLowerMeshIntrinsicsPass(U));
  PM.run(*M);
  // The payload has 3 bytes, so the clearing goes byte by byte, with alignment 1, and stops in
  // front of byte 3. A store of a whole word would reach into the next group's payload.
  expectText(getBody(*M), {"icmp ult i32", ", 3", "store i8 0, i8 addrspace(1)*", ", align 1"});
}

} // namespace

} // namespace zcc
