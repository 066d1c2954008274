// Random functions must return the same after selection as on the host. ZGPU_SELECTION_RUNS sets
// how many modules of each shape are tried (3 by default, 10 functions each), ZGPU_SELECTION_SEED
// where they begin, and ZGPU_SELECTION_STATEMENTS how long the functions are: a short one shows a
// fault best.

#include "Backend/Int64/Passes.h"
#include "Backend/Preparation/Passes.h"
#include "Backend/Selection/Passes.h"
#include "Backend/Target/Description/ZGPUTarget.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/Context.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/Recovery.h"
#include "Optimizer/Generic/PassRunner.h"
#include "RandomIR.h"
#include "SelectedCode.h"
#include "llvm/ADT/StringExtras.h"
#include "llvm/CodeGen/MachineModuleInfo.h"
#include "llvm/CodeGen/Passes.h"
#include "llvm/CodeGen/TargetPassConfig.h"
#include "llvm/ExecutionEngine/MCJIT.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Verifier.h"
#include "llvm/MC/TargetRegistry.h"
#include "llvm/Support/CommandLine.h"
#include "llvm/Support/Host.h"
#include "llvm/Support/TargetSelect.h"
#include "llvm/Transforms/Utils/Cloning.h"
#include "gtest/gtest.h"
#include <random>

using namespace llvm;
using namespace zgpu;

namespace zgpu {
// The option is a global of the compiler. The division test sets it in front of a selection and
// puts the old value back behind it, so that other tests in the same process select with what they
// found.
extern cl::opt<unsigned> EnableIDivAlgo;
}

namespace {

// An unset variable gives Default, and a text that doesn't begin with a number gives 0, because
// atoi does. With ZGPU_SELECTION_RUNS at 0 the loop over modules has no round, and the test passes
// without having tried one.
unsigned getSetting(const char *Name, unsigned Default) {
  const char *Text = getenv(Name);
  return Text ? atoi(Text) : Default;
}

// The stream is a temporary that ends with its statement, so Text is complete when it is returned.
std::string print(const Value &V) {
  std::string Text;
  raw_string_ostream(Text) << V;
  return Text;
}

/// The host's own code for a module.
class HostCode {
public:
  explicit HostCode(const Module &M) {
    // The initializers run once per process, at the first module. They must come before the engine
    // is built, which looks for the host among the registered targets.
    static bool Ready = (InitializeNativeTarget(), InitializeNativeTargetAsmPrinter(), true);
    (void)Ready;
    // The engine takes its module for itself and compiles it for the host. It gets a copy, whose
    // triple and layout can be changed while M keeps those of the GPU.
    std::unique_ptr<Module> Copy = CloneModule(M);
    Copy->setTargetTriple(sys::getProcessTriple());
    Copy->setDataLayout("");
    std::string Error;
    Engine.reset(EngineBuilder(std::move(Copy)).setErrorStr(&Error).create());
    if (!Engine)
      ADD_FAILURE() << Error;
    // This ends code generation and makes the memory executable. Only then may an address from
    // get() be called.
    Engine->finalizeObject();
  }

