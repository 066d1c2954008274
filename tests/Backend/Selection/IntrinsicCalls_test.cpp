// Every intrinsic of the catalogue, called with operands of all kinds: it becomes code, or it is
// refused by a message. ZGPU_INTRINSIC_RUNS sets how many calls of each one are tried (1 by
// default), ZGPU_INTRINSIC_SEED where they begin, ZGPU_INTRINSIC_NAME takes a single one, and
// ZGPU_INTRINSIC_LOG=1 prints each result.

#include "Backend/Machine/PreRAVerifier.h"
#include "Foundation/Chips.h"
#include "Foundation/Context.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/TargetTriple.h"
#include "zcc/LoadLLC.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/IRBuilder.h"
#include "gtest/gtest.h"
#include <random>

using namespace llvm;

namespace zgpu {
namespace {

// A variable that is set but holds no number counts as 0, because atoi returns that. For the
// number of runs it means that nothing is called.
unsigned getSetting(const char *Name, unsigned Default) {
  const char *Text = getenv(Name);
  return Text ? atoi(Text) : Default;
}

/// The first chip of each generation.
constexpr StringLiteral Chips[] = {"p110v1", "p210v1", "p310v1", "n100v1", "o100v1", "q100v1"};

/// A kernel with one call.
class CallingKernel {
public:
  // Builds the whole kernel at once: two global pointers, the first for loads and the second for
  // stores, and an integer that serves as an unknown operand.
  CallingKernel(unsigned ID, unsigned Seed) : M("call", Context), Builder(Context), Random(Seed) {
    ext(Context);
    M.setDataLayout("e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-"
                    "v64:64:64");
    auto *Lang = ConstantDataVector::get(Context, ArrayRef<uint32_t>({7, 7, 0, 0}));
    new GlobalVariable(M, Lang->getType(), true, GlobalValue::ExternalLinkage, Lang,
                       ShaderLangName);
    Type *Int = Builder.getInt32Ty(), *Pointer = PointerType::get(Int, 1);
    auto *Ty = FunctionType::get(Builder.getVoidTy(), {Pointer, Pointer, Int}, false);
    F = Function::Create(Ty, GlobalValue::ExternalLinkage, "k", M);
    F->addFnAttr("kernel");
    M.getOrInsertNamedMetadata("opencl.kernels")
        ->addOperand(MDNode::get(Context, ValueAsMetadata::get(F)));
    Builder.SetInsertPoint(BasicBlock::Create(Context, "entry", F));
    // If no call can be made, the block stays without a terminator, so hasCall has to be asked
    // before the module is compiled or the call printed.
    if (addCall(ID))
      Builder.CreateRetVoid();
  }

  bool hasCall() const { return Call; }
  std::string getCallText() const {
    std::string Text;
    // The temporary stream is gone at the end of this statement, so Text is complete when it is
    // returned. Call must not be null here.
    raw_string_ostream(Text) << *Call;
    return Text;
  }
  void print() { M.print(errs(), nullptr); }
  LlcResult compile(StringRef Chip, std::string &Messages);

private:
  unsigned choose(unsigned Count) { return Random() % Count; }
  Type *chooseType(char Kind);
  void adaptTypes(unsigned ID, SmallVectorImpl<Type *> &Types);
  Value *makeOperand(Type *Ty);
  Constant *makeNumber(Type *Ty);
  Value *load(Type *Ty);
  void store(Value *V);
  bool addCall(unsigned ID);

