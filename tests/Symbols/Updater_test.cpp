//===- Updater_test.cpp - Edits to the module of one stage -------------------===//

#include "ModuleTest.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/Recovery.h"
#include "Symbols/ShaderMetaInfo.h"
#include "Symbols/SymbolTables.h"

using namespace llvm;

namespace zcc {

namespace {

using Updater = ModuleTest;

// Numbered address spaces count up from 0x800000 in the order of the requests: "a" gets the first
// and "b" the next. "c" and "d" stay in space 0, "c" because of its flag and "d" because of its
// category.
TEST_F(Updater, VariablesGetAddressSpacesByCategory) {
  auto M = make(Stage::TessEval);
  Type *Int32 = Type::getInt32Ty(Context);
  // Stage and type are the same for each request, so a call shows just what matters here: the
  // name, the category, and at times a value or the wish for no address space.
  auto Make = [&](const char *Name, uint32_t Category, Constant *Value = nullptr,
                  bool NoSpace = false) {
    return U.getOrInsertSymbolGlobal(M.get(), U.getStage(), Name, true, Int32, Category, Value,
                                     NoSpace);
  };
  Constant *Zero = ConstantInt::get(Int32, 0);
  EXPECT_EQ(Make("a", zgpu::LGT_UNIFORM)->getAddressSpace(), 0x800000u);
  EXPECT_EQ(Make("b", zgpu::LGT_BUILTIN_INPUT)->getAddressSpace(), 0x800001u);
  EXPECT_EQ(Make("c", zgpu::LGT_BUILTIN_INPUT, nullptr, true)->getAddressSpace(), 0u);
  EXPECT_EQ(Make("d", zgpu::LGT_VARYING)->getAddressSpace(), 0u);
  // The name decides when the variable exists already. "a" comes back with the space it got as a
  // uniform, though this request gives another category.
  EXPECT_EQ(Make("a", zgpu::LGT_SHARED)->getAddressSpace(), 0x800000u) << "stays what it is";
  // This one is given its zero, while "shared" below is given nothing and has a null initializer
  // all the same. The named metadata then has one entry and not two, so having a null initializer
  // isn't enough to be listed.
  Make("zeroed", zgpu::LGT_SHARED, Zero);
  EXPECT_TRUE(Make("shared", zgpu::LGT_SHARED)->getInitializer()->isNullValue());
  EXPECT_EQ(M->getNamedMetadata("zgpu.zeroiinitialized.symbol")->getNumOperands(), 1u);
  EXPECT_FALSE(Make("tlas", zgpu::LGT_ACCELERATION_STRUCTURE)->hasInitializer());
  Function::Create(FunctionType::get(Int32, false), GlobalValue::ExternalLinkage, "f", *M);
  // The name belongs to a function by now, so no variable can be had for it. runProtected turns
  // the failure into a value that the test can look at, and has_value() means that the call has
  // failed.
  EXPECT_TRUE(zgpu::runProtected([&] { Make("f", zgpu::LGT_UNIFORM); }).has_value());
}

TEST_F(Updater, LooseUniformsLieInTheOrderOfTheirLoads) {
  // The function reads @large before @small, against the order of their declarations, and never
  // reads @unread. The operands of the bases follow the numbers of the address spaces, so 8388609
  // belongs to the second one, @large.
  auto M = make(Stage::Vertex, R"(
    @small = addrspace(8388608) global i32 0
    @large = addrspace(8388609) global [5 x float] zeroinitializer
    @unread = addrspace(8388610) global i32 0
    define void @main() {
      %a = load float, float addrspace(8388609)* inttoptr (i32 8 to float addrspace(8388609)*)
      %b = load i32, i32 addrspace(8388608)* null
      ret void
    }
    !zgpu.named_addrspace.bases = !{!0, !1, !2}
    !0 = !{i32 addrspace(8388608)* @small}
    !1 = !{[5 x float] addrspace(8388609)* @large}
    !2 = !{i32 addrspace(8388610)* @unread}
  )");
  // Each uniform needs a location in the default block before the layout can run. NotPlaced marks
  // an offset that is still to be found.
  for (const char *Name : {"small", "large", "unread"}) {
    zgpu::CBLocation Location;
    Location.Global = M->getNamedGlobal(Name);
    Location.cbSlot = UniformBlockSlot::DefaultBlock;
    Location.Offset = zgpu::CBLocation::NotPlaced;
    U.addConstantBufferLocation(M.get(), Location);
  }
  CBLocInfo Info;
  U.layoutDefaultUniformBlock(Info);
  EXPECT_EQ(Info.mDefaultUboSize, 48u);
  // A fresh record is filled from the module, so the offsets below must have been stored there and
  // can't be left over from what the layout wrote to Info.
  CBLocInfo Read;
  U.readConstantBufferLocations(Read);
  EXPECT_EQ(Read.mDefaultUboSize, 48u);
  // @large comes first, and its five floats end at byte 20. @small starts at 32 and ends at 36,
  // and the whole block has 48 bytes. @unread gets no place, but its location still tells the size
  // of the block.
  std::pair<const char *, uint32_t> Offsets[] = {{"small", 32}, {"large", 0}, {"unread", ~0u}};
  for (auto [Name, Offset] : Offsets) {
    EXPECT_EQ(Read.mCBLocationMap[M->getNamedGlobal(Name)].Offset, Offset);
    EXPECT_EQ(Read.mCBLocationMap[M->getNamedGlobal(Name)].BufferSize, 48u);
  }
}

TEST_F(Updater, FragmentInputsAreInterpolated) {
  // The inputs are loaded through numbered address spaces, where operand N of the bases names the
  // variable of space 8388608 + N. Two accesses are less direct: %light starts at byte 8, which is
  // the second element of @lights since a vector of three halves takes 8 bytes in an array, and
  // %bits reads a float of @uv as an integer.
  auto M = make(Stage::Fragment, R"(
    @uv = external global <2 x float>
    @steps = external global <2 x i32>
    @lights = external global [2 x <3 x half>]
    @colour = external global <4 x float>
    define void @main() {
      %uv = load <2 x float>, <2 x float> addrspace(8388608)* null
      %x = extractelement <2 x float> %uv, i32 0
      %steps = load <2 x i32>, <2 x i32> addrspace(8388609)* null
      %y = extractelement <2 x i32> %steps, i32 1
      %light = load <3 x half>, <3 x half> addrspace(8388610)* inttoptr (i32 8 to <3 x half> addrspace(8388610)*)
      %bits = load i32, i32 addrspace(8388608)* null
      %y.f = bitcast i32 %y to float
      %bits.f = bitcast i32 %bits to float
      %z = extractelement <3 x half> %light, i32 2
      %z.f = fpext half %z to float
      %c0 = insertelement <4 x float> undef, float %x, i32 0
      %c1 = insertelement <4 x float> %c0, float %y.f, i32 1
      %c2 = insertelement <4 x float> %c1, float %z.f, i32 2
      %c3 = insertelement <4 x float> %c2, float %bits.f, i32 3
      %c = bitcast <4 x float> %c3 to <4 x i32>
      store <4 x i32> %c, <4 x i32> addrspace(8388611)* null
      ret void
    }
    !zgpu.named_addrspace.bases = !{!0, !1, !2, !3}
    !zgpu.symbols.input = !{!4, !5, !6}
    !zgpu.symbols.output = !{!7}
    !0 = !{<2 x float>* @uv}
    !1 = !{<2 x i32>* @steps}
    !2 = !{[2 x <3 x half>]* @lights}
    !3 = !{<4 x float>* @colour}
    !4 = !{<2 x float>* @uv, i32 9, i32 2, i64 u0x40000040000000, i32 u0xC0023, i32 0, i32 undef, i32 0, i32 0, i32 -1, i32 -1, i32 0}
    !5 = !{<2 x i32>* @steps, i32 9, i32 2, i64 u0x20400040000004, i32 u0xC0016, i32 0, i32 undef, i32 0, i32 0, i32 -1, i32 -1, i32 0}
    !6 = !{[2 x <3 x half>]* @lights, i32 9, i32 3, i64 u0xA0800040000008, i32 u0x1C0020, i32 0, i32 undef, i32 0, i32 0, i32 -1, i32 -1, i32 0}
    !7 = !{<4 x float>* @colour, i32 5, i32 4, i64 0, i32 u0x3C0024, i32 0, i32 undef, i32 0, i32 0, i32 -1, i32 -1, i32 0}
  )");
  SymbolInfoMap Infos = buildSymbolInfoMap(*M);
  // Rewriting puts new calls into the function, so its instructions are listed first. The list
  // holds bare pointers, which is why dead instructions are erased after the loop and not within
  // it.
  std::vector<Instruction *> Work;
  for (Instruction &I : instructions(*M->getFunction("main")))
    Work.push_back(&I);
  for (Instruction *I : Work)
    U.rewriteNamedPointerAccess(I, Infos);
  U.eraseDeadInstructions();

  std::string Body = getBody(*M);
  EXPECT_EQ(Body.find("load"), std::string::npos) << Body;
  // @uv is interpolated with the barycentrics in %bary. The integers of @steps are fetched as
  // floats too, but get undef in that place. The output was stored as four integers and is set as
  // the four floats of its variable.
  expectText(Body, {
      "%bary = call <2 x float> @llvm.zgpu.global.fget.reg.v2f32.p0f32",
      "%reg_uv_0 = call float @llvm.zgpu.global.fget.reg.f32.p0v2f32(<2 x float>* @uv, i32 0, i32 1)",
      "@llvm.zgpu.interpolate.f32(i32 1, float %reg_uv_0, i32 0, i32 2, <2 x float> %bary)",
      "%reg_steps_1 = call float @llvm.zgpu.global.fget.reg.f32.p0v2i32(<2 x i32>* @steps, i32 1, i32 1)",
      "@llvm.zgpu.interpolate.f32(i32 0, float %reg_steps_1, i32 5, i32 2, <2 x float> undef)",
      // The second element of the array, noperspective at the centroid.
      "call half @llvm.zgpu.global.fget.reg.f16.p0v3f16(<3 x half>* @\"lights[1]\", i32 2, i32 1)",
      "@llvm.zgpu.interpolate.f16(i32 4", "@llvm.zgpu.global.fset.reg.p0f32.v4f32(", "@colour"});
  // The map is built anew from the module, so the element that was split off the array must have
  // an entry of its own there, with its own location.
  EXPECT_EQ(buildSymbolInfoMap(*M)[M->getNamedGlobal("lights[1]")].getLocation(), 12u);
  // An output can be erased although a call still sets it. Its entry in the list of outputs
  // remains, and the operand that named the variable becomes null, so readers of the list have to
  // expect that.
  EXPECT_TRUE(U.eraseGlobalByName("colour"));
  EXPECT_FALSE(U.eraseGlobalByName("uv")) << "nobody writes it";
  EXPECT_EQ(M->getNamedMetadata("zgpu.symbols.output")->getOperand(0)->getOperand(0), nullptr);
}

TEST_F(Updater, PositionIsWrittenOnce) {
  auto M = make(Stage::Vertex, "define void @main() {\n ret void\n}\n");
  // The second call must find the position of the first and add nothing, or the list of outputs
  // would have two entries. A shader that writes no position gets (0, 0, 0, 1).
  U.ensurePositionOutput();
  U.ensurePositionOutput();
  EXPECT_TRUE(U.isPositionWritten());
  expectText(getBody(*M), {"<4 x float> <float 0.000000e+00, float 0.000000e+00, float "
                           "0.000000e+00, float 1.000000e+00>, i32 0, i32 4), !precise"});
  EXPECT_EQ(M->getNamedMetadata("zgpu.symbols.output")->getNumOperands(), 1u);
  EXPECT_NE(findRegisterSetCall(M->getNamedGlobal("gl_Position")), nullptr);
}

TEST_F(Updater, EndlessShadersHaveNoDistances) {
  // Both blocks end in a branch to the loop, so main has no return before which the distances
  // could be written.
  auto M = make(Stage::Vertex, "define void @main() {\n br label %l\nl:\n br label %l\n}\n");
  char Name[] = "gl_ClipDistance";
  GL_SYMBOL Clip = {};
  Clip.name = Name;
  Clip.arraySize = 2;
  // A call that succeeds gives no text. The empty one then takes its place in the comparison, and
  // the test fails instead of reading a missing value.
  const auto Failure =
      zgpu::runProtected([&] { U.combineClipCullDistances(&Clip, nullptr, false); });
  EXPECT_EQ(zgpu::getWordsOfCheck(Failure.value_or("")), "the shader doesn't return");
}

TEST_F(Updater, DriverValuesAreReadByName) {
  auto M = make(Stage::Vertex, "define void @main() {\n ret void\n}\n");
  StageSymbolTable Table = {};
  // The capacity is set in the same expression that allocates the records, so the two agree. The
  // other kinds stay empty.
  for (uint32_t Kind : {SymbolKind::NamedConstant, SymbolKind::UniformBlock})
    Table.records[Kind] = allocateSymbols(Table.capacity[Kind] = 100);
  Instruction *End = U.getEndOfMainInsertPoint();
  // Constant 10 is asked for twice and 11 once. The third load reuses address space 8388608, and
  // there are two locations and not three.
  U.loadNamedConstant(10, End, Table, DriverType::GL_UNSIGNED_INT);
  U.loadNamedConstant(11, End, Table, DriverType::GL_UNSIGNED_INT);
  U.loadNamedConstant(10, End, Table, DriverType::GL_UNSIGNED_INT);
  expectText(getBody(*M), {"load i32, i32 addrspace(8388608)* null",
                           "load i32, i32 addrspace(8388609)* null",
                           "load i32, i32 addrspace(8388608)* null"});
  NamedMDNode *Locations = M->getNamedMetadata("zrodeza_cb_locations");
  ASSERT_EQ(Locations->getNumOperands(), 2u);
  zgpu::CBLocation Second;
  zgpu::decodeCBLocation(Locations->getOperand(1), Second);
  // Constant 11 follows the four bytes of constant 10 in the same block, hence offset 4.
  EXPECT_EQ(Second.cbSlot, 14u);
  EXPECT_EQ(Second.Offset, 4u);
  freeStageSymbolTables(Table);
}

TEST_F(Updater, LinkErrorsAreSpelledOut) {
  // Number 3 has a description and 12 has none. The unknown number gets a line of its own and
  // doesn't end the reading.
  auto M = make(Stage::Vertex, "!zgpu.glsl.link.error = !{!0}\n!0 = !{i32 3, i32 12}\n");
  std::string Text;
  EXPECT_TRUE(U.readLinkErrors(*M, Text));
  EXPECT_EQ(Text, "Error: Compute shader is linked with other shader(s)\nUnknown Description\n");
}

} // namespace
} // namespace zcc
