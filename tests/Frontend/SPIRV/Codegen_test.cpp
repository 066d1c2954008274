// What SPIR-V modules become. Most tests run the shader in LLVM's optimiser: all inputs are
// constants, so what remains is a store of each result.

#include "Foundation/Chips.h"
#include "Foundation/Context.h"
#include "Foundation/LocationField.h"
#include "Foundation/SymbolInfo.h"
#include "Foundation/Verifier.h"
#include "Frontend/SPIRV/SPVCodegen.h"
#include "Frontend/SPIRV/SPVDecoder.h"
#include "Request/CompileData.h"
#include "Request/InfoSink.h"
#include "SPVAssembler.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/Passes/PassBuilder.h"
#include <gtest/gtest.h>
#include <map>

using namespace llvm;
using namespace zcc;

namespace {

/// One compile, with all that a request would give the front end.
class Shader {
  // Being the first member, it selects the chip before the pool, the context and the builder come
  // into being, and its base class is destroyed after all of them. The selection stands in the
  // constructor's body, so it runs when the base class is already set up.
  struct Selection : zgpu::ChipSelectionScope {
    Selection() { zgpu::selectChip(zgpu::findChip("q100v1")->getChipId()); }
  } Chip;
  // Registers itself as the allocator that pool memory of this thread comes from and opens a first
  // level at once, so that a compile can allocate without more ado. Destruction gives back all
  // levels before the registration is cleared. As the registration is a single one, a second
  // Shader in the same test takes it over, and compiling must be done with the one made last.
  struct BoundPool : PoolAllocator {
    BoundPool() { setThreadPoolAllocator(this), push(); }
    ~BoundPool() { popAll(), setThreadPoolAllocator(nullptr); }
  } Pool;
  LLVMContext Context;
  // A member and not a local of the constructor, because the constructor hands its address to the
  // context's slot.
  uint32_t FloatControl = zgpu::GraphicsFloatControl;
  InfoSink Sink{Log};

public:
  // Prepares what has to be in the context before a builder exists. Nothing is compiled yet, so a
  // test can still change Data and Specializations between this and compile().
  explicit Shader(ShaderType Type = ZGLC_SHADERTYPE_Compute) : Type(Type) {
    // The same triple goes to the builder in compile(); both strings have to change together.
    zgpu::setTargetTriple(Context, "q100v1-mobile-win32");
    zgpu::setContextSlot(Context, zgpu::ContextSlot::FloatControl, &FloatControl);
    Data.GLAPIType = 1;
  }

  // Decodes the entry point "main" into a new module. It returns false when the decoder refuses
  // the words, and the reason is then in Log. Builder and Codegen exist even after a failure, so a
  // test may still look at the symbols. Meant for one call on each Shader: a second one would
  // replace Builder while the earlier Codegen, which was made from it, is still there.
  bool compile(ArrayRef<uint32_t> Words) {
    Builder.emplace(
        ShaderSetup{Context,
                    Data,
                    "q100v1-mobile-win32",
                    "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v64:64:64-"
                    "v96:128:128",
                    Type,
                    Type,
                    true,
                    true,
                    false,
                    {}},
        "shader");
    // Comes after Builder because it takes a reference to it. The specialization map is passed by
    // address and has to be filled before this call. No input attachments are given.
    Codegen.emplace(Sink, *Builder, &Specializations, ArrayRef<InputAttachment>());
    // The decoder wants the length in bytes, hence four for each word.
    return SPVDecoder(*Codegen, Words.data(), Words.size() * 4, "main", false).decode();
  }

  // Gives the module as LLVM text if it passes the verifier, and otherwise the verifier's
  // complaints in its place. A test that searches the text for an instruction thus fails for a
  // broken module too, and prints why. The text shows the module as it is at the time of the call:
  // before optimize() it is what the front end emitted.
  std::string getText() {
    std::string Text;
    raw_string_ostream OS(Text);
    if (!zgpu::verifyModule(*Builder->getModule(), &OS))
      Builder->getModule()->print(OS, nullptr);
    return OS.str();
  }

  // Folds the shader in place by LLVM's O2 pipeline. The emitted form is lost by that, so a test
  // that wants to print it must call getText() first.
  void optimize() {
    Module &M = *Builder->getModule();
    // The target's own multiply-add is opaque to the general passes, so a result that went through
    // it wouldn't become a constant. Each such call is replaced by a plain product and sum, which
    // do fold. The range steps ahead before the body runs, since the body erases the current
    // instruction. The callee is read without a check for null, so calls in "main" must be direct
    // ones.
    for (Instruction &I : make_early_inc_range(instructions(*M.getFunction("main"))))
      if (auto *Call = dyn_cast<CallInst>(&I);
          Call && Call->getCalledFunction()->getName().startswith("llvm.zgpu.mad.")) {
        IRBuilder<> IR(Call);
        Value *Product = IR.CreateFMul(Call->getArgOperand(0), Call->getArgOperand(1));
        Call->replaceAllUsesWith(IR.CreateFAdd(Product, Call->getArgOperand(2)));
        Call->eraseFromParent();
      }
    PipelineTuningOptions Tuning;
    // Vectorising would join stores of neighbouring places into one store of a vector, and
    // getStores() would then report one place instead of several.
    Tuning.SLPVectorization = Tuning.LoopVectorization = false;
    PassBuilder PB(nullptr, Tuning);
    // Declared from the innermost level to the outermost, so that destruction runs the other way:
    // the module's manager goes first, while those that its results refer to still exist.
    LoopAnalysisManager LAM;
    FunctionAnalysisManager FAM;
    CGSCCAnalysisManager CGAM;
    ModuleAnalysisManager MAM;
    PB.registerModuleAnalyses(MAM);
    PB.registerCGSCCAnalyses(CGAM);
    PB.registerFunctionAnalyses(FAM);
    PB.registerLoopAnalyses(LAM);
    // Lets passes of one level ask for analyses of another. The pipeline mixes module, function
    // and loop passes, so this has to be done before it runs.
    PB.crossRegisterProxies(LAM, FAM, CGAM, MAM);
    PB.buildPerModuleDefaultPipeline(OptimizationLevel::O2).run(M, MAM);
  }

  /// What the shader writes: "0:7 4:-1", by offsets.
  std::string getStores() {
    // Without this the operands would still be instructions and not constants. It also means that
    // calling getStores() changes the module.
    optimize();
    const Module &M = *Builder->getModule();
    // Sorted by place, so the order in which the optimiser leaves the stores doesn't matter. The
    // key is the offset alone, without the buffer: stores to equal offsets of two buffers would
    // share an entry. That is why expandWrites() gives out places from one counter for both
    // buffers.
    std::map<int64_t, std::string> Values;
    for (const Instruction &I : instructions(*M.getFunction("main"))) {
      auto *Store = dyn_cast<StoreInst>(&I);
      if (!Store)
        continue;
      // The width has to equal that of a pointer index in the data layout, which is 32 bits here;
      // LLVM asserts that when it accumulates.
      APInt Offset(32, 0);
      // Walks back through address computations with constant indices and adds them up in Offset.
      // The last argument admits those that aren't marked as inbounds.
      const Value *Base = Store->getPointerOperand()->stripAndAccumulateConstantOffsets(
          M.getDataLayout(), Offset, true);
      int64_t Place = Offset.getSExtValue();
      // What remains may be an integer turned into a pointer, where folding has moved part of the
      // offset into the integer. That part is added. The cast asserts that the first operand is an
      // integer, so another kind of constant expression stops the test.
      if (auto *Address = dyn_cast<ConstantExpr>(Base))
        Place += cast<ConstantInt>(Address->getOperand(0))->getSExtValue();
      std::string &Text = Values[Place];
      // The stream appends, so two stores to one place show up as one longer text and the
      // comparison fails, rather than the later one hiding the earlier.
      raw_string_ostream OS(Text);
      // Floats are printed as briefly as possible, 8.0 as "8", and integers as signed whatever the
      // shader calls them, so the unsigned result of 3 - 5 is "-2". Anything else, such as a
      // vector or a value that didn't fold, appears in LLVM's own notation with its type, as in
      // the row about a matrix stored by rows.
      if (auto *Float = dyn_cast<ConstantFP>(Store->getValueOperand()))
        OS << format("%g", double(Float->getValueAPF().convertToFloat()));
      else if (auto *Integer = dyn_cast<ConstantInt>(Store->getValueOperand()))
        OS << Integer->getSExtValue();
      else
        Store->getValueOperand()->print(OS);
    }
    std::string Result;
    // Places are parted by one blank with none at either end, since the expected strings are
    // compared as a whole.
    for (auto &[Place, Text] : Values)
      Result += (Result.empty() ? "" : " ") + std::to_string(Place) + ":" + Text;
    return Result;
  }