  using Signature = uint32_t(uint32_t, uint32_t, uint16_t, uint8_t, uint8_t *);
  // The cast checks nothing, so the function of this name must have just these parameters and this
  // result. The pointer is good as long as the engine lives.
  Signature *get(StringRef Name) {
    return reinterpret_cast<Signature *>(Engine->getFunctionAddress(Name.str()));
  }

private:
  // It owns the machine code that pointers from get() lead to.
  std::unique_ptr<ExecutionEngine> Engine;
};

// A row has two values of 32 bits, one of 16 and one of 8. The rows go to the edges of each width:
// zero, all bits, only the sign bit (0x80000000, 0x80), the largest signed numbers (0x7FFF, 0x7F),
// and small negative ones, as 0xFFFFFF9C is -100.
constexpr uint64_t Inputs[][4] = {{0, 0, 0, 0},
                                  {1, 2, 3, 4},
                                  {0xFFFFFFFF, 0x80000000, 0xFFFF, 0xFF},
                                  {0x12345678, 0x9ABCDEF0, 0x8001, 0x80},
                                  {100, 0xFFFFFF9C, 300, 200},
                                  {0x7FFFFFFF, 0x00010000, 0x7FFF, 0x7F}};

/// How a module gets to its machine code.
enum Path {
  // Only the passes that select() adds on each path. Graphics has the same passes and differs by
  // the language in the module.
  Direct,
  Prepared, ///< behind the passes that carry vectors as scalars and literals in constant registers
  Graphics, ///< as a graphics shader, in which dead code is selected, too
  LLVMsPass ///< LLVM's selection pass drives our selector
};

/// A module, and its machine code.
struct SelectedModule {
  // The target machine is made first, because the module takes its layout from it. Functions must
  // be built after this constructor, so that their pointers have the sizes that selection reckons
  // with.
  explicit SelectedModule(LLVMContext &Context, bool Is64 = false, uint32_t Language = 7)
      : M("selected", Context) {
    const std::string Triple = Is64 ? "zgpu_64-mobile-win32" : "zgpu-mobile-win32";
    TargetOptions Options;
    if (Is64)
      Options.MCOptions.ABIName =
          "e-p0:32:32-p1:64:64-p2:64:64-p3:32:32-p4:64:64-f16:16:16-f32:32:32-"
          "i32:32:32-i8:8:8-i16:16:16-n8:16:32-v64:64:64-v96:128:128";
    TM.reset(static_cast<ZGPUTargetMachine *>(
        findZGPUTarget(Triple)->createTargetMachine(Triple, "", "", Options, None)));
    Functions = new MachineModuleInfoWrapperPass(TM.get());
    M.setTargetTriple(Triple);
    M.setDataLayout(TM->createDataLayout());
    // The compiler reads the kind of shader from this global. Its second element is the language:
    // 7 unless the caller says otherwise, and 15 for the graphics shaders of tryModule().
    auto *Lang = ConstantDataVector::get(Context, ArrayRef<uint32_t>({7, Language, 0, 0}));
    new GlobalVariable(M, Lang->getType(), true, GlobalValue::ExternalLinkage, Lang,
                       ShaderLangName);
  }

  // Brings M to machine code, which getCode() then hands out. It adds its passes to the member PM
  // and runs them, so it is meant to be called once for a module, when its functions are complete.
  void select(Path Way = Direct) {
    if (Way == Prepared) {
      // These passes change the IR in a run of their own, which is over before the passes for
      // machine code begin.
      GpuPassManager Preparation;
      Preparation.add(createSplitTableLoads());
      Preparation.add(createZGPUScalarizationPass());
      Preparation.add(createZGPULiteralLoweringPass(TM.get()));
      runPasses(Preparation, M);
    }
    TargetPassConfig *Config = TM->createPassConfig(PM);
    PM.add(Config);
    PM.add(Functions);
    // The passes are added here one by one and not by the configuration, so it must be told by
    // hand that its set-up is over.
    Config->setInitialized();
    PM.add(createSelectableTypes());
    PM.add(createZGPUEmulatePass());
    if (Way == LLVMsPass) {
      // The flag makes LLVM's selection pass ask the target for a fast selector, which is how this
      // path comes to the same selector as the others.
      TM->setFastISel(true);
      PM.add(createZGPUISelDag(*TM));
    } else {
      PM.add(createZGPUISel());
    }
    // Malformed machine code is reported here, under the name "selection", and doesn't have to
    // show as a wrong result.
    PM.add(createMachineVerifierPass("selection"));
    runPasses(PM, M);
  }
  // F must have a body, and select() must have run: the machine function is taken without a look
  // at whether there is one.
  const MachineFunction &getCode(const Function &F) {
    return *Functions->getMMI().getMachineFunction(F);
  }

