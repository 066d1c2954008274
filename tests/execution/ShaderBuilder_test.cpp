//===- ShaderBuilder_test.cpp - Shaders that the IR builder writes ----------------===//
//
// Written as front ends write them, with data from a buffer. They go through the
// optimiser and the code generator, and run.
//
//===----------------------------------------------------------------------===//

#include "../../tools/executor/Launch.h"
#include "../Frontend/Builder/TestShader.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ResourceUsage.h"
#include "Frontend/Builder/Assignment.h"
#include "Frontend/Builder/BuiltInFunctions.h"
#include "Frontend/Builder/Conversions.h"
#include "Frontend/Builder/Indexing.h"
#include "Frontend/Builder/InterfaceCopies.h"
#include "Frontend/Builder/MatrixFunctions.h"
#include "Frontend/Builder/Operations.h"
#include "Optimizer/Generic/PassRunner.h"
#include "Optimizer/Pipeline/PassPipelineBuilder.h"
#include "llvm/Support/MathExtras.h"
#include <cmath>
#include <gtest/gtest.h>

using namespace llvm;
using namespace zcc;

namespace zgpu::execution {

// Builds a shader through the front end's builder, compiles it, runs it and compares what it
// stores. Operands made by value are loads from buffer 0, and expect stores each component it is
// given in buffer 1. Both record the matching number in a list as they write the instruction, so a
// word's position in its buffer is its index in Inputs or Results. The run has to come last: it
// closes the module and sizes the buffers by those lists.
class BuiltShader : public TestShader {
  TestValues Inputs, Results;
  // Runs parallel to Results, with a name for each component, so that the index in a finding leads
  // back to the expectation.
  std::vector<std::string> Names;

  // Without Data this is a load, which gives a vector of one i32; with Data it stores that i32.
  // Index counts words, as the callers pass the length of the list that belongs to the slot.
  Value *access(unsigned Slot, size_t Index, Value *Data) {
    CodeGenHelper &B = **this;
    auto Word = [&](int32_t V) { return ConstantInt::getSigned(B.mInt32Ty, V); };
    SmallVector<Value *, 5> Arguments{Word(2), Word(-1), Word(Slot), Word(Index)};
    auto *Ty = FixedVectorType::get(B.mInt32Ty, 1);
    if (Data)
      Arguments.push_back(B.createInsertElement(UndefValue::get(Ty), Data, Word(0)));
    // The two intrinsics name their types in opposite orders: the vector comes first for a load
    // and the i32 first for a store.
    SmallVector<Type *, 2> Types{Ty, B.mInt32Ty};
    if (Data)
      std::swap(Types[0], Types[1]);
    CallInst *Call = B.callIntrinsic(
        Data ? zgpu::Intrinsic::zgpu_store_uav : zgpu::Intrinsic::zgpu_load_uav, Types, Arguments);
    // The slot is given twice, as an argument and in the metadata of the call, and both have to
    // agree.
    ResourceUsage Usage;
    Usage.descriptorSetOffset = Slot;
    setResourceUsageMetadata(*Call, Usage);
    return Call;
  }

public:
  /// An operand with these components, which the compiler can't know.
  Operand *value(std::initializer_list<double> Components, uint32_t TypeFlags = 0) {
    CodeGenHelper &B = **this;
    LLVMOperand Record;
    for (double V : Components) {
      bool IsFloat = !(TypeFlags & TypeFlag::Integer);
      // The index is the length of Inputs before the number is added, so the load has to be
      // written before the push below.
      Value *Word = B.createExtractElement(access(0, Inputs.size(), nullptr), 0);
      // The way through int64_t serves both signs: -1 becomes 0xFFFFFFFF, and 4294967295 stays as
      // it is. A direct conversion of a negative double to an unsigned type is undefined.
      Inputs.push_back({IsFloat ? FloatToBits(V) : uint32_t(int64_t(V)), IsFloat});
      // The buffer holds plain words, so a float is loaded as its bits and reinterpreted. Each
      // component goes behind the last one, at index mSize.
      Record.set(Record.mSize,
                 IsFloat ? B.createCast(Instruction::BitCast, Word, B.mFloat32Ty) : Word);
    }
    return B.createOperand(Record, TypeFlags);
  }
  Operand *whole(std::initializer_list<double> Components) {
    return value(Components, TypeFlag::Integer);
  }