  ShaderType Type;
  // Handed to the builder by compile(), so switches such as EnableSampleShading have to be set
  // before.
  CompileData Data;
  // Maps a SpecId to a value that the test owns. It holds pointers, so the elements must live
  // until compile() has returned.
  SpecializationMap Specializations;
  // Collects the messages that go through Sink. Tests of refused modules search it, the others
  // print it when a compile fails.
  std::string Log;
  // Declared after Context and before Codegen, so that destruction takes Codegen first, then the
  // builder with its module, and then the context in which the module's types live.
  std::optional<CodeGenHelper> Builder;
  std::optional<SPVCodegen> Codegen;
};

/// A compute shader with one buffer each of integers and of floats.
constexpr char Declarations[] = R"(
  OpCapability Shader
  OpMemoryModel Logical GLSL450
  OpEntryPoint GLCompute %main "main"
  OpExecutionMode %main LocalSize 1 1 1
  OpDecorate %Words ArrayStride 4
  OpDecorate %Floats ArrayStride 4
  OpDecorate %Out Block
  OpMemberDecorate %Out 0 Offset 0
  OpDecorate %OutF Block
  OpMemberDecorate %OutF 0 Offset 0
  OpDecorate %out Binding 0
  OpDecorate %outF Binding 1
  %void = OpTypeVoid
  %to_void = OpTypeFunction %void
  %bool = OpTypeBool
  %uint = OpTypeInt 32 0
  %int = OpTypeInt 32 1
  %float = OpTypeFloat 32
  %uvec2 = OpTypeVector %uint 2
  %vec2 = OpTypeVector %float 2
  %vec3 = OpTypeVector %float 3
  %0 = OpConstant %uint 0
  %1 = OpConstant %uint 1
  %2 = OpConstant %uint 2
  %3 = OpConstant %uint 3
  %4 = OpConstant %uint 4
  %5 = OpConstant %uint 5
  %7 = OpConstant %uint 7
  %-1 = OpConstant %int -1
  %-7 = OpConstant %int -7
  %i3 = OpConstant %int 3
  %f0 = OpConstant %float 0.0
  %f1 = OpConstant %float 1.0
  %f2 = OpConstant %float 2.0
  %f3 = OpConstant %float 3.0
  %f4 = OpConstant %float 4.0
  %Words = OpTypeRuntimeArray %uint
  %Floats = OpTypeRuntimeArray %float
  %Out = OpTypeStruct %Words
  %OutF = OpTypeStruct %Floats
  %POut = OpTypePointer StorageBuffer %Out
  %POutF = OpTypePointer StorageBuffer %OutF
  %PWord = OpTypePointer StorageBuffer %uint
  %PFloat = OpTypePointer StorageBuffer %float
  %FUint = OpTypePointer Function %uint
  %FFloat = OpTypePointer Function %float
  %out = OpVariable %POut StorageBuffer
  %outF = OpVariable %POutF StorageBuffer
)";

/// `write %x` stores an integer at the next place, `writef %x` a float.
std::string expandWrites(StringRef Text) {
  // Lines of other kinds are copied as they are, so a body may mix writes with any assembly. A
  // write may also stand inside a branch, since its two instructions come exactly where it stood.
  std::string Result;
  // Counts writes of both kinds together. After three writes of integers, a writef goes to index 3
  // of the floats, which getStores() reports as place 12. The number is also used as the name of a
  // constant, and the shared declarations have %0 to %5 without a gap but no %6, so a body can
  // have six writes unless its globals declare more.
  unsigned Next = 0;
  while (!Text.empty()) {
    auto [Line, Rest] = Text.split('\n');
    Text = Rest;
    // Splits at the first blank after the indentation is gone: "write %a" gives "write" and "%a".
    auto [Word, Value] = Line.trim().split(' ');
    if (Word != "write" && Word != "writef") {
      Result += Line.str() + "\n";
      continue;
    }
    // Id is complete before Next is increased, so both names carry the same number.
    const std::string Id = "%place" + std::to_string(Next), Index = "%" + std::to_string(Next++);
    // The first `write %a` becomes "%place0 = OpAccessChain %PWord %out %0 %0" and "OpStore
    // %place0 %a". The first index picks the block's single member, the runtime array, and the
    // second picks the element.
    Result += Id +
              (Word == "write" ? " = OpAccessChain %PWord %out %0 "
                               : " = OpAccessChain %PFloat %outF %0 ") +
              Index + "\nOpStore " + Id + " " + Value.str() + "\n";
  }
  return Result;
}

// Puts the parts in the order declarations, Globals, the function "main" with Body in it, Behind.
// The first block is called %begin, so a phi in Body can name it as a predecessor. OpReturn is
// appended, so Body must end in an open block: one that branches last has to start another block
// with a label. Writes are expanded in Body alone; Behind holds whole further functions in plain
// assembly.
std::vector<uint32_t> makeModule(StringRef Globals, StringRef Body, StringRef Behind = "") {
  return assembleSPIRV(Declarations + Globals.str() +
                       "\n%main = OpFunction %void None %to_void\n%begin = OpLabel\n" +
                       expandWrites(Body) + "\nOpReturn\nOpFunctionEnd\n" + Behind.str());
}

// A shader in pieces for makeModule(), with the stores that have to remain once it is optimised.
struct Computation {
  // Name is for messages. Stores has the exact form of getStores(): ascending byte offsets, each
  // with a colon and the value.
  const char *Name, *Globals, *Body, *Stores;
  // Has a default, so rows without a second function can leave it out.
  const char *Behind = "";
};

