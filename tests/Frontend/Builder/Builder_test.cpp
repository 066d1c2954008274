//===- Builder_test.cpp - Modules of all stages, and how blocks lie in memory ----===//
//
// What the code does that the builder writes is tested with tests/execution.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Recovery.h"
#include "Foundation/SymbolInfo.h"
#include "Frontend/Builder/Assignment.h"
#include "Frontend/Builder/BlockLayout.h"
#include "Frontend/Builder/MatrixFunctions.h"
#include "Frontend/Builder/Operations.h"
#include "Frontend/Builder/VertexEmission.h"
#include "TestShader.h"
#include "gtest/gtest.h"

using namespace llvm;
using namespace zcc;

namespace {

/// An output that copies an input, in each stage.
TEST(Builder, EveryStageGivesAValidModule) {
  for (unsigned Type = ZGLC_SHADERTYPE_Vertex; Type <= ZGLC_SHADERTYPE_Mesh; ++Type)
    for (bool IsVulkan : {false, true}) {
      SCOPED_TRACE("shader type " + std::to_string(Type) + (IsVulkan ? ", Vulkan" : ", GL"));
      TestShader S(Type, IsVulkan);
      Operand *In =
          S.declare("in", SymbolType(ST_VEC4, EvpqHigh, false, EvqInput, 0), zgpu::LGT_ATTRIBUTE);
      Operand *Out =
          S.declare("out", SymbolType(ST_VEC4, EvpqHigh, false, EvqOutput, 0), zgpu::LGT_VARYING);
      generateAssignment(*S, Out, In);
      if (Type == ZGLC_SHADERTYPE_Geometry) {
        generateEmitVertex(*S, 0);
        generateEndPrimitive(*S, 0);
      }
      EXPECT_EQ(S.finish().substr(0, 12), "; ModuleID =");
    }
}

/// A check that fails in the middle of a shader leaves blocks that belong to no function, and
/// instructions that use one another.
TEST(Builder, FailedCheckLeavesNothingBehind) {
  auto Failure = zgpu::runProtected([] {
    TestShader S;
    BasicBlock *Nowhere = S->createDetachedBasicBlock();
    S->setInsertBlock(Nowhere);
    Operand *V = S.variable(ST_VEC2);
    generateAssignment(*S, V, generateBinaryOperator(*S, V, S.constant({1}), EOpAdd));
    S->createBranch(S->createDetachedBasicBlock());
    generateMatrixTimesMatrix(*S, V, S.constant({1}, TypeFlag::Integer));
  });
  ASSERT_TRUE(Failure.has_value());
}

TEST(Builder, BlockLayouts) {
  TestShader S;
  auto Field = [](int Size, unsigned Rows = 0, uint32_t Length = 0) {
    auto *Ty =
        new GlslType(BasicType::Float, EvqUniformMember, Size, Rows, Rows ? Rows : 1, Length);
    Ty->arraySize = Length;
    return Ty;
  };
  auto GetOffsets = [&](BlockLayout Layout) {
    auto *Inner = new TypeList();
    for (GlslType *Ty : {Field(1), Field(2)})
      Inner->push_back({Ty, 0});
    auto *Struct = new GlslType(Inner, "S", false, EvpqHigh);
    Struct->structAlignment = 8;
    auto *Fields = new TypeList();
    for (GlslType *Ty :
         {Field(1), Field(3), Field(1), Field(2, 3), Field(1, 0, 3), Struct, Field(1)})
      Fields->push_back({Ty, 0});
    for (TypeList *List : {Fields, Inner})
      for (TypeListEntry &Entry : *List)
        Entry.type->blockLayout = Layout;
    GlslType Block(Fields, "Block", false, EvpqHigh);
    Block.blockLayout = Layout;
    Block.structAlignment = 16;
    std::vector<uint32_t> Offsets;
    for (unsigned I = 0; I <= Fields->size(); ++I)
      Offsets.push_back(getStructMemberOffset(*S, Block, I));
    return Offsets;
  };
  // float, vec3, float, mat2x3, float[3], struct { float, vec2 }, float; the size.
  using Offsets = std::vector<uint32_t>;
  EXPECT_EQ(GetOffsets(BlockLayout::Std140), Offsets({0, 16, 28, 32, 64, 112, 128, 144}));
  EXPECT_EQ(GetOffsets(BlockLayout::Std430), Offsets({0, 16, 28, 32, 64, 80, 96, 112}));
}

} // namespace