  /// Thousandths are compared when the function is an approximation.
  void expect(const char *Name, Operand *O, std::initializer_list<double> Expected,
              bool IsExact = true) {
    CodeGenHelper &B = **this;
    LLVMOperand Record = B.getOperandValue(O);
    // A wrong number of components leaves only this function, before anything is stored. The lists
    // stay in step and the rest of the shader can still be built.
    ASSERT_EQ(Record.mSize, int(Expected.size())) << Name;
    for (int I = 0; I < Record.mSize; ++I) {
      double Right = Expected.begin()[I];
      Value *V = Record.mValues[I];
      // The type of the value decides, not the flags of the operand. Other widths, such as halves,
      // are brought to 32 bits, since a result takes one word.
      bool IsFloat = V->getType()->isFloatingPointTy();
      V = B.createImplicitCast(V, IsFloat ? B.mFloat32Ty : B.mInt32Ty, !O->isUint(), true);
      // The shader and the host both scale by 1000 and round ties to even, and then the bits are
      // compared: 0.1562 and 0.15625 both become 156. This multiplies floats, so integer results
      // must be expected exactly.
      if (!IsExact) {
        V = B.createBinaryOp(Instruction::FMul, V, ConstantFP::get(B.mFloat32Ty, 1000));
        V = B.callIntrinsic(zgpu::Intrinsic::zgpu_roundne, B.mFloat32Ty, V);
        Right = std::nearbyint(Right * 1000);
      }
      if (IsFloat)
        V = B.createCast(Instruction::BitCast, V, B.mInt32Ty);
      // As in value, the index is taken before the push that makes it valid.
      access(1, Results.size(), V);
      Results.push_back({IsFloat ? FloatToBits(Right) : uint32_t(int64_t(Right)), IsFloat});
      Names.push_back(Name);
    }
  }