// For the integers, -7 / 3 is -2. The remainder takes the sign of -7 and is -1, the modulus takes
// the sign of 3 and is 2. Unsigned, -1 is 4294967295, and half of it 2147483647. Shifting -7 right
// by one rounds down to -4. For the vectors, picking 3 0 2 from (1 2) and (3 4) gives (4 1 3),
// doubled (8 2 6), and putting 1 in the middle gives (8 1 6). For the matrices, the second row of
// the product is 2 * 1 + 4 * 2 + 1 * 3 = 13, and (1 2) times the column (3 4) is 11.
const Computation Computations[] = {
    {"integers", "",
     R"(%a = OpSDiv %int %-7 %i3
        %b = OpSRem %int %-7 %i3
        %c = OpSMod %int %-7 %i3
        %d = OpUDiv %uint %-1 %2
        %e = OpShiftRightArithmetic %int %-7 %1
        %f = OpISub %uint %3 %5
        write %a
        write %b
        write %c
        write %d
        write %e
        write %f)",
     "0:-2 4:-1 8:2 12:2147483647 16:-4 20:-2"},
    {"vectors",
     "%c12 = OpConstantComposite %vec2 %f1 %f2\n%c34 = OpConstantComposite %vec2 %f3 %f4",
     R"(%a = OpVectorShuffle %vec3 %c12 %c34 3 0 2
        %b = OpFAdd %vec3 %a %a
        %c = OpVectorInsertDynamic %vec3 %b %f1 %1
        %x = OpCompositeExtract %float %c 0
        %y = OpVectorExtractDynamic %float %c %1
        %z = OpCompositeExtract %float %c 2
        writef %x
        writef %y
        writef %z)",
     "0:8 4:1 8:6"},
    {"matrices",
     R"(%mat = OpTypeMatrix %vec2 3
        %c0 = OpConstantComposite %vec2 %f1 %f2
        %c1 = OpConstantComposite %vec2 %f3 %f4
        %c2 = OpConstantComposite %vec2 %f0 %f1
        %m = OpConstantComposite %mat %c0 %c1 %c2
        %v = OpConstantComposite %vec3 %f1 %f2 %f3
        %A = OpTypeArray %mat %2
        %all = OpConstantComposite %A %m %m)",
     R"(%a = OpMatrixTimesVector %vec2 %m %v
        %b = OpVectorTimesMatrix %vec3 %c0 %m
        %a1 = OpCompositeExtract %float %a 1
        %b1 = OpCompositeExtract %float %b 1
        %m21 = OpCompositeExtract %float %all 1 2 1
        writef %a1
        writef %b1
        writef %m21)",
     "0:13 4:11 8:1"},
    {"structures in variables",
     R"(%S = OpTypeStruct %uint %uvec2
        %A = OpTypeArray %S %2
        %PA = OpTypePointer Function %A
        %PV = OpTypePointer Function %uvec2)",
     R"(%var = OpVariable %PA Function
        %v = OpCompositeConstruct %uvec2 %5 %7
        %s = OpCompositeConstruct %S %3 %v
        %a = OpCompositeConstruct %A %s %s
        %b = OpCompositeInsert %A %4 %a 1 1 0
        OpStore %var %b
        %p = OpAccessChain %PV %var %1 %1
        %w = OpLoad %uvec2 %p
        %w0 = OpCompositeExtract %uint %w 0
        %q = OpAccessChain %FUint %var %0 %1 %0
        OpStore %q %1
        %all = OpLoad %A %var
        %x = OpCompositeExtract %uint %all 0 1 0
        %y = OpCompositeExtract %uint %all 1 0
        write %w0
        write %x
        write %y)",
     "0:4 4:1 8:3"},
    {"loops and phis", "",
     R"(OpBranch %head
        %head = OpLabel
        %i = OpPhi %uint %0 %begin %next %continue
        %sum = OpPhi %uint %1 %begin %more %continue
        OpLoopMerge %after %continue None
        %go = OpULessThan %bool %i %4
        OpBranchConditional %go %body %after
        %body = OpLabel
        OpSelectionMerge %join None
        OpSwitch %i %other 1 %one 2 %two
        %one = OpLabel
        %s1 = OpIAdd %uint %sum %5
        OpBranch %two
        %two = OpLabel
        %t = OpPhi %uint %sum %body %s1 %one
        %s2 = OpIMul %uint %t %2
        OpBranch %join
        %other = OpLabel
        OpBranch %join
        %join = OpLabel
        %more = OpPhi %uint %s2 %two %sum %other
        OpBranch %continue
        %continue = OpLabel
        %next = OpIAdd %uint %i %1
        OpBranch %head
        %after = OpLabel
        write %sum
        write %i)",
     "0:24 4:4"}, // ((1 + 5) * 2) * 2
    {"a line between a selection and its branch", "%true = OpConstantTrue %bool",
     R"(OpSelectionMerge %end None
        OpLine %out 7 1
        OpNoLine
        OpBranchConditional %true %then %end
        %then = OpLabel
        write %3
        OpBranch %end
        %end = OpLabel)",
     "0:3"},
    {"functions",
     R"(%to_uint = OpTypeFunction %uint %FUint %uint
        %S = OpTypeStruct %uint %float
        %to_S = OpTypeFunction %S %float)",
     R"(%var = OpVariable %FUint Function
        OpStore %var %3
        %a = OpFunctionCall %uint %grow %var %4
        %b = OpLoad %uint %var
        %s = OpFunctionCall %S %pair %f2
        %s0 = OpCompositeExtract %uint %s 0
        %s1 = OpCompositeExtract %float %s 1
        write %a
        write %b
        write %s0
        writef %s1)",
     "0:3 4:7 8:5 12:4",
     R"(%grow = OpFunction %uint None %to_uint
        %p = OpFunctionParameter %FUint
        %by = OpFunctionParameter %uint
        %g0 = OpLabel
        %old = OpLoad %uint %p
        %new = OpIAdd %uint %old %by
        OpStore %p %new
        OpReturnValue %old
        OpFunctionEnd
        %pair = OpFunction %S None %to_S
        %x = OpFunctionParameter %float
        %p0 = OpLabel
        %xx = OpFMul %float %x %x
        %r = OpCompositeConstruct %S %5 %xx
        OpReturnValue %r
        OpFunctionEnd)"},
    {"conversions", "%short = OpTypeInt 16 1\n%f3.7 = OpConstant %float -3.75",
     R"(%a = OpConvertFToS %int %f3.7
        %b = OpConvertUToF %float %7
        %c = OpBitcast %uint %f1
        %f = OpSConvert %short %-7
        %g = OpSConvert %int %f
        write %a
        writef %b
        write %c
        write %g)",
     "0:-3 4:7 8:1065353216 12:-7"},
    {"a matrix stored by rows",
     R"(OpDecorate %M Block
        OpMemberDecorate %M 0 Offset 8
        OpMemberDecorate %M 0 RowMajor
        OpMemberDecorate %M 0 MatrixStride 16
        %mat = OpTypeMatrix %vec2 2
        %M = OpTypeStruct %mat
        %PM = OpTypePointer StorageBuffer %M
        %PMat = OpTypePointer StorageBuffer %mat
        %buffer = OpVariable %PM StorageBuffer
        %c0 = OpConstantComposite %vec2 %f1 %f2
        %c1 = OpConstantComposite %vec2 %f3 %f4
        %m = OpConstantComposite %mat %c0 %c1)",
     R"(%p = OpAccessChain %PMat %buffer %0
        OpStore %p %m)",
     "8:<2 x float> <float 1.000000e+00, float 3.000000e+00> "
     "24:<2 x float> <float 2.000000e+00, float 4.000000e+00>"},
};

// Runs each row through the front end and the optimiser. Some rows check order as well as values:
// in "functions" the callee returns the 3 that it read before it stores 3 + 4, so the caller must
// see 3 as the result and 7 in the variable. In "structures in variables" the load of element 1
// sees the inserted 4, while the later store reaches element 0 alone. The matrix stored by rows
// begins at 8, and its second row lies one stride of 16 further, at 24, with one number from each
// column.
TEST(SPVCodegen, Computes) {
  for (const Computation &C : Computations) {
    // A new one for each row, as a Shader takes one compile.
    Shader S;
    // A row that doesn't compile ends the test, because there would be no complete module to
    // optimise. A wrong result further down lets the next rows run.
    ASSERT_TRUE(S.compile(makeModule(C.Globals, C.Body, C.Behind))) << C.Name << ": " << S.Log;
    // Taken before getStores(), which optimises the module: the message should show what the front
    // end emitted.
    const std::string Text = S.getText();
    EXPECT_EQ(S.getStores(), C.Stores) << C.Name << "\n" << Text;
  }
}