  Module M;
  // Members go in reverse order, so PM and its passes are gone before the target machine and the
  // module that they refer to.
  std::unique_ptr<ZGPUTargetMachine> TM;
  GpuPassManager PM;
  // PM gets this pass in select(). As PM is a member, too, the machine functions are still there
  // after the run.
  MachineModuleInfoWrapperPass *Functions;
};

/// Where a graphics shader finds what other functions get as arguments.
constexpr unsigned ArgumentOffset = 160, ResultOffset = 200, BufferSize = 208;

/// Graphics shaders have neither arguments nor results. This one uses memory instead.
void useMemoryForArguments(Function &F, uint64_t Buffer) {
  IRBuilder<> B(F.getContext());
  auto GetPointer = [&](Type *Ty, unsigned Offset) {
    return ConstantExpr::getIntToPtr(B.getInt64(Buffer + Offset), Ty->getPointerTo(1));
  };
  // The type of a function can't change, so a new one without parameters takes over the name and
  // the blocks. The name matters: tryModule() finds the host's function by it.
  Function *Shader =
      Function::Create(FunctionType::get(B.getVoidTy(), false), F.getLinkage(), "", F.getParent());
  Shader->takeName(&F);
  Shader->getBasicBlockList().splice(Shader->begin(), F.getBasicBlockList());
  // The loads stand at the top of the entry block, in front of whatever uses an argument.
  B.SetInsertPoint(&*Shader->getEntryBlock().getFirstInsertionPt());
  for (Argument &A : F.args()) {
    // The pointer becomes the constant Buffer + 80. tryModule() passes Address - 80 as Buffer, so
    // this is Address, and the host gets &ExpectedBytes[80] to match. Functions can thus reach
    // bytes on both sides of their pointer.
    Value *V = GetPointer(B.getInt8Ty(), 80);
    if (!A.getType()->isPointerTy())
      V = B.CreateLoad(A.getType(), GetPointer(A.getType(), ArgumentOffset + 8 * A.getArgNo()));
    A.replaceAllUsesWith(V);
  }
  for (BasicBlock &Block : *Shader)
    if (auto *Return = dyn_cast<ReturnInst>(Block.getTerminator())) {
      // The result goes to ResultOffset, where tryModule() fetches it, and the shader returns
      // nothing.
      B.SetInsertPoint(Return);
      B.CreateStore(Return->getReturnValue(), GetPointer(B.getInt32Ty(), ResultOffset));
      B.CreateRetVoid();
      Return->eraseFromParent();
    }
  // F can go only now: its blocks have moved, and nothing uses its arguments any more.
  F.eraseFromParent();
}

/// Selects random functions and compares their results. Returns what went wrong.
std::string tryModule(RandomIRShape Shape, Path Way) {
  constexpr unsigned NumFunctions = 10;
  LLVMContext Context;
  ThreadContextScope Thread(Context);
  std::string Problem;
  std::vector<std::string> Texts;
  // Problem and Texts live outside the protected part. When a check of the compiler ends it early,
  // the IR built so far can still be shown.
  std::optional<std::string> FailedCheck = runProtected([&] {
    // Half of the modules have addresses of 64 bits.
    const bool Is64 = Shape.Seed / 1000 % 2;
    const bool IsGraphics = Way == Graphics;
    SelectedModule Selected(Context, Is64, IsGraphics ? 15 : 7);
    Module &M = Selected.M;
    // The seed rises by one for each function, so a module that begins at 3000 uses 3000 to 3009.
    // The text is kept now because the passes change the IR later.
    for (unsigned I = 0; I != NumFunctions; ++I, ++Shape.Seed)
      Texts.push_back(print(*buildRandomIR(M, Shape)));
    std::string Text;
    raw_string_ostream Stream(Text);
    // The assertion leaves only the lambda. The test has failed then, though the returned Problem
    // is empty.
    ASSERT_FALSE(llvm::verifyModule(M, &Stream)) << Stream.str();
    // The host's code must be made before the arguments go to memory and before selection, as both
    // change M.
    HostCode Host(M);
    // The buffer lies where the low word of its address wraps.
    const uint64_t Address = Is64 ? 0x12FFFFFFF0 : 0x1000;
    if (IsGraphics)
      for (Function &F : make_early_inc_range(M))
        if (!F.isDeclaration() && !F.arg_empty())
          useMemoryForArguments(F, Address - 80);

    Selected.select(Way);

    // Counts functions with a body, and so finds the IR in Texts. That also holds for graphics
    // shaders: they are appended to the module in the order of the functions they replace.
    unsigned Number = 0;
    for (Function &F : M) {
      if (F.isDeclaration())
        continue;
      SelectedCode Code(Selected.getCode(F));
      for (const auto &In : Inputs) {
        // Only the lowest byte of a byte's register is known.
        const uint64_t Registers[] = {In[0], In[1], In[2], In[3] | 0xA500, Address};
        std::array<uint8_t, BufferSize> Bytes, ExpectedBytes;
        // As 37 is odd, the 208 bytes all differ, and a load from a wrong place gets a wrong
        // value. Both buffers begin alike.
        for (unsigned I = 0; I != Bytes.size(); ++I)
          Bytes[I] = ExpectedBytes[I] = 37 * I + 100;
        for (unsigned I = 0; I != 4; ++I)
          memcpy(&Bytes[ArgumentOffset + 8 * I], &Registers[I], 8);
        // The bytes are new for each input, so they are mapped again. With 64 bits the pointer is
        // 0x12FFFFFFF0, and its low word wraps 16 bytes further on, within the buffer.
        Code.mapGlobalMemory(Address - 80, Bytes);
        const uint32_t Expected =
            Host.get(F.getName())(In[0], In[1], In[2], In[3], &ExpectedBytes[80]);
        uint32_t Result = Code.run(Registers);
        if (IsGraphics)
          memcpy(&Result, &Bytes[ResultOffset], 4);
        // Only the 160 bytes in front of the arguments are compared. Those behind hold arguments
        // and the result, which the host's buffer doesn't have.
        if (!Code.getProblem().empty() || Result != Expected ||
            !std::equal(&Bytes[0], &Bytes[ArgumentOffset], &ExpectedBytes[0])) {
          Problem = (F.getName() + ": " + Code.getProblem() + " " + Twine(Result) + " instead of " +
                     Twine(Expected) + " for " + Twine(In[0]) + ", " + Twine(In[1]) + ", " +
                     Twine(In[2]) + ", " + Twine(In[3]) + "\n" + Texts[Number])
                        .str();
          // The machine code is appended to the message. The first difference ends the module.
          raw_string_ostream Stream(Problem);
          Selected.getCode(F).print(Stream);
          return;
        }
      }
      ++Number;
    }
  });
  // A failed check doesn't say which function it was in, so the IR of all that were built goes
  // with it.
  return FailedCheck ? *FailedCheck + "\n" + join(Texts, "\n") : Problem;
}

struct Case {
  const char *Name;
  RandomIRShape Shape;
  Path Way = Direct;
};

class Selection : public testing::TestWithParam<Case> {};

TEST_P(Selection, ComputesWhatTheHostDoes) {
  const unsigned Runs = getSetting("ZGPU_SELECTION_RUNS", 3);
  const unsigned First = getSetting("ZGPU_SELECTION_SEED", 1);
  for (unsigned Run = 0; Run != Runs; ++Run) {
    RandomIRShape Shape = GetParam().Shape;
    // Modules begin 1000 apart, so their 10 functions share no seed. The thousands also choose the
    // size of addresses: 1000 and 3000 have 64 bits, 2000 has 32.
    Shape.Seed = uint64_t(First + Run) * 1000;
    Shape.Statements = getSetting("ZGPU_SELECTION_STATEMENTS", Shape.Statements);
    const std::string Problem = tryModule(Shape, GetParam().Way);
    // The number in the message is what ZGPU_SELECTION_SEED needs to begin with this module again.
    ASSERT_TRUE(Problem.empty()) << "seed " << First + Run << ", " << Problem;
  }
}

//===----------------------------------------------------------------------===//
// Divisions
//===----------------------------------------------------------------------===//

struct Division {
  unsigned Bits;
  Instruction::BinaryOps Opcode;
  unsigned Algorithm;
};

/// What a quotient or remainder must be; nothing for what isn't defined.
std::optional<uint64_t> divide(const Division &D, uint32_t A, uint32_t B) {
  const APInt X(D.Bits, A), Y(D.Bits, B);
  // Left out are zero as divisor and the smallest signed number by -1, which overflows: for 8 bits
  // 0x80 by 0xFF, whatever the opcode.
  if (!Y || (X.isMinSignedValue() && Y.isAllOnes()))
    return std::nullopt;
  switch (D.Opcode) {
  case Instruction::UDiv:
    // Results are widened with zeros, signed ones, too: -7 / 2 in 8 bits is -3, given as 253. The
    // caller therefore masks what the machine code returns.
    return X.udiv(Y).getZExtValue();
  case Instruction::SDiv:
    return X.sdiv(Y).getZExtValue();
  case Instruction::URem:
    return X.urem(Y).getZExtValue();
  default:
    return X.srem(Y).getZExtValue();
  }
}

TEST(SelectionOfDivisions, AreExact) {
  const unsigned Count = getSetting("ZGPU_DIVISION_PAIRS", 2000);
  for (unsigned Algorithm : {1, 0})
    for (unsigned Bits : {8, 16, 32})
      for (auto Opcode :
           {Instruction::UDiv, Instruction::SDiv, Instruction::URem, Instruction::SRem}) {
        const Division D{Bits, Opcode, Algorithm};
        LLVMContext Context;
        ThreadContextScope Thread(Context);
        const unsigned Before = EnableIDivAlgo;
        EnableIDivAlgo = Algorithm;
        SelectedModule Selected(Context);
        Type *Ty = Type::getIntNTy(Context, Bits);
        auto *F = Function::Create(FunctionType::get(Ty, {Ty, Ty}, false),
                                   GlobalValue::ExternalLinkage, "f", Selected.M);
        IRBuilder<> B(BasicBlock::Create(Context, "", F));
        B.CreateRet(B.CreateBinOp(Opcode, F->getArg(0), F->getArg(1)));
        Selected.select();
        // The option matters while code is made. What follows only runs that code.
        EnableIDivAlgo = Before;
        SelectedCode Code(Selected.getCode(*F));

        // The seed is fixed for each width, so a failing pair comes again in the next run.
        std::mt19937 Random(Bits);
        const uint32_t Mask = maxUIntN(Bits);
        for (unsigned I = 0; I != Count; ++I) {
          // Numbers of all sizes, and neighbours of multiples.
          uint32_t Y = (Random() & Mask) >> Random() % Bits,
                   X = (Random() & Mask) >> Random() % Bits;
          // X lands on a multiple of Y or next to it, where a quotient that is off by one shows.
          // With Y = 7 and X % 1000 = 12 it is 83, 84 or 85.
          if (I % 3 == 0)
            X = (Y * (X % 1000) + Random() % 3 - 1) & Mask;
          // Each second divisor is negated within the width: 5 becomes 251 in 8 bits, which is -5
          // when signed and a large number when not.
          if (I % 2)
            Y = -Y & Mask;
          if (std::optional<uint64_t> Expected = divide(D, X, Y))
            ASSERT_EQ(Code.run({X, Y}) & Mask, *Expected)
                << Instruction::getOpcodeName(Opcode) << " i" << Bits << " " << X << ", " << Y
                << ", algorithm " << Algorithm << " " << Code.getProblem();
        }
      }
}

// The seeds of 0 stand for nothing, as the test sets its own. The names become part of the test
// names, so one shape can be run by a filter.
INSTANTIATE_TEST_SUITE_P(Random, Selection,
                         testing::Values(Case{"Plain", {}}, Case{"Optimized", {0, 25, false, true}},
                                         Case{"Odd", {0, 15, true, false}},
                                         Case{"OddOptimized", {0, 15, true, true}},
                                         Case{"Prepared", {0, 25, false, true}, Prepared},
                                         Case{"OddPrepared", {0, 15, true, false}, Prepared},
                                         Case{"Graphics", {}, Graphics},
                                         Case{"OddGraphics", {0, 15, true, false}, Graphics},
                                         Case{"WithLLVMsPass", {}, LLVMsPass}),
                         [](const auto &Info) { return std::string(Info.param.Name); });

} // namespace