  // The order matters: the builder finishes its module, the passes change it, and its text,
  // printed again with further metadata, goes to the code generator. A failed assertion returns
  // early, so later steps never see a broken result.
  void run(unsigned OptLevel) {
    CodeGenHelper &B = **this;
    // One invocation is enough, as nothing that is stored depends on an invocation's number.
    B.mCSData->workGroupSize[0] = B.mCSData->workGroupSize[1] = B.mCSData->workGroupSize[2] = 1;
    // What a link says of the buffers.
    B.mDXMetaInfo.buffers[0] = B.mDXMetaInfo.buffersRead[0] = 3;
    // These are masks with a bit for each slot: 3 stands for both buffers, while 2 is buffer 1
    // alone, which takes the results.
    B.mDXMetaInfo.buffersWritten[0] = 2;
    std::string Text = finish();
    // Text that doesn't begin like a module is taken for a message, and its start is shown.
    ASSERT_TRUE(StringRef(Text).startswith("; ModuleID")) << Text.substr(0, 1000);

    // The expected values are those of halves, which mediump only allows.
    if (NamedMDNode *MayFold = Module->getNamedMetadata("zgpu.allow.fp.conv.folding"))
      MayFold->eraseFromParent();
    PassPipelineBuilder Pipeline;
    Pipeline.OptLevel = OptLevel;
    PassPlan Passes;
    // Both calls fill the same plan, so the initial passes run ahead of the optimisations.
    Pipeline.populateInitialPipeline(Passes);
    Pipeline.populateOptimizationPipeline(Passes);
    runPasses(Passes, *Module);
    NamedMDNode *Limits = Module->getOrInsertNamedMetadata("zgpu.constant_store.limits");
    Limits->addOperand(MDNode::get(Module->getContext(),
                                   ConstantAsMetadata::get(ConstantInt::get(B.mInt32Ty, 192))));
    // These two get no operands here; that the names are present is all that is handed on.
    Module->getOrInsertNamedMetadata("zgpu_no_base_pointers");
    Module->getOrInsertNamedMetadata("zgpu_uav_sizes_in_elements");

    Text.clear();
    // The stream is a temporary, so its text has arrived in the string by the end of this
    // statement. The string was cleared first, or the module from before the passes would stand in
    // front.
    raw_string_ostream(Text) << *Module;
    std::string Problem;
    const std::string Object = compileForTest(Text, "functions", {"", OptLevel}, Problem);
    ASSERT_FALSE(Object.empty()) << Problem;
    TestCase Test;
    Test.Buffers[0] = Inputs;
    // The shader stores a word for each expectation, so the buffer needs its full length before
    // the run.
    Test.Buffers[1].resize(Results.size());
    Test.Results["1"] = Results;
    for (const std::string &Finding : runTest(Object, Test, nullptr).Problems) {
      // A finding with "value 3" in it belongs to Names[3]; the 6 below skips the word and its
      // space. Without such a number the index stays past the end, and the finding is shown
      // without a name.
      size_t At = Finding.find("value "), Index = Results.size();
      if (At != std::string::npos)
        Index = std::stoul(Finding.substr(At + 6));
      ADD_FAILURE() << (Index < Names.size() ? Names[Index] : "") << ": " << Finding;
    }
  }
};

// All expectations go into one shader, which runs once at the end. Those that pass false are
// compared in thousandths, the others bit by bit.
TEST(ShaderBuilder, BuiltInFunctions) {
  BuiltShader S;
  CodeGenHelper &B = *S;
  constexpr double Inf = INFINITY, NaN = NAN;
  auto F = [&](std::initializer_list<double> V) { return S.value(V); };
  auto I = [&](std::initializer_list<double> V) { return S.whole(V); };
  auto U = [&](std::initializer_list<double> V) {
    return S.value(V, TypeFlag::Integer | TypeFlag::Unsigned);
  };

  // The exponents are constants that the builder can see, unlike those of the next line, and the
  // powers have to be exact: 3 to the 9th is 19683.
  S.expect("pow", generatePow(B, F({3, 3, 3}), S.constant({2, 3, 9})), {9, 27, 19683});
  S.expect("pow", generatePow(B, F({2, 9}), F({-1, 0.5})), {0.5, 3}, false);
  S.expect("exp", generateExp(B, F({0, 1})), {1, M_E}, false);
  S.expect("log", generateLog(B, F({1, M_E})), {0, 1}, false);
  S.expect("degrees", generateRadiansDegrees(B, F({M_PI}), EOpDegrees), {180}, false);
  S.expect("asin", generateAsinAcos(B, F({-1, 0.5, 1}), EOpAsin), {-M_PI_2, M_PI / 6, M_PI_2},
           false);
  S.expect("acos", generateAsinAcos(B, F({-1, 0.5, 1}), EOpAcos), {M_PI, M_PI / 3, 0}, false);
  S.expect("atan", generateAtan(B, F({1, -1, 1e30, 0.1})),
           {M_PI_4, -M_PI_4, M_PI_2, std::atan(0.1)}, false);
  // One point in each quadrant, with y given first. The quotient y / x alone can't tell (1, 1)
  // from (-1, -1).
  S.expect("atan2", generateAtan(B, F({1, 1, -1, -1}), F({1, -1, -1, 1})),
           {M_PI_4, 3 * M_PI_4, -3 * M_PI_4, -M_PI_4}, false);
  // Points on the axes: where x is 0 the quotient would divide by zero, and for y = 0 with x = -1
  // the angle is pi, not 0.
  S.expect("atan2", generateAtan(B, F({1, 0, -3}), F({0, -1, 0})), {M_PI_2, M_PI, -M_PI_2}, false);
  S.expect("tan", generateTan(B, F({M_PI_4})), {1}, false);
  // e to the 100th is beyond the range of a float, so a plain quotient of exponentials would fail
  // for -100.
  S.expect("tanh", generateHyperbolic(B, F({1, -100}), EOpTanh), {std::tanh(1), -1}, false);
  S.expect("asinh", generateInverseHyperbolic(B, F({-2, 5000}), EOpAsinh),
           {std::asinh(-2), std::asinh(5000)}, false);
  S.expect("atanh", generateInverseHyperbolic(B, F({0.5}), EOpAtanh), {std::atanh(0.5)}, false);

  // The values are clamped first, and component 0 takes the low bits: 1.5 becomes 0x7FFF, and -1.5
  // becomes -32767, which is 0x8001.
  S.expect("pack", generatePack(B, F({1.5, -1.5}), EOpPackSnorm2x16), {double(0x80017FFF)});
  // 0.5 * 255 is 127.5, which rounds to 0x80, and 2 is clamped to 0xFF.
  S.expect("pack", generatePack(B, F({0, 0.5, 1, 2}), EOpPackUnorm4x8), {double(0xFFFF8000)});
  S.expect("pack", generatePack(B, F({1, -2}), EOpPackHalf2x16), {double(0xC0003C00)});
  // The lowest byte, 0x80, is -128, and -128 / 127 has to be clamped to -1.
  S.expect("unpack", generateUnpack(B, U({double(0x7F0080)}), EOpUnpackSnorm4x8), {-1, 0, 1, 0});
  S.expect("unpack", generateUnpack(B, U({double(0xFFFF0000)}), EOpUnpackUnorm2x16), {0, 1});
  S.expect("unpack", generateUnpack(B, U({double(0xC0003C00)}), EOpUnpackHalf2x16), {1, -2});

  S.expect("cross", generateCross(B, F({1, 2, 3}), F({4, 5, 6})), {-3, 6, -3});
  // The last argument selects the quotient's rounding. For -1 and 3, floor gives -1 + 3 = 2, while
  // truncation leaves -1. The single 3 serves both components.
  S.expect("mod", generateFloatMod(B, F({-1, 5}), F({3}), false), {2, 2}, false);
  S.expect("remainder", generateFloatMod(B, F({-1, 5}), F({3}), true), {-1, 2}, false);
  S.expect("length", generateGeometricFunction(B, F({2, 3, 6}), nullptr, EOpLength), {7}, false);
  S.expect("distance", generateGeometricFunction(B, F({1, 1}), F({4, 5}), EOpDistance), {5}, false);
  S.expect("dot", generateGeometricFunction(B, F({1, 2, 3}), F({4, 5, 6}), EOpDot), {32});
  S.expect("normalize", generateGeometricFunction(B, F({3, 4}), nullptr, EOpNormalize), {0.6, 0.8},
           false);
  S.expect("mix", generateMix(B, F({1, 2}), F({3, 6}), F({0.25}), EOpMix), {1.5, 3});
  S.expect("step", generateStep(B, F({0.5}), F({0.4, 0.5})), {0, 1});
  // For 1 between 0 and 4, t is 0.25 and t * t * (3 - 2 * t) is 0.15625; 9 is clamped to the upper
  // edge.
  S.expect("smoothstep", generateSmoothstep(B, F({0}), F({4}), F({1, 9})), {0.15625, 1}, false);
  S.expect("faceforward", generateFaceForward(B, F({1, 2}), F({1, 0}), F({1, 0})), {-1, -2});
  S.expect("reflect", generateReflect(B, F({1, -1}), F({0, 1}), F({-1})), {1, 1});
  S.expect("refract", generateRefract(B, F({0.6, -0.8}), F({0, 1}), F({1})), {0.6, -0.8}, false);
  // Total reflection: 1 - 2 * 2 * (1 - 0.6 * 0.6) is -1.56, which has no root, so the result is
  // exactly zero.
  S.expect("refract", generateRefract(B, F({0.8, -0.6}), F({0, 1}), F({2})), {0, 0});

  S.expect("extract", generateBitfieldExtract(B, I({-16, 0xF0}), I({4}), I({4}), false), {-1, -1});
  // A field of all 32 bits is the edge case, since its mask can't be made by shifting a 32-bit one
  // by 32.
  S.expect("extract", generateBitfieldExtract(B, U({double(0xABCDEF01)}), I({0}), I({32}), true),
           {double(0xABCDEF01)});
  S.expect("insert", generateBitfieldInsert(B, I({0xFF}), I({5}), I({4}), I({4})), {0x5F});
  S.expect("reverse", generateBitfieldReverse(B, U({1}), true), {double(0x80000000)});
  S.expect("bitCount", generateBitCount(B, I({-1, 5})), {32, 2});
  S.expect("findLSB", generateFindLsbMsb(B, I({0, 40}), EOpFindLSB), {-1, 3});
  S.expect("findMSB", generateFindLsbMsb(B, U({0, 40}), EOpFindMSB), {-1, 5});
  // For negative numbers the highest bit that differs from the sign counts: ~(-40) is 39, whose
  // top bit is 5. Neither -1 nor 0 has such a bit.
  S.expect("findMSB", generateFindLsbMsb(B, I({-1, 0, -40}), EOpFindMSBSigned), {-1, -1, 5});
  Operand *High = S.variable(ST_SCALAR, BasicType::UInt);
  Operand *Low = S.variable(ST_SCALAR, BasicType::UInt);
  S.expect("uaddCarry",
           generateAddCarrySubBorrow(B, U({4294967295.0}), U({2}), High, EOpUaddCarry, ~0u, true),
           {1});
  // This has to stand before the next call, which writes High again.
  S.expect("carry", High, {1});
  // The square of 2^32 - 1 is 2^64 - 2^33 + 1, so the high word is 0xFFFFFFFE and the low word 1.
  generateMulExtended(B, U({4294967295.0}), U({4294967295.0}), High, Low, EOpUmulExtended, ~0u);
  S.expect("umulExtended", High, {4294967294.0});
  S.expect("umulExtended", Low, {1});

  Operand *Exponent = S.variable(ST_VEC4, BasicType::Int), *Whole = S.variable(ST_VEC2);
  // The fractions lie in [0.5, 1): 8 is 0.5 * 2^4 and 1000 is 0.9765625 * 2^10. Zero has the
  // exponent 0.
  S.expect("frexp", generateFrexp(B, F({8, -0.75, 0, 1000}), Exponent),
           {0.5, -0.75, 0, 1000.0 / 1024});
  S.expect("exponent", Exponent, {4, 0, 0, 10});
  S.expect("modf", generateModf(B, F({-2.5, 7}), Whole), {-0.5, 0});
  S.expect("whole", Whole, {-2, 7});
  S.expect("isnan", generateIsNan(B, F({NaN, Inf})), {1, 0});
  S.expect("isinf", generateIsInf(B, F({NaN, -Inf})), {0, 1});

  // The numbers are given column by column, and the rows follow from their count: six numbers in 2
  // columns make 3 rows.
  auto Matrix = [&](std::initializer_list<double> V, unsigned Columns) {
    Operand *O = F(V);
    O->getLLVMOperand()->mColSize = Columns;
    O->getLLVMOperand()->mRowSize = V.size() / Columns;
    O->set(OperandFlag::Matrix);
    return O;
  };
  // The columns are weighted and added: 1 * (1, 2, 3) + 10 * (4, 5, 6) = (41, 52, 63).
  S.expect("matrix * vector",
           generateMatrixTimesVector(B, Matrix({1, 2, 3, 4, 5, 6}, 2), F({1, 10})), {41, 52, 63});
  S.expect("vector * matrix",
           generateVectorTimesMatrix(B, F({1, 10, 100}), Matrix({1, 2, 3, 4, 5, 6}, 2)),
           {321, 654});
  S.expect("matrix * matrix",
           generateMatrixTimesMatrix(B, Matrix({1, 2, 3, 4, 5, 6}, 2), Matrix({1, 10, 2, 0}, 2)),
           {41, 52, 63, 2, 4, 6});
  S.expect("transpose", generateTranspose(B, Matrix({1, 2, 3, 4, 5, 6}, 2)), {1, 4, 2, 5, 3, 6});
  S.expect("inverse 2", generateInverse(B, Matrix({1, 2, 3, 4}, 2)), {-2, 1, 1.5, -0.5}, false);
  // Each call loads a matrix of its own, so the compiler can't see that the inverse is multiplied
  // by the matrix it came from.
  auto M3 = [&] { return Matrix({2, 0, 1, 1, 3, 0, 0, 1, 4}, 3); };
  S.expect("determinant 3", generateDeterminant(B, M3()), {25});
  S.expect("inverse 3", generateMatrixTimesMatrix(B, generateInverse(B, M3()), M3()),
           {1, 0, 0, 0, 1, 0, 0, 0, 1}, false);
  auto M4 = [&] { return Matrix({2, 0, 1, 3, 1, 3, 0, 1, 0, 1, 4, 2, 5, 1, 1, 1}, 4); };
  S.expect("determinant 4", generateDeterminant(B, M4()), {-141});
  S.expect("inverse 4", generateMatrixTimesMatrix(B, generateInverse(B, M4()), M4()),
           {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1}, false);
  S.run(2);
}

// Checks what the builder remembers of variables across assignments, branches and a loop, then
// conversions and matrices. It runs at level 0, so the builder's own code is tested with less help
// from the optimiser.
TEST(ShaderBuilder, VariablesAndFlow) {
  BuiltShader S;
  CodeGenHelper &B = *S;
  auto F = [&](std::initializer_list<double> V) { return S.value(V); };
  auto I = [&](std::initializer_list<double> V) { return S.whole(V); };
  // A view of some components of a variable. Places without a selector keep 4, which is past the
  // last component. The view shares the cache of the variable, so that a write through it is known
  // when the whole is read.
  auto Part = [&](Operand *O, std::initializer_list<uint32_t> Selectors) {
    uint32_t Swizzle[4] = {4, 4, 4, 4};
    copy(Selectors, Swizzle);
    Operand *Selected = B.cloneOperand(O);
    Selected->mValueCache = O->mValueCache;
    Selected->setSwizzle(Swizzle);
    return Selected;
  };
  // Writes a branch without an else. The code continues in the block where both paths meet, and
  // Body may end in another block than the one it began in.
  auto If = [&](Operand *Condition, function_ref<void()> Body) {
    BasicBlock *Then = B.createBasicBlock(), *After = B.createBasicBlock();
    B.createCondBranchFromCurrent(Then, After,
                                  B.convertToBool(B.getOperandValue(Condition).mValues[0]));
    B.setInsertBlock(Then);
    Body();
    B.createBranch(After);
    B.setInsertBlock(After);
  };

  // What is known of a variable is forgotten where another path comes in.
  Operand *V = S.variable(ST_VEC4);
  V->mValueCache = B.createValueCache();
  generateAssignment(B, V, F({1, 2, 3, 4}));
  // Both sides are the same variable: (1, 2, 3, 4) gives y = 3 and x = 4.
  generateAssignment(B, Part(V, {1, 0}), Part(V, {2, 3}));
  S.expect("v.yx = v.zw", V, {4, 3, 3, 4});
  If(I({1}), [&] { generateAssignment(B, Part(V, {0}), F({10})); });
  // This body is compiled but not run. If 99 were still taken as known after the join, the next
  // expectation would see it in w.
  If(I({0}), [&] { generateAssignment(B, Part(V, {3}), F({99})); });
  S.expect("if", V, {10, 3, 3, 4});
  S.expect("v.wzyx", Part(V, {3, 2, 1, 0}), {4, 3, 3, 10});
  // The index counts in the swizzle: element 3 of wzyx is x, which is 10.
  S.expect("v.wzyx[i]", generateIndexing(B, Part(V, {3, 2, 1, 0}), I({3})), {10});
  // The index is only known when the shader runs, so the write can hit any component, and nothing
  // remembered of them may outlive it.
  generateAssignment(B, generateIndexing(B, V, I({1})), F({7}));
  S.expect("v[i] = ...", V, {10, 7, 3, 4});
  S.expect("v.x++", generateIncDec(B, Part(V, {0}), EOpPostIncrement), {10});
  S.expect("v.x++", Part(V, {0}), {11});

  // A loop: for (i = 0; i < 5; ++i) sum += i;
  Operand *Counter = S.variable(ST_SCALAR, BasicType::Int);
  Operand *Sum = S.variable(ST_SCALAR, BasicType::Int);
  Counter->mValueCache = B.createValueCache();
  Sum->mValueCache = B.createValueCache();
  generateAssignment(B, Counter, I({0}));
  generateAssignment(B, Sum, I({0}));
  BasicBlock *Head = B.createBasicBlock(), *Body = B.createBasicBlock();
  BasicBlock *After = B.createBasicBlock();
  // The loop's head is entered from here and again from the body. Its code is written before the
  // branch back exists, so the zeros known here must not be taken as the values for all rounds.
  // The sum is 0 + 1 + 2 + 3 + 4 = 10.
  B.createBranchAndSetInsertBlock(Head);
  Operand *Goes = generateCompare(B, EOpLessThan, Counter, nullptr, I({5}), nullptr);
  B.createCondBranchFromCurrent(Body, After, B.convertToBool(B.getOperandValue(Goes).mValues[0]));
  B.setInsertBlock(Body);
  generateAssignment(B, Sum, generateBinaryOperator(B, Sum, Counter, EOpAdd));
  generateIncDec(B, Counter, EOpPreIncrement);
  B.createBranch(Head);
  B.setInsertBlock(After);
  S.expect("loop", Sum, {10});

  // Numbers of different kinds.
  Operand *Half = S.variable(ST_VEC2, BasicType::Float, EvpqMedium);
  // Halves above 2048 are 2 apart, so 2048.7 becomes 2048, and a third becomes 0.333251953125.
  generateAssignment(B, Half, F({1.0 / 3, 2048.7}));
  S.expect("mediump", Half, {0.333251953125, 2048});
  // The product starts from the stored halves, hence 6144 and not 6146.1.
  S.expect("mediump * highp", generateBinaryOperator(B, Half, F({3}), EOpMul),
           {0.999755859375, 6144});
  S.expect("int(x)", generateConversion(B, F({-2.7, 3.9}), EOpConvFloatToInt, E_WIDTH_SINGLE),
           {-2, 3});
  S.expect("a / 0", generateBinaryOperator(B, I({-7, 9}), I({2, 2}), EOpDiv), {-3, 4});
  S.expect("select",
           selectComponents(B, generateVectorCompare(B, F({1, 5}), F({3, 3}), EOpLessThan),
                            F({10, 20}), F({30, 40})),
           {10, 40});

  // Matrices in variables, by columns.
  Operand *M = S.variable(ST_MAT2 + 1); // mat2x3
  // The loaded operand is a flat list, so its record is copied and given the shape of the
  // variable.
  LLVMOperand Values = *F({1, 2, 3, 4, 5, 6})->getLLVMOperand();
  Values.mColSize = 2;
  Values.mRowSize = 3;
  generateAssignment(B, M, B.createOperand(Values, 0));
  S.expect("m[i]", generateIndexing(B, M, I({1})), {4, 5, 6});
  // The write replaces column 0 through an unknown index, and the products below use (7, 8, 9) and
  // (4, 5, 6): 7 + 10 * 4 is 47.
  generateAssignment(B, generateIndexing(B, M, I({0})), F({7, 8, 9}));
  S.expect("m * v", generateMatrixTimesVector(B, M, F({1, 10})), {47, 58, 69});
  S.expect("m * 2", generateMatrixTimesScalar(B, M, F({2})), {14, 16, 18, 8, 10, 12});
  S.run(0);
}

/// Source (0.4, 0.2, 0, 0.5) over the opaque pixel (0.5, 0.25, 1, 1).
TEST(ShaderBuilder, BlendEquations) {
  // The row is the number of the equation. The source is premultiplied, (0.8, 0.4, 0) at half
  // coverage, so red in row 0 is 0.5 * 0.5 + 0.5 * (0.8 * 0.5) = 0.45.
  const std::vector<double> Expected[] = {
      {0.45, 0.175, 0.5},  {0.7, 0.4, 1},     {0.65, 0.225, 1},   {0.5, 0.25, 0.5},
      {0.65, 0.325, 1},    {0.75, 0.3333, 1}, {0.4375, 0.125, 1}, {0.65, 0.225, 0.5},
      {0.5621, 0.2313, 1}, {0.4, 0.2, 1},     {0.5, 0.35, 1}};
  BuiltShader S;
  CodeGenHelper &B = *S;
  // The number comes from the buffer too, so the compiler can't pick the equation in advance.
  for (unsigned I = 0; I < array_lengthof(Expected); ++I) {
    Operand *Result =
        generateBlendEquation(B, S.value({0.4, 0.2, 0, 0.5}), S.value({0.5, 0.25, 1, 1}),
                              B.getOperandValue(S.whole({double(I)})).mValues[0], 0xFFFF);
    LLVMOperand Colour = B.getOperandValue(Result);
    // Only the colour is compared; alpha is cut off.
    Colour.mSize = 3;
    // The temporary string lives to the end of this statement, and expect keeps copies of the
    // name.
    S.expect(("equation " + std::to_string(I)).c_str(), B.createOperand(Colour, 0),
             {Expected[I][0], Expected[I][1], Expected[I][2]}, false);
  }
  S.run(2);
}

} // namespace zgpu::execution