  LLVMContext Context;
  Module M;
  IRBuilder<> Builder;
  std::minstd_rand Random;
  Function *F;
  CallInst *Call = nullptr;
  unsigned NextOffset = 0;
  // The initializers from here on draw from Random, so these members must stay declared behind it.
  // Their order also decides what a seed yields.
  const bool MixesTypes = choose(4) == 0;
  // The remainder makes 32 bits twice as likely as the other widths, since both 0 and 3 give index
  // 0. Three of four kernels use scalars, the others vectors of 2 to 4 lanes.
  const unsigned CommonWidth = choose(4) % 3, CommonLanes = choose(4) ? 1 : 2 + choose(3);
  // Ranges from 0 to 8 and is compared with choose(8) in makeOperand: 0 gives no constants, 8
  // makes every operand that isn't a pointer constant.
  const unsigned ConstantsIn8 = choose(9); ///< of eight operands so many are constant
};

/// One that the letter of the catalogue allows. Most calls have the same width everywhere.
Type *CallingKernel::chooseType(char Kind) {
  Type *Ints[] = {Builder.getInt32Ty(), Builder.getInt16Ty(), Builder.getInt8Ty()};
  // Width indexes both arrays. There is no 8-bit float, so half takes that place too.
  Type *Floats[] = {Builder.getFloatTy(), Builder.getHalfTy(), Builder.getHalfTy()};
  const unsigned Width = MixesTypes ? choose(3) : CommonWidth;
  const unsigned Lanes = MixesTypes ? 1 + choose(4) : CommonLanes;
  switch (Kind) {
  case 'p':
  case 'P':
    return PointerType::get(choose(2) ? Ints[Width] : Floats[Width], choose(4) ? 1 : 3);
  case 'v':
  case 'V':
    // This stays a vector even with one element, whereas the kinds below turn into scalars at one
    // lane.
    return FixedVectorType::get(choose(2) ? Ints[Width] : Floats[Width], 1 + choose(4));
  case 'i':
    return Lanes == 1 ? Ints[Width] : FixedVectorType::get(Ints[Width], Lanes);
  default:
    return Lanes == 1 ? Floats[Width] : FixedVectorType::get(Floats[Width], Lanes);
  }
}

/// Names of conversions and of groups say what their types are.
void CallingKernel::adaptTypes(unsigned ID, SmallVectorImpl<Type *> &Types) {
  StringRef Name = Intrinsic::getInfo(ID).Name;
  // What is left of the name is read as three letters for the source, one separator and three
  // letters for the result. With "f32" in front and "i16" at the end, Types[0] becomes i16 and
  // Types[1] float.
  if (Name.consume_front("llvm.tessaly.") && Name.size() == 7 && Types.size() == 2) {
    auto Get = [&](StringRef Text) -> Type * {
      const unsigned Bits = Text.endswith("16") ? 16 : 32;
      return Text[0] != 'f' ? Builder.getIntNTy(Bits)
             : Bits == 16   ? Builder.getHalfTy()
                            : Builder.getFloatTy();
    };
    Types[0] = Get(Name.substr(4));
    Types[1] = Get(Name.take_front(3));
  } else if (Intrinsic::isCreateMapIntrinsic(ID) || Intrinsic::isCombineIntrinsic(ID)) {
    // The signature separates its operands by commas, so two commas mean three elements. The last
    // type is made scalar first, because it becomes the element type of the vector in Types[0].
    const unsigned Count = StringRef(Intrinsic::getInfo(ID).Signature).count(',') + 1;
    Types.back() = Types.back()->getScalarType();
    Types[0] = FixedVectorType::get(Types.back(), Count);
  }
}

Constant *CallingKernel::makeNumber(Type *Ty) {
  static constexpr int Numbers[] = {0, 1, 2, 3, 4, 5, 7, 8, 32, 300, 1024, -1};
  // Half of the draws are limited to 0 to 3, the other half take the full list, so small numbers
  // prevail.
  const int Number = Numbers[choose(choose(2) ? 4 : std::size(Numbers))];
  // Half of the integer vectors get elements of their own, from the first eight numbers. Otherwise
  // the constant is repeated in all lanes. Floats get half the number, such as 150.0 for 300.
  if (Ty->isVectorTy() && Ty->isIntOrIntVectorTy() && choose(2)) {
    SmallVector<Constant *, 4> Elements;
    for (unsigned I = 0; I != cast<FixedVectorType>(Ty)->getNumElements(); ++I)
      Elements.push_back(ConstantInt::get(Ty->getScalarType(), Numbers[choose(8)]));
    return ConstantVector::get(Elements);
  }
  return Ty->isFPOrFPVectorTy() ? ConstantFP::get(Ty, Number * 0.5) : ConstantInt::get(Ty, Number);
}

/// A value that the compiler can't know.
Value *CallingKernel::load(Type *Ty) {
  Value *Bytes = Builder.CreateBitCast(F->getArg(0), Builder.getInt8PtrTy(1));
  Value *Place = Builder.CreateConstGEP1_32(Builder.getInt8Ty(), Bytes, NextOffset);
  // Loads and stores advance the same counter by 64 bytes, so the places they use don't coincide.
  NextOffset += 64;
  return Builder.CreateAlignedLoad(Ty, Builder.CreateBitCast(Place, PointerType::get(Ty, 1)),
                                   Align(4));
}

// Gives a result a use that is visible outside the kernel, so that the call can't be dropped for
// having none. An i1 is widened and takes a whole 32-bit word.
void CallingKernel::store(Value *V) {
  Value *Bytes = Builder.CreateBitCast(F->getArg(1), Builder.getInt8PtrTy(1));
  Value *Place = Builder.CreateConstGEP1_32(Builder.getInt8Ty(), Bytes, NextOffset);
  NextOffset += 64;
  if (V->getType()->isIntegerTy(1))
    V = Builder.CreateZExt(V, Builder.getInt32Ty());
  Builder.CreateAlignedStore(V, Builder.CreateBitCast(Place, PointerType::get(V->getType(), 1)),
                             Align(4));
}

/// A constant, an argument of the kernel or a value from memory.
Value *CallingKernel::makeOperand(Type *Ty) {
  if (auto *Pointer = dyn_cast<PointerType>(Ty)) {
    if (Pointer->getAddressSpace() == 1)
      return Builder.CreateBitCast(F->getArg(0), Ty);
    // A private pointer gets a stack slot of its own. Where the pointee has no size or is a
    // struct, a null pointer takes its place.
    if (Pointer->getAddressSpace() == 0) {
      Type *Pointee = Pointer->getNonOpaquePointerElementType();
      return Pointee->isSized() && !Pointee->isStructTy()
                 ? static_cast<Value *>(Builder.CreateAlloca(Pointee))
                 : ConstantPointerNull::get(Pointer);
    }
    // The kernel has no pointer for the remaining address spaces, so its integer argument is used
    // as the address.
    return Builder.CreateIntToPtr(F->getArg(2), Ty);
  }
  if (choose(8) < ConstantsIn8)
    return makeNumber(Ty);
  // A comparison with the integer argument yields an i1 that isn't known at compile time, without
  // loading one from memory.
  if (Ty->isIntegerTy(1))
    return Builder.CreateICmpSLT(load(Builder.getInt32Ty()), F->getArg(2));
  return Ty->isIntegerTy(32) && choose(2) ? F->getArg(2) : load(Ty);
}

bool CallingKernel::addCall(unsigned ID) {
  SmallVector<Type *, 6> Types;
  // One letter stands for one overloaded type, in the order in which getType and getDeclaration
  // take them.
  for (const char *Kind = Intrinsic::getInfo(ID).Kinds; *Kind; ++Kind)
    Types.push_back(chooseType(*Kind));
  adaptTypes(ID, Types);
  FunctionType *Ty = Intrinsic::getType(Context, ID, Types);
  // No operands are made up for variadic or metadata signatures. The function returns before Call
  // is set, which is how hasCall learns of it.
  if (Ty->isVarArg() || any_of(Ty->params(), [](Type *T) { return T->isMetadataTy(); }))
    return false;
  SmallVector<Value *, 12> Operands;
  for (Type *Parameter : Ty->params())
    Operands.push_back(makeOperand(Parameter));
  Call = Builder.CreateCall(Intrinsic::getDeclaration(&M, ID, Types), Operands);
  if (Ty->getReturnType()->isVoidTy())
    return true;
  auto *Struct = dyn_cast<StructType>(Ty->getReturnType());
  // Members of a struct are stored one by one. For other results Struct is null, which ends the
  // loop before its first pass.
  for (unsigned I = 0; Struct && I != Struct->getNumElements(); ++I)
    store(Builder.CreateExtractValue(Call, I));
  if (!Struct && !Ty->getReturnType()->isPointerTy())
    store(Call);
  else if (!Struct)
    store(Builder.CreatePtrToInt(Call, Builder.getInt32Ty()));
  return true;
}

LlcResult CallingKernel::compile(StringRef Chip, std::string &Messages) {
  // The level, 0 to 2, comes from the same generator as the kernel, so the seed settles it as
  // well.
  const uint32_t Id = findChip(Chip)->getChipId(), Level = choose(3);
  M.setTargetTriple(makeTargetTriple(Id, /*Is64Bit=*/false));
  setTargetTriple(Context, M.getTargetTriple());
  raw_string_ostream Stream(Messages);
  const uint8_t On = 1;
  LlcInterface LLC;
  LoadLLC(&LLC);
  LlcOptions *Options = LLC.createCompiler(M.getTargetTriple().c_str());
  // Options are handed over by address. The variables behind them are locals of this function and
  // outlive the compiler, which is destroyed before the return.
  LLC.setCompilerOption(Options, LlcOption::ChipID, &Id);
  LLC.setCompilerOption(Options, LlcOption::ValidateInstructions, &On);
  LLC.setCompilerOption(Options, LlcOption::OptLevel, &Level);
  LLC.setCompilerOption(Options, LlcOption::MessageStream, &Stream);
  LLC.setCompilerOption(Options, LlcOption::Quiet, &On);
  char *Object = nullptr;
  uint32_t Size = 0;
  const uint32_t Result = LLC.compileModule(Options, &M, nullptr, &Object, &Size, nullptr, 0);
  LLC.destroyCompiler(Options);
  // If no object was written, the pointer is still null, which delete[] accepts.
  delete[] Object;
  return LlcResult(Result);
}

} // namespace

TEST(IntrinsicCalls, BecomeCodeOrAreRefused) {
  const unsigned Runs = getSetting("ZGPU_INTRINSIC_RUNS", 1);
  const unsigned FirstSeed = getSetting("ZGPU_INTRINSIC_SEED", 1);
  const unsigned Log = getSetting("ZGPU_INTRINSIC_LOG", 0);
  const char *Wanted = getenv("ZGPU_INTRINSIC_NAME");
  // A global switch, so it is turned off again at the end for the tests that follow in this
  // process.
  VerifyMIR = true;
  for (unsigned ID = Intrinsic::before_first_gpu_intrinsic + 1;
       ID != Intrinsic::end_of_gpu_intrinsics; ++ID) {
    const char *Name = Intrinsic::getInfo(ID).Name;
    if (Wanted && StringRef(Wanted) != Name)
      continue;
    for (unsigned Seed = FirstSeed; Seed != FirstSeed + Runs; ++Seed) {
      // Successive seeds move on to the next chip, so six runs take an intrinsic through all six.
      // If ID + Seed is 13, the remainder 1 picks p210v1.
      const StringRef Chip = Chips[(ID + Seed) % std::size(Chips)];
      // Printed before the kernel is built, so that the last line of the log names the culprit if
      // the process dies.
      if (Log)
        errs() << "TRY " << Name << ' ' << Seed << ' ' << Chip;
      CallingKernel Kernel(ID, Seed * 7919 + ID);
      // Ends the runs of this intrinsic, not just this seed.
      if (!Kernel.hasCall())
        break;
      // Taken beforehand, since compile works on the module itself and the call may have been
      // replaced afterwards.
      const std::string Text = Kernel.getCallText();
      if (Log)
        errs() << ' ' << Text << '\n';
      if (Log > 1)
        Kernel.print();
      std::string Messages;
      const LlcResult Result = Kernel.compile(Chip, Messages);
      if (Log)
        errs() << "GOT " << Name << ' ' << Result << ' ' << Messages << "\n";
      // A refusal is fine as long as it comes with a message; a silent failure isn't.
      EXPECT_TRUE(Result == LlcSuccess || !Messages.empty()) << Text;
    }
  }
  VerifyMIR = false;
}

} // namespace zgpu