// The array's length is computed from a specialization constant, so the value given from outside
// has to be in place before the type is made. With 5 in place of the default 4, the length is 5 *
// 2 = 10.
TEST(SPVCodegen, SpecializationConstantsDecideFoldedOnes) {
  const std::vector<uint32_t> Words = makeModule(R"(
      OpDecorate %n SpecId 3
      %n = OpSpecConstant %uint 4
      %twice = OpSpecConstantOp %uint 132 %n %2
      %Array = OpTypeArray %uint %twice
      %PArray = OpTypePointer Function %Array)",
                                                 "%var = OpVariable %PArray Function\nwrite %n");
  Shader S;
  const uint32_t Five = 5;
  SpecializationElement Element;
  // The element points at the value and the map at the element, so both are locals that outlive
  // the compile.
  Element.resourceValue = &Five;
  Element.resourceValueSize = sizeof(Five);
  S.Specializations[3] = &Element;
  ASSERT_TRUE(S.compile(Words)) << S.Log;
  // Looks at the unoptimised text, since the optimiser would drop a variable that nobody uses.
  EXPECT_NE(S.getText().find("alloca [10 x i32]"), std::string::npos);

  Shader Short;
  // One byte short of what a 32-bit constant needs. The element is shared with S, which is already
  // compiled and no longer affected. The compile has to fail with both sizes in the message, not
  // read beyond the value.
  Element.resourceValueSize = 3;
  Short.Specializations[3] = &Element;
  EXPECT_FALSE(Short.compile(Words));
  EXPECT_NE(Short.Log.find("has 4 bytes, but its value has 3"), std::string::npos) << Short.Log;
}

