//===- Patchers_test.cpp - Passes that correct what a shader reads and writes ===//

#include "../Symbols/ModuleTest.h"
#include "Foundation/Intrinsics.h"
#include "Program/Passes/AdvancedBlend.h"
#include "Program/Passes/Passes.h"
#include "Request/CompileData.h"
#include "Request/ElementLists.h"
#include "Symbols/SymbolTables.h"
#include "llvm/IR/LegacyPassManager.h"
#include <cmath>

using namespace llvm;

namespace zcc {

namespace {

// Runs one pass at a time, or one emitting function, over a small module written as IR text, and
// checks what comes of it: the printed body, a message, or the globals that are left. The fixture
// keeps the symbol tables that a pass may need and frees them after each test. Blend equations are
// checked by value instead of by text: evaluate() walks the emitted expression back from its
// result and computes it for given colours.
struct Patchers : ModuleTest {
  CompileData Data;
  StageSymbolTable Symbols = {};
  ~Patchers() override { freeStageSymbolTables(Symbols); }

  // The pass manager owns P and deletes it on return, so P has to come fresh from a create
  // function and can't be used again. The module stays with the caller, which may look at it
  // afterwards.
  std::string run(Module &M, Pass *P) {
    legacy::PassManager PM;
    PM.add(P);
    PM.run(M);
    return getBody(M);
  }
};

// The two domains differ in the second number of the meta info. For a triangle the third
// coordinate has to be computed by subtraction from 1 and inserted at index 2; otherwise a
// constant 0 goes there.
TEST_F(Patchers, TessellationCoordinatesAreCompleted) {
  for (bool IsTriangle : {true, false}) {
    // A Twine only refers to its pieces, so str() has to be called within the same expression.
    auto M =
        make(Stage::TessEval, (Twine(R"(
      @__tessaly_DSMetaInfo = constant <7 x i32> <i32 0, i32 )") +
                               (IsTriangle ? "2" : "3") + R"(, i32 0, i32 0, i32 0, i32 0, i32 0>
      @gl_TessCoord = addrspace(8388608) global <3 x float> zeroinitializer
      define <3 x float> @main() {
        %c = load <3 x float>, <3 x float> addrspace(8388608)* null
        ret <3 x float> %c
      }
      !zgpu.named_addrspace.bases = !{!0}
      !0 = !{<3 x float> addrspace(8388608)* @gl_TessCoord}
      !zgpu.symbols.input = !{!1}
      !1 = !{<3 x float> addrspace(8388608)* @gl_TessCoord, i32 4, i32 3, i64 0, i32 37156, i32 0, i32 undef, i32 0, i32 0, i32 0, i32 0, i32 0}
    )")
                                  .str());
    std::string Body = run(*M, createRidgePatcherPass(U, Symbols));
    if (IsTriangle)
      expectText(Body, {"fsub float 1.000000e+00", "%reg_gl_TessCoord_2 = fsub",
                        "float %reg_gl_TessCoord_2, i64 2"});
    else
      expectText(Body, {"float 0.000000e+00, i64 2", "ret <3 x float> %1"});
  }
}

/// Computes the value of an expression of vectors and numbers; %s and %d are arguments.
std::vector<double> evaluate(const Value *V,
                             const std::map<const Value *, std::vector<double>> &Known) {
  // Arguments have to be found here, because they aren't instructions and the cast below would
  // fail on them.
  if (auto Found = Known.find(V); Found != Known.end())
    return Found->second;
  // Constants have float precision while the sums are made in double, which is one reason why the
  // results are compared with a tolerance.
  if (auto *Number = dyn_cast<ConstantFP>(V))
    return {Number->getValueAPF().convertToFloat()};
  // A vector built by a chain of insertelement starts as undef. Four zeros give the chain elements
  // to overwrite.
  if (isa<UndefValue>(V))
    return {0, 0, 0, 0};
  auto *I = cast<Instruction>(V);
  auto Get = [&](unsigned N) { return evaluate(I->getOperand(N), Known); };
  // A scalar is a vector with one element. Arithmetic below goes through this, so it is meant for
  // scalar operands: of a vector only element 0 would be used.
  auto Number = [&](unsigned N) { return Get(N)[0]; };
  auto Index = [&](unsigned N) { return cast<ConstantInt>(I->getOperand(N))->getZExtValue(); };
  switch (I->getOpcode()) {
  case Instruction::FAdd:
    return {Number(0) + Number(1)};
  case Instruction::FSub:
    return {Number(0) - Number(1)};
  case Instruction::FMul:
    return {Number(0) * Number(1)};
  case Instruction::FDiv:
    return {Number(0) / Number(1)};
  case Instruction::ExtractElement:
    return {Get(0)[Index(1)]};
  case Instruction::InsertElement: {
    std::vector<double> Vector = Get(0);
    Vector[Index(2)] = Number(1);
    return Vector;
  }
  // Comparisons give 1 or 0, and only the chosen arm is computed.
  case Instruction::Select:
    return Number(0) ? Get(1) : Get(2);
  case Instruction::FCmp:
    switch (cast<FCmpInst>(I)->getPredicate()) {
    case CmpInst::FCMP_OEQ:
      return {double(Number(0) == Number(1))};
    case CmpInst::FCMP_OLE:
      return {double(Number(0) <= Number(1))};
    case CmpInst::FCMP_OGE:
      return {double(Number(0) >= Number(1))};
    case CmpInst::FCMP_OLT:
      return {double(Number(0) < Number(1))};
    // Each predicate without a case of its own counts as "greater than". Emitted code that
    // compares in another way needs a new case first.
    default:
      return {double(Number(0) > Number(1))};
    }
  default:
    break;
  }
  switch (zgpu::getIntrinsicID(I)) {
  case zgpu::Intrinsic::zgpu_min:
    return {std::min(Number(0), Number(1))};
  case zgpu::Intrinsic::zgpu_max:
    return {std::max(Number(0), Number(1))};
  case Intrinsic::sqrt:
    return {std::sqrt(Number(0))};
  // Whatever has no case above, intrinsic or other instruction, is computed as fabs of its first
  // operand.
  default:
    return {std::fabs(Number(0))};
  }
}

TEST_F(Patchers, AdvancedBlendEquations) {
  // Both colours are opaque, so the result is the equation itself.
  struct {
    BlendEquation Equation;
    // Red, green and blue, worked out by hand from Source and Destination below. ColorDodge, for
    // instance, is d / (1 - s) limited to 1: 0.2 / 0.5 = 0.4, 0.8 / 0.8 = 1, and 0.9 / 0.5 = 1.8,
    // which becomes 1. The -1 entries are never compared.
    double Colour[3];
  } Cases[] = {
      {BlendEquation::Multiply, {0.1, 0.16, 0.45}},
      {BlendEquation::Screen, {0.6, 0.84, 0.95}},
      {BlendEquation::Overlay, {0.2, 0.68, 0.9}},
      {BlendEquation::Darken, {0.2, 0.2, 0.5}},
      {BlendEquation::Lighten, {0.5, 0.8, 0.9}},
      {BlendEquation::ColorDodge, {0.4, 1, 1}},
      {BlendEquation::ColorBurn, {0, 0, 0.8}},
      {BlendEquation::HardLight, {0.2, 0.32, 0.9}},
      {BlendEquation::SoftLight, {0.2, 0.704, 0.9}},
      {BlendEquation::Difference, {0.3, 0.6, 0.4}},
      {BlendEquation::Exclusion, {0.5, 0.68, 0.5}},
      {BlendEquation::HslColor, {0.5 + 0.308, 0.2 + 0.308, 0.5 + 0.308}},
      {BlendEquation::HslLuminosity, {-1, -1, -1}},
  };
  // With weights 0.3, 0.59 and 0.11 the source has a luminosity of 0.323 and the destination one
  // of 0.631. The difference of 0.308 is what HslColor adds to each source channel.
  const std::vector<double> Source = {0.5, 0.2, 0.5, 1}, Destination = {0.2, 0.8, 0.9, 1};
  for (const auto &Case : Cases) {
    SCOPED_TRACE(unsigned(Case.Equation));
    auto M = make(Stage::Fragment, R"(
      define <4 x float> @main(<4 x float> %s, <4 x float> %d) {
        ret <4 x float> %s
      }
    )");
    Function *Main = M->getFunction("main");
    // The code goes in front of the return, which still returns %s. The result therefore has no
    // user, and evaluation starts at the value that emitAdvancedBlend returns.
    IRBuilder<> Builder(Main->getEntryBlock().getTerminator());
    Value *Result = emitAdvancedBlend(Builder, Main->getArg(0), Main->getArg(1), Case.Equation);
    std::vector<double> Colour =
        evaluate(Result, {{Main->getArg(0), Source}, {Main->getArg(1), Destination}});
    EXPECT_NEAR(Colour[3], 1, 1e-5);
    // Moving the destination to the source's luminosity subtracts 0.308, and red would become 0.2
    // - 0.308 = -0.108. Limiting the range then changes the channels but has to keep the
    // luminosity, so that is what is compared.
    if (Case.Equation == BlendEquation::HslLuminosity) {
      EXPECT_NEAR(0.3 * Colour[0] + 0.59 * Colour[1] + 0.11 * Colour[2],
                  0.3 * 0.5 + 0.59 * 0.2 + 0.11 * 0.5, 1e-5);
      continue;
    }
    for (unsigned I = 0; I != 3; ++I)
      EXPECT_NEAR(Colour[I], Case.Colour[I], 1e-5) << I;
  }
}

/// The vertex shader of a program may have no uniforms, while its fragment shader has some.
TEST_F(Patchers, TexelsThatTheDriverKnows) {
  const float Texel[] = {1, 2, 3, 4};
  // The element points to Texel and doesn't hold a copy, so the array has to live until the pass
  // has run.
  SpecializationElement Value;
  Value.shaderStageMask = ~0u;
  Value.resourceCategory = 1;
  Value.resourceName = "t";
  Value.resourceValue = Texel;
  Value.resourceValueSize = sizeof Texel;
  for (bool HasUniforms : {true, false}) {
    // The node !0 is there in both rounds, but only the named list makes it a symbol. Without the
    // list the sample has to stay as it is, and the pass has to cope with its absence.
    auto M = make(Stage::Fragment, (Twine(R"(
      @t = global i32 0
      declare <4 x float> @llvm.zgpu.fsample.v4f32.v2f32.i32(i32, i32, i32, <2 x i32>, i32, <2 x float>, i32)
      define <4 x float> @main() {
        %c = call <4 x float> @llvm.zgpu.fsample.v4f32.v2f32.i32(i32 32, i32 0, i32 0, <2 x i32> <i32 2, i32 2>, i32 0, <2 x float> zeroinitializer, i32 undef)
        ret <4 x float> %c
      }
      !0 = !{i32* @t, i32 14, i32 1, i64 2, i32 0, i32 0, i32 undef, i32 0, i32 0, i32 0, i32 0, i32 0}
    )") + (HasUniforms ? "!zgpu.symbols.const = !{!0}" : ""))
                                       .str());
    expectText(run(*M, createOpenGLSpecializationPass(Value, SpecializeBy::Name, false)),
               {HasUniforms ? "ret <4 x float> <float 1.0" : "ret <4 x float> %c"});
  }
}

/// Three bytes of a float aren't a smaller one.
TEST_F(Patchers, ConstantsWantValuesOfTheirSize) {
  // The message names the size wanted, then the size given. An i1 wants four bytes, and an i16
  // takes either two or four.
  const struct {
    const char *Type, *Kind;
    uint64_t Size;
    const char *Problem;
  } Cases[] = {
      {"float", "float.f32.f32", 4, ""},
      {"float", "float.f32.f32", 3, "specialization constant 7 has 4 bytes, but its value has 3"},
      {"float", "float.f32.f32", 8, "specialization constant 7 has 4 bytes, but its value has 8"},
      {"i64", "int.i64.i64", 4, "specialization constant 7 has 8 bytes, but its value has 4"},
      {"i16", "int.i16.i16", 2, ""},
      {"i16", "int.i16.i16", 4, ""}, // as a word
      {"i1", "bool", 4, ""},
      {"i1", "bool", 0, "specialization constant 7 has 4 bytes, but its value has 0"},
  };
  for (const auto &Case : Cases) {
    const std::string Type = Case.Type,
                      Query = " @llvm.zgpu.get.special.const." + std::string(Case.Kind);
    // For the first case the call reads: call float @llvm.zgpu.get.special.const.float.f32.f32(i32
    // 7, float 0.0). Floats need the literal 0.0, since the IR parser refuses a plain 0 for them.
    auto M =
        make(Stage::Fragment, "declare " + Type + Query + "(i32, " + Type + ")\ndefine " + Type +
                                  " @main() {\n%c = call " + Type + Query + "(i32 7, " + Type +
                                  (Type == "float" ? " 0.0" : " 0") + ")\nret " + Type + " %c\n}");
    SpecializationElement Value;
    Value.shaderStageMask = ~0u;
    Value.resourceConstantId = 7;
    // Only the size is given, without any bytes.
    Value.resourceValueSize = Case.Size;
    EXPECT_EQ(checkSpecializedSizes(*M, Value), Case.Problem) << Type;
  }
}

// The body names none of the globals. Each has an address space of its own, and a load from null
// in that space is what counts as reading it; the metadata leads from the space to the global. So
// "read" stays and "unread" goes, while "back", which is both loaded and stored, is recorded as
// read back.
TEST_F(Patchers, MemoryInputsThatNobodyReadsGo) {
  auto M = make(Stage::TessControl, R"(
    @read = addrspace(8388608) global float 0.0
    @unread = addrspace(8388609) global float 0.0
    @back = addrspace(8388610) global float 0.0
    define void @main() {
      %a = load float, float addrspace(8388608)* null
      %b = load float, float addrspace(8388610)* null
      store float %a, float addrspace(8388610)* null
      ret void
    }
    !zgpu.named_addrspace.bases = !{!0, !1, !2}
    !0 = !{float addrspace(8388608)* @read}
    !1 = !{float addrspace(8388609)* @unread}
    !2 = !{float addrspace(8388610)* @back}
    !zrodeza_tcs_io = !{!3, !4, !5}
    !3 = !{float addrspace(8388608)* @read, <1 x i32> <i32 4>}
    !4 = !{float addrspace(8388609)* @unread, <1 x i32> <i32 4>}
    !5 = !{float addrspace(8388610)* @back, <1 x i32> <i32 5>}
  )");
  run(*M, createOptimizeNamedPointerIOPass(Stage::TessControl));
  EXPECT_TRUE(M->getNamedGlobal("read"));
  EXPECT_FALSE(M->getNamedGlobal("unread"));
  EXPECT_TRUE(U.isTcsOutputReadBack("back"));
}

} // namespace

} // namespace zcc