// The shader runs from %begin through %then to %join, yet %join with its return stands before
// %then. Code for leaving outputs that was put after the block decoded last would land in %then
// and miss the other path.
TEST(SPVCodegen, OutputsLeaveWhereAllReturnsMeet) {
  Shader S(ZGLC_SHADERTYPE_Fragment);
  // The block that comes last isn't the one that runs last.
  ASSERT_TRUE(S.compile(assembleSPIRV(R"(
    OpEntryPoint Fragment %main "main" %colour
    OpDecorate %colour Location 0
    %void = OpTypeVoid
    %bool = OpTypeBool
    %to_void = OpTypeFunction %void
    %float = OpTypeFloat 32
    %POut = OpTypePointer Output %float
    %one = OpConstant %float 1.0
    %true = OpConstantTrue %bool
    %colour = OpVariable %POut Output
    %main = OpFunction %void None %to_void
    %begin = OpLabel
    OpSelectionMerge %join None
    OpBranchConditional %true %then %join
    %join = OpLabel
    OpReturn
    %then = OpLabel
    OpStore %colour %one
    OpBranch %join
    OpFunctionEnd)")))
      << S.Log;
  // The store of the output must be the last thing before the terminator of the function's last
  // block. The module isn't optimised here, so the position is the front end's own. A block with
  // nothing but its terminator would give a null pointer, for which isa<> asserts.
  const BasicBlock &Last = S.Builder->getModule()->getFunction("main")->back();
  EXPECT_TRUE(isa<StoreInst>(Last.getTerminator()->getPrevNode())) << S.getText();
}

// A copy has one or two sets of memory operands. A single set holds for both sides; with two, the
// second is for the side that is read. So the last two cases demand a volatile read because of
// their second set, though the first doesn't ask for it.
TEST(SPVCodegen, CopiesReadWhatOthersMayChange) {
  constexpr const char *Cases[] = {"", "0x2 4", "0x1", "0x30 %one", "0x0 0x30 %one", "0x2 4 0x1"};
  // An index into Cases: those before it must give a plain load, those from it on a volatile one.
  // A new case has to be put on the right side.
  constexpr unsigned FirstVolatile = 2;
  // Taken by reference, because the position in Cases is computed below from the address of the
  // element.
  for (const char *const &Operands : Cases) {
    Shader S;
    ASSERT_TRUE(S.compile(assembleSPIRV(R"(
      OpEntryPoint GLCompute %main "main"
      OpExecutionMode %main LocalSize 1 1 1
      OpDecorate %Flag Block
      OpMemberDecorate %Flag 0 Offset 0
      OpDecorate %flag DescriptorSet 0
      OpDecorate %flag Binding 0
      %void = OpTypeVoid
      %to_void = OpTypeFunction %void
      %int = OpTypeInt 32 0
      %zero = OpConstant %int 0
      %one = OpConstant %int 1
      %Flag = OpTypeStruct %int
      %PFlag = OpTypePointer StorageBuffer %Flag
      %PInt = OpTypePointer StorageBuffer %int
      %PCopy = OpTypePointer Private %int
      %flag = OpVariable %PFlag StorageBuffer
      %copy = OpVariable %PCopy Private
      %main = OpFunction %void None %to_void
      %begin = OpLabel
      %place = OpAccessChain %PInt %flag %zero
      OpCopyMemory %copy %place )" + std::string(Operands) +
                                        R"(
      OpReturn
      OpFunctionEnd)")))
        << S.Log;
    // Both directions are checked: a volatile load has to be there for the later cases and must be
    // missing for the first two. Volatile loads of other memory would count too, so the shader
    // reads nothing but the flag.
    EXPECT_EQ(any_of(instructions(*S.Builder->getModule()->getFunction("main")),
                     [](const Instruction &I) { return isa<LoadInst>(I) && I.isVolatile(); }),
              &Operands - Cases >= FirstVolatile)
        << Operands << S.getText();
  }
}

// Checks both sides of the limit from which a loaded array that is stored again is copied as a
// block instead of member by member. 255 integers are 1020 bytes, 256 are 1024.
TEST(SPVCodegen, LongArraysAreCopiedAtOnce) {
  for (unsigned Length : {255, 256}) {
    Shader S;
    ASSERT_TRUE(S.compile(assembleSPIRV(R"(
      OpEntryPoint GLCompute %main "main"
      OpExecutionMode %main LocalSize 1 1 1
      %void = OpTypeVoid
      %to_void = OpTypeFunction %void
      %int = OpTypeInt 32 0
      %length = OpConstant %int )" + std::to_string(Length) +
                                        R"(
      %Array = OpTypeArray %int %length
      %PArray = OpTypePointer Function %Array
      %main = OpFunction %void None %to_void
      %begin = OpLabel
      %from = OpVariable %PArray Function
      %to = OpVariable %PArray Function
      %all = OpLoad %Array %from
      OpStore %to %all
      OpReturn
      OpFunctionEnd)")))
        << S.Log;
    // Searches the text as emitted. The optimiser could form or remove such copies by itself, and
    // the test would then no longer be about the front end.
    EXPECT_EQ(S.getText().find("llvm.memcpy") != std::string::npos, Length == 256) << S.getText();
  }
}

// Three pointers that don't lead to an ordinary variable: a built-in input, an address in physical
// memory, and a texel. The first two are read by OpCopyMemory. The third is passed on by
// OpCopyObject and then used by an atomic; for it the test is that the module compiles at all.
TEST(SPVCodegen, CopiesFindWhatLiesElsewhere) {
  Shader S(ZGLC_SHADERTYPE_Fragment);
  ASSERT_TRUE(S.compile(assembleSPIRV(R"(
    OpEntryPoint Fragment %main "main" %helps
    OpExecutionMode %main OriginUpperLeft
    OpDecorate %helps BuiltIn HelperInvocation
    OpDecorate %image DescriptorSet 0
    OpDecorate %image Binding 0
    %void = OpTypeVoid
    %to_void = OpTypeFunction %void
    %bool = OpTypeBool
    %int = OpTypeInt 32 0
    %long = OpTypeInt 64 0
    %pair = OpTypeVector %int 2
    %zero = OpConstant %int 0
    %one = OpConstant %int 1
    %address = OpConstant %long 4096 0
    %origin = OpConstantComposite %pair %zero %zero
    %Image = OpTypeImage %int 1 0 0 0 2 33
    %PImage = OpTypePointer UniformConstant %Image
    %PTexel = OpTypePointer 11 %int
    %PMemory = OpTypePointer PhysicalStorageBuffer %int
    %PIn = OpTypePointer Input %bool
    %PBool = OpTypePointer Private %bool
    %PInt = OpTypePointer Private %int
    %image = OpVariable %PImage UniformConstant
    %helps = OpVariable %PIn Input
    %truth = OpVariable %PBool Private
    %number = OpVariable %PInt Private
    %main = OpFunction %void None %to_void
    %begin = OpLabel
    OpCopyMemory %truth %helps
    %memory = OpConvertUToPtr %PMemory %address
    OpCopyMemory %number %memory 0x2 4
    %texel = OpImageTexelPointer %PTexel %image %origin %zero
    %same = OpCopyObject %PTexel %texel
    %old = OpAtomicIAdd %int %same %one %zero %one
    OpReturn
    OpFunctionEnd)")))
      << S.Log;
  const Module &M = *S.Builder->getModule();
  // The second argument makes the search include variables with internal linkage.
  EXPECT_TRUE(M.getGlobalVariable("__tessaly_is_HelperInvocation", true)) << S.getText();
  // Physical memory is the source of a copy and not the target of any, so the note about reading
  // has to be there and the one about writing has to be absent.
  EXPECT_TRUE(M.getNamedMetadata("zgpu.has.physsboread"));
  EXPECT_FALSE(M.getNamedMetadata("zgpu.has.physsbowrite"));
}

// Here physical memory is reached by the instructions that load and store cooperative matrices,
// without any OpLoad, OpStore or OpCopyMemory. The notes for the driver have to be made on this
// path too.
TEST(SPVCodegen, DriversLearnOfMatricesInPhysicalMemory) {
  Shader S(ZGLC_SHADERTYPE_Compute);
  ASSERT_TRUE(S.compile(assembleSPIRV(R"(
    OpEntryPoint GLCompute %main "main"
    OpExecutionMode %main LocalSize 64 1 1
    %void = OpTypeVoid
    %to_void = OpTypeFunction %void
    %int = OpTypeInt 32 0
    %long = OpTypeInt 64 0
    %zero = OpConstant %int 0
    %two = OpConstant %int 2
    %subgroup = OpConstant %int 3
    %rows = OpConstant %int 16
    %address = OpConstant %long 4096 0
    %PMemory = OpTypePointer PhysicalStorageBuffer %int
    %Matrix = OpTypeCooperativeMatrixKHR %int %subgroup %rows %rows %two
    %main = OpFunction %void None %to_void
    %begin = OpLabel
    %memory = OpConvertUToPtr %PMemory %address
    %matrix = OpCooperativeMatrixLoadKHR %Matrix %memory %zero %rows 0x2 4
    OpCooperativeMatrixStoreKHR %memory %matrix %zero %rows 0x2 4
    OpReturn
    OpFunctionEnd)")))
      << S.Log;
  // Unlike in the test before, the shader also writes through the address, so both notes are due.
  EXPECT_TRUE(S.Builder->getModule()->getNamedMetadata("zgpu.has.physsboread"));
  EXPECT_TRUE(S.Builder->getModule()->getNamedMetadata("zgpu.has.physsbowrite"));
}

// The shader stores 2 in its layer output before OpEmitVertex, as a vertex takes the outputs as
// they are at that moment.
TEST(SPVCodegen, VerticesTakeTheLayerThatTheShaderWrites) {
  Shader S(ZGLC_SHADERTYPE_Geometry);
  ASSERT_TRUE(S.compile(assembleSPIRV(R"(
    OpEntryPoint Geometry %main "main" %layer
    OpExecutionMode %main 22
    OpExecutionMode %main 29
    OpExecutionMode %main 26 3
    OpDecorate %layer BuiltIn Layer
    %void = OpTypeVoid
    %to_void = OpTypeFunction %void
    %int = OpTypeInt 32 1
    %POut = OpTypePointer Output %int
    %two = OpConstant %int 2
    %layer = OpVariable %POut Output
    %main = OpFunction %void None %to_void
    %begin = OpLabel
    OpStore %layer %two
    OpEmitVertex
    OpReturn
    OpFunctionEnd)")))
      << S.Log;
  Module &M = *S.Builder->getModule();
  // The builder's own variable would stay 0.
  EXPECT_TRUE(M.getNamedGlobal("gl_Layer") && !M.getNamedGlobal("rt_array_0")) << S.getText();
}

// The setting may move the plain input alone. An input that asks for the centroid keeps it whether
// the setting is on or off.
TEST(SPVCodegen, SampleShadingMovesInputsToTheSample) {
  for (const bool PerSample : {false, true}) {
    Shader S(ZGLC_SHADERTYPE_Fragment);
    // Set before compile(), which hands Data to the builder.
    S.Data.EnableSampleShading = PerSample;
    ASSERT_TRUE(S.compile(assembleSPIRV(R"(
      OpEntryPoint Fragment %main "main" %plain %centroid %colour
      OpDecorate %plain Location 0
      OpDecorate %centroid Location 1
      OpDecorate %centroid Centroid
      OpDecorate %colour Location 0
      %void = OpTypeVoid
      %to_void = OpTypeFunction %void
      %float = OpTypeFloat 32
      %PIn = OpTypePointer Input %float
      %POut = OpTypePointer Output %float
      %plain = OpVariable %PIn Input
      %centroid = OpVariable %PIn Input
      %colour = OpVariable %POut Output
      %main = OpFunction %void None %to_void
      %begin = OpLabel
      %a = OpLoad %float %plain
      %b = OpLoad %float %centroid
      %sum = OpFAdd %float %a %b
      OpStore %colour %sum
      OpReturn
      OpFunctionEnd)")))
        << S.Log;
    // Filled in the order of the module's list of inputs. The comparison relies on %plain being
    // before %centroid there.
    std::vector<uint32_t> Modes;
    for (const MDNode *Node :
         S.Builder->getModule()->getNamedMetadata("zgpu.symbols.input")->operands()) {
      zgpu::ZGPUSymbolInfo Info;
      zgpu::ZGPUSymbolInfo::readFromMDNode(Node, Info);
      // The shift binds more tightly than the mask, so this takes the four bits that begin at
      // Interpolation.
      Modes.push_back(Info.LocationWord >> zgpu::LocationField::Interpolation & 15);
    }
    EXPECT_EQ(Modes, (std::vector<uint32_t>{PerSample ? InterpolationMode::SmoothSample
                                                      : InterpolationMode::Smooth,
                                            InterpolationMode::SmoothCentroid}));
  }
}

// Checks how an index into nested arrays becomes one element number, which counts within the
// variable and leaves out its location: %matrices begins at location 6, but its elements are
// numbered from 0. The first index of each access chain picks the vertex and has no part in the
// number.
TEST(SPVCodegen, MeshOutputsAreCountedAsTheyLieInMemory) {
  Shader S(ZGLC_SHADERTYPE_Mesh);
  ASSERT_TRUE(S.compile(assembleSPIRV(R"(
    OpEntryPoint MeshEXT %main "main" %numbers %matrices
    OpExecutionMode %main 17 1 1 1
    OpExecutionMode %main 26 3
    OpExecutionMode %main 5270 1
    OpExecutionMode %main 5298
    OpDecorate %numbers Location 0
    OpDecorate %matrices Location 6
    %void = OpTypeVoid
    %to_void = OpTypeFunction %void
    %float = OpTypeFloat 32
    %vec2 = OpTypeVector %float 2
    %mat2 = OpTypeMatrix %vec2 2
    %uint = OpTypeInt 32 0
    %0 = OpConstant %uint 0
    %1 = OpConstant %uint 1
    %2 = OpConstant %uint 2
    %3 = OpConstant %uint 3
    %Three = OpTypeArray %float %3
    %Numbers = OpTypeArray %Three %2
    %Matrices = OpTypeArray %mat2 %2
    %VertexNumbers = OpTypeArray %Numbers %3
    %VertexMatrices = OpTypeArray %Matrices %3
    %PNumbers = OpTypePointer Output %VertexNumbers
    %PMatrices = OpTypePointer Output %VertexMatrices
    %PFloat = OpTypePointer Output %float
    %PMat2 = OpTypePointer Output %mat2
    %f1 = OpConstant %float 1.0
    %f2 = OpConstant %float 2.0
    %column = OpConstantComposite %vec2 %f1 %f2
    %matrix = OpConstantComposite %mat2 %column %column
    %numbers = OpVariable %PNumbers Output
    %matrices = OpVariable %PMatrices Output
    %main = OpFunction %void None %to_void
    %begin = OpLabel
    OpSetMeshOutputsEXT %3 %1
    %number = OpAccessChain %PFloat %numbers %0 %1 %0
    OpStore %number %f1
    %second = OpAccessChain %PMat2 %matrices %0 %1
    OpStore %second %matrix
    %part = OpAccessChain %PFloat %matrices %0 %1 %0 %1
    OpStore %part %f1
    OpReturn
    OpFunctionEnd)")))
      << S.Log;
  // The element and the component become constants only by folding, and the casts below insist on
  // constants.
  S.optimize();
  std::vector<std::pair<uint64_t, uint64_t>> Places; // element and component
  for (Instruction &I : instructions(*S.Builder->getModule()->getFunction("main")))
    if (auto *Call = dyn_cast<CallInst>(&I);
        Call && Call->getCalledFunction()->getName().startswith("llvm.zgpu.set.mesh.attr"))
      Places.emplace_back(cast<ConstantInt>(Call->getArgOperand(3))->getZExtValue(),
                          cast<ConstantInt>(Call->getArgOperand(4))->getZExtValue());
  // The single number is at [1][0] in arrays of three, so 1 * 3 + 0 = 3, component 0. The second
  // matrix begins at 1 * 2 = 2 and is written whole: its first column is element 2, its second
  // element 3, each with two components. Last comes the second component of its first column, 2
  // and 1 again. The order is that of the instructions.
  const std::vector<std::pair<uint64_t, uint64_t>> Expected = {{3, 0}, {2, 0}, {2, 1},
                                                               {3, 0}, {3, 1}, {2, 1}};
  EXPECT_EQ(Places, Expected) << S.getText();
}

// Each case is valid but for one thing, and the compile has to end with a message about it instead
// of an assertion or a crash. The shared declarations come first, so a case can collide with them
// on purpose: one declares %uint again, another gives a sum the name %out.
TEST(SPVCodegen, RefusesWhatCannotBe) {
  struct {
    // Message is a part of the log. Where it is an opcode in parentheses, that is the instruction
    // that was refused; "(Op" alone leaves open which one. The sizes are chosen with care:
    // 268435456 integers take 1073741824 bytes, which an array may have, so the copy is refused
    // and not the type. The three nested arrays of 4294967295 would need about 2 to the power of
    // 98 bytes, more than 64 bits can count, so a size that wrapped round could slip below the
    // limit.
    const char *Globals, *Body, *Message;
  } const Cases[] = {
      {"%S = OpTypeStruct %S", "%x = OpUndef %S", "(OpTypeStruct)"},
      {"%A = OpTypeArray %uint %none", "%x = OpUndef %A", "(OpTypeArray)"},
      {"%A = OpTypeArray %uint %-1\n%B = OpTypeArray %A %-1\n%C = OpTypeArray %B %-1",
       "%x = OpUndef %C", "The shader is too large: an array has more than 2147483648 bytes"},
      {"%n = OpConstant %uint 268435456\n%A = OpTypeArray %uint %n\n%zeros = OpConstantNull %A",
       "%x = OpCompositeInsert %A %1 %zeros 5", "it copies a value with more than"},
      {"%n = OpConstant %uint 268435456\n%A = OpTypeArray %uint %n\n%zeros = OpConstantNull %A\n"
       "%S = OpTypeStruct %A %uint",
       "%x = OpCompositeConstruct %S %zeros %1", "it copies a value with more than"},
      {"%v = OpTypeVector %vec2 2", "%x = OpUndef %v", "(OpTypeVector)"},
      {"%uint = OpTypeInt 32 0", "%x = OpUndef %uint", "(OpTypeInt)"},
      {"", "%x = OpIAdd %uint %1 %nothing", "(OpIAdd)"},
      {"", "%x = OpIAdd %uint %1", "(OpIAdd)"},
      {"", "%x = OpUDiv %float %f1 %f2", "(OpUDiv)"},
      {"%true = OpConstantTrue %bool", "%x = OpSelect %uint %true %f1 %1", "(OpSelect)"},
      {"", "%x = OpLoad %uint %1", "(OpLoad)"},
      {"", "%x = OpCompositeExtract %uint %1 9 9 9", "(OpCompositeExtract)"},
      {"", "%x = OpAccessChain %PWord %out %7 %0", "(OpAccessChain)"},
      {"", "%x = OpAccessChain %PWord %out %0 %0 %0 %0", "(OpAccessChain)"},
      {"", "%x = OpFunctionCall %void %uint", "no function has the id"},
      {"", "%x = OpPhi %uint %1 %nowhere", "(Op"},
      {"", "%x = OpPhi %void", "a phi has no value"},
      {"%PLocal = OpTypePointer Function %uint", "%x = OpVariable %PLocal Function %f1",
       "has another type"},
      {"%true = OpConstantTrue %bool",
       "%p = OpAccessChain %PWord %out %0 %0\nOpSelectionMerge %end None\n"
       "OpBranchConditional %true %then %end\n%then = OpLabel\n%x = OpLoad %uint %p\n"
       "OpBranch %end\n%end = OpLabel\nOpStore %p %x",
       "isn't always defined"},
      {"", "OpBranch %nowhere", "(Op"},
      {"%glsl = OpExtInstImport \"GLSL.std.450\"", "%x = OpExtInst %float %glsl 50 %f1 %f2",
       "lacks an operand"},
      {"%glsl = OpExtInstImport \"GLSL.std.450\"", "%x = OpExtInst %uint %glsl 48 %0 %0",
       "needs a float"},
      {"%glsl = OpExtInstImport \"GLSL.std.450\"", "%x = OpExtInst %float %glsl 46 %f1 %f2 %1",
       "needs a float"},
      {"%glsl = OpExtInstImport \"GLSL.std.450\"\n%c = OpConstantComposite %vec2 %f1 %f1",
       "%x = OpExtInst %vec2 %glsl 34 %c", "only square matrices"},
      {"", "%x = OpFUnordLessThan %float %f1 %f2", "gives another kind of numbers"},
      {"", "%x = OpIsInf %bool %1", "is for another kind of numbers"},
      {"%Pair = OpTypeStruct %uint %float", "%x = OpIAddCarry %Pair %1 %2", "gives two numbers"},
      {"%c = OpConstantComposite %vec2 %f1 %f1", "%x = OpCompositeExtract %uint %c 0",
       "the result is of another kind"},
      {"%m = OpTypeMatrix %vec2 2\n%c = OpConstantNull %m", "%x = OpVectorExtractDynamic %m %c %0",
       "only a vector has components"},
      {"", "%x = OpVectorInsertDynamic %vec2 %f1 %f2 %0", "a component of another type"},
      {"", "%x = OpQuantizeToF16 %float %1", "another type than its operand"},
      {"%Pair = OpTypeStruct %uint %uint\n%c = OpSpecConstantOp %Pair 113 %1",
       "%x = OpCompositeExtract %uint %c 1", "the instruction says that it has parts"},
      {"%true = OpConstantTrue %bool", "%x = OpBitcast %uint %true", "a truth value has no bits"},
      {"%ulong = OpTypeInt 64 0", "%x = OpConvertPtrToU %ulong %1", "only a pointer is one"},
      {"%image = OpTypeImage %float 1 0 0 0 1 0\n%texture = OpTypeSampledImage %image\n"
       "%PTexture = OpTypePointer UniformConstant %texture\n"
       "%t = OpVariable %PTexture UniformConstant\n%vec4 = OpTypeVector %float 4\n"
       "%c = OpConstantComposite %vec2 %f1 %f1",
       "%x = OpLoad %texture %t\n%y = OpImageSampleImplicitLod %vec4 %x %c 0x80 %f1",
       "no lowest level"},
      {"%image = OpTypeImage %float 1 0 0 0 1 0\n%texture = OpTypeSampledImage %image\n"
       "%PTexture = OpTypePointer UniformConstant %texture\n"
       "%t = OpVariable %PTexture UniformConstant\n%vec4 = OpTypeVector %float 4\n"
       "%two = OpConstant %uint 2\n%pair = OpTypeArray %float %two\n"
       "%c = OpConstantComposite %pair %f1 %f1",
       "%x = OpLoad %texture %t\n%y = OpImageSampleImplicitLod %vec4 %x %c",
       "a place in an image is a number or a vector"},
      {"%image = OpTypeImage %float 1 0 0 0 1 0\n%texture = OpTypeSampledImage %image",
       "%x = OpSampledImage %texture %1 %2", "consists of both"},
      {"%image = OpTypeImage %float 1 0 0 0 2 1\n%PImage = OpTypePointer UniformConstant %image\n"
       "%i = OpVariable %PImage UniformConstant\n%c = OpConstantComposite %vec2 %f1 %f1",
       "%x = OpLoad %image %i\nOpImageWrite %x %c %1", "texels of another kind"},
      {"%glsl = OpExtInstImport \"GLSL.std.450\"\nOpDecorate %in Location 0\n"
       "%PInput = OpTypePointer Input %float\n"
       "%in = OpVariable %PInput Input",
       "%x = OpExtInst %float %glsl 78 %in %f1", "an offset in a pixel has two floats"},
      {"", "%x = OpCopyLogical %float %1", "OpCopyLogical with different types"},
      {"OpMemberDecorate %Placed 0 Offset 4\nOpMemberDecorate %Placed 1 Offset 16\n"
       "%Placed = OpTypeStruct %uint %vec2\n%Plain = OpTypeStruct %uint %uint\n"
       "%c = OpConstantNull %Placed",
       "%x = OpCopyLogical %Plain %c", "OpCopyLogical with different types"},
      {"%glsl = OpExtInstImport \"GLSL.std.450\"\n%PLocal = OpTypePointer Function %vec2",
       "%p = OpVariable %PLocal Function\n%x = OpExtInst %float %glsl 35 %f1 %p",
       "the second result is of another kind"},
      {"%c = OpConstantComposite %vec2 %f1 %f1", "%x = OpExpectKHR %vec2 %c %f1",
       "a value of another type is expected"},
      {"OpDecorate %Rows Block\nOpMemberDecorate %Rows 0 Offset 0\nOpMemberDecorate %Rows 0 "
       "RowMajor\n"
       "OpMemberDecorate %Rows 0 MatrixStride 16\n%mat = OpTypeMatrix %vec2 2\n"
       "%Rows = OpTypeStruct %mat\n%PRows = OpTypePointer StorageBuffer %Rows\n"
       "%rows = OpVariable %PRows StorageBuffer\n%PColumn = OpTypePointer StorageBuffer %vec2\n"
       "%PKept = OpTypePointer Function %PColumn",
       "%kept = OpVariable %PKept Function\n%p = OpAccessChain %PColumn %rows %0 %1\n"
       "OpStore %kept %p",
       "a column of a row-major matrix"},
      {"OpDecorate %cull BuiltIn CullPrimitiveEXT\n%true = OpConstantTrue %bool\n"
       "%PBool = OpTypePointer Output %bool\n%cull = OpVariable %PBool Output",
       "OpStore %cull %true", "a built-in variable that the stage doesn't have"},
      {"OpDecorate %id BuiltIn LocalInvocationId\n%PInput = OpTypePointer Input %uint\n"
       "%id = OpVariable %PInput Input",
       "%x = OpLoad %uint %id", "a built-in variable has another type"},
      {"OpDecorate %id BuiltIn 64\n%PInput = OpTypePointer Input %uint\n"
       "%id = OpVariable %PInput Input",
       "%x = OpLoad %uint %id", "Built-in variable 64 not supported"},
      {"OpTypeForwardPointer %PNodes PhysicalStorageBuffer\n%Node = OpTypeStruct %PNodes\n"
       "%Nodes = OpTypeRuntimeArray %Node\n%PNodes = OpTypePointer PhysicalStorageBuffer %Nodes\n"
       "%PKept = OpTypePointer Function %PNodes",
       "%kept = OpVariable %PKept Function", "an announced pointer leads to a structure"},
      {"%none = OpConstantNull %void", "%x = OpIAdd %uint %none %1", "a constant of no type"},
      {"", "%p = OpAccessChain %PWord %out %0 %0\n%x = OpAtomicIAdd %uint %p %1 %0 %f1",
       "another type than memory has"},
      {"", "%x = OpReadClockKHR %float %1", "gives another kind of value"},
      {"", "OpEmitVertex", "only geometry shaders emit vertices"},
      {"%image = OpTypeImage %float 1 0 0 0 1 0\n%c = OpConstantComposite %image",
       "%x = OpCopyObject %image %c", "only a composite has constituents"},
      {"", "%out = OpFAdd %float %f1 %f1", "an id is defined twice"},
      {"%c = OpConstantComposite %vec3 %f1 %f1 %f1\n"
       "%PPhysical = OpTypePointer PhysicalStorageBuffer %uint",
       "%x = OpConvertUToPtr %PPhysical %c", "an address has 64 bits"},
      {"", "%x = OpGroupNonUniformBroadcastFirst %PWord %3 %1", "that it has an address"},
      {"%Matrix = OpTypeCooperativeMatrixKHR %uint %3 %7 %7 %2",
       "%x = OpGroupNonUniformBroadcastFirst %Matrix %3 %1", "no cooperative matrix"},
      {"%image = OpTypeImage %float 1 0 0 0 1 0\n%texture = OpTypeSampledImage %image\n"
       "%PTexture = OpTypePointer UniformConstant %texture\n"
       "%t = OpVariable %PTexture UniformConstant\n%vec4 = OpTypeVector %float 4\n"
       "%c = OpConstantComposite %vec2 %f1 %f1\n%ivec2 = OpTypeVector %int 2\n"
       "%Offsets = OpTypeArray %ivec2 %2\n%offsets = OpConstantNull %Offsets",
       "%x = OpLoad %texture %t\n%y = OpImageGather %vec4 %x %c %0 0x20 %offsets",
       "each of four texels has two offsets"},
  };
  for (const auto &Case : Cases) {
    Shader S;
    // Not an assertion that ends the test, so all cases are tried in one run.
    EXPECT_FALSE(S.compile(makeModule(Case.Globals, Case.Body))) << Case.Globals << Case.Body;
    // Without this a case could pass because something else in it is refused, such as a mistake in
    // its own assembly.
    EXPECT_NE(S.Log.find(Case.Message), std::string::npos) << Case.Globals << Case.Body << S.Log;
  }
}

/// As they have positions.
TEST(SPVCodegen, VerticesHaveNoSubgroups) {
  // Inputs of a geometry shader are arrays with an element for each vertex where they belong to
  // vertices. The subgroup's size is a single number, so an array of three has the wrong type. The
  // body doesn't read %sizes: declaring it has to be enough for the refusal.
  Shader S(ZGLC_SHADERTYPE_Geometry);
  EXPECT_FALSE(S.compile(assembleSPIRV(R"(
    OpEntryPoint Geometry %main "main" %sizes
    OpExecutionMode %main 22
    OpDecorate %sizes BuiltIn SubgroupSize
    %void = OpTypeVoid
    %to_void = OpTypeFunction %void
    %uint = OpTypeInt 32 0
    %three = OpConstant %uint 3
    %Sizes = OpTypeArray %uint %three
    %PSizes = OpTypePointer Input %Sizes
    %sizes = OpVariable %PSizes Input
    %main = OpFunction %void None %to_void
    %begin = OpLabel
    OpReturn
    OpFunctionEnd)")));
  EXPECT_NE(S.Log.find("a built-in variable has another type"), std::string::npos) << S.Log;
}

// Builds a chain of 300 structures, %T0 to %T299, each with the one before as its member. That is
// beyond the limit of 255, and the message has to name the depth. The size can't be the reason:
// all of them have the 4 bytes of the one integer inside.
TEST(SPVCodegen, NamesTheDepthOfTypes) {
  std::string Types = "%T0 = OpTypeStruct %uint\n";
  for (unsigned I = 1; I != 300; ++I)
    Types += "%T" + std::to_string(I) + " = OpTypeStruct %T" + std::to_string(I - 1) + "\n";
  Shader S;
  // Uses the outermost type, whose depth is the greatest.
  EXPECT_FALSE(S.compile(makeModule(Types, "%x = OpUndef %T299")));
  EXPECT_NE(S.Log.find("too large: more than 255 types are nested"), std::string::npos) << S.Log;
}

/// Each structure holds the one before it twice, so 20 of them have a million members.
TEST(SPVCodegen, DoesNotCountAMillionMembers) {
  // Only the outermost structure is a block; the others are reached through it.
  std::string Types = "OpDecorate %S19 Block\n";
  for (unsigned I = 0; I != 20; ++I)
    Types += "OpMemberDecorate %S" + std::to_string(I) + " 0 Offset 0\nOpMemberDecorate %S" +
             std::to_string(I) + " 1 Offset 4\n";
  // %S0 holds two integers and each further one doubles that, so %S19 has 2 to the power of 20,
  // which is 1048576.
  for (unsigned I = 0; I != 20; ++I) {
    // The innermost structure has no predecessor and takes integers instead.
    const std::string Inner = I ? "%S" + std::to_string(I - 1) : "%uint";
    Types += "%S" + std::to_string(I) + " = OpTypeStruct " + Inner + " " + Inner + "\n";
  }
  // A buffer, an output and a private variable are different ways in which a variable of this type
  // can enter the module, and each has to refuse it.
  for (const char *Class : {"StorageBuffer", "Output", "Private"}) {
    Shader S;
    EXPECT_FALSE(S.compile(
        makeModule(Types + "%P = OpTypePointer " + Class + " %S19\n%v = OpVariable %P " + Class,
                   "%x = OpLoad %S19 %v")));
    // Bounds the work and not just the outcome: a refusal that came after a symbol was made for
    // each member would be far above 100. The codegen is still there after the failed compile.
    EXPECT_LT(S.Codegen->getSymbolManager().getAllSymbols().size(), 100u) << S.Log;
  }
}

// One block has 8192 members, well within the limit, so a check of single blocks would let this
// pass. Nine have 73728 together. Eight would have exactly 65536, which isn't more than the limit,
// so nine is the smallest number that must fail.
TEST(SPVCodegen, CountsTheMembersOfAllBlocks) {
  constexpr unsigned Members = 1 << 13, Blocks = 9;
  std::string Types = "OpDecorate %S Block\n%S = OpTypeStruct", Body;
  for (unsigned I = 0; I != Members; ++I)
    Types += " %uint";
  Types += "\n%P = OpTypePointer StorageBuffer %S\n";
  for (unsigned I = 0; I != Blocks; ++I) {
    // All blocks share one type but are variables of their own, so their members count each time.
    // The body names each variable once, so none is left unused.
    Types += "%v" + std::to_string(I) + " = OpVariable %P StorageBuffer\n";
    Body += "%x" + std::to_string(I) + " = OpCopyObject %P %v" + std::to_string(I) + "\n";
  }
  Shader S;
  EXPECT_FALSE(S.compile(makeModule(Types, Body)));
  EXPECT_NE(S.Log.find("its blocks have more than 65536 members"), std::string::npos) << S.Log;
}

// A name of 1025 characters is legal and the compile has to succeed, but no symbol may carry it in
// full. The length of the names that are made instead is left open; they just have to be shorter.
TEST(SPVCodegen, DoesNotRepeatLongNames) {
  Shader S;
  EXPECT_TRUE(S.compile(makeModule("OpName %out \"" + std::string(1025, 'x') + "\"", "write %1")));
  for (const auto &Sym : S.Codegen->getSymbolManager().getAllSymbols())
    EXPECT_LT(Sym->name.size(), 1025u);
}

/// Here 60 hold one another twice, and the innermost ones are empty.
TEST(SPVCodegen, ComparesEqualPartsOfTypesOnce) {
  // The two chains are alike in structure but have different ids, so comparing ids doesn't settle
  // whether they match. Being empty inside keeps their size at zero: with one integer at the
  // bottom, 59 doublings would go far beyond the largest size allowed.
  std::string Types = "%A0 = OpTypeStruct\n%B0 = OpTypeStruct\n";
  for (unsigned I = 1; I != 60; ++I)
    for (const char *Name : {"%A", "%B"}) {
      // Each type names its predecessor twice. A comparison that went into both members each time
      // would visit the innermost pair 2 to the power of 59 times and not come to an end; one that
      // remembers equal pairs needs about 60 steps.
      const std::string Inner = Name + std::to_string(I - 1);
      Types += Name + std::to_string(I) + " = OpTypeStruct " + Inner + " " + Inner + "\n";
    }
  Shader S;
  // OpCopyLogical demands that both types match part by part, so success shows that the comparison
  // was carried out and found them equal. The 60 levels stay below the limit on nesting.
  EXPECT_TRUE(S.compile(makeModule(Types + "%a = OpUndef %A59", "%b = OpCopyLogical %B59 %a")))
      << S.Log;
}

} // namespace
